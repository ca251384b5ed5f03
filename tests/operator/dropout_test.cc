/*
 * Separates the two modes of dropout: outside training data passes unchanged, and in training
 * elements are zeroed at random and the rest scaled up. The first test goes through the common
 * checks and a bound executor, the second calls the operator itself to see its mask.
 */
#include <quorvel/operator.h>

#include <memory>

#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

TEST(Dropout, KeepsEverythingOutsideTraining) {
  CheckOperators({
      {"Dropout", "p=0", {"1 2 3"}, {"1 2 3"}},
      {"Dropout", "p=1", {"1 2 3"}, {"1 2 3"}, GradientIs({"0 0 0"})},
      {"Dropout", "p=1.5", {"1 2 3"}, Fails("exceed bound [0,1]")},
  });

  using namespace quorvel;
  const Bound bound(Apply("Dropout", {zorbel::Symbol::CreateVariable("x")}),
                    {{"x", MakeArray({100}, {1})}});
  // The training pass comes first on purpose: its random mask must not reach the gradient of the
  // later pass outside training, which has to be the plain 2.
  bound.Train();
  bound.executor->Forward(false);
  bound.executor->Backward({MakeArray({100}, {2})});
  EXPECT_THAT(Read(bound.gradients.at("x")), testing::Each(2));
}

TEST(Dropout, ScalesWhatItKeepsInTraining) {
  using namespace quorvel;
  const std::unique_ptr<OperatorProperty> layer(OperatorProperty::Create("Dropout"));
  layer->Init({{"p", "0.25"}});
  Shapes shapes = {{4000}};
  Types types = {vexil::kFloat64};
  const std::unique_ptr<Operator> dropout(layer->CreateOperatorEx({}, &shapes, &types));
  std::vector<double> data(4000, 3), out(4000), mask(4000);
  const auto blob = [&](std::vector<double>& elements) {
    return TBlob(elements.data(), shapes[0], vexil::cpu::kDevMask, vexil::kFloat64);
  };
  OpContext ctx;
  ctx.is_train = true;
  ctx.requested = {ResourceManager::Get()->Request({}, ResourceRequest::kRandom)};
  dropout->Forward(ctx, {blob(data)}, {kWriteTo, kWriteTo}, {blob(out), blob(mask)}, {});
  size_t kept = 0;
  for (size_t i = 0; i < out.size(); ++i) {
    // The scale is a float quotient even though the data are doubles, so the comparison uses
    // 0.75f.
    ASSERT_THAT(mask[i], testing::AnyOf(0, 1 / 0.75f));
    ASSERT_EQ(out[i], 3 * mask[i]);
    kept += mask[i] != 0;
  }
  // The count has a standard deviation of about 27, so a margin of 200 practically never fails by
  // chance.
  EXPECT_NEAR(kept, 3000, 200);
}
