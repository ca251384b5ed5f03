/*! \file range.h
 *  \brief Evenly spaced numbers as an expression. */
#pragma once

#include <vexil/expression.h>

#include <cmath>

namespace vexil {
namespace expr {

/*! \brief The number of elements of a range that has some. */
inline index_t RangeLength(float start, float stop, float step, int repeat) {
  const double length = static_cast<double>(std::ceil((stop - start) / step)) * repeat;
  CHECK(length < 4294967296.0) << "A range of " << length << " elements is too long";
  return static_cast<index_t>(length);
}

/*! \brief start, start + step and so on, each `repeat` times, computed in the type Precision. */
template <typename DType, typename Precision>
struct RangeExp : public MakeTensorExp<RangeExp<DType, Precision>, 1, DType> {
  Precision start_, step_;
  index_t repeat_;

  void ReadRow(size_t, size_t column, size_t count, DType* out) const {
    const auto value = [this](index_t number) { return Cast<DType>(start_ + number * step_); };
    const index_t first = column;
    if (repeat_ == 1) {
      for (index_t i = 0; i < count; ++i) out[i] = value(first + i);
      return;
    }
    for (size_t i = 0, number = first / repeat_; i < count; ++number) {
      const size_t end = std::min(count, (number + 1) * repeat_ - first);
      std::fill(out + i, out + end, value(number));
      i = end;
    }
  }
};
/*! \brief The range ends before `stop`. */
template <typename DType, typename Precision = float>
RangeExp<DType, Precision> range(float start, float stop, float step = 1, int repeat = 1) {
  CHECK(step != 0) << "RangeExp does not support step=0, received " << step;
  CHECK(repeat > 0) << "RangeExp only supports repeat > 0, received " << repeat;
  if (step > 0) {
    CHECK(start < stop) << "RangeExp does not support (start, stop, step) = "
                        << "(" << start << "," << stop << "," << step << ")";
  } else {
    CHECK(start > stop) << "RangeExp does not support (start, stop, step)= "
                        << "(" << start << "," << stop << "," << step << ")";
  }
  RangeExp<DType, Precision> result;
  result.shape_ = Shape1(RangeLength(start, stop, step, repeat));
  result.start_ = start;
  result.step_ = step;
  result.repeat_ = repeat;
  return result;
}

}  // namespace expr
}  // namespace vexil
