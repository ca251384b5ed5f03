// Copies of each element, or of a whole array, next to each other. Both broadcast along new axes.
#include <algorithm>

#include "operator/common/operator_common.h"
#include "operator/tensor/broadcast_reduce.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;

/*! \brief The shapes under which the output is a broadcast of the input. */
struct Views {
  // Both shapes have the same number of axes and differ only where a count stands: `in` has 1
  // there and `out` has the count. The forward pass broadcasts from `in` to `out`, and the
  // backward pass sums from `out` to `in`.
  TShape in, out;
};

struct RepeatParam : kestro::Parameter<RepeatParam> {
  int repeats;
  kestro::optional<int> axis;

  KESTRO_DECLARE_PARAMETER(RepeatParam) {
    KESTRO_DECLARE_FIELD(repeats).describe("The number of repetitions for each element.");
    KESTRO_DECLARE_FIELD(axis)
        .set_default(kestro::optional<int>())
        .describe(
            "The axis along which to repeat values. The negative numbers are interpreted counting "
            "from the backward. By default, use the flattened input array, and return a flat "
            "output array.");
  }

  /*! \brief Checks the parameters; returns the number of axes in front of the new one. */
  size_t NewAxis(const TShape& ishape) const {
    // Zero passes and gives an output without elements. OutputShape and ViewsOf call this method
    // first, so neither of them multiplies by a negative count or casts one to unsigned.
    CHECK_GE(repeats, 0) << "repeats cannot be a negative number";
    const int ndims = ishape.ndim();
    // Without an axis, all axes stand in front of the new one, so the copies follow single
    // elements: an input of (2,3) is viewed as (6,1,1).
    if (!axis) return ndims;
    CHECK(*axis >= -ndims && *axis < ndims) << "axis = " << *axis << " out of bounds";
    // Adding ndims before the remainder turns a negative axis into its positive twin. With two
    // axes, -1 gives (-1 + 2) % 2 + 1 = 2, and 0 gives 1. The result is at least 1, so `behind -
    // 1` in OutputShape is a valid index.
    return (*axis + ndims) % ndims + 1;
  }
  TShape OutputShape(const TShape& ishape) const {
    const size_t behind = NewAxis(ishape);
    TShape shape = axis ? ishape : TShape({vexil::ToDimension(ishape.Size())});
    // `behind - 1` is the chosen axis itself; a flattened shape has just axis 0. For an input of
    // (2,2) and two repeats, axis 0 gives (4,2) and no axis gives (8).
    uint32_t& extent = shape[axis ? behind - 1 : 0];
    // The product is formed in 64 bits, so it cannot wrap before it is narrowed to a dimension.
    extent = vexil::ToDimension(uint64_t{extent} * repeats);
    return shape;
  }
  // Folds the axes into three: those up to the chosen one, the new one, and those behind. An input
  // of (2,3) with axis=0 and repeats=2 gives in = (2,1,3) and out = (2,2,3), so the copies of a
  // row lie next to each other.
  Views ViewsOf(const TShape& ishape) const {
    const size_t position = NewAxis(ishape);
    const uint32_t before = vexil::ToDimension(ishape.ProdShape(0, position));
    const uint32_t behind = vexil::ToDimension(ishape.ProdShape(position, ishape.ndim()));
    return {{before, 1, behind}, {before, static_cast<uint32_t>(repeats), behind}};
  }
};

struct TileParam : kestro::Parameter<TileParam> {
  TShape reps;

  KESTRO_DECLARE_PARAMETER(TileParam) {
    KESTRO_DECLARE_FIELD(reps).describe(
        "The number of times for repeating the tensor a. If reps has length d, the result will "
        "have dimension of max(d, a.ndim); If a.ndim < d, a is promoted to be d-dimensional by "
        "prepending new axes. If a.ndim > d, reps is promoted to a.ndim by pre-pending 1's to it.");
  }

  // Multiplies each pair of count and extent from ViewsOf into one dimension. An input of (2,2)
  // with reps=(2,) has the view (1,2,2,2), which gives (2,4).
  TShape OutputShape(const TShape& ishape) const {
    const Views views = ViewsOf(ishape);
    TShape shape(views.out.ndim() / 2);
    for (size_t i = 0; i < shape.ndim(); ++i) {
      shape[i] = vexil::ToDimension(views.out.ProdShape(2 * i, 2 * i + 2));
    }
    // Compacting the views here makes an unsupported number of axes fail during shape inference
    // and not first in the kernel. The merged shapes themselves are dropped.
    if (!shape_is_none(shape)) {
      Views merged;  // for the error, if too many axes are left
      BroadcastReduceShapeCompact(views.out, views.in, &merged.out, &merged.in);
    }
    return shape;
  }
  /*! \brief Each axis follows a new one. Axes and counts are paired from their ends. */
  Views ViewsOf(const TShape& ishape) const {
    // Two axes for each dimension of the longer of the two lists: the even positions hold counts,
    // the odd ones extents.
    const uint32_t ndim = 2 * std::max(ishape.ndim(), reps.ndim());
    TShape in(ndim);
    // Positions that are not written keep the value the constructor gave them. The pairing needs
    // that to be 1, which is what stands in for missing leading axes of the input.
    for (uint32_t i = 1; i <= ishape.ndim(); ++i) in[ndim - 2 * i + 1] = ishape[ishape.ndim() - i];
    TShape out = in;
    // Where `reps` is shorter than the input, `out` keeps the 1 copied from `in`, which has the
    // effect of padding `reps` with leading 1's.
    for (uint32_t i = 1; i <= reps.ndim(); ++i) {
      const uint32_t count = reps[reps.ndim() - i];
      // The entries of a TShape are unsigned, so a count of -1 arrives as 4294967295 and shows its
      // sign only after the cast. Zero is accepted.
      CHECK_GE(static_cast<int32_t>(count), 0) << "reps cannot hold a negative number";
      out[ndim - 2 * i] = count;
    }
    return {in, out};
  }
};

