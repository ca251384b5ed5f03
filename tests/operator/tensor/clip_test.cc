/*
 * Checks limiting elements to two bounds.
 */
#include "operator/check_operators.h"
#include "testing.h"

// Elements on a bound and NaN pass their gradient. If the bounds cross, the upper one is tried
// first, so 1.5 becomes 1. A NaN bound limits nothing.
TEST(Clip, LimitsElementsAndPassesGradientsWithinTheBounds) {
  CheckOperators({
      {"clip", "a_min=-1 a_max=1", {"(3,50)"}, {}},
      {"clip",
       "a_min=-1 a_max=1",
       {"-inf -1 0.5 1 3 nan"},
       {"-1 -1 0.5 1 1 nan"},
       GradientIs({"0 1 1 1 0 1"})},
      {"clip", "a_min=2 a_max=1", {"0 1.5 3"}, {"2 1 1"}},
      {"clip", "a_min=nan a_max=1", {"-5 5"}, {"-5 1"}},
  });
}

TEST(Clip, TakesTheNearestBoundsThatIntegersCanHold) {
  // Plain conversion to a byte would turn the bounds into 255 and 44.
  CheckOperators<uint8_t>({{"clip", "a_min=-1 a_max=300", {"0 100 255"}, {"0 100 255"}}});
  CheckOperators<int32_t>({
      {"clip", "a_min=0 a_max=1e10", {"-5 7 2147483647"}, {"0 7 2147483647"}},
      {"clip", "a_min=-1.5 a_max=2.7", {"-5 0 5"}, {"-1 0 2"}},
      {"clip", "a_min=nan a_max=nan", {"-5 5"}, {"-5 5"}},
  });
}
