/*
 * Checks the operators that cut a box out of an array and those that overwrite such a box, in
 * tables of valid and refused parameters. Bounds are half open, a negative one counts from the end
 * of its axis, and None stands for the start or the end of the axis.
 */
#include "operator/check_operators.h"
#include "testing.h"

namespace {

// Row r and column c hold 4r + c + 1, so an expected box can be worked out from its bounds.
constexpr char kTwelve[] = "(3,4) 1 2 3 4 5 6 7 8 9 10 11 12";
// One axis more than the five that the operators for boxes support.
constexpr char kSixAxes[] = "(1,1,1,1,1,1)";

}  // namespace

TEST(Slice, CutsOutABox) {
  // For (None,-2) to (-1,None) on (3,4), the rows run from 0 to 2 and the columns from 2 to 4,
  // which leaves 3 4 7 8. Axes without bounds are kept whole, as in begin=1 end=(2,).
  CheckOperatorsInAllTypes({
      {"slice", "begin=(0,1) end=(2,4)", {kTwelve}, {"(2,3) 2 3 4 6 7 8"}},
      {"crop", "begin=(None,-2) end=(-1,None)", {kTwelve}, {"(2,2) 3 4 7 8"}},
      {"slice", "begin=1 end=(2,)", {kTwelve}, {"(1,4) 5 6 7 8"}},
      {"slice", "begin=() end=()", {kTwelve}, {kTwelve}},
      {"slice_axis", "axis=0 begin=1 end=None", {kTwelve}, {"(2,4) 5 6 7 8 9 10 11 12"}},
      {"slice_axis", "axis=-1 begin=-3 end=-1", {kTwelve}, {"(3,2) 2 3 6 7 10 11"}},
      {"slice_axis", "axis=3 begin=1 end=2", {"(1,2,1,2,1,1) 1 2 3 4"}, {"(1,2,1,1,1,1) 2 4"}},
  });
  // The first box has five axes, the largest number allowed, and cuts (3,3,3,3,9) down to
  // (1,2,2,1,6).
  CheckOperators({
      {"slice", "begin=(1,0,1,1,2) end=(2,2,3,2,8)", {"(3,3,3,3,9)"}, {}},
      {"slice_axis", "axis=1 begin=1 end=3", {"(2,4,3)"}, {}},
  });
}

TEST(Slice, RefusesBoxesThatAreEmptyOrOutside) {
  // A negative bound that is still below zero after the length is added is refused: -5 + 4 is -1.
  // So is a box without elements, such as one that begins at 4 on an axis of length 4. Unlike
  // slice, _crop_assign_scalar wants bounds for every axis, hence 2 vs. 1.
  CheckOperators<float>({
      {"slice", "begin=(0,0) end=()", {"(4)"}, Fails("Slicing axis exceeds data dimensions")},
      {"slice", "begin=5 end=()", {"(4)"}, Fails("begin exceeds data dimensions (5,) vs (4,)")},
      {"slice", "begin=() end=5", {"(4)"}, Fails("end exceeds data dimensions (5,) vs (4,)")},
      {"slice", "begin=4 end=(None,)", {"(4)"}, Fails("begin (4,) and end (None,) for data of")},
      {"slice", "begin=(-5,) end=()", {"(4)"}, Fails("Invalid slicing begin")},
      {"slice", "begin=() end=()", {kSixAxes}, Fails("crop supports at most 5 dimensions")},
      {"slice_axis", "axis=-2 begin=0 end=1", {"(4)"}, Fails("=-2, src_ndim=1, transformed")},
      {"slice_axis", "axis=0 begin=4 end=None", {"(4)"}, Fails("get begin=4, end=None")},
      {"slice_axis", "axis=0 begin=-5 end=1", {"(4)"}, Fails("get begin=-5, end=1")},
      {"slice_axis", "axis=0 begin=0 end=5", {"(4)"}, Fails("get begin=0, end=5")},
      {"_slice_assign",
       "begin=0 end=2",
       {"(4)", "(3)"},
       Fails("Provided=(3,), inferred shape=(2,)")},
      {"_slice_assign", "begin=() end=()", {kSixAxes, kSixAxes}, Fails("CropAssign supports at")},
      {"_slice_assign", "begin=1 end=2", {"(0,2)", "(1,2)"}, Fails("Check failed")},
      {"_crop_assign_scalar", "begin=1 end=2", {kTwelve}, Fails("(2 vs. 1)")},
      {"_crop_assign_scalar", "begin=1 end=1", {"(4)"}, Fails("(1 vs. 1)")},
      {"_crop_assign_scalar", "begin=1 end=5", {"(4)"}, Fails("(5 vs. 4)")},
      {"_crop_assign_scalar",
       "begin=(0,0,0,0,0,0) end=(1,1,1,1,1,1)",
       {kSixAxes},
       Fails("CropAssign supports at most 5 dimensions")},
  });
}

TEST(SliceAssign, ReplacesABox) {
  // The result has the shape of the first input, and only the elements within the box change.
  // Without a scalar parameter, _crop_assign_scalar writes 0.
  CheckOperatorsInAllTypes({
      {"_slice_assign",
       "begin=(1,1) end=(2,3)",
       {kTwelve, "(1,2) 20 30"},
       {"(3,4) 1 2 3 4 5 20 30 8 9 10 11 12"},
       NoGradient()},
      {"_crop_assign", "begin=(-1,) end=()", {"1 2 3", "9"}, {"1 2 9"}, NoGradient()},
      {"_crop_assign_scalar",
       "scalar=50 begin=(0,1) end=(2,3)",
       {kTwelve},
       {"(3,4) 1 50 50 4 5 50 50 8 9 10 11 12"},
       NoGradient()},
      {"_crop_assign_scalar", "begin=0 end=1", {"1 2"}, {"0 2"}, NoGradient()},
  });
  // The scalar is reduced to the element type: 300 - 256 = 44.
  CheckOperators<uint8_t>({{"_crop_assign_scalar", "scalar=300 begin=0 end=1", {"1 2"}, {"44 2"}}});
}
