/*
 * Checks the leaky rectifier in its modes: a fixed slope, an exponential curve, learned slopes and
 * random slopes. Table cases cover values and refusals. Random slopes need a bound executor, as
 * they differ between training and other passes, and the start value of learned slopes is read
 * from the symbol's attributes.
 */
#include <zorbel/op.h>
#include <zorbel/symbol.h>

#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"
#include "zorbel/bridge.h"

TEST(LeakyReLU, ComputesEachMode) {
  // With a slope of -0.5 the input -2 becomes 1 and its gradient is 1, not -0.5: it goes with the
  // sign of the output. Learned slopes belong to channels, so the last cell of the second sample
  // is -2 * 2 = -4.
  CheckOperators<float>({
      {"LeakyReLU", "", {"(1,3) -2 0.5 3"}, {"(1,3) -0.5 0.5 3"}},
      {"LeakyReLU", "slope=-0.5", {"(1,2) -2 3"}, {"(1,2) 1 3"}, GradientIs({"(1,2) 1 1"})},
      {"LeakyReLU", "act_type=elu", {"(1,3) -1 0.5 3"}, {"(1,3) -0.1580301397 0.5 3"}},
      {"LeakyReLU",
       "act_type=prelu",
       {"(2,3,1) -1 -1 -1 1 2 -2", "0.25 0.5 2"},
       {"(2,3,1) -0.25 -0.5 -2 1 2 -4"}},
      {"LeakyReLU", "act_type=rrelu", {"(1,2) -1 3"}, {"(1,2) -0.2295 3"}, NoGradient()},
      {"LeakyReLU", "act_type=prelu", {"(2,3)", "(5)"}, Fails(" shape ")},
      {"LeakyReLU", "", {"1 2"}, Fails("Input data should have samples and channels")},
  });
}

TEST(LeakyReLU, DrawsASlopeForEachElementInTraining) {
  using namespace quorvel;
  // With every input at -1, an output is the negated slope and the gradient is the slope itself,
  // so both passes must use the same draw.
  const Bound bound(Apply("LeakyReLU", {zorbel::Symbol::CreateVariable("x")}, "act",
                          {{"act_type", "rrelu"}, {"lower_bound", "0.25"}, {"upper_bound", "0.5"}}),
                    {{"x", MakeArray({10, 100}, {-1}, vexil::kFloat32)}});
  bound.Train();
  const std::vector<double> out = Read(bound.executor->outputs()[0]);
  const std::vector<double> slopes = Read(bound.gradients.at("x"));
  double sum = 0;
  for (size_t i = 0; i < out.size(); ++i) {
    ASSERT_EQ(slopes[i], -out[i]);
    ASSERT_TRUE(0.25 <= slopes[i] && slopes[i] <= 0.5) << slopes[i];
    sum += slopes[i];
  }
  // The mean of 1000 even draws from 0.25 to 0.5 strays by about 0.0023, so 0.02 leaves ample
  // room.
  EXPECT_NEAR(sum / 1000, 0.375, 0.02);
  // Neighbours in one row differ, so a slope is not shared by a sample.
  EXPECT_NE(slopes[0], slopes[1]);

  bound.executor->Forward(false);
  bound.executor->Backward({MakeArray({10, 100}, {1}, vexil::kFloat32)});
  // Outside training the slope is the middle of the bounds, (0.25 + 0.5) / 2.
  EXPECT_THAT(Read(bound.gradients.at("x")), testing::Each(0.375));
}

TEST(LeakyReLU, SumsNothingForNoSamples) {
  // The gradient of the two slopes is not empty even if the data is, so zeros must still be
  // written to it.
  CheckOperators<float>({{"LeakyReLU",
                          "act_type=prelu",
                          {"(0,2,3)", "1 2"},
                          {"(0,2,3)"},
                          GradientIs({"(0,2,3)", "0 0"})}});
}

TEST(LeakyReLU, LetsLearnedSlopesStartAtAQuarter) {
  quorvel::op::RegisterLegacyOpProp();
  zorbel::Symbol layer =
      zorbel::Symbol::CreateFunctor(zorbel::Op::Get("LeakyReLU"), {{"act_type", "prelu"}});
  // Composing without arguments creates variables for the inputs; only the second, the slopes,
  // carries an initializer.
  layer.Compose({}, {}, "act");
  const auto inputs = layer.ListInputs(zorbel::Symbol::kAllInputs);
  EXPECT_EQ(inputs[0]->attrs.dict.count("__init__"), 0u);
  EXPECT_EQ(inputs[1]->attrs.dict["__init__"], R"(["Constant", {"value": 0.25}])");
}
