/*
 * Checks softmax and its logarithm along the last axis, which is the default, and along others,
 * and the errors for bad axes, types and parameter names.
 */
#include "operator/check_operators.h"
#include "testing.h"

TEST(Softmax, NormalisesEachLineAlongAnAxis) {
  // The exponential of 1000 overflows even a double, so only differences within a line may be
  // used. 1 and 5 therefore give the same result as -3 and 1: 1 / (1 + e^4) = 0.018 for the
  // smaller one.
  CheckOperators({
      {"softmax", "", {"1000 1000"}, {"0.5 0.5"}},
      {"softmax",
       "",
       {"(2,2) 1 5 -3 1"},
       {"(2,2) 0.0179862099620915603 0.98201379003790844 0.0179862099620915603 "
        "0.98201379003790844"}},
      {"softmax", "axis=0", {"(2,2) 1 5 1 5"}, {"(2,2) 0.5"}},
      {"softmax", "axis=1", {"(2,3,4)"}, {}},
      {"softmax", "axis=-3", {"(3,2,70)"}, {}},
      {"log_softmax", "", {"1000 1000"}, {"(2) -0.693147180559945309"}},
      {"log_softmax", "axis=0", {"(3,2)"}, {}},
      {"log_softmax", "", {"(2,150)"}, {}, NoGradient()},
      {"log_softmax", "axis=0", {"(2,600) 3"}, {"(2,600) -0.693147180559945309"}, NoGradient()},
      {"softmax", "", {"(2,5000) 3"}, {"(2,5000) 0.0002"}, NoGradient()},
  });
}

TEST(Softmax, RefusesWhatItCannotNormalise) {
  // A single dimension has only axis 0.
  CheckOperators({
      {"softmax", "axis=1", {"0 0"}, Fails("axis 1 exceeds input dimension of 1")},
      {"softmax", "", {"int32 0 0"}, Fails("floating point types, not int32")},
      {"softmax", "axes=1", {"0 0"}, Fails("Cannot find argument 'axes'")},
  });
}
