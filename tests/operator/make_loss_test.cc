/*
 * Checks that data passes unchanged and that its gradient is a constant set by the scale and the
 * normalization.
 */
#include "operator/check_operators.h"
#include "testing.h"

TEST(MakeLoss, PassesAConstantGradientBack) {
  const char* const op = "MakeLoss";
  const Values data = "(2,3) 0.5 -1 2 0 3 0.25";
  // Two samples give 1 / 2. Four elements exceed the default threshold, 0 itself not being
  // counted, which gives 1 / 4. None exceeds 3, and the divisor is then 1 rather than 0.
  CheckOperators({
      {op, "grad_scale=3", {data}, {data}, GradientIs({"(2,3) 3"})},
      {op, "normalization=batch", {data}, {data}, GradientIs({"(2,3) 0.5"})},
      {op, "normalization=valid", {data}, {data}, GradientIs({"(2,3) 0.25"})},
      {op, "normalization=valid valid_thresh=3", {data}, {data}, GradientIs({"(2,3) 1"})},
  });
  CheckOperators<uint8_t>({{op, "", {"1 2"}, Fails("floating point types not uint8")}});
}
