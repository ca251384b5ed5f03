#include <vexil/image.h>

#include "operator/common/elemwise.h"
#include "operator/common/pooling_property.h"

namespace quorvel {
namespace op {
namespace {

// Saved networks rely on what distinguishes this layer from Pooling: the zeros of the padding take
// part in a maximum, an average divides by the whole kernel, and all cells that equal a maximum get
// its gradient.
template <typename Reducer, typename T>
class PoolingV1Op : public Operator {
 public:
  explicit PoolingV1Op(const PoolingV1Param& param) : param_(param) {
    if (param.pool_type == kAvgPooling) scale_ = 1.0f / static_cast<float>(param.kernel.Size());
  }

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    const auto out = out_data[0].get<vexil::cpu, 4, T>();
    Assign(req[0], out,
           scale_ * vexil::expr::pool<Reducer>(
                        Padded(in_data[0]), vexil::Shape2(out.shape_[2], out.shape_[3]),
                        param_.kernel[0], param_.kernel[1], param_.stride[0], param_.stride[1]));
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    const auto grad = in_grad[0].get<vexil::cpu, 4, T>();
    const auto padded_grad =
        vexil::expr::unpool<Reducer>(Padded(in_data[0]), out_data[0].get<vexil::cpu, 4, T>(),
                                     out_grad[0].get<vexil::cpu, 4, T>(), param_.kernel[0],
                                     param_.kernel[1], param_.stride[0], param_.stride[1]);
    if (HasPadding()) {
      Assign(req[0], grad,
             scale_ * vexil::expr::crop(padded_grad, vexil::Shape2(grad.shape_[2], grad.shape_[3]),
                                        param_.pad[0], param_.pad[1]));
    } else {
      Assign(req[0], grad, scale_ * padded_grad);
    }
  }

 private:
  bool HasPadding() const { return param_.pad[0] != 0 || param_.pad[1] != 0; }

  vexil::expr::ViewExp<4, T> Padded(const TBlob& data) const {
    const auto images = data.get<vexil::cpu, 4, T>();
    if (!HasPadding()) return vexil::expr::View(images);
    return vexil::expr::View(vexil::expr::pad(images, param_.pad[0], param_.pad[1]));
  }

  const PoolingV1Param param_;
  T scale_ = 1;
};

class PoolingV1Prop : public PoolingProperty<PoolingV1Prop, true> {
 public:
  std::string TypeString() const override { return "Pooling_v1"; }
  std::vector<std::pair<int, void*>> BackwardInplaceOption(
      const std::vector<int>& out_grad, const std::vector<int>& in_data,
      const std::vector<int>& out_data, const std::vector<void*>& in_grad) const override {
    return {{in_data[0], in_grad[0]}};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    if (param_.kernel.ndim() == 3) LOG(FATAL) << "3D kernel not implemented";
    const PoolingV1Param param = ParamFor(in_shape[0]);
    for (int i = 0; i < 2; ++i) {
      // The padded images must have a shape of their own.
      vexil::ToDimension(in_shape[0][i + 2] + uint64_t{2} * param.pad[i]);
    }
    return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
      using DType = decltype(type);
      if (in_shape[0].Size() == 0) return new EmptyPoolingOp<DType>(param.pool_type);
      if (param.pool_type == kMaxPooling) return new PoolingV1Op<vexil::red::maximum, DType>(param);
      return new PoolingV1Op<vexil::red::sum, DType>(param);
    });
  }
};

REGISTER_POOLING("Pooling_v1", PoolingV1Prop, true);

}  // namespace
}  // namespace op
}  // namespace quorvel
