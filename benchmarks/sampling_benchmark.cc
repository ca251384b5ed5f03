// Sampling and correlation. With OMP_NUM_THREADS=1 they show what the other cores bring.
#include <benchmark/benchmark.h>

#include <string>

#include "layer.h"

namespace {

using namespace quorvel;

/*! \brief A slight turn, under which the corners of the grid leave the image. */
constexpr float kTurn[] = {0.98f, 0.2f, 0, -0.2f, 0.98f, 0};

// Reads the first three arguments, which each list of sizes here must therefore begin with:
// images, channels and size.
TShape Images(const benchmark::State& state) {
  const uint32_t size = state.range(2);
  return {uint32_t(state.range(0)), uint32_t(state.range(1)), size, size};
}
void Measure(benchmark::State& state, Layer* layer, bool backward, size_t items) {
  // One forward pass before the clock starts, so that a backward pass finds the results of a
  // forward one and neither is charged for a first run.
  layer->Forward();
  for (auto _ : state) backward ? layer->Backward() : layer->Forward();
  state.SetItemsProcessed(state.iterations() * items);
}

// The items are samples.

template <bool backward>
void BilinearSampler(benchmark::State& state) {
  const TShape data = Images(state);
  const uint32_t size = data[2];
  // The grid has two planes for each image, one for x and one for y, each as large as the image.
  Layer layer("BilinearSampler", {}, data, {{data[0], 2, size, size}});
  layer.Fill(1, [&](size_t i) {
    // Dividing i by size twice gives the number of the plane, and its lowest bit tells x from y.
    // With size 224, i = 50176 is the first element of the y plane and takes the row that begins
    // at kTurn[3].
    const float* const row = kTurn + i / size / size % 2 * 3;
    // Column and row are scaled from 0..size-1 to the range from -1 to just below 1. The upper
    // left corner gets x = -0.98 - 0.2 = -1.18, which is outside. The third number of each row,
    // the shift, is 0 and left out.
    return row[0] * (2.0f * (i % size) / size - 1) + row[1] * (2.0f * (i / size % size) / size - 1);
  });
  // One sample for each output value, and the output is as large as the data: 32 * 3 * 224 * 224 =
  // 4,816,896 in the first case.
  Measure(state, &layer, backward, data.Size());
}
template <bool backward>
void SpatialTransformer(benchmark::State& state) {
  const TShape data = Images(state);
  const std::string size = std::to_string(data[2]);
  Layer layer("SpatialTransformer",
              {{"target_shape", "(" + size + "," + size + ")"},
               {"transform_type", "affine"},
               {"sampler_type", "bilinear"}},
              data, {{data[0], 6}});
  // Each image gets the same six numbers, the two rows of kTurn one after the other.
  layer.Fill(1, [](size_t i) { return kTurn[i % 6]; });
  Measure(state, &layer, backward, data.Size());
}
void SamplerSizes(benchmark::internal::Benchmark* b) {
  b->ArgNames({"images", "channels", "size"})
      ->Args({32, 3, 224})
      ->Args({8, 256, 28})
      ->Args({1, 1, 1024})
      ->Unit(benchmark::kMillisecond)
      ->UseRealTime();
}
BENCHMARK_TEMPLATE(BilinearSampler, false)->Apply(SamplerSizes);
BENCHMARK_TEMPLATE(BilinearSampler, true)->Apply(SamplerSizes);
BENCHMARK_TEMPLATE(SpatialTransformer, false)->Apply(SamplerSizes);
BENCHMARK_TEMPLATE(SpatialTransformer, true)->Apply(SamplerSizes);

// The items are products.

template <bool backward>
void Correlation(benchmark::State& state) {
  const TShape data = Images(state);
  const std::string reach = std::to_string(state.range(3));
  // Padding as wide as the largest displacement leaves room for every shift at the borders.
  Layer layer("Correlation", {{"max_displacement", reach}, {"pad_size", reach}}, data, {data});
  // Shifts run from -displacement to +displacement in both directions: 10 gives 21, and 21 * 21 =
  // 441 pairs.
  const size_t shifts = 2 * state.range(3) + 1;
  // Each element is multiplied once for every pair of shifts, 256 * 56 * 56 * 441, about 3.5e8, in
  // the first case. Backward counts twice that, for the gradients of two inputs.
  Measure(state, &layer, backward, (1 + backward) * data.Size() * shifts * shifts);
}
void CorrelationSizes(benchmark::internal::Benchmark* b) {
  b->ArgNames({"images", "channels", "size", "displacement"})
      ->Args({1, 256, 56, 10})
      ->Args({8, 32, 96, 4})
      ->Unit(benchmark::kMillisecond)
      ->UseRealTime();
}
BENCHMARK_TEMPLATE(Correlation, false)->Apply(CorrelationSizes);
BENCHMARK_TEMPLATE(Correlation, true)->Apply(CorrelationSizes);

}  // namespace
