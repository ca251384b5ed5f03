#include <algorithm>

#include "operator/common/pooling_property.h"
#include "operator/kernel/pool.h"

namespace quorvel {
namespace op {
namespace {

template <typename T>
class PoolingOp : public Operator {
 public:
  explicit PoolingOp(const PoolingParam<false>& param) : param_(param) {}

  void Forward(const OpContext& ctx, const std::vector<TBlob>& in_data,
               const std::vector<OpReqType>& req, const std::vector<TBlob>& out_data,
               const std::vector<TBlob>& aux_states) override {
    if (req[0] == kNullOp) return;
    const pool::Windows windows(in_data[0].shape_, out_data[0].shape_, param_.kernel, param_.stride,
                                param_.pad);
    const auto fold = param_.pool_type == kMaxPooling ? pool::Pool<vexil::red::maximum, T>
                                                      : pool::Pool<vexil::red::sum, T>;
    fold(windows, param_.pool_type == kAvgPooling, req[0] == kAddTo, in_data[0].dptr<T>(),
         out_data[0].dptr<T>());
  }

  void Backward(const OpContext& ctx, const std::vector<TBlob>& out_grad,
                const std::vector<TBlob>& in_data, const std::vector<TBlob>& out_data,
                const std::vector<OpReqType>& req, const std::vector<TBlob>& in_grad,
                const std::vector<TBlob>& aux_states) override {
    if (req[0] == kNullOp) return;
    const pool::Windows windows(in_grad[0].shape_, out_grad[0].shape_, param_.kernel, param_.stride,
                                param_.pad);
    const T* const data = in_data[0].dptr<T>();
    const T* const pooled = out_data[0].dptr<T>();
    windows.ForEachPlane([&](size_t plane) {
      const size_t first = plane * windows.PlaneSize(), window = plane * windows.PlaneWindows();
      T* const grad = in_grad[0].dptr<T>() + first;
      const T* const pooled_grad = out_grad[0].dptr<T>() + window;
      if (req[0] != kAddTo) std::fill_n(grad, windows.PlaneSize(), T(0));
      if (param_.pool_type == kMaxPooling) {
        pool::Route(windows, data + first, pooled + window, pooled_grad, grad);
      } else {
        pool::Spread(windows, param_.pool_type == kAvgPooling, pooled_grad, grad);
      }
    });
  }

 private:
  const PoolingParam<false> param_;
};

class PoolingProp : public PoolingProperty<PoolingProp, false> {
 public:
  std::string TypeString() const override { return "Pooling"; }

  Operator* Make(const std::vector<TShape>& in_shape, int dtype) const {
    return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
      if (in_shape[0].Size() == 0) return new EmptyPoolingOp<decltype(type)>(param_.pool_type);
      return new PoolingOp<decltype(type)>(ParamFor(in_shape[0]));
    });
  }
};

REGISTER_LAYER("Pooling", PoolingProp)
    .describe(R"(Perform pooling on the input.

The shapes for 1-D pooling are
- **data**: *(batch_size, channel, width)*,
- **out**: *(batch_size, num_filter, out_width)*.

The shapes for 2-D pooling is

- **data**: *(batch_size, channel, height, width)*
- **out**: *(batch_size, num_filter, out_height, out_width)*, with::

    out_height = f(height, kernel[0], pad[0], stride[0])
    out_width = f(width, kernel[1], pad[1], stride[1])

The defintion of *f* depends on ``pooling_convention``, which has two options:

- **valid** (default)::

    f(x, k, p, s) = floor(x+2*p-k)/s+1

- **full**::

    f(x, k, p, s) = ceil(x+2*p-k)/s+1

But ``global_pool`` is set to be true, then do a global pooling, namely reset
``kernel=(height, width)``.

Three pooling options are supported by ``pool_type``:

- **avg**: average pooling
- **max**: max pooling
- **sum**: sum pooling

1-D pooling is special case of 2-D pooling with *width=1* and
*kernel[1]=1*.

For 3-D pooling, an additional *depth* dimension is added before
*height*. Namely the input data will have shape *(batch_size, channel, depth,
height, width)*.

)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input data to the pooling operator.")
    .add_arguments(PoolingParam<false>::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
