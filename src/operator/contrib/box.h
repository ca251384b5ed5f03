/*! \file box.h
 *  \brief Boxes: how much they overlap, and which of them suppress others. */
#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

namespace quorvel {
namespace op {

/*! \brief A box by its corners. */
template <typename T>
struct Box {
  T left, top, right, bottom;

  /*! \brief The box whose corners are the next four elements. */
  template <typename From>
  static Box At(const From* corners) {
    return {T(corners[0]), T(corners[1]), T(corners[2]), T(corners[3])};
  }
  template <typename To>
  void Store(To* corners) const {
    corners[0] = left, corners[1] = top, corners[2] = right, corners[3] = bottom;
  }

  /*! \brief With corners moved by those of another box. */
  Box operator+(const Box& by) const {
    return {left + by.left, top + by.top, right + by.right, bottom + by.bottom};
  }
  /*! \brief What lies between (0, 0) and the given corner. */
  Box Clipped(T max_x, T max_y) const {
    const auto clip = [](T v, T max) { return std::max(std::min(v, max), T(0)); };
    return {clip(left, max_x), clip(top, max_y), clip(right, max_x), clip(bottom, max_y)};
  }

  T width() const { return right - left; }
  T height() const { return bottom - top; }
  T center_x() const { return (left + right) / T(2); }
  T center_y() const { return (top + bottom) / T(2); }
};

/*!
 * \brief Intersection over union; 0 where there is no union.
 * \param pixel what a box measures beyond its corners: 1 where they are pixels that belong to it
 */
template <typename T>
T CalculateOverlap(Box<T> a, Box<T> b, T pixel = T(0)) {
  const auto area = [=](Box<T> box) { return (box.width() + pixel) * (box.height() + pixel); };
  const auto shared = [=](T a_from, T a_to, T b_from, T b_to) {
    const T length = (b_to < a_to ? b_to : a_to) - (a_from < b_from ? b_from : a_from) + pixel;
    return length > T(0) ? length : T(0);
  };
  const T both =
      shared(a.left, a.right, b.left, b.right) * shared(a.top, a.bottom, b.top, b.bottom);
  const T either = area(a) + area(b) - both;
  return either <= T(0) ? T(0) : both / either;
}

/*!
 * \brief Greedy non-maximum suppression: boxes are offered from the best to the worst, and one
 * stays unless it overlaps one that stayed before it by `limit` or more.
 */
template <typename T>
class NonMaximumSuppression {
 public:
  /*! \param pixel as for CalculateOverlap */
  NonMaximumSuppression(float limit, T pixel) : limit_(limit), pixel_(pixel) {}

  /*! \brief Whether the box stays. */
  bool Offer(Box<T> box) {
    for (size_t first = 0; first < count_; first += kLanes) {
      const Group& group = kept_[first / kLanes];
      const int used = std::min<size_t>(kLanes, count_ - first);
      int hits = 0;
      for (int i = 0; i < kLanes; ++i) {
        const Box<T> kept = {group.left[i], group.top[i], group.right[i], group.bottom[i]};
        hits |= (i < used) & (CalculateOverlap(kept, box, pixel_) >= limit_);
      }
      if (hits) return false;
    }
    const size_t i = count_++ % kLanes;
    Group& group = i == 0 ? kept_.emplace_back() : kept_.back();
    group.left[i] = box.left, group.top[i] = box.top;
    group.right[i] = box.right, group.bottom[i] = box.bottom;
    return true;
  }

 private:
  /*! \brief Boxes side by side, so that vectors compare a new one with all of them at once. */
  static constexpr int kLanes = 32;
  struct Group {
    T left[kLanes], top[kLanes], right[kLanes], bottom[kLanes];
  };

  const float limit_;
  const T pixel_;
  std::vector<Group> kept_;
  size_t count_ = 0;
};

}  // namespace op
}  // namespace quorvel
