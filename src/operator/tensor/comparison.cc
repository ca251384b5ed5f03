// Comparisons: 1 where a relation holds, and 0 elsewhere. No gradient passes through them.
#include "operator/tensor/binary_broadcast.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

// Registers a comparison of arrays of one shape, with a number, and of arrays that broadcast. The
// description of the last ends in a fixed text, which does not follow the source.
#define REGISTER_COMPARISON(name, OP, relation, alias, scalar_alias, line) \
  REGISTER_BINARY("_" name, OP)                                            \
      .add_alias(alias)                                                    \
      .set_attr<zorbel::FGradient>("FGradient", MakeZeroGradNodes);        \
  REGISTER_BINARY_SCALAR("_" name "_scalar", OP)                           \
      .add_alias(scalar_alias)                                             \
      .set_attr<zorbel::FGradient>("FGradient", MakeZeroGradNodes);        \
  REGISTER_BROADCAST("broadcast_" name, OP)                                \
      .set_attr<zorbel::FGradient>("FGradient", MakeZeroGradNodes)         \
      .describe("Return (lhs " relation                                    \
                " rhs), element-wise with broadcasting.\n\n\n\n"           \
                "Defined in src/operator/tensor/elemwise_binary_broadcast_op_logic:L" #line)

REGISTER_COMPARISON("equal", eq, "==", "_Equal", "_EqualScalar", 16);
REGISTER_COMPARISON("not_equal", ne, "!=", "_Not_Equal", "_NotEqualScalar", 23);
REGISTER_COMPARISON("greater", gt, ">", "_Greater", "_GreaterScalar", 30);
REGISTER_COMPARISON("greater_equal", ge, ">=", "_Greater_Equal", "_GreaterEqualScalar", 37);
REGISTER_COMPARISON("lesser", lt, "<", "_Lesser", "_LesserScalar", 44);
REGISTER_COMPARISON("lesser_equal", le, "<=", "_Lesser_Equal", "_LesserEqualScalar", 51);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
