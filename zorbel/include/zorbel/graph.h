/*! \file graph.h
 *  \brief Graphs with their attributes, their numbered form, and the walk over their nodes. */
#pragma once

#include <kestro/any.h>
#include <kestro/array_view.h>
#include <kestro/logging.h>
#include <zorbel/node.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace zorbel {

class IndexedGraph;

/*!
 * \brief A computation, given by its outputs, and what passes have found out about it.
 *
 * Copies share the nodes and the values of the attributes.
 */
class Graph {
 public:
  std::vector<NodeEntry> outputs;
  std::unordered_map<std::string, std::shared_ptr<kestro::any>> attrs;

  /*! \brief The value of an attribute, which must exist and be of this type. */
  template <typename T>
  const T& GetAttr(std::string_view attr_name) const {
    const auto it = attrs.find(std::string(attr_name));
    CHECK(it != attrs.end()) << "Cannot find attribute " << attr_name << " in the graph";
    return kestro::get<T>(std::as_const(*it->second));
  }

  /*! \brief Takes an attribute out of the graph, without copying it if no other graph has it. */
  template <typename T>
  T MoveCopyAttr(const std::string& attr_name) {
    const auto it = attrs.find(attr_name);
    CHECK(it != attrs.end()) << "Cannot find attribute " << attr_name << " in the graph";
    kestro::any& value = *it->second;
    T result =
        it->second.use_count() == 1 ? std::move(kestro::get<T>(value)) : kestro::get<T>(value);
    attrs.erase(it);
    return result;
  }

  template <typename T>
  void SetAttr(const std::string& attr_name, T value) {
    attrs[attr_name] = std::make_shared<kestro::any>(std::move(value));
  }

  /*! \brief The numbered form, made by the first call. It does not follow later changes. */
  const IndexedGraph& indexed_graph() const;

 private:
  mutable std::shared_ptr<const IndexedGraph> indexed_graph_;
};

/*!
 * \brief A graph whose nodes and node outputs are numbered, for tables with a value for each.
 *
 * Every node comes after those that it depends on. Nothing is copied from the nodes, which must
 * outlive this view.
 */
class IndexedGraph {
 public:
  /*! \brief One output of a node. */
  struct NodeEntry {
    uint32_t node_id;
    uint32_t index;
    uint32_t version;
  };

  struct Node {
    const zorbel::Node* source_node;
    kestro::array_view<NodeEntry> inputs;
    kestro::array_view<uint32_t> control_deps;
  };

  explicit IndexedGraph(const Graph& graph);
  IndexedGraph(const IndexedGraph&) = delete;
  IndexedGraph& operator=(const IndexedGraph&) = delete;

  size_t num_nodes() const { return nodes_.size(); }
  const Node& operator[](uint32_t node_id) const { return nodes_[node_id]; }
  /*! \brief The number of a node, which must be in the graph. */
  uint32_t node_index(const zorbel::Node* node) const { return node2index_.at(node); }

  /*! \brief All outputs of all nodes, hidden ones included, are numbered from 0 to this. */
  size_t num_node_entries() const { return entry_offsets_.back(); }
  uint32_t entry_id(uint32_t node_id, uint32_t index) const {
    return static_cast<uint32_t>(entry_offsets_[node_id] + index);
  }
  uint32_t entry_id(const NodeEntry& entry) const { return entry_id(entry.node_id, entry.index); }

  /*! \brief The variables, in ascending order. */
  const std::vector<uint32_t>& input_nodes() const { return input_nodes_; }
  /*! \brief The variables that some operator writes to. */
  const std::unordered_set<uint32_t>& mutated_input_nodes() const { return mutated_input_nodes_; }
  const std::vector<NodeEntry>& output_entries() const { return output_entries_; }

 private:
  std::vector<Node> nodes_;
  std::vector<uint32_t> input_nodes_;
  std::unordered_set<uint32_t> mutated_input_nodes_;
  std::vector<NodeEntry> output_entries_;
  std::unordered_map<const zorbel::Node*, uint32_t> node2index_;
  /*! \brief The number of each node's first output, and of all outputs. */
  std::vector<size_t> entry_offsets_;
  /*! \brief What the views of all nodes show, node after node. */
  std::vector<NodeEntry> input_entries_;
  std::vector<uint32_t> control_deps_;
};

/*!
 * \brief Visits everything that is reachable from the heads, once and after what it depends on.
 * \param heads Where to start, in this order.
 * \param visit Called with each node.
 * \param hash Gives what identifies a node.
 * \param in_degree Gives the number of nodes that a node depends on.
 * \param get_input Gives the i-th of them.
 */
template <typename Node, typename Visit, typename Hash, typename InDegree, typename GetInput>
void PostOrderDFSVisit(const std::vector<Node>& heads, Visit visit, Hash hash, InDegree in_degree,
                       GetInput get_input) {
  // The nodes on the way from a head to the current one, with the next input to look at.
  std::vector<std::pair<Node, uint32_t>> path;
  std::unordered_set<decltype(hash(heads[0]))> seen;
  for (const Node& head : heads) {
    if (seen.insert(hash(head)).second) path.emplace_back(head, 0);
    while (!path.empty()) {
      auto& [node, next_input] = path.back();
      if (next_input == in_degree(node)) {
        visit(node);
        path.pop_back();
        continue;
      }
      const Node input = get_input(node, next_input++);
      if (seen.insert(hash(input)).second) path.emplace_back(input, 0);
    }
  }
}

/*!
 * \brief Calls `visit(const NodePtr&)` for every node of a graph.
 *
 * A node comes after its inputs, in their order, and then its control dependencies. The order of
 * the arguments of a symbol and the numbers of nodes are this order. The visitor must not change
 * the inputs or dependencies of any node.
 */
template <typename Visit>
void DFSVisit(const std::vector<NodeEntry>& heads, Visit visit) {
  std::vector<const NodePtr*> nodes;
  nodes.reserve(heads.size());
  for (const NodeEntry& head : heads) nodes.push_back(&head.node);
  PostOrderDFSVisit(
      nodes, [&](const NodePtr* node) { visit(*node); },
      [](const NodePtr* node) { return node->get(); },
      [](const NodePtr* node) { return (*node)->inputs.size() + (*node)->control_deps.size(); },
      [](const NodePtr* node, size_t i) {
        const std::vector<NodeEntry>& inputs = (*node)->inputs;
        return i < inputs.size() ? &inputs[i].node : &(*node)->control_deps[i - inputs.size()];
      });
}

}  // namespace zorbel
