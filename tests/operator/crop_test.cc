/*
 * Cuts windows out of images, with the size taken either from h_w or from the height and width of
 * a second input, and the position from an offset or the centre. The tests compare cut elements,
 * then the refusals, then how the layer behaves while shapes are still unknown.
 */
#include "operator/check_operators.h"
#include "operator/infer_shapes.h"
#include "testing.h"

namespace {

const Values kImage = "(1,1,3,4) 1 2 3 4 5 6 7 8 9 10 11 12";

// Centring leaves (3-2)/2 = 0 rows above and (4-1)/2 = 1 column to the left, and the offset of 9,
// far outside, is not read. The second input lends only its height and width, so its batch and
// channels may differ.
TEST(Crop, CutsAWindowOutOfImages) {
  CheckOperators<float>({
      {"Crop", "h_w=(2,3) offset=(1,1)", {kImage}, {"(1,1,2,3) 6 7 8 10 11 12"}},
      {"Crop", "h_w=(2,1) center_crop=1 offset=9", {kImage}, {"(1,1,2,1) 2 6"}},
      {"Crop", "offset=(0,2)", {kImage, "(2,3,1,2)"}, {"(1,1,1,2) 3 4"}},
      {"Crop", "h_w=(2,2) offset=(1,0)", {"(2,2,3,3)"}, {}},
  });
}

TEST(Crop, RefusesWindowsOutsideTheData) {
  CheckOperators<float>({
      {"Crop", "", {kImage}, Fails("the crop height(h_w[0]) should be larger than 1")},
      {"Crop", "h_w=(1,5)", {kImage}, Fails("should be less than the input data's width")},
      {"Crop", "h_w=(3,)", {kImage}, Fails("h_w should hold a height and a width")},
      {"Crop", "h_w=(1,1) offset=(1,)", {kImage}, Fails("offset should hold a row and a column")},
      {"Crop", "h_w=(1,1) offset=(3,0)", {kImage}, Fails("residual space of height")},
      {"Crop", "h_w=(1,1) offset=(0,4)", {kImage}, Fails("residual space of width")},
      {"Crop", "", {kImage, "(1,1,4,1)"}, Fails("data_shape'height should be larger")},
      {"Crop", "", {kImage, "(1,1)"}, Fails("crop_like should be 4D")},
      {"Crop", "h_w=(1,1)", {"float64 (1,1,2,2)"}, Fails("Unsupported data type 1")},
  });
}

TEST(Crop, NeedsNoShapesToMakeItsOperator) {
  const std::unique_ptr<quorvel::Operator> crop(
      MakeLayer("Crop", "num_args=2")->CreateOperator({}));
  EXPECT_NE(crop, nullptr);
}

// A size of 0 in the data must not count as too small for the window, nor may an unknown second
// input yield an output of size 0.
TEST(Crop, DoesNotTakeUnknownShapesForSizes) {
  EXPECT_EQ(InferShapes("Crop", "num_args=1 h_w=(4,5)", {{2, 3, 0, 0}})[1],
            (quorvel::TShape{2, 3, 4, 5}));
  EXPECT_EQ(InferShapes("Crop", "num_args=2", {{2, 3, 4, 5}})[2], quorvel::TShape());
}

}  // namespace
