/*
 * Checks operators that find the position of an extreme along an axis and those that take elements
 * by such positions. The first give indices as floating point numbers and pass back a zero
 * gradient. The second want int32 indices and bring them into range instead of failing. Both share
 * the small arrays below.
 */
#include "operator/check_operators.h"
#include "testing.h"

namespace {

// Both rows hold their largest value twice, which shows that the first one wins.
constexpr char kSix[] = "(2,3) 1 3 3 5 2 5";
constexpr char kTwelve[] = "(2,3,2) 1 2 3 4 5 6 7 8 9 10 11 12";

}  // namespace

// NaN loses against a number, and a row of nothing but NaN gives 0, as does an empty one. The
// operator argmax_channel reduces axis 1 even when told axis=0.
TEST(Argmax, FindsTheFirstExtreme) {
  CheckOperators({
      {"argmax", "axis=1", {kSix}, {"1 0"}, GradientIs({"(2,3) 0"})},
      {"argmin", "axis=-1 keepdims=1", {kSix}, {"(2,1) 0 1"}, NoGradient()},
      {"argmax", "axis=0", {kSix}, {"1 0 1"}, NoGradient()},
      {"argmax_channel", "axis=0", {kTwelve}, {"(2,2) 2"}, NoGradient()},
      {"argmax", "axis=1", {"(3,2) nan 1 nan nan -inf -5"}, {"1 0 1"}, NoGradient()},
      {"argmin", "axis=0", {"inf 7 7"}, {"1"}, NoGradient()},
      {"argmax", "axis=1", {"(2,0)"}, {"0 0"}, NoGradient()},
      {"argmax", "", {kSix}, Fails("Global reduction not supported yet")},
      {"argmax_channel", "", {"1 2"}, Fails("axis 1 exceeds input dimension of 1")},
      {"argmin", "axis=0", {"int32 1"}, Fails("only support floating point types, not int32")},
  });
}

// Index 5 in a row of three becomes 2 and -1 becomes 0, so the rows give 3 and 5. The indices have
// the data's shape without the picked axis.
TEST(Pick, TakesTheNearestElementAlongAnAxis) {
  CheckOperatorsInAllTypes({
      {"pick", "axis=-1", {kSix, "int32 5 -1"}, {"3 5"}},
      {"pick", "axis=0 keepdims=1", {kSix, "int32 (1,3) 1 0 1"}, {"(1,3) 5 3 5"}},
      {"pick", "axis=1", {kTwelve, "int32 (2,2) 0 2 1 1"}, {"(2,2) 1 6 9 10"}},
      {"pick", "axis=0", {"4 5 6", "int32 1"}, {"5"}},
      {"batch_take", "", {kSix, "int32 -3 1"}, {"1 2"}, NoGradient()},
      {"batch_take",
       "",
       {kTwelve, "int32 (2,3) 0 1 0 1 0 9"},
       {"(2,3) 1 4 5 8 9 12"},
       NoGradient()},
  });
}

TEST(Pick, RefusesIndicesThatDoNotFit) {
  CheckOperators<float>({
      {"pick", "", {kSix, "int32 0"}, Fails("axis=None is not supported by pick yet")},
      {"pick", "axis=1", {"1 2", "int32 0"}, Fails("axis 1 exceeds input dimension of 1")},
      {"pick", "axis=1", {kSix, "int32 0 0 0"}, Fails("Provided=(3,), inferred shape=(2,)")},
      {"pick", "axis=1", {kSix, "0 0"}, Fails("Type inconsistent, Provided=0, inferred type=4")},
      {"pick", "axis=1", {"(2,0)", "int32 0 0"}, Fails("has no elements")},
      {"batch_take", "", {"1 2", "int32 0"}, Fails("Data array must have at least 2 dimensional")},
      {"batch_take", "", {kSix, "int32 0 0 0"}, Fails("(2 vs. 3)")},
  });
}
