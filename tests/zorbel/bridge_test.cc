/*
 * Checks that layers and array functions from the older registries work as operators once
 * RegisterLegacyOpProp and RegisterLegacyNDFunc have run. The layer tests get the operator from
 * LayerOp and a composed node from LayerNode, then look up attributes such as FInferShape or
 * FGradient by name and call them on that node. The array function tests build no graph: they fill
 * a NodeAttrs by hand and call FNDArrayFunction on it. The operator registry is shared by the
 * whole process, so a test runs the registration it needs before it looks an operator up.
 */
#include "zorbel/bridge.h"

#include <quorvel/ndarray.h>
#include <zorbel/op.h>
#include <zorbel/symbol.h>

#include "testing.h"

namespace quorvel {
namespace op {
namespace {

using testing::ElementsAre;
using testing::Pair;
using zorbel::NodeEntry;
using zorbel::NodePtr;
using zorbel::Op;
using zorbel::Symbol;

// Registration has to come first, because Op::Get fails for a name that is not registered. Calling
// this from several tests is fine, since a repeated registration changes nothing.
const Op* LayerOp() {
  RegisterLegacyOpProp();
  return Op::Get("TestScale");
}

/*! \brief A composed node of the layer in scale_layer.cc. */
NodePtr LayerNode(const std::string& name) {
  Symbol symbol = Symbol::CreateFunctor(LayerOp(), {{"factor", "2"}});
  // With no inputs given, Compose makes a variable for each missing one and names it after the
  // node, which is where "scale_num_updates" comes from.
  symbol.Compose({}, {}, name);
  return symbol.outputs[0].node;
}

TEST(LayerBridge, RegistersALayerOnceWithItsGradient) {
  const Op* op = LayerOp();
  const size_t num_arguments = op->arguments.size();
  // A second run that added the arguments again would make the list longer than the size taken
  // before it.
  RegisterLegacyOpProp();
  EXPECT_EQ(op->arguments.size(), num_arguments);
  EXPECT_EQ(op->description, "Scales its data.");

  const Op* backward = Op::Get("_backward_TestScale");
  // The default of false makes the check fail if the attribute was not set at all.
  EXPECT_TRUE(Op::GetAttr<zorbel::TIsBackward>("TIsBackward").get(backward, false));
  EXPECT_TRUE(Op::GetAttr<TIsLayerOpBackward>("TIsLayerOpBackward").get(backward, false));
}

TEST(LayerBridge, AnswersForANode) {
  const NodePtr node = LayerNode("scale");
  // Two arguments and one state make three inputs. The state comes last, so its index 2 is the one
  // reported as mutated. One of the two outputs is hidden.
  EXPECT_EQ(node->num_inputs(), 3u);
  EXPECT_EQ(node->num_outputs(), 2u);
  EXPECT_EQ(node->num_visible_outputs(), 1u);
  EXPECT_THAT(node->mutated_inputs(), ElementsAre(2u));
  EXPECT_EQ(node->inputs[2].node->attrs.name, "scale_num_updates");
  const auto& inplace = Op::GetAttr<zorbel::FInplaceOption>("FInplaceOption");
  EXPECT_THAT(inplace[node->attrs.op](node->attrs), ElementsAre(Pair(0, 0)));

  const auto& infer_shape = Op::GetAttr<zorbel::FInferShape>("FInferShape")[node->attrs.op];
  // The vectors must match the node's three inputs and two outputs. Their shapes start out
  // unknown, and the shape of input 0 is enough to infer the rest.
  Shapes in(3), out(2);
  EXPECT_FALSE(infer_shape(node->attrs, &in, &out));
  EXPECT_EQ(in, Shapes(3)) << "what an incomplete inference found is not kept";
  in[0] = {4, 5};
  EXPECT_TRUE(infer_shape(node->attrs, &in, &out));
  EXPECT_THAT(in, ElementsAre(TShape{4, 5}, TShape{1}, TShape{1}));
  // Two shapes for a node of three inputs give the iattr.size=2 and inputs.size=3 of the message.
  in.pop_back();
  EXPECT_ERROR(infer_shape(node->attrs, &in, &out),
               "op=TestScale, inputs.size=3, iattr.size=2, arg.size=2: QVSymbolCompose has not "
               "connected the inputs");
}

TEST(LayerBridge, MakesTheGradientNode) {
  const NodePtr node = LayerNode("scale");
  // FGradient takes one gradient per output, the hidden one included, although the backward node
  // does not read `hidden`.
  const NodePtr grad = zorbel::CreateVariableNode("grad"), hidden = zorbel::Node::Create();
  const auto grads =
      Op::GetAttr<zorbel::FGradient>("FGradient")[node->attrs.op](node, {{grad}, {hidden}});
  ASSERT_EQ(grads.size(), 3u);
  const NodePtr backward = grads[0].node;
  EXPECT_EQ(backward->attrs.name, "scale_backward");
  // The addresses are compared because both nodes must use the same property object, not two equal
  // ones.
  EXPECT_EQ(&OpPropGetOpProperty(backward->attrs), &OpPropGetOpProperty(node->attrs));
  EXPECT_THAT(backward->control_deps, ElementsAre(node));
  EXPECT_EQ(grads[1].node, backward);
  EXPECT_EQ(grads[1].index, 1u);
  // The state is an input too and needs an entry, so it gets a node that stands for no gradient.
  EXPECT_EQ(grads[2].node->attrs.op->name, "_NoGradient");

  // The gradient of the output, the weight, the hidden output, and the state.
  std::vector<std::pair<NodePtr, uint32_t>> inputs;
  for (const NodeEntry& input : backward->inputs) inputs.emplace_back(input.node, input.index);
  EXPECT_THAT(inputs, ElementsAre(Pair(grad, 0u), Pair(node->inputs[1].node, 0u), Pair(node, 1u),
                                  Pair(node->inputs[2].node, 0u)));
  // The state is input 2 of the forward node but input 3 here, as the backward node has its own
  // input order.
  EXPECT_THAT(backward->mutated_inputs(), ElementsAre(3u));
  const auto& inplace = Op::GetAttr<zorbel::FInplaceOption>("FInplaceOption");
  EXPECT_THAT(inplace[backward->attrs.op](backward->attrs), ElementsAre(Pair(0, 0)));
}

TEST(LayerBridge, NamesTheNodeWhoseParametersAreWrong) {
  // Parameters are parsed when the functor is created, before Compose gives a name, so the message
  // shows an empty one.
  EXPECT_ERROR(Symbol::CreateFunctor(LayerOp(), {{"factor", "wide"}}),
               "expect float but value='wide', in operator TestScale(name=\"\", factor=\"wide\")");
}

TEST(ArrayFunctionBridge, ReadsScalarsByNameAndHandsOnTheRest) {
  std::vector<float> scalars;
  std::map<std::string, std::string> params;
  kestro::Registry<NDArrayFunctionReg>::Get()
      ->__REGISTER__("_test_array_function")
      .set_counts(0, 2, 0)
      .add_argument("a", "float", "")
      .add_argument("b", "float", "")
      .FunctionRegEntryBase::set_function([&](NDArray** inputs, float* given, NDArray** outputs,
                                              int num_params, char** keys, char** values) {
        scalars.assign(given, given + 2);
        for (int i = 0; i < num_params; ++i) params[keys[i]] = values[i];
      });
  // Has to follow the registration above, so that the new function is there to be turned into an
  // operator.
  RegisterLegacyNDFunc();
  zorbel::NodeAttrs attrs;
  attrs.op = Op::Get("_test_array_function");
  const auto call = [&] {
    std::vector<NDArray> outputs;
    Op::GetAttr<FNDArrayFunction>("FNDArrayFunction")[attrs.op](attrs, {}, &outputs);
  };

  // Scalars arrive in the order they were declared, not in that of the dict. Parsing skips the
  // leading space and stops at the "x", which gives 2.5. "text" is not a declared argument, so it
  // is handed on as a key and value.
  attrs.dict = {{"b", " 2.5x"}, {"a", "1"}, {"text", ""}};
  call();
  EXPECT_THAT(scalars, ElementsAre(1, 2.5));
  EXPECT_THAT(params, ElementsAre(Pair("text", "")));

  attrs.dict = {{"a", "wide"}, {"b", "1"}};
  EXPECT_ERROR(call(), "Invalid Parameter format for a expect float but value='wide'");
  // Well formed, but beyond the largest float of about 3.4e38, so it is refused like text that is
  // no number.
  attrs.dict = {{"a", "1e99"}, {"b", "1"}};
  EXPECT_ERROR(call(), "Invalid Parameter format for a expect float but value='1e99'");
  attrs.dict = {{"a", "1"}};
  EXPECT_ERROR(call(), "Missing scalar param b");
}

// The size is a parameter of its own, separate from the image text, so the operator has to compare
// the two.
TEST(ArrayFunctionBridge, RefusesAnImageThatIsShorterThanItsSize) {
  RegisterLegacyNDFunc();
  zorbel::NodeAttrs attrs;
  attrs.op = Op::Get("_imdecode");
  attrs.dict = {{"index", "0"}, {"x0", "0"}, {"x1", "0"},   {"y0", "0"},
                {"y1", "0"},    {"c", "3"},  {"size", "1"}, {"str_img", ""}};
  std::vector<NDArray> outputs(1);
  EXPECT_ERROR(
      Op::GetAttr<FNDArrayFunction>("FNDArrayFunction")[attrs.op](attrs, {NDArray()}, &outputs),
      "the image has fewer bytes than \"size\" says");
}

}  // namespace
}  // namespace op
}  // namespace quorvel
