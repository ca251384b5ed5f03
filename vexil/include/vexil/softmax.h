/*! \file softmax.h
 *  \brief Probabilities from scores, and the gradient of the cross-entropy with class labels. */
#pragma once

#include <vexil/math.h>
#include <vexil/reduce.h>

namespace vexil {
namespace loop {

/*! \brief Computes OP::Map(in...) for a few elements on this thread; stores or adds. */
template <typename OP, typename T, typename... In>
void MapHere(bool add, size_t size, T* out, In... in) {
  using Tree = Call<OP, T, Leaf<typename Operand<In>::type>...>;
  const Input inputs[] = {Operand<In>::Make(in)...};
  RunRange({RunKernel<Tree, T>, MakeOutput(add, out), inputs, Tree::kLeaves}, 0, size);
}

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

struct ExpOfDifference {
  template <typename T>
  static auto Map(T score, T maximum) {
    return math::exp(static_cast<T>(score - maximum));
  }
};

/*!
 * \brief The steps of a softmax over lines that lie in memory in one of three ways.
 *
 * All find the maximum of a line, sum the exponentials of the scores less that maximum, and make
 * the results of these two. Where they can, they keep the exponentials in the output meanwhile.
 */
template <typename Result, typename T>
class SoftmaxSteps {
 public:
  explicit SoftmaxSteps(bool add) : add_(add), keep_(Result::template kIsQuotient<T> && !add) {}

  /*! \brief Rows that lie one after another, up to kChunk elements in all. */
  void ShortRows(size_t rows, size_t classes, T* out, const T* in) const {
    const size_t size = rows * classes;
    alignas(64) T maxima[kChunk], sums[kChunk];
    alignas(64) Term buffer[kChunk];
    for (size_t start = 0; start < size; start += classes) {
      std::fill_n(maxima + start, classes, FoldShortRow<red::maximum>(in + start, classes));
    }
    const Term* const terms = Terms(size, out, in, maxima, buffer);
    for (size_t start = 0; start < size; start += classes) {
      std::fill_n(sums + start, classes, AddRow(T(0), terms + start, classes));
    }
    Finish(size, out, in, maxima, sums);
  }

  void LongRow(size_t classes, T* out, const T* in) const {
    alignas(64) Term buffer[kChunk];
    const T maximum = FoldRow<red::maximum>(in, classes);
    T sum = T(0);
    for (size_t start = 0; start < classes; start += kChunk) {
      const size_t count = std::min(kChunk, classes - start);
      sum = AddRow(sum, Terms(count, out + start, in + start, maximum, buffer), count);
    }
    Finish(classes, out, in, maximum, sum);
  }

  /*! \brief Up to kChunk columns side by side. */
  void Columns(size_t classes, size_t width, T* out, size_t out_stride, const T* in,
               size_t in_stride) const {
    alignas(64) T maxima[kChunk], sums[kChunk];
    alignas(64) Term buffer[kChunk];
    std::fill_n(maxima, width, std::numeric_limits<T>::lowest());
    FoldRowsInto<red::maximum>(maxima, in, classes, in_stride, width);
    std::fill_n(sums, width, T(0));
    for (size_t k = 0; k < classes; ++k) {
      const Term* const terms =
          Terms(width, out + k * out_stride, in + k * in_stride, maxima, buffer);
      for (size_t i = 0; i < width; ++i) sums[i] = T(sums[i] + terms[i]);
    }
    for (size_t k = 0; k < classes; ++k) {
      Finish(width, out + k * out_stride, in + k * in_stride, maxima, sums);
    }
  }

 private:
  using Term = typename Result::template Term<T>;

  // Maxima and sums are arrays, or one number for all elements.
  static T At(const T* values, size_t i) { return values[i]; }
  static T At(T value, size_t i) { return value; }

  template <typename Maxima>
  const Term* Terms(size_t count, T* out, const T* in, Maxima maxima, Term* terms) const {
    if constexpr (std::is_same_v<Term, T>) terms = keep_ ? out : terms;
    MapHere<ExpOfDifference>(false, count, terms, in, maxima);
    return terms;
  }
  static T AddRow(T sum, const Term* terms, size_t count) {
    if constexpr (std::is_same_v<T, half_t>) {
      for (size_t i = 0; i < count; ++i) sum = T(sum + terms[i]);
      return sum;
    } else {
      return sum + (count <= kChunk / 4 ? FoldShortRow<red::sum>(terms, count)
                                        : FoldRow<red::sum>(terms, count));
    }
  }
  template <typename Values>
  void Finish(size_t count, T* out, const T* in, Values maxima, Values sums) const {
    if (!keep_) return MapHere<Result>(add_, count, out, in, maxima, sums);
    VEXIL_INDEPENDENT
    for (size_t i = 0; i < count; ++i) out[i] = out[i] / At(sums, i);
  }

