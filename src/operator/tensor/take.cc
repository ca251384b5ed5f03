// Rows of a table, looked up by their numbers: Embedding and take, whose inputs differ in order.
#include <vexil/index.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;
using zorbel::NodeEntry;

// Looks up rows of a table by number for two operators that share one set of templates. A constant
// of type Lookup is the template argument and says which input is the table and which holds the
// indices. Shape inference is separate, because Embedding knows its table's shape from its
// parameters while take reads it from the input. The forward pass writes a row of the table for
// each index, and the backward pass adds the gradients of those rows back into the table's
// gradient. Both see their data through Operands, which flattens the table to two dimensions.
struct EmbeddingParam : kestro::Parameter<EmbeddingParam> {
  int input_dim, output_dim;

  KESTRO_DECLARE_PARAMETER(EmbeddingParam) {
    KESTRO_DECLARE_FIELD(input_dim).set_lower_bound(1).describe(
        "vocabulary size of the input indices.");
    KESTRO_DECLARE_FIELD(output_dim)
        .set_lower_bound(1)
        .describe("dimension of the embedding vectors.");
  }
};

struct TakeParam : kestro::Parameter<TakeParam> {
  enum Mode { kRaise, kWrap, kClip };
  int axis, mode;

  KESTRO_DECLARE_PARAMETER(TakeParam) {
    KESTRO_DECLARE_FIELD(axis).set_lower_bound(0).set_default(0).describe(
        "the axis of data tensor to be taken.");
    KESTRO_DECLARE_FIELD(mode)
        .add_enum("raise", kRaise)
        .add_enum("wrap", kWrap)
        .add_enum("clip", kClip)
        .set_default(kRaise)
        .describe("specify how out-of-bound indices bahave.");
  }
};

// Checks the parameters and then drops them: nothing is stored in attrs->parsed, and the functions
// for take do not look there. Support for another axis or mode would need the parameters to be
// stored here and read in shape inference and in both passes.
void TakeParamParser(NodeAttrs* attrs) {
  TakeParam param;
  param.Init(attrs->dict);
  if (param.axis != 0) LOG(FATAL) << "Axis other than 0 currently not supported.";
  if (param.mode != TakeParam::kRaise) {
    LOG(FATAL) << "Mode other than raise currently not supported.";
  }
}

/*! \brief What tells the two operators apart. */
struct Lookup {
  const char *name, *backward_name;
  /*! \brief Positions among the inputs, and among their gradients. */
  int table, indices;
  const char *unknown_type, *no_gradient;
};
// These constants are template arguments by reference, so they must be objects with static
// storage. Here the indices come first and the table second; in kTake it is the other way round,
// and the order of the registered input names has to agree.
constexpr Lookup kEmbedding = {"Embedding",
                               "_backward_Embedding",
                               1,
                               0,
                               "First input must have specified type",
                               "Embedding layer doesn't support calculate data gradient"};
constexpr Lookup kTake = {"take",
                          "_backward_take",
                          0,
                          1,
                          "idx must have specified type",
                          "take layer doesn't support gradient into index"};

/*! \brief The shape of the indices, followed by that of a row. */
TShape OutputShape(const TShape& table, const TShape& indices) {
  // The table's first axis is replaced by the axes of the indices: a table of (3, 2) and indices
  // of (2, 2) give 2 + 2 - 1 = 3 dimensions, (2, 2, 2). The table needs at least one dimension, or
  // the subtraction and begin() + 1 go wrong; both callers see to that.
  TShape shape(indices.ndim() + table.ndim() - 1);
  // The inner copy returns the place after the last axis of the indices, where the shape of a row
  // starts.
  std::copy(table.begin() + 1, table.end(),
            std::copy(indices.begin(), indices.end(), shape.begin()));
  return shape;
}

// Waits for the shape of the indices alone. The weight's shape is (input_dim, output_dim) and is
// passed back to the inputs, so it need not be known beforehand.
bool EmbeddingOpShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const TShape& indices = in_attrs->at(kEmbedding.indices);
  if (indices.ndim() == 0) return false;
  const auto& param = kestro::get<EmbeddingParam>(attrs.parsed);
  const TShape weight = vexil::Shape2(param.input_dim, param.output_dim);
  AssignShape(in_attrs, kEmbedding.table, weight);
  *out_attrs = {OutputShape(weight, indices)};
  return true;
}

bool TakeOpShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const TShape &table = in_attrs->at(kTake.table), &indices = in_attrs->at(kTake.indices);
  // Nothing here tells one shape from the other, so both must be known first.
  if (table.ndim() == 0 || indices.ndim() == 0) return false;
  CHECK_GE(table.ndim(), 2U) << "take layer expects its array's size to be at least 2. "
                             << table.ndim() << " dimensional input is given instead";
  *out_attrs = {OutputShape(table, indices)};
  return true;
}

// The type spreads from the indices to the table and the output, not the other way. An unknown
// type of the indices, -1, is an error and not a reason to wait. As table and indices must agree,
// a table of floats is looked up with row numbers stored as floats.
template <const Lookup& op>
bool LookupType(const NodeAttrs& attrs, Types* in_type, Types* out_type) {
  const int dtype = in_type->at(op.indices);
  CHECK_NE(dtype, -1) << op.unknown_type;
  int& table = in_type->at(op.table);
  if (table == -1) table = dtype;
  CHECK_EQ(table, dtype) << "This layer requires uniform type. Expected " << dtype << " v.s. given "
                         << table;
  *out_type = {dtype};
  return true;
}

/*! \brief A table, indices, and a row for each of them. */
template <typename T>
struct Operands {
  vexil::Tensor<vexil::cpu, 2, T> table, rows;
  vexil::Tensor<vexil::cpu, 1, T> indices;

