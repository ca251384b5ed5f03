#include "operator/run_layer.h"

using ::testing::ElementsAre;

TEST(Correlation, ComparesDisplacedWindows) {
  const Values digits = "(1,1,3,3) 1 2 3 4 5 6 7 8 9", ones = "(1,1,3,3) 1";
  CheckOperators<float>({
      {"Correlation", "", {digits, digits}, {"(1,9,1,1) 5 10 15 20 25 30 35 40 45"}},
      // Of equal values, the first counts as the larger.
      {"Correlation",
       "is_multiply=0",
       {digits, digits},
       {"(1,9,1,1) 4 3 2 1 0 1 2 3 4"},
       GradientIs({"(1,1,3,3) 0 0 0 0 1 0 0 0 0", "(1,1,3,3) -1 -1 -1 -1 -1 1 1 1 1"})},
      // The two slopes are opposite even where nothing compares.
      {"Correlation",
       "is_multiply=0 max_displacement=0",
       {"(1,1,1,1) nan", "(1,1,1,1) 1"},
       {"(1,1,1,1) nan"},
       GradientIs({"(1,1,1,1) -1", "(1,1,1,1) 1"})},
      {"Correlation",
       "kernel_size=3 max_displacement=0 pad_size=1 stride1=2",
       {digits, "(1,1,3,3) 9"},
       {"(1,1,2,2) 12 16 24 28"}},
      // The displacements are -2, 0 and 2, but the border is 3.
      {"Correlation",
       "max_displacement=3 stride2=2 pad_size=3 stride1=3",
       {ones, digits},
       {"(1,9,1,1) 0 0 0 0 1 3 0 7 9"}},
      // More channels than are summed side by side.
      {"Correlation",
       "kernel_size=3 max_displacement=0 is_multiply=0",
       {"(2,19,3,4) 1", "(2,19,3,4) 4"},
       {"(2,1,1,2) 3"}},
      // Windows that overlap, and windows with gaps between them.
      {"Correlation",
       "kernel_size=3 max_displacement=2 stride2=2 pad_size=2",
       {"(2,7,4,5)", "(2,7,4,5)"},
       {}},
      {"Correlation", "stride1=3 pad_size=1", {"(2,17,5,7)", "(2,17,5,7)"}, {}},
  });
}

TEST(Correlation, RefusesWindowsThatLeaveTheImages) {
  const auto row = [](const char* params, const char* data2, const char* error) {
    return OperatorCase{"Correlation", params, {"(1,1,4,5)", data2}, Fails(error)};
  };
  CheckOperators<float>({
      row("kernel_size=2", "(1,1,4,5)", "must be an odd number"),
      row("kernel_size=0", "(1,1,4,5)", "must be an odd number"),
      row("stride2=0", "(1,1,4,5)", "stride2 must not be 0"),
      row("stride1=0", "(1,1,4,5)", "don't fit in blob"),
      row("max_displacement=2", "(1,1,4,5)", "don't fit in blob"),
      row("pad_size=2147483648", "(1,1,4,5)", "too many"),
      row("", "(1,1,4,4)", "Shape inconsistent"),
      row("", "(1,4,5)", "data should be a 4D tensor"),
  });
}

TEST(Correlation, KeepsPaddedCopiesWithTheChannelsLast) {
  RunLayer layer("Correlation", {{"pad_size", "1"}}, {"(1,2,1,1) 1 2", "(1,2,1,1) 3 4"});
  // No geometry is left over from a forward pass: this reads what the copies happen to hold.
  EXPECT_THAT(layer.Backward()[0], ElementsAre(9 * 7 * 7 / 2.0f, 9 * 7 * 7 / 2.0f));
  EXPECT_THAT(layer.Forward()[2],
              ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 3, 4, 0, 0, 0, 0, 0, 0, 0, 0));
  layer.ExpectRequestsObeyed();
}
