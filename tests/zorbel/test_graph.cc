/*
 * Supplies the pass tests with tiny operators, helpers that build graphs from them, and a text
 * form to compare the results. Var and Apply create nodes, Output picks another output of one, and
 * MakeGraph collects the final entries. Text and TextOf call each other to write out how an entry
 * is computed, down to its variables. The operators are found by name when Apply or a gradient
 * function asks for them, so their registration has to come first.
 */
#include "zorbel/test_graph.h"

#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>

#include <algorithm>
#include <utility>

namespace test_graph {
namespace {

using zorbel::Node;
using zorbel::NodeAttrs;
using zorbel::NodeEntry;
using zorbel::NodePtr;
using zorbel::TShape;

/*! \brief All shapes are the same one; each may know other dimensions of it. */
bool SameShape(const NodeAttrs&, std::vector<TShape>* in_attrs, std::vector<TShape>* out_attrs) {
  // Starts without dimensions, which stands for an unknown shape; a single 0 stands for one
  // unknown dimension.
  TShape shape;
  for (const auto* shapes : {in_attrs, out_attrs}) {
    for (const TShape& known : *shapes) {
      if (shape.ndim() == 0) shape = known;
      if (known.ndim() == 0) continue;
      CHECK_EQ(shape.ndim(), known.ndim()) << "shapes differ";
      for (uint32_t i = 0; i < shape.ndim(); ++i) {
        // Fills gaps from each shape in turn: (2,0) and (0,3) give (2,3), while (2,0) and (3,0)
        // fail the check below.
        if (shape[i] == 0) shape[i] = known[i];
        CHECK(known[i] == 0 || known[i] == shape[i]) << "shapes differ";
      }
    }
  }
  // Writes the merged shape back to both sides, so knowledge flows from outputs to inputs too. If
  // nothing was known, all stay empty.
  for (auto* shapes : {in_attrs, out_attrs}) std::fill(shapes->begin(), shapes->end(), shape);
  return true;
}

std::vector<NodeEntry> AddGradient(const NodePtr&, const std::vector<NodeEntry>& out_grads) {
  // A sum hands its gradient on unchanged, so both inputs get the same entry and no node is added.
  return {out_grads[0], out_grads[0]};
}

std::vector<NodeEntry> MulGradient(const NodePtr& node, const std::vector<NodeEntry>& out_grads) {
  NodePtr gradient = Node::Create();
  gradient->attrs.op = zorbel::Op::Get("_backward_pass_mul");
  gradient->attrs.name = node->attrs.name + "_backward";
  gradient->inputs = {out_grads[0], node->inputs[0], node->inputs[1]};
  // Makes the gradient node wait for the forward node, even though it uses none of that node's
  // outputs.
  gradient->control_deps = {node};
  // One output for each input of the product, in the same order.
  return {{gradient, 0, 0}, {gradient, 1, 0}};
}

std::vector<std::pair<int, int>> AnyInput(const NodeAttrs&) { return {{0, 0}, {1, 0}}; }

ZORBEL_REGISTER_OP("_pass_add")
    .set_num_inputs(2)
    .set_attr<zorbel::FInferShape>("FInferShape", SameShape)
    .set_attr<zorbel::FInplaceOption>("FInplaceOption", AnyInput)
    .set_attr<zorbel::FGradient>("FGradient", AddGradient);

ZORBEL_REGISTER_OP("_pass_mul")
    .set_num_inputs(2)
    .set_attr<zorbel::FInferShape>("FInferShape", SameShape)
    .set_attr<zorbel::FGradient>("FGradient", MulGradient);

ZORBEL_REGISTER_OP("_backward_pass_mul")
    .set_num_inputs(3)
    .set_num_outputs(2)
    .set_attr<zorbel::TIsBackward>("TIsBackward", true);

ZORBEL_REGISTER_OP("_pass_split")
    .set_num_outputs(2)
    .set_attr<zorbel::FInferShape>("FInferShape", SameShape);

ZORBEL_REGISTER_OP("_pass_update")
    .set_num_inputs(2)
    .set_attr<zorbel::FInferShape>("FInferShape", SameShape)
    .set_attr<zorbel::FMutateInputs>("FMutateInputs",
                                     [](const NodeAttrs&) { return std::vector<uint32_t>{0}; });

ZORBEL_REGISTER_OP("_pass_copy");

// A node used twice is written out twice, and control dependencies don't appear in the text.
std::string TextOf(const NodeEntry& entry) {
  const Node& node = *entry.node;
  if (node.is_variable()) return node.attrs.name;
  std::string op = node.attrs.op->name;
  // Keeps what follows the last underscore: "_pass_add" becomes "add".
  op = op.substr(op.rfind('_') + 1);
  // The rule above would give "mul" here as well, the same as for the forward operator.
  if (node.attrs.op->name == "_backward_pass_mul") op = "dmul";
  const std::string index = node.num_outputs() > 1 ? "[" + std::to_string(entry.index) + "]" : "";
  return op + "(" + Text(node.inputs) + ")" + index;
}

}  // namespace

NodeEntry Var(const std::string& name) { return {zorbel::CreateVariableNode(name), 0, 0}; }

NodeEntry Apply(const std::string& op, const std::string& name, std::vector<NodeEntry> inputs,
                std::unordered_map<std::string, std::string> attrs) {
  NodePtr node = Node::Create();
  node->attrs.op = zorbel::Op::Get(op);
  node->attrs.name = name;
  // The attributes are stored as given; no parser is run on them here.
  node->attrs.dict = std::move(attrs);
  node->inputs = std::move(inputs);
  return {std::move(node), 0, 0};
}

NodeEntry Output(const NodeEntry& entry, uint32_t index) { return {entry.node, index, 0}; }

zorbel::Graph MakeGraph(std::vector<NodeEntry> outputs) {
  zorbel::Graph graph;
  graph.outputs = std::move(outputs);
  return graph;
}

std::string Text(const std::vector<NodeEntry>& entries) {
  std::string text;
  for (const NodeEntry& entry : entries) text += (text.empty() ? "" : ", ") + TextOf(entry);
  return text;
}

// An empty result means that nothing was thrown. Exceptions of other types pass through to the
// caller.
std::string ErrorOf(const std::function<void()>& f) {
  try {
    f();
  } catch (const kestro::Error& e) {
    const std::string text = e.what();
    // Without a stack trace the search finds nothing, and substr then keeps the whole text.
    return text.substr(0, text.find("\n\nStack trace"));
  }
  return "";
}

}  // namespace test_graph
