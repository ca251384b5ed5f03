/*! \file functor.h
 *  \brief Conversions of one element, and the functors of arithmetic, assignment and reduction. */
#pragma once

#include <vexil/base.h>

#include <limits>

namespace vexil {

/*!
 * \brief Converts an element to another element type.
 *
 * Floating values lose their fraction; NaN and what an int32 cannot hold give -2^31. A uint8 keeps
 * the low 8 bits of that int32.
 */
template <typename To, typename From>
inline To Cast(From value) {
  if constexpr (std::is_same_v<To, From>) {
    return value;
  } else if constexpr (std::is_same_v<From, half_t>) {
    return Cast<To>(static_cast<float>(value));
  } else if constexpr (std::is_integral_v<To> && std::is_floating_point_v<From>) {
    const bool fits = value > From(-2147483648.0) && value < From(2147483648.0);
    return static_cast<To>(fits ? static_cast<int32_t>(value)
                                : std::numeric_limits<int32_t>::min());
  } else {
    return static_cast<To>(value);
  }
}

/*! \brief x / y without traps: integers give 0 for x / 0, and -2^31 for -2^31 / -1. */
template <typename T>
inline T Quotient(T x, T y) {
  if constexpr (std::is_integral_v<T>) {
    // A double holds every int32, and its quotient never rounds up to the next integer.
    return y == 0 ? T(0) : Cast<T>(static_cast<double>(x) / static_cast<double>(y));
  } else {
    return x / y;
  }
}

/*! \brief Functors of element-wise arithmetic. */
namespace op {

struct identity {
  template <typename T>
  static T Map(T x) {
    return x;
  }
};
struct plus {
  template <typename T>
  static T Map(T x, T y) {
    return x + y;
  }
};
struct minus {
  template <typename T>
  static T Map(T x, T y) {
    return x - y;
  }
};
struct mul {
  template <typename T>
  static T Map(T x, T y) {
    return x * y;
  }
};
struct div {
  template <typename T>
  static T Map(T x, T y) {
    return Quotient(x, y);
  }
};

}  // namespace op

/*! \brief Savers: how a computed value meets the old one. */
namespace sv {

struct saveto {
  template <typename T>
  static void Apply(T& target, T value) {
    target = value;
  }
};
template <typename OP>
struct combine {
  template <typename T>
  static void Apply(T& target, T value) {
    target = OP::Map(target, value);
  }
};
using plusto = combine<op::plus>;
using minusto = combine<op::minus>;
using multo = combine<op::mul>;
using divto = combine<op::div>;

}  // namespace sv

/*!
 * \brief Reducers: StartValue begins an accumulator, Fold takes one more value into it.
 *
 * kAnyOrder allows values to be folded in groups, and in another order than they lie in.
 * GradientWeight is the derivative of the reduced value by one of the values.
 */
namespace red {

struct sum {
  static constexpr bool kAnyOrder = true;

  template <typename T>
  static void StartValue(T& accumulator) {
    accumulator = T(0);
  }
  template <typename T>
  static void Fold(T& accumulator, T value) {
    accumulator = op::plus::Map(accumulator, value);
  }
  template <typename T>
  static T GradientWeight(T reduced, T value) {
    return T(1);
  }
};
struct maximum {
  static constexpr bool kAnyOrder = true;

  template <typename T>
  static void StartValue(T& accumulator) {
    accumulator = std::numeric_limits<T>::lowest();
  }
  template <typename T>
  static void Fold(T& accumulator, T value) {
    // A constant, since GCC would choose between the addresses of two variables.
    const T before = accumulator;
    accumulator = before < value ? value : before;
  }
  template <typename T>
  static T GradientWeight(T reduced, T value) {
    return T(reduced == value ? 1 : 0);
  }
};
struct minimum {
  static constexpr bool kAnyOrder = true;

  template <typename T>
  static void StartValue(T& accumulator) {
    accumulator = std::numeric_limits<T>::max();
  }
  template <typename T>
  static void Fold(T& accumulator, T value) {
    const T before = accumulator;
    accumulator = value < before ? value : before;
  }
  template <typename T>
  static T GradientWeight(T reduced, T value) {
    return T(reduced == value ? 1 : 0);
  }
};

}  // namespace red

}  // namespace vexil
