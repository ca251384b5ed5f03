// Addition, subtraction, multiplication and division of two arrays, or of an array and a number.
#include "operator/tensor/binary_broadcast.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

BINARY_FUNCTOR(rminus, y - x);
BINARY_FUNCTOR(rdiv, vexil::Quotient(y, x));
BINARY_FUNCTOR(div_grad, vexil::Quotient(T(1), y));
struct div_rgrad {
  template <typename T>
  static T Map(T x, T y) {
    if constexpr (std::is_integral_v<T>) {
      // The square of an int32 needs more than 32 bits.
      const int64_t square = int64_t{y} * y;
      return static_cast<T>(square == 0 ? 0 : -int64_t{x} / square);
    } else {
      return -x / (y * y);
    }
  }
};
BINARY_FUNCTOR(rdiv_grad, div_rgrad::Map(y, x));

// Arrays of one shape.

REGISTER_BINARY("elemwise_add", vexil::op::plus)
    .add_alias("_add")
    .add_alias("_plus")
    .add_alias("_Plus")
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"_backward_add"});

// Sums gradients, and so has none of its own.
REGISTER_BINARY("_grad_add", vexil::op::plus);

REGISTER_BINARY("_sub", vexil::op::minus)
    .add_alias("_minus")
    .add_alias("_Minus")
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"_backward_sub"});

REGISTER_BINARY_GRAD_USE_NONE("_backward_add", vexil::op::identity, vexil::op::identity);
REGISTER_BINARY_GRAD_USE_NONE("_backward_sub", vexil::op::identity, negation);

REGISTER_BINARY_USE_IN("_mul", vexil::op::mul, right, left).add_alias("_Mul");
REGISTER_BINARY_USE_IN("_div", vexil::op::div, div_grad, div_rgrad).add_alias("_Div");

// An array and a number. Where the result is linear, its gradient is an ordinary operator.

#define REGISTER_LINEAR_SCALAR(name, OP, gradient)                          \
  REGISTER_BINARY_SCALAR(name, OP).set_attr<zorbel::FGradient>("FGradient", \
                                                               ElemwiseGradUseNone{gradient})

REGISTER_LINEAR_SCALAR("_plus_scalar", vexil::op::plus, "_copy").add_alias("_PlusScalar");
REGISTER_LINEAR_SCALAR("_minus_scalar", vexil::op::minus, "_copy").add_alias("_MinusScalar");
REGISTER_LINEAR_SCALAR("_rminus_scalar", rminus, "negative").add_alias("_RMinusScalar");
REGISTER_LINEAR_SCALAR("_mul_scalar", vexil::op::mul, "_mul_scalar").add_alias("_MulScalar");
REGISTER_LINEAR_SCALAR("_div_scalar", vexil::op::div, "_div_scalar").add_alias("_DivScalar");

REGISTER_BINARY_SCALAR_USE_IN("_rdiv_scalar", rdiv, rdiv_grad).add_alias("_RDivScalar");

// Arrays that broadcast. Their descriptions end in a fixed text, which does not follow the source.

#define DEFINED_AT(line) \
  "\n\n\n\nDefined in src/operator/tensor/elemwise_binary_broadcast_op_basic:L" #line

REGISTER_BROADCAST_USE_NONE("broadcast_add", vexil::op::plus, vexil::op::identity,
                            vexil::op::identity)
    .add_alias("broadcast_plus")
    .describe("Add arguments, element-wise with broadcasting." DEFINED_AT(16));

REGISTER_BROADCAST_USE_NONE("broadcast_sub", vexil::op::minus, vexil::op::identity, negation)
    .add_alias("broadcast_minus")
    .describe("Substract arguments, element-wise with broadcasting." DEFINED_AT(39));

REGISTER_BROADCAST_USE_IN("broadcast_mul", vexil::op::mul, right, left)
    .describe("Multiply arguments, element-wise with broadcasting." DEFINED_AT(61));

REGISTER_BROADCAST_USE_IN("broadcast_div", vexil::op::div, div_grad, div_rgrad)
    .describe("Divide arguments, element-wise with broadcasting." DEFINED_AT(79));

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
