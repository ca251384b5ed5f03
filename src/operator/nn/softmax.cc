// softmax and log_softmax along one axis.
#include "operator/kernel/softmax.h"

namespace quorvel {
namespace op {
namespace {

struct SoftmaxParam : public kestro::Parameter<SoftmaxParam> {
  // A negative axis counts from the end, so the default of -1 means axis 2 for three dimensions.
  int axis;
  KESTRO_DECLARE_PARAMETER(SoftmaxParam) {
    KESTRO_DECLARE_FIELD(axis).set_default(-1).describe(
        "The axis along which to compute softmax. By default use the last axis");
  }
};

// Resolves the axis against the actual number of dimensions, which the parameter alone does not
// know, and fails if there is no such axis.
int AxisOf(const zorbel::NodeAttrs& attrs, const TShape& shape) {
  return CheckAxis(kestro::get<SoftmaxParam>(attrs.parsed).axis, shape.ndim());
}

template <typename Result>
void SoftmaxCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                    const Requests& req, const Blobs& outputs) {
  // The lambda's argument only carries the element type, which selects the instantiation of the
  // kernel.
  vexil::RealTypeFlagSwitch(inputs[0].type_flag_, [&](auto type) {
    SoftmaxForward<Result, decltype(type)>(AxisOf(attrs, inputs[0].shape_), inputs[0], req[0],
                                           outputs[0]);
  });
}

/*! \brief The inputs are the output's gradient and the output. */
template <typename OP>
void SoftmaxGradCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                        const Requests& req, const Blobs& outputs) {
  // The first resource is scratch space for one sum per line along the axis. A shape of (2, 3, 4)
  // with axis 1 needs 8 of them.
  vexil::RealTypeFlagSwitch(inputs[0].type_flag_, [&](auto type) {
    SoftmaxBackward<OP, decltype(type)>(AxisOf(attrs, inputs[0].shape_), ctx.requested[0],
                                        inputs[0], inputs[1], req[0], outputs[0]);
  });
}

/*! \brief ElemwiseType that refuses integers. */
template <int n_in>
bool SoftmaxType(const zorbel::NodeAttrs& attrs, Types* in, Types* out) {
  // The switch is called for its refusal alone. It must come second, since the type may be unknown
  // until ElemwiseType has succeeded.
  return ElemwiseType<n_in, 1>(attrs, in, out) &&
         vexil::RealTypeFlagSwitch((*out)[0], [](auto) { return true; });
}

/*! \brief ElemwiseShape that refuses an axis the arrays do not have. */
template <int n_in>
bool SoftmaxShape(const zorbel::NodeAttrs& attrs, Shapes* in, Shapes* out) {
  // Until this succeeds the number of dimensions may be unknown, and the axis could not be judged.
  if (!ElemwiseShape<n_in, 1>(attrs, in, out)) return false;
  // The result is dropped; the call is made for its check, so that a bad axis fails at shape
  // inference and not during computation.
  AxisOf(attrs, (*out)[0]);
  return true;
}

// The name must be a string literal, as it is joined to "_backward_" to name the gradient
// operator. That operator has to be registered under exactly this name.
#define REGISTER_SOFTMAX(name, OP)                                                     \
  ZORBEL_REGISTER_OP(name)                                                             \
      .set_attr_parse_fn(ParamParser<SoftmaxParam>)                                    \
      .set_attr<zorbel::FInferShape>("FInferShape", SoftmaxShape<1>)                   \
      .set_attr<zorbel::FInferType>("FInferType", SoftmaxType<1>)                      \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}}))           \
      .set_attr<FCompute>("FCompute<cpu>", SoftmaxCompute<OP>)                         \
      .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseOut{"_backward_" name}) \
      .add_argument("data", "ndarray-or-symbol", "The input")                          \
      .add_argument("data", "ndarray-or-symbol", "Input data.")                        \
      .add_arguments(SoftmaxParam::__MANAGER__()->GetFieldInfo())

// The result may take the memory of either input, because SoftmaxBackward finishes its sums before
// it writes, and then reads and writes the same positions.
#define REGISTER_SOFTMAX_GRAD(name, OP)                                              \
  ZORBEL_REGISTER_OP(name)                                                           \
      .set_num_inputs(2)                                                             \
      .set_attr_parse_fn(ParamParser<SoftmaxParam>)                                  \
      .set_attr<zorbel::FListInputNames>("FListInputNames", LhsRhsInputNames)        \
      .set_attr<zorbel::FInferShape>("FInferShape", SoftmaxShape<2>)                 \
      .set_attr<zorbel::FInferType>("FInferType", SoftmaxType<2>)                    \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}, {1, 0}})) \
      .set_attr<FResourceRequest>("FResourceRequest", TempSpace)                     \
      .set_attr<FCompute>("FCompute<cpu>", SoftmaxGradCompute<OP>)                   \
      .add_argument("lhs", "ndarray-or-symbol", "first input")                       \
      .add_argument("rhs", "ndarray-or-symbol", "second input")

REGISTER_SOFTMAX("softmax", vexil::Probability<false>);
// Computes out * (grad - sum(grad * out)) along the axis. Outputs (0.25, 0.75) with gradients (1,
// 0) have the sum 0.25 and give 0.1875 and -0.1875.
REGISTER_SOFTMAX_GRAD("_backward_softmax", softmax_bwd);
REGISTER_SOFTMAX("log_softmax", vexil::LogProbability);
// Computes grad - exp(out) * sum(grad), where the exponential recovers the probability from its
// logarithm. For probabilities (0.25, 0.75) and gradients (1, 0) the sum is 1 and the results are
// 0.75 and -0.75.
REGISTER_SOFTMAX_GRAD("_backward_log_softmax", log_softmax_bwd);

}  // namespace
}  // namespace op
}  // namespace quorvel
