// The first elements along an axis in the order of their values, or all of them.
#include <vexil/view.h>

#include <algorithm>
#include <atomic>
#include <cmath>

#include "operator/common/elemwise.h"
#include "operator/kernel/ranking.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;
using zorbel::NodeEntry;
using zorbel::NodePtr;

// Serves topk, sort and argsort with one kernel, since the parameters of the latter two are turned
// into a TopKParam. ParseTopKParam reads a shape and these parameters into a Selection, and shape
// inference, the forward pass and the backward pass go by that same result. The forward pass ranks
// rows that have the chosen axis last, collects the results in a workspace and then swaps the axes
// back into the outputs. When values are returned, the positions are a further output, by which
// the backward pass adds the output's gradient to the elements it came from.
enum ReturnType { kReturnValue, kReturnIndices, kReturnMask, kReturnBoth };

struct TopKParam : kestro::Parameter<TopKParam> {
  // Without a value the array is taken as one flat row, which differs from the default of -1, the
  // last axis.
  kestro::optional<int> axis;
  int k, ret_typ;
  bool is_ascend;

  KESTRO_DECLARE_PARAMETER(TopKParam) {
    KESTRO_DECLARE_FIELD(axis).set_default(-1).describe(
        "Axis along which to choose the top k indices. If not given, the flattened array is used. "
        "Default is -1.");
    KESTRO_DECLARE_FIELD(k).set_default(1).describe(
        "Number of top elements to select, should be always smaller than or equal to the element "
        "number in the given axis. A global sort is performed if set k < 1.");
    KESTRO_DECLARE_FIELD(ret_typ)
        .set_default(kReturnIndices)
        .add_enum("value", kReturnValue)
        .add_enum("indices", kReturnIndices)
        .add_enum("mask", kReturnMask)
        .add_enum("both", kReturnBoth)
        .describe(
            "The return type. \"value\" means returning the top k values, \"indices\" means "
            "returning the indices of the top k values, \"mask\" means to return a mask array "
            "containing 0 and 1. 1 means the top k values. \"both\" means to return both value and "
            "indices.");
    KESTRO_DECLARE_FIELD(is_ascend).set_default(false).describe(
        "Whether to choose k largest or k smallest. Top K largest elements will be chosen if set "
        "to false.");
  }

  /*! \brief If so, the positions are a second output, which the gradient needs. */
  bool ReturnsValues() const { return ret_typ == kReturnValue || ret_typ == kReturnBoth; }
  // TopKShape and TopK are templates over the parameter type and call this on whichever type the
  // operator was parsed into.
  TopKParam AsTopK() const { return *this; }
};

/*! \brief The parameters of "sort" and "argsort", which are a topk of all elements. */
template <ReturnType ret_typ>
struct SortingParam : kestro::Parameter<SortingParam<ret_typ>> {
  kestro::optional<int> axis;
  bool is_ascend;

  KESTRO_DECLARE_PARAMETER(SortingParam) {
    KESTRO_DECLARE_FIELD(axis).set_default(-1).describe(
        ret_typ == kReturnValue
            ? "Axis along which to choose sort the input tensor. If not given, the flattened array "
              "is used. Default is -1."
            : "Axis along which to sort the input tensor. If not given, the flattened array is "
              "used. Default is -1.");
    KESTRO_DECLARE_FIELD(is_ascend).set_default(true).describe(
        "Whether sort in ascending or descending order.");
  }

  // Fills TopKParam by position, the base class first, so it must follow the order in which the
  // fields are declared there. The 0 for k makes ParseTopKParam choose the whole axis.
  TopKParam AsTopK() const { return {{}, axis, 0, ret_typ, is_ascend}; }
};
using SortParam = SortingParam<kReturnValue>;
using ArgSortParam = SortingParam<kReturnIndices>;

/*! \brief An input as (before, element_num, behind), of whose middle axis k elements are chosen. */
struct Selection {
  uint32_t before = 1, element_num = 0, behind = 1, k = 0;
  TShape target_shape = {};

