/*
 * Computes a softmax along one axis of a float array, and its gradient from the probabilities
 * instead of the input. Axis picks the classes for both passes, so they must see shapes of the
 * same rank. Backward relies on two declarations of the property: the output is kept for it, and
 * temporary space is supplied as the first requested resource.
 */
#include "operator/common/layer.h"
#include "operator/kernel/softmax.h"

namespace quorvel {
namespace op {
namespace {

enum SoftmaxMode { kInstance, kChannel };

struct SoftmaxActivationParam : public kestro::Parameter<SoftmaxActivationParam> {
  int mode;
  KESTRO_DECLARE_PARAMETER(SoftmaxActivationParam) {
    KESTRO_DECLARE_FIELD(mode)
        .add_enum("instance", kInstance)
        .add_enum("channel", kChannel)
        .set_default(kInstance)
        .describe(
            "Softmax Mode. If set to instance, this operator will compute a softmax for each "
            "instance in the batch; this is the default mode. If set to channel, this operator "
            "will compute a num_channel-class softmax at each position of each instance; this can "
            "be used for fully convolutional network, image segmentation, etc.");
  }
};

class SoftmaxActivationOp : public Operator {
 public:
  explicit SoftmaxActivationOp(const SoftmaxActivationParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    SoftmaxForward<vexil::Probability<true>, float>(Axis(in_data[0]), in_data[0], req[0],
                                                    out_data[0]);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // The axis comes from the output, since the input is not among the declared dependencies and
    // may be gone by now.
    SoftmaxBackward<softmax_bwd, float>(Axis(out_data[0]), ctx.requested[0], out_grad[0],
                                        out_data[0], req[0], in_grad[0]);
  }

 private:
  /*! \brief The axis of the classes, which add up to 1. */
  uint32_t Axis(const TBlob& data) const { return param_.mode == kChannel ? 1 : data.ndim() - 1; }

  const SoftmaxActivationParam param_;
};

class SoftmaxActivationProp
    : public Float32OfAnyShape<
          InPlace<LayerProperty<SoftmaxActivationProp, SoftmaxActivationParam>>> {
 public:
  std::string TypeString() const override { return "SoftmaxActivation"; }

  // Backward takes this space as ctx.requested[0]; without the entry there would be nothing at
  // that index.
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // Must list every blob that Backward reads. Leaving out the input allows its memory to be
    // reused.
    return {out_grad[0], out_data[0]};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // A shape without dimensions is let through here; otherwise channel mode asks for a batch
    // axis, a class axis and at least one axis of positions.
    if (param_.mode == kChannel && in_shape[0].ndim() != 0) {
      CHECK_GE(in_shape[0].ndim(), 3U)
          << "Input need to have a least 3 dimensions when mode=channel";
    }
    return new SoftmaxActivationOp(param_);
  }
};

REGISTER_LAYER("SoftmaxActivation", SoftmaxActivationProp)
    .describe(
        "Apply softmax activation to input. This is intended for internal layers. For output (loss "
        "layer) please use SoftmaxOutput. If mode=instance, this operator will compute a softmax "
        "for each instance in the batch; this is the default mode. If mode=channel, this operator "
        "will compute a num_channel-class softmax at each position of each instance; this can be "
        "used for fully convolutional network, image segmentation, etc.")
    .add_argument("data", "Symbol", "Input data to activation function.")
    .add_arguments(SoftmaxActivationParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
