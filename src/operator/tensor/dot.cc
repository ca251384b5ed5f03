// Products of matrices, one by one or in batches.
#include <vexil/blas.h>
#include <vexil/reduce.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

struct DotParam : public kestro::Parameter<DotParam> {
  bool transpose_a, transpose_b;
  KESTRO_DECLARE_PARAMETER(DotParam) {
    KESTRO_DECLARE_FIELD(transpose_a)
        .set_default(false)
        .describe("If true then transpose the first input before dot.");
    KESTRO_DECLARE_FIELD(transpose_b)
        .set_default(false)
        .describe("If true then transpose the second input before dot.");
  }
};

/*! \brief A batch of matrices, each of which enters a product transposed or not. */
struct Matrices {
  // Points into the memory of a blob, which must outlive this view.
  float* data;
  // The sizes are those in memory, whatever the flag says. A stored 2 x 3 matrix that is
  // transposed has height 3 and width 2.
  size_t count, rows, columns;
  bool transposed;

  // Sets the flag rather than flipping it, so a caller that wants the opposite passes the negated
  // flag. The elements are neither moved nor copied.
  Matrices Transposed(bool transposed) const { return {data, count, rows, columns, transposed}; }
  size_t height() const { return transposed ? columns : rows; }
  size_t width() const { return transposed ? rows : columns; }
};

/*! \brief out = a * b, by the request. */
void Multiply(OpReqType req, const Matrices& a, const Matrices& b, const TBlob& out) {
  if (req == kNullOp) return;
  const size_t rows = a.height(), columns = b.width(), inner = a.width();
  // The output is compared by its number of elements only, because the result of dot may have more
  // axes than a matrix: (2,3,5) takes a product of 6 x 5.
  CHECK(a.count == b.count && inner == b.height() && out.Size() == a.count * rows * columns)
      << "dot-gemm: matrix shape mismatch";
  // The sizes passed here are those of the product, after any transposition, and not the stored
  // ones.
  vexil::BatchGemm(a.count, a.transposed, b.transposed, rows, columns, inner, a.data, b.data,
                   req == kAddTo, out.dptr<float>());
}

/*! \brief Both gradients of a * b from that of the product. */
void MultiplyBackward(const Requests& req, const Matrices& ograd, const Matrices& a,
                      const Matrices& b, const Blobs& outputs) {
  // The gradient must have the layout in which b is stored. For a plain b it is a^T * ograd. For a
  // transposed one that result is transposed as a whole, which swaps the factors: ograd^T * a.
  // With a of 2 x 3 and b stored as 4 x 3, ograd is 2 x 4, and (4 x 2) * (2 x 3) gives 4 x 3
  // again. Setting the flag of ograd to true transposes it only because both callers pass it
  // untransposed.
  if (b.transposed) {
    Multiply(req[1], ograd.Transposed(true), a, outputs[1]);
  } else {
    Multiply(req[1], a.Transposed(!a.transposed), ograd, outputs[1]);
  }
  // The same for a: ograd * b^T, or b * ograd^T when a is stored transposed. With a stored as 3 x
  // 2 and b as 3 x 4, (3 x 4) * (4 x 2) gives 3 x 2.
  if (a.transposed) {
    Multiply(req[0], b, ograd.Transposed(true), outputs[0]);
  } else {
    Multiply(req[0], ograd, b.Transposed(!b.transposed), outputs[0]);
  }
}

bool DotType(const zorbel::NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  // Leaves before the check below while a type is missing, so that an unknown type is not refused
  // as a wrong one. The computations read their blobs as float and rely on that check.
  if (!ElemwiseType<2, 1>(attrs, in_attrs, out_attrs)) return false;
  CHECK_EQ((*out_attrs)[0], vexil::kFloat32) << "dot only support 32 bit float so far";
  return true;
}

/*! \brief Whether two sizes are equal, as far as they are known. */
bool Agree(uint32_t a, uint32_t b) { return a == 0 || b == 0 || a == b; }

// dot: the last axis of the first array meets the first one of the second.

/*! \brief The axis of an operand that is summed over: its first or its last. */
uint32_t ContractedAxis(const TShape& shape, bool first) { return first ? 0 : shape.ndim() - 1; }

