// Hyperbolic functions and their inverses.
#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

UNARY_FUNCTOR(Sinh, vexil::math::sinh(x));
UNARY_FUNCTOR(Cosh, vexil::math::cosh(x));
UNARY_FUNCTOR(Tanh, vexil::math::tanh(x));
UNARY_FUNCTOR(Arcsinh, vexil::math::asinh(x));
UNARY_FUNCTOR(Arccosh, vexil::math::acosh(x));
UNARY_FUNCTOR(Arctanh, vexil::math::atanh(x));

UNARY_FUNCTOR(TanhGrad, T(1) - x * x);  // by the output
struct ArcsinhGrad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x, one = 1;
    return 1 / vexil::math::sqrt(value * value + one);
  }
};
struct ArccoshGrad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x, one = 1;
    return 1 / vexil::math::sqrt(value * value - one);
  }
};
struct ArctanhGrad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x;
    // A float is rounded once, at the end.
    using Difference = std::conditional_t<std::is_same_v<T, vexil::half_t>, T, double>;
    const Difference square = value * value, one = 1;
    return -one / (square - one);
  }
};

REGISTER_UNARY_USE_IN("sinh", Sinh, Cosh).describe(R"(Hyperbolic sine, element-wise.

For example::
   sinh(x) = 0.5 * (exp(x) - exp(-x)))" DEFINED_HERE);

REGISTER_UNARY_USE_IN("cosh", Cosh, Sinh).describe(R"(Hyperbolic cosine, element-wise.

For example::
   cosh(x) = 0.5 * (exp(x) + exp(-x)))" DEFINED_HERE);

REGISTER_UNARY_USE_OUT("tanh", Tanh, TanhGrad).describe(R"(Hyperbolic tangent element-wise.

For example::
   tanh(x) = sinh(x) / cosh(x))" DEFINED_HERE);

REGISTER_UNARY_USE_IN("arcsinh", Arcsinh, ArcsinhGrad)
    .describe("Inverse hyperbolic sine, element-wise." DEFINED_HERE);

REGISTER_UNARY_USE_IN("arccosh", Arccosh, ArccoshGrad)
    .describe("Inverse hyperbolic cosine, element-wise." DEFINED_HERE);

REGISTER_UNARY_USE_IN("arctanh", Arctanh, ArctanhGrad)
    .describe("Inverse hyperbolic tangent, element-wise." DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
