/*
 * Numbers the nodes of a graph and stores their edges in flat arrays that can be read by index.
 * Graph::indexed_graph builds this index on first use and keeps it. The constructor relies on
 * DFSVisit reaching a node after everything it depends on, because inputs are looked up in
 * node2index_ while the walk is still going on; the views into the arrays are set when the walk is
 * over.
 */
#include <zorbel/graph.h>

#include <limits>

namespace zorbel {

const IndexedGraph& Graph::indexed_graph() const {
  if (!indexed_graph_) indexed_graph_ = std::make_shared<const IndexedGraph>(*this);
  return *indexed_graph_;
}

IndexedGraph::IndexedGraph(const Graph& graph) : entry_offsets_{0} {
  // The lists of all nodes grow while the nodes are numbered, so their views come afterwards.
  std::vector<size_t> input_offsets{0};
  std::vector<size_t> control_offsets{0};
  const auto earlier_node = [&](const NodePtr& nptr) {
    const auto it = node2index_.find(nptr.get());
    CHECK(it != node2index_.end())
        << "node \"" << nptr->attrs.name << "\" depends on its own output";
    return it->second;
  };
  // Attributes that were set after the node had been read may have taken outputs from it.
  const auto existing_entry = [&](const zorbel::NodeEntry& e) {
    const uint32_t node_id = earlier_node(e.node);
    CHECK_LT(e.index, entry_offsets_[node_id + 1] - entry_offsets_[node_id])
        << "node \"" << e.node->attrs.name << "\" has no such output";
    return NodeEntry{node_id, e.index, e.version};
  };
  DFSVisit(graph.outputs, [&](const NodePtr& n) {
    CHECK_LT(nodes_.size(), std::numeric_limits<uint32_t>::max());
    const auto node_id = static_cast<uint32_t>(nodes_.size());
    for (const zorbel::NodeEntry& e : n->inputs) input_entries_.push_back(existing_entry(e));
    for (const NodePtr& nptr : n->control_deps) control_deps_.push_back(earlier_node(nptr));
    input_offsets.push_back(input_entries_.size());
    control_offsets.push_back(control_deps_.size());
    // Outputs of all nodes are numbered in one sequence. Two variables and then a node with 2
    // outputs give the offsets 0, 1, 2, 4, so the last output has number 2 + 1 = 3.
    entry_offsets_.push_back(entry_offsets_.back() + n->num_outputs());
    if (n->is_variable()) input_nodes_.push_back(node_id);
    // The node becomes known after its own inputs were looked up, so one that takes its own output
    // fails.
    node2index_.emplace(n.get(), node_id);
    nodes_.push_back({n.get(), {}, {}});
  });
  for (const zorbel::NodeEntry& e : graph.outputs) output_entries_.push_back(existing_entry(e));
  for (size_t i = 0; i < nodes_.size(); ++i) {
    Node& node = nodes_[i];
    node.inputs = {input_entries_.data() + input_offsets[i],
                   input_offsets[i + 1] - input_offsets[i]};
    node.control_deps = {control_deps_.data() + control_offsets[i],
                         control_offsets[i + 1] - control_offsets[i]};
    for (uint32_t position : node.source_node->mutated_inputs()) {
      mutated_input_nodes_.insert(node.inputs[position].node_id);
    }
  }
}

}  // namespace zorbel
