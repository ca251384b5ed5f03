#include <benchmark/benchmark.h>
#include <quorvel/c_api.h>
#include <zorbel/c_api.h>

#include <chrono>
#include <utility>

namespace {

void Check(benchmark::State& state, int status) {
  if (status != 0) state.SkipWithError(QVGetLastError());
}

/*! \brief Three arrays of 16 floats: two inputs and an output. */
struct SmallArrays {
  QVNDArrayHandle handles[3];

  explicit SmallArrays(benchmark::State& state) {
    const uint32_t shape[] = {16};
    const float values[16] = {};
    for (QVNDArrayHandle& handle : handles) {
      Check(state, QVNDArrayCreate(shape, 1, QV_CPU, 0, 0, &handle));
      Check(state, QVNDArraySyncCopyFromCPU(handle, values, 16));
    }
  }
  ~SmallArrays() {
    for (QVNDArrayHandle handle : handles) QVNDArrayFree(handle);
  }
};

struct Operator {
  const char* name;
  int num_inputs;
  /*! \brief The name and the value of its one parameter, if it has one. */
  const char* key = nullptr;
  const char* value = nullptr;

  int Invoke(QVOperatorHandle op, QVNDArrayHandle* inputs, QVNDArrayHandle** outputs) const {
    int num_outputs = 1;
    return QVImperativeInvoke(op, num_inputs, inputs, &num_outputs, outputs, key != nullptr, &key,
                              &value);
  }
};
constexpr Operator kAdd = {"elemwise_add", 2};
constexpr Operator kCast = {"Cast", 1, "dtype", "float32"};

enum Output { kNew, kNextInput, kGiven };

/*!
 * \brief A thousand calls, after which the caller waits.
 *
 * "return" is the time until a call returns; the benchmark's own time includes the work.
 * \param output Whether a result goes into a new array, which is dropped or becomes an input of the
 *  next call, or into the same array as the others.
 */
void BM_Invoke(benchmark::State& state, const Operator& what, Output output) {
  using Clock = std::chrono::steady_clock;
  constexpr int kCalls = 1000;
  SmallArrays arrays(state);
  QVOperatorHandle op;
  Check(state, ZBGetOpHandle(what.name, &op));
  Clock::duration calling{};
  for (auto _ : state) {
    const Clock::time_point start = Clock::now();
    for (int i = 0; i < kCalls; ++i) {
      QVNDArrayHandle* outputs = output == kGiven ? &arrays.handles[2] : nullptr;
      Check(state, what.Invoke(op, arrays.handles, &outputs));
      if (output == kNextInput) std::swap(outputs[0], arrays.handles[0]);
      if (output != kGiven) QVNDArrayFree(outputs[0]);
    }
    calling += Clock::now() - start;
    Check(state, QVNDArrayWaitAll());
  }
  state.SetItemsProcessed(state.iterations() * kCalls);
  state.counters["return"] =
      std::chrono::duration<double>(calling).count() / (state.iterations() * kCalls);
}
BENCHMARK_CAPTURE(BM_Invoke, add, kAdd, kNew)->UseRealTime();
BENCHMARK_CAPTURE(BM_Invoke, add_chained, kAdd, kNextInput)->UseRealTime();
BENCHMARK_CAPTURE(BM_Invoke, add_into_one_array, kAdd, kGiven)->UseRealTime();
BENCHMARK_CAPTURE(BM_Invoke, cast, kCast, kNew)->UseRealTime();

/*! \brief One call whose result is needed at once. */
void BM_InvokeAndRead(benchmark::State& state) {
  SmallArrays arrays(state);
  QVOperatorHandle op;
  float values[16];
  Check(state, ZBGetOpHandle(kAdd.name, &op));
  for (auto _ : state) {
    QVNDArrayHandle* outputs = &arrays.handles[2];
    Check(state, kAdd.Invoke(op, arrays.handles, &outputs));
    Check(state, QVNDArraySyncCopyToCPU(arrays.handles[2], values, 16));
  }
}
BENCHMARK(BM_InvokeAndRead)->UseRealTime();

}  // namespace
