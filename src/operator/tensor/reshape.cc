// Operators that give the elements of an array another shape.
#include <algorithm>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

// `shape` takes precedence: `target_shape` and `keep_highest` are read only when `shape` is empty,
// and `reverse` only when it is not.
struct ReshapeParam : public kestro::Parameter<ReshapeParam> {
  TShape target_shape;
  bool keep_highest;
  // Signed, unlike the entries of a TShape, because the codes from -1 to -4 are stored here.
  zorbel::Tuple<int> shape;
  bool reverse;
  KESTRO_DECLARE_PARAMETER(ReshapeParam) {
    // The default is not empty, so the presence check in ReshapeShape passes without any argument.
    // Together with `keep_highest` the default flattens: (2,3,4) becomes (2,0), and the 0 is
    // inferred as 12.
    KESTRO_DECLARE_FIELD(target_shape)
        .set_default(TShape({0, 0}))
        .describe(
            "(Deprecated! Use ``shape`` instead.) Target new shape. One and only one dim can be 0, "
            "in which case it will be inferred from the rest of dims");
    KESTRO_DECLARE_FIELD(keep_highest)
        .set_default(false)
        .describe(
            "(Deprecated! Use ``shape`` instead.) Whether keep the highest dim unchanged.If set to "
            "true, then the first dim in target_shape is ignored,and always fixed as input");
    KESTRO_DECLARE_FIELD(shape).set_default(zorbel::Tuple<int>()).describe("The target shape");
    KESTRO_DECLARE_FIELD(reverse).set_default(false).describe(
        "If true then translating the input shape from right to left");
  }
};

struct ExpandDimParam : public kestro::Parameter<ExpandDimParam> {
  // Unsigned, so the position is counted from the front.
  uint32_t axis;
  KESTRO_DECLARE_PARAMETER(ExpandDimParam) {
    KESTRO_DECLARE_FIELD(axis).describe(
        "Position (amongst axes) where new axis is to be inserted.");
  }
};

/*! \brief The number of elements, or -1 if it is none that an array can have. */
int64_t CountElements(const std::vector<int64_t>& dims) {
  // An empty list yields 1, the empty product.
  int64_t count = 1;
  for (int64_t dim : dims) {
    // The sum of these tests is that a caller gets either a true count or -1. Codes below -4,
    // which FollowCodes passes through as they are, end up as -1 here, and InferDimension turns a
    // `rest` of -1 into 0.
    if (dim < 0 || dim > UINT32_MAX || __builtin_mul_overflow(count, dim, &count)) return -1;
  }
  return count;
}

/*! \brief The dimension that makes `rest` times itself `size` elements; 0 if there is none. */
int64_t InferDimension(int64_t size, int64_t rest) { return rest > 0 ? size / rest : 0; }

/*! \brief Applies the codes of `shape` to the dimensions of the input. */
std::vector<int64_t> FollowCodes(std::vector<int64_t> dims, std::vector<int64_t> codes,
                                 bool reverse) {
  const int dshape_len = dims.size(), params_len = codes.size();
  const int64_t size = CountElements(dims);
  // Reversing both lists lets the same loop match dimensions from the right; the result is turned
  // back at the end. For (10,5,4) with (-1,0), the loop sees (4,5,10) with (0,-1), builds (4,50)
  // and returns (50,4).
  if (reverse) {
    std::reverse(dims.begin(), dims.end());
    std::reverse(codes.begin(), codes.end());
  }
  std::vector<int64_t> result;
  // `src_idx` is the next input dimension to be used, `inf_idx` the position in `result` that is
  // still to be inferred, or -1.
  int src_idx = 0, inf_idx = -1;
  for (int i = 0; i < params_len; ++i) {
    switch (codes[i]) {
      case 0:  // the next dimension
        CHECK_LT(src_idx, dshape_len);
        result.push_back(dims[src_idx++]);
        break;
      case -1:  // whatever fits
        CHECK_LT(inf_idx, 0) << "One and only one dim can be inferred";
        // An index stays valid when later push_back calls move the vector's memory; a reference
        // would not.
        inf_idx = result.size();
        // The 1 is a placeholder that leaves the product of the other dimensions unchanged.
        result.push_back(1);
        // An inferred dimension uses up one of the input, so that a following 0 copies the one at
        // its own position: (10,5,4) with (-1,0) copies 5 and infers 200 / 5 = 40.
        ++src_idx;
        break;
      case -2:  // all that are left
        while (src_idx < dshape_len) result.push_back(dims[src_idx++]);
        break;
      case -3:  // the next two as one
        // Both factors must exist, as they are read without another check below.
        CHECK_LT(src_idx, dshape_len - 1);
        result.push_back(dims[src_idx] * dims[src_idx + 1]);
        src_idx += 2;
        break;
      case -4: {  // the next one as two
        // The two values after the code are part of it and have to be there before they are read.
        CHECK_LT(i + 2, params_len);
        CHECK_LT(src_idx, dshape_len);
        const int64_t d0 = dims[src_idx++];
        // Moving `i` over both values keeps the loop from reading them as codes of their own.
        int64_t d1 = codes[++i], d2 = codes[++i];
        CHECK(d1 != -1 || d2 != -1) << "Split dims cannot both be -1.";
        // For a dimension of 3 split by (-1,3), this gives 3 / 3 = 1. The division truncates, so
        // 10 split by (-1,4) gives 2, and the product 8 then fails the comparison below.
        if (d1 == -1) d1 = InferDimension(d0, d2);
        if (d2 == -1) d2 = InferDimension(d0, d1);
        if (d0 != 0) {  // or else it is not known yet
          CHECK_EQ(d1 * d2, d0) << "Split dims " << d1 << ", " << d2
                                << " do not divide original dim " << d0;
        }
        result.push_back(d1);
        result.push_back(d2);
        break;
      }
      default:
        result.push_back(codes[i]);
        // A plain value uses up an input dimension too. The index may run past the end, as in
        // (2,3,4) with (-2,1,1): further plain values are still fine, -2 adds nothing, and 0, -3
        // or -4 fail their checks.
        ++src_idx;
    }
  }
  // `result` still holds the placeholder 1, so its count is the product of the others: (2,3,4)
  // with (6,1,-1) gives 24 / 6 = 4. A remainder is not noticed here but by the size comparison in
  // ReshapeShape.
  if (inf_idx >= 0) result[inf_idx] = InferDimension(size, CountElements(result));
  if (reverse) std::reverse(result.begin(), result.end());
  return result;
}

