// One position along an axis for each place of the others: finding that of the extreme, and picking
// the element that is there.
#include <vexil/index.h>

#include <algorithm>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;
using zorbel::NodeEntry;

// Shared by argmax, argmin, pick and its backward operator through ParamParser, while
// argmax_channel fills it by position, so the order of the fields matters.
struct ReduceAxisParam : kestro::Parameter<ReduceAxisParam> {
  // None can be parsed, but computing refuses it: SearchAxisCompute and PickAxis both stop with an
  // error.
  kestro::optional<int> axis;
  bool keepdims;

  KESTRO_DECLARE_PARAMETER(ReduceAxisParam) {
    KESTRO_DECLARE_FIELD(axis)
        .set_default(kestro::optional<int>())
        .describe(
            "int or None. The axis to perform the reduction. Negative values means indexing from "
            "right to left. If is `None`, a global reduction will be performed.");
    KESTRO_DECLARE_FIELD(keepdims).set_default(false).describe(
        "If true, the axis which is reduced is left in the result as dimension with size one.");
  }
};

TShape ReduceAxisShapeImpl(const ReduceAxisParam& param, const TShape& ishape) {
  // TShape(n) has n axes of size 1, so a global reduction gives (1), or (1, 1, 1) for three axes
  // with keepdims.
  if (!param.axis) return TShape(param.keepdims ? ishape.ndim() : 1);
  const int axis = CheckAxis(*param.axis, ishape.ndim());
  TShape shape = ishape;
  shape[axis] = 1;
  // The only axis of a one-dimensional array stays as size 1 even without keepdims, since a shape
  // with no axes means an unknown one.
  if (param.keepdims || shape.ndim() == 1) return shape;
  // Moves the sizes behind the axis one place forward and cuts off the end: (2, 3, 4) with axis 1
  // is (2, 1, 4) by now, and ends up as (2, 4).
  return TShape(shape.begin(),
                std::copy(ishape.begin() + axis + 1, ishape.end(), shape.begin() + axis));
}

/*! \brief A shape as what lies before an axis, the axis, and what lies behind it. */
vexil::Shape<3> Around(int axis, const TShape& shape) {
  // For shape (2, 3, 4, 5), axis 1 gives (2, 3, 20) and axis 0 gives (1, 2, 60).
  const int position = CheckAxis(axis, shape.ndim());
  return shape.FlatTo3D(position, position);
}

// argmax and argmin.

bool ReduceAxisShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const TShape& ishape = in_attrs->at(0);
  if (ishape.ndim() == 0) return false;
  AssignShape(out_attrs, 0,
              ReduceAxisShapeImpl(kestro::get<ReduceAxisParam>(attrs.parsed), ishape));
  return true;
}

// Positions are returned in the element type of the data. The switch does no work here; it is the
// one SearchAxisCompute dispatches with, so the type is tried during inference already.
bool SearchAxisType(const NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  if (!ElemwiseType<1, 1>(attrs, in_attrs, out_attrs)) return false;
  return vexil::RealTypeFlagSwitch((*in_attrs)[0], [](auto) { return true; });
}

template <typename Reducer>
void SearchAxisCompute(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                       const Requests& req, const Blobs& outputs) {
  const auto& param = kestro::get<ReduceAxisParam>(attrs.parsed);
  // Not refused earlier: graphs of old versions have such nodes, and their shapes are inferred.
  if (!param.axis) LOG(FATAL) << "Global reduction not supported yet";
  const vexil::Shape<3> shape = Around(*param.axis, inputs[0].shape_);
  vexil::RealTypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    // The reduced axis is left out of this view. With keepdims it has size 1 and does not change
    // the number of elements, so both output shapes fit.
    const auto out = outputs[0].get_with_shape<vexil::cpu, 2, T>(vexil::Shape2(shape[0], shape[2]));
    const auto in = inputs[0].get_with_shape<vexil::cpu, 3, T>(shape);
    // The flag true asks for the position of the extreme and not its value: for [[1, 5, 2], [7, 0,
    // 3]] along axis 1, maximum gives [1, 0] and minimum gives [0, 1].
    Assign(req[0], out, vexil::expr::reduce_with_axis<Reducer, true>(in, 1));
  });
}

// Sets no parser: each use has to add one that stores a ReduceAxisParam in attrs.parsed, because
// the shape function and the computation both read it.
#define REGISTER_SEARCH(name, Reducer)                               \
  ZORBEL_REGISTER_OP(name)                                           \
      .set_attr<zorbel::FInferShape>("FInferShape", ReduceAxisShape) \
      .set_attr<zorbel::FInferType>("FInferType", SearchAxisType)    \
      .set_attr<TAcceptsEmptyInputs>("TAcceptsEmptyInputs", true)    \
      .set_attr<FCompute>("FCompute<cpu>", SearchAxisCompute<Reducer>)

