#include <zorbel/pass.h>

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

namespace zorbel {
namespace {

/*! \brief A node that uses a variable. */
struct Use {
  NodePtr node;
  /*! \brief The version that the node reads, or that it makes by writing. */
  uint32_t version;
  bool writes;

  /*! \brief By version; the write that makes a version comes before those who read it. */
  friend bool operator<(const Use& a, const Use& b) {
    return std::tuple(a.version, !a.writes) < std::tuple(b.version, !b.writes);
  }
};

using History = std::vector<Use>;

/*! \brief For each input of a node whether the node writes to it. */
std::vector<bool> WrittenInputs(const Node& node) {
  std::vector<bool> written(node.inputs.size());
  for (uint32_t i : node.mutated_inputs()) written[i] = true;
  return written;
}

/*! \brief Calls `wait_for` with the other uses of a variable that one use of it must wait for. */
template <typename WaitFor>
void VisitEarlierUses(const History& history, uint32_t version, bool writes, WaitFor wait_for) {
  const auto this_version =
      std::lower_bound(history.begin(), history.end(), Use{nullptr, version, true});
  if (!writes) {
    if (this_version->writes) wait_for(this_version->node);
    return;
  }
  auto earlier = this_version;
  while (earlier != history.begin() && !std::prev(earlier)->writes) wait_for((--earlier)->node);
  if (earlier != this_version) return;
  // Nobody reads the version before this one, so the node waits for the write that made it.
  if (earlier != history.begin()) --earlier;
  if (earlier->writes) wait_for(earlier->node);
}

Graph OrderMutation(const Graph& src) {
  // Only variables that some node uses after a write need an order.
  std::unordered_map<const Node*, History> histories;
  DFSVisit(src.outputs, [&](const NodePtr& node) {
    for (const NodeEntry& input : node->inputs) {
      if (input.node->is_variable() && input.version != 0) histories[input.node.get()];
    }
  });
  if (histories.empty()) return src;

  std::unordered_map<const Node*, NodePtr> copies;
  const auto copy_or_same = [&](const NodePtr& node) {
    const auto it = copies.find(node.get());
    return it != copies.end() ? it->second : node;
  };
  DFSVisit(src.outputs, [&](const NodePtr& node) {
    const std::vector<bool> written = WrittenInputs(*node);
    bool needs_copy = false;
    for (size_t i = 0; i < node->inputs.size(); ++i) {
      const NodeEntry& input = node->inputs[i];
      needs_copy |= copies.count(input.node.get()) != 0;
      if (!input.node->is_variable()) continue;
      needs_copy |= input.version != 0;
      const auto history = histories.find(input.node.get());
      if (history != histories.end()) history->second.push_back({node, input.version, written[i]});
    }
    for (const NodePtr& dependency : node->control_deps) {
      needs_copy |= copies.count(dependency.get()) != 0;
    }
    if (!needs_copy) return;
    NodePtr copy = Node::Create();
    copy->attrs = node->attrs;
    copies.emplace(node.get(), std::move(copy));
  });
  for (auto& [variable, history] : histories) std::sort(history.begin(), history.end());

  for (const auto& pair : copies) {
    const Node* node = pair.first;
    Node* copy = pair.second.get();
    for (const NodeEntry& input : node->inputs) {
      copy->inputs.push_back({copy_or_same(input.node), input.index, input.version});
    }
    for (const NodePtr& dependency : node->control_deps) {
      copy->control_deps.push_back(copy_or_same(dependency));
    }
    const std::vector<bool> written = WrittenInputs(*node);
    for (size_t i = 0; i < node->inputs.size(); ++i) {
      const NodeEntry& input = node->inputs[i];
      const auto history = histories.find(input.node.get());
      if (history == histories.end()) continue;
      VisitEarlierUses(history->second, input.version, written[i], [&](const NodePtr& earlier) {
        if (earlier.get() != node) copy->control_deps.push_back(copy_or_same(earlier));
      });
    }
  }

  Graph result;
  for (const NodeEntry& output : src.outputs) {
    result.outputs.push_back({copy_or_same(output.node), output.index, output.version});
  }
  return result;
}

ZORBEL_REGISTER_PASS("OrderMutation")
    .describe(
        "Return a new graph that adds control dependencies, to order the mutation and reads if "
        "mutation exists.")
    .set_function(OrderMutation)
    .set_changes_graph(true);

}  // namespace
}  // namespace zorbel
