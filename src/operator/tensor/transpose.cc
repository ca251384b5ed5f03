// Arrays with their axes in another order.
#include <sstream>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

// Reorders the axes of an array, by default into reverse order. OutputAxes gives the order for a
// number of dimensions; shape inference checks it and works out the input's or the output's shape
// from the other. The kernel then reads the input with one stride per axis. The gradient is
// another transpose with the inverse order.
struct TransposeParam : public kestro::Parameter<TransposeParam> {
  TShape axes;
  KESTRO_DECLARE_PARAMETER(TransposeParam) {
    KESTRO_DECLARE_FIELD(axes).set_default(TShape()).describe(
        "Target axis order. By default the axes will be inverted.");
  }
};

/*! \brief The input's axis for each axis of the output. */
TShape OutputAxes(const zorbel::NodeAttrs& attrs, uint32_t ndim) {
  TShape axes = kestro::get<TransposeParam>(attrs.parsed).axes;
  if (axes.ndim() == 0) {
    axes = TShape(ndim);
    // With 3 dimensions this gives (2, 1, 0).
    for (uint32_t i = 0; i < ndim; ++i) axes[i] = ndim - 1 - i;
  }
  return axes;
}

/*! \brief Refuses axes that are not each number below ndim() once. */
void CheckPermutation(const TShape& axes) {
  std::vector<bool> seen(axes.ndim());
  for (uint32_t axis : axes) {
    // The range is tested first, as seen[axis] would otherwise be read out of bounds. As many
    // different numbers as there are axes, each below that count, must be a full order; (0, 0)
    // fails at its second 0.
    CHECK(axis < axes.ndim() && !seen[axis]) << "axes=" << axes << " is no order of the axes";
    seen[axis] = true;
  }
}

bool TransposeShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  CHECK_EQ(in_attrs->size(), 1U);
  TShape& ishape = (*in_attrs)[0];
  TShape& out = (*out_attrs)[0];
  const uint32_t ndim = ishape.ndim() != 0 ? ishape.ndim() : out.ndim();
  if (ndim == 0) return false;
  CHECK_LE(ndim, 5U) << "Transpose support at most 5 dimensions";
  const TShape axes = OutputAxes(attrs, ndim);
  CHECK_EQ(ndim, axes.ndim());
  CheckPermutation(axes);
  TShape result(ndim);
  // If just the output is known, its lengths go back to the axes they came from. With axes (1, 2,
  // 0), an input of (2, 3, 4) means an output of (3, 4, 2), and the reverse.
  if (ishape.ndim() == 0) {
    for (uint32_t i = 0; i < ndim; ++i) result[axes[i]] = out[i];
    ishape = result;
  } else {
    for (uint32_t i = 0; i < ndim; ++i) result[i] = ishape[axes[i]];
    AssignShape(out_attrs, 0, result);
  }
  return true;
}

void Transpose(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
               const Requests& req, const Blobs& outputs) {
  if (req[0] == kNullOp) return;
  const TShape& shape = inputs[0].shape_;
  const TShape axes = OutputAxes(attrs, shape.ndim());
  vexil::Positions positions;
  for (uint32_t i = axes.ndim(); i-- > 0;) {
    // Added from the last output axis to the first, with its length and its stride in the input.
    // For an input of (2, 3) and axes (1, 0) that is length 2 with stride 3, then length 3 with
    // stride 1.
    positions.Add(shape[axes[i]], shape.ProdShape(axes[i] + 1, shape.ndim()));
  }
  const size_t size = outputs[0].Size();
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    vexil::Map<vexil::op::identity>(req[0] == kAddTo, size, outputs[0].dptr<T>(),
                                    vexil::Strided<T>{Elements<T>(inputs[0], size), positions});
  });
}

/*! \brief The gradient goes back by the inverse order. */
std::vector<zorbel::NodeEntry> TransposeGradient(const zorbel::NodePtr& node,
                                                 const std::vector<zorbel::NodeEntry>& ograds) {
  const TShape& axes = kestro::get<TransposeParam>(node->attrs.parsed).axes;
  // Reversing twice restores the order, so the default is its own inverse.
  if (axes.ndim() == 0) return MakeGradNode("transpose", node, ograds, {});
  CheckPermutation(axes);
  TShape inverse(axes.ndim());
  // Axes (1, 2, 0) give the inverse (2, 0, 1). The check above keeps these writes within bounds.
  for (uint32_t i = 0; i < axes.ndim(); ++i) inverse[axes[i]] = i;
  std::ostringstream os;
  os << inverse;
  return MakeGradNode("transpose", node, ograds, {{"axes", os.str()}});
}

ZORBEL_REGISTER_OP("transpose")
    .describe(R"(Permute the dimensions of an array.

For example::

   transpose([[1,2], [3,4]]) = [[1,3], [2,4]]
   transpose([[[1,2], [3,4]], [[5,6], [7,8]]]) = [[[1,5], [3,7]], [[2,6], [4,8]]]
   transpose([[[1,2], [3,4]], [[5,6], [7,8]]], axes=(1,0,2)) = [[[1,2], [5,6]], [[3,4], [7,8]]])" DEFINED_HERE)
    .set_attr_parse_fn(ParamParser<TransposeParam>)
    .set_attr<zorbel::FInferShape>("FInferShape", TransposeShape)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)
    .set_attr<FCompute>("FCompute<cpu>", Transpose)
    .set_attr<zorbel::FGradient>("FGradient", TransposeGradient)
    .add_argument("data", "ndarray-or-symbol", "Source input")
    .add_arguments(TransposeParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