  // Widened before the multiplication, as the product of two 32-bit numbers may not fit in 32
  // bits.
  size_t batch_size() const { return size_t{before} * behind; }
  /*! \brief An array that has `length` elements along the axis. */
  vexil::Tensor<vexil::cpu, 3, float> Along(const TBlob& blob, uint32_t length) const {
    return blob.get_with_shape<vexil::cpu, 3, float>(vexil::Shape3(before, length, behind));
  }
  void CheckPositionsFit() const {
    // A float has 24 significant bits, so whole numbers are exact up to 2^24 = 16777216, while
    // 16777217 would be rounded. The last position along an axis of 2^24 elements is 16777215 and
    // still fits.
    CHECK_LE(element_num, 1U << 24) << "float32 cannot hold the positions along so long an axis";
  }
};

/*! \brief While `element_num` is 0, which may mean unknown, nothing is chosen. */
Selection ParseTopKParam(const TShape& src_shape, const TopKParam& param) {
  Selection s;
  int axis = 0;
  if (param.axis) {
    const int ndim = src_shape.ndim();
    // A negative axis counts from the end: with 3 dimensions, -1 becomes 2, while -4 becomes -1
    // and is refused.
    axis = *param.axis < 0 ? *param.axis + ndim : *param.axis;
    CHECK(axis >= 0 && axis < ndim)
        << "Invalid axis! axis should be between 0 and " << ndim << ", found axis=" << axis;
    // The axes in front are multiplied into one, and so are those behind: (2, 3, 4, 5) with axis 1
    // becomes (2, 3, 20).
    const vexil::Shape<3> flat = src_shape.FlatTo3D(axis, axis);
    s = {flat[0], flat[1], flat[2]};
  } else if (src_shape.ndim() != 0) {
    s.element_num = vexil::ToDimension(src_shape.Size());
  }
  if (s.element_num == 0) return s;
  // k is compared while still signed, so a negative one means the whole axis and not a huge
  // unsigned number.
  s.k = param.k < 1 ? s.element_num : param.k;
  CHECK(s.k <= s.element_num) << "k must be smaller than " << s.element_num << ", get k = " << s.k;
  // With an axis, the source's shape is kept but for k along that axis. Flattened results have one
  // dimension, which is the 0 that `axis` still holds. A mask keeps the source's shape either way.
  // For a source of (2, 3) and k = 2, axis 1 gives (2, 2), no axis gives (2), and a mask gives (2,
  // 3).
  s.target_shape = param.axis || param.ret_typ == kReturnMask ? src_shape : TShape(1);
  if (param.ret_typ != kReturnMask) s.target_shape[axis] = s.k;
  return s;
}

template <typename Param>
bool TopKShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const TopKParam param = kestro::get<Param>(attrs.parsed).AsTopK();
  const Selection s = ParseTopKParam(in_attrs->at(0), param);
  if (s.element_num == 0) return false;
  // Values alone may come from a longer axis, since their positions are a hidden output for the
  // gradient, and TopKBackward makes this check itself. A mask holds no positions.
  if (param.ret_typ == kReturnIndices || param.ret_typ == kReturnBoth) s.CheckPositionsFit();
  for (size_t i = 0; i < out_attrs->size(); ++i) AssignShape(out_attrs, i, s.target_shape);
  return true;
}

bool TopKType(const NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  if (!SameType(attrs, in_attrs, out_attrs)) return false;
  CheckFloat32((*in_attrs)[0]);
  return true;
}

/*! \brief Writes the results of a row: its mask, or else the positions and, if asked, the values.
 */
