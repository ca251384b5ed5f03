/*! \file join.h
 *  \brief Arrays that lie end to end along an axis of a larger one, the whole. */
#pragma once

#include <quorvel/op_attr_types.h>

#include <vector>

namespace quorvel {
namespace op {

// All arrays have one element type. A part that is 1 long may lack the axis.

/*! \brief Writes each part into its place in the whole. */
void ConcatenateAlongAxis(const Blobs& parts, const TBlob& whole, size_t axis, OpReqType req);

/*! \brief Writes each place of the whole into its part, by the request of that part. */
void SplitAlongAxis(const TBlob& whole, const Blobs& parts, size_t axis, const Requests& req);

}  // namespace op
}  // namespace quorvel
