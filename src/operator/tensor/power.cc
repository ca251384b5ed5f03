// Squares and square roots.
#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

UNARY_FUNCTOR(square_root, vexil::math::sqrt(x));
UNARY_FUNCTOR(reciprocal_square_root, 1 / vexil::math::sqrt(x));

// Taken from the input, as the registration below says: x = 3 gives 6.
UNARY_FUNCTOR(square_grad, T(2) * x);
// Since the output is already the root, no second root is needed: x = 4 has output 2 and
// derivative 0.5 / 2 = 0.25.
UNARY_FUNCTOR(square_root_grad, vexil::Quotient(T(0.5), x));  // by the output
// Works from the input as -1 / (2x * sqrt(x)). For x = 4 the power is 8 * 2 = 16 and the
// derivative -0.0625.
struct reciprocal_square_root_grad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x, power = (value + value) * vexil::math::sqrt(x);
    return -(Stepwise<T>(1) / power);
  }
};

REGISTER_UNARY_USE_IN("square", square, square_grad)
    .describe(R"(Calculate the square of an array, element-wise.

For example::
   square(x) = x^2

)" DEFINED_HERE);

REGISTER_UNARY_USE_OUT("sqrt", square_root, square_root_grad)
    .describe(R"(Calculate the square-root of an array, element-wise.

For example::
   sqrt(x) = \sqrt{x}
)" DEFINED_HERE);

REGISTER_UNARY_USE_IN("rsqrt", reciprocal_square_root, reciprocal_square_root_grad)
    .describe(R"(Calculate the inverse square-root of an array, element-wise.

For example::
   rsqrt(x) = 1/\sqrt{x}
)" DEFINED_HERE);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
