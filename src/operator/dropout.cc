/*
 * Zeroes random elements of an input in training and scales up the rest; otherwise it copies the
 * input. In training, Forward draws a mask of zeros and scale factors, keeps it as a second output
 * and multiplies the input by it, and Backward multiplies the gradient by that same mask. A
 * Backward in training therefore needs the mask left by its Forward. The property class declares
 * the mask, the random source and what Backward reads, and makes the operator for the element
 * type.
 */
#include <vexil/random.h>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct DropoutParam : public kestro::Parameter<DropoutParam> {
  float p;
  KESTRO_DECLARE_PARAMETER(DropoutParam) {
    KESTRO_DECLARE_FIELD(p).set_default(0.5f).set_range(0, 1).describe(
        "Fraction of the input that gets dropped out at training time");
  }
};

/*! \brief What an element is multiplied with, from a sample between 0 and 1. */
struct Keep {
  // With p = 0.2 the caller passes 0.8 and 1.25: a sample of 0.3 gives 1.25 and one of 0.9 gives
  // 0. With p = 1 no sample lies below 0, so the scale 1 / 0 is never picked.
  static float Map(float sample, float keep_probability, float scale) {
    return sample < keep_probability ? scale : 0;
  }
};

template <typename DType>
class DropoutOp : public Operator {
 public:
  explicit DropoutOp(const DropoutParam& param) : keep_probability_(1 - param.p) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    if (!ctx.is_train) {
      return Elementwise<vexil::op::identity, DType>(req[0], out_data[0], in_data[0]);
    }
    const TBlob& mask = out_data[1];
    const size_t size = mask.Size();
    const auto samples = ctx.requested[0].get_random()->uniform(mask.shape_.FlatTo2D());
    // The mask is overwritten whatever req[0] says, because Backward reads it even if the output
    // is added to or not wanted.
    vexil::Map<Keep>(false, size, mask.dptr<DType>(), samples.dptr_, keep_probability_,
                     1 / keep_probability_);
    Elementwise<vexil::op::mul, DType>(req[0], out_data[0], in_data[0], mask);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // Forward wrote no mask in this case, so out_data[1] must not be read.
    if (!ctx.is_train) {
      return Elementwise<vexil::op::identity, DType>(req[0], in_grad[0], out_grad[0]);
    }
    Elementwise<vexil::op::mul, DType>(req[0], in_grad[0], out_grad[0], out_data[1]);
  }

 private:
  const float keep_probability_;
};

class DropoutProp : public InPlace<LayerProperty<DropoutProp, DropoutParam>> {
 public:
  std::string TypeString() const override { return "Dropout"; }
  std::vector<std::string> ListOutputs() const override { return {"output", "mask"}; }
  // The mask is an output only to carry it from Forward to Backward, so it is not counted as
  // visible.
  int NumVisibleOutputs() const override { return 1; }

  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    if (in_type->at(0) == -1) LOG(FATAL) << "input type to dropout is not specified.";
    return InPlace::InferType(in_type, out_type, aux_type);
  }

  std::vector<ResourceRequest> ForwardResource(const Shapes& in_shape) const override {
    // Forward finds this resource as ctx.requested[0].
    return {ResourceRequest::kRandom};
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // Backward needs neither the input nor the visible output; a further blob it reads would have
    // to be listed here.
    return {out_grad[0], out_data[1]};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    return vexil::RealTypeFlagSwitch(
        dtype, [&](auto type) -> Operator* { return new DropoutOp<decltype(type)>(param_); });
  }
};

REGISTER_LAYER("Dropout", DropoutProp)
    .describe(R"(Apply dropout to input.
During training, each element of the input is randomly set to zero with probability p.
And then the whole tensor is rescaled by 1/(1-p) to keep the expectation the same as
before applying dropout. During the test time, this behaves as an identity map.
)")
    .add_argument("data", "Symbol", "Input data to dropout.")
    .add_arguments(DropoutParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
