/*
 * Checks the softmax over the last axis and, with mode=channel, over axis 1.
 */
#include "operator/check_operators.h"
#include "testing.h"

// Adding 1000 to a row must not change its result, although exp(1001) by itself overflows a float.
// In the zero arrays four equal scores share the probability, giving 0.25 each.
TEST(SoftmaxActivation, NormalisesInstancesOrChannels) {
  CheckOperators<float>({
      {"SoftmaxActivation",
       "",
       {"(2,3) 1 2 3 1001 1002 1003"},
       {"(2,3) 0.09003057 0.24472847 0.66524096 0.09003057 0.24472847 0.66524096"}},
      {"SoftmaxActivation", "", {"0 0"}, {"0.5 0.5"}},
      {"SoftmaxActivation", "", {"(2,3,4) 0"}, {"(2,3,4) 0.25"}},
      {"SoftmaxActivation", "", {"(2,3,4)"}, {}},
      {"SoftmaxActivation", "mode=channel", {"(2,4,3) 0"}, {"(2,4,3) 0.25"}},
      {"SoftmaxActivation", "mode=channel", {"(2,4,3,2)"}, {}},
      {"SoftmaxActivation", "", {"(0,3)"}, {"(0,3)"}},
      {"SoftmaxActivation",
       "mode=channel",
       {"(2,3)"},
       Fails("Input need to have a least 3 dimensions when mode=channel")},
  });
}
