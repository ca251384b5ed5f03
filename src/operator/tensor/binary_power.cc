// One element to the power of another.
#include "operator/tensor/binary_broadcast.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

struct power {
  template <typename T>
  static vexil::Real<T> Map(T base, T exponent) {
    // The vector form of pow goes through negative bases one by one, so the sign is settled here.
    using Real = vexil::Real<T>;
    const Real x = base, y = exponent, magnitude = vexil::math::pow(std::abs(x), y);
    const bool whole = std::trunc(y) == y, odd = whole & (std::trunc(y / 2) != y / 2);
    const bool undefined = !whole & (x < 0) & (x >= std::numeric_limits<Real>::lowest());
    const Real sign = odd ? std::copysign(Real(1), x) : 1;
    return magnitude * (undefined ? std::numeric_limits<Real>::quiet_NaN() : sign);
  }
};
BINARY_FUNCTOR(rpower, power::Map(y, x));

// x^0 and 0^y are constant, where the formulas of the derivatives would give 0 times infinity.
struct power_grad {
  template <typename T>
  static auto Map(T x, T y) {
    const auto slope = power::Map<Stepwise<T>>(x, y - Stepwise<T>(1)) * y;
    return y == 0 ? 0 : slope;
  }
};
struct power_rgrad {
  template <typename T>
  static auto Map(T x, T y) {
    return FromPower(power::Map(x, y), x);
  }
  template <typename T>
  static auto FromPower(vexil::Real<T> result, T base) {
    const auto slope = result * vexil::math::log(base);
    return result == 0 ? 0 : slope;
  }
};
BINARY_FUNCTOR(rpower_grad, power_rgrad::FromPower(x, y));  // by the output

// Most powers are squares, which need no pow.
BINARY_FUNCTOR(SecondPower, vexil::Real<T>(x) * x);
BINARY_FUNCTOR(SecondPowerGrad, vexil::Real<T>(2) * x);

FCompute SquareOr(FCompute squares, FCompute powers) {
  return [=](const zorbel::NodeAttrs& attrs, const auto&... rest) {
    (kestro::get<double>(attrs.parsed) == 2 ? squares : powers)(attrs, rest...);
  };
}

REGISTER_BINARY_USE_IN("_power", power, power_grad, power_rgrad).add_alias("_Power");

REGISTER_BINARY_SCALAR_COMPUTE("_power_scalar", SquareOr(BinaryScalarCompute<SecondPower>,
                                                         BinaryScalarCompute<power>))
    .add_alias("_PowerScalar")
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseIn{"_backward_power_scalar"});
REGISTER_BINARY_SCALAR_GRAD("_backward_power_scalar",
                            SquareOr(BinaryScalarBackward<SecondPowerGrad>,
                                     BinaryScalarBackward<power_grad>));

REGISTER_BINARY_SCALAR("_rpower_scalar", rpower)
    .add_alias("_RPowerScalar")
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseOut{"_backward_rpower_scalar"});
REGISTER_BINARY_SCALAR_GRAD("_backward_rpower_scalar", BinaryScalarBackward<rpower_grad>);

REGISTER_BROADCAST_USE_IN("broadcast_power", power, power_grad, power_rgrad)
    .describe(R"(First array elements raised to powers from second array,
element-wise with broadcasting.

)" DEFINED_HERE);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
