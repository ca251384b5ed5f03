// A loss that is a parabola near 0 and a straight line further out.
#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace vexil_op {
namespace {

// The two meet at 1 / sigma^2, a square that is formed in the element type.
struct smooth_l1_loss {
  template <typename T>
  static auto Map(T element, T sigma) {
    using S = Stepwise<T>;
    const S x = element, square = T(sigma * sigma), bend = S(1) / square, offset = S(0.5) / square;
    return x > bend ? x - offset : x < -bend ? -x - offset : S(0.5) * x * x * square;
  }
};
struct smooth_l1_gradient {
  template <typename T>
  static T Map(T x, T sigma) {
    const T square = sigma * sigma;
    const Stepwise<T> bend = Stepwise<T>(1) / square;
    return x > bend ? T(1) : x < -bend ? T(-1) : T(square * x);
  }
};

// The description ends in a fixed text, which does not follow the source.
REGISTER_BINARY_SCALAR("smooth_l1", smooth_l1_loss)
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseIn{"_backward_smooth_l1"})
    .describe(
        "Calculate Smooth L1 Loss(lhs, scalar)\n\n"
        "From:src/operator/tensor/elemwise_binary_scalar_op_extended:63");

REGISTER_BINARY_COMPUTE("_backward_smooth_l1", (ElemwiseShape<2, 1>),
                        BinaryScalarBackward<smooth_l1_gradient>)
    .set_attr_parse_fn(ParseScalarAttr);

}  // namespace
}  // namespace vexil_op
}  // namespace op
}  // namespace quorvel
