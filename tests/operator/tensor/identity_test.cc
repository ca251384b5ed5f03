#include "operator/check_operators.h"
#include "testing.h"

TEST(Identity, CopiesAndPassesItsOwnGradientBack) {
  CheckOperatorsInAllTypes({
      {"identity", "", {"(2,3) 5"}, {"(2,3) 5"}},
      {"BlockGrad", "", {"1 2"}, {"1 2"}, GradientIs({"0 0"})},
      {"stop_gradient", "", {"1 2"}, {"1 2"}, GradientIs({"0 0"})},
  });
  // The gradient does not depend on that of the output.
  CheckOperators({{"make_loss", "", {"(3,4)"}, {}, GradientIs({"(3,4) 1"})}});
}
