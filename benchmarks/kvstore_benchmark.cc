/*
 * Times a push of four arrays to a key-value store beside summing four such arrays directly. All
 * benchmarks take their arrays from FourArrays. Each iteration ends by waiting for the engine, so
 * the work is measured and not just the call that queues it.
 */
#include <benchmark/benchmark.h>
#include <quorvel/kvstore.h>

#include <vector>

namespace {

using quorvel::NDArray;

std::vector<NDArray> FourArrays(const benchmark::State& state) {
  std::vector<NDArray> arrays;
  for (int i = 0; i < 4; ++i) {
    arrays.emplace_back(quorvel::TShape{uint32_t(state.range(0))}, quorvel::Context());
    arrays.back() = 1.0f;
  }
  // Filling must be finished here, or it would run into the first timed iteration.
  quorvel::Engine::Get()->WaitForAll();
  return arrays;
}

/*! \brief What a push is measured against: the loop of add_n. */
void BM_KVStoreOnlySum(benchmark::State& state) {
  const std::vector<NDArray> arrays = FourArrays(state);
  NDArray sum(arrays[0].shape(), quorvel::Context());
  for (auto _ : state) {
    quorvel::ElementwiseSum(arrays, &sum);
    quorvel::Engine::Get()->WaitForAll();
  }
}
BENCHMARK(BM_KVStoreOnlySum)->Arg(1 << 22)->Arg(1 << 24)->UseRealTime();

void BM_KVStorePush(benchmark::State& state, const char* type) {
  const std::vector<NDArray> arrays = FourArrays(state);
  const auto store = quorvel::KVStore::Create(type);
  for (auto _ : state) {
    // The same key for all four arrays makes the store combine them.
    store->Push({0, 0, 0, 0}, arrays, 0);
    quorvel::Engine::Get()->WaitForAll();
  }
}
BENCHMARK_CAPTURE(BM_KVStorePush, local, "local")->Arg(1 << 22)->Arg(1 << 24)->UseRealTime();
BENCHMARK_CAPTURE(BM_KVStorePush, device, "device")->Arg(1 << 22)->Arg(1 << 24)->UseRealTime();

}  // namespace
