/*
 * Checks the softmax layer whose backward pass yields the gradient of the cross entropy,
 * probability minus label, instead of the derivative of its output. The tables cover how labels
 * are read, scaled and ignored. A bound graph then shows the gradient multiplied by the one that
 * comes from above. The last tests call shape inference by itself and look at the errors for input
 * that does not fit.
 */
#include <quorvel/operator.h>

#include <memory>

#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

using namespace quorvel;

TEST(SoftmaxOutput, GivesProbabilitiesAndTheGradientOfTheCrossEntropy) {
  const char* const op = "SoftmaxOutput";
  // The last two labels are ignored, and the first one is 1.
  const Values data = "(5,2) 0", label = "1.9 -0.5 2 -1 -1.7", half = "(5,2) 0.5";
  const Values spots = "(2,2,3) 0", spot_label = "(2,3) 0 1 2 3 1 -1", spot_half = "(2,2,3) 0.5";
  // Labels are cut towards zero, so 1.9 means class 1 and -0.5 means class 0. A label that names
  // no class, such as 2 or -1, subtracts nothing and leaves the plain probabilities .5 .5, unless
  // use_ignore turns the row to 0. Batch normalisation divides by the 5 rows. Valid normalisation
  // divides by the 3 labels other than -1, even without use_ignore, so 3 * .5 / 3 = .5. When all
  // labels are ignored the gradient is 0, not a division by zero. With multi_output, grad_scale=3
  // is divided by the 3 spots.
  CheckOperators({
      {op,
       "",
       {"(1,3) 1001 1002 1003", "0"},
       {"(1,3) 0.09003057317 0.2447284711 0.6652409558"},
       GradientIs({"(1,3) -0.9099694268 0.2447284711 0.6652409558"})},
      {op, "", {data, label}, {half}, GradientIs({"(5,2) .5 -.5 -.5 .5 .5 .5 .5 .5 .5 .5"})},
      {"Softmax",
       "grad_scale=2",
       {data, label},
       {half},
       GradientIs({"(5,2) 1 -1 -1 1 1 1 1 1 1 1"})},
      {op,
       "grad_scale=2 use_ignore=1",
       {data, label},
       {half},
       GradientIs({"(5,2) 1 -1 -1 1 1 1 0 0 0 0"})},
      {op,
       "normalization=batch",
       {data, label},
       {half},
       GradientIs({"(5,2) .1 -.1 -.1 .1 .1 .1 .1 .1 .1 .1"})},
      {op,
       "normalization=valid grad_scale=3",
       {data, label},
       {half},
       GradientIs({"(5,2) .5 -.5 -.5 .5 .5 .5 .5 .5 .5 .5"})},
      {op,
       "normalization=valid use_ignore=1 ignore_label=1.2",
       {"(2,2) 0", "1 1"},
       {"(2,2) 0.5"},
       GradientIs({"(2,2) 0"})},
      // Probabilities as labels know of no normalisation and of no label to ignore.
      {op,
       "normalization=batch use_ignore=1 ignore_label=0 grad_scale=2",
       {"(2,2) 0", "(2,2) 0 1 0.25 0.75"},
       {"(2,2) 0.5"},
       GradientIs({"(2,2) 1 -1 0.5 -0.5"})},
      // Several dimensions: a softmax for each sample, for each row, or for each spot.
      {op,
       "",
       {"(2,2,2) 0", "(2,2) 1 3 0 0"},
       {"(2,2,2) 0.25"},
       GradientIs({"(2,2,2) .25 -.75 .25 .25 .25 .25 .25 -.75"})},
      {op,
       "preserve_shape=1 normalization=batch",
       {"(2,1,2) 0", "(2,1) 0 1"},
       {"(2,1,2) 0.5"},
       GradientIs({"(2,1,2) -.25 .25 .25 -.25"})},
      {op,
       "multi_output=1 preserve_shape=1 grad_scale=3",
       {spots, spot_label},
       {spot_half},
       GradientIs({"(2,2,3) -.5 .5 .5 .5 -.5 .5 .5 .5 .5 .5 -.5 .5"})},
  });
}

