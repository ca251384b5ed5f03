/*
 * Checks sampling grids made from affine matrices and from optical flows. Table cases give shapes,
 * values and expected errors to CheckOperators, while RunLayer is used where single outputs or
 * write requests are looked at. Each grid holds all x positions first and then all y positions,
 * scaled so that -1 and 1 are the first and last cell.
 */
#include "operator/run_layer.h"

using ::testing::ElementsAre;

TEST(GridGenerator, MakesGridsOfMatricesAndOfFlows) {
  const Values identity = "(1,6) 1 0 0 0 1 0";
  // The matrix 1 2 3 0 0 5 sends the corner (-1,-1) to x = -1 - 2 + 3 = 0 and y = 5. A flow counts
  // in cells, and a cell is 2 / (size - 1) wide: with three columns, a flow of -3 at column 2
  // gives (2 - 3) * 1 - 1 = -2.
  CheckOperators<float>({
      {"GridGenerator",
       "transform_type=affine target_shape=(2,3)",
       {"(2,6) 1 0 0 0 1 0 1 2 3 0 0 5"},
       {"(2,2,2,3) -1 0 1 -1 0 1 -1 -1 -1 1 1 1 0 1 2 4 5 6 5 5 5 5 5 5"}},
      {"GridGenerator",
       "transform_type=warp",
       {"(2,2,2,3) 0 0 0 0 0 0 0 0 0 0 0 0 1 1 1 0 0 -3 0.5 0 0 0 0 1"},
       {"(2,2,2,3) -1 0 1 -1 0 1 -1 -1 -1 1 1 1 0 1 2 -1 0 -2 0 -1 -1 1 1 3"}},
      // A single column is the first one.
      {"GridGenerator",
       "transform_type=affine target_shape=(3,1)",
       {identity},
       {"(1,2,3,1) -1 -1 -1 -1 0 1"}},
      {"GridGenerator", "transform_type=warp", {"(1,2,3,1) 0"}, {"(1,2,3,1) -1 -1 -1 -1 0 1"}},
  });
}

TEST(GridGenerator, RefusesWhatIsNoMatrixOrFlow) {
  const auto row = [](const char* params, const char* data, const char* error) {
    return OperatorCase{"GridGenerator", params, {data}, Fails(error)};
  };
  // 65536 * 65536 is 2^32, one more than 32 bits can count.
  CheckOperators<float>({
      row("transform_type=affine", "(1,6)", "incorrect target_shape: 0"),
      row("transform_type=affine target_shape=(3,)", "(1,6)", "incorrect target_shape: (3,)"),
      row("transform_type=affine target_shape=(65536,65536)", "(1,6)", "too many"),
      row("transform_type=affine target_shape=(2,2)", "(1,5)", "should be 6"),
      row("transform_type=warp", "(1,6)", "optical flow should be 4D"),
      row("transform_type=warp", "(1,3,2,2)", "should be 2"),
      row("transform_type=warp", "float64 (1,2,2,2)", "Other DTypes are not supported!"),
  });
}

// There are 8388612 * 2 = 2^24 + 8 cells, and a float holds each whole number only up to 2^24.
// Columns derived from a cell number kept as a float would stop alternating in the last cells.
TEST(GridGenerator, CountsRowsAndColumnsBeyondSinglePrecision) {
  const std::vector<float> grid =
      RunLayer("GridGenerator", {{"transform_type", "affine"}, {"target_shape", "(8388612,2)"}},
               {"(1,6) 1 0 0 0 1 0"})
          .Forward()[0];
  // The x half ends where the y half begins, so both pointers are ends and are read backwards.
  const float *const xs_end = &grid[grid.size() / 2], *const ys_end = &grid.back() + 1;
  EXPECT_THAT(std::vector(xs_end - 4, xs_end), ElementsAre(-1, 1, -1, 1));
  EXPECT_EQ(ys_end[-2], ys_end[-1]);
  EXPECT_FLOAT_EQ(ys_end[-1], 1);
}

TEST(GridGenerator, ObeysRequestsAndKeepsTheRegularGrid) {
  RunLayer warp("GridGenerator", {{"transform_type", "warp"}}, {"(2,2,2,3)"});
  // The second output is the unscaled grid in cells, x before y.
  EXPECT_THAT(warp.Forward()[1], ElementsAre(0, 1, 2, 0, 1, 2, 0, 0, 0, 1, 1, 1));
  warp.ExpectRequestsObeyed();
  RunLayer("GridGenerator", {{"transform_type", "affine"}, {"target_shape", "(2,3)"}}, {"(2,6)"})
      .ExpectRequestsObeyed();
}
