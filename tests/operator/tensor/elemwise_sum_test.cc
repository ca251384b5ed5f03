/*
 * Exercises summation of one or more equally shaped arrays through tables of operator, parameters,
 * inputs and expected outputs or errors, and calls Apply directly for an oversized input count.
 */
#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

TEST(ElemwiseSum, AddsAnyNumberOfArrays) {
  CheckOperatorsInAllTypes({
      {"add_n", "", {"1 2"}, {"1 2"}},
      {"add_n", "", {"1 2", "3 4", "5 6"}, {"9 12"}},
      {"add_n", "", {"1", "2", "3", "4", "5", "6"}, {"21"}},
      {"ElementWiseSum", "", {"(70,50) 1", "(70,50) 2"}, {"(70,50) 3"}},
  });
}

// Half precision steps by 2 from 2048 on, so 2048 + 1 rounds back to 2048 both times; a wider
// running total would end at 2050.
TEST(ElemwiseSum, NarrowsHalfPrecisionAfterEveryAddition) {
  CheckOperators<vexil::half_t>({{"add_n", "", {"2048", "1", "1"}, {"2048"}, NoGradient()}});
}

TEST(ElemwiseSum, RefusesArraysThatDiffer) {
  CheckOperators({
      {"add_n", "", {"(2,3)", "(3,2)"}, Fails("at 1-th input: expected (2,3), got (3,2)")},
      {"add_n", "", {"int32 1", "uint8 1"}, Fails("at 1-th input: expected 4, got 3")},
      {"add_n", "num_args=0", {}, Fails("should be greater equal to 1, in operator add_n(")},
  });
  EXPECT_ERROR(quorvel::Apply("add_n", {}, "sum", {{"num_args", "2147483647"}}),
               "cannot have so many inputs");
}
