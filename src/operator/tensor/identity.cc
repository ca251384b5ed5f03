// Operators that copy their input, and differ in the gradient that they pass back.
#include "ndarray/copy.h"
#include "operator/common/elemwise.h"
#include "operator/tensor/init_op.h"

namespace quorvel {
namespace op {

using zorbel::NodeEntry;
using zorbel::NodePtr;

void IdentityCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                     const Requests& req, const Blobs& outputs) {
  if (req[0] != kNullOp) CopyBlob(inputs[0], req[0] == kAddTo, outputs[0]);
}

namespace {

/*! \brief "FGradient": one, whatever the gradient of the output is. */
std::vector<NodeEntry> MakeOnesGradNode(const NodePtr& node, const std::vector<NodeEntry>& ograds) {
  std::vector<NodeEntry> ones = MakeGradNode("_ones", node, {}, {});
  // The type is that of the input.
  kestro::get<InitOpParam>(ones[0].node->attrs.parsed).dtype = -1;
  return ones;
}

/*! \brief "FGradient": the output's gradient for the first input, zero for the second. */
std::vector<NodeEntry> MakeCopyZeroGradNodes(const NodePtr& node,
                                             const std::vector<NodeEntry>& ograds) {
  std::vector<NodeEntry> gradients = MakeGradNode("_backward_copy", node, ograds, {});
  const NodePtr zeros = zorbel::Node::Create();
  zeros->attrs.op = zorbel::Op::Get("_zeros");
  zeros->attrs.name = "zeros";
  gradients.push_back({zeros, 0, 0});
  return gradients;
}

REGISTER_UNARY_COMPUTE("_copy", IdentityCompute)
    .add_alias("identity")
    .describe("Identity mapping, copy src to output" FROM_HERE)
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"_copy"});

ZORBEL_REGISTER_OP("_backward_copy")
    .set_attr<zorbel::TIsBackward>("TIsBackward", true)
    .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}}))
    .set_attr<FCompute>("FCompute<cpu>", IdentityCompute);

REGISTER_UNARY_COMPUTE("BlockGrad", IdentityCompute)
    .add_alias("stop_gradient")
    .describe("Get output from a symbol and pass 0 gradient back" FROM_HERE)
    .set_attr<zorbel::FGradient>("FGradient", MakeZeroGradNodes);

REGISTER_UNARY_COMPUTE("make_loss", IdentityCompute)
    .describe(
        "Get output from a symbol and pass 1 gradient back. This is used as a terminal loss if "
        "unary and binary operator are used to composite a loss with no declaration of backward "
        "dependency" FROM_HERE)
    .set_attr<zorbel::FGradient>("FGradient", MakeOnesGradNode);

// Gives its first input the shape of the second one, where the graph knows no other.
ZORBEL_REGISTER_OP("_identity_with_attr_like_rhs")
    .set_num_inputs(2)
    .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}}))
    .set_attr<FCompute>("FCompute<cpu>", IdentityCompute)
    .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<2, 1>)
    .set_attr<zorbel::FGradient>("FGradient", MakeCopyZeroGradNodes);

}  // namespace
}  // namespace op
}  // namespace quorvel