/*! \brief The older way to say the same: at most one 0, which is inferred. */
std::vector<int64_t> FollowTarget(const TShape& dshape, const ReshapeParam& param) {
  LOG(INFO) << "Using target_shape will be deprecated.";
  std::vector<int64_t> result(param.target_shape.begin(), param.target_shape.end());
  // The first entry exists: this function is called when `shape` is empty, and ReshapeShape has
  // then checked that `target_shape` is not.
  if (param.keep_highest) result[0] = dshape[0];
  // Skips the kept dimension, so that a 0 copied from the input is not taken for the one to infer.
  const auto first = result.begin() + (param.keep_highest ? 1 : 0);
  // With two or more zeros nothing is inferred. They stay in the result, whose size of 0 then
  // differs from that of an input with elements.
  if (std::count(first, result.end(), 0) == 1) {
    int64_t& inferred = *std::find(first, result.end(), 0);
    // The placeholder has to be set before CountElements reads the vector. For an input of (2,3,4)
    // and a target of (6,0), the rest is 6 and the 0 becomes 4.
    inferred = 1;
    inferred = InferDimension(dshape.Size(), CountElements(result));
  }
  return result;
}

// Computes the wanted dimensions as 64-bit values, then accepts them if they hold as many elements
// as the input. False means that inference cannot be finished yet.
bool ReshapeShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const auto& param = kestro::get<ReshapeParam>(attrs.parsed);
  CHECK_EQ(in_attrs->size(), 1U) << "Input: [data]";
  CHECK(param.target_shape.ndim() != 0 || param.shape.ndim() != 0)
      << "targe_shape or shape must be present.";
  const TShape& dshape = (*in_attrs)[0];
  if (dshape.ndim() == 0) return false;
  const std::vector<int64_t> dims =
      param.shape.ndim() == 0
          ? FollowTarget(dshape, param)
          : FollowCodes({dshape.begin(), dshape.end()}, {param.shape.begin(), param.shape.end()},
                        param.reverse);
  const TShape oshape(dims.begin(), dims.end());
  // Counted from the signed values and not from `oshape`, whose unsigned entries no longer show a
  // negative dimension.
  const int64_t size = CountElements(dims);
  if (dshape.Size() == 0) {
    // Some dimension is not known yet, unless the array is empty and stays so.
    return size == 0 && shape_assign(&(*out_attrs)[0], oshape);
  }
  // Signed as well, so that a `size` of -1 is compared as it is and matches no real count.
  const int64_t source_size = dshape.Size();
  constexpr char kDifferent[] = "Target shape size is different to source. Target: ";
  if (param.shape.ndim() == 0) {
    CHECK(size == source_size) << kDifferent << param.target_shape.Size()
                               << "\nSource: " << source_size;
  } else {
    CHECK_EQ(size, source_size) << kDifferent << oshape << "\nSource: " << dshape;
  }
  (*out_attrs)[0] = oshape;
  return true;
}

