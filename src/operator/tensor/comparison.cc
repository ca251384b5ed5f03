#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

#define REGISTER_COMPARISON_SCALAR(name, OP) \
  REGISTER_BINARY_SCALAR(name, OP).set_attr<zorbel::FGradient>("FGradient", MakeZeroGradNodes)

REGISTER_COMPARISON_SCALAR("_equal_scalar", Equal).add_alias("_EqualScalar");
REGISTER_COMPARISON_SCALAR("_not_equal_scalar", NotEqual).add_alias("_NotEqualScalar");
REGISTER_COMPARISON_SCALAR("_greater_scalar", Greater).add_alias("_GreaterScalar");
REGISTER_COMPARISON_SCALAR("_greater_equal_scalar", GreaterEqual).add_alias("_GreaterEqualScalar");
REGISTER_COMPARISON_SCALAR("_lesser_scalar", Less).add_alias("_LesserScalar");
REGISTER_COMPARISON_SCALAR("_lesser_equal_scalar", LessEqual).add_alias("_LesserEqualScalar");

}  // namespace
}  // namespace op
}  // namespace quorvel
