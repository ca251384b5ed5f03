/*! \file ranking.h
 *  \brief Which elements of a row come first when it is sorted. */
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorvel {
namespace op {

/*!
 * \brief Finds the first `k` of the `length` values of rows, and their order.
 *
 * Equal values stay in the order of their positions, and NaN comes last in either direction.
 */
class Ranking {
 public:
  /*! \brief A value's order in the upper half and its position in the lower: no two are equal. */
  using Key = uint64_t;
  static uint32_t Position(Key key) { return static_cast<uint32_t>(key); }

  /*! \brief `threads` may work on one row, if it is long enough. */
  Ranking(size_t length, size_t k, bool ascend, size_t threads);

  /*! \brief How many keys Rank needs room for. */
  size_t Space() const { return 2 * capacity_; }
  /*! \brief Leaves the keys of the first k values at the start of `keys`. */
  void Rank(const float* row, Key* keys) const;

 private:
  void Sieve(const float* row, Key* keys) const;
  void Sort(Key* keys, size_t count) const;

  size_t length_, k_;
  bool ascend_;
  /*! \brief Keys that are held at a time: all, or the candidates for a small k. */
  size_t capacity_;
  size_t threads_;
};

}  // namespace op
}  // namespace quorvel
