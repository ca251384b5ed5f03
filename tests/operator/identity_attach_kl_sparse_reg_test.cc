/*
 * Checks a layer that passes its data through and adds a sparseness penalty to the gradient, using
 * a moving average of each unit's activation. Table cases cover the values, and SparseReg() binds
 * a layer for the tests that need its state after several passes.
 */
#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

using namespace quorvel;

namespace {

Bound SparseReg(const TShape& shape) {
  return Bound(Apply("IdentityAttachKLSparseReg", {zorbel::Symbol::CreateVariable("data")}, "",
                     {{"momentum", "0.5"}}),
               {{"data", MakeArray(shape, {0.25}, vexil::kFloat32)}});
}

}  // namespace

TEST(SparseReg, PullsAverageActivationsTowardsATarget) {
  const char* const op = "IdentityAttachKLSparseReg";
  // The columns average 0.5 and 0.25, just like the moving averages, so momentum changes nothing.
  // The first unit gets 1 - 0.25 / 0.5 + 0.75 / 0.5 = 2, the second, which is on target, 1 - 1 + 1
  // = 1.
  CheckOperators<float>({
      {op,
       "sparseness_target=0.25 penalty=1 momentum=0.5",
       {"(2,2) 0.75 0 0.25 0.5", "0.5 0.25"},
       {"(2,2) 0.75 0 0.25 0.5", "0.5 0.25"},
       GradientIs({"(2,2) 2 1 2 1"})},
      {op, "", {"(3)", "0"}, Fails("has no units")},
  });
}

TEST(SparseReg, UpdatesTheAverageWithTheGradient) {
  const Bound bound = SparseReg({4, 1});
  bound.Train();
  EXPECT_THAT(Read(bound.inputs.at("moving_avg")), testing::ElementsAre(0.375));
  bound.executor->Forward(false);
  bound.executor->Backward({MakeArray({4, 1}, {1}, vexil::kFloat32)});
  // Another update would have given 0.5 * 0.375 + 0.5 * 0.25 = 0.3125, so a pass outside training
  // must leave the average alone.
  EXPECT_THAT(Read(bound.inputs.at("moving_avg")), testing::ElementsAre(0.375));

  // Units are the last dimension, but dimension 1 says how many there are.
  const Bound image = SparseReg({2, 3, 4});
  // The error surfaces when the gradient is read, not in Train().
  image.Train();
  EXPECT_ERROR(Read(image.gradients.at("data")), "reduction dimension do not match");
}
