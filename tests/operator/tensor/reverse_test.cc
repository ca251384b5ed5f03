/*
 * Checks that reverse and flip mirror arrays along the given axes and refuse axes that the array
 * does not have.
 */
#include "operator/check_operators.h"
#include "testing.h"

TEST(Reverse, TurnsAxesAround) {
  constexpr char kSix[] = "(2,3) 0 1 2 3 4 5";
  // An axis named twice is turned back, so (1,1) returns the input. With (0,2,5), axis 2 has
  // length 1 and changes nothing.
  CheckOperatorsInAllTypes({
      {"reverse", "axis=1", {kSix}, {"(2,3) 2 1 0 5 4 3"}},
      {"flip", "axis=(0,)", {kSix}, {"(2,3) 3 4 5 0 1 2"}},
      {"reverse", "axis=(1,0)", {kSix}, {"(2,3) 5 4 3 2 1 0"}},
      {"reverse", "axis=(1,1)", {kSix}, {kSix}},
      {"reverse",
       "axis=(0,2,5)",
       {"(2,2,1,1,1,2) 0 1 2 3 4 5 6 7"},
       {"(2,2,1,1,1,2) 5 4 7 6 1 0 3 2"}},
      {"reverse", "axis=0", {"7"}, {"7"}},
  });
  CheckOperators<float>({
      {"reverse", "axis=2", {kSix}, Fails("(2 vs. 2) there is no axis 2")},
      {"reverse", "axis=(-1,)", {kSix}, Fails("there is no axis -1")},
      {"reverse", "axis=(0,0,0,0,0,0,0,0,0,0)", {kSix}, Fails("(10 vs. 10)")},
  });
}
