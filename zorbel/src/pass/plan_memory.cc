/*
 * Plans which node outputs can share memory, in terms of numbered blocks rather than real buffers.
 * PlanMemory counts the readers of each entry and has AllocMemory walk the nodes in order: an
 * output takes over the block of an input or asks GraphAllocator for one, and a block goes back
 * after its last reader. If colours are in use, a freed block only goes to nodes of the same
 * colour as the node that freed it. The walk can be repeated with several match ranges, and the
 * plan with the smallest total is stored as graph attributes.
 */
#include <kestro/parameter.h>
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>
#include <zorbel/pass.h>
#include <zorbel/plan_memory.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <limits>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace zorbel {
namespace {

/*! \brief The chain of nodes with the greatest sum of rewards; empty if that is 0. */
std::vector<uint32_t> FindHeaviestPath(const IndexedGraph& graph,
                                       const std::vector<uint32_t>& node_reward) {
  const auto num_nodes = static_cast<uint32_t>(graph.num_nodes());
  // For each node the reward of the heaviest chain from it on, and the second node of that chain.
  std::vector<uint32_t> best(num_nodes, 0);
  // num_nodes stands for "no next node" and also ends the loop that collects the path.
  std::vector<uint32_t> next(num_nodes, num_nodes);
  uint32_t best_total = 0;
  uint32_t start = num_nodes;
  // Readers have higher numbers than what they read, so when this walk reaches a node, best
  // already holds the heaviest chain among its readers. With rewards 0, 1, 1 for the chain 0, 1,
  // 2, best ends as 2, 2, 1, and the path starts at node 1 because node 0 adds nothing.
  for (uint32_t nid = num_nodes; nid-- > 0;) {
    best[nid] += node_reward[nid];
    if (best[nid] > best_total) {
      best_total = best[nid];
      start = nid;
    }
    for (const IndexedGraph::NodeEntry& input : graph[nid].inputs) {
      if (best[nid] <= best[input.node_id]) continue;
      best[input.node_id] = best[nid];
      next[input.node_id] = nid;
    }
  }
  std::vector<uint32_t> path;
  for (uint32_t nid = start; nid < num_nodes; nid = next[nid]) path.push_back(nid);
  return path;
}

/*!
 * \brief Gives each of the heaviest chains of operators a colour of its own, and the rest the last
 *  one. Nodes of one chain never run at the same time.
 */
std::vector<uint32_t> AssignNodeColours(const IndexedGraph& graph, uint32_t max_ncolor) {
  std::vector<uint32_t> importance;
  for (uint32_t nid = 0; nid < graph.num_nodes(); ++nid) {
    importance.push_back(graph[nid].source_node->is_variable() ? 0 : 1);
  }
  std::vector<uint32_t> colour(graph.num_nodes(), max_ncolor);
  uint32_t cindex = 0;
  // One colour is kept back for the nodes that are left over. max_ncolor must not be 0, or the
  // subtraction would wrap around.
  for (; cindex < max_ncolor - 1; ++cindex) {
    const std::vector<uint32_t> path = FindHeaviestPath(graph, importance);
    if (path.empty()) break;
    for (uint32_t nid : path) {
      // A path may run through nodes coloured in an earlier round. Their reward is already 0, so
      // they keep their first colour, and each round still colours at least one new node.
      if (std::exchange(importance[nid], 0) != 0) colour[nid] = cindex;
    }
  }
  std::replace(colour.begin(), colour.end(), max_ncolor, cindex);
  return colour;
}

/*! \brief Hands out blocks of memory by their numbers, and takes them back. */
class GraphAllocator {
 public:
  /*! \brief A freed block serves requests up to `match_range` times larger or smaller; 0: none. */
  GraphAllocator(const IndexedGraph& graph, uint64_t match_range) : match_range_(match_range) {
    const auto num_colours = static_cast<uint32_t>(kestro::GetEnv("ZORBEL_EXEC_NUM_TEMP", 1));
    if (num_colours > 1) node_colour_ = AssignNodeColours(graph, num_colours);
  }

