/*
 * Checks that the scores pass through unchanged and that the gradient is that of the hinge loss,
 * squared by default.
 */
#include "operator/check_operators.h"
#include "testing.h"

TEST(SVMOutput, GivesTheGradientOfTheHingeLoss) {
  const char* const op = "SVMOutput";
  const Values scores = "(3,3) 0.5 -2 0.25 1 -1 2 0 0 0", label = "0.5 0 3";
  // In the first row the own class gets -2 * (1 - 0.5) = -1 and the last 2 * (1 + 0.25) = 2.5.
  // Label 3 names no class, so all scores count as wrong ones.
  CheckOperators({
      {op, "", {scores, label}, {scores}, GradientIs({"(3,3) -1 0 2.5 0 0 6 2 2 2"})},
      {op, "use_linear=1", {scores, label}, {scores}, GradientIs({"(3,3) -1 0 1 0 0 1 1 1 1"})},
      {op,
       "margin=0.25 regularization_coefficient=-2",
       {scores, label},
       {scores},
       GradientIs({"(3,3) 0 0 -2 0 0 -9 -1 -1 -1"})},
      {op,
       "use_linear=1",
       {"(1,2,2) 0", "(1,2) 1 0"},
       {"(1,2,2) 0"},
       GradientIs({"(1,2,2) 1 -1 -1 1"})},
      {op,
       "",
       {"(4,10)", "(4,1)"},
       Fails("Shape inconsistent, Provided=(4,1), inferred shape=(4,)")},
      {op, "", {"(2)", "(0)"}, Fails("too few labels")},
  });
}
