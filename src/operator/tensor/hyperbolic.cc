// Hyperbolic functions and their inverses.
#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

UNARY_FUNCTOR(sinh, vexil::math::sinh(x));
UNARY_FUNCTOR(cosh, vexil::math::cosh(x));
UNARY_FUNCTOR(tanh, vexil::math::tanh(x));
UNARY_FUNCTOR(arcsinh, vexil::math::asinh(x));
UNARY_FUNCTOR(arccosh, vexil::math::acosh(x));
UNARY_FUNCTOR(arctanh, vexil::math::atanh(x));

// Here x is tanh of the input, not the input: an output of 0.5 gives 1 - 0.25 = 0.75.
UNARY_FUNCTOR(tanh_grad, T(1) - x * x);  // by the output
// Computes 1 / sqrt(x^2 + 1). The root is at least 1, so no input divides by zero.
struct arcsinh_grad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x, one = 1;
    return 1 / vexil::math::sqrt(value * value + one);
  }
};
// Computes 1 / sqrt(x^2 - 1), about 0.577 at x = 2. For floating-point elements it is infinite at
// x = 1, the edge of the domain, and NaN between -1 and 1.
struct arccosh_grad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x, one = 1;
    return 1 / vexil::math::sqrt(value * value - one);
  }
};
struct arctanh_grad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x;
    // A float is rounded once, at the end.
    using Difference = std::conditional_t<std::is_same_v<T, vexil::half_t>, T, double>;
    // The half type keeps T here, so its square and difference are each rounded to half. Other
    // types subtract and divide in double.
    const Difference square = value * value, one = 1;
    // Equals 1 / (1 - x^2) with both signs turned: x = 0.5 gives -1 / (0.25 - 1), about 1.333.
    return -one / (square - one);
  }
};

// sinh and cosh are each other's derivative without a change of sign, so each forward functor
// doubles as the other's gradient.
REGISTER_UNARY_USE_IN("sinh", sinh, cosh).describe(R"(Hyperbolic sine, element-wise.

For example::
   sinh(x) = 0.5 * (exp(x) - exp(-x)))" DEFINED_HERE);

REGISTER_UNARY_USE_IN("cosh", cosh, sinh).describe(R"(Hyperbolic cosine, element-wise.

For example::
   cosh(x) = 0.5 * (exp(x) + exp(-x)))" DEFINED_HERE);

// Unlike its neighbours, this gradient reads the output, which saves a second evaluation of tanh.
REGISTER_UNARY_USE_OUT("tanh", tanh, tanh_grad).describe(R"(Hyperbolic tangent element-wise.

For example::
   tanh(x) = sinh(x) / cosh(x))" DEFINED_HERE);

REGISTER_UNARY_USE_IN("arcsinh", arcsinh, arcsinh_grad)
    .describe("Inverse hyperbolic sine, element-wise." DEFINED_HERE);

REGISTER_UNARY_USE_IN("arccosh", arccosh, arccosh_grad)
    .describe("Inverse hyperbolic cosine, element-wise." DEFINED_HERE);

REGISTER_UNARY_USE_IN("arctanh", arctanh, arctanh_grad)
    .describe("Inverse hyperbolic tangent, element-wise." DEFINED_HERE);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
