// Layers at work, without engine and graph around them.
#include <benchmark/benchmark.h>
#include <vexil/blas.h>

#include <string>
#include <vector>

#include "layer.h"

namespace {

using namespace quorvel;

// Takes the multiplications of one iteration and counts each with its addition, hence the factor
// of 2. The rate flag multiplies by the iterations and divides by the time. A double holds counts
// that would overflow 32 bits.
void CountMultiplications(benchmark::State& state, double count) {
  state.counters["FLOPS"] =
      benchmark::Counter(2 * count, benchmark::Counter::kIsIterationInvariantRate);
}

// Matrix products: what the machine can do, with a large one on each thread.

void Blas(benchmark::State& state) {
  constexpr size_t kSize = 1024;
  const size_t threads = kestro::MaxThreads();
  // Three matrices for each thread, 3 * 1024 * 1024 floats or 12 MiB, so that no thread writes to
  // memory of another.
  std::vector<float> arrays(3 * threads * kSize * kSize, 0.1f);
  for (auto _ : state) {
    // The range has one index for each thread and a grain of 1, so the work can be split down to
    // single products.
    kestro::ParallelFor(threads, 1, [&](size_t thread, size_t end) {
      for (; thread < end; ++thread) {
        // Blocks of three matrices lie one after the other: a, then b, then c. For thread 2, a
        // begins 6 * kSize * kSize floats into the vector.
        float* const a = &arrays[3 * thread * kSize * kSize];
        float *const b = a + kSize * kSize, *const c = b + kSize * kSize;
        vexil::Gemm(false, false, kSize, kSize, kSize, a, kSize, b, kSize, false, c, kSize);
      }
    });
  }
  // The conversion of threads comes first, so that the whole product is computed in floating
  // point.
  CountMultiplications(state, double(threads) * kSize * kSize * kSize);
}
BENCHMARK(Blas)->UseRealTime();

// A fully connected layer, and the matrix products that it consists of.

void FullyConnectedSizes(benchmark::internal::Benchmark* b) {
  // Shared by the layer and its bare products, so that results with equal arguments can be set
  // side by side.
  b->ArgNames({"samples", "inputs", "outputs"})
      ->Args({128, 784, 128})
      ->Args({128, 4096, 4096})
      ->Args({1, 2048, 1000})
      ->UseRealTime();
}
template <bool backward>
void FullyConnected(benchmark::State& state) {
  const uint32_t samples = state.range(0), inputs = state.range(1);
  Layer layer("FullyConnected", {{"num_hidden", std::to_string(state.range(2))}},
              {samples, inputs});
  for (auto _ : state) backward ? layer.Backward() : layer.Forward();
  // The forward pass is one product; the backward pass is two, one for the gradient of the weights
  // and one for that of the data. With 128 samples, 784 inputs and 128 outputs, one product takes
  // 128 * 784 * 128 = 12,845,056 multiplications.
  CountMultiplications(state, (1.0 + backward) * samples * inputs * state.range(2));
}
template <bool backward>
void FullyConnectedProducts(benchmark::State& state) {
  const size_t samples = state.range(0), inputs = state.range(1), outputs = state.range(2);
  std::vector<float> data(samples * inputs, 0.1f), weight(outputs * inputs, 0.1f);
  // In the backward pass, out stands for the gradient of the output and is only read. The forward
  // pass writes to it.
  std::vector<float> out(samples * outputs, 0.1f), data_grad(data), weight_grad(weight);
  for (auto _ : state) {
    if (backward) {
      // Gradient of the weights: out transposed (outputs x samples) times data (samples x inputs),
      // which gives the outputs x inputs layout of weight.
      vexil::ParallelGemm(true, false, outputs, inputs, samples, out.data(), outputs, data.data(),
                          inputs, false, weight_grad.data(), inputs);
      // Gradient of the data: out (samples x outputs) times weight (outputs x inputs).
      vexil::ParallelGemm(false, false, samples, inputs, outputs, out.data(), outputs,
                          weight.data(), inputs, false, data_grad.data(), inputs);
    } else {
      // Weight is stored as outputs x inputs, so it is transposed to multiply data (samples x
      // inputs) and give samples x outputs.
      vexil::ParallelGemm(false, true, samples, outputs, inputs, data.data(), inputs, weight.data(),
                          inputs, false, out.data(), outputs);
    }
  }
  CountMultiplications(state, (1.0 + backward) * samples * inputs * outputs);
}
BENCHMARK_TEMPLATE(FullyConnected, false)->Apply(FullyConnectedSizes);
BENCHMARK_TEMPLATE(FullyConnectedProducts, false)->Apply(FullyConnectedSizes);
BENCHMARK_TEMPLATE(FullyConnected, true)->Apply(FullyConnectedSizes);
BENCHMARK_TEMPLATE(FullyConnectedProducts, true)->Apply(FullyConnectedSizes);

// Convolutions with padding that keeps the size of the images, but for the stride.

void Convolution(benchmark::State& state, const char* name, bool backward) {
  const uint32_t images = state.range(0), channels = state.range(1), size = state.range(3);
  const int64_t filters = state.range(2), kernel = state.range(4);
  // With an odd kernel and a padding of kernel / 2, the output has size / stride rows and columns
  // if the stride divides the size, as in all of ConvolutionSizes: 224 / 2 = 112. Other sizes
  // would be rounded down here and spoil the count.
  const int64_t stride = state.range(5), groups = state.range(6), out = size / stride;
  const auto square = [](int64_t x) {
    return "(" + std::to_string(x) + "," + std::to_string(x) + ")";
  };
  // The square helper writes a number twice, as in "(3,3)", since the layer takes its parameters
  // as strings.
  Layer layer(name,
              {{"num_filter", std::to_string(filters)},
               {"kernel", square(kernel)},
               {"pad", square(kernel / 2)},
               {"stride", square(stride)},
               {"num_group", std::to_string(groups)}},
              {images, channels, size, size});
  for (auto _ : state) backward ? layer.Backward() : layer.Forward();
  // Each output element of each filter needs kernel * kernel products for every input channel of
  // its group. For the first case that is 32 * 64 * 64 * 56 * 56 * 3 * 3, about 3.7e9. With 128
  // groups for 128 channels, one input channel is left for each filter. The leading double keeps
  // the product from overflowing.
  CountMultiplications(
      state, (1.0 + backward) * images * channels / groups * filters * out * out * kernel * kernel);
}
// The arguments must stay in the order in which Convolution reads them, as it finds them by index.
// The cases with 128 groups have one channel in each; the last two take a single image.
void ConvolutionSizes(benchmark::internal::Benchmark* b) {
  b->ArgNames({"images", "channels", "filters", "size", "kernel", "stride", "groups"})
      ->Args({32, 64, 64, 56, 3, 1, 1})
      ->Args({32, 512, 512, 7, 3, 1, 1})
      ->Args({32, 256, 64, 56, 1, 1, 1})
      ->Args({32, 3, 64, 224, 7, 2, 1})
      ->Args({32, 64, 128, 56, 3, 2, 1})
      ->Args({32, 256, 256, 3, 3, 1, 1})  // too small to compute without unfolding
      ->Args({32, 128, 128, 56, 3, 1, 128})
      ->Args({32, 128, 128, 56, 3, 2, 128})
      ->Args({1, 64, 64, 56, 3, 1, 1})
      ->Args({1, 512, 512, 7, 3, 1, 1})
      ->Unit(benchmark::kMillisecond)
      ->UseRealTime();
}
BENCHMARK_CAPTURE(Convolution, forward, "Convolution", false)->Apply(ConvolutionSizes);
BENCHMARK_CAPTURE(Convolution, backward, "Convolution", true)->Apply(ConvolutionSizes);
// With as many filters as channels, these do the same work.
void SquareSizes(benchmark::internal::Benchmark* b) {
  // Equal channels and filters with a stride of 1 let the formula in Convolution count transposed
  // layers too, though their input and output change places.
  b->Args({32, 64, 64, 56, 3, 1, 1})->Unit(benchmark::kMillisecond)->UseRealTime();
}
BENCHMARK_CAPTURE(Convolution, v1, "Convolution_v1", false)->Apply(SquareSizes);
BENCHMARK_CAPTURE(Convolution, v1_backward, "Convolution_v1", true)->Apply(SquareSizes);
BENCHMARK_CAPTURE(Convolution, transposed, "Deconvolution", false)->Apply(SquareSizes);
BENCHMARK_CAPTURE(Convolution, transposed_backward, "Deconvolution", true)->Apply(SquareSizes);

// Batch normalisation. The bytes are those of one pass: data and output, or data and
// two gradients.

template <bool backward, bool stored_statistics = false>
void BatchNorm(benchmark::State& state) {
  // The third argument serves as both height and width.
  const TShape shape = {uint32_t(state.range(0)), uint32_t(state.range(1)),
                        uint32_t(state.range(2)), uint32_t(state.range(2))};
  Layer layer("BatchNorm",
              {{"fix_gamma", "0"}, {"use_global_stats", stored_statistics ? "1" : "0"}}, shape);
  for (auto _ : state) backward ? layer.Backward() : layer.Forward();
  // For 32 images of 64 channels and 112 x 112 pixels, one array has 102,760,448 bytes; a forward
  // pass counts two of them and a backward pass three.
  state.SetBytesProcessed(state.iterations() * shape.SizeInBytes(sizeof(float)) * (2 + backward));
}
void BatchNormSizes(benchmark::internal::Benchmark* b) {
  // From large images to single pixels: at size 1, each channel has just its 128 values, one for
  // each image.
  b->ArgNames({"images", "channels", "size"})
      ->Args({32, 64, 112})
      ->Args({32, 256, 56})
      ->Args({32, 512, 7})
      ->Args({128, 1024, 1})
      ->Args({1, 3, 1024})
      ->Unit(benchmark::kMicrosecond)
      ->UseRealTime();
}
BENCHMARK_TEMPLATE(BatchNorm, false)->Apply(BatchNormSizes);
BENCHMARK_TEMPLATE(BatchNorm, true)->Apply(BatchNormSizes);
// Stored statistics are measured in the forward pass alone.
BENCHMARK_TEMPLATE(BatchNorm, false, true)->Apply(BatchNormSizes);

// Pooling with a stride of 2, or over whole images where the kernel is as large. The bytes are
// those of the data, and of its gradient.

void Pooling(benchmark::State& state, const char* pool_type, bool backward) {
  const TShape shape = {uint32_t(state.range(0)), uint32_t(state.range(1)),
                        uint32_t(state.range(2)), uint32_t(state.range(2))};
  const std::string kernel = std::to_string(state.range(3));
  // Of PoolingSizes, only the case with 2048 channels has a kernel as large as the image, 7 and 7,
  // and so turns global_pool on.
  Layer layer("Pooling",
              {{"kernel", "(" + kernel + "," + kernel + ")"},
               {"stride", "(2,2)"},
               {"pool_type", pool_type},
               {"global_pool", state.range(2) == state.range(3) ? "1" : "0"}},
              shape);
  for (auto _ : state) backward ? layer.Backward() : layer.Forward();
  // Unlike in BatchNorm, the smaller output is not counted: one array forward, two backward.
  state.SetBytesProcessed(state.iterations() * shape.SizeInBytes(sizeof(float)) * (1 + backward));
}
void PoolingSizes(benchmark::internal::Benchmark* b) {
  b->ArgNames({"images", "channels", "size", "kernel"})
      ->Args({32, 64, 112, 2})
      ->Args({32, 64, 112, 3})
      ->Args({32, 256, 14, 3})
      ->Args({32, 2048, 7, 7})
      ->Args({128, 20, 24, 2})
      ->Unit(benchmark::kMicrosecond)
      ->UseRealTime();
}
// The first max is only the label in the benchmark's name; the string is what the layer gets as
// pool_type.
BENCHMARK_CAPTURE(Pooling, max, "max", false)->Apply(PoolingSizes);
BENCHMARK_CAPTURE(Pooling, max_backward, "max", true)->Apply(PoolingSizes);
BENCHMARK_CAPTURE(Pooling, avg, "avg", false)->Apply(PoolingSizes);
BENCHMARK_CAPTURE(Pooling, avg_backward, "avg", true)->Apply(PoolingSizes);

}  // namespace
