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

namespace vexil {
namespace expr {

/*! \brief Fails unless each index names one of `rows` rows. */
template <typename IndexType>
void CheckRows(const ViewExp<1, IndexType>& index, size_t rows) {
  for (size_t i = 0; i < index.shape_[0]; ++i) {
    const double row = index[i];
    CHECK(-1 < row && row < static_cast<double>(rows))
        << "index " << row << " is outside an array of " << rows << " rows";
  }
}

/*! \brief The rows of a matrix that a list of indices names. */
template <typename IndexType, typename DType>
struct TakeExp : public MakeTensorExp<TakeExp<IndexType, DType>, 2, DType> {
  ViewExp<1, IndexType> index_;
  ViewExp<2, DType> src_;

  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    const DType* source = src_.Row(static_cast<size_t>(static_cast<double>(index_[row])));
    for (size_t i = 0; i < count; ++i) {
      out[i] = source[static_cast<ptrdiff_t>(column + i) * src_.step_[1]];
    }
  }
};
template <typename I, typename IndexType, typename E, typename DType>
TakeExp<IndexType, DType> take(const Exp<I, IndexType>& index, const Exp<E, DType>& src) {
  TakeExp<IndexType, DType> result;
  result.index_ = View(index.self());
  result.src_ = View(src.self());
  CheckRows(result.index_, result.src_.shape_[0]);
  result.shape_ = Shape2(result.index_.shape_[0], result.src_.shape_[1]);
  return result;
}

/*! \brief Gives a part of a row the value at the column that an index names, if that is in it. */
template <typename IndexType, typename DType>
void Place(DType value, IndexType index, size_t column, size_t count, DType* out) {
  const double named = std::trunc(static_cast<double>(index)) - static_cast<double>(column);
  if (0 <= named && named < static_cast<double>(count)) out[static_cast<size_t>(named)] = value;
}

/*! \brief A row for each index: 1 in the column that it names, if any, and 0 in the others. */
template <typename IndexType, typename DType>
struct OneHotEncodeExp : public MakeTensorExp<OneHotEncodeExp<IndexType, DType>, 2, DType> {
  ViewExp<1, IndexType> index_;

  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    std::fill_n(out, count, DType(0));
    Place(DType(1), index_[row], column, count, out);
  }
};
template <typename DType = default_real_t, typename I, typename IndexType>
OneHotEncodeExp<IndexType, DType> one_hot_encode(const Exp<I, IndexType>& index, index_t classes) {
  OneHotEncodeExp<IndexType, DType> result;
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
    for (size_t i = 0; i < count; ++i) {
      out[i] = source[static_cast<ptrdiff_t>(column + i) * src_.step_[1]];
    }
    Place(val_[row], index_[row], column, count, out);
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
  constexpr int dimsrc = N;
  bool axes_checking_flag[N] = {};
  for (int i = 0; i < N; ++i) {
    CHECK_LT(axes[i], dimsrc) << "Invalid axes input! All elements of axes must be between 0 and "
                              << N << ", find axes=" << axes;
    axes_checking_flag[axes[i]] = true;
  }
  for (int i = 0; i < N; ++i) {
    CHECK_EQ(axes_checking_flag[i], true)
        << "Invalid axes input! All elements of axes must be between 0 and " << N
        << ", find axes=" << axes;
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

/*! \brief The positions of the extreme values along an axis; among equal ones the first counts. */
template <typename Reducer, int N, typename DType>
void FindExtremes(const ViewExp<N, DType>& source, int axis, DType* out) {
  Strided<DType> first{source.dptr_, {}};
  for (int i = N - 1; i >= 0; --i) {
    if (i != axis) first.positions.Add(source.shape_[i], source.step_[i]);
  }
  const int32_t length = source.shape_[axis];
  const ptrdiff_t axis_step = source.step_[axis];
  kestro::ParallelForMeasured(first.positions.count, 64, [&](size_t begin, size_t end) {
    first.ForEachRun(begin, end - begin, [&](const DType* run, ptrdiff_t step, size_t n) {
      // Many results at a time, whose values often are neighbours.
      constexpr size_t kStrip = 64;
      for (; n > 0; run += kStrip * step) {
        const size_t count = std::min(n, kStrip);
        DType extreme[kStrip];
        int32_t position[kStrip] = {};
        for (size_t i = 0; i < count; ++i) Reducer::StartValue(extreme[i]);
        for (int32_t k = 0; k < length; ++k) {
          const DType* values = run + k * axis_step;
          for (size_t i = 0; i < count; ++i) {
            const DType before = extreme[i];
            Reducer::Fold(extreme[i], values[static_cast<ptrdiff_t>(i) * step]);
            position[i] = extreme[i] != before ? k : position[i];
          }
        }
        for (size_t i = 0; i < count; ++i) out[begin + i] = Cast<DType>(position[i]);
        begin += count;
        n -= count;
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

}  // namespace expr

/*!
 * \brief Adds each row of `src` to the row of `dst` that its index names, in the order of the rows.
 *
 * All indices are checked before anything is added.
 */
template <typename IndexType, typename DType>
void AddTakeGrad(const Tensor<cpu, 2, DType>& dst, const Tensor<cpu, 1, IndexType>& index,
                 const Tensor<cpu, 2, DType>& src) {
  const size_t count = index.shape_[0], rows = dst.shape_[0], columns = dst.shape_[1];
  if (count == 0) return;
  CHECK_LE(count, src.shape_[0]) << "there are more indices than rows to add";
  expr::CheckAssignment(Shape1(src.shape_[1]), Shape1(dst.shape_[1]));
  expr::CheckRows(expr::View(index), rows);
  // Each thread adds what belongs to some rows of its own, so that the order within a row is kept.
  const size_t threads = count * columns < 65536 ? 1 : kestro::MaxThreads();
  kestro::ParallelFor(rows, rows / threads + 1, [&](size_t begin, size_t end) {
    for (size_t i = 0; i < count; ++i) {
      const size_t row = static_cast<size_t>(static_cast<double>(index.dptr_[i]));
      if (row < begin || row >= end) continue;
      loop::FoldInto<red::sum>(&dst.At(row, 0), &src.At(i, 0), columns);
    }
  });
}

}  // namespace vexil
