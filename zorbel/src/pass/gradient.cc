#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>
#include <zorbel/pass.h>
#include <zorbel/pass_functions.h>

#include <algorithm>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace zorbel {
namespace {

NodeEntry DefaultAggregateGradient(std::vector<NodeEntry>&& gradients) {
  if (gradients.size() == 1) return std::move(gradients[0]);
  NodePtr node = Node::Create();
  node->attrs.op = Op::Get(gradients.empty() ? "__zero__" : "__ewise_sum__");
  node->inputs = std::move(gradients);
  return {std::move(node), 0, 0};
}

/*! \brief The gradient of one output of a node. */
struct GradEntry {
  NodeEntry summed;
  std::vector<NodeEntry> contributions;
  /*! \brief False once an operator that infers shapes itself has contributed. */
  bool hint_pending = true;
};

/*! \brief A node that the gradients flow through. */
struct Visited {
  NodePtr node;
  /*! \brief What its gradient is made from: the node, or a copy that is computed again. */
  NodePtr forward;
  std::vector<GradEntry> outputs;
};

/*! \brief The visited nodes, each after those that it depends on. */
class GradTable {
 public:
  explicit GradTable(const std::vector<NodeEntry>& ys) { Visit(ys); }

  void Visit(const std::vector<NodeEntry>& heads) {
    DFSVisit(heads, [this](const NodePtr& node) {
      if (!index_.emplace(node.get(), nodes_.size()).second) return;
      nodes_.push_back({node, node, std::vector<GradEntry>(node->num_outputs())});
    });
  }

  std::vector<Visited>& nodes() { return nodes_; }
  bool Contains(const NodePtr& node) const { return index_.count(node.get()) != 0; }
  Visited& operator[](const NodePtr& node) { return nodes_[index_.at(node.get())]; }

  GradEntry& operator[](const NodeEntry& entry) {
    const auto it = index_.find(entry.node.get());
    CHECK(it != index_.end()) << "No head of the gradient depends on node \""
                              << entry.node->attrs.name << "\"";
    std::vector<GradEntry>& outputs = nodes_[it->second].outputs;
    CHECK_LT(entry.index, outputs.size())
        << "Node \"" << entry.node->attrs.name << "\" has no such output";
    return outputs[entry.index];
  }

