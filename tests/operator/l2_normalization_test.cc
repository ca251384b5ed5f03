/*
 * Checks division by the Euclidean norm, taken over a whole sample, over the channels at one
 * position, or over the positions of one channel.
 */
#include "operator/check_operators.h"
#include "testing.h"

TEST(L2Normalization, DividesByTheNormOfEachGroup) {
  // A row of zeros stays zero. In channel mode 3 and 4 are one group, and so are 6 and 8; in
  // spatial mode the same pairs lie next to each other.
  CheckOperators<float>({
      {"L2Normalization", "", {"(3,2) 3 4 0 0 -6 8"}, {"(3,2) 0.6 0.8 0 0 -0.6 0.8"}, NoGradient()},
      {"L2Normalization", "mode=channel", {"(1,2,2) 3 6 4 8"}, {"(1,2,2) 0.6 0.6 0.8 0.8"}},
      {"L2Normalization", "mode=spatial", {"(1,2,2) 3 4 6 8"}, {"(1,2,2) 0.6 0.8 0.6 0.8"}},
      {"L2Normalization", "eps=1", {"(2,3,4)"}, {}},
      {"L2Normalization", "eps=1 mode=channel", {"(2,3,4,2)"}, {}},
      {"L2Normalization", "eps=1 mode=spatial", {"(2,3,4,2)"}, {}},
      {"L2Normalization",
       "mode=spatial",
       {"(2,3)"},
       Fails("At lease 3 dimensions required in spatial mode")},
  });
}
