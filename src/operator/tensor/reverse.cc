// Arrays from back to front along some axes.
#include <vexil/copy.h>

#include <algorithm>

#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {
namespace {

struct ReverseParam : kestro::Parameter<ReverseParam> {
  // An axis may occur more than once; an even number of mentions cancels out.
  TShape axis;
  KESTRO_DECLARE_PARAMETER(ReverseParam) {
    KESTRO_DECLARE_FIELD(axis).describe("The axis which to reverse elements.");
  }
};

// Used by shape inference and again by the kernel, which also serves the backward operator.
void CheckAxes(const ReverseParam& param, const TShape& ishape) {
  CHECK_LT(param.axis.ndim(), 10U);
  for (uint32_t axis : param.axis) {
    // Entries are unsigned, so a negative axis arrives as a huge value and fails here. The cast
    // makes the message show it as it was written.
    CHECK_LT(axis, ishape.ndim()) << "there is no axis " << static_cast<int>(axis) << " to reverse";
  }
}

bool ReverseShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  // Must run first, because it relates the two shapes to each other before the input's is read
  // below.
  const bool complete = ElemwiseShape<1, 1>(attrs, in_attrs, out_attrs);
  const TShape& ishape = (*in_attrs)[0];
  if (ishape.ndim() != 0) CheckAxes(kestro::get<ReverseParam>(attrs.parsed), ishape);
  return complete;
}

void ReverseOpForward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                      const Requests& req, const Blobs& outputs) {
  if (req[0] == kNullOp) return;
  const auto& param = kestro::get<ReverseParam>(attrs.parsed);
  const TShape& shape = inputs[0].shape_;
  CheckAxes(param, shape);
  CHECK_EQ(inputs[0].Size(), outputs[0].Size()) << "reversing keeps the number of elements";
  vexil::Route route;
  // `first` is the offset of the input element that lands at the start of the output; `step` is
  // the distance between neighbours along the current axis.
  ptrdiff_t first = 0, step = 1;
  // Goes from the last axis to the first, and `step` grows after the body has used it. For shape
  // (2,3) reversed along axis 1, the output steps are 1 and 3, the input steps -1 and 3, and
  // `first` is 2: output 0, 1, 2 come from input 2, 1, 0, and output 3 from input 5.
  for (uint32_t i = shape.ndim(); i-- > 0; step *= shape[i]) {
    // An axis that is named twice is turned back again.
    const bool reversed = std::count(param.axis.begin(), param.axis.end(), i) % 2 == 1;
    route.Add(shape[i], step, reversed ? -step : step);
    if (reversed) first += (shape[i] - 1) * step;
  }
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    if (req[0] == kAddTo) {
      route.Copy<vexil::sv::plusto>(outputs[0].dptr<T>(), inputs[0].dptr<T>() + first);
    } else {
      route.Copy<vexil::sv::saveto>(outputs[0].dptr<T>(), inputs[0].dptr<T>() + first);
    }
  });
}

// No in-place option is set: in shared memory the first writes would destroy elements still to be
// copied to the other end.
ZORBEL_REGISTER_OP("reverse")
    .add_alias("flip")
    .describe("Reverse elements of an array with axis" FROM_HERE)
    .set_attr_parse_fn(ParamParser<ReverseParam>)
    .set_attr<zorbel::FListInputNames>("FListInputNames", InputNames({"data"}))
    .set_attr<zorbel::FInferShape>("FInferShape", ReverseShape)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)
    .set_attr<FCompute>("FCompute<cpu>", ReverseOpForward)
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"_backward_reverse"})
    .add_argument("data", "NDArray", "Input data array")
    .add_arguments(ReverseParam::__MANAGER__()->GetFieldInfo());

// Reversing is its own inverse, so the same kernel with the same axes brings each gradient back to
// its source element.
REGISTER_BACKWARD("_backward_reverse", ReverseOpForward)
    .set_attr_parse_fn(ParamParser<ReverseParam>);

}  // namespace
}  // namespace op
}  // namespace quorvel
