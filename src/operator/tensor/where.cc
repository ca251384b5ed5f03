// Elements from one array or another, by a condition.
#include <vexil/expression.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;
using zorbel::NodeEntry;

// The order matches the names in FListInputNames. The gradient operator has its own order and does
// not use these for its inputs.
enum Input { kCondition, kX, kY };

// What is known of the shape travels from x to y to the output, and the output's shape is then
// copied back to both inputs. Only after that is the condition compared with it.
bool WhereOpShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  CHECK_EQ(in_attrs->size(), 3U) << "where operator takes 3 arguments (" << in_attrs->size()
                                 << " given)";
  AssignShape(in_attrs, kY, (*in_attrs)[kX]);
  AssignShape(out_attrs, 0, (*in_attrs)[kY]);
  const TShape& common = (*out_attrs)[0];
  (*in_attrs)[kX] = (*in_attrs)[kY] = common;
  // The condition has one of two forms, so that the data says nothing about one that is unknown.
  const TShape& condition = (*in_attrs)[kCondition];
  // A shape without dimensions counts as unknown, so inference stays unfinished and can be
  // repeated once more is known.
  if (condition.ndim() == 0 || common.ndim() == 0) return false;
  // Data of shape (4, 3) accepts a condition of shape (4), which chooses rows, or (4, 3). For data
  // with one axis both forms are the same, and the other branch handles it.
  if (condition.ndim() == 1 && common.ndim() > 1) {
    // A length of 0 on one side only leaves inference unfinished instead of being reported as a
    // mismatch.
    if (condition[0] == 0 || common[0] == 0) return condition[0] == common[0];
    AssignShape(in_attrs, kCondition, TShape({common[0]}));
  } else {
    AssignShape(in_attrs, kCondition, common);
  }
  return true;
}

// x, y and the output share one type, passed along as in WhereOpShape. The condition's type is
// left alone, since Where dispatches on it separately.
bool WhereOpType(const NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  CHECK_EQ(in_attrs->size(), 3U) << "where operator takes 3 arguments (" << in_attrs->size()
                                 << " given)";
  AssignType(in_attrs, kY, (*in_attrs)[kX]);
  AssignType(out_attrs, 0, (*in_attrs)[kY]);
  (*in_attrs)[kX] = (*in_attrs)[kY] = (*out_attrs)[0];
  return !type_is_none((*out_attrs)[0]);
}

struct Select {
  template <typename C, typename T>
  static T Map(C condition, T a, T b) {
    // The comparison is made in the condition's own type, so 0.5 counts as true and is not first
    // cut down to 0.
    return condition != C(0) ? a : b;
  }
};

/*! \brief out = condition ? a : b for long rows, of which only the chosen one is read. */
template <typename T, typename C, typename A, typename B>
void ChooseRows(bool add, size_t rows, size_t columns, T* out, const C* condition, A a, B b) {
  // The elements are divided among threads without regard to rows, so a thread's range may begin
  // or end inside a row. ForEachRow cuts it into pieces that each lie in one row.
  vexil::loop::InParallel(rows * columns, [&](size_t i, size_t end) {
    vexil::expr::ForEachRow(i, end - i, columns, [&](size_t row, size_t, size_t n) {
      const auto copy = [&](auto source) {
        // An array has to be read from the same position as the output is written; a plain number
        // has no position and is passed on as it is.
        if constexpr (std::is_pointer_v<decltype(source)>) source += i;
        vexil::Map<vexil::op::identity>(add, n, out + i, source);
      };
      // The condition is tested once for a piece of n elements instead of once for each element.
      condition[row] != C(0) ? copy(a) : copy(b);
      // i is captured by reference, so the next piece is written and read right behind this one.
      i += n;
    });
  });
}