bool DotShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const auto& param = kestro::get<DotParam>(attrs.parsed);
  CHECK_EQ(in_attrs->size(), 2U);
  const TShape &lshape = (*in_attrs)[0], &rshape = (*in_attrs)[1];
  if (lshape.ndim() == 0 || rshape.ndim() == 0) return false;
  // Two vectors need a case of their own: below, both axes would be summed over and none kept, and
  // a shape without axes means an unknown one. The result gets shape (1) instead.
  if (lshape.ndim() == 1 && rshape.ndim() == 1) {
    CHECK(!param.transpose_a && !param.transpose_b) << "Cannot transpose vectors";
    CHECK(Agree(lshape[0], rshape[0])) << "dot shape error: " << lshape << " X " << rshape;
    AssignShape(out_attrs, 0, {1});
    return true;
  }
  const uint32_t laxis = ContractedAxis(lshape, param.transpose_a);
  // The flag is negated because the second operand is summed over its first axis unless it is
  // transposed, the reverse of the first operand.
  const uint32_t raxis = ContractedAxis(rshape, !param.transpose_b);
  CHECK(Agree(lshape[laxis], rshape[raxis])) << "dot shape error: " << lshape << " X " << rshape;
  // The remaining axes keep their order, those of the left array first: (2,3,4) and (4,5) give
  // (2,3,5). Transposing an array of more than two axes only changes which end is summed over, so
  // (4,2,3) with transpose_a also leaves (2,3). Unknown sizes are passed on as 0.
  std::vector<uint32_t> kept;
  for (uint32_t i = 0; i < lshape.ndim(); ++i) {
    if (i != laxis) kept.push_back(lshape[i]);
  }
  for (uint32_t i = 0; i < rshape.ndim(); ++i) {
    if (i != raxis) kept.push_back(rshape[i]);
  }
  AssignShape(out_attrs, 0, TShape(kept.begin(), kept.end()));
  return true;
}

/*! \brief An operand as a matrix that has the contracted axis to itself. */
Matrices DotOperand(const TBlob& blob, bool contract_first, bool transposed) {
  const TShape& shape = blob.shape_;
  // All axes but the contracted one are merged into the other side of the matrix: (2,3,4) becomes
  // 6 x 4 when its last axis is contracted, and 2 x 12 when its first one is. Callers choose the
  // end and the flag together, so that the contracted size is the width of the left operand and
  // the height of the right one.
  const uint32_t split = contract_first ? 1 : shape.ndim() - 1;
  return {blob.dptr<float>(), 1, shape.ProdShape(0, split), shape.ProdShape(split, shape.ndim()),
          transposed};
}

void DotForward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                const Requests& req, const Blobs& outputs) {
  const auto& param = kestro::get<DotParam>(attrs.parsed);
  // DotShape refuses transposed vectors, so the flags can be ignored here.
  if (inputs[0].ndim() == 1 && inputs[1].ndim() == 1) {
    if (req[0] == kNullOp) return;
    CHECK_EQ(inputs[0].Size(), inputs[1].Size()) << "VectorDot: Shape mismatch";
    vexil::Reduce<vexil::red::sum, vexil::op::mul>(
        req[0] == kAddTo, outputs[0].shape_, outputs[0].dptr<float>(), inputs[0].shape_,
        inputs[0].dptr<float>(), inputs[1].dptr<float>());
    return;
  }
  Multiply(req[0], DotOperand(inputs[0], param.transpose_a, param.transpose_a),
           DotOperand(inputs[1], !param.transpose_b, param.transpose_b), outputs[0]);
}

void DotBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                 const Requests& req, const Blobs& outputs) {
  const auto& param = kestro::get<DotParam>(attrs.parsed);
  // The inputs are the gradient of the output, then both operands.
  if (inputs[1].ndim() == 1 && inputs[2].ndim() == 1) {
    const float ograd = inputs[0].dptr<float>()[0];
    // Each vector's gradient is the other vector times the single output gradient. For (1,2) and
    // (3,4) with a gradient of 2, the second gets (2,4) and the first (6,8).
    Elementwise<vexil::op::mul, float>(req[1], outputs[1], inputs[1], ograd);
    Elementwise<vexil::op::mul, float>(req[0], outputs[0], inputs[2], ograd);
    return;
  }
  const Matrices a = DotOperand(inputs[1], param.transpose_a, param.transpose_a);
  const Matrices b = DotOperand(inputs[2], !param.transpose_b, param.transpose_b);
  // Takes the output's gradient as the matrix that Multiply produced, whatever axes the output
  // has: (2,3,5) is read as 6 x 5.
  const Matrices ograd = {inputs[0].dptr<float>(), 1, a.height(), b.width(), false};
  MultiplyBackward(req, ograd, a, b, outputs);
}

// batch_dot: one product for each item of a batch.

