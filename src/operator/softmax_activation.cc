#include <vexil/reduce.h>
#include <vexil/softmax.h>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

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

struct SoftmaxGrad {
  static float Map(float y, float grad, float sum) { return y * (grad - sum); }
};

class SoftmaxActivationOp : public Operator {
 public:
  explicit SoftmaxActivationOp(const SoftmaxActivationParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const std::vector<TBlob>& in_data,
               const std::vector<OpReqType>& req, const std::vector<TBlob>& out_data,
               const std::vector<TBlob>& aux_states) override {
    if (req[0] == kAddTo) {
      const TBlob result(ctx.requested[0].get_space<float>(out_data[0].Size()), out_data[0].shape_,
                         vexil::cpu::kDevMask, vexil::kFloat32);
      Softmax(in_data[0], result);
      Elementwise<vexil::op::identity, float>(kAddTo, out_data[0], result);
    } else if (req[0] != kNullOp) {
      Softmax(in_data[0], out_data[0]);
    }
  }

  void Backward(const OpContext& ctx, const std::vector<TBlob>& out_grad,
                const std::vector<TBlob>& in_data, const std::vector<TBlob>& out_data,
                const std::vector<OpReqType>& req, const std::vector<TBlob>& in_grad,
                const std::vector<TBlob>& aux_states) override {
    if (req[0] == kNullOp) return;
    const TShape shape = WithClasses(out_data[0].shape_), lines = {shape[0], 1, shape[2]};
    const float* const out = out_data[0].dptr<float>();
    const float* const grad = out_grad[0].dptr<float>();
    float* const sums = ctx.requested[0].get_space<float>(lines.Size());
    vexil::Reduce<vexil::red::sum, vexil::op::mul>(false, lines, sums, shape, out, grad);
    vexil::Map<SoftmaxGrad>(req[0] == kAddTo, shape.Size(), in_grad[0].dptr<float>(), out, grad,
                            vexil::Broadcast(sums, lines, shape));
  }

 private:
  void Softmax(const TBlob& data, const TBlob& out) const {
    const vexil::Shape<3> shape = WithClasses(data.shape_).get<3>();
    vexil::Softmax(out.get_with_shape<vexil::cpu, 3, float>(shape),
                   data.get_with_shape<vexil::cpu, 3, float>(shape));
  }

  /*! \brief The shape with the classes, which add up to 1, as the dimension in the middle. */
  TShape WithClasses(const TShape& shape) const {
    const size_t end = shape.ndim(), classes = param_.mode == kChannel ? 1 : end - 1;
    return {vexil::ToDimension(shape.ProdShape(0, classes)), shape[classes],
            vexil::ToDimension(shape.ProdShape(classes + 1, end))};
  }

  const SoftmaxActivationParam param_;
};

class SoftmaxActivationProp
    : public Float32Only<InPlace<LayerProperty<SoftmaxActivationProp, SoftmaxActivationParam>>> {
 public:
  std::string TypeString() const override { return "SoftmaxActivation"; }

  std::vector<ResourceRequest> ForwardResource(const std::vector<TShape>& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  std::vector<ResourceRequest> BackwardResource(
      const std::vector<TShape>& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[0], out_data[0]};
  }

  Operator* Make(const std::vector<TShape>& in_shape, int dtype) const {
    if (param_.mode == kChannel) {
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
