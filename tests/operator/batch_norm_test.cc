/*
 * Checks BatchNorm against statistics worked out in plain double arithmetic, tables of small cases
 * and the messages for input that it must refuse. Two tests bind the operator and run a training
 * pass, which normalises by the batch, then an inference pass, which must use the stored mean and
 * variance instead. The last test only looks at the symbol's inputs.
 */
#include <cmath>

#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

using namespace quorvel;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

namespace {

zorbel::Symbol BatchNorm(const zorbel::Symbol::Dict& params) {
  return Apply("BatchNorm", {zorbel::Symbol::CreateVariable("data")}, "", params);
}

// Repeatable values centred on the step instead of 0, so that a forgotten mean would show. With
// step 2, as for gamma, they stay between 1 and 3.
std::vector<double> Wave(size_t size, double step) {
  std::vector<double> values;
  for (size_t i = 0; i < size; ++i) values.push_back(std::sin(step * i) + step);
  return values;
}

}  // namespace

TEST(BatchNorm, NormalisesChannelsOfAnyLength) {
  for (const TShape& shape : {TShape{50, 700}, {300, 2}, {5, 30, 7, 7}, {40, 2, 30, 30}}) {
    const size_t channels = shape[1], positions = shape.ProdShape(2, shape.ndim());
    const size_t size = shape.Size(), count = size / channels;
    const std::vector<double> x = Wave(size, 0.7), dy = Wave(size, 0.3), gamma = Wave(channels, 2);
    std::vector<double> mean(channels), var(channels), y(size), dx(size), sums(channels),
        products(channels);
    // Finds the channel of a flat index: shape (5,30,7,7) has 49 positions, so i = 100 lies in
    // channel 2, and i = 1470 starts the next image at channel 0.
    const auto for_each = [&](auto body) {
      for (size_t i = 0; i < size; ++i) body(i, i / positions % channels);
    };
    const auto root = [&](size_t c) { return std::sqrt(var[c] + 0.001); };
    // Each pass needs the finished results of earlier ones, as the variance needs the whole mean.
    // sums and products hold averages until they are multiplied by count below.
    for_each([&](size_t i, size_t c) { mean[c] += x[i] / count; });
    for_each([&](size_t i, size_t c) { var[c] += std::pow(x[i] - mean[c], 2) / count; });
    for_each([&](size_t i, size_t c) { y[i] = (x[i] - mean[c]) / root(c); });
    for_each([&](size_t i, size_t c) { sums[c] += dy[i] / count; });
    for_each([&](size_t i, size_t c) { products[c] += dy[i] * y[i] / count; });
    for_each([&](size_t i, size_t c) {
      // Mean and variance depend on x too, hence the two subtracted terms. This needs y before
      // scaling, so y is overwritten only afterwards.
      dx[i] = (dy[i] - sums[c] - y[i] * products[c]) * gamma[c] / root(c);
      y[i] = y[i] * gamma[c] + 0.5;
    });

    const Bound bound(BatchNorm({{"fix_gamma", "0"}}),
                      {{"data", MakeArray(shape, x, vexil::kFloat32)},
                       {"gamma", MakeArray({shape[1]}, gamma, vexil::kFloat32)}});
    bound.executor->Forward(true);
    EXPECT_THAT(Read(bound.executor->outputs()[0]), Pointwise(DoubleNear(1e-5), y));
    bound.executor->Backward({MakeArray(shape, dy, vexil::kFloat32)});
    EXPECT_THAT(Read(bound.gradients.at("data")), Pointwise(DoubleNear(1e-5), dx));
    for (double& sum : sums) sum *= count;
    for (double& product : products) product *= count;
    EXPECT_THAT(Read(bound.gradients.at("beta")), Pointwise(DoubleNear(1e-3), sums));
    EXPECT_THAT(Read(bound.gradients.at("gamma")), Pointwise(DoubleNear(1e-3), products));

    Write(bound.inputs.at("moving_mean"), mean);
    Write(bound.inputs.at("moving_var"), var);
    // The output still holds the training result, which inference must now repeat from the stored
    // statistics. Overwriting it makes the last check depend on the new pass.
    Write(bound.executor->outputs()[0], x);
    bound.executor->Forward(false);
    EXPECT_THAT(Read(bound.executor->outputs()[0]), Pointwise(DoubleNear(1e-5), y));
  }
}

