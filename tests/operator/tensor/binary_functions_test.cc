// Powers, extremes, hypotenuses and the smooth L1 loss.
#include "operator/check_operators.h"
#include "testing.h"

// The numbers suit all types: the largest result, 3 to the 5th = 243, still fits in a byte, and
// the hypotenuses are whole, as with 5, 12 and 13.
TEST(BinaryFunctions, ComputeInEveryFormAndType) {
  CheckOperatorsInAllTypes({
      {"_power", "", {"2 3 5", "3 2 1"}, {"8 9 5"}},
      {"_power_scalar", "scalar=3", {"1 2 3"}, {"1 8 27"}},
      {"_power_scalar", "scalar=2", {"1 2 3"}, {"1 4 9"}},
      {"_rpower_scalar", "scalar=3", {"0 2 5"}, {"1 9 243"}},
      {"broadcast_power", "", {"(2,1) 2 3", "1 3"}, {"(2,2) 2 8 3 27"}},
      {"_maximum", "", {"1 5", "4 2"}, {"4 5"}},
      {"_maximum_scalar", "scalar=3", {"1 5"}, {"3 5"}},
      {"broadcast_maximum", "", {"(2,1) 1 3", "4 2"}, {"(2,2) 4 2 4 3"}},
      {"_minimum", "", {"1 5", "4 2"}, {"1 2"}},
      {"_minimum_scalar", "scalar=3", {"1 5"}, {"1 3"}},
      {"broadcast_minimum", "", {"(2,1) 1 3", "4 2"}, {"(2,2) 1 1 3 2"}},
      {"_hypot", "", {"3 12", "4 5"}, {"5 13"}},
      {"_hypot_scalar", "scalar=12", {"5 9"}, {"13 15"}},
      {"broadcast_hypot", "", {"12", "5 9"}, {"13 15"}},
  });
}

// The value of a tie is the right operand, but its gradient goes to the left. Comparisons with NaN
// are false, so the right operand is the result there too, and neither side gets a gradient.
TEST(BinaryFunctions, GiveTheGradientOfATieToTheLeft) {
  CheckOperators({
      {"_maximum", "", {"3 nan 1", "3 1 nan"}, {"3 1 nan"}, GradientIs({"1 0 0", "0 0 0"})},
      {"_minimum", "", {"3 nan 1", "3 1 nan"}, {"3 1 nan"}, GradientIs({"1 0 0", "0 0 0"})},
      {"_maximum_scalar", "scalar=3", {"3"}, {"3"}, GradientIs({"1"})},
      {"_minimum_scalar", "scalar=3", {"3"}, {"3"}, GradientIs({"1"})},
      {"broadcast_maximum", "", {"3 3", "3"}, {"3 3"}, GradientIs({"1 1", "0"})},
      {"broadcast_minimum", "", {"3 3", "3"}, {"3 3"}, GradientIs({"1 1", "0"})},
  });
}

// The gradient is asked for the base only, because that of the exponent needs the logarithm of a
// negative number.
TEST(Power, RaisesNegativeBases) {
  CheckOperators({
      {"_power", "", {"-2 -2 -2 -2", "3 2 -1 0"}, {"-8 4 -0.5 1"}, GradientOf({0})},
      {"_power", "", {"-8 -1 -1", "0.5 inf nan"}, {"nan 1 nan"}, NoGradient()},
  });
}

// The plain formulas would give NaN here: 0 * log(0) for the exponent, and 0 times an infinite
// power for a base of 0 with exponent 0.
TEST(Power, HasNoSlopeWhereItIsConstant) {
  CheckOperators({
      {"_power", "", {"0", "2"}, {"0"}, GradientIs({"0", "0"})},
      {"_power", "", {"0", "0"}, {"1"}, GradientIs({"0"})},
      {"_power_scalar", "scalar=0", {"0 2"}, {"1 1"}, GradientIs({"0 0"})},
      {"_rpower_scalar", "scalar=0", {"1 2"}, {"0 0"}, GradientIs({"0 0"})},
  });
}

TEST(SmoothL1, BendsAtTheInverseSquareOfSigma) {
  CheckOperators({
      {"smooth_l1", "scalar=1", {"3 -3 0.5 -0.5"}, {"2.5 2.5 0.125 0.125"}},
      {"smooth_l1", "scalar=-2", {"0.5 -0.5 0.125"}, {"0.375 0.375 0.03125"}},
      {"smooth_l1", "scalar=0", {"3 -3"}, {"0 0"}},
  });
}
