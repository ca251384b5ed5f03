/*!
 * \file index.h
 * \brief Expressions on stored indices and positions: chosen rows, transposed indices, extremes.
 *
 * An index is a number of any element type; its fraction is cut off.
 */
#pragma once

#include <vexil/reduce.h>
#include <vexil/view.h>

#include <cmath>
#include <iomanip>

namespace vexil {
namespace expr {

/*! \brief Fails unless each index names one of `rows` rows; the error names the `user`. */
template <typename IndexType>
void CheckRows(const ViewExp<1, IndexType>& index, size_t rows, const char* user) {
  const auto inside = [end = static_cast<double>(rows)](double row) {
    return (-1 < row) & (row < end);
  };
  // Counted first, which the compiler does with vectors.
  size_t good = 0;
  for (size_t i = 0; i < index.shape_[0]; ++i) good += inside(index[i]);
  if (good == index.shape_[0]) return;
  for (size_t i = 0;; ++i) {
    const double row = index[i];
    CHECK(inside(row)) << user << ": index " << std::setprecision(10) << row
                       << " is outside an array of " << rows << " rows";
  }
}

/*! \brief The row that a checked index names. */
template <typename IndexType>
size_t RowNumber(IndexType index) {
  return static_cast<int64_t>(static_cast<double>(index));
}

/*! \brief Rows that are looked up lie anywhere: memory is asked so many rows ahead for them. */
constexpr size_t kRowsAhead = 8;
template <typename DType>
void PrefetchRow(const DType* row, size_t columns) {
  // From here on the processor sees by itself what follows.
  const size_t bytes = std::min<size_t>(columns * sizeof(DType), 512);
  for (size_t i = 0; i < bytes; i += 64) __builtin_prefetch(reinterpret_cast<const char*>(row) + i);
}

/*! \brief The rows of a matrix that a list of indices names. */
template <typename IndexType, typename DType>
struct TakeExp : public MakeTensorExp<TakeExp<IndexType, DType>, 2, DType> {
  ViewExp<1, IndexType> index_;
  ViewExp<2, DType> src_;

  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    if (column == 0 && row + kRowsAhead < index_.shape_[0]) {
      PrefetchRow(src_.Row(RowNumber(index_[row + kRowsAhead])), src_.shape_[1]);
    }
    const DType* source = src_.Row(RowNumber(index_[row]));
    VEXIL_INDEPENDENT
    for (size_t i = 0; i < count; ++i) {
      out[i] = source[static_cast<ptrdiff_t>(column + i) * src_.step_[1]];
    }
  }
};
template <typename I, typename IndexType, typename E, typename DType>
TakeExp<IndexType, DType> take(const Exp<I, IndexType>& index, const Exp<E, DType>& src,
                               const char* user = "take") {
  TakeExp<IndexType, DType> result;
  result.index_ = View(index.self());
  result.src_ = View(src.self());
  CheckRows(result.index_, result.src_.shape_[0], user);
  result.shape_ = Shape2(result.index_.shape_[0], result.src_.shape_[1]);
  return result;
}

/*! \brief Gives a part of a row the value at the column that an index names, if that is in it. */
template <typename IndexType, typename DType>
void Place(DType value, IndexType index, size_t column, size_t count, DType* out) {
  const double named = std::trunc(static_cast<double>(index)) - static_cast<double>(column);
  if (0 <= named && named < static_cast<double>(count)) out[static_cast<size_t>(named)] = value;
}

/*! \brief A row for each index: `on` in the column that it names, if any, and `off` elsewhere. */
template <typename IndexType, typename DType>
struct OneHotEncodeExp : public MakeTensorExp<OneHotEncodeExp<IndexType, DType>, 2, DType> {
  ViewExp<1, IndexType> index_;
  DType on_, off_;

  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    const IndexType index = index_[row];
    std::fill_n(out, count, off_);
    Place(on_, index, column, count, out);
  }
};
template <typename DType = default_real_t, typename I, typename IndexType>
OneHotEncodeExp<IndexType, DType> one_hot_encode(const Exp<I, IndexType>& index, index_t classes,
                                                 DType on = DType(1), DType off = DType(0)) {
  OneHotEncodeExp<IndexType, DType> result;
  result.on_ = on;
  result.off_ = off;
  result.index_ = View(index.self());
  result.shape_ = Shape2(result.index_.shape_[0], classes);
  return result;
}