  // Axes behind the first are multiplied into columns: a table of (3, 4, 5) becomes 3 by 20, and
  // indices of (2, 2) give 4 rows of 20. In the forward pass `chosen` is the output, and in the
  // backward pass it is the output's gradient, with `all` as the table's.
  Operands(const TBlob& all, const TBlob& numbers, const TBlob& chosen) {
    const uint32_t count = vexil::ToDimension(numbers.Size());
    const uint32_t columns = vexil::ToDimension(all.shape_.ProdShape(1, all.ndim()));
    table = all.get_with_shape<vexil::cpu, 2, T>(vexil::Shape2(all.shape_[0], columns));
    rows = chosen.get_with_shape<vexil::cpu, 2, T>(vexil::Shape2(count, columns));
    indices = numbers.FlatTo1D<vexil::cpu, T>();
  }
};

template <const Lookup& op>
void LookupForward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                   const Requests& req, const Blobs& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    const Operands<decltype(type)> data(inputs[op.table], inputs[op.indices], outputs[0]);
    Assign(req[0], data.rows, vexil::expr::take(data.indices, data.table, op.name));
  });
}

// The inputs are the output's gradient and then the indices, as LookupGradient lists them for both
// operators, hence the fixed 0 and 1. The outputs and requests follow the order of the forward
// inputs, so these go through `op`.
template <const Lookup& op>
void LookupBackward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                    const Requests& req, const Blobs& outputs) {
  // Row numbers have no gradient, so a request for one is an error, even if none is asked for the
  // table.
  CHECK_EQ(req[op.indices], kNullOp) << op.no_gradient;
  if (req[op.table] == kNullOp) return;
  vexil::TypeFlagSwitch(outputs[op.table].type_flag_, [&](auto type) {
    using T = decltype(type);
    const Operands<T> grad(outputs[op.table], inputs[1], inputs[0]);
    // Row numbers are compared with the table's length before the gradient is cleared or added to.
    vexil::expr::CheckRows(vexil::expr::View(grad.indices), grad.table.size(0), op.name);
    // Rows that were not looked up keep a gradient of 0. Clearing comes first because the next
    // step adds, so that an index that occurs twice, as in [1, 1], gives row 1 the sum of both
    // gradients.
    if (req[op.table] != kAddTo) grad.table = T(0);
    vexil::AddTakeGrad(grad.table, grad.indices, grad.rows);
  });
}

// The backward pass needs neither the table nor the looked-up rows, so they are not made inputs of
// the node.
template <const Lookup& op>
std::vector<NodeEntry> LookupGradient(const zorbel::NodePtr& node,
                                      const std::vector<NodeEntry>& ograds) {
  return MakeGradNode(op.backward_name, node, {ograds.at(0), node->inputs.at(op.indices)},
                      node->attrs.dict);
}

// The backward operator has two outputs, one for each forward input, though LookupBackward fills
// just the table's. The macro ends in an open chain, to which the operators add their own parser
// and input names.
#define REGISTER_LOOKUP(op, InferShape)                                                         \
  REGISTER_BACKWARD(op.backward_name, LookupBackward<op>).set_num_inputs(2).set_num_outputs(2); \
  ZORBEL_REGISTER_OP(op.name)                                                                   \
      .set_num_inputs(2)                                                                        \
      .set_attr<zorbel::FInferShape>("FInferShape", InferShape)                                 \
      .set_attr<zorbel::FInferType>("FInferType", LookupType<op>)                               \
      .set_attr<FCompute>("FCompute<cpu>", LookupForward<op>)                                   \
      .set_attr<zorbel::FGradient>("FGradient", LookupGradient<op>)

REGISTER_LOOKUP(kEmbedding, EmbeddingOpShape)
    .describe(
        "Map integer index to vector representations (embeddings). Those embeddings are learnable "
        "parameters. For a input of shape (d1, ..., dK), the output shape is (d1, ..., dK, "
        "output_dim). All the input values should be integers in the range [0, "
        "input_dim)." FROM_HERE)
    .set_attr_parse_fn(ParamParser<EmbeddingParam>)
    .set_attr<zorbel::FListInputNames>("FListInputNames", InputNames({"data", "weight"}))
    .add_argument("data", "Symbol", "Input data to the EmbeddingOp.")
    .add_argument("weight", "Symbol", "Embedding weight matrix.")
    .add_arguments(EmbeddingParam::__MANAGER__()->GetFieldInfo());

REGISTER_LOOKUP(kTake, TakeOpShape)
    .describe(R"(Take elements from an array along an axis.

Slice along a particular axis with the provided indices. E.g., given an input array
with shape ``(d0, d1, d2)`` and indices with shape ``(i0, i1)``, then the output
will have shape ``(i0, i1, d1, d2)``, with::

  output[i,j,:,:] = input[indices[i,j],:,:]

Examples::

  x = [[ 1.,  2.],
       [ 3.,  4.],
       [ 5.,  6.]]

  take(x, [[0,1],[1,2]]) = [[[ 1.,  2.],
                             [ 3.,  4.]],

                            [[ 3.,  4.],
                             [ 5.,  6.]]]

.. note::
  Only slicing axis 0 is supported now.

)" DEFINED_HERE)
    .set_attr_parse_fn(TakeParamParser)
    .set_attr<zorbel::FListInputNames>("FListInputNames", InputNames({"a", "indices"}))
    .add_argument("a", "ndarray-or-symbol", "The source array.")
    .add_argument("indices", "ndarray-or-symbol", "The indices of the values to extract.")
    .add_arguments(TakeParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