  // Ids are positions in blocks_ and start at 0, which leaves the negative values to the markers.
  // A shape with no dimensions counts as unknown and gets no block.
  int RequestBlock(int device_id, const TShape& shape, uint32_t nid) {
    if (shape.ndim() == 0) return kUnassignedStorage;
    // The executor sizes blocks itself; here four bytes stand for an element of any type.
    const uint64_t size = shape.SizeInBytes(4);
    if (match_range_ != 0) {
      uint64_t largest;
      if (__builtin_mul_overflow(size, match_range_, &largest)) largest = UINT64_MAX;
      // Blocks that are large enough come first, from the smallest up; then smaller ones, from the
      // largest down, which Take lets grow. For a request of 1024 bytes and a range of 16, the
      // first loop covers 1024 to 16384 and the second goes down to 64.
      const auto enough = free_blocks_.lower_bound(size);
      const auto end = free_blocks_.upper_bound(largest);
      for (auto it = enough; it != end; ++it) {
        if (Fits(it->second, device_id, nid)) return Take(it, size);
      }
      const auto begin = free_blocks_.lower_bound(size / match_range_);
      for (auto it = enough; it != begin;) {
        if (Fits((--it)->second, device_id, nid)) return Take(it, size);
      }
    }
    // The releaser given here is a placeholder: Fits only looks at blocks from the free list, and
    // ReleaseBlock sets the field before it puts them there.
    blocks_.push_back({device_id, size, 0});
    return static_cast<int>(blocks_.size()) - 1;
  }

  // A block must be released once for each time it was handed out; listed twice, it could go to
  // two outputs at once. Its capacity only changes in Take, which also removes it from the list,
  // so the key stays right.
  void ReleaseBlock(int id, uint32_t nid) {
    blocks_[id].last_releaser = nid;
    free_blocks_.emplace(blocks_[id].capacity_bytes, id);
  }

  uint64_t TotalBytes() const {
    uint64_t total = 0;
    for (const StorageEntry& block : blocks_) total += block.capacity_bytes;
    return total;
  }

 private:
  struct StorageEntry {
    int device_id;
    uint64_t capacity_bytes;
    uint32_t last_releaser;
  };
  using FreeBlocks = std::multimap<uint64_t, int>;

  bool Fits(int id, int device_id, uint32_t nid) const {
    return blocks_[id].device_id == device_id &&
           (node_colour_.empty() || node_colour_[blocks_[id].last_releaser] == node_colour_[nid]);
  }
  int Take(FreeBlocks::iterator it, uint64_t size) {
    const int id = it->second;
    blocks_[id].capacity_bytes = std::max(blocks_[id].capacity_bytes, size);
    free_blocks_.erase(it);
    return id;
  }

