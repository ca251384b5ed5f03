// Layers that only move elements, beside a plain copy. The bytes are those that are written.
#include <benchmark/benchmark.h>

#include "layer.h"

namespace {

using namespace quorvel;

// kImages holds 32 * 128 * 64 * 64 = 2^24 floats, or 64 MiB. kQuarter has a quarter of its
// channels, so that four such arrays, joined along the second axis, make up kImages again.
const TShape kImages = {32, 128, 64, 64}, kQuarter = {32, 32, 64, 64};

// Call it after the timed loop, when state.iterations() is the number of rounds that were run;
// count is for one round.
void CountElements(benchmark::State& state, size_t count) {
  state.SetBytesProcessed(state.iterations() * count * sizeof(float));
}

void MovePlainly(benchmark::State& state) {
  // Filling both vectors here touches their memory before the clock starts.
  std::vector<float> from(kImages.Size(), 0.1f), to(from);
  using Images = vexil::Tensor<vexil::cpu, 4, float>;
  for (auto _ : state)
    vexil::Copy(Images(to.data(), kImages.get<4>()), Images(from.data(), kImages.get<4>()));
  CountElements(state, to.size());
}
BENCHMARK(MovePlainly)->Unit(benchmark::kMicrosecond)->UseRealTime();

/*! \brief In each case, the larger side of the layer has as many elements as kImages. */
void Move(benchmark::State& state, const char* name, const OperatorProperty::KwArgs& params,
          const TShape& data, const Shapes& more = {}) {
  Layer layer(name, params, data, more);
  // The argument set by BothPasses picks the pass: 0 runs forward, 1 backward. The layer is built
  // before the loop, so its set-up is not timed.
  for (auto _ : state) state.range(0) ? layer.Backward() : layer.Forward();
  CountElements(state, kImages.Size());
}
void BothPasses(benchmark::internal::Benchmark* b) {
  b->ArgName("backward")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond)->UseRealTime();
}
// Variadic because the preprocessor splits braced lists at their commas; __VA_ARGS__ joins the
// pieces again.
#define MOVE(label, ...) BENCHMARK_CAPTURE(Move, label, __VA_ARGS__)->Apply(BothPasses)

MOVE(concat, "Concat", {{"num_args", "4"}}, kQuarter, {kQuarter, kQuarter, kQuarter});
MOVE(split, "SliceChannel", {{"num_outputs", "4"}}, kImages);
// Again 16384 * 1024 = 2^24 elements, here cut into four parts of 256 columns.
MOVE(split_rows, "SliceChannel", {{"num_outputs", "4"}}, {16384, 1024});
// The same number of elements in many short rows: each of the four parts takes 16 at a time.
MOVE(split_columns, "SliceChannel", {{"num_outputs", "4"}}, {262144, 64});
MOVE(crop, "Crop", {{"num_args", "1"}, {"h_w", "(60,60)"}, {"center_crop", "1"}}, kImages);
// One element on each side makes 62 + 1 + 1 = 64, the height and width of kImages.
MOVE(pad_constant, "Pad", {{"mode", "constant"}, {"pad_width", "(0,0,0,0,1,1,1,1)"}},
     {32, 128, 62, 62});
MOVE(pad_edge, "Pad", {{"mode", "edge"}, {"pad_width", "(0,0,0,0,2,2,2,2)"}}, {32, 128, 60, 60});
MOVE(swap_outer, "SwapAxis", {{"dim1", "0"}, {"dim2", "1"}}, kImages);
MOVE(swap_rows, "SwapAxis", {{"dim1", "1"}, {"dim2", "2"}}, kImages);
MOVE(swap_last, "SwapAxis", {{"dim1", "1"}, {"dim2", "3"}}, kImages);
MOVE(reverse_sequences, "SequenceReverse", {}, {256, 128, 512});
MOVE(nearest, "UpSampling", {{"num_args", "1"}, {"scale", "2"}, {"sample_type", "nearest"}},
     {32, 128, 32, 32});
MOVE(bilinear, "UpSampling",
     {{"num_args", "2"}, {"scale", "2"}, {"sample_type", "bilinear"}, {"num_filter", "128"}},
     {32, 128, 32, 32});

}  // namespace