/*! \brief out = condition ? a : b, of blobs or numbers. A short condition chooses rows. */
template <typename T, typename A, typename B>
void Where(OpReqType req, const TBlob& out, const TBlob& condition, const A& a, const B& b) {
  if (req == kNullOp) return;
  const size_t size = out.Size(), rows = condition.Size();
  // The test for 0 comes first because the remainder by 0 is undefined. An empty condition is
  // therefore refused unless nothing was requested.
  CHECK(rows != 0 && size % rows == 0)
      << "a condition of " << rows << " elements does not fit data of " << size;
  // Each element of the condition is repeated size / rows times. With 6 elements and 2 rows the
  // positions read are 0, 0, 0, 1, 1, 1; with equal sizes they simply count up.
  vexil::Positions positions;
  positions.Add(size / rows, 0);
  positions.Add(rows, 1);
  vexil::TypeFlagSwitch(condition.type_flag_, [&](auto type) {
    using C = decltype(type);
    // Copying whole rows pays off only if they are long; shorter ones are chosen element by
    // element below.
    if (size / rows >= vexil::loop::kChunk) {
      return ChooseRows(req == kAddTo, rows, size / rows, out.dptr<T>(), condition.dptr<C>(),
                        Elements<T>(a, size), Elements<T>(b, size));
    }
    vexil::Map<Select>(req == kAddTo, size, out.dptr<T>(),
                       vexil::Strided<C>{condition.dptr<C>(), positions}, Elements<T>(a, size),
                       Elements<T>(b, size));
  });
}

void WhereOpForward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                    const Requests& req, const Blobs& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    Where<decltype(type)>(req[0], outputs[0], inputs[kCondition], inputs[kX], inputs[kY]);
  });
}

void WhereOpBackward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                     const Requests& req, const Blobs& outputs) {
  const TBlob &ograd = inputs[0], &condition = inputs[1];
  vexil::TypeFlagSwitch(ograd.type_flag_, [&](auto type) {
    using T = decltype(type);
    // The gradient goes to the input that was chosen and the other one gets zero. A condition of
    // [1, 0] and an output gradient of [5, 7] give x [5, 0] and y [0, 7].
    Where<T>(req[0], outputs[0], condition, ograd, T(0));
    Where<T>(req[1], outputs[1], condition, T(0), ograd);
  });
}

std::vector<NodeEntry> WhereGradient(const zorbel::NodePtr& node,
                                     const std::vector<NodeEntry>& ograds) {
  // The order of these two inputs is what WhereOpBackward reads: the output's gradient, then the
  // condition. The values of x and y are not needed.
  const std::vector<NodeEntry> data = MakeGradNode(
      "_backward_where", node, {ograds.at(0), node->inputs.at(kCondition)}, node->attrs.dict);
  // The result has one entry for each input of the node, in their order. The condition gets zeros,
  // as the output does not change smoothly with it.
  return {MakeZeroGradNodes(node, ograds)[kCondition], data[0], data[1]};
}

ZORBEL_REGISTER_OP("where")
    .describe(R"(Return the elements of x where the condition is not zero, and those of y elsewhere.

x and y have the same shape and type. The condition, of any type, has that shape as well, or is a
vector with an element for each position of their first axis, which then chooses a whole row.)" FROM_HERE)
    .set_num_inputs(3)
    .set_attr<zorbel::FListInputNames>("FListInputNames", InputNames({"condition", "x", "y"}))
    .set_attr<zorbel::FInferShape>("FInferShape", WhereOpShape)
    .set_attr<zorbel::FInferType>("FInferType", WhereOpType)
    .set_attr<FCompute>("FCompute<cpu>", WhereOpForward)
    .set_attr<zorbel::FGradient>("FGradient", WhereGradient)
    .add_argument("condition", "NDArray", "Chooses between x and y")
    .add_argument("x", "NDArray", "The values where the condition is not zero")
    .add_argument("y", "NDArray", "The values where the condition is zero");

REGISTER_BACKWARD("_backward_where", WhereOpBackward).set_num_inputs(2).set_num_outputs(2);

}  // namespace
}  // namespace op
}  // namespace quorvel
