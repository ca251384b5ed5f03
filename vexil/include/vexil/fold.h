/*! \file fold.h
 *  \brief Folding many values at once: the arithmetic of every reduction. */
#pragma once

#include <vexil/loop.h>

namespace vexil {
namespace loop {

/*! \brief Whether values must be folded one after another: float16 is cut at every step. */
template <typename Reducer, typename T>
constexpr bool kKeepsOrder = !Reducer::kAnyOrder || std::is_same_v<T, half_t>;

template <typename Reducer>
constexpr bool kIsExtreme =
    std::is_base_of_v<red::maximum, Reducer> || std::is_base_of_v<red::minimum, Reducer>;

template <typename Reducer, typename T>
T StartValue() {
  T value;
  Reducer::StartValue(value);
  return value;
}

/*! \brief The start value of an accumulator that other accumulators are folded with. */
template <typename Reducer, typename T>
T Neutral() {
  constexpr bool kInfinite = std::numeric_limits<T>::has_infinity;
  if constexpr (kInfinite && std::is_base_of_v<red::maximum, Reducer>) {
    return -std::numeric_limits<T>::infinity();
  } else if constexpr (kInfinite && std::is_base_of_v<red::minimum, Reducer>) {
    return std::numeric_limits<T>::infinity();
  } else if constexpr (kInfinite && std::is_same_v<Reducer, red::sum>) {
    return T(-0.0);  // +0 would take the sign from a sum of -0
  } else {
    return StartValue<Reducer, T>();
  }
}

/*!
 * \brief A total that was folded from a neutral value, with the beginning that it should have had.
 *
 * That is the reducer's start value, or with `from_first` the first value, which matters to
 * extremes: a NaN that comes first stays, others are passed over.
 */
template <typename Reducer, typename T>
T Begun(bool from_first, T first, T total) {
  if (from_first && !kIsExtreme<Reducer>) return total;
  T result = from_first ? first : StartValue<Reducer, T>();
  Reducer::Fold(result, total);
  return result;
}

/*! \brief Folds each value into the accumulator beside it. */
template <typename Reducer, typename T>
inline void FoldInto(T* accumulators, const T* values, size_t count) {
  VEXIL_INDEPENDENT
  for (size_t i = 0; i < count; ++i) Reducer::Fold(accumulators[i], values[i]);
}

/*! \brief Folds several rows, which lie `stride` apart, into a row of accumulators. */
template <typename Reducer, typename T>
[[gnu::noinline]] void FoldRowsInto(T* accumulators, const T* values, size_t rows, size_t stride,
                                    size_t count) {
  // Four at a time, for more than one stream from memory and fewer trips to the accumulators.
  for (; rows >= 4; rows -= 4, values += 4 * stride) {
    VEXIL_INDEPENDENT
    for (size_t i = 0; i < count; ++i) {
      T total = accumulators[i];
      for (size_t row = 0; row < 4; ++row) Reducer::Fold(total, values[row * stride + i]);
      accumulators[i] = total;
    }
  }
  for (; rows > 0; --rows, values += stride) FoldInto<Reducer>(accumulators, values, count);
}

/*! \brief Folds a row into one value. Inlined, GCC would add the accumulators up one by one. */
template <typename Reducer, typename T>
[[gnu::noinline]] T FoldRow(const T* values, size_t count) {
  if constexpr (kKeepsOrder<Reducer, T>) {
    T total = StartValue<Reducer, T>();
    for (size_t i = 0; i < count; ++i) Reducer::Fold(total, values[i]);
    return total;
  } else {
    // Accumulators side by side, which the compiler keeps in registers.
    static_assert(kBlock == 64, "halved until one is left");
    alignas(64) T lanes[kBlock];
    // For numbers that do not fill the lanes. Those would leave the registers for them.
    alignas(32) T eight[8];
    T rest = Neutral<Reducer, T>();
    std::fill_n(lanes, kBlock, rest);
    std::fill_n(eight, 8, rest);
    const auto take = [&](T* accumulators, size_t n) {
      FoldInto<Reducer>(accumulators, values, n);
      values += n;
    };
    for (; count >= kBlock; count -= kBlock) take(lanes, kBlock);
    // No masked loads: processors do not fetch ahead for them.
    if (count & 32) take(lanes, 32);
    if (count & 16) take(lanes, 16);
    if (count & 8) take(eight, 8);
    for (size_t i = 0; i < count % 8; ++i) Reducer::Fold(rest, values[i]);

    FoldInto<Reducer>(lanes, lanes + 32, 32);
    FoldInto<Reducer>(lanes, lanes + 16, 16);
    FoldInto<Reducer>(lanes, lanes + 8, 8);
    FoldInto<Reducer>(lanes, eight, 8);
    FoldInto<Reducer>(lanes, lanes + 4, 4);
    FoldInto<Reducer>(lanes, lanes + 2, 2);
    FoldInto<Reducer>(lanes, lanes + 1, 1);
    Reducer::Fold(lanes[0], rest);
    return lanes[0];
  }
}

/*! \brief Folds a row into an accumulator. */
template <typename Reducer, typename T>
void FoldRowInto(T* accumulator, const T* values, size_t count) {
  if constexpr (kKeepsOrder<Reducer, T>) {
    T total = *accumulator;
    for (size_t i = 0; i < count; ++i) Reducer::Fold(total, values[i]);
    *accumulator = total;
  } else {
    Reducer::Fold(*accumulator, FoldRow<Reducer>(values, count));
  }
}

/*! \brief Up to this many values are folded one after another. */
constexpr size_t kFew = 32;

/*! \brief Folds the first column of each of `count` matrices that follow each other in memory. */
template <typename Reducer, typename T>
[[gnu::always_inline]] inline void FoldColumns(bool from_first, const T* values, size_t count,
                                               size_t rows, size_t columns, T* results) {
  VEXIL_INDEPENDENT
  for (size_t i = 0; i < count; ++i, values += rows * columns) {
    T total = Begun<Reducer>(from_first, values[0], values[0]);
    const T* const others = values + columns;
    for (size_t k = 0; k < rows - 1; ++k) Reducer::Fold(total, others[k * columns]);
    results[i * columns] = total;
  }
}

/*! \brief Folds the rows of each of `count` small matrices that follow each other in memory. */
template <typename Reducer, typename T>
[[gnu::noinline]] void FoldTiles(bool from_first, const T* values, size_t count, size_t rows,
                                 size_t columns, T* results) {
  const size_t tile = rows * columns;
  // The compiler folds a whole vector of very short columns at a time if it knows their length.
  if (tile == 2) return FoldColumns<Reducer>(from_first, values, count, 2, 1, results);
  if (tile == 3) return FoldColumns<Reducer>(from_first, values, count, 3, 1, results);
  if (tile == 4 && columns == 1) {
    return FoldColumns<Reducer>(from_first, values, count, 4, 1, results);
  }
  if (!kKeepsOrder<Reducer, T> && columns == 1 && rows > kFew) {
    for (size_t i = 0; i < count; ++i, values += tile) {
      results[i] = Begun<Reducer>(from_first, values[0], FoldRow<Reducer>(values, rows));
    }
  } else if (columns < 8) {
    for (size_t k = 0; k < columns; ++k) {
      FoldColumns<Reducer>(from_first, values + k, count, rows, columns, results + k);
    }
  } else {
    for (size_t i = 0; i < count; ++i, values += tile, results += columns) {
      for (size_t k = 0; k < columns; ++k) {
        results[k] = Begun<Reducer>(from_first, values[k], values[k]);
      }
      FoldRowsInto<Reducer>(results, values + columns, rows - 1, columns, columns);
    }
  }
}

}  // namespace loop
}  // namespace vexil
