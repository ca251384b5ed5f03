// Transposing beside copying the same memory, and batches of products beside one thread's work.
#include <benchmark/benchmark.h>
#include <vexil/blas.h>

#include "kernel.h"

namespace quorvel {
namespace {

void BM_Transpose(benchmark::State& state, const char* axes, TShape in, TShape out) {
  const Kernel transpose("transpose", {{"axes", axes}}, {in}, out);
  for (auto _ : state) transpose();
  // Four bytes read and four written for each float.
  state.SetBytesProcessed(state.iterations() * in.Size() * 8);
}
// These axes keep the order, so this is the plain copy that the others are compared with.
BENCHMARK_CAPTURE(BM_Transpose, Copy, "(0,1)", {4096, 4096}, {4096, 4096})->UseRealTime();
BENCHMARK_CAPTURE(BM_Transpose, Matrix, "(1,0)", {4096, 4096}, {4096, 4096})->UseRealTime();
// Axis i of the result is axis axes[i] of the input. 32 x 64 x 90 x 91 is 16773120 elements,
// nearly as many as in the square matrices.
BENCHMARK_CAPTURE(BM_Transpose, ChannelsLast, "(0,2,3,1)", {32, 64, 90, 91}, {32, 90, 91, 64})
    ->UseRealTime();
// The last axis stays in place, so runs of 64 floats can move as a whole.
BENCHMARK_CAPTURE(BM_Transpose, Heads, "(0,2,1,3)", {32, 128, 64, 64}, {32, 64, 128, 64})
    ->UseRealTime();

constexpr size_t kBatch = 4096, kSize = 32;

void BM_BatchDotOnOneThread(benchmark::State& state) {
  std::vector<float> a(kBatch * kSize * kSize, 1.0f), b = a, c = a;
  for (auto _ : state) {
    // A step is one matrix of 1024 floats, which makes 4096 products.
    for (size_t i = 0; i < a.size(); i += kSize * kSize) {
      vexil::Gemm(false, false, kSize, kSize, kSize, &a[i], kSize, &b[i], kSize, false, &c[i],
                  kSize);
    }
  }
}
BENCHMARK(BM_BatchDotOnOneThread)->UseRealTime();

void BM_BatchDot(benchmark::State& state) {
  // The same batch as on one thread, so the two times can be compared directly.
  const TShape shape = {kBatch, kSize, kSize};
  const Kernel dot("batch_dot", {}, {shape, shape}, shape);
  for (auto _ : state) dot();
}
BENCHMARK(BM_BatchDot)->UseRealTime();

}  // namespace
}  // namespace quorvel
