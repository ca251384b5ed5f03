/*
 * Checks operators that hand their input through and differ in the gradient they send back: that
 * of the output, zeros, or a constant one. Tables cover the operators with a single input, while
 * the case with two inputs binds a graph by hand.
 */
#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

TEST(Identity, CopiesAndPassesItsOwnGradientBack) {
  CheckOperatorsInAllTypes({
      {"identity", "", {"(2,3) 5"}, {"(2,3) 5"}},
      {"BlockGrad", "", {"1 2"}, {"1 2"}, GradientIs({"0 0"})},
      {"stop_gradient", "", {"1 2"}, {"1 2"}, GradientIs({"0 0"})},
  });
  // The gradient does not depend on that of the output.
  CheckOperators({{"make_loss", "", {"(3,4)"}, {}, GradientIs({"(3,4) 1"})}});
}

TEST(Identity, TakesOnlyTheShapeOfItsSecondInput) {
  using namespace quorvel;
  const auto x = zorbel::Symbol::CreateVariable("x"), y = zorbel::Symbol::CreateVariable("y");
  const Bound bound(Apply("_identity_with_attr_like_rhs", {x, y}),
                    {{"x", MakeArray({2}, {1, 2})}, {"y", MakeArray({2}, {3, 4})}});
  // y lends nothing but its shape, so the output is 1 2, and y gets a zero gradient.
  bound.Train();
  EXPECT_THAT(Read(bound.executor->outputs()[0]), testing::ElementsAre(1, 2));
  EXPECT_THAT(Read(bound.gradients.at("x")), testing::ElementsAre(1, 1));
  EXPECT_THAT(Read(bound.gradients.at("y")), testing::ElementsAre(0, 0));
}
