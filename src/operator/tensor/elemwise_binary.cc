// Addition, subtraction, multiplication and division of arrays of one shape.
#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

BINARY_FUNCTOR(Left, x);
BINARY_FUNCTOR(Right, y);
BINARY_FUNCTOR(DivLhsGrad, vexil::Quotient(T(1), y));
struct DivRhsGrad {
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

REGISTER_BINARY("_mul", vexil::op::mul)
    .add_alias("_Mul")
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseIn{"_backward_mul"});

REGISTER_BINARY("_div", vexil::op::div)
    .add_alias("_Div")
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseIn{"_backward_div"});

REGISTER_BINARY_GRAD_USE_NONE("_backward_add", vexil::op::identity, vexil::op::identity);
REGISTER_BINARY_GRAD_USE_NONE("_backward_sub", vexil::op::identity, Negation);
REGISTER_BINARY_GRAD_USE_IN("_backward_mul", Right, Left);
REGISTER_BINARY_GRAD_USE_IN("_backward_div", DivLhsGrad, DivRhsGrad);

}  // namespace
}  // namespace op
}  // namespace quorvel
