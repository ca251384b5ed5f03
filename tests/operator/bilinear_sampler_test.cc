/*
 * Tests an operator that reads images at the points of a grid, whose two channels hold x and y
 * with -1 and 1 at the image's edges. Small cases written as text state the expected outputs,
 * gradients or error messages, and type inference is asked directly on the layer. The last tests
 * run larger layers to check requests and that threading does not change the gradient.
 */
#include <cmath>

#include "operator/run_layer.h"

using ::testing::ElementsAre;

// A coordinate x falls on column (x + 1) * (width - 1) / 2, and y likewise on a row. The first
// point (-0.5, 0) lands at column 0.5, row 0.5: (1 + 2 + 8 + 16) / 4 = 6.75. The last (1.5, 2)
// lands at column 2.5, row 1.5, where only 32 lies inside: 32 * 0.25 = 8.
TEST(BilinearSampler, InterpolatesWithZerosAroundTheImage) {
  const Values image = "(1,1,2,3) 1 2 4 8 16 32";
  const Values between = "(1,2,1,4) -0.5 0.25 -1.5 1.5 0 0.5 -0.5 2";
  CheckOperators({
      {"BilinearSampler", "", {image, between}, {"(1,1,1,4) 6.75 15.625 1.375 8"}},
      {"BilinearSampler", "", {image, between}, {}, GradientOf({0})},
      {"BilinearSampler", "", {image, between}, {}, GradientOf({1})},
      // On a pixel, the slope is that towards the next one.
      {"BilinearSampler",
       "",
       {image, "(1,2,2,1) -1 1 -1 1"},
       {"(1,1,2,1) 1 32"},
       GradientIs({"(1,1,2,3) 1 0 0 0 0 1", "(1,2,2,1) 1 -32 3.5 -16"})},
      {"BilinearSampler", "", {"(1,2,1,1) 3 5", "(1,2,1,1) 9 -9"}, {"(1,2,1,1) 3 5"}},
  });
  // Coordinates too large for an integer index must still count as outside, while nan has to reach
  // the output.
  CheckOperators<double, float>({
      {"BilinearSampler", "", {image, "(1,2,1,3) 3e38 -3e38 0 0 0 -1e12"}, {"(1,1,1,3) 0"}},
      {"BilinearSampler", "", {image, "(1,2,1,1) nan 0"}, {"(1,1,1,1) nan"}, NoGradient()},
      // More points than are located at once.
      {"BilinearSampler", "", {"(2,3,4,6)", "(2,2,25,23)"}, {}},
  });
  // Column (200 + 1) * 255.5 is about 51355, where half precision moves in steps of 32 and cannot
  // tell neighbouring columns apart.
  CheckOperators<vexil::half_t>(
      {{"BilinearSampler", "", {"(1,1,1,512) 1", "(1,2,1,2) 200 -200 0 0"}, {"(1,1,1,2) 0"}}});
}

TEST(BilinearSampler, RefusesGridsThatDoNotFit) {
  const auto row = [](const char* grid, const char* error) {
    return OperatorCase{"BilinearSampler", "", {"(2,1,2,2)", grid}, Fails(error)};
  };
  CheckOperators<float>({
      row("(3,2,2,2)", "each image needs a grid"),
      row("(2,3,2,2)", "incorrect grid shape[1], should be 2"),
      row("(2,2,4)", "Sampler grid should be 4D"),
      row("float64 (2,2,2,2)", "Non-uniform data type in BilinearSampler"),
  });
}

TEST(BilinearSampler, TakesItsTypeFromAnyInput) {
  const std::unique_ptr<quorvel::OperatorProperty> layer(
      quorvel::OperatorProperty::Create("BilinearSampler"));
  quorvel::Types in = {-1, -1}, out, aux;
  EXPECT_ERROR(layer->InferType(&in, &out, &aux), "Not enough information to infer type");
  in = {-1, vexil::kFloat64};
  // The type is known for the grid alone and has to spread back to the image.
  layer->InferType(&in, &out, &aux);
  EXPECT_THAT(in, ElementsAre(vexil::kFloat64, vexil::kFloat64));
}

TEST(BilinearSampler, ObeysRequests) {
  RunLayer("BilinearSampler", {}, {"(2,2,3,3)", "(2,2,4,4)"}).ExpectRequestsObeyed();
}

// Threads share a single plane by its rows, and many planes whole.
TEST(BilinearSampler, HasTheSameGradientHoweverThreadsShareIt) {
  Values grid = "(1,2,150,150)";
  for (size_t i = 0; i < grid.data.size(); ++i) grid.data[i] = 1.1 * std::sin(i * 1e-3 * i);
  const std::vector<float> one =
      RunLayer("BilinearSampler", {}, {"(1,1,37,20)", grid}).Backward()[0];
  std::vector<float> many = RunLayer("BilinearSampler", {}, {"(1,64,37,20)", grid}).Backward()[0];
  // Keeps the first plane, 37 * 20 = 740 values. The comparison is exact, so the order in which
  // floats are summed must not depend on the split.
  many.resize(one.size());
  EXPECT_EQ(one, many);
}
