/*
 * Checks that each channel of each image is shifted and scaled by its own mean and variance, then
 * by the channel's factor and offset.
 */
#include "operator/check_operators.h"
#include "testing.h"

TEST(InstanceNorm, NormalisesEachChannelOfEachImage) {
  const char* const op = "InstanceNorm";
  // For 1 and 3 the mean is 2 and the variance 1, so with a factor of 2 the results are -+2 /
  // sqrt(1 + 0.001). Equal cells, 2 and 2, leave just the offset, 10.
  CheckOperators<float>({
      {op,
       "",
       {"(2,2,2) 1 3 2 2 0 4 5 7", "2 1", "0 10"},
       {"(2,2,2) -1.9990008 1.9990008 10 10 -1.9997501 1.9997501 9.0004997 10.9995003"}},
      {op, "", {"(2,3,5)", "(3)", "(3)"}, {}},
      {op, "eps=0.1", {"(1,2,2,3,2)", "(2)", "(2)"}, {}},
      {op, "", {"(2,3)", "(3)", "(3)"}, Fails("only supports input tensors of rank >= 3.")},
      {op, "", {"(2,3,0)", "(3)", "(3)"}, Fails("has no elements")},
  });
  CheckOperators<double>({{op, "", {"(1,1,2)", "1", "1"}, Fails("Unsupported data type 1")}});
}