bool BatchDotShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const auto& param = kestro::get<DotParam>(attrs.parsed);
  CHECK_EQ(in_attrs->size(), 2U);
  const TShape &lshape = (*in_attrs)[0], &rshape = (*in_attrs)[1];
  if (lshape.ndim() == 0 || rshape.ndim() == 0) return false;
  // Batch reads exactly three sizes from a shape and relies on this refusal.
  if (lshape.ndim() != 3 || rshape.ndim() != 3) {
    LOG(FATAL) << "batch_dot currently only support 3D*3D array" << lshape << " v.s. " << rshape;
  }
  // The summed axis is the last of the left matrices and the first of the right ones, and a
  // transposition swaps it with the other. Shapes (8,2,3) and (8,4,3) with transpose_b share the
  // size 3 and give (8,2,4).
  const uint32_t lshape_k = lshape[param.transpose_a ? 1 : 2];
  const uint32_t rshape_k = rshape[param.transpose_b ? 2 : 1];
  CHECK(Agree(lshape[0], rshape[0]))
      << "batch_dot shape error(batch_size must be equal): " << lshape << " X " << rshape
      << " trans_a=" << param.transpose_a << " trans_b=" << param.transpose_b;
  CHECK(Agree(lshape_k, rshape_k))
      << "batch_dot shape error(shape mismatch): " << lshape << " X " << rshape
      << " trans_a=" << param.transpose_a << " trans_b=" << param.transpose_b;
  AssignShape(out_attrs, 0,
              {lshape[0], lshape[param.transpose_a ? 2 : 1], rshape[param.transpose_b ? 1 : 2]});
  return true;
}

Matrices Batch(const TBlob& blob, bool transposed) {
  const TShape& shape = blob.shape_;
  // The first axis counts the matrices, and the other two are their stored sizes, which the flag
  // leaves alone.
  return {blob.dptr<float>(), shape[0], shape[1], shape[2], transposed};
}

void BatchDotForward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                     const Requests& req, const Blobs& outputs) {
  const auto& param = kestro::get<DotParam>(attrs.parsed);
  Multiply(req[0], Batch(inputs[0], param.transpose_a), Batch(inputs[1], param.transpose_b),
           outputs[0]);
}

void BatchDotBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                      const Requests& req, const Blobs& outputs) {
  const auto& param = kestro::get<DotParam>(attrs.parsed);
  // The gradient of the product is never transposed, whatever the flags of the operands, since the
  // forward pass writes its output in plain layout.
  MultiplyBackward(req, Batch(inputs[0], false), Batch(inputs[1], param.transpose_a),
                   Batch(inputs[2], param.transpose_b), outputs);
}

// The name must be a string literal, as it is joined to the prefix of the backward operator. That
// one is registered first, so that the open expression at the end belongs to the forward operator
// and a chained description goes there. Its three inputs are the output's gradient and both
// operands, and its two outputs are the operands' gradients, in the order that MultiplyBackward
// expects.
#define REGISTER_DOT(name, InferShape, Forward, Backward)                             \
  ZORBEL_REGISTER_OP("_backward_" name)                                               \
      .set_num_inputs(3)                                                              \
      .set_num_outputs(2)                                                             \
      .set_attr_parse_fn(ParamParser<DotParam>)                                       \
      .set_attr<zorbel::TIsBackward>("TIsBackward", true)                             \
      .set_attr<FCompute>("FCompute<cpu>", Backward);                                 \
  ZORBEL_REGISTER_OP(name)                                                            \
      .set_num_inputs(2)                                                              \
      .set_attr_parse_fn(ParamParser<DotParam>)                                       \
      .set_attr<zorbel::FListInputNames>("FListInputNames", LhsRhsInputNames)         \
      .set_attr<zorbel::FInferShape>("FInferShape", InferShape)                       \
      .set_attr<zorbel::FInferType>("FInferType", DotType)                            \
      .set_attr<TAcceptsEmptyInputs>("TAcceptsEmptyInputs", true)                     \
      .set_attr<FCompute>("FCompute<cpu>", Forward)                                   \
      .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseIn{"_backward_" name}) \
      .add_argument("lhs", "ndarray-or-symbol", "The first input")                    \
      .add_argument("rhs", "ndarray-or-symbol", "The second input")                   \
      .add_arguments(DotParam::__MANAGER__()->GetFieldInfo())

REGISTER_DOT("dot", DotShape, DotForward, DotBackward).describe(R"(Dot product of two arrays.

The behavior depends on the dimensions of the inputs:

- 1-D arrays: inner product of vectors
- 2-D arrays: matrix multiplication
- N-D arrays: a sum product over the last axis of the first input and the first axis of the second
  input

For example, inputs of shapes (n,m,k) and (k,r,s) give an output of shape (n,m,r,s)::

   dot(a, b)[i,j,a,b] = sum(a[i,j,:]*b[:,a,b]))" DEFINED_HERE);

// Adds the parameter descriptions to the backward operator of dot, as the macro gives them to
// forward operators only.
ZORBEL_REGISTER_OP("_backward_dot").add_arguments(DotParam::__MANAGER__()->GetFieldInfo());

REGISTER_DOT("batch_dot", BatchDotShape, BatchDotForward, BatchDotBackward)
    .describe(R"(Batchwise dot product.

The inputs are batches of matrices, 3-D arrays of shape (batch_size, :, :). Inputs of shapes
(batch_size, n, m) and (batch_size, m, k) give an output of shape (batch_size, n, k), computed by::

   batch_dot(x,y)[i,:,:] = dot(x[i,:,:], y[i,:,:]))" DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
