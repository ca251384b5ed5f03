#include <benchmark/benchmark.h>
#include <kestro/parallel.h>

#include <vector>

namespace {

void BM_ParallelFor(benchmark::State& state) {
  std::vector<float> data(state.range(0), 1.0f);
  for (auto _ : state) {
    kestro::ParallelFor(data.size(), 8192, [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) data[i] *= 1.0001f;
    });
  }
}
BENCHMARK(BM_ParallelFor)->Arg(100)->Arg(32768)->Arg(1 << 24)->UseRealTime();

}  // namespace