/*! \brief Of each row the element that its index names, or the nearest one. */
template <typename IndexType, typename DType>
struct MatChooseRowElementExp
    : public MakeTensorExp<MatChooseRowElementExp<IndexType, DType>, 1, DType> {
  ViewExp<2, DType> src_;
  ViewExp<1, IndexType> index_;

  void ReadRow(size_t, size_t first, size_t count, DType* out) const {
    const double last = src_.shape_[1] - 1;
    for (size_t row = first; row < first + count; ++row) {
      const ptrdiff_t column = std::min(std::max(0.0, static_cast<double>(index_[row])), last);
      *out++ = src_.dptr_[static_cast<ptrdiff_t>(row) * src_.step_[0] + column * src_.step_[1]];
    }
  }
};
template <typename E, typename DType, typename I, typename IndexType>
MatChooseRowElementExp<IndexType, DType> mat_choose_row_element(const Exp<E, DType>& src,
                                                                const Exp<I, IndexType>& index) {
  MatChooseRowElementExp<IndexType, DType> result;
  result.src_ = View(src.self());
  result.index_ = View(index.self());
  result.shape_ = result.index_.shape_;
  const Shape<2> shape = result.src_.shape_;
  CHECK_EQ(shape[0], result.shape_[0])
      << "mat_choose_row_element index length and number of rows in matrix";
  CHECK(shape[1] != 0 || shape[0] == 0) << "there is no element to choose from";
  return result;
}

/*! \brief A matrix with a value for each row in the column that the row's index names, if any. */
template <typename IndexType, typename DType>
struct MatFillRowElementExp
    : public MakeTensorExp<MatFillRowElementExp<IndexType, DType>, 2, DType> {
  ViewExp<2, DType> src_;
  ViewExp<1, DType> val_;
  ViewExp<1, IndexType> index_;

  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    const DType* source = src_.Row(row);
    const DType value = val_[row];
    const IndexType index = index_[row];
    for (size_t i = 0; i < count; ++i) {
      out[i] = source[static_cast<ptrdiff_t>(column + i) * src_.step_[1]];
    }
    Place(value, index, column, count, out);
  }
};
template <typename E, typename V, typename DType, typename I, typename IndexType>
MatFillRowElementExp<IndexType, DType> mat_fill_row_element(const Exp<E, DType>& src,
                                                            const Exp<V, DType>& val,
                                                            const Exp<I, IndexType>& index) {
  MatFillRowElementExp<IndexType, DType> result;
  result.src_ = View(src.self());
  result.val_ = View(val.self());
  result.index_ = View(index.self());
  result.shape_ = result.src_.shape_;
  const index_t rows = result.shape_[0];
  CHECK(rows == result.index_.shape_[0] && rows == result.val_.shape_[0])
      << "mat_fill_row_element index length, val length and number of rows in matrix";
  return result;
}

/*!
 * \brief Indices into a flat array of `data_shape` as indices into its transpose.
 *
 * Axis i of the transpose is axis axes[i] of the array.
 */
template <int N, typename DType>
struct TransposeIndicesExp : public MakeTensorExp<TransposeIndicesExp<N, DType>, 1, DType> {
  ViewExp<1, DType> index_;
  Shape<N> data_shape_;
  size_t layout_stride_[N];

  void ReadRow(size_t, size_t column, size_t count, DType* out) const {
    for (size_t i = 0; i < count; ++i) {
      uint32_t rest = static_cast<int64_t>(index_[column + i]);
      size_t position = 0;
      for (int k = N - 1; k >= 0; --k) {
        position += rest % data_shape_[k] * layout_stride_[k];
        rest /= data_shape_[k];
      }
      out[i] = Cast<DType>(static_cast<double>(position));
    }
  }
};
template <typename E, typename DType, int N>
TransposeIndicesExp<N, DType> transpose_indices(const Exp<E, DType>& index,
                                                const Shape<N>& data_shape, const Shape<N>& axes) {
  TransposeIndicesExp<N, DType> result;
  bool named[N] = {};
  for (int i = 0; i < N; ++i) {
    CHECK(axes[i] < N && !named[axes[i]])
        << "Invalid axes input! All elements of axes must be between 0 and " << N
        << ", find axes=" << axes;
    named[axes[i]] = true;
  }
  size_t stride = 1;
  for (int i = N - 1; i >= 0; --i) {
    result.layout_stride_[axes[i]] = stride;
    stride *= data_shape[axes[i]];
  }
  result.data_shape_ = data_shape;
  result.index_ = View(index.self());
  result.shape_ = result.index_.shape_;
  return result;
}

