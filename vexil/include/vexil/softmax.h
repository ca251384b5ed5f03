/*! \file softmax.h
 *  \brief Probabilities from scores, and the gradient of the cross-entropy with class labels. */
#pragma once

#include <vexil/math.h>
#include <vexil/reduce.h>

namespace vexil {
namespace loop {

struct ExpOfDifference {
  template <typename T>
  static auto Map(T score, T maximum) {
    return math::exp(static_cast<T>(score - maximum));
  }
};

/*! \brief Computes OP::Map(in...) for a few elements on this thread. */
template <typename OP, typename T, typename... In>
void MapHere(size_t size, T* out, In... in) {
  using Tree = Call<OP, T, Leaf<typename Operand<In>::type>...>;
  const Input inputs[] = {Operand<In>::Make(in)...};
  if (size > 0)
    RunRange({RunKernel<Tree, T>, MakeOutput<sv::saveto>(out), inputs, Tree::kLeaves}, 0, size);
}

struct Exp {
  template <typename T>
  static auto Map(T x) {
    return math::exp(x);
  }
};

/*! \brief Folds a short row into one value; float16 in plain order. */
template <typename Reducer, typename T>
T FoldShortRow(const T* values, size_t count) {
  constexpr size_t kLanes = 16;
  T total = values[0];
  if (std::is_same_v<T, half_t> || count < kLanes) {
    for (size_t i = 1; i < count; ++i) Reducer::Fold(total, values[i]);
    return total;
  }
  T lanes[kLanes];
  std::copy_n(values, kLanes, lanes);
  size_t i = kLanes;
  for (; i + kLanes <= count; i += kLanes) FoldInto<Reducer>(lanes, values + i, kLanes);
  FoldInto<Reducer>(lanes, values + i, count - i);
  for (size_t n = kLanes / 2; n > 0; n /= 2) FoldInto<Reducer>(lanes, lanes + n, n);
  return lanes[0];
}

/*! \brief The same for short rows that lie one after another, up to kChunk elements in all. */
template <typename T>
void SoftmaxShortRows(size_t rows, size_t classes, T* out, const T* in) {
  const size_t size = rows * classes;
  alignas(64) T terms[kChunk];
  for (size_t start = 0; start < size; start += classes) {
    const T maximum = FoldShortRow<red::maximum>(in + start, classes);
    for (size_t i = start; i < start + classes; ++i) terms[i] = in[i] - maximum;
  }
  MapHere<Exp>(size, out, static_cast<const T*>(terms));
  for (size_t start = 0; start < size; start += classes) {
    std::fill_n(terms + start, classes, FoldShortRow<red::sum>(out + start, classes));
  }
  VEXIL_INDEPENDENT
  for (size_t i = 0; i < size; ++i) out[i] = out[i] / terms[i];
}

/*! \brief Contiguous matrices of one column, as the rows of one matrix. */
template <typename T>
Tensor<cpu, 2, T> ColumnsAsRows(const Tensor<cpu, 3, T>& tensor) {
  return {tensor.dptr_, Shape2(tensor.shape_[0], tensor.shape_[1])};
}

}  // namespace loop

/*! \brief dst = the softmax of each row of `energy`, which may be `dst` itself. */
template <typename T>
void Softmax(const Tensor<cpu, 2, T>& dst, const Tensor<cpu, 2, T>& energy) {
  CHECK_EQ(dst.shape_, energy.shape_) << "Softmax: shape mismatch";
  const size_t classes = dst.shape_[1];
  if (classes == 0) return;
  if (classes <= loop::kChunk / 4 && dst.stride_ == classes && energy.stride_ == classes) {
    const size_t rows = dst.shape_[0], at_once = loop::kChunk / classes;
    kestro::ParallelForMeasured((rows + at_once - 1) / at_once, 1, [&](size_t i, size_t end) {
      for (; i < end; ++i) {
        const size_t row = i * at_once;
        loop::SoftmaxShortRows(std::min(at_once, rows - row), classes, &dst.At(row, 0),
                               &energy.At(row, 0));
      }
    });
    return;
  }
  kestro::ParallelForMeasured(dst.shape_[0], 1, [&](size_t row, size_t end) {
    for (; row < end; ++row) {
      T* const out = &dst.At(row, 0);
      const T* const in = &energy.At(row, 0);
      const T maximum = loop::FoldRow<red::maximum>(in, classes);
      loop::MapHere<loop::ExpOfDifference>(classes, out, in, maximum);
      const T sum = loop::FoldRow<red::sum>(static_cast<const T*>(out), classes);
      VEXIL_INDEPENDENT
      for (size_t i = 0; i < classes; ++i) out[i] = out[i] / sum;
    }
  });
}

/*! \brief The same along the middle one of three dimensions. */
template <typename T>
void Softmax(const Tensor<cpu, 3, T>& dst, const Tensor<cpu, 3, T>& energy) {
  CHECK_EQ(dst.shape_, energy.shape_) << "Softmax: shape mismatch";
  const size_t classes = dst.shape_[1], columns = dst.shape_[2];
  if (classes == 0 || columns == 0) return;
  if (columns == 1 && dst.CheckContiguous() && energy.CheckContiguous()) {
    return Softmax(loop::ColumnsAsRows(dst), loop::ColumnsAsRows(energy));
  }
  const size_t strips = (columns - 1) / loop::kChunk + 1;
  kestro::ParallelForMeasured(dst.shape_[0] * strips, 1, [&](size_t strip, size_t end) {
    T maxima[loop::kChunk], sums[loop::kChunk];
    for (; strip < end; ++strip) {
      const size_t first_row = strip / strips * classes, column = strip % strips * loop::kChunk;
      const size_t width = std::min(loop::kChunk, columns - column);
      const T* const in = &energy.At(first_row, column);
      T* const out = &dst.At(first_row, column);
      std::fill_n(maxima, width, std::numeric_limits<T>::lowest());
      loop::FoldRowsInto<red::maximum>(maxima, in, classes, energy.stride_, width);
      for (size_t k = 0; k < classes; ++k) {
        loop::MapHere<loop::ExpOfDifference>(width, out + k * dst.stride_, in + k * energy.stride_,
                                             static_cast<const T*>(maxima));
      }
      std::fill_n(sums, width, T(0));
      loop::FoldRowsInto<red::sum>(sums, static_cast<const T*>(out), classes, dst.stride_, width);
      for (size_t k = 0; k < classes; ++k) {
        T* const row = out + k * dst.stride_;
        VEXIL_INDEPENDENT
        for (size_t i = 0; i < width; ++i) row[i] = row[i] / sums[i];
      }
    }
  });
}

/*!
 * \brief dst = `scale` times the probabilities `src`, less 1 at the class that each row's label
 * names.
 *
 * A label that is no class changes nothing. Rows with the label `ignore_label`, if that is given,
 * become 0. `dst` may be `src` itself.
 */
template <typename T>
void SoftmaxGrad(const Tensor<cpu, 2, T>& dst, const Tensor<cpu, 2, T>& src,
                 const Tensor<cpu, 1, T>& label, const T* ignore_label = nullptr, T scale = T(1)) {
  const size_t classes = dst.shape_[1];
  kestro::ParallelForMeasured(dst.shape_[0], 1, [&](size_t row, size_t end) {
    for (; row < end; ++row) {
      const size_t k = Cast<int32_t>(label.dptr_[row]);
      T* const out = &dst.At(row, 0);
      const T* const in = &src.At(row, 0);
      if (ignore_label != nullptr && k == size_t(Cast<int32_t>(*ignore_label))) {
        std::fill_n(out, classes, T(0));
        continue;
      }
      const T named = k < classes ? T(T(in[k] - T(1)) * scale) : T(0);
      if (out != in || scale != T(1)) {
        VEXIL_INDEPENDENT
        for (size_t i = 0; i < classes; ++i) out[i] = in[i] * scale;
      }
      if (k < classes) out[k] = named;
    }
  });
}

/*! \brief The same for lines of classes along the middle one of three dimensions. */
template <typename T>
void SoftmaxGrad(const Tensor<cpu, 3, T>& dst, const Tensor<cpu, 3, T>& src,
                 const Tensor<cpu, 2, T>& label, const T* ignore_label = nullptr, T scale = T(1)) {
  const size_t classes = dst.shape_[1], columns = dst.shape_[2];
  if (columns == 1 && dst.CheckContiguous() && src.CheckContiguous() && label.CheckContiguous()) {
    return SoftmaxGrad(loop::ColumnsAsRows(dst), loop::ColumnsAsRows(src),
                       {label.dptr_, Shape1(label.shape_[0])}, ignore_label, scale);
  }
  const int32_t ignored = ignore_label == nullptr ? 0 : Cast<int32_t>(*ignore_label);
  kestro::ParallelForMeasured(dst.shape_[0] * classes, 1, [&](size_t row, size_t end) {
    for (; row < end; ++row) {
      const int32_t k = row % classes;
      T* const out = &dst.At(row, 0);
      const T* const in = &src.At(row, 0);
      const T* const labels = &label.At(row / classes, 0);
      VEXIL_INDEPENDENT
      for (size_t i = 0; i < columns; ++i) {
        const int32_t named = Cast<int32_t>(labels[i]);
        const T grad = (named == k ? T(in[i] - T(1)) : in[i]) * scale;
        out[i] = ignore_label != nullptr && named == ignored ? T(0) : grad;
      }
    }
  });
}

}  // namespace vexil
