// Reductions beside a plain loop over the same memory, which they should take little longer than.
#include <benchmark/benchmark.h>
#include <vexil/reduce.h>

#include <numeric>

#include "kernel.h"

namespace quorvel {
namespace {

// Equal to 256 * 256 * 256, the size of the cubes in kAxes; 64 MiB of floats.
constexpr size_t kSize = 1 << 24;

/*! \brief Sums term(i) over all elements, in whatever order is fastest. */
template <typename F>
void PlainSum(benchmark::State& state, F term) {
  // Adding floats in another order can change the result, so a compiler keeps to one sum unless
  // told otherwise. Separate sums for 64 lanes let it use vector instructions.
  constexpr size_t kLanes = 64;
  for (auto _ : state) {
    // The loop counts blocks of kLanes elements: 262,144 of them, at least 256 blocks or 16,384
    // elements to a piece.
    kestro::ParallelFor(kSize / kLanes, 256, [&](size_t i, size_t end) {
      float sums[kLanes] = {};
      for (; i < end; ++i) {
        for (size_t k = 0; k < kLanes; ++k) sums[k] += term(i * kLanes + k);
      }
      // Keeps the compiler from dropping the loop, as nothing else reads the sums. The pieces are
      // not added up to one total.
      benchmark::DoNotOptimize(std::accumulate(sums, sums + kLanes, 0.0f));
    });
  }
}

void BM_ReducePlain(benchmark::State& state) {
  const std::vector<float> x(kSize, 1.0f);
  // Captures the pointer rather than the vector, so that term is cheap to copy and reads memory
  // directly.
  PlainSum(state, [x = x.data()](size_t i) { return x[i]; });
}
BENCHMARK(BM_ReducePlain)->Unit(benchmark::kMicrosecond)->UseRealTime();

void BM_ReduceProductsPlain(benchmark::State& state) {
  const std::vector<float> g(kSize, 1.0f), x = g;
  PlainSum(state, [g = g.data(), x = x.data()](size_t i) { return g[i] * x[i]; });
}
BENCHMARK(BM_ReduceProductsPlain)->Unit(benchmark::kMicrosecond)->UseRealTime();

// Each has about kSize elements.
const struct {
  const char* name;
  // Passed to the operator as a string; the empty list "()" goes with a result of one element, so
  // it reduces all axes.
  const char* axis;
  // Reduced axes stay in the result with a length of 1, so both shapes have the same number of
  // dimensions. Sizes that do not divide 2^24 come close to it: 5592405 * 3 is one element short.
  TShape from, to;
} kAxes[] = {
    {"first", "0", {256, 256, 256}, {1, 256, 256}},
    {"middle", "1", {256, 256, 256}, {256, 1, 256}},
    {"last", "2", {256, 256, 256}, {256, 256, 1}},
    {"all", "()", {256, 256, 256}, {1, 1, 1}},
    {"channels of 4", "(0,2)", {16384, 256, 4}, {1, 256, 1}},
    {"channels of 49", "(0,2)", {1337, 256, 49}, {1, 256, 1}},
    {"colours", "0", {5592405, 3}, {1, 3}},
};
void AllAxes(benchmark::internal::Benchmark* b) {
  // DenseRange includes its upper end, hence the - 1.
  b->DenseRange(0, std::size(kAxes) - 1)->Unit(benchmark::kMicrosecond)->UseRealTime();
}

void BM_Reduce(benchmark::State& state, const char* op) {
  // The names bind to the members of kAxes by position and must follow their order.
  const auto& [name, axis, from, to] = kAxes[state.range(0)];
  state.SetLabel(name);
  const Kernel reduce(op, {{"axis", axis}}, {from}, to);
  for (auto _ : state) reduce();
}
BENCHMARK_CAPTURE(BM_Reduce, sum, "sum")->Apply(AllAxes);
BENCHMARK_CAPTURE(BM_Reduce, mean, "mean")->Apply(AllAxes);
BENCHMARK_CAPTURE(BM_Reduce, max, "max")->Apply(AllAxes);

/*! \brief The gradient of a factor that was broadcast. */
void BM_ReduceProducts(benchmark::State& state) {
  const auto& [name, axis, from, to] = kAxes[state.range(0)];
  state.SetLabel(name);
  const std::vector<float> g(from.Size(), 1.0f), x = g;
  std::vector<float> sums(to.Size());
  for (auto _ : state) {
    // Sums the products of g and x, as BM_ReduceProductsPlain does with a plain loop.
    vexil::Reduce<vexil::red::sum, vexil::op::mul>(false, to, sums.data(), from, g.data(),
                                                   x.data());
  }
}
BENCHMARK(BM_ReduceProducts)->Apply(AllAxes);

}  // namespace
}  // namespace quorvel
