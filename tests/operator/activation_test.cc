/*
 * Checks the Activation operator through tables whose rows give parameters and inputs, then the
 * expected outputs, gradients or error.
 */
#include "operator/check_operators.h"
#include "testing.h"

TEST(Activation, ComputesEachFunction) {
  // Softrelu is log(1 + exp(x)), and exp(100) overflows a float, so the row with 100 demands a
  // form that avoids this. Relu must turn nan into 0, with a gradient of 0.
  CheckOperators({
      {"Activation", "act_type=relu", {"-1.25 0.5 2"}, {"0 0.5 2"}},
      {"Activation",
       "act_type=sigmoid",
       {"-1.25 0.5 2"},
       {"0.2227001388 0.6224593312 0.880797078"}},
      {"Activation", "act_type=tanh", {"-1.25 0.5 2"}, {"-0.84828364 0.4621171573 0.9640275801"}},
      {"Activation",
       "act_type=softrelu",
       {"-1.25 0.5 2"},
       {"0.2519290813 0.9740769842 2.126928011"}},
      {"Activation", "act_type=relu", {"nan -0 0"}, {"0 0 0"}, GradientIs({"0 0 0"})},
      {"Activation", "act_type=softrelu", {"-800 100"}, {"0 100"}, GradientIs({"0 1"})},
      {"Activation", "", {"1"}, Fails("Required parameter act_type of int is not presented")},
  });
  CheckOperators<int32_t>({{"Activation",
                            "act_type=relu",
                            {"1"},
                            Fails("This operation only support floating point types, not int32")}});
}
