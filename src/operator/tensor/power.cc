// Squares and square roots.
#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

UNARY_FUNCTOR(Sqrt, vexil::math::sqrt(x));
UNARY_FUNCTOR(Rsqrt, 1 / vexil::math::sqrt(x));

UNARY_FUNCTOR(SquareGrad, T(2) * x);
UNARY_FUNCTOR(SqrtGrad, vexil::Quotient(T(0.5), x));  // by the output
struct RsqrtGrad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x, power = (value + value) * vexil::math::sqrt(x);
    return -(Stepwise<T>(1) / power);
  }
};

REGISTER_UNARY_USE_IN("square", Square, SquareGrad)
    .describe(R"(Calculate the square of an array, element-wise.

For example::
   square(x) = x^2

)" DEFINED_HERE);

REGISTER_UNARY_USE_OUT("sqrt", Sqrt, SqrtGrad)
    .describe(R"(Calculate the square-root of an array, element-wise.

For example::
   sqrt(x) = \sqrt{x}
)" DEFINED_HERE);

REGISTER_UNARY_USE_IN("rsqrt", Rsqrt, RsqrtGrad)
    .describe(R"(Calculate the inverse square-root of an array, element-wise.

For example::
   rsqrt(x) = 1/\sqrt{x}
)" DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