// The gradient is zero because a position is piecewise constant in the data.
#define REGISTER_SEARCH_ALONG_AXIS(name, Reducer)                  \
  REGISTER_SEARCH(name, Reducer)                                   \
      .set_attr_parse_fn(ParamParser<ReduceAxisParam>)             \
      .set_attr<zorbel::FGradient>("FGradient", MakeZeroGradNodes) \
      .add_argument("data", "ndarray-or-symbol", "The input")      \
      .add_arguments(ReduceAxisParam::__MANAGER__()->GetFieldInfo())

REGISTER_SEARCH_ALONG_AXIS("argmax", vexil::red::maximum)
    .describe("Returns the indices of the maximum values along an axis." FROM_HERE);
REGISTER_SEARCH_ALONG_AXIS("argmin", vexil::red::minimum)
    .describe("Returns the indices of the minimum values along an axis." FROM_HERE);

REGISTER_SEARCH("argmax_channel", vexil::red::maximum)
    .set_attr_parse_fn([](NodeAttrs* attrs) {
      // The first braces initialise the base class, followed by axis and keepdims. With axis 1
      // fixed, an array of shape (2, 3, 4) gives positions of shape (2, 4).
      attrs->parsed = ReduceAxisParam{{}, 1, false};
    })
    .add_argument("src", "ndarray-or-symbol", "Source input");

// pick, and batch_take, which picks along the last axis.

int PickAxis(const NodeAttrs& attrs) {
  // Passed to PickOpForward as a template argument, and called by the shape function and by the
  // backward computation, so that all three refuse None alike.
  const auto& param = kestro::get<ReduceAxisParam>(attrs.parsed);
  if (!param.axis) LOG(FATAL) << "axis=None is not supported by pick yet. Must specify an axis.";
  return *param.axis;
}
// For batch_take, which has no parser: attrs must not be read for parameters here.
int LastAxis(const NodeAttrs& attrs) { return -1; }

bool PickOpShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const TShape& ishape = in_attrs->at(0);
  if (ishape.ndim() == 0) return false;
  // Called for its check alone. Without it, None would go on to ReduceAxisShapeImpl and be
  // inferred as a global reduction.
  PickAxis(attrs);
  const TShape shape = ReduceAxisShapeImpl(kestro::get<ReduceAxisParam>(attrs.parsed), ishape);
  AssignShape(out_attrs, 0, shape);
  // The index has the shape of the output, including the axis of size 1 if keepdims is set: data
  // of shape (2, 3) with axis 1 takes an index of shape (2) or (2, 1).
  AssignShape(in_attrs, 1, shape);
  return true;
}

bool BatchTakeOpShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  LOG(INFO) << "batch_take is deprecated. Please use pick instead.";
  CHECK_EQ(in_attrs->size(), 2U) << "BatchTake op requires two inputs";
  // References, so out shows what the assignment to out_attrs below puts there, and the checks see
  // the updated shape.
  const TShape &data = (*in_attrs)[0], &out = out_attrs->at(0);
  // Index and output have the same shape, which is passed on in both directions; neither is
  // derived from the data.
  AssignShape(out_attrs, 0, (*in_attrs)[1]);
  AssignShape(in_attrs, 1, out);
  if (data.ndim() == 0) return false;
  CHECK_GE(data.ndim(), 2U) << "Data array must have at least 2 dimensional";
  if (shape_is_none(data) || shape_is_none(out)) return false;
  // Only the counts are compared, so data of shape (2, 3, 4) takes six indices in whatever shape
  // they come.
  CHECK_EQ(data.ProdShape(0, data.ndim() - 1), out.Size()) << "each row needs one index";
  return true;
}

bool PickOpType(const NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  CHECK_EQ(in_attrs->size(), 2U);
  // Data and output share one type, and either can supply it to the other. The index is fixed to
  // int32 because ForEachPick reads it through an int32_t pointer.
  AssignType(out_attrs, 0, (*in_attrs)[0]);
  AssignType(in_attrs, 0, (*out_attrs)[0]);
  AssignType(in_attrs, 1, vexil::kInt32);
  return !type_is_none((*out_attrs)[0]);
}

/*!
 * \brief Calls body(element of `data`, element of `picked`) for each index. One that is outside the
 *  axis stands for the nearest position.
 */
template <typename T, typename F>
void ForEachPick(int axis, const TBlob& data, const TBlob& index, const TBlob& picked, F&& body) {
  // Pick i belongs to row i / behind and column i % behind. With data of shape (2, 3, 4) and axis
  // 1, pick 6 is row 1, column 2, and starts at element 1 * 3 * 4 + 2 = 14; index 2 moves it on by
  // 2 * 4 to element 22, which is (1, 2, 2).
  const vexil::Shape<3> shape = Around(axis, data.shape_);
  const size_t length = shape[1], behind = shape[2], count = shape[0] * behind;
  // The loops below run up to count without further bounds, so both arrays must have exactly that
  // many elements.
  CHECK(index.Size() == count && picked.Size() == count)
      << "data of shape " << data.shape_ << " does not fit " << index.Size() << " indices and "
      << picked.Size() << " values";
  const int32_t* const indices = index.dptr<int32_t>();
  // Not const, because PickOpBackward passes the gradient it writes to as `data`.
  T *const all = data.dptr<T>(), *const values = picked.dptr<T>();
  // Threads can share the work without locks: two picks differ in row or column, so they never
  // touch the same element of `all` or of `values`.
  kestro::ParallelForMeasured(count, 256, [&](size_t i, size_t end) {
    // Cuts the range where a row ends, as `first` may only step by one within a row. The variable
    // i runs on across the pieces, which therefore have to come in order.
    vexil::expr::ForEachRow(i, end - i, behind, [&](size_t row, size_t column, size_t n) {
      for (T* first = all + row * length * behind + column; n > 0; --n, ++first, ++i) {
        // With length 3, an index of -1 reads position 0 and one of 7 reads position 2. The clamp
        // works in int64_t so that negative indices keep their sign.
        body(first[std::clamp<int64_t>(indices[i], 0, length - 1) * behind], values[i]);
      }
    });
  });
}

