/*! \file plan_memory.h
 *  \brief The marks in the graph attributes of the pass "PlanMemory". */
#pragma once

namespace zorbel {

// "storage" and "storage_id" hold the block of each entry, or one of these.

/*! \brief An entry without a block: not planned yet, or its shape is unknown. */
constexpr int kUnassignedStorage = -1;
/*! \brief An entry whose memory comes from outside. */
constexpr int kExternalStorage = -2;

// "storage_inplace_index" holds the input whose block an output takes, or one of these.

constexpr int kNotInplace = -1;
/*! \brief An output that nobody reads. */
constexpr int kNeverRead = -2;

}  // namespace zorbel
