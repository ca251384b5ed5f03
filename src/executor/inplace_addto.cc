/*
 * Rewrites a memory plan so that the second summand of a gradient sum is added straight into the
 * block of the first, which makes the sum node superfluous. It counts the readers of each entry,
 * then visits the sums in node order, so that a chain of them can collapse into one block.
 */
#include "executor/inplace_addto.h"

#include <kestro/logging.h>
#include <zorbel/op.h>
#include <zorbel/plan_memory.h>

#include "zorbel/bridge.h"

namespace quorvel {
namespace exec {

void DetectInplaceAddTo(const zorbel::IndexedGraph& idx, MemoryPlan* plan) {
  static const zorbel::Op* const ewise_plus_op = zorbel::Op::Get("_grad_add");
  std::vector<int>& storage_id = plan->storage_id;
  plan->is_addto.assign(idx.num_node_entries(), false);
  plan->is_skipped.assign(idx.num_nodes(), false);

  std::vector<int> num_uses(idx.num_node_entries());
  // Being an output of the graph counts as a use, so a summand that is also an output is left
  // alone.
  for (const auto& output : idx.output_entries()) ++num_uses[idx.entry_id(output)];
  for (uint32_t nid = 0; nid < idx.num_nodes(); ++nid) {
    for (const auto& input : idx[nid].inputs) ++num_uses[idx.entry_id(input)];
  }

  for (uint32_t nid = 0; nid < idx.num_nodes(); ++nid) {
    if (idx[nid].source_node->attrs.op != ewise_plus_op) continue;
    const auto& lhs = idx[nid].inputs[0];
    const auto& rhs = idx[nid].inputs[1];
    const uint32_t eid_lhs = idx.entry_id(lhs), eid_rhs = idx.entry_id(rhs);
    const int sid = storage_id[eid_lhs];
    const zorbel::Node& rhs_node = *idx[rhs.node_id].source_node;
    const OperatorProperty* rhs_layer = op::FindOpProperty(rhs_node.attrs);
    // The first summand must be there when the second one is computed, and nobody else may read
    // either of them. A node that is skipped adds nothing.
    if (sid < 0 || sid != storage_id[idx.entry_id(nid, 0)] ||
        idx[lhs.node_id].source_node->is_variable() || rhs_node.is_variable() ||
        num_uses[eid_lhs] != 1 || num_uses[eid_rhs] != 1 || lhs.node_id >= rhs.node_id ||
        plan->is_skipped[rhs.node_id] || (rhs_layer != nullptr && rhs_layer->AlwaysStores())) {
      continue;
    }
    // Say the first summand and the sum lie in block 3 and the second summand in block 5. The
    // second moves to block 3 and is added there, so the entry of the skipped sum, still in block
    // 3, holds the result for its readers.
    CHECK_NE(storage_id[eid_rhs], sid);
    storage_id[eid_rhs] = sid;
    plan->is_addto[eid_rhs] = true;
    plan->inplace_index[eid_rhs] = zorbel::kNotInplace;
    plan->is_skipped[nid] = true;
  }
}

}  // namespace exec
}  // namespace quorvel
