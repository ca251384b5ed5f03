/*
 * Checks the layer that maps a regular grid through an affine matrix and samples the image there
 * bilinearly. Coordinates run from -1 to 1 between the centres of the border pixels. Values and
 * gradients come from small images that can be worked out by hand, and a layer that is run
 * directly shows that its backward pass can be repeated.
 */
#include "operator/run_layer.h"

namespace {

OperatorCase Transform(const std::string& target_shape, std::vector<Values> inputs,
                       Expected expected, Gradients gradients = {}) {
  return {"SpatialTransformer",
          "transform_type=affine sampler_type=bilinear target_shape=" + target_shape, inputs,
          expected, gradients};
}

}  // namespace

// A zero matrix sends all six points to the centre, the mean 2.5, so each pixel collects 6 / 4 =
// 1.5. Doubling x puts the points at pixels -0.5 and 1.5 of the middle row 2 3: the left gives 2 -
// 0.5 = 1.5, the right 0.5 * 3 = 1.5. A third number in target_shape has no effect.
TEST(SpatialTransformer, SamplesAtTheTransformedGrid) {
  const Values image = "(1,1,2,2) 1 2 3 4", identity = "(1,6) 1 0 0 0 1 0";
  CheckOperators<double, float>({
      Transform("(2,3)", {image, "(1,6) 0"}, {"(1,1,2,3) 2.5"},
                GradientIs({"(1,1,2,2) 1.5", "(1,6) 0 0 3 0 0 6"})),
      Transform("(2,3,9)", {image, identity}, {"(1,1,2,3) 1 1.5 2 3 3.5 4"}, GradientOf({0})),
      Transform("(1,1)", {image, identity}, {"(1,1,1,1) 1"}, GradientOf({0})),
      // Left of the image its slope goes on; to the right it fades to 0.
      Transform("(1,2)", {image, "(1,6) 2 0 0 0 0 0"}, {"(1,1,1,2) 1.5 1.5"}, GradientOf({1})),
      Transform("(1,1)", {image, "(1,6) 0 0 0 0 0 -5"}, {"(1,1,1,1) -2.5"}),
      Transform("(1,2)", {image, "(1,6) 1 0 1e12 0 0 0"}, {"(1,1,1,2) 0"}),
      Transform("(3,5)",
                {"(2,3,4,4)", "(2,6) 0.9 0.2 0.07 -0.3 1.1 0.03 0.5 -0.6 0.21 0.4 0.7 -0.29"}, {}),
  });
}

TEST(SpatialTransformer, RefusesBadCalls) {
  CheckOperators<float>({
      Transform("(3,)", {"(2,1,2,2)", "(2,6)"}, Fails("incorrect target_shape: (3,)")),
      Transform("(3,0)", {"(2,1,2,2)", "(2,6)"}, Fails("incorrect target_shape: 0")),
      Transform("(3,3)", {"(2,1,2,2)", "(2,4)"}, Fails("should be 6")),
      Transform("(3,3)", {"(2,1,2,2)", "(3,6)"}, Fails("do not match total elements")),
      Transform("(3,3)", {"float16 (2,1,2,2)", "float16 (2,6)"}, Fails("Not implmented!")),
  });
}

TEST(SpatialTransformer, ObeysRequestsAndKeepsItsGridsThroughBackward) {
  RunLayer layer(
      "SpatialTransformer",
      {{"transform_type", "affine"}, {"sampler_type", "bilinear"}, {"target_shape", "(3,4)"}},
      {"(1,2,3,3)", "(1,6) 0.9 0.2 0.1 -0.3 0.8 0"});
  layer.ExpectRequestsObeyed();
  // Both passes must agree, so the first may not alter the state that the second reads.
  const RunLayer::Arrays first = layer.Backward();
  EXPECT_EQ(layer.Backward(), first);
}
