// Transposing beside copying the same memory, and batches of products beside one thread's work.
#include <benchmark/benchmark.h>
#include <quorvel/op_attr_types.h>
#include <vexil/blas.h>
#include <zorbel/op.h>

#include <cstring>

namespace quorvel {
namespace {

/*! \brief Runs the kernel of an operator on arrays of ones. */
class Kernel {
 public:
  Kernel(const char* op, std::unordered_map<std::string, std::string> params,
         std::vector<TShape> shapes, const TShape& out)
      : compute_(zorbel::Op::GetAttr<FCompute>("FCompute<cpu>")[zorbel::Op::Get(op)]) {
    attrs_.op = zorbel::Op::Get(op);
    attrs_.dict = std::move(params);
    attrs_.op->attr_parse_fn(&attrs_);
    shapes.push_back(out);
    for (const TShape& shape : shapes) {
      memory_.emplace_back(shape.Size(), 1.0f);
      blobs_.emplace_back(memory_.back().data(), shape, vexil::cpu::kDevMask, vexil::kFloat32);
    }
    out_.push_back(blobs_.back());
    blobs_.pop_back();
  }
  void operator()() const { compute_(attrs_, OpContext(), blobs_, {kWriteTo}, out_); }

 private:
  const FCompute& compute_;
  zorbel::NodeAttrs attrs_;
  std::vector<std::vector<float>> memory_;
  std::vector<TBlob> blobs_, out_;
};

void BM_Transpose(benchmark::State& state, const char* axes, TShape in, TShape out) {
  const Kernel transpose("transpose", {{"axes", axes}}, {in}, out);
  for (auto _ : state) transpose();
  state.SetBytesProcessed(state.iterations() * in.Size() * 8);
}
BENCHMARK_CAPTURE(BM_Transpose, Copy, "(0,1)", {4096, 4096}, {4096, 4096})->UseRealTime();
BENCHMARK_CAPTURE(BM_Transpose, Matrix, "(1,0)", {4096, 4096}, {4096, 4096})->UseRealTime();
BENCHMARK_CAPTURE(BM_Transpose, ChannelsLast, "(0,2,3,1)", {32, 64, 90, 91}, {32, 90, 91, 64})
    ->UseRealTime();
BENCHMARK_CAPTURE(BM_Transpose, Heads, "(0,2,1,3)", {32, 128, 64, 64}, {32, 64, 128, 64})
    ->UseRealTime();

constexpr size_t kBatch = 4096, kSize = 32;

void BM_BatchDotOnOneThread(benchmark::State& state) {
  std::vector<float> a(kBatch * kSize * kSize, 1.0f), b = a, c = a;
  for (auto _ : state) {
    for (size_t i = 0; i < a.size(); i += kSize * kSize) {
      vexil::Gemm(false, false, kSize, kSize, kSize, &a[i], kSize, &b[i], kSize, false, &c[i],
                  kSize);
    }
  }
}
BENCHMARK(BM_BatchDotOnOneThread)->UseRealTime();

void BM_BatchDot(benchmark::State& state) {
  const TShape shape = {kBatch, kSize, kSize};
  const Kernel dot("batch_dot", {}, {shape, shape}, shape);
  for (auto _ : state) dot();
}
BENCHMARK(BM_BatchDot)->UseRealTime();

}  // namespace
}  // namespace quorvel
