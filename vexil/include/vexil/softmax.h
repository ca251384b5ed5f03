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

/*! \brief Folds a row into one value; float16 in plain order. */
template <typename Reducer, typename T>
T FoldRow(const T* values, size_t count) {
  if constexpr (std::is_same_v<T, half_t>) {
    T total;
    Reducer::StartValue(total);
    for (size_t i = 0; i < count; ++i) Reducer::Fold(total, values[i]);
    return total;
  } else {
    Accumulators<Reducer, T> accumulators;
    accumulators.Fold(values, count);
    return accumulators.Result();
  }
}

}  // namespace loop

/*! \brief dst = the softmax of each row of `energy`, which may be `dst` itself. */
template <typename T>
void Softmax(const Tensor<cpu, 2, T>& dst, const Tensor<cpu, 2, T>& energy) {
  CHECK_EQ(dst.shape_, energy.shape_) << "Softmax: shape mismatch";
  const size_t classes = dst.shape_[1];
  if (classes == 0) return;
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
 * \brief dst = the probabilities `src`, less 1 at the class that the label of each line names.
 *
 * The classes are the middle dimension, and a label that is no class changes nothing. Lines with
 * the label `ignore_label`, if that is given, become 0. `dst` may be `src` itself.
 */
template <typename T>
void SoftmaxGrad(const Tensor<cpu, 3, T>& dst, const Tensor<cpu, 3, T>& src,
                 const Tensor<cpu, 2, T>& label, const T* ignore_label = nullptr) {
  const size_t classes = dst.shape_[1], columns = dst.shape_[2];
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
        const T grad = named == k ? T(in[i] - T(1)) : in[i];
        out[i] = ignore_label != nullptr && named == ignored ? T(0) : grad;
      }
    }
  });
}

/*! \brief The same for lines that are the rows of a matrix. */
template <typename T>
void SoftmaxGrad(const Tensor<cpu, 2, T>& dst, const Tensor<cpu, 2, T>& src,
                 const Tensor<cpu, 1, T>& label, const T* ignore_label = nullptr) {
  kestro::ParallelForMeasured(dst.shape_[0], 1, [&](size_t row, size_t end) {
    for (; row < end; ++row) {
      const int32_t k = Cast<int32_t>(label.dptr_[row]);
      T* const out = &dst.At(row, 0);
      if (ignore_label != nullptr && k == Cast<int32_t>(*ignore_label)) {
        std::fill_n(out, dst.shape_[1], T(0));
        continue;
      }
      if (out != &src.At(row, 0)) std::copy_n(&src.At(row, 0), dst.shape_[1], out);
      if (0 <= k && k < static_cast<int64_t>(dst.shape_[1])) out[k] = out[k] - T(1);
    }
  });
}

}  // namespace vexil
