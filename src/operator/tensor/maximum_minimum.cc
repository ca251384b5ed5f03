// The larger or the smaller of two elements.
#include "operator/tensor/binary_broadcast.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

// A tie, or a NaN on either side, gives rhs. The gradient of a tie goes to lhs.
BINARY_FUNCTOR(maximum, x > y ? x : y);
BINARY_FUNCTOR(minimum, x < y ? x : y);

REGISTER_BINARY_USE_IN("_maximum", maximum, ge, lt).add_alias("_Maximum");
REGISTER_BINARY_USE_IN("_minimum", minimum, le, gt).add_alias("_Minimum");

REGISTER_BINARY_SCALAR_USE_IN("_maximum_scalar", maximum, ge).add_alias("_MaximumScalar");
REGISTER_BINARY_SCALAR_USE_IN("_minimum_scalar", minimum, le).add_alias("_MinimumScalar");

REGISTER_BROADCAST_USE_IN("broadcast_maximum", maximum, ge, lt)
    .describe("Element-wise maximum of array elements with broadcasting.\n\n" DEFINED_HERE);

REGISTER_BROADCAST_USE_IN("broadcast_minimum", minimum, le, gt)
    .describe("Element-wise minimum of array elements with broadcasting.\n\n" DEFINED_HERE);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
