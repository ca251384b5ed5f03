/*
 * Checks that concatenation joins values and gradients, refuses inputs that do not fit and infers
 * shapes in both directions. Tables cover what can be seen by running the operator; direct calls
 * of InferShapes and a bound graph cover shapes that are only partly known.
 */
#include "executor/bind.h"
#include "operator/check_operators.h"
#include "operator/infer_shapes.h"
#include "testing.h"

TEST(Concat, JoinsArraysAlongAnAxis) {
  CheckOperatorsInAllTypes({
      {"Concat", "", {"(2,1) 1 2", "(2,2) 3 4 5 6"}, {"(2,3) 1 3 4 2 5 6"}},
      {"concat", "dim=0", {"1 2", "3", "4 5"}, {"1 2 3 4 5"}},
      {"Concat",
       "",
       {"(2,1,2) 1 2 3 4", "(2,2,2) 5 6 7 8 9 10 11 12"},
       {"(2,3,2) 1 2 5 6 7 8 3 4 9 10 11 12"}},
      {"Concat", "", {"(1,2) 1 2"}, {"(1,2) 1 2"}},
  });
  // Only the first and last inputs get gradients, so the single column between them must be
  // skipped and not shift what follows.
  CheckOperators({{"Concat",
                   "dim=4",
                   {"(2,3,1,5,70)", "(2,3,1,5,1)", "(2,3,1,5,9)"},
                   {},
                   GradientOf({0, 2})}});
}

TEST(Concat, JoinsMoreRowsThanABlockHolds) {
  // Made without elements, which the loop adds: row r of the result is 3r, 3r + 1, 3r + 2, and its
  // first number comes from the left. All stay below 90000, which float32 holds exactly.
  Values left({30000, 1}, {}), right({30000, 2}, {}), joined({30000, 3}, {});
  for (int i = 0; i < 90000; ++i) {
    (i % 3 == 0 ? left : right).data.push_back(i);
    joined.data.push_back(i);
  }
  CheckOperators<float>({{"Concat", "", {left, right}, {joined}, NoGradient()}});
}

TEST(Concat, RefusesArraysThatDoNotFitTogether) {
  CheckOperators<float>({
      {"Concat",
       "",
       {"(2,3)", "(4,3)"},
       Fails("Incompatible input shape: expected (2,0), got (4,3)")},
      {"Concat", "", {"(2,3)", "(2,3,4)"}, Fails("Incompatible input shape")},
      {"Concat", "dim=2", {"(2,3)"}, Fails("concat dim 2 out of range of input shape (2,3)")},
      {"Concat", "dim=0", {"1", "int32 1"}, Fails("Non-uniform data type in Concat")},
      {"Concat", "num_args=2147483647", {"1"}, Fails("cannot have so many inputs")},
      {"Concat", "", {"(0,3)", "(0,3)"}, Fails("cannot tell all shapes from its inputs")},
  });
  EXPECT_ERROR(InferShapes("Concat", "num_args=2", {{2, 3}, {2, 4}}, {{2, 8}}),
               "Incompatible output shape: expected (2,7), got (2,8)");
  // The lengths add up to 2^32, one more than a 32-bit dimension can hold.
  EXPECT_ERROR(InferShapes("Concat", "num_args=2", {{1, 1U << 31}, {1, 1U << 31}}),
               "too many elements");
}

TEST(Concat, WaitsForTheLengthsOfAllInputs) {
  using namespace quorvel;
  // The output tells the number of rows, but not how its 8 columns are divided, so these stay 0.
  EXPECT_EQ(InferShapes("Concat", "num_args=2", {}, {{2, 8}}), (Shapes{{2, 0}, {2, 0}, {2, 8}}));
  const auto a = zorbel::Symbol::CreateVariable("a"), b = zorbel::Symbol::CreateVariable("b");
  const auto joined = Apply("Concat", {a, b}, "joined", {{"num_args", "2"}});
  // No array is given for b. Its shape follows from the sum with c, and only then is the joined
  // length known: 3 + 5 = 8.
  const Bound bound(zorbel::Symbol::CreateGroup({joined, b + zorbel::Symbol::CreateVariable("c")}),
                    {{"a", MakeArray({2, 3}, {1})}, {"c", MakeArray({2, 5}, {1})}});
  EXPECT_EQ(bound.executor->outputs()[0].shape(), (TShape{2, 8}));
}
