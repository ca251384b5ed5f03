// Operators of two operands, without engine and graph around them. What broadcasts should take as
// long as the same operator, or its gradient, for arrays of one shape.
#include <benchmark/benchmark.h>

#include "kernel.h"

namespace {

using namespace quorvel;

const struct {
  const char* name;
  TShape large, small;
} kOperands[] = {
    {"same", {4096, 4096}, {4096, 4096}},
    {"row", {4096, 4096}, {1, 4096}},
    {"column", {4096, 4096}, {4096, 1}},
    {"channel", {64, 256, 32, 32}, {1, 256, 1, 1}},
    {"small channel", {669, 512, 7, 7}, {1, 512, 1, 1}},
    {"short row", {5592405, 3}, {1, 3}},
    {"short column", {5592405, 3}, {5592405, 1}},
    {"tiny same", {8, 8}, {8, 8}},
    {"tiny row", {8, 8}, {1, 8}},
};

enum Pass { kForward, kGradient, kGradientOfInputs };

void Broadcast(benchmark::State& state, const char* name, Pass pass) {
  const auto& [label, large, small] = kOperands[state.range(0)];
  state.SetLabel(label);
  const Shapes inputs[] = {{large, small}, {large}, {large, large, small}};
  const Kernel kernel(name, {}, inputs[pass], large, small);
  for (auto _ : state) kernel();
}
void AllOperands(benchmark::internal::Benchmark* b) {
  b->DenseRange(0, std::size(kOperands) - 1)->Unit(benchmark::kMicrosecond)->UseRealTime();
}
BENCHMARK_CAPTURE(Broadcast, add, "broadcast_add", kForward)->Apply(AllOperands);
BENCHMARK_CAPTURE(Broadcast, add_backward, "_backward_broadcast_add", kGradient)
    ->Apply(AllOperands);
BENCHMARK_CAPTURE(Broadcast, mul_backward, "_backward_broadcast_mul", kGradientOfInputs)
    ->Apply(AllOperands);

// With a number, on as many elements as the caches hold.

void Scalar(benchmark::State& state, const char* name, const char* scalar) {
  const TShape shape = {256, 256};
  Kernel kernel(name, {{"scalar", scalar}}, {shape}, shape);
  kernel.Fill(0, [i = 0]() mutable { return i++ % 8 - 3.5f; });  // both signs
  for (auto _ : state) kernel();
}
BENCHMARK_CAPTURE(Scalar, plus, "_plus_scalar", "2")->UseRealTime();
BENCHMARK_CAPTURE(Scalar, square, "_power_scalar", "2")->UseRealTime();
BENCHMARK_CAPTURE(Scalar, cube, "_power_scalar", "3")->UseRealTime();
BENCHMARK_CAPTURE(Scalar, hypot, "_hypot_scalar", "2")->UseRealTime();
BENCHMARK_CAPTURE(Scalar, smooth_l1, "smooth_l1", "1")->UseRealTime();

}  // namespace
