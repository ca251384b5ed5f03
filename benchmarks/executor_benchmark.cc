// What running a graph costs beyond its kernels: a hundred additions of a few numbers.
#include <benchmark/benchmark.h>
#include <quorvel/executor.h>
#include <stdlib.h>
#include <zorbel/op.h>

#include <memory>

namespace quorvel {
namespace {

using zorbel::Symbol;

constexpr int kNodes = 100;

// Each node adds x to the sum so far, so n nodes yield (n + 1) * x and the gradient of x gathers a
// share from every node. With kNullOp no gradient is asked for.
struct Chain {
  explicit Chain(OpReqType req, int nodes = kNodes)
      : x({4}, Context()), gradient({4}, Context()), head({4}, Context()) {
    const Symbol input = Symbol::CreateVariable("x");
    Symbol sum = input;
    for (int i = 0; i < nodes; ++i) {
      const std::vector<const Symbol*> args = {&sum, &input};
      // The call ends before its result is assigned, so a node takes the previous sum as its input
      // and not itself.
      sum = Symbol::CreateFunctor(zorbel::Op::Get("elemwise_add"), {})(args, {}, "");
    }
    const std::vector<float> values(4, 0);
    for (const NDArray* array : {&x, &gradient, &head}) array->SyncCopyFromCPU(values.data(), 4);
    executor.reset(Executor::Bind(sum, Context(), {}, {x}, {gradient}, {req}, {}));
  }

  NDArray x, gradient, head;
  std::unique_ptr<Executor> executor;
};

void SetNodes(benchmark::State& state, int nodes) {
  // The inverted rate is the time of an iteration divided by the nodes: 50 us for 100 nodes are
  // shown as 0.5 us.
  state.counters["node"] = benchmark::Counter(
      nodes, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

/*! \brief Builds a graph and its gradients and makes them ready to run. */
void BM_Bind(benchmark::State& state) {
  // The temporary dies within the iteration, so the time includes creating and freeing the arrays
  // and the executor.
  for (auto _ : state) Chain(kWriteTo, state.range(0));
  SetNodes(state, state.range(0));
}
BENCHMARK(BM_Bind)->Arg(100)->Arg(3000)->UseRealTime();

/*! \brief The kernels alone, called one after the other. */
void BM_Kernels(benchmark::State& state) {
  const Chain chain(kNullOp);
  const zorbel::Op* op = zorbel::Op::Get("elemwise_add");
  const FCompute& compute = zorbel::Op::GetAttr<FCompute>("FCompute<cpu>")[op];
  // Both operands are x, and the result goes to the memory of the gradient, which is free because
  // the graph of this chain is never run.
  const Blobs in(2, chain.x.data()), out(1, chain.gradient.data());
  const Requests req(1, kWriteTo);
  const zorbel::NodeAttrs attrs{};
  const OpContext ctx{};
  for (auto _ : state) {
    for (int i = 0; i < kNodes; ++i) compute(attrs, ctx, in, req, out);
  }
  SetNodes(state, kNodes);
}
BENCHMARK(BM_Kernels);

/*! \brief With segments (1) or every node as an operation of its own (0). */
void BM_Forward(benchmark::State& state) {
  // Set before the chain is built, so that the executor finds the value of this run whenever it
  // looks. The variables stay set for the benchmarks that follow.
  setenv("QUORVEL_EXEC_BULK_EXEC_INFERENCE", state.range(0) ? "1" : "0", 1);
  setenv("QUORVEL_EXEC_BULK_EXEC_TRAIN", state.range(0) ? "1" : "0", 1);
  const Chain chain(kNullOp);
  for (auto _ : state) {
    chain.executor->Forward(false);
    // Forward may return while operations are still queued; waiting for the output puts their work
    // into the measured time.
    chain.executor->outputs()[0].WaitToRead();
  }
  SetNodes(state, kNodes);
}
BENCHMARK(BM_Forward)->Arg(1)->Arg(0)->UseRealTime();

void BM_ForwardAndBackward(benchmark::State& state) {
  setenv("QUORVEL_EXEC_BULK_EXEC_TRAIN", state.range(0) ? "1" : "0", 1);
  const Chain chain(kWriteTo);
  for (auto _ : state) {
    chain.executor->Forward(true);
    chain.executor->Backward({chain.head});
    chain.gradient.WaitToRead();
  }
  // Counts one backward node for each addition, so the time is divided by 200.
  SetNodes(state, 2 * kNodes);
}
BENCHMARK(BM_ForwardAndBackward)->Arg(1)->Arg(0)->UseRealTime();

}  // namespace
}  // namespace quorvel
