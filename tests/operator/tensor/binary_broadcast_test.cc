/*
 * Checks operators that repeat an operand along axes where it has length 1, after lining up the
 * shapes at their last axes. Neighbouring axes that are repeated alike are merged, and the kernels
 * work on at most five that remain. Gradients are summed over the repeated axes. Besides whole
 * operators, the tests call shape inference and the merging directly.
 */
#include "operator/tensor/binary_broadcast.h"

#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

using quorvel::TShape;

TEST(BinaryBroadcast, RepeatsEitherOperand) {
  CheckOperatorsInAllTypes({
      {"broadcast_add", "", {"(2,3) 1 2 3 4 5 6", "10 20 30"}, {"(2,3) 11 22 33 14 25 36"}},
      {"broadcast_sub", "", {"(2,1) 9 7", "(1,3) 1 2 3"}, {"(2,3) 8 7 6 6 5 4"}},
      {"broadcast_mul", "", {"2", "(2,2) 1 2 3 4"}, {"(2,2) 2 4 6 8"}},
      {"broadcast_div", "", {"(2,2) 2 4 8 12", "(2,1) 2 4"}, {"(2,2) 1 2 2 3"}},
      {"broadcast_plus",
       "",
       {"(2,1,2) 1 2 3 4", "(2,1) 10 20"},
       {"(2,2,2) 11 12 21 22 13 14 23 24"}},
      // Nothing is repeated.
      {"broadcast_minus", "", {"5 7", "1 2"}, {"4 5"}},
      {"broadcast_sub", "", {"(1,1) 5", "2"}, {"(1,1) 3"}},
      {"broadcast_div", "", {"6 8", "(1,2) 3 2"}, {"(1,2) 2 4"}},
  });
}

// The shapes with seven axes pass because their neighbours merge, unlike the alternating ones
// refused below.
TEST(BinaryBroadcast, SumsGradientsOverManyAxesAndElements) {
  CheckOperators<double, float>({
      {"broadcast_sub", "", {"(2,1,3,1,2)", "(2,1,3,1)"}, {}},
      {"broadcast_div", "", {"(1,2,1,3,1)", "(2,1,3,1,2)"}, {}},
      {"broadcast_mul", "", {"(2,3,1,2,3,2,1)", "(1,1,1,1,1,1,4)"}, {}},
      {"broadcast_mul", "", {"(1,5,1,1)", "(3,5,23,29)"}, {}},
      {"broadcast_add", "", {"(7,700)", "(700)"}, {}},
  });
}

// The gradient of an operand that is repeated no times is a sum of nothing, so it must be written
// as 0.
TEST(BinaryBroadcast, RepeatsAnOperandNoTimes) {
  CheckOperators<float>({
      {"broadcast_add", "", {"(2,1,0)", "(1,3,0)"}, {"(2,3,0)"}, NoGradient()},
      {"broadcast_power", "", {"(0,3)", "(1,3)"}, {"(0,3)"}, GradientIs({"(0,3)", "(1,3) 0"})},
  });
}

// Each axis here repeats the other operand than the one before, so none of the six can merge.
TEST(BinaryBroadcast, RefusesShapesThatDoNotFit) {
  CheckOperators<float>({
      {"broadcast_add", "", {"(2,3)", "(4)"}, Fails("broadcast together with shapes (2,3) (4,)")},
      {"broadcast_add",
       "",
       {"(2,1,2,1,2,1)", "(1,2,1,2,1,2)"},
       Fails("Too many broadcast dimensions with operands (2,1,2,1,2,1) (1,2,1,2,1,2)")},
  });
}

TEST(BinaryBroadcast, ReadsNothingFromAnEmptyOperand) {
  using namespace quorvel;
  // The sum tells inference the size that the first operand lacks.
  const zorbel::Symbol power = Apply("broadcast_power", {}, "power");
  // The first operand really has no elements, although inference completes its shape to (2,3).
  // Running on that shape would read past its end, so binding must fail.
  const Bound::Arrays arrays = {{"power_lhs", MakeArray({2, 0}, {1})},
                                {"power_rhs", MakeArray({2, 3}, {1})},
                                {"z", MakeArray({2, 3}, {1})}};
  EXPECT_ERROR(Bound(power + zorbel::Symbol::CreateVariable("z"), arrays), "has no elements");
}

// A 0 stands for an unknown length and stays 0 in the output even opposite a 5, unless the output
// itself brings the number. The operands must be left as they were.
TEST(BinaryBroadcast, InfersFromWhatIsKnown) {
  const auto infer = [](TShape lhs, TShape rhs, TShape out) {
    quorvel::Shapes inputs = {lhs, rhs}, outputs = {out};
    quorvel::op::BinaryBroadcastShape({}, &inputs, &outputs);
    EXPECT_EQ(inputs, (quorvel::Shapes{lhs, rhs}));
    return outputs[0];
  };
  EXPECT_EQ(infer({}, {2, 3}, {}), TShape());
  EXPECT_EQ(infer({2, 1, 0}, {3, 5}, {}), TShape({2, 3, 0}));
  EXPECT_EQ(infer({2, 0}, {2, 0}, {0, 3}), TShape({2, 3}));
  EXPECT_ERROR(infer({2, 3}, {1, 3}, {2, 4}), "Provided=(2,4), inferred shape=(2,3)");
  EXPECT_ERROR(infer({2, 1, 2, 1, 2, 1}, {2, 1, 2, 1, 2}, {}), "Too many broadcast dimensions");
}

TEST(BinaryBroadcast, MergesNoMoreThanAnAxisHolds) {
  // The first two axes merge to 256 * 256 = 65536. Merging the third as well would give 2 to the
  // 32nd, more than an axis can hold, so it stays apart.
  const auto shapes = quorvel::op::BinaryBroadcastShapeCompact({256, 256, 65536}, {1, 1});
  EXPECT_EQ(shapes.out, TShape({65536, 65536, 1, 1, 1}));
}
