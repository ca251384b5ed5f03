/*
 * Decides on which device each node of a graph runs and inserts copies where a value crosses
 * devices. PlaceDevice checks its attributes, starts from devices the graph may already have, and
 * lets AssignDevices fill a vector with one device for each node. If they all agree, the same
 * graph goes back with that vector; otherwise CopyInserter builds a new graph that shares the
 * nodes needing no change. Both steps count on the indexed graph listing a node after its inputs
 * and control dependencies.
 */
#include <kestro/json.h>
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>
#include <zorbel/pass.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

namespace zorbel {
namespace {

using DeviceAssignMap = std::unordered_map<std::string, int>;

// Marks a node without a device. A "device" vector that comes with the graph may hold it too, and
// such nodes count as unplaced.
constexpr int kUnplaced = -1;

/*! \brief Gives a device to the nodes that have none, and to all that name a group. */
void AssignDevices(const IndexedGraph& idx, const std::string& group_attr_key,
                   const DeviceAssignMap& device_assign_map, std::vector<int>* device) {
  static const auto& is_backward = Op::GetAttr<TIsBackward>("TIsBackward");
  for (uint32_t nid = 0; nid < idx.num_nodes(); ++nid) {
    const IndexedGraph::Node& inode = idx[nid];
    const NodeAttrs& attrs = inode.source_node->attrs;
    const auto group = attrs.dict.find(group_attr_key);
    if (group != attrs.dict.end()) {
      const auto dit = device_assign_map.find(group->second);
      CHECK(dit != device_assign_map.end())
          << "The device assignment not found for group " << group->second;
      (*device)[nid] = dit->second;
    } else if (is_backward.get(attrs.op, false) && !inode.control_deps.empty()) {
      // The first control dependency of a backward node is taken as its forward node. It has a
      // lower number, so this walk has already dealt with it; if it has no device, the walk back
      // below may still find one.
      const int forward_device = (*device)[inode.control_deps[0]];
      if (forward_device != kUnplaced) (*device)[nid] = forward_device;
    } else {
      for (const IndexedGraph::NodeEntry& input : inode.inputs) {
        if ((*device)[input.node_id] == kUnplaced) continue;
        (*device)[nid] = (*device)[input.node_id];
        break;
      }
    }
  }
  // What is still unplaced goes where it is read.
  for (auto nid = static_cast<uint32_t>(idx.num_nodes()); nid-- > 0;) {
    // Going from the last node to the first lets a device travel up a whole chain in one walk. If
    // only node 2 of the chain 0, 1, 2 is on device 3, node 1 gets 3 from it, and then node 0 gets
    // 3 from node 1.
    if ((*device)[nid] == kUnplaced) continue;
    for (const IndexedGraph::NodeEntry& input : idx[nid].inputs) {
      // Of several placed readers the one with the highest number decides, because it is met
      // first.
      if ((*device)[input.node_id] == kUnplaced) (*device)[input.node_id] = (*device)[nid];
    }
  }
  std::replace(device->begin(), device->end(), kUnplaced, 0);
}

/*! \brief Rebuilds a graph with copy nodes between devices. */
class CopyInserter {
 public:
  CopyInserter(const Graph& src, const std::vector<int>& device, const Op* copy_op)
      : src_(src), idx_(src.indexed_graph()), device_(device), copy_op_(copy_op) {}

  Graph Run() {
    // Rebuild looks up the new forms of inputs and control dependencies by number, so the nodes go
    // in order and each result is appended before the next node is handled.
    for (uint32_t nid = 0; nid < idx_.num_nodes(); ++nid) new_nodes_.push_back(Rebuild(nid));
    Graph ret;
    for (const NodeEntry& output : src_.outputs) {
      const NodePtr& rewritten = new_nodes_[idx_.node_index(output.node.get())];
      ret.outputs.push_back({rewritten ? rewritten : output.node, output.index, output.version});
    }
    // Copies shift the numbering, so the devices are listed anew in the order of the new graph.
    // at() finds each node because Rebuild and CopyTo record the device of whatever they keep or
    // create.
    const IndexedGraph& new_idx = ret.indexed_graph();
    std::vector<int> new_device;
    for (uint32_t nid = 0; nid < new_idx.num_nodes(); ++nid) {
      new_device.push_back(device_of_.at(new_idx[nid].source_node));
    }
    ret.SetAttr("device", std::move(new_device));
    return ret;
  }