// All scores are 0, so both probabilities are 0.5. With class labels the own class gets 2 * (0.5 -
// 1) = -1 and the other 2 * 0.5 = 1. With a label of the data's shape, zeros are probabilities, so
// both get 1. Each is then multiplied by the output's gradient 1 2 3 4.
TEST(SoftmaxOutput, WeighsTheGradientWithThatOfItsOutput) {
  for (const TShape& label : {TShape{2}, TShape{2, 2}}) {
    const zorbel::Symbol softmax = Apply("SoftmaxOutput", {zorbel::Symbol::CreateVariable("x")},
                                         "softmax", {{"out_grad", "1"}, {"grad_scale", "2"}});
    // The label was not passed to the symbol, so it is bound under the name made from the layer's
    // name.
    const Bound bound(softmax,
                      {{"x", MakeArray({2, 2}, {0})}, {"softmax_label", MakeArray(label, {0})}});
    bound.executor->Forward(true);
    bound.executor->Backward({MakeArray({2, 2}, {1, 2, 3, 4})});
    const double own_class = label.ndim() == 1 ? -1 : 1;
    EXPECT_THAT(Read(bound.gradients.at("x")),
                testing::ElementsAre(own_class, 2, 3 * own_class, 4));
  }
}

// A label shape is completed from the data, and its own form decides which meaning it has. For
// images of (8,5,3,4) an unknown label becomes (8,12), one for each of the 3 * 4 spots, but a
// label that already has the spatial axes keeps them.
TEST(SoftmaxOutput, FindsOutWhatItsLabelIs) {
  const TShape unknown = {}, images = {8, 5, 3, 4};
  const struct {
    const char* multi_output;
    TShape data, label, inferred;
  } cases[] = {
      {"0", {32, 10}, unknown, {32}},
      {"0", {32, 10, 5}, {0, 10}, {32, 10}},
      {"0", {32, 10}, {0, 10}, {32, 10}},
      {"0", {7}, {9}, {9}},
      {"1", images, unknown, {8, 12}},
      {"1", images, {0, 3, 4}, {8, 3, 4}},
      {"1", images, {8, 0, 3, 4}, {8, 1, 3, 4}},
      {"1", images, {0, 5, 3, 4}, images},
      {"1", {8, 5}, unknown, {8, 1}},
      // Nothing is compared with what is not known yet.
      {"1", {0, 5, 3, 4}, unknown, {0, 12}},
      {"1", {8, 5, 0, 4}, {8, 12}, {8, 12}},
  };
  const std::unique_ptr<OperatorProperty> layer(OperatorProperty::Create("SoftmaxOutput"));
  Shapes out, aux;
  for (const auto& c : cases) {
    // One layer serves all cases, so its setting must be renewed before each inference.
    layer->Init({{"multi_output", c.multi_output}});
    Shapes in = {c.data, c.label};
    EXPECT_TRUE(layer->InferShape(&in, &out, &aux));
    EXPECT_EQ(in[1], c.inferred) << "data " << c.data << " and label " << c.label;
  }
}

// A one-dimensional data shape of 7 accepts 9 labels in inference above, but 3 are too few to run
// with.
TEST(SoftmaxOutput, RefusesBadInputBeforeItRuns) {
  const char* const op = "SoftmaxOutput";
  CheckOperators<float>({
      {op,
       "",
       {"(32,10)", "(16)"},
       Fails("Shape inconsistent, Provided=(16,), inferred shape=(32,)")},
      {op,
       "multi_output=1",
       {"(8,5,3,4)", "(8,5)"},
       Fails("Expecting (8,12) or (8,3,4). But got (8,5)")},
      {op, "multi_output=1", {"(4)", "(4)"}, Fails("needs data with an axis 1")},
      {op, "", {"(7)", "(3)"}, Fails("too few labels")},
      {op, "", {"(2,0)", "(2)"}, Fails("has no elements")},
  });
  CheckOperators<int32_t>(
      {{op, "", {"(2,2) 0", "0 0"}, Fails("only support floating point types, not int32")}});
}
