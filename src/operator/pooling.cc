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

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    const pool::Windows windows(in_data[0].shape_, out_data[0].shape_, param_.kernel, param_.stride,
                                param_.pad);
    const auto fold = param_.pool_type == kMaxPooling ? pool::Pool<vexil::red::maximum, T>
                                                      : pool::Pool<vexil::red::sum, T>;
    fold(windows, param_.pool_type == kAvgPooling, req[0] == kAddTo, in_data[0].dptr<T>(),
         out_data[0].dptr<T>());
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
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

  Operator* Make(const Shapes& in_shape, int dtype) const {
    return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
      if (in_shape[0].Size() == 0) return new EmptyPoolingOp<decltype(type)>(param_.pool_type);
      return new PoolingOp<decltype(type)>(ParamFor(in_shape[0]));
    });
  }
};

REGISTER_POOLING("Pooling", PoolingProp, false);

}  // namespace
}  // namespace op
}  // namespace quorvel
