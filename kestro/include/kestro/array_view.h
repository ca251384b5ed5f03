/*!
 * \file array_view.h
 * \brief A view of a contiguous sequence that somebody else owns.
 */
#pragma once

#include <cstddef>
#include <vector>

namespace kestro {

/*! \brief The address and the number of elements that lie one after the other. */
template <typename T>
class array_view {
 public:
  array_view() = default;
  array_view(const T* begin, size_t size) : begin_(begin), size_(size) {}
  array_view(const std::vector<T>& values) : array_view(values.data(), values.size()) {}

  const T* begin() const { return begin_; }
  const T* end() const { return begin_ + size_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  const T& operator[](size_t i) const { return begin_[i]; }

 private:
  const T* begin_ = nullptr;
  size_t size_ = 0;
};

}  // namespace kestro
