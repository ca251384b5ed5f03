/*
 * Applies one of four rectifiers to float data: positive elements pass unchanged, the others are
 * scaled by a slope or, for "elu", bent by an exponential. The slope is a parameter, a learned
 * input or a random draw, depending on the type. Backward works from the output where it can,
 * which lets the output take the memory of the data; "prelu" is the exception and keeps the data.
 * The property class varies arguments, outputs, resources and dependencies by type, and these must
 * agree with the blobs that the operator indexes in each case.
 */
#include <vexil/random.h>
#include <vexil/reduce.h>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

enum LeakyReLUType { kLeakyReLU, kPReLU, kRReLU, kELU };

struct LeakyReLUParam : public kestro::Parameter<LeakyReLUParam> {
  int act_type;
  // Multiplies x for "leaky" and exp(x) - 1 for "elu", in both cases just where x is not positive.
  float slope;
  // The two bounds limit the random slopes in training. Otherwise their midpoint is the slope,
  // 0.2295 by default.
  float lower_bound;
  float upper_bound;
  KESTRO_DECLARE_PARAMETER(LeakyReLUParam) {
    KESTRO_DECLARE_FIELD(act_type)
        .add_enum("leaky", kLeakyReLU)
        .add_enum("prelu", kPReLU)
        .add_enum("rrelu", kRReLU)
        .add_enum("elu", kELU)
        .set_default(kLeakyReLU)
        .describe("Activation function to be applied.");
    KESTRO_DECLARE_FIELD(slope).set_default(0.25f).describe(
        "Init slope for the activation. (For leaky and elu only)");
    KESTRO_DECLARE_FIELD(lower_bound)
        .set_default(0.125f)
        .describe("Lower bound of random slope. (For rrelu only)");
    KESTRO_DECLARE_FIELD(upper_bound)
        .set_default(0.334f)
        .describe("Upper bound of random slope. (For rrelu only)");
  }
};

// x is the data and y the slope. The gradient of the data takes the output for x, save in "prelu".
BINARY_FUNCTOR(xelu, x > 0 ? x : x * y);
// Taking the output for x works because a slope that is not negative never makes a non-positive
// input positive. With slope 0.25, the input -2 gives -0.5, and both select the slope as the
// derivative. Zero belongs to the sloped side.
BINARY_FUNCTOR(xelu_grad, x > 0 ? 1 : y);
BINARY_FUNCTOR(elu, x > 0 ? x : (vexil::math::exp(x) - 1) * y);
// Here x is the output, y * (exp(d) - 1) for data d, so adding y gives the derivative y * exp(d)
// without another exponential. For d = -1 and y = 0.25 the output is about -0.158 and the
// derivative about 0.092.
BINARY_FUNCTOR(elu_grad, x > 0 ? 1 : x + y);
/*! \brief By the slope. */
UNARY_FUNCTOR(prelu_grad, x > 0 ? 0 : x);
// Turns a sample from the unit interval into a slope between the bounds. By default 0.5 becomes
// 0.5 * 0.209 + 0.125 = 0.2295.
struct ScaleAndShift {
  static float Map(float x, float scale, float shift) { return x * scale + shift; }
};

class LeakyReLUOp : public Operator {
 public:
  explicit LeakyReLUOp(const LeakyReLUParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const TBlob &data = in_data[0], &out = out_data[0];
    switch (param_.act_type) {
      case kPReLU: {
        // Map is told just whether to add, so a null request has to be caught here. Elementwise,
        // used for the other types, is given the request itself.
        if (req[0] == kNullOp) return;
        // Folds the dimensions around the channels, so (2, 3, 4, 5) becomes {2, 3, 20}, and slopes
        // of shape {1, 3, 1} are repeated over instances and positions.
        const TShape shape = data.shape_.FlatTo3D(1, 1);
        return vexil::Map<xelu>(
            req[0] == kAddTo, out.Size(), out.dptr<float>(), data.dptr<float>(),
            vexil::Broadcast(in_data[1].dptr<float>(), TShape{1, shape[1], 1}, shape));
      }
      case kRReLU:
        if (ctx.is_train) {
          // The drawn slopes are kept in the second output because Backward has to apply the same
          // ones. They are overwritten whatever the request for the first output is.
          const TBlob& slopes = out_data[1];
          const auto samples = ctx.requested[0].get_random()->uniform(slopes.shape_.FlatTo2D());
          vexil::Map<ScaleAndShift>(false, slopes.Size(), slopes.dptr<float>(), samples.dptr_,
                                    param_.upper_bound - param_.lower_bound, param_.lower_bound);
          return Elementwise<xelu, float>(req[0], out, data, slopes);
        }
        // Outside training nothing is drawn and "mask" is not written. FixedSlope still sees
        // "rrelu" and returns the midpoint of the bounds.
        [[fallthrough]];
      case kLeakyReLU:
        return Elementwise<xelu, float>(req[0], out, data, FixedSlope());
      case kELU:
        return Elementwise<elu, float>(req[0], out, data, param_.slope);
    }
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const TBlob &grad = out_grad[0], &out = out_data[0], &data_grad = in_grad[0];
    switch (param_.act_type) {
      case kPReLU: {
        const TShape shape = grad.shape_.FlatTo3D(1, 1), channels = {1, shape[1], 1};
        // The data's gradient may take the memory of the output's, so it comes last.
        if (req[1] != kNullOp) {
          // The derivative by a slope is x where x is not positive and 0 elsewhere, summed over
          // the elements that share the slope. A channel with data (-3, 4) and output gradients
          // (2, 1) yields 2 * -3 + 1 * 0 = -6.
          vexil::Reduce<vexil::red::sum, ChainRule<prelu_grad>>(
              req[1] == kAddTo, channels, in_grad[1].dptr<float>(), shape, grad.dptr<float>(),
              in_data[0].dptr<float>());
        }
        if (req[0] != kNullOp) {
          // The data itself decides the side here, since a learned slope may turn negative: data
          // -2 with slope -0.5 gives the output 1, whose sign would mislead.
          vexil::Map<ChainRule<xelu_grad>>(
              req[0] == kAddTo, shape.Size(), data_grad.dptr<float>(), grad.dptr<float>(),
              in_data[0].dptr<float>(),
              vexil::Broadcast(in_data[1].dptr<float>(), channels, shape));
        }
        return;
      }
      case kRReLU:
        // Must be the same as in the forward pass, because "mask" holds slopes just when that pass
        // was a training one.
        if (ctx.is_train) {
          return Elementwise<ChainRule<xelu_grad>, float>(req[0], data_grad, grad, out,
                                                          out_data[1]);
        }
        [[fallthrough]];
      case kLeakyReLU:
        return Elementwise<ChainRule<xelu_grad>, float>(req[0], data_grad, grad, out, FixedSlope());
      case kELU:
        return Elementwise<ChainRule<elu_grad>, float>(req[0], data_grad, grad, out, param_.slope);
    }
  }

