#include "operator/check_operators.h"
#include "testing.h"

TEST(Comparison, ComparesWithANumber) {
  const Gradients zero = GradientIs({"0 0 0"});
  CheckOperatorsInAllTypes({
      {"_equal_scalar", "scalar=2", {"1 2 3"}, {"0 1 0"}, zero},
      {"_not_equal_scalar", "scalar=2", {"1 2 3"}, {"1 0 1"}, zero},
      {"_greater_scalar", "scalar=2", {"1 2 3"}, {"0 0 1"}, zero},
      {"_greater_equal_scalar", "scalar=2", {"1 2 3"}, {"0 1 1"}, zero},
      {"_lesser_scalar", "scalar=2", {"1 2 3"}, {"1 0 0"}, zero},
      {"_lesser_equal_scalar", "scalar=2", {"1 2 3"}, {"1 1 0"}, zero},
  });
}

TEST(Comparison, ConvertsTheNumberToTheElementType) {
  CheckOperators<float>({{"_equal_scalar", "scalar=0.1", {"0.1 nan"}, {"1 0"}, NoGradient()}});
  CheckOperators<int32_t>({{"_greater_scalar", "scalar=-1.5", {"-2 -1 0"}, {"0 0 1"}}});
  CheckOperators<uint8_t>({{"_equal_scalar", "scalar=-1", {"255 0"}, {"1 0"}}});
}

TEST(Comparison, RefusesWhatIsNoNumber) {
  CheckOperators({
      {"_equal_scalar", "", {"1"}, Fails("format for scalar expect float but value=''")},
      {"_equal_scalar", "scalar=abc", {"1"}, Fails("value='abc'")},
      {"_equal_scalar", "scalar=1e400", {"1"}, Fails("value='1e400'")},
  });
}
