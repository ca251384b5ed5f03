// Trigonometric functions, their inverses, and the units of angles.
#include <cmath>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

UNARY_FUNCTOR(sin, vexil::math::sin(x));
UNARY_FUNCTOR(cos, vexil::math::cos(x));
UNARY_FUNCTOR(tan, vexil::math::tan(x));
UNARY_FUNCTOR(arcsin, vexil::math::asin(x));
UNARY_FUNCTOR(arccos, vexil::math::acos(x));
UNARY_FUNCTOR(arctan, vexil::math::atan(x));

// The x here is the operator's input, so this must be registered with REGISTER_UNARY_USE_IN.
UNARY_FUNCTOR(cos_grad, -vexil::math::sin(x));
// The derivative of tan is 1 + tan(x)^2, and x stands for the result of tan, not for the angle. At
// an angle of pi/4 the result is 1 and the gradient 2. Registering it with REGISTER_UNARY_USE_IN
// would give wrong values.
UNARY_FUNCTOR(tan_grad, T(1) + x * x);  // by the output
struct arcsin_grad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x, one = 1;
    // An input of 0.6 gives 1 / sqrt(1 - 0.36) = 1.25. The slope grows without bound towards -1
    // and 1, where the root becomes 0.
    return 1 / vexil::math::sqrt(one - value * value);
  }
};
// arccos(x) is pi/2 - arcsin(x), so the slopes differ only in sign: 0.6 gives -1.25.
UNARY_FUNCTOR(arccos_grad, -arcsin_grad::Map(x));
struct arctan_grad {
  template <typename T>
  static auto Map(T x) {
    const Stepwise<T> value = x, one = 1;
    // The denominator is at least 1, so no input divides by zero; an input of 1 gives 0.5.
    return one / (value * value + one);
  }
};

/*! \brief Pi, as precise as the factors for an element of type T are. */
template <typename T>
constexpr double kPi = std::is_same_v<vexil::Real<T>, double> ? M_PI : static_cast<float>(M_PI);

/*! \brief Multiplies by a factor: half precision in float, everything else in double. */
template <typename T>
auto Scale(T x, double factor) {
  using Product = std::conditional_t<std::is_same_v<T, vexil::half_t>, float, double>;
  // Both operands are converted first. A factor left in double would turn the float product for
  // half precision into a double one.
  return static_cast<Product>(x) * static_cast<Product>(factor);
}
UNARY_FUNCTOR(degrees, Scale(x, 180 / kPi<T>));
// The slope of a linear function is its factor, so x is ignored and only its type matters.
UNARY_FUNCTOR(degrees_grad, vexil::Cast<T>(180 / kPi<T>));
UNARY_FUNCTOR(radians, Scale(x, kPi<T> / 180));
UNARY_FUNCTOR(radians_grad, vexil::Cast<T>(kPi<T> / 180));

// The functor cos doubles as the gradient of sin, evaluated at the input.
REGISTER_UNARY_USE_IN("sin", sin, cos).describe(R"(Trigonometric sine, element-wise.

.. math::
   sin([0, \pi/4, \pi/2]) = [0, 0.707, 1])" DEFINED_HERE);

REGISTER_UNARY_USE_IN("cos", cos, cos_grad).describe(R"(Cosine, element-wise.

.. math::
   cos([0, \pi/4, \pi/2]) = [1, 0.707, 0])" DEFINED_HERE);

REGISTER_UNARY_USE_OUT("tan", tan, tan_grad).describe(R"(Tangent, element-wise.

.. math::
   tan([0, \pi/4, \pi/3]) = [0, 1, 1.732])" DEFINED_HERE);

REGISTER_UNARY_USE_IN("arcsin", arcsin, arcsin_grad).describe(R"(Inverse sine, element-wise.

The input should lie in :math:`[-1, 1]`, the output is in :math:`[-\pi/2, \pi/2]`.

.. math::
   arcsin([-1, 0, 1]) = [-\pi/2, 0, \pi/2])" DEFINED_HERE);

REGISTER_UNARY_USE_IN("arccos", arccos, arccos_grad).describe(R"(Inverse cosine, element-wise.

The input should lie in :math:`[-1, 1]`, the output is in :math:`[0, \pi]`.

.. math::
   arccos([-1, 0, 1]) = [\pi, \pi/2, 0])" DEFINED_HERE);

REGISTER_UNARY_USE_IN("arctan", arctan, arctan_grad).describe(R"(Inverse tangent, element-wise.

The output is in :math:`[-\pi/2, \pi/2]`.

.. math::
   arctan([-1, 0, 1]) = [-\pi/4, 0, \pi/4])" DEFINED_HERE);

REGISTER_UNARY_USE_IN("degrees", degrees, degrees_grad)
    .describe(R"(Convert angles from radians to degrees.

.. math::
   degrees([0, \pi/2, \pi]) = [0, 90, 180])" DEFINED_HERE);

REGISTER_UNARY_USE_IN("radians", radians, radians_grad)
    .describe(R"(Convert angles from degrees to radians.

.. math::
   radians([0, 90, 180]) = [0, \pi/2, \pi])" DEFINED_HERE);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
