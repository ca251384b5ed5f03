/*
 * Checks how an array is cut into equal parts along one axis, first by values and then by shapes
 * alone, where inference also runs backwards from the outputs to the input.
 */
#include "operator/check_operators.h"
#include "operator/infer_shapes.h"
#include "testing.h"

TEST(SliceChannel, SplitsAnArrayIntoEqualParts) {
  const Values x = "(2,2,2) 1 2 3 4 5 6 7 8";
  CheckOperatorsInAllTypes({
      {"SliceChannel", "num_outputs=2", {x}, {"(2,1,2) 1 2 5 6", "(2,1,2) 3 4 7 8"}},
      {"split", "num_outputs=2 axis=-1 squeeze_axis=1", {x}, {"(2,2) 1 3 5 7", "(2,2) 2 4 6 8"}},
      {"split", "num_outputs=3 axis=0", {"1 2 3 4 5 6"}, {"1 2", "3 4", "5 6"}},
      {"split", "num_outputs=1", {x}, {x}},
  });
  // Squeezing removes the split axis, so its length must equal num_outputs, and here 2 is not 1.
  // With three dimensions an axis may run from -3 to 2.
  CheckOperators<float>({
      {"split", "num_outputs=3", {x}, Fails("because 3 does not evenly divide 2")},
      {"split",
       "num_outputs=1 squeeze_axis=1",
       {x},
       Fails("Input shape=(2,2,2), axis=1, num_outputs=1.")},
      {"split", "num_outputs=2147483647", {x}, Fails("cannot have so many inputs or outputs")},
      {"split", "num_outputs=2 axis=3", {x}, Fails("axis 3 exceeds")},
      {"split", "num_outputs=2 axis=-4", {x}, Fails("axis -4 exceeds")},
  });
}

TEST(SliceChannel, CompletesItsInputFromItsOutputs) {
  // Axis 1 of the input becomes 2 * 3 = 6, while the output that was not given stays unknown.
  EXPECT_EQ(InferShapes("SliceChannel", "num_outputs=2", {{0, 0}}, {{5, 3}}),
            (Shapes{{5, 6}, {5, 3}, {0, 0}}));
  // With the axis squeezed away, its length is num_outputs, 2, and the 3 comes from the second
  // output.
  EXPECT_EQ(InferShapes("SliceChannel", "num_outputs=2 squeeze_axis=1", {{0, 0, 4}}, {{}, {3, 4}}),
            (Shapes{{3, 2, 4}, {0, 4}, {3, 4}}));
  EXPECT_ERROR(InferShapes("SliceChannel", "num_outputs=2 axis=0", {{4, 2}}, {{}, {3, 2}}),
               "Shape inconsistent, Provided=(3,2), inferred shape=(2,2)");
  // An element has no shape of its own.
  const std::string elements = "num_outputs=2 axis=0 squeeze_axis=1";
  // One element may be given as (1,1) and keeps that shape, but (2,) holds two.
  EXPECT_EQ(InferShapes("SliceChannel", elements, {{2}}, {{1, 1}, {}}), (Shapes{{2}, {1, 1}, {}}));
  EXPECT_ERROR(InferShapes("SliceChannel", elements, {{2}}, {{1}, {2}}),
               "Shape inconsistent, Provided=(2,), inferred shape=(1,)");
}
