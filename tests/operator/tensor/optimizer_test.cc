/*
 * Checks single update steps of the optimizers against fixed numbers. Inputs list the weight, the
 * gradient and then any state; outputs list the new weight and then the new state.
 */
#include "operator/check_operators.h"
#include "testing.h"

// The parameters have exact values in binary: each is held in float32 whatever the weights are.

TEST(Optimizer, MakesOneStep) {
  // For the first weight, gradient 2 is rescaled to 4, decay adds 0.25 * 1, and the step gives 1 -
  // 0.5 * 4.25 = -1.125. The sgd row with a limit clips before it adds decay, and a limit of 0
  // removes the gradient altogether: 1 - 0.5 * 0.25 = 0.875.
  const std::string rates = "lr=0.5 wd=0.25 rescale_grad=2";
  // The operators that use this string clip after decay: 4.25 becomes 2, so the mean of adam is
  // 0.5 * 1 + 0.5 * 2 = 1.5, its variance stays 4, and the weight is 1 - 0.25 * 1.5 / (2 + 0.5) =
  // 0.85.
  const std::string decay = "lr=0.25 wd=0.25 rescale_grad=2 epsilon=0.5 clip_gradient=2";
  CheckOperators({
      {"sgd_update", rates, {"1 -2", "2 -0.5"}, {"-1.125 -1.25"}, NoGradient()},
      {"sgd_update", rates + " clip_gradient=1", {"1 -2", "2 -0.5"}, {"0.375 -1.25"}, NoGradient()},
      {"sgd_update", rates + " clip_gradient=0", {"1 -2", "2 -0.5"}, {"0.875 -1.75"}, NoGradient()},
      {"sgd_mom_update",
       rates + " momentum=0.5",
       {"1 -2", "2 -0.5", "1 1"},
       {"-0.625 -0.75", "-1.625 1.25"},
       NoGradient()},
      {"adam_update",
       decay + " beta1=0.5 beta2=0.75",
       {"1 -2", "2 -0.5", "1 1", "4 4"},
       {"0.85 -1.9738215356826851", "1.5 -0.25", "4 3.5625"},
       NoGradient()},
      {"rmsprop_update",
       decay + " gamma1=0.75 clip_weights=1.5",
       {"1 -2", "2 -0.5", "4 4"},
       {"0.8 -1.5", "4 3.5625"},
       NoGradient()},
      {"rmspropalex_update",
       decay + " gamma1=0.75 gamma2=0.5",
       {"1 -2", "2 -0.5", "4 4", "1 1", "1 1"},
       {"1.257428685805806 -1.3404140602913979", "4 3.5625", "1.25 0.375",
        "0.2574286858058058 0.6595859397086021"},
       NoGradient()},
  });
}

// With all state at zero the step is 0 / (0 + epsilon); an epsilon rounded to zero would make it
// NaN and lose the weight.
TEST(Optimizer, KeepsWeightsWithoutGradient) {
  // float16 holds neither this epsilon nor the variance that would be left of it.
  CheckOperators({
      {"adam_update", "lr=1", {"3", "0", "0", "0"}, {"3", "0", "0"}, NoGradient()},
      {"rmsprop_update", "lr=1", {"3", "0", "0"}, {"3", "0"}, NoGradient()},
      {"rmspropalex_update", "lr=1", {"3", "0", "0", "0", "0"}, {"3", "0", "0", "0"}, NoGradient()},
  });
}

TEST(Optimizer, RefusesWhatItCannotUpdate) {
  CheckOperators({
      {"sgd_update", "", {"1", "1"}, Fails("Required parameter lr of float is not presented")},
      {"sgd_update", "lr=1 momentum=1", {"1", "1"}, Fails("Cannot find argument 'momentum'")},
      {"sgd_update", "lr=1", {"int32 1", "int32 1"}, Fails("floating point types, not int32")},
      {"sgd_update", "lr=1", {"1 2", "1"}, Fails("expected (2,), got (1,)")},
  });
}
