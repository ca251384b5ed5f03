// Arrays repeated along their axes of size 1.
#include "operator/tensor/reduce.h"

namespace quorvel {
namespace op {
namespace {

// Pairs axes with sizes by position: axis (0,2) with size (2,3) turns (1,2,1) into (2,2,3). With
// both left empty, the shape stays as it is.
struct BroadcastAxesParam : public kestro::Parameter<BroadcastAxesParam> {
  TShape axis;
  TShape size;
  KESTRO_DECLARE_PARAMETER(BroadcastAxesParam) {
    KESTRO_DECLARE_FIELD(axis).set_default(TShape()).describe(
        "The axes to perform the broadcasting.");
    KESTRO_DECLARE_FIELD(size).set_default(TShape()).describe(
        "Target sizes of the broadcasting axes.");
  }

  TShape OutputShape(const TShape& ishape) const {
    CHECK_EQ(axis.ndim(), size.ndim());
    TShape oshape = ishape;
    for (uint32_t i = 0; i < axis.ndim(); ++i) {
      CHECK_LT(axis[i], ishape.ndim())
          << "Broadcasting axis " << axis[i] << " Exceeds input dimensions " << ishape;
      // Looks at the shape being built, not at the input's, so an axis that was already extended
      // beyond 1 is refused when it is named again. A size of 0, which is not known yet, passes.
      CHECK_LE(oshape[axis[i]], 1U) << "Broadcasting axis must have size 1";
      oshape[axis[i]] = size[i];
    }
    return oshape;
  }
};

struct BroadcastToParam : public kestro::Parameter<BroadcastToParam> {
  TShape shape;
  KESTRO_DECLARE_PARAMETER(BroadcastToParam) {
    KESTRO_DECLARE_FIELD(shape).set_default(TShape()).describe(
        "The shape of the desired array. We can set the dim to zero if it's same as the original. "
        "E.g `A = broadcast_to(B, shape=(10, 0, 0))` has the same meaning as "
        "`A = broadcast_axis(B, axis=0, size=10)`.");
  }

  TShape OutputShape(const TShape& ishape) const {
    CHECK_EQ(ishape.ndim(), shape.ndim())
        << "Operand of shape " << ishape << " cannot be broadcasted to " << shape;
    TShape oshape = shape;
    for (uint32_t i = 0; i < ishape.ndim(); ++i) {
      // The zeros are filled in before the comparison below, which would otherwise refuse an input
      // size of 3 against 0. An input (1,3) with shape (2,0) gives (2,3). Where the input's size
      // is itself still 0, the output's stays 0 too.
      if (oshape[i] == 0) oshape[i] = ishape[i];
      CHECK(ishape[i] == oshape[i] || ishape[i] <= 1)
          << "Array cannot be broadcasted from " << ishape << " to " << shape;
    }
    return oshape;
  }
};

template <typename Param>
bool BroadcastShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  CHECK_EQ(in_attrs->size(), 1U);
  const TShape& ishape = (*in_attrs)[0];
  // A shape without axes is not known yet, and the parameters cannot be checked against it.
  if (ishape.ndim() == 0) return false;
  AssignShape(out_attrs, 0, kestro::get<Param>(attrs.parsed).OutputShape(ishape));
  // Shapes that alternate too often between kept and repeated axes are refused here, during
  // inference, rather than when the operator runs. While a size is still unknown the check passes.
  CheckBroadcastReduce((*out_attrs)[0], ishape);
  return true;
}

void BroadcastCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                      const Requests& req, const Blobs& outputs) {
  // The parameters are not needed any more: inference has put their effect into the output's
  // shape, and the input's own shape has size 1 wherever it is repeated.
  BroadcastComputeImpl(req[0], outputs[0], inputs[0], inputs[0].shape_);
}

std::vector<zorbel::NodeEntry> BroadcastGrad(const zorbel::NodePtr& node,
                                             const std::vector<zorbel::NodeEntry>& ograds) {
  // An input element reaches the output once for each copy, so its gradient is the sum over the
  // copies. From (1,2,1) to (2,2,3), that is 2 * 3 = 6 values for each of the two elements. The
  // attribute is parsed as a ReduceAxesParam, so its name must be a field of that.
  return MakeGradNode("_broadcast_backward", node, ograds, {{"keepdims", "true"}});
}

/*! \brief The node names no axes: they are those along which its output has size 1. */
void BroadcastBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                       const Requests& req, const Blobs& outputs) {
  // For a gradient of shape (2,2,3) and an input of shape (1,2,1), the compacted shapes are
  // (2,2,3,1,1) and (1,2,1,1,1). Where the broadcast repeated nothing they are equal, and the
  // gradient is just copied or added.
  ReduceAxesComputeImpl<vexil::red::sum>(req[0], outputs[0], inputs[0], outputs[0].shape_);
}

// Param must have an OutputShape that takes the input's shape, as that is all in which the two
// operators differ. The macro ends in an open expression, so that a use can chain its alias and
// description.
#define REGISTER_REPETITION(name, Param)                                   \
  ZORBEL_REGISTER_OP(name)                                                 \
      .set_attr_parse_fn(ParamParser<Param>)                               \
      .set_attr<zorbel::FInferShape>("FInferShape", BroadcastShape<Param>) \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)      \
      .set_attr<FCompute>("FCompute<cpu>", BroadcastCompute)               \
      .set_attr<zorbel::FGradient>("FGradient", BroadcastGrad)             \
      .add_argument("data", "ndarray-or-symbol", "The input")              \
      .add_arguments(Param::__MANAGER__()->GetFieldInfo())

REGISTER_REPETITION("broadcast_axis", BroadcastAxesParam)
    .add_alias("broadcast_axes")
    .describe(R"(Broadcast an array over particular axes.

Broadcasting is allowed on axes which size 1, such as from ``(2,1,3,1)`` to
``(2,8,3,9)``. Elemenets will be duplicated on the broadcasted axes.

For example::

   // given (1,2,1) shape x
   x = [[[ 1.],
         [ 2.]]]

   // broadcast on axis 2
   broadcast_axis(x, axis=2, size=3) = [[[ 1.,  1.,  1.],
                                         [ 2.,  2.,  2.]]]
   // broadcast on axes 0 and 2
   broadcast_axis(x, axis=(0,2), size=(2,3)) = [[[ 1.,  1.,  1.],
                                                 [ 2.,  2.,  2.]],
                                                [[ 1.,  1.,  1.],
                                                 [ 2.,  2.,  2.]]]
)" DEFINED_HERE);

REGISTER_REPETITION("broadcast_to", BroadcastToParam).describe(R"(Broadcast an array to a new shape.

Broadcasting is allowed on axes which size 1, such as from ``(2,1,3,1)`` to
``(2,8,3,9)``. Elemenets will be duplicated on the broadcasted axes.

For example::

   broadcast_to([[1,2,3]], shape=(2,3)) = [[ 1.,  2.,  3.],
                                           [ 1.,  2.,  3.]])

The dimensions that will not be changed can also use the special code ``0`` that
means copy the original value. So with ``shape=(2,0)`` we will obtain the same
results in the above example.

)" DEFINED_HERE);

// The name has to match the one that BroadcastGrad passes to MakeGradNode.
ZORBEL_REGISTER_OP("_broadcast_backward")
    .set_attr_parse_fn(ParamParser<ReduceAxesParam>)
    .set_attr<zorbel::TIsBackward>("TIsBackward", true)
    .set_attr<FCompute>("FCompute<cpu>", BroadcastBackward);

}  // namespace
}  // namespace op
}  // namespace quorvel