template <int (*GetAxis)(const NodeAttrs&)>
void PickOpForward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                   const Requests& req, const Blobs& outputs) {
  // Leaves the output untouched when nobody asked for it.
  if (req[0] == kNullOp) return;
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    ForEachPick<T>(GetAxis(attrs), inputs[0], inputs[1], outputs[0],
                   [add = req[0] == kAddTo](T x, T& out) { out = add ? T(out + x) : x; });
  });
}

void PickOpBackward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                    const Requests& req, const Blobs& outputs) {
  if (req[0] == kNullOp) return;
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    // Only picked places are visited below, so the others need their zero first. A row of three
    // with index 1 and output gradient 5 becomes [0, 5, 0]; with kAddTo the old values stay and 5
    // is added.
    if (req[0] != kAddTo) Elementwise<vexil::op::identity, T>(kWriteTo, outputs[0], T(0));
    // The roles are turned round: the data's gradient stands in for `data` and the output's
    // gradient for `picked`. The clamp is the same as in the forward pass, so a gradient reaches
    // the element that was read.
    ForEachPick<T>(PickAxis(attrs), outputs[0], inputs[1], inputs[0],
                   [](T& igrad, T ograd) { igrad += ograd; });
  });
}

// Returns one entry for each input, in their order: the data's gradient, then zeros for the index.
// Passing on the dict gives _backward_pick the same axis.
std::vector<NodeEntry> PickGradient(const zorbel::NodePtr& node,
                                    const std::vector<NodeEntry>& ograds) {
  const NodeEntry zeros = MakeGradNode("_zeros", node, {}, {})[0];
  // The entry is const, but its node is reached through a pointer, so the new name is also that of
  // the returned entry.
  zeros.node->attrs.name = node->attrs.name + "_index_backward";
  return {
      MakeGradNode("_backward_pick", node, {ograds.at(0), node->inputs.at(1)}, node->attrs.dict)[0],
      zeros};
}

ZORBEL_REGISTER_OP("pick")
    .set_num_inputs(2)
    .set_attr_parse_fn(ParamParser<ReduceAxisParam>)
    .set_attr<zorbel::FListInputNames>("FListInputNames", InputNames({"data", "index"}))
    .set_attr<zorbel::FInferShape>("FInferShape", PickOpShape)
    .set_attr<zorbel::FInferType>("FInferType", PickOpType)
    .set_attr<FCompute>("FCompute<cpu>", PickOpForward<PickAxis>)
    .set_attr<zorbel::FGradient>("FGradient", PickGradient)
    .add_argument("data", "NDArray", "Source input")
    .add_argument("index", "NDArray", "Index array")
    .add_arguments(ReduceAxisParam::__MANAGER__()->GetFieldInfo());

// Needs the parser as well, since PickOpBackward gets its axis from attrs.parsed. Its two inputs
// are the output's gradient and the index, as PickGradient lists them.
REGISTER_BACKWARD("_backward_pick", PickOpBackward)
    .set_num_inputs(2)
    .set_attr_parse_fn(ParamParser<ReduceAxisParam>);

// Shares the type rule and the computation with pick; only the shape rule and the source of the
// axis differ.
ZORBEL_REGISTER_OP("batch_take")
    .describe(R"(Take elements from a data batch.

Given an ``(d0, d1)`` input array, and ``(d0,)`` indices, the output will be a
``(d0,)`` computed by::

  output[i] = input[i, indices[i]]

Examples::

  batch_take([[1,2], [3,4], [5,6]], [0,1,0]) = [1,4,5])" DEFINED_HERE)
    .set_num_inputs(2)
    .set_attr<zorbel::FListInputNames>("FListInputNames", InputNames({"a", "indices"}))
    .set_attr<zorbel::FInferShape>("FInferShape", BatchTakeOpShape)
    .set_attr<zorbel::FInferType>("FInferType", PickOpType)
    .set_attr<FCompute>("FCompute<cpu>", PickOpForward<LastAxis>)
    .add_argument("a", "ndarray-or-symbol", "Input data array")
    .add_argument("indices", "ndarray-or-symbol", "index array");

}  // namespace
}  // namespace op
}  // namespace quorvel
