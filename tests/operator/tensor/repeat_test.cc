/*
 * Checks repetition of single elements and of whole arrays, along one axis or several, through
 * tables of inputs and expected outputs or errors.
 */
#include "operator/check_operators.h"
#include "testing.h"

namespace {

constexpr char kFour[] = "(2,2) 1 2 3 4";

}  // namespace

// Without an axis the array is flattened first; a negative axis counts from the end, so -1 means
// the last one. Repeating 0 times leaves an empty axis.
TEST(Repeat, RepeatsEachElement) {
  CheckOperatorsInAllTypes({
      {"repeat", "repeats=2", {kFour}, {"1 1 2 2 3 3 4 4"}},
      {"repeat", "repeats=1", {kFour}, {"1 2 3 4"}},
      {"repeat", "repeats=2 axis=0", {kFour}, {"(4,2) 1 2 1 2 3 4 3 4"}},
      {"repeat", "repeats=3 axis=-1", {kFour}, {"(2,6) 1 1 1 2 2 2 3 3 3 4 4 4"}},
      {"repeat", "repeats=0", {kFour}, {"(0)"}},
      {"repeat", "repeats=0 axis=1", {kFour}, {"(2,0)"}},
  });
  CheckOperators({{"repeat", "repeats=5 axis=1", {"(2,3,4)"}, {}}});
}

// Counts align with the last axes, and the shorter of reps and shape is filled up with ones in
// front: reps=2 on (2,2) acts as (1,2), and reps=(2,1,1) treats the array as (1,2,2).
TEST(Tile, RepeatsTheWholeArray) {
  CheckOperatorsInAllTypes({
      {"tile", "reps=(2,2)", {kFour}, {"(4,4) 1 2 1 2 3 4 3 4 1 2 1 2 3 4 3 4"}},
      {"tile", "reps=2", {kFour}, {"(2,4) 1 2 1 2 3 4 3 4"}},
      {"tile", "reps=(2,1,1)", {kFour}, {"(2,2,2) 1 2 3 4 1 2 3 4"}},
      {"tile", "reps=()", {kFour}, {kFour}},
      {"tile", "reps=(0,2)", {kFour}, {"(0,4)"}},
      {"tile", "reps=(2,2,2,2,2,2)", {"5"}, {"(2,2,2,2,2,2) 5"}, NoGradient()},
  });
  CheckOperators({
      {"tile", "reps=(2,2,3)", {"(2,2)"}, {}},
      {"tile", "reps=(2,1,2)", {"(2,3,4)"}, {}},
  });
}

// 1073741825 is 2^30 + 1, so four elements would become 2^32 + 4, which 32 bits would shorten to
// 4. The last tile alternates three repeated axes with extents above one, so they cannot be
// merged.
TEST(Repeat, RefusesCountsAndAxes) {
  CheckOperators<float>({
      {"repeat", "repeats=-1", {kFour}, Fails("repeats cannot be a negative number")},
      {"repeat", "repeats=2 axis=2", {kFour}, Fails("axis = 2 out of bounds")},
      {"repeat", "repeats=2 axis=-3", {kFour}, Fails("axis = -3 out of bounds")},
      {"repeat", "repeats=1073741825", {kFour}, Fails("too many elements")},
      {"tile", "reps=(-1,)", {"1"}, Fails("reps cannot hold a negative number")},
      {"tile", "reps=(2,2,2)", {"(2,3,4)"}, Fails("axes from (2,2,2,3,2,4) to (1,2,1,3,1,4)")},
  });
}