void WriteRow(const TopKParam& param, const Selection& s, const float* row,
              const Ranking::Key* keys, float* first, float* positions) {
  if (param.ret_typ == kReturnMask) {
    std::fill_n(first, s.element_num, 0.0f);
    for (size_t i = 0; i < s.k; ++i) first[Ranking::Position(keys[i])] = 1;
    return;
  }
  kestro::ParallelFor(s.k, 65536, [&](size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) positions[i] = Ranking::Position(keys[i]);
    // With indices alone there is one output, and `first` and `positions` point to the same
    // memory, so values written here would destroy the positions.
    if (!param.ReturnsValues()) return;
    for (size_t i = begin; i < end; ++i) first[i] = row[Ranking::Position(keys[i])];
  });
}

template <typename Param>
void TopK(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs, const Requests& req,
          const Blobs& outputs) {
  using Rows = vexil::Tensor<vexil::cpu, 3, float>;
  const TopKParam param = kestro::get<Param>(attrs.parsed).AsTopK();
  const Selection s = ParseTopKParam(inputs[0].shape_, param);
  const size_t batch = s.batch_size(), size = batch * s.element_num;
  const uint32_t width = param.ret_typ == kReturnMask ? s.element_num : s.k;
  // Each worker has room for the keys of one row, and takes rows as they come.
  constexpr size_t kWorthAThread = 8192;
  // One thread for each full 8192 elements and one more, up to the limit: 20000 elements give
  // 20000 / 8192 + 1 = 3.
  const size_t threads = std::min<size_t>(kestro::MaxThreads(), size / kWorthAThread + 1);
  const size_t workers = std::min(threads, batch);
  // Threads beyond the number of rows are shared out among the workers, rounded up: 8 threads and
  // 3 rows make 3 workers, with 7 / 3 + 1 = 3 threads for a ranking.
  const Ranking ranking(s.element_num, s.k, param.is_ascend, (threads - 1) / workers + 1);
  const size_t room = ranking.Space() + 16;  // so that workers share no line of the cache

  // The workspace holds the keys, and then the results and the data with the axis last.
  const size_t results_size = outputs.size() * batch * width;
  // The request is counted in keys. Floats go two to a key, rounded up, so 5 floats take 3 keys;
  // this needs a key to be at least as large as two floats. Room for a copy of the data is added
  // under the same condition, behind > 1, under which the copy is made below.
  Ranking::Key* const keys = ctx.requested[0].get_space<Ranking::Key>(
      workers * room + (results_size + (s.behind > 1 ? size : 0) + 1) / 2);
  float* const results = reinterpret_cast<float*>(keys + workers * room);
  const float* data = s.Along(inputs[0], s.element_num).dptr_;
  // With nothing behind the axis, the elements of a row already lie side by side and the input is
  // read in place. Otherwise they are `behind` apart and are first copied together.
  if (s.behind > 1) {
    const Rows rows(results + results_size, vexil::Shape3(s.before, s.behind, s.element_num));
    rows = vexil::expr::swapaxis<1, 2>(s.Along(inputs[0], s.element_num));
    data = rows.dptr_;
  }

  // This is the block of the last output: the second one when values are returned, and otherwise
  // the first, where `results` begins too.
  float* const positions = results + results_size - batch * width;
  // Small pieces even out rows that take unequal time: 1000 rows and 4 workers give 1000 / 64 = 15
  // rows at once. The minimum of 1 matters, as a step of 0 would leave the counter where it is and
  // the loop would not end.
  const size_t piece = std::max<size_t>(1, batch / (16 * workers));
  std::atomic<size_t> next{0};
  kestro::ParallelFor(workers, 1, [&](size_t worker, size_t) {
    for (size_t begin; (begin = next.fetch_add(piece)) < batch;) {
      for (size_t i = begin; i < std::min(batch, begin + piece); ++i) {
        const float* const row = data + i * s.element_num;
        // The worker's keys are overwritten by its next row, so WriteRow has to use them first.
        ranking.Rank(row, keys + worker * room);
        WriteRow(param, s, row, keys + worker * room, results + i * width, positions + i * width);
      }
    }
  });

  for (size_t i = 0; i < outputs.size(); ++i) {
    // For values alone the caller does not see the positions and may not request them, yet
    // TopKBackward reads them. They are therefore written whatever req says.
    const bool hidden = i == 1 && param.ret_typ == kReturnValue;
    const Rows rows(results + i * batch * width, vexil::Shape3(s.before, s.behind, width));
    Assign(hidden ? kWriteTo : req[i], s.Along(outputs[i], width),
           vexil::expr::swapaxis<1, 2>(rows));
  }
}

