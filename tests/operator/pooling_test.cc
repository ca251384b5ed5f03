/*
 * Checks Pooling and Pooling_v1 through tables of parameters, inputs and expected results or
 * errors. The two layers differ at the borders: Pooling leaves padding out of a maximum, while
 * Pooling_v1 counts it as zeros. Rows with an empty list of outputs state no values of their own.
 */
#include "operator/check_operators.h"
#include "testing.h"

TEST(Pooling, ReducesWindows) {
  // The first window holds 1 2 4 5, so its maximum is 5, its sum 12 and its mean 3. With padding,
  // the last average is (6+9+0)/3 = 5. The full convention divides a cut window by the cells it
  // has, (3+5)/2 = 4, and a window that starts behind the input gives 0.
  CheckOperators({
      {"Pooling", "kernel=(2,2) pool_type=max", {"(1,1,2,3) 1 2 3 4 5 0"}, {"(1,1,1,2) 5 5"}},
      {"Pooling", "kernel=(2,2) pool_type=sum", {"(1,1,2,3) 1 2 3 4 5 0"}, {"(1,1,1,2) 12 10"}},
      {"Pooling", "kernel=(2,2) pool_type=avg", {"(1,1,2,3) 1 2 3 4 5 0"}, {"(1,1,1,2) 3 2.5"}},
      // An average counts the padding, a maximum ignores it.
      {"Pooling", "kernel=(3,) pad=(1,) pool_type=avg", {"(1,1,3) 3 6 9"}, {"(1,1,3) 3 6 5"}},
      {"Pooling", "kernel=(3,) pad=(1,) pool_type=max", {"(1,1,3) -3 -6 -9"}, {"(1,1,3) -3 -3 -6"}},
      // The last window is cut, and behind it there may be one without cells.
      {"Pooling",
       "kernel=(3,) stride=(2,) pool_type=avg pooling_convention=full",
       {"(1,1,4) 1 2 3 5"},
       {"(1,1,2) 2 4"}},
      {"Pooling",
       "kernel=(1,) stride=(2,) pool_type=avg pooling_convention=full",
       {"(1,1,4) 1 2 3 4"},
       {"(1,1,3) 1 3 0"}},
      // Among equal maxima the first one gets the gradient.
      {"Pooling",
       "kernel=(2,2) pool_type=max global_pool=1",
       {"(1,2,2,2) 1 3 3 2 0 -1 0 -1"},
       {"(1,2,1,1) 3 0"},
       GradientIs({"(1,2,2,2) 0 1 0 0 1 0 0 0"})},
  });
}

TEST(Pooling, WalksOverOneToThreeAxes) {
  for (const std::string type : {"max", "avg", "sum"}) {
    const auto row = [&](const std::string& params, const char* data) {
      return OperatorCase{"Pooling", params + " pool_type=" + type, {data}, {}};
    };
    // The length of the kernel sets the number of axes walked over, and the data has two more, for
    // batch and channel.
    CheckOperators({
        row("kernel=(2,) stride=(3,)", "(2,1,700)"),
        row("kernel=(3,2) stride=(2,1) pad=(1,1)", "(2,3,7,5)"),
        row("kernel=(3,3) stride=(2,2) pooling_convention=full", "(1,2,8,8)"),
        row("kernel=(5,4)", "(1,2,5,6)"),
        row("kernel=(2,3,2) stride=(1,2,2) pad=(0,1,1)", "(2,1,3,5,6)"),
        row("kernel=(1,1,1) global_pool=1", "(2,2,3,4,5)"),
        row("kernel=(1,1) pad=(1,1) global_pool=1", "(2,2,4,4)"),
    });
  }
}

TEST(Pooling, AddsUpEveryCellOfALargeImage) {
  // The image has 1048576 cells of 0.1. Near 100000 neighbouring floats lie about 0.008 apart, so
  // a plain running sum in float32 would round at every step and drift far from 104857.6.
  CheckOperators<float>({{"Pooling",
                          "kernel=(1,1) pool_type=sum global_pool=1",
                          {"(1,1,1024,1024) 0.1"},
                          {"(1,1,1,1) 104857.6"},
                          NoGradient()}});
}

