/*
 * Checks how arrays are folded along axes and broadcast along them, together with the gradients.
 * Many tests feed tables of inputs and expected results to the operator checks, for chosen element
 * types where rounding or wrapping matters. Others call registered functions or the reduction
 * templates directly, to reach partly known shapes, large counts and write requests. Throughout,
 * an extent of 0 means unknown during inference but an empty axis when data is folded.
 */
#include "operator/tensor/reduce.h"

#include <vector>

#include "operator/check_operators.h"
#include "testing.h"

namespace quorvel {
namespace op {
namespace {

using vexil::half_t;

/*! \brief One dimension that begins with some values and goes on with `rest`. */
Values Padded(std::vector<double> values, uint32_t size, double rest) {
  // resize also cuts, so size must be no smaller than the number of given values.
  values.resize(size, rest);
  return {{size}, values};
}

// Axes may come in any order, as (2,0) does. With keepdims a repeated axis counts once: (1,1) on
// the cube starts with 1 + 3 = 4. Without keepdims a repeated axis is refused, as
// RefusesInInference shows.
TEST(ReduceAxes, FoldsAnyAxes) {
  const char* const matrix = "(2,3) 1 2 3 6 5 4";
  const char* const cube = "(2,2,2) 1 2 3 4 8 7 6 5";
  CheckOperatorsInAllTypes({
      {"sum", "", {matrix}, {"21"}},
      {"sum", "keepdims=1", {matrix}, {"(1,1) 21"}},
      {"sum", "axis=(0,1)", {matrix}, {"21"}},
      {"sum", "axis=0", {matrix}, {"7 7 7"}},
      {"sum_axis", "axis=1 keepdims=1", {matrix}, {"(2,1) 6 15"}},
      {"sum", "axis=(2,0)", {cube}, {"18 18"}},
      {"sum", "axis=(1,1) keepdims=1", {cube}, {"(2,1,2) 4 6 14 12"}},
      {"sum", "axis=1", {"(2,1) 3 4"}, {"3 4"}},
      {"sum", "axis=(0,1,2)", {"(2,3,2,1,2,1,2) 1"}, {"(1,2,1,2) 12"}},
      {"mean", "axis=1", {matrix}, {"2 5"}},
      {"mean", "axis=1", {cube}, {"(2,2) 2 3 7 6"}},
      {"mean", "axis=0", {"(1,2) 3 4"}, {"3 4"}},
      {"prod", "axis=0", {matrix}, {"6 10 12"}},
      {"prod", "axis=1", {matrix}, {"6 120"}},
      {"nanprod", "axis=1", {cube}, {"(2,2) 3 8 48 35"}},
      {"nansum", "axis=1", {matrix}, {"6 15"}},
      {"max", "", {matrix}, {"6"}},
      {"max_axis", "axis=(0,2)", {cube}, {"8 6"}},
      {"min", "axis=1", {matrix}, {"1 4"}},
      {"min_axis", "axis=0 keepdims=1", {matrix}, {"(1,3) 1 2 3"}},
  });
  for (const char* op : {"sum", "mean", "prod", "nanprod"}) {
    // The folded axes 0, 2 and 4 alternate with kept ones, so no neighbours can merge and the
    // reduction has to handle five separate dimensions.
    CheckOperators<double, float>({{op, "axis=(0,2,4)", {"(2,3,2,2,2)"}, {}}});
  }
}

// Results wrap or round as the element type does: 200 + 100 = 300 becomes 44 in uint8, and 200 * 2
// = 400 becomes 144. In half precision 2048 + 1 rounds back to 2048, and 256 * 256 passes the
// largest finite value, so the later factor 1/256 cannot bring the infinity back.
TEST(ReduceAxes, KeepsTheArithmeticOfTheElementType) {
  CheckOperators<uint8_t>({
      {"sum", "", {"200 100"}, {"44"}},
      {"prod", "", {"200 2"}, {"144"}},
  });
  // The sum -7 divided by 2 is cut toward zero, giving -3.
  CheckOperators<int32_t>({{"mean", "", {"-3 -4"}, {"-3"}}});
  CheckOperators<half_t>({
      {"nansum", "", {"2048 1 nan 1"}, {"2048"}, NoGradient()},
      {"prod", "", {"256 256 0.00390625"}, {"inf"}, NoGradient()},
  });
}

// Neither the count nor the sum may pass through the element type. In uint8 a count of 300 would
// become 44 and turn 200 / 300 = 0 into 4, and a count of 256 would become 0 and divide by zero.
// Three times 2000000000 likewise exceeds int32. The gradients are 0 because 1/256 is cut to an
// integer.
TEST(Mean, DividesByCountsThatTheElementTypeCannotHold) {
  CheckOperators<uint8_t>({
      {"mean", "", {"200 200"}, {"200"}},
      {"mean", "", {Padded({200}, 300, 0)}, {"0"}},
      {"mean", "", {"(256) 255"}, {"255"}, GradientIs({"(256) 0"})},
      {"mean", "", {"(257) 255"}, {"255"}, GradientIs({"(257) 0"})},
  });
  CheckOperators<int32_t>({{"mean", "", {"(3) 2000000000"}, {"2000000000"}}});
  // 70000 lies above the half precision maximum of 65504 and would become infinity, giving 0; the
  // true 35008 / 70000 rounds to 0.5.
  CheckOperators<half_t>({{"mean", "", {Padded({35008}, 70000, 0)}, {"0.5"}, NoGradient()}});
}

TEST(Mean, SharesAGradientAmongMoreElementsThanHalfPrecisionCounts) {
  zorbel::NodeAttrs attrs;
  AxesParamParser(&attrs);
  half_t ograd = 1.0f;
  std::vector<half_t> igrad(70000);
  const auto& backward =
      zorbel::Op::GetAttr<FCompute>("FCompute<cpu>")[zorbel::Op::Get("_backward_mean")];
  // The lambda holds attrs by reference, so the second run sees the axes parsed again below.
  const auto run = [&] {
    backward(attrs, {}, {{&ograd, {1}, vexil::cpu::kDevMask, vexil::kFloat16}}, {kWriteTo},
             {{igrad.data(), {70000}, vexil::cpu::kDevMask, vexil::kFloat16}});
  };
  run();
  // 1/70000 is subnormal in half precision, where neighbouring values lie 2^-24 apart, so the
  // tolerance is one such step.
  EXPECT_NEAR(igrad.back(), 1 / 70000.0, 0x1p-24);
  // A node that was loaded may name other axes than its forward node.
  attrs.dict["axis"] = "1";
  AxesParamParser(&attrs);
  EXPECT_ERROR(run(), "Reduction axis 1 Exceeds input dimensions (70000,)");
}

// Regrouping the factors would change these results. A zero followed by 99 tens stays 0, while
// multiplying the tens first overflows float32 and gives 0 * inf = NaN. The alternating 0.125 and
// 8 keep the running product between 0.125 and 1, but the eights alone would reach 2^384.
TEST(Prod, MultipliesInOrder) {
  std::vector<double> alternating(256, 8);
  for (size_t i = 0; i < alternating.size(); i += 2) alternating[i] = 0.125;
  CheckOperators({
      {"prod", "", {Padded({0}, 100, 10)}, {"0"}, NoGradient()},
      {"prod", "", {{{256}, alternating}}, {"1"}, NoGradient()},
      {"nanprod", "axis=1", {{{2, 128}, alternating}}, {"1 1"}, NoGradient()},
  });
}

// Each gradient is the product of the other elements, which dividing the result by the element
// cannot give at zero. The row 0 3 4 yields 12 0 0, since leaving out the zero leaves 3 * 4; the
// row 0 5 0 yields zeros, as another zero remains for each element.
TEST(Prod, HasAGradientAtZero) {
  const char* const zeros = "(3,3) 0 3 4 0 5 0 1 2 3";
  CheckOperatorsInAllTypes({
      {"prod", "axis=1", {zeros}, {"0 0 6"}, GradientIs({"(3,3) 12 0 0 0 0 0 6 3 2"})},
      {"prod", "axis=0", {zeros}, {"0 30 0"}, GradientIs({"(3,3) 0 10 0 0 6 12 0 15 0"})},
      {"nanprod", "axis=1", {"(2,1) 0 2"}, {"0 2"}, GradientIs({"(2,1) 1"})},
  });
  CheckOperators({{"nanprod", "", {"0 nan 3"}, {"0"}, GradientIs({"3 0 0"})}});
}

// NaN inputs are skipped and get a zero gradient, so an all-NaN input leaves the neutral element,
// 0 for a sum and 1 for a product. A NaN that arises from inf - inf or 0 * inf has to stay, so the
// running result itself must not be tested and skipped.
TEST(ReduceAxes, SkipsNanElementsButNoNanThatArises) {
  CheckOperators({
      {"nansum", "", {"1 nan 3"}, {"4"}, GradientIs({"1 0 1"})},
      {"nansum", "", {"nan"}, {"0"}, GradientIs({"0"})},
      {"nansum", "axis=1", {"(2,2) inf -inf inf -inf"}, {"nan nan"}, NoGradient()},
      {"nansum", "", {"1 inf -inf nan 4"}, {"nan"}, NoGradient()},
      {"nanprod", "", {"2 nan 3"}, {"6"}, GradientIs({"3 0 2"})},
      {"nanprod", "axis=0", {"(2,3) nan nan 3 2 nan nan"}, {"2 1 3"}, NoGradient()},
      {"nanprod", "", {"nan"}, {"1"}, GradientIs({"0"})},
      {"nanprod", "axis=1", {"(2,3) 0 inf 5 0 inf nan"}, {"nan nan"}, NoGradient()},
  });
}

TEST(ReduceAxes, FindsExtremesAmongInfinitiesNansAndTies) {
  CheckOperators({
      {"max", "axis=1", {"(2,2) -inf"}, {"-inf -inf"}, GradientIs({"(2,2) 1"})},
      {"min", "axis=1", {"(2,100) inf"}, {"inf inf"}, NoGradient()},
      {"max", "axis=1", {"(2,2) nan 1.5 nan nan"}, {"1.5 -inf"}, GradientIs({"(2,2) 0 1 0 0"})},
      {"max", "axis=0", {"(2,2) nan 1.5 1.5 nan"}, {"nan 1.5"}, GradientIs({"(2,2) 0 1 0 0"})},
      {"max", "axis=(0,2)", {"(2,2,2) nan 1 2 nan 3 4 5 6"}, {"nan 6"}, NoGradient()},
      {"min", "", {"2 1 1"}, {"1"}, GradientIs({"0 1 1"})},
  });
}

TEST(Norm, IsTheRootOfAllSquares) {
  CheckOperators<double, float>(
      {{"norm", "", {"(2,2) 1 2 3 4"}, {"5.477225575052"}, NoGradient()}});
  // The square 1e200 fits float64 but not float32, so the sum of squares must be kept in the wider
  // type.
  CheckOperators<double>({{"norm", "", {"1e100"}, {"1e100"}, NoGradient()}});
}

// A 0 in the target shape of broadcast_to keeps the extent of the input, so (1,3) with shape=(2,0)
// becomes (2,3).
TEST(BroadcastTo, RepeatsAxesOfSizeOne) {
  CheckOperatorsInAllTypes({
      {"broadcast_to", "shape=(2,0)", {"(1,3) 1 2 3"}, {"(2,3) 1 2 3 1 2 3"}},
      {"broadcast_to", "shape=(2,3,4)", {"(1,1,1) 7"}, {"(2,3,4) 7"}},
      {"broadcast_axis", "axis=(0,2) size=(2,2)", {"(1,2,1) 1 2"}, {"(2,2,2) 1 1 2 2 1 1 2 2"}},
      {"broadcast_axes", "", {"1 2"}, {"1 2"}},
  });
}

TEST(ReduceAxes, RefusesInInference) {
  CheckOperators<float>({
      {"sum", "axis=3", {"(2,3,4)"}, Fails("Reduction axis 3 Exceeds input dimensions (2,3,4)")},
      {"max", "axis=3 keepdims=1", {"(2,3,4)"}, Fails("Reduction axis 3 Exceeds")},
      {"sum", "axis=(1,0,1)", {"(2,3,4)"}, Fails("Reduction axes (0,1,1) name an axis twice")},
      {"broadcast_axis", "axis=1 size=3", {"(1,2)"}, Fails("Broadcasting axis must have size 1")},
      {"broadcast_axis", "axis=2 size=3", {"(1,2)"}, Fails("Broadcasting axis 2 Exceeds")},
      {"broadcast_axis", "axis=0", {"(1,2)"}, Fails("(1 vs. 0)")},
      {"broadcast_to", "shape=(2,3,1)", {"(1,3)"}, Fails("Operand of shape (1,3) cannot be")},
      {"broadcast_to", "shape=(4,0)", {"(2,3)"}, Fails("broadcasted from (2,3) to (4,0)")},
      {"norm", "", {"float16 1"}, Fails("Not implmented!")},
      {"norm", "", {"int32 1"}, Fails("only support floating point types, not int32")},
  });
}

// Extrema and means have no value over no elements, and sum refuses them too. The last row passes
// because its output is empty as well: no element has to be folded.
TEST(ReduceAxes, RefusesToFoldNothing) {
  CheckOperators<float>({
      {"sum", "", {"(0)"}, Fails("can not reduce over empty tensor")},
      {"max", "axis=1", {"(2,0,3)"}, Fails("can not reduce over empty tensor")},
      {"mean", "axis=1", {"(3,0)"}, Fails("can not reduce over empty tensor")},
      {"prod", "axis=1", {"(0,3)"}, {"(0)"}, NoGradient()},
  });
}

// Runs the inference function of one operator alone, without a graph. The attributes must be
// parsed first, and the output starts out unknown, so the result shows what the input shape by
// itself determines.
TShape InferShape(const char* op, std::unordered_map<std::string, std::string> params, TShape in) {
  zorbel::NodeAttrs attrs;
  attrs.op = zorbel::Op::Get(op);
  attrs.dict = std::move(params);
  attrs.op->attr_parse_fn(&attrs);
  Shapes ins = {in}, outs(1);
  zorbel::Op::GetAttr<zorbel::FInferShape>("FInferShape")[attrs.op](attrs, &ins, &outs);
  return outs[0];
}

// Limits apply once the extents are known: six alternating axes are refused, but with the last
// extent still 0 the same request passes and yields (3,3,0). 65536 * 65536 is 2^32 elements, too
// many to accept. An unknown extent named by a broadcast axis takes the requested size, as (0,3)
// becomes (2,3).
TEST(ReduceAxes, JudgesExtentsOnceTheyAreKnown) {
  EXPECT_ERROR(InferShape("sum", {{"axis", "(0,2,4)"}}, {2, 3, 2, 3, 2, 3}),
               "Too many reduction axes from (2,3,2,3,2,3) to (1,3,1,3,1,3)");
  EXPECT_ERROR(InferShape("broadcast_to", {{"shape", "(2,3,2,3,2,3)"}}, {2, 1, 2, 1, 2, 1}),
               "Too many reduction axes");
  EXPECT_ERROR(InferShape("sum", {{"axis", "0"}}, {65536, 65536}), "too many elements");
  EXPECT_EQ(InferShape("sum", {{"axis", "(0,2,4)"}}, {2, 3, 2, 3, 2, 0}), (TShape{3, 3, 0}));
  EXPECT_EQ(InferShape("broadcast_to", {{"shape", "(2,0)"}}, {0, 0}), (TShape{2, 0}));
  EXPECT_EQ(InferShape("broadcast_axis", {{"axis", "0"}, {"size", "2"}}, {0, 3}), (TShape{2, 3}));
}

// Neighbouring axes that are both kept or both reduced merge into their product, so (5,6,7) to
// (5,6,1) becomes (30,7) to (30,1). An axis of size one counts as kept and holds the 3 and the 4
// of (2,3,1,4) apart, but a single-element target merges everything, (5,1,7) into 35. Ones pad the
// result to two or five dimensions.
TEST(BroadcastReduceShapeCompact, MergesNeighboursOfOneKind) {
  const TShape cases[][4] = {
      {{5, 6, 7}, {5, 6, 1}, {30, 7}, {30, 1}},
      {{3, 1, 5}, {1, 1, 5}, {3, 5}, {1, 5}},
      {{5, 1, 7}, {1, 1, 1}, {35, 1}, {1, 1}},
      {{2, 3}, {2, 3}, {6, 1}, {6, 1}},
      {{2, 3, 1, 4}, {2, 1, 1, 1}, {2, 3, 4, 1, 1}, {2, 1, 1, 1, 1}},
      {{2, 0}, {2, 0}, {0, 1}, {0, 1}},
  };
  for (const auto& [big, small, expected_big, expected_small] : cases) {
    TShape new_big, new_small;
    BroadcastReduceShapeCompact(big, small, &new_big, &new_small);
    EXPECT_EQ(new_big, expected_big) << big << small;
    EXPECT_EQ(new_small, expected_small) << big << small;
  }
}

template <typename T>
class ReduceToAssignTest : public ::testing::Test {};
using ElementTypes = ::testing::Types<float, double, half_t, uint8_t, int32_t>;
TYPED_TEST_SUITE(ReduceToAssignTest, ElementTypes);

TYPED_TEST(ReduceToAssignTest, SumsAGradientOfTwoAxes) {
  using T = TypeParam;
  // The gradient multiplies ograd by the broadcast rhs: 1 2 3 times 3 2 1 gives 3 4 3, and 4 5 6
  // gives 12 10 6. The nines of lhs would show up in the results if the wrong operand were used.
  const T ograd[] = {1, 2, 3, 4, 5, 6}, lhs[] = {9, 9}, rhs[] = {3, 2, 1};
  const TShape shape = {2, 3};
  const auto gradient = [&](OpReqType req, const TShape& to) {
    // Starting at 100 tells the requests apart: kAddTo turns the column sums 15 14 9 into 115 114
    // 109, writing replaces the 100, and kNullOp leaves it even for a target shape that does not
    // fit.
    std::vector<T> out(to.Size(), T(100));
    ReduceToAssign<vexil::red::sum, ChainRule<vexil_op::right>>(
        req, to, out.data(), shape, +ograd, vexil::Broadcast(lhs, TShape{2, 1}, shape),
        vexil::Broadcast(rhs, TShape{1, 3}, shape));
    return std::vector<float>(out.begin(), out.end());
  };
  using ::testing::ElementsAre;
  EXPECT_THAT(gradient(kWriteTo, {2, 3}), ElementsAre(3, 4, 3, 12, 10, 6));
  EXPECT_THAT(gradient(kWriteInplace, {2, 1}), ElementsAre(10, 28));
  EXPECT_THAT(gradient(kAddTo, {1, 3}), ElementsAre(115, 114, 109));
  EXPECT_THAT(gradient(kWriteTo, {1, 1}), ElementsAre(38));
  EXPECT_THAT(gradient(kNullOp, {1, 2}), ElementsAre(100, 100));
}

TEST(ReduceToAssign, RefusesShapesThatDoNotFit) {
  // The buffers match the largest shapes used below, 3 * 4 elements to read and 2 * 3 * 4 to
  // write. A target extent must equal the source extent or be 1, so (3,4) cannot fold to (3,2),
  // nor can (2,1,4,1,1) grow to (2,3,4,1,1).
  float in[12] = {}, out[24];
  const auto reduce = [&](const TShape& from, const TShape& to) {
    ReduceToAssign<vexil::red::sum>(kWriteTo, to, out, from, +in);
  };
  EXPECT_ERROR(reduce({3, 4}, {3, 2}), "(3 vs. 6) MapReduceKeepHighDim::reduction dimension");
  EXPECT_ERROR(reduce({3, 4}, {2, 4}), "(4 vs. 8) MapReduceKeepLowest::reduction dimension");
  EXPECT_ERROR(reduce({3, 4}, {1, 2}), "(1 vs. 2) MapReduceKeepLowest::reduction dimension");
  EXPECT_ERROR(reduce({0, 4}, {1, 4}), "can not reduce over empty tensor");
  EXPECT_ERROR(reduce({2, 1, 4, 1, 1}, {2, 3, 4, 1, 1}), "Shape of Tensors are not consistent");
}

}  // namespace
}  // namespace op
}  // namespace quorvel
