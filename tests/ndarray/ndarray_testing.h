/*! \file ndarray_testing.h
 *  \brief Short ways to fill arrays and to read them back. */
#pragma once

#include <quorvel/ndarray.h>

#include <numeric>
#include <vector>

namespace quorvel {

template <typename T = float>
NDArray MakeArray(const TShape& shape, const std::vector<T>& values) {
  NDArray array(shape, Context(), false, vexil::DataType<T>::kFlag);
  array.SyncCopyFromCPU(values.data(), values.size());
  return array;
}

/*! \brief An array of 0, 1, 2 and so on. */
template <typename T = float>
NDArray Range(const TShape& shape) {
  std::vector<T> values(shape.Size());
  std::iota(values.begin(), values.end(), T(0));
  return MakeArray(shape, values);
}

template <typename T = float>
std::vector<T> Read(const NDArray& array) {
  std::vector<T> values(array.shape().Size());
  array.SyncCopyToCPU(values.data(), values.size());
  return values;
}

}  // namespace quorvel
