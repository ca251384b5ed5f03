/*
 * Checks that where takes elements from its second input if the condition is not zero and from the
 * third otherwise. The condition has the shape of the others, or is a vector with one element for
 * each row.
 */
#include "operator/check_operators.h"
#include "testing.h"

TEST(Where, ChoosesElementsOrRows) {
  // NaN counts as not zero and -0 as zero. 1e-300 would vanish in float32, so the condition must
  // be tested in its own type.
  CheckOperatorsInAllTypes({
      {"where", "", {"1 0 2", "1 2 3", "4 5 6"}, {"1 5 3"}, GradientOf({1, 2})},
      {"where",
       "",
       {"int32 -1 0", "(2,2) 1 2 3 4", "(2,2) 5 6 7 8"},
       {"(2,2) 1 2 7 8"},
       GradientOf({1, 2})},
      {"where", "", {"uint8 0", "(1,2) 1 2", "(1,2) 5 6"}, {"(1,2) 5 6"}, GradientOf({1, 2})},
      {"where", "", {"float16 nan -0", "1 2", "3 4"}, {"1 4"}, GradientOf({1, 2})},
      {"where", "", {"float64 1e-300 0", "1 2", "3 4"}, {"1 4"}, GradientOf({1, 2})},
  });
  // The NaN and the infinity are not chosen and must reach neither the output nor the gradients.
  CheckOperators({
      {"where", "", {"1 0", "1 nan", "inf 4"}, {"1 4"}, GradientIs({"0 0", "1 0", "0 1"})},
  });
}

TEST(Where, ChoosesLongRows) {
  Values x("(3,700) 0"), y = x, chosen = x;
  for (size_t i = 0; i < x.data.size(); ++i) {
    x.data[i] = i % 11;
    y.data[i] = i % 13;
    // Row 1 is the one whose condition is 0, so only its 700 elements come from y.
    chosen.data[i] = i / 700 == 1 ? y.data[i] : x.data[i];
  }
  CheckOperators<float>({{"where", "", {"1 0 2", x, y}, {chosen}, GradientOf({1, 2})}});
}

TEST(Where, RefusesArraysThatDoNotFit) {
  CheckOperators<float>({
      {"where", "", {"(2,4)", "(2,3)", "(2,3)"}, Fails("Provided=(2,4), inferred shape=(2,3)")},
      {"where", "", {"(3)", "(4,5)", "(4,5)"}, Fails("Provided=(3,), inferred shape=(4,)")},
      {"where", "", {"(2)", "(2,3)", "(2,4)"}, Fails("Provided=(2,4), inferred shape=(2,3)")},
      {"where", "", {"1", "1", "float64 1"}, Fails("Type inconsistent, Provided=1")},
  });
}
