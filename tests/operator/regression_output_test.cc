/*
 * Checks the outputs and gradients of the three regression layers, and how a label shape is worked
 * out from the data shape. The gradients need no head gradient from outside, since they come from
 * comparing the output with the label.
 */
#include <quorvel/operator.h>

#include <memory>

#include "operator/check_operators.h"
#include "testing.h"

using quorvel::OperatorProperty;
using quorvel::TShape;

TEST(RegressionOutput, DividesTheGradientByTheLabelsOfASample) {
  const Values data = "(2,2) 0 0 1 -1", label = "(2,2) 0 1 0.5 0.5";
  const Values probabilities = "(2,2) 0.5 0.5 0.73105858 0.26894142";
  // Two labels per sample halve the gradients: the linear row ends with (-1-0.5)/2 = -0.75. In the
  // logistic row a grad_scale of 2 cancels the half. Data of (2,1) with two flat labels has one
  // label per sample, so nothing is divided.
  CheckOperators<float>({
      {"LinearRegressionOutput",
       "",
       {data, label},
       {data},
       GradientIs({"(2,2) 0 -0.5 0.25 -0.75"})},
      {"LogisticRegressionOutput",
       "grad_scale=2",
       {data, label},
       {probabilities},
       GradientIs({"(2,2) 0.5 -0.5 0.23105858 -0.23105858"})},
      // Equal values count as too small.
      {"MAERegressionOutput", "", {data, label}, {data}, GradientIs({"(2,2) -0.5 -0.5 0.5 -0.5"})},
      {"LinearRegressionOutput",
       "",
       {"(2,1) 3 4", "1 1"},
       {"(2,1) 3 4"},
       GradientIs({"(2,1) 2 3"})},
      {"LinearRegressionOutput", "", {"(0,2)", "(0,2)"}, {"(0,2)"}, GradientIs({"(0,2)"})},
      {"LinearRegressionOutput",
       "",
       {"(2,3)", "(6)"},
       Fails("Shape inconsistent, Provided=(6,), inferred shape=(2,3)")},
  });
}

TEST(RegressionOutput, FindsOutTheShapeOfItsLabel) {
  const struct {
    TShape data, label, inferred;
  } cases[] = {
      {{8, 5}, {}, {8, 5}},        {{8, 1}, {}, {8}},        {{8, 5}, {0, 5}, {8, 5}},
      {{8, 1}, {0}, {8}},          {{8, 1}, {0, 1}, {8, 1}}, {{8, 5}, {8, 5, 1}, {8, 5, 1}},
      {{0, 5}, {8, 5}, {8, 5}},    {{0, 5}, {}, {0, 5}},     {{4, 5, 3}, {0, 15}, {4, 15}},
      {{4, 5, 3}, {4, 0}, {4, 0}},
  };
  const std::unique_ptr<OperatorProperty> layer(OperatorProperty::Create("LinearRegressionOutput"));
  quorvel::Shapes out, aux;
  for (const auto& c : cases) {
    // A zero is an unknown size. Data of (4,5,3) fills a label of (0,15) to (4,15), as 5*3 = 15,
    // but (4,0) stays open although InferShape succeeds.
    quorvel::Shapes in = {c.data, c.label};
    EXPECT_TRUE(layer->InferShape(&in, &out, &aux));
    EXPECT_EQ(in[1], c.inferred) << "data " << c.data << " and label " << c.label;
  }
}
