// Signs, absolute values and rounding.
#include <cmath>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

// The conversion to vexil::Real<T> decides which overload of the standard function is called, here
// and in the rounding functors below.
UNARY_FUNCTOR(abs, std::abs(vexil::Real<T>(x)));
// The difference of two truth values: 1 - 0 for positive, 0 - 1 for negative input. Zero and NaN
// fail both comparisons and give 0.
UNARY_FUNCTOR(sign, (x > T(0)) - (x < T(0)));
UNARY_FUNCTOR(sign_grad, T(0));
// std::round takes halves away from zero, so 1.5 gives 2 and -2.5 gives -3.
UNARY_FUNCTOR(round, std::round(vexil::Real<T>(x)));
UNARY_FUNCTOR(ceil, std::ceil(vexil::Real<T>(x)));
UNARY_FUNCTOR(floor, std::floor(vexil::Real<T>(x)));
UNARY_FUNCTOR(fix, std::trunc(vexil::Real<T>(x)));

/*! \brief The nearest integer, and the lower one of two. */
struct rint {
  template <typename T>
  static auto Map(T x) {
    // For 1.5 both distances are 0.5, and `<=` picks 1; for -1.5 it picks -2. A whole number is
    // its own floor and ceiling. This differs from std::rint, which by default takes halves to the
    // even neighbour.
    const vexil::Real<T> value = x, below = std::floor(value), above = std::ceil(value);
    return value - below <= above - value ? below : above;
  }
};

// The derivative is -1, so the gradient is negated by the same operator.
REGISTER_UNARY("negative", negation)
    .describe("Negate src" FROM_HERE)
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"negative"});

// The derivative of abs is the sign of the input, which makes it 0 at 0.
REGISTER_UNARY_USE_IN("abs", abs, sign)
    .describe(R"(Returns the absolute value of array elements, element-wise.

For example:
   abs([-2, 0, 3]) = [2, 0, 3])" DEFINED_HERE);

REGISTER_UNARY_USE_IN("sign", sign, sign_grad)
    .describe(R"(Returns the indication sign of array elements, element-wise.

For example::
   sign([-2, 0, 3]) = [-1, 0, 1])" DEFINED_HERE);

// The function is constant between its jumps, hence the zero gradient.
REGISTER_UNARY("round", round)
    .describe(R"(Round elements of the array to the nearest integer, element-wise.

For example::
   round([-2.1, -1.9, 1.5, 1.9, 2.1]) = [-2., -2.,  2.,  2.,  2.])" DEFINED_HERE)
    .set_attr<zorbel::FGradient>("FGradient", MakeZeroGradNodes);

REGISTER_UNARY("ceil", ceil).describe(R"(Return the ceiling of the input, element-wise.

For example::
   ceil([-2.1, -1.9, 1.5, 1.9, 2.1]) = [-2., -1.,  2.,  2.,  3.])" DEFINED_HERE);

REGISTER_UNARY("floor", floor).describe(R"(Return the floor of the input, element-wise.

For example::
   floor([-2.1, -1.9, 1.5, 1.9, 2.1]) = [-3., -2.,  1.,  1.,  2.])" DEFINED_HERE);

REGISTER_UNARY("rint", rint)
    .describe(R"(Round elements of the array to the nearest integer, element-wise.

For example::
   rint([-2.1, -1.9, 1.5, 1.9, 2.1]) = [-2., -2.,  1.,  2.,  2.]

The difference to ``round`` is that ``rint`` returns ``n`` for input ``n.5``
while ``round`` returns ``n+1`` for ``n>=0``.)" DEFINED_HERE);

REGISTER_UNARY("fix", fix).describe(R"(Round elements of the array to the nearest integer towards
zero, element-wise.

For example::
   fix([-2.1, -1.9, 1.9, 2.1]) = [-2., -1.,  1., 2.])" DEFINED_HERE);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
