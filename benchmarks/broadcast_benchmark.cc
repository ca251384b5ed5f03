// Operators of two operands, without engine and graph around them. What broadcasts should take as
// long as the same operator, or its gradient, for arrays of one shape.
#include <benchmark/benchmark.h>
#include <quorvel/op_attr_types.h>
#include <zorbel/node.h>
#include <zorbel/op.h>

#include <string>
#include <vector>

namespace {

using namespace quorvel;

/*! \brief Runs an operator on float32 arrays of the given shapes, with elements of both signs. */
void Run(benchmark::State& state, const std::string& name, const std::vector<TShape>& in,
         const std::vector<TShape>& out, const char* scalar = "") {
  zorbel::NodeAttrs attrs;
  attrs.op = zorbel::Op::Get(name);
  attrs.dict["scalar"] = scalar;
  if (attrs.op->attr_parse_fn) attrs.op->attr_parse_fn(&attrs);
  std::vector<std::vector<float>> arrays;
  const auto make_blobs = [&](const std::vector<TShape>& shapes) {
    std::vector<TBlob> blobs;
    for (const TShape& shape : shapes) {
      std::vector<float>& array = arrays.emplace_back(shape.Size());
      for (size_t i = 0; i < array.size(); ++i) array[i] = i % 8 - 3.5f;
      blobs.emplace_back(array.data(), shape, vexil::cpu::kDevMask, vexil::kFloat32);
    }
    return blobs;
  };
  const std::vector<TBlob> inputs = make_blobs(in), outputs = make_blobs(out);
  const std::vector<OpReqType> req(out.size(), kWriteTo);
  const FCompute& compute = zorbel::Op::GetAttr<FCompute>("FCompute<cpu>")[attrs.op];
  for (auto _ : state) compute(attrs, {}, inputs, req, outputs);
  state.SetItemsProcessed(state.iterations() * in[0].Size());
}

const struct {
  const char* name;
  TShape large, small;
} kOperands[] = {
    {"same", {4096, 4096}, {4096, 4096}},
    {"row", {4096, 4096}, {1, 4096}},
    {"column", {4096, 4096}, {4096, 1}},
    {"channel", {64, 256, 32, 32}, {1, 256, 1, 1}},
    {"small channel", {669, 512, 7, 7}, {1, 512, 1, 1}},
    {"short row", {5592405, 3}, {1, 3}},
    {"short column", {5592405, 3}, {5592405, 1}},
    {"tiny same", {8, 8}, {8, 8}},
    {"tiny row", {8, 8}, {1, 8}},
};

enum Pass { kForward, kGradient, kGradientOfInputs };

void Broadcast(benchmark::State& state, const char* name, Pass pass) {
  const auto& [label, large, small] = kOperands[state.range(0)];
  state.SetLabel(label);
  if (pass == kForward) {
    Run(state, name, {large, small}, {large});
  } else if (pass == kGradient) {
    Run(state, name, {large}, {large, small});
  } else {
    Run(state, name, {large, large, small}, {large, small});
  }
}
void AllOperands(benchmark::internal::Benchmark* b) {
  b->DenseRange(0, std::size(kOperands) - 1)->Unit(benchmark::kMicrosecond)->UseRealTime();
}
BENCHMARK_CAPTURE(Broadcast, add, "broadcast_add", kForward)->Apply(AllOperands);
BENCHMARK_CAPTURE(Broadcast, add_backward, "_backward_broadcast_add", kGradient)
    ->Apply(AllOperands);
BENCHMARK_CAPTURE(Broadcast, mul_backward, "_backward_broadcast_mul", kGradientOfInputs)
    ->Apply(AllOperands);

// With a number, on as many elements as the caches hold.

void Scalar(benchmark::State& state, const char* name, const char* scalar) {
  const TShape shape = {256, 256};
  Run(state, name, {shape}, {shape}, scalar);
}
BENCHMARK_CAPTURE(Scalar, plus, "_plus_scalar", "2")->UseRealTime();
BENCHMARK_CAPTURE(Scalar, square, "_power_scalar", "2")->UseRealTime();
BENCHMARK_CAPTURE(Scalar, cube, "_power_scalar", "3")->UseRealTime();
BENCHMARK_CAPTURE(Scalar, hypot, "_hypot_scalar", "2")->UseRealTime();
BENCHMARK_CAPTURE(Scalar, smooth_l1, "smooth_l1", "1")->UseRealTime();

}  // namespace
