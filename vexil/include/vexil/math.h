/*! \file math.h
 *  \brief Elementary functions that loops compute a whole vector at a time. */
#pragma once

#include <vexil/half.h>

#include <cmath>
#include <cstdint>
#include <type_traits>

// GCC finds the vector forms of these functions in libmvec once they are declared so. Their errors
// are a few units in the last place. Other compilers call the scalar functions.
#if defined(__GNUC__) && !defined(__clang__)
#define VEXIL_VECTOR_FORM __attribute__((simd("notinbranch"), const))
#else
#define VEXIL_VECTOR_FORM
#endif

namespace vexil {

/*! \brief The type in which functions of an element are computed. */
template <typename T>
using Real =
    std::conditional_t<std::is_same_v<T, double> || std::is_same_v<T, int32_t>, double, float>;

}  // namespace vexil

// Defines vexil::math::name, which takes an element of any type and returns its Real.
#define VEXIL_UNARY_FUNCTION(name)                            \
  extern "C" VEXIL_VECTOR_FORM float name##f(float) noexcept; \
  extern "C" VEXIL_VECTOR_FORM double name(double) noexcept;  \
  namespace vexil::math {                                     \
  template <typename T>                                       \
  Real<T> name(T x) {                                         \
    return std::name(static_cast<Real<T>>(x));                \
  }                                                           \
  }
#define VEXIL_BINARY_FUNCTION(name)                                     \
  extern "C" VEXIL_VECTOR_FORM float name##f(float, float) noexcept;    \
  extern "C" VEXIL_VECTOR_FORM double name(double, double) noexcept;    \
  namespace vexil::math {                                               \
  template <typename T>                                                 \
  Real<T> name(T x, T y) {                                              \
    return std::name(static_cast<Real<T>>(x), static_cast<Real<T>>(y)); \
  }                                                                     \
  }

VEXIL_UNARY_FUNCTION(acos)
VEXIL_UNARY_FUNCTION(acosh)
VEXIL_UNARY_FUNCTION(asin)
VEXIL_UNARY_FUNCTION(asinh)
VEXIL_UNARY_FUNCTION(atan)
VEXIL_UNARY_FUNCTION(atanh)
VEXIL_UNARY_FUNCTION(cos)
VEXIL_UNARY_FUNCTION(cosh)
VEXIL_UNARY_FUNCTION(exp)
VEXIL_UNARY_FUNCTION(expm1)
VEXIL_UNARY_FUNCTION(log)
VEXIL_UNARY_FUNCTION(log10)
VEXIL_UNARY_FUNCTION(log1p)
VEXIL_UNARY_FUNCTION(log2)
VEXIL_UNARY_FUNCTION(sin)
VEXIL_UNARY_FUNCTION(sinh)
VEXIL_UNARY_FUNCTION(tan)
VEXIL_UNARY_FUNCTION(tanh)
VEXIL_BINARY_FUNCTION(hypot)
VEXIL_BINARY_FUNCTION(pow)

#undef VEXIL_UNARY_FUNCTION
#undef VEXIL_BINARY_FUNCTION
#undef VEXIL_VECTOR_FORM

namespace vexil::math {

template <typename T>
Real<T> sqrt(T x) {
  return std::sqrt(static_cast<Real<T>>(x));
}

}  // namespace vexil::math
