/*
 * Checks the older convolution layer, whose shape inference reaches further than its computation.
 * Results are compared for images only; volumes and channels-last layouts get shapes but are
 * refused when the layer is to run. The refusals share one helper, which fixes four filters and no
 * bias.
 */
#include "operator/check_operators.h"
#include "operator/infer_shapes.h"
#include "testing.h"

TEST(ConvolutionV1, SlidesFiltersOverImages) {
  // The third stride has no axis to go with and is ignored: surplus values are accepted, while too
  // few are refused below.
  CheckOperators<double, float>({
      {"Convolution_v1",
       "kernel=(2,2) num_filter=1 stride=(1,1,7)",
       {"(1,1,3,3) 1 2 3 4 5 6 7 8 9", "(1,1,2,2) 1 0 0 2", "10"},
       {"(1,1,2,2) 21 24 30 33"}},
      {"Convolution_v1",
       "kernel=(3,3) num_filter=4 num_group=2 stride=(2,2) dilate=(2,2) pad=(1,0) no_bias=1",
       {"(2,2,7,8)", "(4,1,3,3)"},
       {}},
  });
}

// The unknown width stays 0 in the output, and the known height becomes 10 - 3 + 1 = 8. The weight
// holds 4/2 = 2 channels for each group.
TEST(ConvolutionV1, InfersMoreThanItCanCompute) {
  EXPECT_EQ(InferShapes("Convolution_v1", "kernel=(3,3) num_filter=6 num_group=2 layout=NHWC",
                        {{1, 10, 0, 4}}),
            (Shapes{{1, 10, 0, 4}, {6, 3, 3, 2}, {6}, {1, 8, 0, 6}}));
  EXPECT_EQ(InferShapes("Convolution_v1", "kernel=(3,3,3) num_filter=4", {{1, 2, 5, 6, 7}}).back(),
            (quorvel::TShape{1, 4, 3, 4, 5}));

  const auto refused = [](const std::string& params, std::vector<Values> inputs, const char* text) {
    return OperatorCase{"Convolution_v1", "num_filter=4 no_bias=1 " + params, inputs, Fails(text)};
  };
  const std::vector<Values> images = {"(1,3,4,4)", "(4,3,3,3)"},
                            volumes = {"(1,1,2,2,2)", "(4,1,2,2,2)"};
  // The least workspace of 124 counts floats, hence 496 bytes. In the last row the dilated kernel
  // would span 3 in a volume of side 2, yet the dilation is what gets reported.
  CheckOperators<float>({
      refused("kernel=(3,)", images, "1D convolution not supported"),
      refused("kernel=(3,3) num_group=0", images, "at least one group"),
      refused("kernel=(3,3) pad=(1,)", images, "a value for each axis"),
      refused("kernel=(3,3) dilate=(2,1)", images, "kernel size exceed input"),
      refused("kernel=(3,3) workspace=0", images,
              "(0 vs. 124) \nMinimum workspace size: 496 Bytes\nGiven: 0 Bytes"),
      refused("kernel=(3,3) layout=NHWC", {"(1,4,4,3)", "(4,3,3,3)"},
              "Only support NCHW and NCDHW"),
      refused("kernel=(3,3)", {"float16 (1,3,4,4)", "float16 (4,3,3,3)"}, "Not implmented!"),
      refused("kernel=(2,2,2)", volumes, "Volume convolution is not implmented in vexil"),
      refused("kernel=(2,2,2) dilate=(2,2,2)", volumes,
              "Dilate is not supported in 3d convolution"),
  });
}
