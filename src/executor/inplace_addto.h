/*! \file inplace_addto.h
 *  \brief Finds sums that need no work of their own. */
#pragma once

#include <zorbel/graph.h>

#include <vector>

namespace quorvel {
namespace exec {

/*! \brief Where the outputs of a graph's nodes lie, as the pass "PlanMemory" plans it. */
struct MemoryPlan {
  /*! \brief For each entry the block of memory that it lies in, or a negative number. */
  std::vector<int> storage_id;
  /*! \brief For each entry the input of its node whose memory it takes, or a negative number. */
  std::vector<int> inplace_index;
  /*! \brief Whether the entry is added to what its memory holds. */
  std::vector<bool> is_addto;
  /*! \brief For each node whether others do its work. */
  std::vector<bool> is_skipped;
};

/*!
 * \brief Has the second summand of a "_grad_add" written onto the first one where that is possible.
 *
 * Such a node need not run: its output already lies in the memory of its first input.
 */
void DetectInplaceAddTo(const zorbel::IndexedGraph& idx, MemoryPlan* plan);

}  // namespace exec
}  // namespace quorvel
