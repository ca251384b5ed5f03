/*! \file copy.h
 *  \brief Copies between blobs of any element types. */
#pragma once

#include <quorvel/tensor_blob.h>

namespace quorvel {

/*!
 * \brief Stores the elements of a blob in another of the same size, or adds them, converted to its
 *  element type. Both are contiguous; where they overlap, `from` is read before it is overwritten.
 */
void CopyBlob(const TBlob& from, bool add, const TBlob& to);

}  // namespace quorvel
