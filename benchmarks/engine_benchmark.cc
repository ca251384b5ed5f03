#include <benchmark/benchmark.h>
#include <quorvel/engine.h>

#include <vector>

namespace {

using quorvel::Context;
using quorvel::Engine;
using quorvel::RunContext;
using quorvel::engine::CallbackOnComplete;
using quorvel::engine::Opr;
using quorvel::engine::Var;

// A closure as large as that of an operation on three arrays.
struct Arrays {
  char handles[192] = {};
};

// What a push costs the caller while the workers are busy elsewhere.
void BM_Push(benchmark::State& state) {
  Engine* engine = Engine::Get();
  Var* a = engine->NewVariable();
  Var* b = engine->NewVariable();
  Var* c = engine->NewVariable();
  const Arrays arrays;
  int64_t pushed = 0;
  for (auto _ : state) {
    engine->PushSync([arrays](RunContext) { benchmark::DoNotOptimize(&arrays); }, Context(), {a, b},
                     {c});
    if (++pushed % 1000 == 0) {
      state.PauseTiming();
      engine->WaitForAll();
      state.ResumeTiming();
    }
  }
  engine->WaitForAll();
}
BENCHMARK(BM_Push);

// A chain in which each operation waits for the one before, from the first push to the last end.
void BM_Chain(benchmark::State& state) {
  Engine* engine = Engine::Get();
  Var* var = engine->NewVariable();
  constexpr int kLength = 100000;
  for (auto _ : state) {
    for (int i = 0; i < kLength; ++i) engine->PushSync([](RunContext) {}, Context(), {}, {var});
    engine->WaitForAll();
  }
  state.SetItemsProcessed(state.iterations() * kLength);
}
BENCHMARK(BM_Chain)->UseRealTime()->Unit(benchmark::kMillisecond);

// The same with an operation that is made once, as executors do.
void BM_CachedChain(benchmark::State& state) {
  Engine* engine = Engine::Get();
  Var* var = engine->NewVariable();
  Opr* op = engine->NewOperator([](RunContext, CallbackOnComplete done) { done(); }, {}, {var});
  constexpr int kLength = 100000;
  for (auto _ : state) {
    for (int i = 0; i < kLength; ++i) engine->Push(op, Context());
    engine->WaitForAll();
  }
  state.SetItemsProcessed(state.iterations() * kLength);
  engine->DeleteOperator(op);
}
BENCHMARK(BM_CachedChain)->UseRealTime()->Unit(benchmark::kMillisecond);

// Operations without anything in common, from several threads.
void BM_Independent(benchmark::State& state) {
  Engine* engine = Engine::Get();
  std::vector<Var*> vars(64);
  for (Var*& var : vars) var = engine->NewVariable();
  for (auto _ : state) {
    for (int i = 0; i < 10000; ++i) {
      engine->PushSync([](RunContext) {}, Context(), {}, {vars[i % vars.size()]});
    }
    for (Var* var : vars) engine->WaitForVar(var);
  }
  state.SetItemsProcessed(state.iterations() * 10000);
}
BENCHMARK(BM_Independent)->UseRealTime()->ThreadRange(1, 4)->Unit(benchmark::kMillisecond);

void BM_PushAndWait(benchmark::State& state) {
  Engine* engine = Engine::Get();
  Var* var = engine->NewVariable();
  for (auto _ : state) {
    engine->PushSync([](RunContext) {}, Context(), {}, {var});
    engine->WaitForVar(var);
  }
}
BENCHMARK(BM_PushAndWait)->UseRealTime();

// The life of a temporary array: made, written, and freed before it has been written.
void BM_NewAndDeleteVariable(benchmark::State& state) {
  Engine* engine = Engine::Get();
  for (auto _ : state) {
    for (int i = 0; i < 1000; ++i) {
      Var* var = engine->NewVariable();
      engine->PushSync([](RunContext) {}, Context(), {}, {var});
      engine->DeleteVariable([](RunContext) {}, Context(), var);
    }
    engine->WaitForAll();
  }
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(BM_NewAndDeleteVariable)->UseRealTime();

}  // namespace
