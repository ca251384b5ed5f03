// The larger or the smaller of two elements.
#include "operator/tensor/binary_broadcast.h"

namespace quorvel {
namespace op {
namespace {

// A tie, or a NaN on either side, gives rhs. The gradient of a tie goes to lhs.
BINARY_FUNCTOR(Maximum, x > y ? x : y);
BINARY_FUNCTOR(Minimum, x < y ? x : y);

REGISTER_BINARY_USE_IN("_maximum", Maximum, GreaterEqual, Less).add_alias("_Maximum");
REGISTER_BINARY_USE_IN("_minimum", Minimum, LessEqual, Greater).add_alias("_Minimum");

REGISTER_BINARY_SCALAR_USE_IN("_maximum_scalar", Maximum, GreaterEqual).add_alias("_MaximumScalar");
REGISTER_BINARY_SCALAR_USE_IN("_minimum_scalar", Minimum, LessEqual).add_alias("_MinimumScalar");

REGISTER_BROADCAST_USE_IN("broadcast_maximum", Maximum, GreaterEqual, Less)
    .describe("Element-wise maximum of array elements with broadcasting.\n\n" DEFINED_HERE);

REGISTER_BROADCAST_USE_IN("broadcast_minimum", Minimum, LessEqual, Greater)
    .describe("Element-wise minimum of array elements with broadcasting.\n\n" DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
