#include "operator/check_operators.h"
#include "testing.h"

TEST(LRN, DividesByTheEnergyOfNeighbours) {
  CheckOperators<float>({
      // The window of the first channel is as wide as the others, that of the last one is cut.
      {"LRN",
       "nsize=3 alpha=3 beta=1 knorm=1",
       {"(1,4,1,1) 1 2 3 4"},
       {"(1,4,1,1) 0.06666666667 0.1333333333 0.1 0.1538461538"},
       GradientIs({"(1,4,1,1) 0.03333333333 0 -0.07550295858 -0.03554240631"})},
      {"LRN", "nsize=1 alpha=0.5", {"(2,5,3,2)"}, {}},
  });
}

TEST(LRN, RefusesBadInputBeforeItRuns) {
  CheckOperators<float>({
      {"LRN", "nsize=4", {"(1,5,2,2)"}, Fails("LRN only supports odd values for local_size")},
      {"LRN", "nsize=7", {"(1,5,2,2)"}, Fails("chpool: local size must be smaller than nchannels")},
      {"LRN", "nsize=3", {"(5,2,2)"}, Fails("dimension do not match target dimension 4 vs 3")},
  });
  CheckOperators<double>(
      {{"LRN", "nsize=3", {"(1,5,2,2)"}, Fails("specified type.Expected: 1 v.s. given 0")}});
}