TEST(BatchNorm, HasGradientsOfAllItsInputs) {
  const char* const op = "BatchNorm";
  const Values scale = "1 2 0.5", shift = "(3)", mean = "0.5 0 -1", var = "1 0.25 4";
  // The eps=0 row expects the moving statistics to be used: (3 - 1) / sqrt(4) = 1 and (4 - 2) /
  // sqrt(0.25) = 4. An empty batch must give gamma and beta gradients of 0.
  CheckOperators<float>({
      {op, "fix_gamma=0", {"(4,3)", scale, shift, mean, var}, {}},
      {op, "fix_gamma=0", {"(2,3,3,2)", scale, shift, mean, var}, {}},
      {op, "fix_gamma=0 use_global_stats=1", {"(2,3,2,2)", scale, shift, mean, var}, {}},
      {op, "", {"(2,3,2,2)", "1 1 1", shift, mean, var}, {}},
      {op,
       "eps=0",
       {"(1,2) 3 4", "1 1", "0 0", "1 2", "4 0.25"},
       {"(1,2) 1 4", "1 2", "4 0.25"},
       NoGradient()},
      {op,
       "",
       {"(0,2)", "1 1", "0 0", "1 2", "1 1"},
       {"(0,2)", "1 2", "1 1"},
       GradientIs({"(0,2)", "0 0", "0 0"})},
  });
}

TEST(BatchNorm, RefusesBadInputBeforeItRuns) {
  const char* const op = "BatchNorm";
  CheckOperators<float>({
      {op, "", {"(4)", "1", "1", "1", "1"}, Fails("has no channels")},
      {op, "", {"(2,3,4)", "(3)", "(3)", "(3)", "(3)"}, Fails("Error in operator BatchNorm:")},
      {op, "", {"(2,3)", "(7)", "(3)", "(3)", "(3)"}, Fails("(3,)")},
  });
  CheckOperators<double>(
      {{op, "", {"(2,1)", "1", "1", "1", "1"}, Fails("specified type.Expected: 1 v.s. given 0")}});
  // The message must carry the node's own name, and binding alone must raise it, without a
  // Forward.
  EXPECT_ERROR(Bound(Apply(op, {zorbel::Symbol::CreateVariable("x")}, "second"),
                     {{"x", MakeArray({2, 3, 4}, {1}, vexil::kFloat32)}}),
               "Error in operator second: ");
}

TEST(BatchNorm, KeepsMovingStatistics) {
  for (const char* mirrored : {"0", "1"}) {
    const Environment environment("QUORVEL_BACKWARD_DO_MIRROR", mirrored);
    const Bound bound(BatchNorm({{"output_mean_var", "1"}}),
                      {{"data", MakeArray({4, 1}, {1, 2, 3, 4}, vexil::kFloat32)},
                       {"moving_mean", MakeArray({1}, {0}, vexil::kFloat32)},
                       {"moving_var", MakeArray({1}, {1}, vexil::kFloat32)}});
    const auto expect = [&](const std::vector<NDArray>& arrays, double mean, double var) {
      EXPECT_THAT(Read(arrays[0]), ElementsAre(DoubleNear(mean, 1e-6)));
      EXPECT_THAT(Read(arrays[1]), ElementsAre(DoubleNear(var, 1e-6)));
    };
    const std::vector<NDArray> states = {bound.inputs.at("moving_mean"),
                                         bound.inputs.at("moving_var")};
    const std::vector<NDArray>& outputs = bound.executor->outputs();
    bound.Train();
    expect({outputs[1], outputs[2]}, 2.5, 1.25);
    // The old value counts 0.9 and the new 0.1: 0.1 * 2.5 = 0.25 and 0.9 * 1 + 0.1 * 1.25 = 1.025.
    // A second update would make the mean 0.475, so under either setting one Train must update
    // once.
    expect(states, 0.25, 1.025);
    EXPECT_THAT(Read(bound.inputs.at("gamma")), ElementsAre(1));

    bound.executor->Forward(false);
    expect({outputs[1], outputs[2]}, 0.25, 1.025);
    bound.executor->Backward({MakeArray({4, 1}, {1}, vexil::kFloat32), outputs[1], outputs[2]});
    // Backward after inference must leave the states alone. The stored statistics count as
    // constants there, so the slope is 1 / sqrt(1.025 + 0.001).
    expect(states, 0.25, 1.025);
    EXPECT_NEAR(Read(bound.gradients.at("data"))[0], 1 / std::sqrt(1.026), 1e-6);
  }
}

TEST(BatchNorm, SaysHowItsStatesStart) {
  std::map<std::string, std::string> hints;
  for (const auto& input : BatchNorm({}).ListInputs(zorbel::Symbol::kAllInputs)) {
    const auto hint = input->attrs.dict.find("__init__");
    if (hint != input->attrs.dict.end()) hints[input->attrs.name] = hint->second;
  }
  // Relies on the map's order by name, and fails if another input, such as gamma, carries a hint.
  EXPECT_THAT(hints, ElementsAre(testing::Pair("moving_mean", "[\"zero\", {}]"),
                                 testing::Pair("moving_var", "[\"one\", {}]")));
}