  const bool add_, keep_;
};

/*! \brief Contiguous matrices of one column, as the rows of one matrix. */
template <typename T>
Tensor<cpu, 2, T> ColumnsAsRows(const Tensor<cpu, 3, T>& tensor) {
  return {tensor.dptr_, Shape2(tensor.shape_[0], tensor.shape_[1])};
}

}  // namespace loop

// What a softmax makes of a score, the maximum of its line and the sum of the line's exponentials.
// `Term` is the type of an exponential before it is added or divided.

/*! \brief Without `narrow`, half precision keeps its exponentials in single precision. */
template <bool narrow>
struct Probability {
  template <typename T>
  using Term = std::conditional_t<narrow, T, Real<T>>;
  template <typename T>
  static constexpr bool kIsQuotient = std::is_same_v<Term<T>, T>;

  template <typename T>
  static auto Map(T score, T maximum, T sum) {
    return Term<T>(loop::ExpOfDifference::Map(score, maximum)) / Term<T>(sum);
  }
};
struct LogProbability {
  template <typename T>
  using Term = Real<T>;
  template <typename T>
  static constexpr bool kIsQuotient = false;

  template <typename T>
  static auto Map(T score, T maximum, T sum) {
    return Real<T>(T(score - maximum)) - math::log(sum);
  }
};

/*! \brief dst = or += the softmax of each row of `energy`, which may be `dst` itself. */
template <typename Result = Probability<true>, typename T>
void Softmax(const Tensor<cpu, 2, T>& dst, const Tensor<cpu, 2, T>& energy, bool add = false) {
  CHECK_EQ(dst.shape_, energy.shape_) << "Softmax: shape mismatch";
  const size_t rows = dst.shape_[0], classes = dst.shape_[1];
  if (classes == 0) return;
  const loop::SoftmaxSteps<Result, T> steps(add);
  if (classes <= loop::kChunk / 4 && dst.CheckContiguous() && energy.CheckContiguous()) {
    const size_t at_once = loop::kChunk / classes;
    kestro::ParallelForMeasured((rows + at_once - 1) / at_once, 1, [&](size_t i, size_t end) {
      for (size_t row = i * at_once; i < end; ++i, row += at_once) {
        steps.ShortRows(std::min(at_once, rows - row), classes, &dst.At(row, 0),
                        &energy.At(row, 0));
      }
    });
    return;
  }
  kestro::ParallelForMeasured(rows, 1, [&](size_t row, size_t end) {
    for (; row < end; ++row) steps.LongRow(classes, &dst.At(row, 0), &energy.At(row, 0));
  });
}

/*! \brief The same along the middle one of three dimensions. */
template <typename Result = Probability<true>, typename T>
void Softmax(const Tensor<cpu, 3, T>& dst, const Tensor<cpu, 3, T>& energy, bool add = false) {
  CHECK_EQ(dst.shape_, energy.shape_) << "Softmax: shape mismatch";
  const size_t classes = dst.shape_[1], columns = dst.shape_[2];
  if (classes == 0 || columns == 0) return;
  if (columns == 1 && dst.CheckContiguous() && energy.CheckContiguous()) {
    return Softmax<Result>(loop::ColumnsAsRows(dst), loop::ColumnsAsRows(energy), add);
  }
  const loop::SoftmaxSteps<Result, T> steps(add);
  constexpr size_t kWidth = loop::kChunk / 2;
  const size_t strips = (columns - 1) / kWidth + 1;
  kestro::ParallelForMeasured(dst.shape_[0] * strips, 1, [&](size_t strip, size_t end) {
    for (; strip < end; ++strip) {
      const size_t row = strip / strips * classes, column = strip % strips * kWidth;
      steps.Columns(classes, std::min(kWidth, columns - column), &dst.At(row, column), dst.stride_,
                    &energy.At(row, column), energy.stride_);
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
