/*
 * Checks the product of flattened samples with a weight matrix plus a bias, with small results
 * worked out by hand and a larger case that gives only shapes. Empty batches and unsupported
 * element types follow.
 */
#include "operator/check_operators.h"
#include "testing.h"

// The first sample gives 1 + 10 = 11 and 2 + 3 + 20 = 25. Data with one axis count as samples of
// one element, and further axes are flattened, 3*5*5 = 75.
TEST(FullyConnected, MultipliesSamplesWithWeights) {
  CheckOperators<double, float>({
      {"FullyConnected",
       "num_hidden=2",
       {"(2,3) 1 2 3 4 5 6", "(2,3) 1 0 0 0 1 1", "10 20"},
       {"(2,2) 11 25 14 31"}},
      {"FullyConnected", "num_hidden=3 no_bias=1", {"2 3", "(3,1) 1 2 3"}, {"(2,3) 2 4 6 3 6 9"}},
      {"FullyConnected", "num_hidden=300", {"(40,3,5,5)", "(300,75)", "(300)"}, {}},
      {"FullyConnected",
       "num_hidden=2",
       {"(2,3)", "(2,4)", "1 2"},
       Fails("Shape inconsistent, Provided=(2,4), inferred shape=(2,3)")},
      {"FullyConnected", "num_hidden=0", {"(2,3)", "(2,3)", "1 2"}, Fails("num_hidden")},
  });
}

// The gradients of weight and bias do have elements here, so they must be set to zero and not left
// as they were.
TEST(FullyConnected, SumsNothingForNoSamples) {
  CheckOperators<float>({{"FullyConnected",
                          "num_hidden=2",
                          {"(0,3)", "(2,3)", "1 2"},
                          {"(0,2)"},
                          GradientIs({"(0,3)", "(2,3) 0", "0 0"})}});
}

TEST(FullyConnected, RefusesOtherTypesBeforeItRuns) {
  CheckOperators<vexil::half_t>(
      {{"FullyConnected",
        "num_hidden=1",
        {"(1,1)", "(1,1)", "1"},
        Fails("float16 fully connected layer is currentlyonly supported by CuDNN version.")}});
  CheckOperators<uint8_t>({{"FullyConnected",
                            "num_hidden=1",
                            {"(1,1) 1", "(1,1) 1", "1"},
                            Fails("Unsupported type 3")}});
}