/*! \brief Several searches for an extreme, side by side; among equal values the first counts. */
template <typename Reducer, typename DType, size_t kSize>
struct Searches {
  DType extreme[kSize];
  uint32_t position[kSize];

  /*! \brief Search i of `count` sees the values first[i * step + k * axis_step] for k < length. */
  template <typename Count, typename Step>
  void Run(const DType* first, Count count, Step step, uint32_t length, ptrdiff_t axis_step) {
    for (size_t i = 0; i < count; ++i) {
      Reducer::StartValue(extreme[i]);
      position[i] = 0;
    }
    for (uint32_t k = 0; k < length; ++k, first += axis_step) {
      for (size_t i = 0; i < count; ++i) See(i, first[static_cast<ptrdiff_t>(i) * step], k);
    }
  }
  void See(size_t i, DType value, uint32_t k) {
    const DType before = extreme[i];
    const uint32_t earlier = position[i];
    Reducer::Fold(extreme[i], value);
    position[i] = extreme[i] != before ? k : earlier;
  }
};

constexpr size_t kSearchLanes = 32;

/*! \brief The position of the extreme of neighbours in memory, which several searches share. */
template <typename Reducer, typename DType>
uint32_t FindExtreme(const DType* values, uint32_t length) {
  Searches<Reducer, DType, kSearchLanes> lanes;
  lanes.Run(values, std::integral_constant<size_t, kSearchLanes>(), 1, length / kSearchLanes,
            kSearchLanes);
  Searches<Reducer, DType, 1> all;
  all.Run(lanes.extreme, size_t{1}, 0, kSearchLanes, 1);
  // Where no value was better than the start, the first lane has position 0.
  all.position[0] = length;
  for (uint32_t i = 0; i < kSearchLanes; ++i) {
    const uint32_t k = lanes.position[i] * kSearchLanes + i;
    all.position[0] = std::min(all.position[0], lanes.extreme[i] == all.extreme[0] ? k : length);
  }
  for (uint32_t k = length - length % kSearchLanes; k < length; ++k) all.See(0, values[k], k);
  return all.position[0];
}

/*! \brief The positions of the extreme values along an axis; among equal ones the first counts. */
template <typename Reducer, int N, typename DType>
void FindExtremes(const ViewExp<N, DType>& source, int axis, DType* out) {
  Strided<DType> first{source.dptr_, {}};
  for (int i = N - 1; i >= 0; --i) {
    if (i != axis) first.positions.Add(source.shape_[i], source.step_[i]);
  }
  const uint32_t length = source.shape_[axis];
  const ptrdiff_t axis_step = source.step_[axis];
  // Long rows one by one, or else many results at a time, whose values often are neighbours.
  const bool by_rows = axis_step == 1 && length >= kSearchLanes;
  constexpr size_t kStrip = 256;
  const size_t grain = std::max(by_rows ? 1 : kStrip, (size_t{1} << 17) / (length + size_t{8}));
  kestro::ParallelFor(first.positions.count, grain, [&](size_t begin, size_t end) {
    first.ForEachRun(begin, end - begin, [&](const DType* run, ptrdiff_t step, size_t n) {
      for (size_t count; n > 0; n -= count, run += static_cast<ptrdiff_t>(count) * step) {
        count = by_rows ? 1 : std::min(n, kStrip);
        Searches<Reducer, DType, kStrip> strip;
        if (by_rows) {
          strip.position[0] = FindExtreme<Reducer>(run, length);
        } else {
          strip.Run(run, count, step, length, axis_step);
        }
        for (size_t i = 0; i < count; ++i) out[begin++] = Cast<DType>(strip.position[i]);
      }
    });
  });
}

/*!
 * \brief Reduces one axis to size 1. With `get_index`, the result is the position of the extreme.
 *
 * This is computed at once, not when the expression is assigned.
 */