template <typename Param>
bool RepetitionShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const TShape& ishape = in_attrs->at(0);
  // No dimensions means that the input shape is not known yet, so inference has to come back
  // later.
  if (ishape.ndim() == 0) return false;
  AssignShape(out_attrs, 0, kestro::get<Param>(attrs.parsed).OutputShape(ishape));
  return true;
}

bool RepetitionType(const NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  AssignType(out_attrs, 0, in_attrs->at(0));
  // Reads the output type after the line above has had its chance to set it, so that a type known
  // only at the output can reach the input.
  AssignType(in_attrs, 0, (*out_attrs)[0]);
  return true;
}

template <typename Param>
void RepetitionForward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                       const Requests& req, const Blobs& outputs) {
  const Views views = kestro::get<Param>(attrs.parsed).ViewsOf(inputs[0].shape_);
  // The output is seen through `views.out` without moving data. Its elements already lie in the
  // right order, because the view only splits or joins neighbouring axes.
  BroadcastComputeImpl(req[0], outputs[0].reshape(views.out), inputs[0], views.in);
}

template <typename Param>
void RepetitionBackward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                        const Requests& req, const Blobs& outputs) {
  // The data's shape is that of outputs[0] here, since inputs[0] is the gradient of the larger,
  // repeated array. Summing over the new axes gives a source element the gradients of all its
  // copies: repeat([x,y], repeats=2) with gradient [1,2,3,4] yields [3,7].
  const Views views = kestro::get<Param>(attrs.parsed).ViewsOf(outputs[0].shape_);
  ReduceAxesComputeImpl<vexil::red::sum>(req[0], outputs[0], inputs[0].reshape(views.out),
                                         views.in);
}

// `name` must be a string literal, since it is joined to the "_backward_" prefix. Both operators
// parse the same Param, because both kernels rebuild the views from it.
#define REGISTER_REPETITION(name, Param)                                                \
  REGISTER_BACKWARD("_backward_" name, RepetitionBackward<Param>)                       \
      .set_attr_parse_fn(ParamParser<Param>);                                           \
  ZORBEL_REGISTER_OP(name)                                                              \
      .set_attr_parse_fn(ParamParser<Param>)                                            \
      .set_attr<zorbel::FListInputNames>("FListInputNames", InputNames({"data"}))       \
      .set_attr<zorbel::FInferShape>("FInferShape", RepetitionShape<Param>)             \
      .set_attr<zorbel::FInferType>("FInferType", RepetitionType)                       \
      .set_attr<FCompute>("FCompute<cpu>", RepetitionForward<Param>)                    \
      .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"_backward_" name}) \
      .add_argument("data", "ndarray-or-symbol", "Input data array")                    \
      .add_arguments(Param::__MANAGER__()->GetFieldInfo())

REGISTER_REPETITION("repeat", RepeatParam).describe(R"(Repeat elements of an array.

By default the input is flattened to one dimension, and then each element is repeated::

  x = [[1,2], [3,4]]

  repeat(x, repeats=2) = [1,1,2,2,3,3,4,4]

An axis may be chosen instead. A negative one is counted from the back::

  repeat(x, repeats=2, axis=0) = [[1,2], [1,2], [3,4], [3,4]]
  repeat(x, repeats=2, axis=-1) = [[1,1,2,2], [3,3,4,4]])" DEFINED_HERE);

REGISTER_REPETITION("tile", TileParam).describe(R"(Repeat the whole array by multiple times.

For ``reps`` of length *d* and an input of *n* dimensions there are three cases:

- **n=d**. Dimension *i* is repeated ``reps[i]`` times::

    x = [[1,2], [3,4]]

    tile(x, reps=(2,2)) = [[1,2,1,2], [3,4,3,4], [1,2,1,2], [3,4,3,4]]

- **n>d**. ``reps`` is padded with leading 1’s, so that ``(2,)`` stands for ``(1,2)``::

    tile(x, reps=(2,)) = [[1,2,1,2], [3,4,3,4]]

- **n<d**. The input gets new leading axes, so that a ``(2,2)`` array is tiled as a ``(1,2,2)`` one::

    tile(x, reps=(2,1,2)) = [[[1,2,1,2], [3,4,3,4]], [[1,2,1,2], [3,4,3,4]]])" DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
