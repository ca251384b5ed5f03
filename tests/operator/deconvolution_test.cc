/*
 * Checks the layer that reverses the shape arithmetic of a convolution: each input element adds a
 * scaled copy of the kernel to the output, and copies overlap where the stride is shorter than the
 * kernel. Padding cuts the borders off, adj extends the far end, and a target shape replaces both.
 * There is no bias unless no_bias=0 asks for one.
 */
#include "operator/check_operators.h"
#include "operator/infer_shapes.h"
#include "testing.h"

TEST(Deconvolution, SpreadsEachElementOverAWindow) {
  const Values row = "(1,1,1,2) 1 10", kernel = "(1,1,1,3) 1 2 3";
  const std::string params = "kernel=(1,3) num_filter=1 stride=(1,2) ";
  // The copies 1 2 3 and 10 20 30 start two apart and meet in 3 + 10 = 13. The column that adj
  // adds gets only the bias. A target width of 4 is one less than 5, which takes one column from
  // the left and ignores the pad of 9.
  CheckOperators<double, float>({
      {"Deconvolution", params, {row, kernel}, {"(1,1,1,5) 1 2 13 20 30"}},
      {"Deconvolution", params + "pad=(0,1)", {row, kernel}, {"(1,1,1,3) 2 13 20"}},
      {"Deconvolution",
       params + "adj=(0,1) no_bias=0",
       {row, kernel, "100"},
       {"(1,1,1,6) 101 102 113 120 130 100"}},
      {"Deconvolution",
       params + "target_shape=(1,4) pad=(9,9)",
       {row, kernel},
       {"(1,1,1,4) 2 13 20 30"}},
      {"Deconvolution",
       "kernel=(1,1,5) num_filter=4 num_group=2 no_bias=0",
       {"(1,2,1,1) 1 10", "(2,2,1,1) 1 2 3 4", "1 2 3 4"},
       {"(1,4,1,1) 2 4 33 44"}},
      {"Deconvolution",
       "kernel=(3,2) num_filter=4 num_group=2 stride=(2,3) pad=(1,2) adj=(1,1) no_bias=0",
       {"(3,6,4,5)", "(6,2,3,2)", "(4)"},
       {}},
  });
}

// The weight starts with the input channels, unlike that of a convolution. A target size fills in
// only an axis whose input size is known.
TEST(Deconvolution, LeavesUnknownSizesUnknown) {
  const std::string params = "kernel=(3,3) stride=(2,2) num_filter=8 ";
  EXPECT_EQ(InferShapes("Deconvolution", params + "pad=(1,1)", {{1, 3, 0, 4}}),
            (Shapes{{1, 3, 0, 4}, {3, 8, 3, 3}, {1, 8, 0, 7}}));
  EXPECT_EQ(InferShapes("Deconvolution", params + "target_shape=(8,8)", {{1, 3, 4, 0}}).back(),
            (quorvel::TShape{1, 8, 8, 0}));
}

TEST(Deconvolution, RefusesWhatItCannotComputeBeforeItRuns) {
  const auto refused = [](const std::string& params, const char* text) {
    return OperatorCase{"Deconvolution",
                        "kernel=(3,3) num_filter=2 " + params,
                        {"(1,3,4,4)", "(3,2,3,3)"},
                        Fails(text)};
  };
  // The full output has side 6 at stride 1. A target of 5 therefore needs a pad of 1 with an adj
  // of 1, which is not below the stride. An adj must be below both kernel and stride, so the rows
  // with larger strides break one limit each.
  CheckOperators<float>({
      refused("num_group=0", "at least one group"),
      refused("adj=(1,)", "should be (y, x)"),
      refused("stride=(0,1)", "incorrect stride size: (0,1)"),
      refused("stride=(2,2) pad=(5,5)", "pad (5,5) exceeds the output"),
      refused("target_shape=(6,7)", "too big target shape"),
      refused("stride=(4,4) adj=(0,3)", "adj(x) must be samller than kernel(w)"),
      refused("stride=(2,2) adj=(2,0)", "must be smaller than stride"),
      refused("target_shape=(6,5)", "must be smaller than stride"),
      refused("workspace=0", "Minimum workspace size: 1344 Bytes"),
  });
  CheckOperators<vexil::half_t>({refused("", "Not implmented!")});
}
