/*
 * Converts arrays to another element type and converts their gradients back. Forward and backward
 * both run IdentityCompute, and differ only in the types of the blobs that they are given.
 */
#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

struct CastParam : kestro::Parameter<CastParam> {
  int dtype;

  KESTRO_DECLARE_PARAMETER(CastParam) {
    AddTypeNames(KESTRO_DECLARE_FIELD(dtype)).describe("Output data type.");
  }
};

bool CastType(const zorbel::NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  // The output's type comes from the parameter alone, so it is assigned even while the input's is
  // unknown. It says nothing about the input's type either, so inference stays unfinished until
  // that arrives from elsewhere.
  AssignType(out_attrs, 0, kestro::get<CastParam>(attrs.parsed).dtype);
  return !type_is_none(in_attrs->at(0));
}

ZORBEL_REGISTER_OP("Cast")
    .add_alias("cast")
    .describe(R"(Cast to a specified type, element-wise.

For example::

   cast([1e20, 11.1], dtype='float16') = [inf, 11.09375]
   cast([300, 11.1, 10.9, -1, -3], dtype='uint8') = [44, 11, 10, 255, 253])" DEFINED_HERE)
    .set_attr_parse_fn(ParamParser<CastParam>)
    .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<1, 1>)
    .set_attr<zorbel::FInferType>("FInferType", CastType)
    .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}}))
    .set_attr<FCompute>("FCompute<cpu>", IdentityCompute)
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"_backward_cast"})
    .add_argument("data", "ndarray-or-symbol", "Source input")
    .add_arguments(CastParam::__MANAGER__()->GetFieldInfo());

// Needs no parameters, since the target type is that of its output blob.
ZORBEL_REGISTER_OP("_backward_cast")
    .set_attr<zorbel::TIsBackward>("TIsBackward", true)
    .set_attr<FCompute>("FCompute<cpu>", IdentityCompute);

}  // namespace
}  // namespace op
}  // namespace quorvel
