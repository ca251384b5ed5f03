#include <benchmark/benchmark.h>
#include <quorvel/c_api.h>
#include <zorbel/c_api.h>

#include <chrono>

namespace {

void Check(benchmark::State& state, int status) {
  if (status != 0) state.SkipWithError(QVGetLastError());
}

/*!
 * \brief A thousand additions of two small arrays, after which the caller waits.
 *
 * "return" is the time until a call returns; the benchmark's own time includes the work.
 * \param chained Whether each addition needs the result of the one before.
 * \param into Whether the results go into a given array, or each into a new one.
 */
void BM_Invoke(benchmark::State& state, bool chained, bool into) {
  using Clock = std::chrono::steady_clock;
  constexpr int kCalls = 1000;
  const uint32_t shape[] = {16};
  const float values[16] = {};
  QVOperatorHandle add;
  QVNDArrayHandle arrays[3];
  Check(state, ZBGetOpHandle("elemwise_add", &add));
  for (QVNDArrayHandle& array : arrays) {
    Check(state, QVNDArrayCreate(shape, 1, QV_CPU, 0, 0, &array));
    Check(state, QVNDArraySyncCopyFromCPU(array, values, 16));
  }
  Clock::duration calling{};
  for (auto _ : state) {
    const Clock::time_point start = Clock::now();
    for (int i = 0; i < kCalls; ++i) {
      int num_outputs = 1;
      QVNDArrayHandle* outputs = into ? &arrays[2] : nullptr;
      Check(state, QVImperativeInvoke(add, 2, arrays, &num_outputs, &outputs, 0, nullptr, nullptr));
      if (into) continue;
      if (chained) {
        QVNDArrayFree(arrays[0]);
        arrays[0] = outputs[0];
      } else {
        QVNDArrayFree(outputs[0]);
      }
    }
    calling += Clock::now() - start;
    Check(state, QVNDArrayWaitAll());
  }
  state.SetItemsProcessed(state.iterations() * kCalls);
  state.counters["return"] =
      std::chrono::duration<double>(calling).count() / (state.iterations() * kCalls);
  for (QVNDArrayHandle array : arrays) QVNDArrayFree(array);
}
BENCHMARK_CAPTURE(BM_Invoke, independent, false, false)->UseRealTime();
BENCHMARK_CAPTURE(BM_Invoke, chained, true, false)->UseRealTime();
BENCHMARK_CAPTURE(BM_Invoke, into_one_array, false, true)->UseRealTime();

/*! \brief One call whose result is needed at once. */
void BM_InvokeAndRead(benchmark::State& state) {
  const uint32_t shape[] = {16};
  float values[16] = {};
  QVOperatorHandle add;
  QVNDArrayHandle arrays[2], output;
  Check(state, ZBGetOpHandle("elemwise_add", &add));
  for (QVNDArrayHandle* array : {&arrays[0], &arrays[1], &output}) {
    Check(state, QVNDArrayCreate(shape, 1, QV_CPU, 0, 0, array));
    Check(state, QVNDArraySyncCopyFromCPU(*array, values, 16));
  }
  for (auto _ : state) {
    int num_outputs = 1;
    QVNDArrayHandle* outputs = &output;
    Check(state, QVImperativeInvoke(add, 2, arrays, &num_outputs, &outputs, 0, nullptr, nullptr));
    Check(state, QVNDArraySyncCopyToCPU(output, values, 16));
  }
  for (QVNDArrayHandle array : {arrays[0], arrays[1], output}) QVNDArrayFree(array);
}
BENCHMARK(BM_InvokeAndRead)->UseRealTime();

}  // namespace
