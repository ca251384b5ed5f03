// The hypotenuse of two legs.
#include "operator/tensor/binary_broadcast.h"

namespace quorvel {
namespace op {
namespace {

// The plain formula: squares that overflow make it infinite.
struct Hypot {
  template <typename T>
  static auto Map(T x, T y) {
    const Stepwise<T> a = x, b = y;
    return vexil::math::sqrt(a * a + b * b);
  }
};
BINARY_FUNCTOR(HypotLhsGrad, x / Hypot::Map(x, y));
BINARY_FUNCTOR(HypotRhsGrad, y / Hypot::Map(x, y));

REGISTER_BINARY_USE_IN("_hypot", Hypot, HypotLhsGrad, HypotRhsGrad)
    .add_alias("_Hypot")
    .describe(R"(Given the "legs" of a right triangle, return its hypotenuse.

)" DEFINED_HERE);

REGISTER_BINARY_SCALAR_USE_IN("_hypot_scalar", Hypot, HypotLhsGrad).add_alias("_HypotScalar");

REGISTER_BROADCAST_USE_IN("broadcast_hypot", Hypot, HypotLhsGrad, HypotRhsGrad)
    .describe(R"(Given the "legs" of a right triangle, return its hypotenuse
with broadcasting.

)" DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
