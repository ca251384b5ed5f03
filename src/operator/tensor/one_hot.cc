// A row for each number of a class, in which that class stands out.
#include <vexil/index.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;

// Only depth lacks a default, so it has to be given. The two values are held as doubles whatever
// dtype is and are converted in the forward pass.
struct OneHotParam : kestro::Parameter<OneHotParam> {
  int depth;
  double on_value, off_value;
  int dtype;

  KESTRO_DECLARE_PARAMETER(OneHotParam) {
    KESTRO_DECLARE_FIELD(depth).describe("The dimension size at dim = axis.");
    KESTRO_DECLARE_FIELD(on_value).set_default(1).describe(
        "The value assigned to the locations represented by indices.");
    KESTRO_DECLARE_FIELD(off_value).set_default(0).describe(
        "The value assigned to the locations not represented by indices.");
    AddTypeNames(KESTRO_DECLARE_FIELD(dtype))
        .set_default(vexil::kFloat32)
        .describe("DType of the output");
  }
};

// Shape inference, type inference and the forward pass all read the parameters through here, so a
// negative depth stops whichever runs first. A depth of 0 passes and gives an output whose last
// dimension is empty.
const OneHotParam& GetOneHotParams(const NodeAttrs& attrs) {
  const auto& param = kestro::get<OneHotParam>(attrs.parsed);
  CHECK_GE(param.depth, 0) << "Dimension size, depth, must be a non-negative integer";
  return param;
}

bool OneHotOpShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const OneHotParam& param = GetOneHotParams(attrs);
  const TShape& indices = in_attrs->at(0);
  // No dimensions means that the shape is not known yet; the output shape is then left alone.
  if (indices.ndim() == 0) return false;
  // std::copy returns the position after the last dimension copied, which is the one extra slot,
  // and depth goes there. Indices of shape (2,3) with depth 4 give (2,3,4).
  TShape shape(indices.ndim() + 1);
  *std::copy(indices.begin(), indices.end(), shape.begin()) = param.depth;
  AssignShape(out_attrs, 0, shape);
  return true;
}

bool OneHotOpType(const NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  const OneHotParam& param = GetOneHotParams(attrs);
  // The indices must be int32 because the forward pass reads their memory as int32_t. The output
  // type comes from dtype alone and does not depend on the input.
  AssignType(in_attrs, 0, vexil::kInt32);
  AssignType(out_attrs, 0, param.dtype);
  return true;
}

void OneHotOpForward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                     const Requests& req, const Blobs& outputs) {
  const OneHotParam& param = GetOneHotParams(attrs);
  // Indices of any rank become one list and the output a matrix with a row for each index: shape
  // (2,3) with depth 4 is handled as 6 indices and a 6 by 4 matrix.
  const auto indices = inputs[0].FlatTo1D<vexil::cpu, int32_t>();
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    // Both values are cast to the output's type before encoding, so the row filling works in T
    // throughout.
    Assign(req[0], outputs[0].FlatTo2D<vexil::cpu, T>(),
           vexil::expr::one_hot_encode(indices, param.depth, vexil::Cast<T>(param.on_value),
                                       vexil::Cast<T>(param.off_value)));
  });
}

// The indices pick positions and are not quantities to differentiate by, hence the zero gradient.
ZORBEL_REGISTER_OP("one_hot")
    .describe(R"(Returns a one-hot array.

The locations represented by ``indices`` take value ``on_value``, while all
other locations take value ``off_value``.

Assume ``indices`` has shape ``(i0, i1)``, then the output will have shape
``(i0, i1, depth)`` and::

  output[i,j,:] = off_value
  output[i,j,indices[i,j]] = on_value

Examples::

  one_hot([1,0,2,0], 3) = [[0,1,0], [1,0,0], [0,0,1], [1,0,0]]

  one_hot([1,0,2,0], 3, on_value=8, off_value=1, dtype='int32') =
      [[1,8,1], [8,1,1], [1,1,8], [8,1,1]]

  one_hot([[1,0], [1,0], [2,0]], 3) =
      [[[0,1,0], [1,0,0]], [[0,1,0], [1,0,0]], [[0,0,1], [1,0,0]]])" DEFINED_HERE)
    .set_attr_parse_fn(ParamParser<OneHotParam>)
    .set_attr<zorbel::FListInputNames>("FListInputNames", InputNames({"indices"}))
    .set_attr<zorbel::FInferShape>("FInferShape", OneHotOpShape)
    .set_attr<zorbel::FInferType>("FInferType", OneHotOpType)
    .set_attr<FCompute>("FCompute<cpu>", OneHotOpForward)
    .set_attr<zorbel::FGradient>("FGradient", MakeZeroGradNodes)
    .add_argument("indices", "ndarray-or-symbol", "array of locations where to set on_value")
    .add_arguments(OneHotParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