TEST(Pooling, RefusesWhatDoesNotFit) {
  const std::vector<Values> image = {"(1,1,2,2)"};
  // A kernel is measured against the padded input, here 2+1+1 = 4 against 5. It has to fit even
  // with global_pool, as the row with a kernel of 3 on an axis of 2 shows.
  CheckOperators<float>({
      {"Pooling", "kernel=(1,1,1,1) pool_type=max", image, Fails("4D pooling not supported")},
      {"Pooling", "kernel=(2,2) stride=(1,) pool_type=max", image,
       Fails("stride and kernel should have the same length")},
      {"Pooling", "kernel=(2,2) pad=(1,) pool_type=max", image,
       Fails("pad and kernel should have the same length")},
      {"Pooling", "kernel=(5,5) pad=(1,1) pool_type=max", image,
       Fails("kernel size (5) exceeds input (2 padded to 4)")},
      {"Pooling",
       "kernel=(1,1,3) pool_type=max global_pool=1",
       {"(1,1,2,2,2)"},
       Fails("(3 vs. 2) kernel size exceeds")},
      {"Pooling", "kernel=(1,1) pool_type=max", {"(2,2)"}, Fails("should be  3D in (batch, chan")},
      {"Pooling", "kernel=(1,) pool_type=max", image, Fails("should be 3D in (batch, channel, x)")},
  });
  CheckOperators<uint8_t>({{"Pooling",
                            "kernel=(1,1) pool_type=max",
                            {"(1,1,2,2) 1"},
                            Fails("only support floating point types not uint8")}});
}

TEST(PoolingV1, TakesThePaddingForZeros) {
  // In the first row the outer windows contain padding, whose 0 beats -1; just the middle window
  // lies wholly on data, so each cell gets a gradient of 1 from it. Averages divide by the whole
  // kernel: a window with two cells of 1 gives 2/4 and the corner 1/4. The global average divides
  // by the padded area, 4/16 = 0.25.
  CheckOperators({
      // All cells with the value of a maximum get its gradient.
      {"Pooling_v1",
       "kernel=(2,2) pad=(1,1) pool_type=max",
       {"(1,1,2,2) -1"},
       {"(1,1,3,3) 0 0 0 0 -1 0 0 0 0"},
       GradientIs({"(1,1,2,2) 1"})},
      {"Pooling_v1",
       "kernel=(2,2) stride=(2,2) pool_type=avg pooling_convention=full",
       {"(1,1,3,3) 1"},
       {"(1,1,2,2) 1 0.5 0.5 0.25"}},
      {"Pooling_v1",
       "kernel=(1,1) pad=(1,1) pool_type=avg global_pool=1",
       {"(1,1,2,2) 1"},
       {"(1,1,1,1) 0.25"}},
  });
  for (const std::string type : {"max", "avg", "sum"}) {
    CheckOperators({{"Pooling_v1",
                     "kernel=(3,2) stride=(2,1) pad=(0,1) pool_type=" + type,
                     {"(2,3,8,5)"},
                     {}}});
  }
}

TEST(PoolingV1, RefusesWhatItCannotCompute) {
  // Only kernels of two axes on 4D data are computed, and the layer has no cudnn_off parameter.
  CheckOperators<float>({
      {"Pooling_v1", "kernel=(2,) pool_type=max", {"(1,1,4)"}, Fails("1D pooling not supported")},
      {"Pooling_v1", "kernel=(2,2) pool_type=max", {"(1,1,4)"}, Fails("should be 4D in")},
      {"Pooling_v1",
       "kernel=(2,2,2) pool_type=max",
       {"(1,1,4,4,4)"},
       Fails("3D kernel not implemented")},
      {"Pooling_v1",
       "kernel=(1,1) pool_type=max cudnn_off=1",
       {"(1,1,4,4)"},
       Fails("Cannot find argument 'cudnn_off'")},
  });
}