 private:
  /*! \brief The slope of "leaky", or of "rrelu" outside training. */
  float FixedSlope() const {
    // The type has to be tested here since the "leaky" cases of both passes also serve "rrelu".
    if (param_.act_type == kLeakyReLU) return param_.slope;
    return (param_.lower_bound + param_.upper_bound) * 0.5f;
  }

  const LeakyReLUParam param_;
};

class LeakyReLUProp
    : public Float32OfAnyShape<InPlace<LayerProperty<LeakyReLUProp, LeakyReLUParam>>> {
 public:
  std::string TypeString() const override { return "LeakyReLU"; }
  // Inputs are read by position, so the learned slopes must stay second.
  std::vector<std::string> ListArguments() const override {
    if (param_.act_type == kPReLU) return {"data", "gamma"};
    return {"data"};
  }
  std::vector<std::string> ListOutputs() const override {
    // "mask" holds the random slopes, not a mask of zeros and ones. It is hidden from users by
    // NumVisibleOutputs.
    if (param_.act_type == kRReLU) return {"output", "mask"};
    return {"output"};
  }
  int NumVisibleOutputs() const override { return 1; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    if (param_.act_type == kPReLU) {
      CHECK_EQ(in_shape->size(), 2U) << "Input:[data, gamma]";
    } else {
      CHECK_EQ(in_shape->size(), 1U) << "Input:[data]";
    }
    // Fails as long as the shapes are not known, so the dimensions are read only after it
    // succeeds.
    if (!LayerProperty::InferShape(in_shape, out_shape, aux_shape)) return false;
    const TShape& data = in_shape->at(0);
    CHECK_GE(data.ndim(), 2U) << "Input data should have samples and channels";
    // One slope for each channel. Whatever shape the slopes had is replaced by the one that
    // follows from the data.
    if (param_.act_type == kPReLU) in_shape->at(1) = TShape{data[1]};
    return true;
  }

  // Forward takes this generator as its first resource, and in training only, though it is
  // requested regardless.
  std::vector<ResourceRequest> ForwardResource(const Shapes& in_shape) const override {
    if (param_.act_type == kRReLU) return {ResourceRequest::kRandom};
    return {};
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    switch (param_.act_type) {
      case kPReLU:
        return {out_grad[0], out_data[0], in_data[0], in_data[1]};
      case kRReLU:
        // The slopes come from "mask", and the output stands in for the data.
        return {out_grad[0], out_data[1], out_data[0]};
      default:
        return {out_grad[0], out_data[0]};
    }
  }
  std::vector<std::pair<int, void*>> ForwardInplaceOption(
      const std::vector<int>& in_data, const std::vector<void*>& out_data) const override {
    // The gradient of the learned slopes needs the data.
    if (param_.act_type == kPReLU) return {};
    // For the other types Backward reads the output and not the data, so the data may be
    // overwritten.
    return InPlace::ForwardInplaceOption(in_data, out_data);
  }

  Operator* Make(const Shapes& in_shape, int dtype) const { return new LeakyReLUOp(param_); }
};

REGISTER_LAYER("LeakyReLU", LeakyReLUProp)
    .describe(R"(Leaky ReLu activation

The following types are supported:

- *elu*: ``y = x > 0 ? x : slop * (exp(x)-1)``
- *leaky*: ``y = x > 0 ? x : slope * x``
- *prelu*: same as *leaky* but the ``slope`` is learnable.
- *rrelu*: same as *leaky* but the ``slope`` is uniformly randomly chosen from
  *[lower_bound, upper_bound)* for training, while fixed to be
  *(lower_bound+upper_bound)/2* for inference.

)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input data to activation function.")
    .add_arguments(LeakyReLUParam::__MANAGER__()->GetFieldInfo());

// Input 1 is "gamma", which only "prelu" has, so learned slopes start at 0.25 unless told
// otherwise.
ZORBEL_REGISTER_OP("LeakyReLU")
    .set_attr<zorbel::FSetInputVarAttrOnCompose>(
        "FSetInputVarAttrOnCompose", InitialValues({{1, {"Constant", R"({"value": 0.25})"}}}));

}  // namespace
}  // namespace op
}  // namespace quorvel