// Takes the output's gradient, the values and the positions, in the order set by MakeTopKGradNode,
// and does not read the values. It serves sort as well, whose gradient node carries the parameters
// of a topk.
void TopKBackward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                  const Requests& req, const Blobs& outputs) {
  const auto& param = kestro::get<TopKParam>(attrs.parsed);
  CHECK(param.ReturnsValues());
  if (req[0] == kNullOp) return;
  const Selection s = ParseTopKParam(outputs[0].shape_, param);
  s.CheckPositionsFit();
  const auto igrad = s.Along(outputs[0], s.element_num);
  const float* const ograd = s.Along(inputs[0], s.k).dptr_;
  const float* const positions = s.Along(inputs[2], s.k).dptr_;
  // The positions may be an output, which callers can overwrite.
  kestro::ParallelForMeasured(inputs[2].Size(), 4096, [&](size_t i, size_t end) {
    for (; i < end; ++i) {
      const float p = positions[i];
      // NaN fails the first comparison and 1.5 the last. The cast to an index below relies on this
      // check, which runs before the gradient is changed.
      CHECK(p >= 0 && p < s.element_num && p == std::trunc(p))
          << p << " is no position along an axis of " << s.element_num << " elements";
    }
  });
  // Elements that were not chosen get a gradient of 0, and the loops below just add to what is
  // there.
  if (req[0] != kAddTo) igrad = 0.0f;
  const size_t behind = s.behind;
  kestro::ParallelForMeasured(s.batch_size(), 16, [&](size_t begin, size_t end) {
    vexil::expr::ForEachRow(begin, end - begin, behind, [&](size_t row, size_t column, size_t n) {
      float* const first = igrad[row].dptr_ + column;
      // Consecutive choices for a column are `behind` apart: with k = 2, behind = 3, row 1 and
      // column 2, `at` is 1 * 2 * 3 + 2 = 8 and then 11. The inner loop runs over neighbouring
      // columns, so that memory is read in order.
      for (size_t j = 0, at = row * s.k * behind + column; j < s.k; ++j, at += behind) {
        for (size_t i = 0; i < n; ++i) {
          first[static_cast<uint32_t>(positions[at + i]) * behind + i] += ograd[at + i];
        }
      }
    });
  });
}

std::vector<NodeEntry> MakeTopKGradNode(const NodePtr& node, const std::vector<NodeEntry>& ograds,
                                        const std::unordered_map<std::string, std::string>& dict) {
  return MakeGradNode("_backward_topk", node, {ograds.at(0), {node, 0, 0}, {node, 1, 0}}, dict);
}

std::vector<NodeEntry> TopKGradient(const NodePtr& node, const std::vector<NodeEntry>& ograds) {
  return kestro::get<TopKParam>(node->attrs.parsed).ReturnsValues()
             ? MakeTopKGradNode(node, ograds, node->attrs.dict)
             : MakeZeroGradNodes(node, ograds);
}

// The node is a topk of the whole axis, so what sort leaves implicit is spelled out. The direction
// must be passed on, as the two operators have opposite defaults; the axis is copied if given,
// since both default to -1.
std::vector<NodeEntry> SortGradient(const NodePtr& node, const std::vector<NodeEntry>& ograds) {
  const bool is_ascend = kestro::get<SortParam>(node->attrs.parsed).is_ascend;
  std::unordered_map<std::string, std::string> dict = {
      {"k", "0"}, {"ret_typ", "value"}, {"is_ascend", is_ascend ? "1" : "0"}};
  if (node->attrs.dict.count("axis")) dict["axis"] = node->attrs.dict.at("axis");
  return MakeTopKGradNode(node, ograds, dict);
}

