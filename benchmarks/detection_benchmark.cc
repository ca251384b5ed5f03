// Detection, in the sizes of common networks.
#include <benchmark/benchmark.h>

#include <random>
#include <string>

#include "layer.h"

namespace {

using namespace quorvel;

constexpr uint32_t kAnchors = 8732, kClasses = 21;

float Uniform(size_t = 0) {
  // The generator has its default seed and is shared by all callers, so the numbers that a
  // benchmark gets depend on how many were drawn before it.
  static std::mt19937 random;
  return std::uniform_real_distribution<float>()(random);
}

/*! \brief Yields the corners of random boxes in the unit square, one after another. */
class Corners {
 public:
  float operator()(size_t = 0) {
    const size_t i = next_++ % 4;
    // Four calls make one box: two starts of up to 0.7, then the two ends. An end lies 0.05 to 0.3
    // beyond its start, so no box is empty and none reaches past 0.7 + 0.05 + 0.25 = 1.
    return i < 2 ? start_[i] = 0.7f * Uniform() : start_[i - 2] + 0.05f + 0.25f * Uniform();
  }

 private:
  size_t next_ = 0;
  float start_[2] = {};
};

void Batches(benchmark::internal::Benchmark* b) {
  b->ArgName("images")->Arg(1)->Arg(32)->Unit(benchmark::kMillisecond)->UseRealTime();
}

void MultiBoxTarget(benchmark::State& state) {
  const uint32_t images = state.range(0);
  Layer layer("_contrib_MultiBoxTarget", {{"negative_mining_ratio", "3"}}, {1, kAnchors, 4},
              {{images, 20, 5}, {images, kClasses, kAnchors}});
  Corners corners;
  layer.Fill(0, corners);
  // Each row of five is a 1 followed by one box, whose corners come from calls 0 to 3. They stay
  // in step because the Fill before took a copy and left this object at its first corner.
  layer.Fill(1, [&](size_t i) { return i % 5 == 0 ? 1 : corners(); });
  layer.Fill(2, Uniform);
  for (auto _ : state) layer.Forward();
}
BENCHMARK(MultiBoxTarget)->Apply(Batches);

// Nearly every anchor passes the threshold, as early in a training.
void MultiBoxDetection(benchmark::State& state) {
  const uint32_t images = state.range(0);
  Layer layer("_contrib_MultiBoxDetection", {}, {images, kClasses, kAnchors},
              {{images, 4 * kAnchors}, {1, kAnchors, 4}});
  // Input 1 is not filled and keeps the 0.1 that Layer puts everywhere.
  layer.Fill(0, Uniform);
  layer.Fill(2, Corners());
  for (auto _ : state) layer.Forward();
}
BENCHMARK(MultiBoxDetection)->Apply(Batches);

void Proposal(benchmark::State& state) {
  Layer layer("_contrib_Proposal", {{"rpn_post_nms_top_n", std::to_string(state.range(0))}},
              {1, 24, 38, 50});
  layer.Fill(0, Uniform);
  // Shifted to between -0.5 and 0.5, for both signs.
  layer.Fill(1, [](size_t) { return Uniform() - 0.5f; });
  layer.Fill(2, [](size_t i) { return i == 0 ? 600 : i == 1 ? 800 : 1; });
  for (auto _ : state) layer.Forward();
}
BENCHMARK(Proposal)
    ->ArgName("rows")
    ->Arg(300)
    ->Arg(2000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
