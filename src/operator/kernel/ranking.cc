#include "operator/kernel/ranking.h"

#include <kestro/parallel.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace quorvel {
namespace op {
namespace {

using Key = Ranking::Key;

/*! \brief Values that are looked at together for a candidate among them. */
constexpr size_t kBlock = 32;
/*! \brief Up to here, comparing each key with all others is faster than sorting by digits. */
constexpr size_t kFewKeys = 96;
/*! \brief Keys that are worth a thread of their own. */
constexpr size_t kKeysOfAThread = 32768;
constexpr size_t kMaxParts = 16;

/*! \brief Comes after the order of every value. */
constexpr uint32_t kNoOrder = 0xFFFFFFFF;

/*! \brief A number that is the smaller, the earlier a value comes. */
uint32_t Order(float value, bool ascend) {
  const float rising = (ascend ? value : -value) + 0.0f;  // which makes -0 equal to 0
  uint32_t bits;
  std::memcpy(&bits, &rising, sizeof(bits));
  return value != value ? kNoOrder - 1 : bits >> 31 ? ~bits : bits | 0x80000000;
}

Key MakeKey(uint32_t order, size_t position) { return Key{order} << 32 | position; }

/*! \brief The place of a key is the number of smaller ones. This takes vectors, and no branch. */
void SortFew(Key* keys, size_t count) {
  constexpr size_t kLanes = 16;
  Key unsorted[kFewKeys + kLanes];
  std::fill_n(std::copy_n(keys, count, unsorted), kLanes, 0);
  for (size_t first = 0; first < count; first += kLanes) {
    size_t place[kLanes] = {};
    for (size_t other = 0; other < count; ++other) {
#pragma GCC unroll 2  // unrolled in full, the loop would not become one of vectors
      for (size_t i = 0; i < kLanes; ++i) place[i] += unsorted[other] < unsorted[first + i];
    }
    for (size_t i = 0; i < std::min(kLanes, count - first); ++i) {
      keys[place[i]] = unsorted[first + i];
    }
  }
}

/*! \brief Sorts by the bytes of the order, lowest first. Keys of equal order stay as they come. */
void SortByDigits(Key* keys, Key* spare, size_t count, size_t parts) {
  constexpr size_t kDigits = 256;
  uint32_t next[kMaxParts][kDigits];
  const auto for_each_key = [&](int shift, auto body) {
    kestro::ParallelFor(parts, 1, [&](size_t part, size_t end) {
      for (; part < end; ++part) {
        const Key* const last = keys + count * (part + 1) / parts;
        for (const Key* key = keys + count * part / parts; key != last; ++key) {
          body(next[part][*key >> shift & (kDigits - 1)], *key);
        }
      }
    });
  };
  for (int shift = 32; shift < 64; shift += 8, std::swap(keys, spare)) {
    std::memset(next, 0, parts * sizeof(next[0]));
    for_each_key(shift, [](uint32_t& keys_of_digit, Key) { ++keys_of_digit; });
    uint32_t place = 0;
    for (size_t digit = 0; digit < kDigits; ++digit) {
      for (size_t part = 0; part < parts; ++part) place += std::exchange(next[part][digit], place);
    }
    for_each_key(shift, [spare](uint32_t& place, Key key) { spare[place++] = key; });
  }
}

}  // namespace

Ranking::Ranking(size_t length, size_t k, bool ascend, size_t threads)
    : length_(length),
      k_(k),
      ascend_(ascend),
      capacity_(length > 8 * k + kBlock ? 2 * k + kBlock : length),
      threads_(std::min(threads, kMaxParts)) {}

void Ranking::Rank(const float* row, Key* keys) const {
  if (capacity_ < length_) return Sieve(row, keys);
  kestro::ParallelFor(length_, threads_ > 1 ? kKeysOfAThread : length_,
                      [=, ascend = ascend_](size_t i, size_t end) {
                        for (; i < end; ++i) keys[i] = MakeKey(Order(row[i], ascend), i);
                      });
  Sort(keys, length_);
}

/*! \brief Keeps only the values that come before the k-th of those seen, which soon are rare. */
void Ranking::Sieve(const float* row, Key* keys) const {
  uint32_t bound = kNoOrder;
  size_t count = 0;
  const auto look_at = [&](size_t first, auto size) {
    uint32_t order[kBlock], best = kNoOrder;
    for (size_t i = 0; i < size; ++i) {
      order[i] = Order(row[first + i], ascend_);
      best = std::min(best, order[i]);
    }
    if (best >= bound) return;
    for (size_t i = 0; i < size; ++i) {
      keys[count] = MakeKey(order[i], first + i);
      count += order[i] < bound;
    }
  };
  size_t first = 0;
  for (; first + kBlock <= length_; first += kBlock) {
    look_at(first, std::integral_constant<size_t, kBlock>());
    if (count < 2 * k_) continue;
    Sort(keys, count);
    count = k_;
    bound = keys[k_ - 1] >> 32;
  }
  look_at(first, length_ - first);
  Sort(keys, count);
}

void Ranking::Sort(Key* keys, size_t count) const {
  if (count <= kFewKeys) return SortFew(keys, count);
  SortByDigits(keys, keys + capacity_, count,
               std::clamp<size_t>(count / kKeysOfAThread, 1, threads_));
}

}  // namespace op
}  // namespace quorvel
