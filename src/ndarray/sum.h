/*! \file sum.h
 *  \brief The sum of any number of arrays in one pass over their memory. */
#pragma once

#include <quorvel/tensor_blob.h>

namespace quorvel {

/*!
 * \brief Stores the sum of at least one source in `out`, or adds it to what is there.
 *
 * All have one element type and size. `out` may be one of the sources.
 * \param threads how many share the work at most; 0 for as many as it is worth.
 */
void SumBlobs(const Blobs& source, bool add, const TBlob& out, int threads = 0);

}  // namespace quorvel
