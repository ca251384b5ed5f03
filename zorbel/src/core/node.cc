/*
 * Answers what a graph node needs to know from its operator: how many inputs and outputs it has,
 * and which inputs it writes to. A function given by the operator takes precedence over its fixed
 * number, and a variable counts as having no inputs and one output. The destructor releases long
 * chains of nodes without deep recursion.
 */
#include <zorbel/node.h>
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>

#include <utility>

namespace zorbel {

Node::~Node() {
  if (inputs.empty() && control_deps.empty()) return;
  // If every node released the ones before it, a long chain would overflow the stack. So the first
  // destructor on a thread releases them all, while those that run inside it only hand on theirs.
  thread_local std::vector<NodePtr>* released = nullptr;
  std::vector<NodePtr> nodes;
  const bool is_first = released == nullptr;
  if (is_first) released = &nodes;
  for (NodeEntry& input : inputs) released->push_back(std::move(input.node));
  for (NodePtr& node : control_deps) released->push_back(std::move(node));
  if (!is_first) return;
  while (!nodes.empty()) {
    // The node has to leave the list before it is destroyed: its destructor, which may run at the
    // end of this turn, appends to the same list.
    const NodePtr node = std::move(nodes.back());
    nodes.pop_back();
  }
  released = nullptr;
}

uint32_t Node::num_inputs() const {
  if (is_variable()) return 0;
  return attrs.op->num_inputs_fn ? attrs.op->num_inputs_fn(attrs) : attrs.op->num_inputs;
}

uint32_t Node::num_outputs() const {
  if (is_variable()) return 1;
  return attrs.op->num_outputs_fn ? attrs.op->num_outputs_fn(attrs) : attrs.op->num_outputs;
}

uint32_t Node::num_visible_outputs() const {
  static const auto& visible = Op::GetAttr<FNumVisibleOutputs>("FNumVisibleOutputs");
  return visible.count(attrs.op) ? visible[attrs.op](attrs) : num_outputs();
}

std::vector<uint32_t> Node::mutated_inputs() const {
  static const auto& mutate = Op::GetAttr<FMutateInputs>("FMutateInputs");
  if (!mutate.count(attrs.op)) return {};
  std::vector<uint32_t> positions = mutate[attrs.op](attrs);
  // The positions come from the operator alone, so they are compared with the inputs that are
  // really there before callers such as IndexedGraph use them as indices.
  for (uint32_t position : positions) {
    CHECK_LT(position, inputs.size())
        << "operator " << attrs.op->name << " writes to an input that node \"" << attrs.name
        << "\" does not have: Compose has not connected the inputs";
  }
  return positions;
}

NodePtr CreateVariableNode(const std::string& name) {
  NodePtr node = Node::Create();
  node->attrs.name = name;
  node->attrs.parsed = VariableParam();
  return node;
}

void SetInputAttrs(Node* node) {
  static const auto& set_attr = Op::GetAttr<FSetInputVarAttrOnCompose>("FSetInputVarAttrOnCompose");
  if (!set_attr.count(node->attrs.op)) return;
  for (size_t i = 0; i < node->inputs.size(); ++i) {
    const NodePtr& input = node->inputs[i].node;
    // Inputs that are results of other nodes are passed over. The position goes along, so that the
    // operator can tell its inputs apart.
    if (input->is_variable()) set_attr[node->attrs.op](node->attrs, input, static_cast<int>(i));
  }
}

}  // namespace zorbel
