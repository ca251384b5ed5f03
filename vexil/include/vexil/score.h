/*! \file score.h
 *  \brief The record by which things are ranked by their scores. */
#pragma once

#include <cstddef>

namespace vexil {

/*!
 * \brief A score and whose it is. Sorted, the highest comes first and NaN last, and equal ones
 * stand by their indices: there is only one such order, whatever algorithm finds it.
 */
template <typename T>
struct SortElemDescend {
  T value;
  size_t index;

  bool operator<(const SortElemDescend& other) const {
    if (value > other.value) return true;
    if (value < other.value) return false;
    const bool is_nan = value != value, other_is_nan = other.value != other.value;
    return is_nan == other_is_nan ? index < other.index : other_is_nan;
  }
};

}  // namespace vexil
