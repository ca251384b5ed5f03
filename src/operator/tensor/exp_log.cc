// Exponentials and logarithms.
#include <cmath>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

// The functors take the names of C library functions, so the calls are qualified: a plain exp(x)
// in this namespace would find the functor itself.
UNARY_FUNCTOR(exp, vexil::math::exp(x));
UNARY_FUNCTOR(expm1, vexil::math::expm1(x));
UNARY_FUNCTOR(log, vexil::math::log(x));
UNARY_FUNCTOR(log10, vexil::math::log10(x));
UNARY_FUNCTOR(log2, vexil::math::log2(x));
UNARY_FUNCTOR(log1p, vexil::math::log1p(x));

UNARY_FUNCTOR(log_grad, vexil::Quotient(T(1), x));
// log10(x) is ln(x) * log10(e), so the constant scales 1 / x: at x = 2 the result is 0.5 * 0.4343,
// about 0.217.
UNARY_FUNCTOR(log10_grad, log_grad::Map(x) * vexil::Real<T>(M_LOG10E));
UNARY_FUNCTOR(log2_grad, log_grad::Map(x) * vexil::Real<T>(M_LOG2E));
// Adding two values narrower than int yields an int. The outer cast restores T, so that log_grad
// is instantiated for the element type.
UNARY_FUNCTOR(log1p_grad, log_grad::Map(T(x + T(1))));

// The derivative is the output itself.
REGISTER_UNARY("exp", exp)
    .describe(R"(Calculate the exponential of the array, element-wise

For example::
   exp(x) = e^x \approx 2.718^x

)" DEFINED_HERE)
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseOut{"_mul"});

// The forward functor exp serves as the derivative here and is evaluated on the input, since the
// output is smaller than the derivative by one.
REGISTER_UNARY_USE_IN("expm1", expm1, exp).describe(R"(Calculate ``exp(x) - 1``

This function provides greater precision than ``exp(x) - 1`` for small values of ``x``.

)" DEFINED_HERE);

REGISTER_UNARY_USE_IN("log", log, log_grad).describe(R"(Natural logarithm, element-wise.

The natural logarithm is logarithm in base *e*, so that ``log(exp(x)) = x``

)" DEFINED_HERE);

REGISTER_UNARY_USE_IN("log10", log10, log10_grad)
    .describe(R"(Calculate the base 10 logarithm of the array, element-wise.

``10**log10(x) = x``

)" DEFINED_HERE);

REGISTER_UNARY_USE_IN("log2", log2, log2_grad)
    .describe(R"(Calculate the base 2 logarithm of the array, element-wise.

``2**log2(x) = x``

)" DEFINED_HERE);

// The derivative is 1 / (1 + x), for example 0.5 at x = 1.
REGISTER_UNARY_USE_IN("log1p", log1p, log1p_grad).describe(R"(Calculate ``log(1 + x)``

This function is more accurate than ``log(1 + x)``  for small ``x`` so that
:math:`1+x\approx 1`

)" DEFINED_HERE);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
