/*
 * Checks the summed cross entropy of softmax outputs against class labels, its gradient for the
 * data, and the refusal of bad shapes, types and label gradients.
 */
#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

TEST(SoftmaxCrossEntropy, AddsUpTheLossesOfAllSamples) {
  const char* const op = "softmax_cross_entropy";
  // Two samples with two equal classes lose 2 * ln 2 = 1.386. In the clipped case all four samples
  // lose -ln(1e-8) = 18.42, three of them because their label is no class; these have plain
  // probabilities as gradients, with no 1 subtracted.
  CheckOperators({
      {op, "", {"(3,4)", "0 1.9 3"}, {}, GradientOf({0})},
      {op, "", {"(2,2) 0", "1 0"}, {"1.3862943611"}, GradientOf({0})},
      // What has no probability counts as if it had one of 1e-8.
      {op,
       "",
       {"(4,2) 0 -1000 0 0 0 0 0 0", "1 -1 2 10000"},
       {"73.682722974"},
       GradientIs({"(4,2) 1 -1 .5 .5 .5 .5 .5 .5"})},
      {op, "", {"(2,2,1)", "0 0"}, Fails("SoftmaxCrossEntropy only accept 2D data")},
      {op, "", {"(2,2)", "(2,1)"}, Fails("SoftmaxCrossEntropy only accept 1D label")},
      {op, "", {"(2,2)", "(3)"}, Fails("SoftmaxCrossEntropy: data label shape mismatch")},
  });
  CheckOperators<int32_t>({{op, "", {"(1,1) 0", "0"}, Fails("floating point types, not int32")}});
}

TEST(SoftmaxCrossEntropy, RefusesTheGradientOfTheLabel) {
  using namespace quorvel;
  const Bound bound(Apply("softmax_cross_entropy", {zorbel::Symbol::CreateVariable("data"),
                                                    zorbel::Symbol::CreateVariable("label")}),
                    {{"data", MakeArray({2, 3}, {0})}, {"label", MakeArray({2}, {0})}});
  bound.Train();
  // Asking for the label's gradient spoils that of the data too, and the error shows only on
  // reading.
  EXPECT_ERROR(Read(bound.gradients.at("data")), "Cannot take gradient wrt label");
}
