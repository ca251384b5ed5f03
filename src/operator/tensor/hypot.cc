// The hypotenuse of two legs.
#include "operator/tensor/binary_broadcast.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

// The plain formula: squares that overflow make it infinite.
struct hypot {
  template <typename T>
  static auto Map(T x, T y) {
    const Stepwise<T> a = x, b = y;
    return vexil::math::sqrt(a * a + b * b);
  }
};
BINARY_FUNCTOR(hypot_grad_left, x / hypot::Map(x, y));
BINARY_FUNCTOR(hypot_grad_right, y / hypot::Map(x, y));

REGISTER_BINARY_USE_IN("_hypot", hypot, hypot_grad_left, hypot_grad_right)
    .add_alias("_Hypot")
    .describe(R"(Given the "legs" of a right triangle, return its hypotenuse.

)" DEFINED_HERE);

REGISTER_BINARY_SCALAR_USE_IN("_hypot_scalar", hypot, hypot_grad_left).add_alias("_HypotScalar");

REGISTER_BROADCAST_USE_IN("broadcast_hypot", hypot, hypot_grad_left, hypot_grad_right)
    .describe(R"(Given the "legs" of a right triangle, return its hypotenuse
with broadcasting.

)" DEFINED_HERE);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
