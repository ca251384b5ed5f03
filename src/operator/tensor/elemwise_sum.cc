/*
 * Registers an operator that sums a variable number of arrays sharing one shape and one element
 * type. The parsed parameter num_args sets both how many inputs a node takes and what they are
 * called, so the two cannot disagree. The forward pass hands all inputs to SumBlobs in one call
 * and obeys the write request. The backward pass needs neither inputs nor output, only the
 * incoming gradient, which it copies to each input.
 */
#include "ndarray/sum.h"
#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;
using zorbel::NodeEntry;
using zorbel::NodePtr;

struct ElementWiseSumParam : kestro::Parameter<ElementWiseSumParam> {
  int num_args;

  KESTRO_DECLARE_PARAMETER(ElementWiseSumParam) {
    KESTRO_DECLARE_FIELD(num_args).set_lower_bound(1).describe("Number of inputs to be summed.");
  }
};

// The lower bound of 1 on num_args keeps this conversion to unsigned from wrapping.
uint32_t NumArgs(const NodeAttrs& attrs) {
  return kestro::get<ElementWiseSumParam>(attrs.parsed).num_args;
}

std::vector<std::string> ArgNames(const NodeAttrs& attrs) {
  return NumberedNames("arg", NumArgs(attrs));
}

/*! \brief Every input gets the gradient of the sum. */
std::vector<NodeEntry> ElementWiseSumGrad(const NodePtr& node,
                                          const std::vector<NodeEntry>& ograds) {
  // Looked up on the first call, not at static initialization, so the registration of "identity"
  // in another source file has already run.
  static const zorbel::Op* const identity = zorbel::Op::Get("identity");
  std::vector<NodeEntry> gradients;
  for (size_t i = 0; i < node->inputs.size(); ++i) {
    // One node per input: with three inputs, three copies read the same incoming gradient.
    const NodePtr copy = zorbel::Node::Create();
    copy->attrs.op = identity;
    copy->inputs = ograds;
    gradients.push_back({copy, 0, 0});
  }
  return gradients;
}

void ElementWiseSumCompute(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                           const Requests& req, const Blobs& outputs) {
  // kAddTo adds the sum to what the output holds, and kNullOp leaves it untouched.
  if (req[0] != kNullOp) SumBlobs(inputs, req[0] == kAddTo, outputs[0]);
}

ZORBEL_REGISTER_OP("add_n")
    .add_alias("ElementWiseSum")
    .describe(R"(Add all input arguments element-wise.

.. math::
   add\_n(a_1, a_2, ..., a_n) = a_1 + a_2 + ... + a_n

``add_n`` is potentially more efficient than calling ``add`` by `n` times.
)" DEFINED_HERE)
    .set_attr_parse_fn(ParamParser<ElementWiseSumParam>)
    .set_num_inputs(NumArgs)
    .set_attr<zorbel::FListInputNames>("FListInputNames", ArgNames)
    .set_attr<std::string>("key_var_num_args", "num_args")
    .set_attr<FCompute>("FCompute<cpu>", ElementWiseSumCompute)
    .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}}))
    .set_attr<zorbel::FInferShape>("FInferShape", SameShape)
    .set_attr<zorbel::FInferType>("FInferType", SameType)
    .set_attr<zorbel::FGradient>("FGradient", ElementWiseSumGrad)
    .add_argument("args", "ndarray-or-symbol[]", "Positional input arguments");

}  // namespace
}  // namespace op
}  // namespace quorvel
