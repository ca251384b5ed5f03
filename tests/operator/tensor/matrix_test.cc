/*
 * Checks axis permutation and matrix products, plain and batched, through tables of inputs and
 * expected outputs or errors. Rows with an empty output list state no expected values. A separate
 * test reads argument counts from the operator registry.
 */
#include <zorbel/op.h>

#include "operator/check_operators.h"
#include "testing.h"

TEST(Transpose, PermutesAxes) {
  CheckOperatorsInAllTypes({
      {"transpose", "", {"1 2"}, {"1 2"}},
      {"transpose", "", {"(2,3) 1 2 3 4 5 6"}, {"(3,2) 1 4 2 5 3 6"}},
      {"transpose", "axes=(0,1)", {"(2,3) 1 2 3 4 5 6"}, {"(2,3) 1 2 3 4 5 6"}},
      {"transpose", "", {"(2,2,2) 1 2 3 4 5 6 7 8"}, {"(2,2,2) 1 5 3 7 2 6 4 8"}},
      {"transpose", "axes=(1,0,2)", {"(2,2,2) 1 2 3 4 5 6 7 8"}, {"(2,2,2) 1 2 5 6 3 4 7 8"}},
  });
  // The first row uses all five dimensions that transpose supports: the order (3,0,4,1,2) turns
  // (2,3,2,2,3) into (2,2,3,3,2).
  CheckOperators({
      {"transpose", "axes=(3,0,4,1,2)", {"(2,3,2,2,3)"}, {}},
      {"transpose", "axes=(1,2,0)", {"(17,3,19) 5"}, {"(3,19,17) 5"}, NoGradient()},
  });
}

// Each output axis must name a different input axis, and there must be one for each dimension; 0
// named twice, an axis of 4000000000 and two axes for three dimensions all break this.
TEST(Transpose, RefusesAxesThatAreNoPermutation) {
  CheckOperators({
      {"transpose", "axes=(0,0,1)", {"(2,3,4)"}, Fails("axes=(0,0,1) is no order of the axes")},
      {"transpose", "axes=(0,1,4000000000)", {"(2,3,4)"}, Fails("is no order of the axes")},
      {"transpose", "axes=(1,0)", {"(2,3,4)"}, Fails("(3 vs. 2)")},
      {"transpose", "", {"(1,1,1,1,1,1)"}, Fails("Transpose support at most 5 dimensions")},
  });
}

// Inner extents must agree after any transposition. With transpose_a the first element is 1*5 +
// 3*7 = 26, with transpose_b it is 1*5 + 2*6 = 17. batch_dot multiplies matrices pair by pair,
// giving 1*5 + 2*6 = 17 and 3*7 + 4*8 = 53.
TEST(Dot, MultipliesMatrices) {
  CheckOperators<float>({
      {"dot", "", {"1 2 3", "4 5 6"}, {"32"}},
      {"dot", "", {"(2,2) 1 2 3 4", "(2,2) 5 6 7 8"}, {"(2,2) 19 22 43 50"}},
      {"dot", "transpose_a=1", {"(2,2) 1 2 3 4", "(2,2) 5 6 7 8"}, {"(2,2) 26 30 38 44"}},
      {"dot", "transpose_b=1", {"(2,2) 1 2 3 4", "(2,2) 5 6 7 8"}, {"(2,2) 17 23 39 53"}},
      {"dot", "transpose_a=1 transpose_b=1", {"(3,2)", "(4,3)"}, {}},
      {"dot", "", {"(2,3) 1 2 3 4 5 6", "1 0 -1"}, {"-2 -2"}},
      {"dot", "", {"1 0 -1", "(3,2) 1 2 3 4 5 6"}, {"-4 -4"}},
      {"dot", "", {"(2,3,4)", "(4,2,2)"}, {}},
      {"batch_dot", "", {"(2,1,2) 1 2 3 4", "(2,2,1) 5 6 7 8"}, {"(2,1,1) 17 53"}},
      {"batch_dot", "transpose_a=1", {"(2,3,2)", "(2,3,4)"}, {}},
      {"batch_dot", "transpose_b=1", {"(2,3,2)", "(2,4,2)"}, {}},
      {"batch_dot", "transpose_a=1 transpose_b=1", {"(12,3,2)", "(12,4,3)"}, {}},
  });
}

// With an inner extent of 0 each of the six outputs is a sum of no terms, so the output must still
// be filled with zeros.
TEST(Dot, SumsNothingToZero) {
  CheckOperators<float>({{"dot", "", {"(2,0)", "(0,3)"}, {"(2,3) 0"}, NoGradient()}});
}

TEST(Dot, DocumentsTheParametersOfItsGradient) {
  EXPECT_EQ(zorbel::Op::Get("_backward_dot")->arguments.size(), 2U);
  EXPECT_EQ(zorbel::Op::Get("_backward_batch_dot")->arguments.size(), 0U);
}

// The inputs name their type because dot refuses float64; a row about shapes then fails for its
// shape and not for its type.
TEST(Dot, RefusesOperandsThatDoNotFit) {
  CheckOperators({
      {"dot", "", {"float32 (2,3)", "float32 (2,3)"}, Fails("dot shape error: (2,3) X (2,3)")},
      {"dot", "", {"float64 1", "float64 1"}, Fails("dot only support 32 bit float so far")},
      {"dot", "transpose_a=1", {"float32 1", "float32 1"}, Fails("Cannot transpose vectors")},
      {"batch_dot",
       "",
       {"float32 (2,3,4)", "float32 (3,4,3)"},
       Fails("batch_size must be equal): (2,3,4) X (3,4,3) trans_a=0 trans_b=0")},
      {"batch_dot", "", {"float32 (2,3,4)", "float32 (0,4,5)"}, Fails("matrix shape mismatch")},
      {"dot", "", {"float32 (0)", "float32 (6)"}, Fails("VectorDot: Shape mismatch")},
      {"batch_dot", "", {"float32 (2,3)", "float32 (3,4,3)"}, Fails("only support 3D*3D array")},
  });
}
