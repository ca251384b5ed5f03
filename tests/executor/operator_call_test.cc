// What becomes of arrays without elements, in the direct call and in binding.
#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

namespace quorvel {
namespace {

using testing::ElementsAre;
using zorbel::Symbol;

NDArray Floats(const TShape& shape) { return MakeArray(shape, {1}, vexil::kFloat32); }

// A case lists the operator, its parameters, its inputs, the outputs it must give and the
// gradients. Where an input has elements but the output has none, nothing depends on that input,
// so its gradient must be written as zeros: dot of (0,3) and (3,2) gives (0,2), and the (3,2)
// input gets 0 throughout.
TEST(EmptyArrays, GiveEmptyOutputsAndGradientsOfZero) {
  CheckOperators<float>({
      {"transpose", "", {"(0,3)"}, {"(3,0)"}, GradientIs({"(0,3)"})},
      {"Convolution",
       "kernel=(1,) num_filter=2",
       {"(0,3,4)", "(2,3,1)", "(2)"},
       {"(0,2,4)"},
       GradientIs({"(0,3,4)", "(2,3,1) 0", "0 0"})},
      {"BatchNorm", "", {"(4,0)", "(0)", "(0)", "(0)", "(0)"}, {"(4,0)"}, GradientIs({"(4,0)"})},
      {"dot", "", {"(0,3)", "(3,2)"}, {"(0,2)"}, GradientIs({"(0,3)", "(3,2) 0"})},
  });
}

// Here the output has elements although the data has none. A sum or average over nothing is 0, and
// a maximum is the lowest float. FullyConnected is left with its bias "1 2" in each of 3 rows, so
// the bias gradient adds up to "3 3". BatchNorm hands back its last two inputs as mean and
// variance.
TEST(EmptyArrays, HaveAMeaningWhereTheOperatorGivesThemOne) {
  const std::string global = "global_pool=1 kernel=(1,1) pool_type=";
  CheckOperators<float>({
      {"Pooling", global + "avg", {"(1,2,3,0)"}, {"(1,2,1,1) 0"}, GradientIs({"(1,2,3,0)"})},
      {"Pooling", global + "max", {"(1,1,0,3)"}, {"(1,1,1,1) -3.4028234e38"}, NoGradient()},
      {"Pooling_v1", global + "avg", {"(1,2,3,0)"}, {"(1,2,1,1) 0"}, GradientIs({"(1,2,3,0)"})},
      {"FullyConnected",
       "num_hidden=2",
       {"(3,0)", "(2,0)", "1 2"},
       {"(3,2) 1 2 1 2 1 2"},
       GradientIs({"(3,0)", "(2,0)", "3 3"})},
      {"softmax_cross_entropy", "", {"(0,5)", "(0)"}, {"0"}, NoGradient()},
      {"BatchNorm",
       "output_mean_var=1",
       {"(0,2)", "1 1", "0 0", "1 2", "3 4"},
       {"(0,2)", "1 2", "3 4"},
       NoGradient()},
  });
}

// Here the other input has a size that the empty data contradicts, such as 3 labels' worth of rows
// beside 0 labels.
TEST(EmptyArrays, AreRefusedBesideSizesThatTheyLack) {
  CheckOperators<float>({
      {"Convolution",
       "kernel=(1,) num_filter=2 no_bias=1",
       {"(1,0,4)", "(2,3,1)"},
       Fails("data of operator Convolution has no elements")},
      {"FullyConnected",
       "num_hidden=3 no_bias=1",
       {"(2,0)", "(3,5)"},
       Fails("weight of shape (3,5) for data of shape (2,0)")},
      {"LeakyReLU", "act_type=prelu", {"(2,0,2)", "(3)"}, Fails("shape")},
      {"softmax_cross_entropy", "", {"(3,5)", "(0)"}, Fails("shape")},
  });
}

TEST(EmptyArrays, AreRefusedWhereTheOutputHasItsSizeFromElsewhere) {
  const Symbol convolution = Apply("Convolution", {Symbol::CreateVariable("x")}, "conv",
                                   {{"kernel", "(1,)"}, {"num_filter", "1"}});
  // The sum ties the convolution's output to the shape (1,1,8) of y, which neither empty x can
  // produce, so binding has to fail.
  const Symbol sum = convolution + Symbol::CreateVariable("y");
  for (const TShape& shape : {TShape{1, 1, 0}, TShape{0, 1, 8}}) {
    EXPECT_ERROR(Bound(sum, {{"x", Floats(shape)}, {"y", Floats({1, 1, 8})}}),
                 "data of operator Convolution has no elements");
  }
}

TEST(EmptyArrays, LeaveAGradientThatIsAddedTo) {
  const Symbol layer =
      Apply("LeakyReLU", {Symbol::CreateVariable("x")}, "relu", {{"act_type", "prelu"}});
  // With kAddTo an empty batch adds nothing, so the ones must survive Train; zeros written over
  // them would show here.
  const Bound bound(layer, {{"x", Floats({0, 2})}, {"relu_gamma", Floats({2})}}, {kAddTo});
  bound.Train();
  EXPECT_THAT(Read(bound.gradients.at("relu_gamma")), ElementsAre(1, 1));
}

}  // namespace
}  // namespace quorvel
