/*
 * Checks comparisons, whose results are 0 or 1 in the type of the operands. One table of answers
 * serves the elementwise, scalar and broadcast forms. The remaining tests deal with NaN, with
 * gradients in a larger graph, and with how the scalar is read and converted.
 */
#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

TEST(Comparison, ComparesWithArraysAndNumbers) {
  // The answers are for 1 2 3 compared with 2, one below, one equal and one above.
  const std::pair<std::string, std::string> with_two[] = {
      {"equal", "0 1 0"},         {"not_equal", "1 0 1"}, {"greater", "0 0 1"},
      {"greater_equal", "0 1 1"}, {"lesser", "1 0 0"},    {"lesser_equal", "1 1 0"},
  };
  for (const auto& [name, text] : with_two) {
    const Values result = text.c_str();
    CheckOperatorsInAllTypes({
        {"_" + name, "", {"1 2 3", "2 2 2"}, {result}, GradientIs({"0 0 0", "0 0 0"})},
        {"_" + name + "_scalar", "scalar=2", {"1 2 3"}, {result}, GradientIs({"0 0 0"})},
        {"broadcast_" + name, "", {"1 2 3", "2"}, {result}, GradientIs({"0 0 0", "0"})},
    });
  }
}

TEST(Comparison, FindsNaNUnequalToEverything) {
  CheckOperators({
      {"_not_equal", "", {"nan 1 -0", "nan nan 0"}, {"1 1 0"}, NoGradient()},
      {"_greater_equal", "", {"nan 1 -0", "nan nan 0"}, {"0 0 1"}, NoGradient()},
  });
}

// The mask is -x < 1, which is 0 for -3 and 1 for 3. Nothing flows back through it to x, so x *
// mask has the mask itself as its gradient.
TEST(Comparison, StopsGradientsToValuesThatWereComputed) {
  using namespace quorvel;
  const auto x = zorbel::Symbol::CreateVariable("x"), y = zorbel::Symbol::CreateVariable("y");
  const auto gradient = [](const zorbel::Symbol& symbol) {
    const Bound bound(symbol, {{"x", MakeArray({2}, {-3, 3})}, {"y", MakeArray({2}, {1})}});
    bound.Train();
    return Read(bound.gradients.at("x"));
  };
  const zorbel::Symbol mask = Apply("_lesser", {Apply("negative", {x}), y});
  EXPECT_THAT(gradient(mask), testing::ElementsAre(0, 0));
  EXPECT_THAT(gradient(x * mask), testing::ElementsAre(0, 1));
}

// The float nearest to 0.1 differs from the double, so they are equal only after conversion. For
// integers -1.5 becomes -1, which -1 does not exceed.
TEST(Comparison, ConvertsTheNumberToTheElementType) {
  CheckOperators<float>({{"_equal_scalar", "scalar=0.1", {"0.1 nan"}, {"1 0"}, NoGradient()}});
  CheckOperators<int32_t>({{"_greater_scalar", "scalar=-1.5", {"-2 -1 0"}, {"0 0 1"}}});
  CheckOperators<uint8_t>({{"_equal_scalar", "scalar=-1", {"255 0"}, {"1 0"}}});
}

TEST(Comparison, RefusesWhatIsNoNumber) {
  // The number 1e400 is refused because it is beyond the range of a double.
  CheckOperators({
      {"_equal_scalar", "", {"1"}, Fails("format for scalar expect float but value=''")},
      {"_equal_scalar", "scalar=abc", {"1"}, Fails("value='abc'")},
      {"_equal_scalar", "scalar=1e400", {"1"}, Fails("value='1e400'")},
  });
}
