/*
 * Measures what it costs to spread loops over threads: once with a light loop over arrays of
 * several sizes, once with empty tasks that start after a pause.
 */
#include <benchmark/benchmark.h>
#include <kestro/parallel.h>

#include <chrono>
#include <vector>

namespace {

void BM_ParallelFor(benchmark::State& state) {
  std::vector<float> data(state.range(0), 1.0f);
  for (auto _ : state) {
    // With a grain of 8192, 100 elements are less than one piece, while 2^24 make up 2048.
    kestro::ParallelFor(data.size(), 8192, [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) data[i] *= 1.0001f;
    });
  }
}
BENCHMARK(BM_ParallelFor)->Arg(100)->Arg(32768)->Arg(1 << 24)->UseRealTime();

/*! \brief What a loop costs that has nothing to do, some microseconds after the one before. */
void BM_ParallelForAfterPause(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  for (auto _ : state) {
    // Waiting in a busy loop keeps this thread awake, so that only the other threads can go idle.
    const auto start = Clock::now() + std::chrono::microseconds(state.range(0));
    while (Clock::now() < start) continue;
    kestro::ParallelTasks(kestro::MaxThreads(), [](size_t, size_t) {});
    // Counts from the end of the pause, which the library's own clock would include.
    state.SetIterationTime(std::chrono::duration<double>(Clock::now() - start).count());
  }
}
// The number of iterations is fixed because the pauses are not in the measured time: 500 of 1000
// microseconds already take half a second.
BENCHMARK(BM_ParallelForAfterPause)->Arg(0)->Arg(100)->Arg(1000)->Iterations(500)->UseManualTime();

}  // namespace
