/*
 * Covers convolution over one, two and three axes, from shape inference to computed outputs. Small
 * cases carry outputs worked out by hand, while larger ones give only shapes and leave the outputs
 * open. Inference accepts more layouts than the computation does, so refusals are split into those
 * for parameters and shapes and those for what cannot be computed.
 */
#include "operator/check_operators.h"
#include "operator/infer_shapes.h"
#include "testing.h"

// The filter is not flipped: the first output is 1*1 + 5*2 + 10 = 21. In the second case padding
// turns the first channel into 0 1 2 3 4 0, and steps of two give 1*2 + 2*3 = 8 and 2*1 + 3*2 +
// 4*3 = 20. Each group reads only its own channel.
TEST(Convolution, SlidesFiltersOverImages) {
  CheckOperators<double, float>({
      {"Convolution",
       "kernel=(2,2) num_filter=1",
       {"(1,1,3,3) 1 2 3 4 5 6 7 8 9", "(1,1,2,2) 1 0 0 2", "10"},
       {"(1,1,2,2) 21 24 30 33"}},
      {"Convolution",
       "kernel=(3,) num_filter=2 num_group=2 no_bias=1 stride=(2,) pad=(1,)",
       {"(1,2,4) 1 2 3 4 1 1 1 1", "(2,1,3) 1 2 3 1 1 1"},
       {"(1,2,2) 8 20 2 3"}},
      {"Convolution",
       "kernel=(3,2) num_filter=4 num_group=2 stride=(2,1) pad=(1,2) dilate=(1,3)",
       {"(3,6,9,8)", "(4,3,3,2)", "(4)"},
       {}},
      {"Convolution",
       "kernel=(2,3,1) num_filter=2 pad=(0,1,0)",
       {"(2,2,3,4,5)", "(2,2,2,3,1)", "(2)"},
       {}},
  });
}

// The result lists the shapes of data, weight, bias and output, in that order. A size of 0 is
// unknown, and an empty shape says nothing at all.
TEST(Convolution, InfersShapes) {
  const auto infer = [](const std::string& params, const quorvel::TShape& data,
                        const quorvel::TShape& out = {}) {
    return InferShapes("Convolution", "num_filter=8 " + params, {data}, {out});
  };
  // The height is (32 + 2 - 3)/2 + 1 = 16, rounded down. A dilation of 2 spreads three columns
  // over five, so the width is 30 - 5 + 1 = 26.
  EXPECT_EQ(infer("kernel=(3,3) pad=(1,0) stride=(2,1) dilate=(1,2)", {2, 3, 32, 30}),
            (Shapes{{2, 3, 32, 30}, {8, 3, 3, 3}, {8}, {2, 8, 16, 26}}));
  EXPECT_EQ(infer("kernel=5 pad=1", {2, 4, 9}), (Shapes{{2, 4, 9}, {8, 4, 5}, {8}, {2, 8, 7}}));
  // With channels last the weight also has its channels last, 6/2 = 3 for each group.
  EXPECT_EQ(infer("kernel=(3,2,1) layout=NDHWC num_group=2", {2, 7, 8, 9, 6}),
            (Shapes{{2, 7, 8, 9, 6}, {8, 3, 2, 1, 3}, {8}, {2, 5, 7, 9, 8}}));
  // What is unknown of the data follows from the output where the stride is 1.
  EXPECT_EQ(infer("kernel=(3,3) stride=(1,2)", {0, 3, 0, 0}, {4, 8, 28, 28}),
            (Shapes{{4, 3, 30, 0}, {8, 3, 3, 3}, {8}, {4, 8, 28, 28}}));
  // Without the rank and channels of the data, not even the weight can be inferred.
  EXPECT_EQ(infer("kernel=(3,3)", {}), (Shapes{{}, {}, {}, {}}));
}

TEST(Convolution, RefusesParametersAndShapesThatDoNotFit) {
  struct Case {
    const char* params;
    quorvel::TShape data;
    const char* error;
  };
  // With four channels here and six filters below, two groups would divide both, but four groups
  // divide only the channels. A kernel of 3 dilated by 3 spans 7, more than the side of 5.
  const quorvel::TShape image = {1, 4, 5, 5};
  for (const Case& c : std::vector<Case>{
           {"kernel=(1,1,1,1)", image, "4D convolution not supported"},
           {"kernel=(3,3) num_group=0", image, "a convolution has at least one group"},
           {"kernel=(3,3) stride=(2,)", image, "should have the same length as kernel"},
           {"kernel=(3,3) dilate=(2,2,2)", image, "should have the same length as kernel"},
           {"kernel=(3,3) pad=(1,)", image, "should have the same length as kernel"},
           {"kernel=(3,3) num_group=2", {1, 3, 5, 5}, "input num_filter must divide group size"},
           {"kernel=(3,3) num_group=4", image, "output num_filter must divide group size"},
           {"kernel=(3,3) stride=(0,1)", image, "incorrect stride size: (0,1)"},
           {"kernel=(3,3) dilate=(3,3)", image, "kernel size exceed input"},
           {"kernel=(7,)", {1, 4, 5}, "kernel size exceed input"},
           {"kernel=(3,)", image, "Input data should be 3D in batch-num_filter-x"},
           {"kernel=(3,3) layout=NCW", image, "Invalid layout for 4d shape 8"},
           {"kernel=(3,3,3) dilate=(2,1,1)",
            {1, 4, 5, 5, 5},
            "Dilate is not supported in 3d convolution"}}) {
    EXPECT_ERROR(InferShapes("Convolution", std::string("num_filter=6 ") + c.params, {c.data}),
                 c.error);
  }
}

// The shapes fit in each case, so that the layout or the element type alone is refused. The NHWC
// inputs have their channels last for the same reason.
TEST(Convolution, RefusesWhatItCannotComputeBeforeItRuns) {
  const std::vector<Values> inputs = {"(1,3,3,1) 1", "(1,2,2,1) 1", "1"};
  CheckOperators<float>({{"Convolution", "kernel=(2,2) num_filter=1 layout=NHWC", inputs,
                          Fails("Only support NCW, NCHW and NCDHW layout")}});
  const std::vector<Values> images = {"(1,1,3,3) 1", "(1,1,2,2) 1", "1"};
  CheckOperators<vexil::half_t>(
      {{"Convolution", "kernel=(2,2) num_filter=1", images, Fails("Not implmented!")}});
  CheckOperators<uint8_t>({{"Convolution", "kernel=(2,2) num_filter=1", images,
                            Fails("This operation only support floating point types not uint8")}});
}