// Keeps the first dimension and multiplies the rest: (2,3,4) becomes (2,12). With one dimension
// the product is empty, so (5) becomes (5,1).
bool FlattenShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  CHECK_EQ(in_attrs->size(), 1U) << "Input: [data]";
  const TShape& dshape = (*in_attrs)[0];
  if (dshape.ndim() == 0) return false;
  (*out_attrs)[0] = TShape({dshape[0], vexil::ToDimension(dshape.ProdShape(1, dshape.ndim()))});
  return true;
}

bool ExpandDimShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const auto& param = kestro::get<ExpandDimParam>(attrs.parsed);
  CHECK_EQ(in_attrs->size(), 1U);
  const TShape& ishape = (*in_attrs)[0];
  if (ishape.ndim() == 0) return false;
  // An axis equal to the number of dimensions is allowed and appends: (2,3,4) with axis=3 becomes
  // (2,3,4,1). A larger one would make the insertion below step past the end of the vector.
  CHECK_LE(param.axis, ishape.ndim()) << "axis exceeds the dimension of the array";
  std::vector<uint32_t> dims(ishape.begin(), ishape.end());
  dims.insert(dims.begin() + param.axis, 1);
  AssignShape(out_attrs, 0, TShape(dims.begin(), dims.end()));
  return true;
}

/*! \brief Registers an operator that only changes the shape of its array. */
#define REGISTER_RESHAPE(name, InferShape)                                   \
  ZORBEL_REGISTER_OP(name)                                                   \
      .set_attr<zorbel::FInferShape>("FInferShape", InferShape)              \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)        \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}})) \
      .set_attr<FCompute>("FCompute<cpu>", IdentityCompute)                  \
      .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"_backward_copy"})

// The operators registered with this macro differ in their shape function. Their kernel is the
// identity, which may share the input's memory, and the gradient is passed back by
// "_backward_copy", since the elements keep their order. Parameters are not covered by the macro,
// so an operator that has some must add its own parser.
REGISTER_RESHAPE("Reshape", ReshapeShape)
    .add_alias("reshape")
    .describe(R"(Reshape array into a new shape.

The new shape is a tuple of int, such as (2,3,4). It must not change the size of the array::

   reshape([1,2,3,4], shape=(2,2)) = [[1,2], [3,4]]

Values below 1 have a special meaning:

- ``0`` copies this dimension from the input to the output shape::

   (2,3,4) to shape (4,0,2) = (4,3,2)
   (2,3,4) to shape (2,0,0) = (2,3,4)

- ``-1`` infers the dimension of the output shape from the remaining ones::

   (2,3,4) to shape (6,1,-1) = (6,1,4)
   (2,3,4) to shape (3,-1,8) = (3,1,8)
   (2,3,4) to shape (-1,) = (24,)

- ``-2`` copies all remaining dimensions of the input shape::

   (2,3,4) to shape (-2,) = (2,3,4)
   (2,3,4) to shape (2,-2) = (2,3,4)
   (2,3,4) to shape (-2,1,1) = (2,3,4,1,1)

- ``-3`` merges the next two dimensions of the input shape into their product::

   (2,3,4) to shape (-3,4) = (6,4)
   (2,3,4) to shape (0,-3) = (2,12)
   (2,3,4) to shape (-3,-2) = (6,4)

- ``-4`` splits one dimension of the input into the two values that follow it, one of which may be
  ``-1``::

   (2,3,4) to shape (-4,1,2,-2) = (1,2,3,4)
   (2,3,4) to shape (2,-4,-1,3,-2) = (2,1,3,4)

If ``reverse`` is true, the input shape is translated from right to left. An input of shape (10,5,4)
with target (-1,0) becomes (50,4) with ``reverse``, and (40,5) without it.)" DEFINED_HERE)
    .set_attr_parse_fn(ParamParser<ReshapeParam>)
    .add_argument("data", "ndarray-or-symbol", "Input data to reshape.")
    .add_arguments(ReshapeParam::__MANAGER__()->GetFieldInfo());

// No parser is set, as FlattenShape does not read the attributes.
REGISTER_RESHAPE("Flatten", FlattenShape)
    .add_alias("flatten")
    .describe(R"(Flatten input into a 2-D array by collapsing the higher dimensions.

An input of shape (d1, d2, ..., dk) becomes (d1, d2*...*dk).)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input data to reshape.");

// ExpandDimShape takes an ExpandDimParam from the parsed attributes, so the parser below is
// required.
REGISTER_RESHAPE("expand_dims", ExpandDimShape)
    .describe(R"(Insert a new axis with size 1 into the array shape

For example, an array of shape (2,3,4) with ``axis=1`` becomes (2,1,3,4).)" DEFINED_HERE)
    .set_attr_parse_fn(ParamParser<ExpandDimParam>)
    .add_argument("data", "ndarray-or-symbol", "Source input")
    .add_arguments(ExpandDimParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