template <typename Reducer, bool get_index, typename E, typename DType>
ViewExp<E::kDim, DType> reduce_keepdim(const Exp<E, DType>& src, int axis) {
  CHECK(0 <= axis && axis < E::kDim) << "there is no axis " << axis;
  Shape<E::kDim> shape = src.self().Extent();
  shape[axis] = 1;
  const std::shared_ptr<DType[]> memory(new DType[shape.Size()]);
  if constexpr (get_index) {
    FindExtremes<Reducer>(View(src.self()), axis, memory.get());
  } else {
    loop::ReduceExp<Reducer>(loop::MakeOutput<sv::saveto>(memory.get()), shape, src.self(), false,
                             DType(1));
  }
  ViewExp<E::kDim, DType> result(Tensor<cpu, E::kDim, DType>(memory.get(), shape));
  result.owned_ = memory;
  return result;
}
/*! \brief reduce_keepdim without the reduced axis. */
template <typename Reducer, bool get_index, typename E, typename DType>
ViewExp<E::kDim - 1, DType> reduce_with_axis(const Exp<E, DType>& src, int axis) {
  const auto reduced = reduce_keepdim<Reducer, get_index>(src, axis);
  ViewExp<E::kDim - 1, DType> result(reduced.dptr_, reduced.owned_);
  for (int i = 0; i < E::kDim - 1; ++i) {
    result.shape_[i] = reduced.shape_[i + (i >= axis)];
    result.step_[i] = reduced.step_[i + (i >= axis)];
  }
  return result;
}

/*!
 * \brief How the elements of a table are dealt out to tasks that add to them.
 *
 * Like cards, its rows go to several hands in turn, since the first words of a vocabulary are the
 * frequent ones. They go in groups, since a core also fetches what lies beside its rows: whole
 * pages if the table has enough of them, or else a few lines of the cache. Eight threads get 10000
 * rows of 64 floats 16 at a time: hand 3 has rows 48 to 63, 176 to 191 and so on. Too few rows are
 * cut into strips: four of 4096 floats make eight tasks, each with half a row.
 */
struct Deal {
  int group_bits = 0;
  size_t hands = 1;
  size_t strips = 1;

  Deal(size_t rows, size_t columns, size_t element_size, size_t threads) {
    const size_t row_bytes = std::max<size_t>(columns, 1) * element_size;
    const size_t group_bytes = std::clamp<size_t>(rows * row_bytes / (64 * threads), 256, 4096);
    while (row_bytes << group_bits < group_bytes) ++group_bits;
    while (hands < threads && hands << group_bits < rows) hands *= 2;
    strips = std::max<size_t>(1, std::min(threads / hands, columns / 64));
  }
  size_t HandOf(size_t row) const { return row >> group_bits & (hands - 1); }
};

}  // namespace expr

/*!
 * \brief Adds each row of `src` to the row of `dst` that its index names, in the order of the rows.
 *
 * All indices are checked before anything is added.
 */
template <typename IndexType, typename DType>
void AddTakeGrad(const Tensor<cpu, 2, DType>& dst, const Tensor<cpu, 1, IndexType>& index,
                 const Tensor<cpu, 2, DType>& src) {
  const size_t count = index.shape_[0], columns = dst.shape_[1];
  if (count == 0) return;
  CHECK_LE(count, src.shape_[0]) << "there are more indices than rows to add";
  expr::CheckAssignment(Shape1(src.shape_[1]), Shape1(dst.shape_[1]));
  expr::CheckRows(expr::View(index), dst.shape_[0], "take");
  const auto target = [&](size_t i) { return expr::RowNumber(index.dptr_[i]); };
  // Adds columns [left, right) of n chosen rows.
  const auto add = [&](const uint32_t* chosen, size_t n, size_t left, size_t right) {
    for (size_t k = 0; k < n; ++k) {
      if (k + expr::kRowsAhead < n) {
        const size_t next = chosen[k + expr::kRowsAhead];
        expr::PrefetchRow(&dst.At(target(next), left), right - left);
        expr::PrefetchRow(&src.At(next, left), right - left);
      }
      loop::FoldInto<red::sum>(&dst.At(target(chosen[k]), left), &src.At(chosen[k], left),
                               right - left);
    }
  };
  const size_t threads = count * columns < 65536 ? 1 : kestro::MaxThreads();
  const expr::Deal deal(dst.shape_[0], columns, sizeof(DType), threads);
  kestro::ParallelFor(deal.hands * deal.strips, 1, [&](size_t task, size_t end) {
    for (; task < end; ++task) {
      const size_t hand = task % deal.hands, strip = task / deal.hands;
      constexpr size_t kBatch = 8192;
      uint32_t own[kBatch];
      for (size_t first = 0; first < count; first += kBatch) {
        size_t n = 0;
        for (size_t i = first; i < std::min(count, first + kBatch); ++i) {
          own[n] = i;
          n += deal.HandOf(target(i)) == hand;
        }
        add(own, n, columns * strip / deal.strips, columns * (strip + 1) / deal.strips);
      }
    }
  });
}

}  // namespace vexil