// The parser has to store the same Param that TopKShape and TopK ask for, which is why one macro
// argument sets the three.
#define REGISTER_ORDERING(name, Param, gradient)                      \
  ZORBEL_REGISTER_OP(name)                                            \
      .set_attr_parse_fn(ParamParser<Param>)                          \
      .set_attr<zorbel::FInferShape>("FInferShape", TopKShape<Param>) \
      .set_attr<zorbel::FInferType>("FInferType", TopKType)           \
      .set_attr<FCompute>("FCompute<cpu>", TopK<Param>)               \
      .set_attr<zorbel::FGradient>("FGradient", gradient)             \
      .set_attr<FResourceRequest>("FResourceRequest", TempSpace)      \
      .add_argument("src", "ndarray-or-symbol", "Source input")       \
      .add_arguments(Param::__MANAGER__()->GetFieldInfo())

REGISTER_ORDERING("topk", TopKParam, TopKGradient)
    .describe(R"(Return the top *k* elements in an array.

Examples::

  x = [[ 0.3,  0.2,  0.4],
       [ 0.1,  0.3,  0.2]]

  // return the index of the largest element on last axis
  topk(x) = [[ 2.],
             [ 1.]]

  // return the value of the top-2 elements on last axis
  topk(x, ret_typ='value', k=2) = [[ 0.4,  0.3],
                                   [ 0.3,  0.2]]

  // flatten and then return both index and value
  topk(x, ret_typ='both', k=2, axis=None) = [ 0.4,  0.3], [ 2.,  0.]

)" DEFINED_HERE)
    .set_num_outputs([](const NodeAttrs& attrs) -> uint32_t {
      return kestro::get<TopKParam>(attrs.parsed).ReturnsValues() ? 2 : 1;
    })
    .set_attr<zorbel::FNumVisibleOutputs>("FNumVisibleOutputs", [](const NodeAttrs& attrs) {
      // A topk of values has two outputs but shows one; the hidden one holds the positions.
      return kestro::get<TopKParam>(attrs.parsed).ret_typ == kReturnBoth ? 2 : 1;
    });

REGISTER_BACKWARD("_backward_topk", TopKBackward)
    .set_num_inputs(3)
    .set_attr_parse_fn(ParamParser<TopKParam>);

REGISTER_ORDERING("sort", SortParam, SortGradient)
    .describe(R"(Return a sorted copy of an array.

Examples::

  x = [[ 1, 4],
       [ 3, 1]]

  // sort along the last axis
  sort(x) = [[ 1.,  4.],
             [ 1.,  3.]]

  // flatten and then sort
  sort(x, axis=None) = [ 1.,  1.,  3.,  4.]

  // sort long the first axis
  sort(x, axis=0) = [[ 1.,  1.],
                     [ 3.,  4.]]

  // in a descend order
  sort(x, is_ascend=0) = [[ 4.,  1.],
                          [ 3.,  1.]]

)" DEFINED_HERE)
    .set_num_outputs(2)
    .set_attr<zorbel::FNumVisibleOutputs>("FNumVisibleOutputs", [](const NodeAttrs&) { return 1; });

REGISTER_ORDERING("argsort", ArgSortParam, MakeZeroGradNodes)
    .describe(R"(Returns the indices that can sort an array.

Examples::

  x = [[ 0.3,  0.2,  0.4],
       [ 0.1,  0.3,  0.2]]

  // sort along axis -1
  argsort(x) = [[ 1.,  0.,  2.],
                [ 0.,  2.,  1.]]

  // sort along axis 0
  argsort(x, axis=0) = [[ 1.,  0.,  1.]
                        [ 0.,  1.,  0.]]

  // flatten and then sort
  argsort(x, axis=None) = [ 3.,  1.,  5.,  0.,  4.,  2.]
)" DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