  const uint64_t match_range_;
  std::vector<StorageEntry> blocks_;
  /*! \brief By size. */
  FreeBlocks free_blocks_;
  /*! \brief If not empty, blocks stay with nodes of the colour of those that freed them. */
  std::vector<uint32_t> node_colour_;
};

/*! \brief The positions of the inputs whose values a node does not read. */
std::vector<uint32_t> IgnoredInputs(const IndexedGraph::Node& inode) {
  static const auto& fignore_inputs = Op::GetAttr<FIgnoreInputs>("FIgnoreInputs");
  const NodeAttrs& attrs = inode.source_node->attrs;
  if (!fignore_inputs.count(attrs.op)) return {};
  std::vector<uint32_t> ignored = fignore_inputs[attrs.op](attrs);
  for (uint32_t i : ignored) CHECK_LT(i, inode.inputs.size());
  // AllocMemory looks positions up by binary search, which needs this order. An operator must name
  // a position only once, or CountReaders would subtract it twice.
  std::sort(ignored.begin(), ignored.end());
  return ignored;
}

/*! \brief How many times each entry is read, being an output of the graph included. */
std::vector<uint32_t> CountReaders(const IndexedGraph& idx) {
  std::vector<uint32_t> readers(idx.num_node_entries(), 0);
  for (uint32_t nid = 0; nid < idx.num_nodes(); ++nid) {
    const IndexedGraph::Node& inode = idx[nid];
    for (const auto& input : inode.inputs) ++readers[idx.entry_id(input)];
    for (uint32_t i : IgnoredInputs(inode)) --readers[idx.entry_id(inode.inputs[i])];
  }
  // Reading nodes do not take this count off, so the block of a graph output is not freed after
  // its last reader.
  for (const auto& output : idx.output_entries()) ++readers[idx.entry_id(output)];
  return readers;
}

/*! \brief What is known about the node entries. */
struct Entries {
  const IndexedGraph& idx;
  const std::vector<TShape>& shape;
  const std::vector<int>& dtype;
  /*! \brief One for each node, or null. */
  const std::vector<int>* device;
};

/*!
 * \brief Gives the outputs of all operators their storage.
 * \param readers How many times each entry is still to be read.
 * \return The number of outputs left without.
 */
uint64_t AllocMemory(const Entries& entries, std::vector<uint32_t> readers,
                     GraphAllocator* allocator, std::vector<int>* storage_ptr,
                     std::vector<int>* inplace_ptr) {
  static const auto& finplace_option = Op::GetAttr<FInplaceOption>("FInplaceOption");
  const IndexedGraph& idx = entries.idx;
  const std::vector<TShape>& shape = entries.shape;
  std::vector<int>& storage = *storage_ptr;
  std::vector<int>& inplace = *inplace_ptr;
  uint64_t num_not_allocated = 0;

  for (uint32_t nid = 0; nid < idx.num_nodes(); ++nid) {
    const IndexedGraph::Node& inode = idx[nid];
    const NodeAttrs& attrs = inode.source_node->attrs;
    if (inode.source_node->is_variable()) continue;
    const uint32_t first_output = idx.entry_id(nid, 0);
    const uint32_t num_outputs = inode.source_node->num_outputs();

    if (finplace_option.count(attrs.op)) {
      for (const auto& [in, out] : finplace_option[attrs.op](attrs)) {
        CHECK_LT(static_cast<uint32_t>(in), inode.inputs.size());
        CHECK_LT(static_cast<uint32_t>(out), num_outputs);
        const uint32_t eid_in = idx.entry_id(inode.inputs[in]);
        const uint32_t eid_out = first_output + out;
        // The block is handed over only if this node is the last reader of the input, and only to
        // an output that is read, has no storage yet and matches in element count and type.
        if (readers[eid_in] == 1 && readers[eid_out] != 0 &&
            storage[eid_out] == kUnassignedStorage && storage[eid_in] != kUnassignedStorage &&
            shape[eid_in].Size() == shape[eid_out].Size() &&
            entries.dtype[eid_in] == entries.dtype[eid_out]) {
          storage[eid_out] = storage[eid_in];
          // Marks the input as used up: the release loop below skips it, so the block that now
          // belongs to the output does not reach the free list, and a second pair with this input
          // is refused.
          readers[eid_in] = 0;
          inplace[eid_out] = in;
        }
      }
    }

    // The largest outputs choose first among the free blocks.
    std::vector<std::pair<uint64_t, uint32_t>> by_size;
    for (uint32_t eid = first_output; eid < first_output + num_outputs; ++eid) {
      if (storage[eid] != kUnassignedStorage) continue;
      by_size.emplace_back(shape[eid].ndim() == 0 ? 0 : shape[eid].Size(), eid);
    }
    std::sort(by_size.begin(), by_size.end(), std::greater<>());
    const int device_id = entries.device == nullptr ? 0 : (*entries.device)[nid];
    // Outputs get their blocks before those of the inputs are released, or the node could write to
    // memory that it is still reading.
    for (const auto& [size, eid] : by_size) {
      storage[eid] = allocator->RequestBlock(device_id, shape[eid], nid);
    }

    const std::vector<uint32_t> ignored = IgnoredInputs(inode);
    for (uint32_t i = 0; i < inode.inputs.size(); ++i) {
      const uint32_t eid = idx.entry_id(inode.inputs[i]);
      if (std::binary_search(ignored.begin(), ignored.end(), i) || readers[eid] == 0) continue;
      if (--readers[eid] == 0 && storage[eid] >= 0) allocator->ReleaseBlock(storage[eid], nid);
    }
    // An output that nobody reads still needs memory while the node runs, so its block is released
    // only after the other outputs have theirs. External storage is negative and is not handed to
    // the allocator.
    for (uint32_t eid = first_output; eid < first_output + num_outputs; ++eid) {
      if (storage[eid] == kUnassignedStorage) {
        ++num_not_allocated;
      } else if (readers[eid] == 0) {
        if (storage[eid] >= 0) allocator->ReleaseBlock(storage[eid], nid);
        inplace[eid] = kNeverRead;
      }
    }
  }
  return num_not_allocated;
}

// At 0 no freed block is reused, though an output can still take over the block of an input in
// place.
uint64_t MaxMatchRange() {
  const char* name = "ZORBEL_EXEC_MATCH_RANGE";
  const int range = kestro::GetEnv(name, 16);
  if (range < 0) {
    throw kestro::ParamError("value " + std::to_string(range) + " for Parameter " + name +
                             " should be greater equal to 0");
  }
  return range;
}

Graph PlanMemory(Graph ret) {
  const IndexedGraph& idx = ret.indexed_graph();
  const size_t num_entries = idx.num_node_entries();
  const Entries entries = {
      idx, ret.GetAttr<std::vector<TShape>>("shape"), ret.GetAttr<std::vector<int>>("dtype"),
      ret.attrs.count("device") ? &ret.GetAttr<std::vector<int>>("device") : nullptr};
  CHECK_EQ(entries.shape.size(), num_entries) << "\"shape\" must have one value for each entry";
  CHECK_EQ(entries.dtype.size(), num_entries) << "\"dtype\" must have one value for each entry";
  if (entries.device != nullptr) {
    CHECK_EQ(entries.device->size(), idx.num_nodes())
        << "\"device\" must have one value for each node";
  }
  std::vector<int> preset(num_entries, kUnassignedStorage);
  if (ret.attrs.count("storage")) {
    preset = ret.MoveCopyAttr<std::vector<int>>("storage");
    CHECK_EQ(preset.size(), num_entries) << "\"storage\" must have one value for each entry";
    // Any other value could be mistaken for a block number, as the allocator counts from 0.
    for (int id : preset) {
      CHECK(id == kUnassignedStorage || id == kExternalStorage)
          << "\"storage\" may only hold -1 and -2, not " << id;
    }
  }

  const std::vector<uint32_t> readers = CountReaders(idx);
  const uint64_t max_range = MaxMatchRange();
  const bool search = kestro::GetEnv("ZORBEL_AUTO_SEARCH_MATCH_RANGE", false);
  // With a maximum of 16, a search tries 1, 2, 4, 8 and 16; without a search only the maximum
  // itself is tried.
  uint64_t match_range = search ? std::min<uint64_t>(1, max_range) : max_range;
  uint64_t best_total = std::numeric_limits<uint64_t>::max();
  do {
    std::vector<int> storage = preset;
    std::vector<int> inplace(num_entries, kNotInplace);
    GraphAllocator allocator(idx, match_range);
    const uint64_t num_not_allocated =
        AllocMemory(entries, readers, &allocator, &storage, &inplace);
    // On a tie the plan of the smaller range stays, as it came first.
    if (allocator.TotalBytes() < best_total) {
      best_total = allocator.TotalBytes();
      ret.SetAttr("storage_id", std::move(storage));
      ret.SetAttr("storage_inplace_index", std::move(inplace));
      ret.SetAttr("storage_allocated_bytes", best_total);
      ret.SetAttr("storage_num_not_allocated", num_not_allocated);
    }
    // A range of 0 stays 0 when doubled, so the loop condition tests for it and ends after one
    // round.
    match_range *= 2;
  } while (match_range != 0 && match_range <= max_range);
  return ret;
}

// The pass adds attributes and leaves the nodes alone, so it is registered as not changing the
// graph.
ZORBEL_REGISTER_PASS("PlanMemory")
    .describe("Plan the memory allocation of each node entries.")
    .set_function(PlanMemory)
    .set_changes_graph(false)
    .require_graph_attr("dtype")
    .require_graph_attr("shape")
    .provide_graph_attr("storage_id")
    .provide_graph_attr("storage_inplace_index");

}  // namespace
}  // namespace zorbel