 private:
  std::vector<Visited> nodes_;
  std::unordered_map<const Node*, size_t> index_;
};

/*! \brief Copies the nodes that the caller selects; the copies read one another. */
void MakeMirrors(const pass::MirrorFunction& mirror_fun, GradTable* table) {
  for (Visited& visited : table->nodes()) {
    if (mirror_fun(*visited.node) == 0) continue;
    NodePtr mirror = Node::Create();
    *mirror = *visited.node;
    mirror->attrs.name += "_mirror";
    for (NodeEntry& input : mirror->inputs) input.node = (*table)[input.node].forward;
    for (NodePtr& dependency : mirror->control_deps) dependency = (*table)[dependency].forward;
    visited.forward = std::move(mirror);
  }
}

/*!
 * \brief Has all that the pass has made read the copies that the gradients need anyway.
 *
 * The gradient of a node without a copy would read the originals, and so keep them. But where no
 * gradient goes on, as behind layers that are not trained, a copy would keep more than it frees.
 */
void ReadMirrors(const std::vector<NodeEntry>& gradients, const std::vector<NodeEntry>& ys_out_grad,
                 GradTable* table) {
  const auto is_copied = [](const Visited& visited) { return visited.forward != visited.node; };
  if (std::none_of(table->nodes().begin(), table->nodes().end(), is_copied)) return;
  table->Visit(ys_out_grad);  // From here on it holds all that is the caller's.
  std::unordered_set<NodePtr> made;
  DFSVisit(gradients, [&](const NodePtr& node) {
    if (!table->Contains(node)) made.insert(node);
  });
  for (const NodePtr& node : made) {
    for (NodeEntry& input : node->inputs) {
      if (!table->Contains(input.node)) continue;
      const NodePtr& forward = (*table)[input.node].forward;
      if (made.count(forward) != 0) input.node = forward;
    }
  }
}

template <typename T>
T GetFunction(const Graph& src, const std::string& attr_name, const T& default_function) {
  return src.attrs.count(attr_name) ? src.GetAttr<T>(attr_name) : default_function;
}

Graph Gradient(Graph src) {
  CHECK(src.attrs.count("grad_ys")) << "Gradient require grad_ys to be presented.";
  CHECK(src.attrs.count("grad_ys_out_grad"))
      << "Gradient require grad_ys_out_grad to be presented.";
  CHECK(src.attrs.count("grad_xs")) << "Gradient require grad_xs to be presented.";
  const auto& ys = src.GetAttr<std::vector<NodeEntry>>("grad_ys");
  const auto& ys_out_grad = src.GetAttr<std::vector<NodeEntry>>("grad_ys_out_grad");
  const auto& xs = src.GetAttr<std::vector<NodeEntry>>("grad_xs");
  const auto aggregate_fun =
      GetFunction<pass::AggregateFunction>(src, "grad_aggregate_fun", DefaultAggregateGradient);
  const auto mirror_fun = GetFunction<pass::MirrorFunction>(src, "grad_mirror_fun", nullptr);
  const auto attr_hint_fun = GetFunction<pass::AttrHintFunction>(src, "attr_hint_fun", nullptr);

  const auto sum_up = [&](GradEntry* entry, const NodeEntry& like) {
    entry->summed = aggregate_fun(std::move(entry->contributions));
    if (entry->hint_pending && attr_hint_fun) entry->summed = attr_hint_fun(entry->summed, like);
  };

  GradTable table(ys);
  CHECK_EQ(ys.size(), ys_out_grad.size());
  for (size_t i = 0; i < ys.size(); ++i) table[ys[i]].contributions.push_back(ys_out_grad[i]);
  if (mirror_fun) MakeMirrors(mirror_fun, &table);

  static const auto& gradient = Op::GetAttr<FGradient>("FGradient");
  static const auto& infer_shape = Op::GetAttr<FInferShape>("FInferShape");
  std::vector<NodeEntry> out_grads;
  for (auto rit = table.nodes().rbegin(); rit != table.nodes().rend(); ++rit) {
    const NodePtr& node = rit->node;
    if (node->is_variable()) continue;
    out_grads.clear();
    for (uint32_t i = 0; i < rit->outputs.size(); ++i) {
      sum_up(&rit->outputs[i], {node, i, 0});
      out_grads.push_back(rit->outputs[i].summed);
    }
    if (node->inputs.empty()) continue;
    std::vector<NodeEntry> input_grads = gradient[node->attrs.op](rit->forward, out_grads);
    CHECK_EQ(node->inputs.size(), input_grads.size())
        << "Gradient function not returning enough gradient";
    for (size_t i = 0; i < input_grads.size(); ++i) {
      CHECK(input_grads[i].node != nullptr)
          << "Operator " << node->attrs.op->name << " has no gradient for its input " << i;
      GradEntry& entry = table[node->inputs[i]];
      if (infer_shape.count(input_grads[i].node->attrs.op)) entry.hint_pending = false;
      entry.contributions.push_back(std::move(input_grads[i]));
    }
  }

  Graph result;
  for (const NodeEntry& x : xs) {
    GradEntry& entry = table[x];
    if (entry.summed.node == nullptr) sum_up(&entry, x);
    result.outputs.push_back(entry.summed);
  }
  ReadMirrors(result.outputs, ys_out_grad, &table);
  return result;
}

ZORBEL_REGISTER_PASS("Gradient")
    .describe("Return a gradient graph of src.attrs[\"ys\"] wrt src.attrs[\"xs\"]")
    .set_function(Gradient)
    .set_changes_graph(true)
    .require_graph_attr("grad_ys")
    .require_graph_attr("grad_xs")
    .require_graph_attr("grad_ys_out_grad");

}  // namespace
}  // namespace zorbel