 private:
  /*! \brief The new form of a node, or null if it can stay as it is. */
  NodePtr Rebuild(uint32_t nid) {
    const IndexedGraph::Node& inode = idx_[nid];
    const Node& node = *inode.source_node;
    const int device = device_[nid];
    const auto is_as_before = [&](const IndexedGraph::NodeEntry& input) {
      return !new_nodes_[input.node_id] && device_[input.node_id] == device;
    };
    // A node that writes to an input must get that very input; with a copy in between, the write
    // would land in the copy.
    for (uint32_t i : node.mutated_inputs()) {
      if (is_as_before(inode.inputs[i])) continue;
      LOG(FATAL) << " mutable state cannot go across device op=" << node.attrs.op->name
                 << " input_state_index=" << i;
    }
    // A rebuilt input or dependency forces a rebuild here as well, so a change spreads to the
    // nodes downstream.
    const bool need_mutate =
        !std::all_of(inode.inputs.begin(), inode.inputs.end(), is_as_before) ||
        std::any_of(inode.control_deps.begin(), inode.control_deps.end(),
                    [&](uint32_t dependency) { return new_nodes_[dependency] != nullptr; });
    if (!need_mutate) {
      device_of_[&node] = device;
      return nullptr;
    }
    CHECK(!node.is_variable()) << "consistency check";

    NodePtr new_node = Node::Create();
    new_node->attrs = node.attrs;
    for (size_t i = 0; i < inode.inputs.size(); ++i) {
      const IndexedGraph::NodeEntry& input = inode.inputs[i];
      if (device_[input.node_id] == device) {
        new_node->inputs.push_back(NewForm(input, node.inputs[i]));
      } else {
        new_node->inputs.push_back({CopyTo(device, input, node.inputs[i]), 0, 0});
      }
    }
    for (size_t i = 0; i < inode.control_deps.size(); ++i) {
      const NodePtr& rewritten = new_nodes_[inode.control_deps[i]];
      new_node->control_deps.push_back(rewritten ? rewritten : node.control_deps[i]);
    }
    device_of_[new_node.get()] = device;
    return new_node;
  }

  NodeEntry NewForm(const IndexedGraph::NodeEntry& input, const NodeEntry& old_entry) const {
    const NodePtr& rewritten = new_nodes_[input.node_id];
    return rewritten ? NodeEntry{rewritten, input.index, 0} : old_entry;
  }

  /*! \brief The node that copies an output to a device, one for all who read it there. */
  NodePtr CopyTo(int device, const IndexedGraph::NodeEntry& input, const NodeEntry& old_entry) {
    // The first request creates a null entry, and filling it through this reference keeps the copy
    // for later readers. If output 0 of node 4 is read twice on device 1, both readers get the
    // same node.
    NodePtr& copy = copies_[{input.node_id, input.index, device}];
    if (copy) return copy;
    copy = Node::Create();
    copy->attrs.op = copy_op_;
    copy->attrs.name = old_entry.node->attrs.name + "_" + std::to_string(input.index) + "_copy";
    copy->inputs.push_back(NewForm(input, old_entry));
    if (copy_op_->attr_parse_fn) copy_op_->attr_parse_fn(&copy->attrs);
    device_of_[copy.get()] = device;
    return copy;
  }

  const Graph& src_;
  const IndexedGraph& idx_;
  const std::vector<int>& device_;
  const Op* copy_op_;
  std::vector<NodePtr> new_nodes_;
  /*! \brief By producer, its output and the device to copy to. */
  std::map<std::tuple<uint32_t, uint32_t, int>, NodePtr> copies_;
  std::unordered_map<const Node*, int> device_of_;
};

Graph PlaceDevice(Graph src) {
  CHECK(src.attrs.count("device_group_attr_key"))
      << "Need graph attribute \"device_group_attr_key\" in PlaceDevice";
  CHECK(src.attrs.count("device_assign_map"))
      << "Need graph attribute \"device_assign_map\" in PlaceDevice";
  CHECK(src.attrs.count("device_copy_op"))
      << "Need graph attribute \"device_copy_op\" in PlaceDevice";
  const Op* copy_op = Op::Get(src.GetAttr<std::string>("device_copy_op"));
  const IndexedGraph& idx = src.indexed_graph();
  std::vector<int> device(idx.num_nodes(), kUnplaced);
  if (src.attrs.count("device")) {
    device = src.MoveCopyAttr<std::vector<int>>("device");
    CHECK_EQ(device.size(), idx.num_nodes());
  }
  AssignDevices(idx, src.GetAttr<std::string>("device_group_attr_key"),
                src.GetAttr<DeviceAssignMap>("device_assign_map"), &device);

  // Two neighbours differ exactly when the devices are not all equal: 1, 1, 2 has such a pair,
  // while 1, 1, 1 and an empty vector have none.
  if (std::adjacent_find(device.begin(), device.end(), std::not_equal_to<>()) != device.end()) {
    return CopyInserter(src, device, copy_op).Run();
  }
  // The settings have served their purpose here. The graph built by CopyInserter does not carry
  // them either; its only attribute is "device".
  src.attrs.erase("device_group_attr_key");
  src.attrs.erase("device_assign_map");
  src.attrs.erase("device_copy_op");
  src.SetAttr("device", std::move(device));
  return src;
}

ZORBEL_REGISTER_PASS("PlaceDevice")
    .describe(
        "Infer the device type of each operator."
        "Insert a copy node when there is cross device copy")
    .set_function(PlaceDevice)
    .set_changes_graph(true)
    .provide_graph_attr("device")
    .require_graph_attr("device_group_attr_key")
    .require_graph_attr("device_assign_map")
    .require_graph_attr("device_copy_op");

}  // namespace
}  // namespace zorbel

// Lets a graph attribute of this type, such as "device_assign_map", be written as JSON together
// with its graph.
KESTRO_JSON_ENABLE_ANY("dict_str_int", std::unordered_map<std::string, int>);
