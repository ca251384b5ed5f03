// Slicing, repeating, choosing and sorting. What only moves elements is to be read beside
// Move/Copy: the bytes are those that are read and those that are written.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "kernel.h"

namespace quorvel {
namespace {

using Params = std::unordered_map<std::string, std::string>;

const TShape kSquare = {4096, 4096};

void Move(benchmark::State& state, const char* op, Params params, Shapes in, TShape out) {
  const Kernel kernel(op, params, in, out);
  for (auto _ : state) kernel();
  size_t elements = out.Size();
  // An input counts at most as much as the output, since a slice need not read what it leaves out.
  // Slice thus counts 4096 x 4096 elements twice, though its input is larger; SliceGradient counts
  // its half-sized input in full, 1.5 times the output.
  for (const TShape& shape : in) elements += std::min(shape.Size(), out.Size());
  state.SetBytesProcessed(state.iterations() * elements * sizeof(float));
}
// The arguments are variadic because the preprocessor also splits at commas within braces;
// __VA_ARGS__ joins them again.
#define MOVE(name, ...) BENCHMARK_CAPTURE(Move, name, __VA_ARGS__)->UseRealTime()
MOVE(Copy, "_copy", {}, {kSquare}, kSquare);
// Negative ends count from the back: 2 to 4098 leaves 4096 on each axis.
MOVE(Slice, "slice", {{"begin", "(2,2)"}, {"end", "(-2,-2)"}}, {{4100, 4100}}, kSquare);
MOVE(SliceShortRows, "slice", {{"begin", "(0,1,1)"}, {"end", "()"}}, {{16384, 33, 33}},
     {16384, 32, 32});
MOVE(SliceGradient, "_backward_slice_axis", {{"axis", "1"}, {"begin", "0"}, {"end", "2048"}},
     {{4096, 2048}}, kSquare);
MOVE(RepeatElements, "repeat", {{"repeats", "2"}, {"axis", "1"}}, {{4096, 2048}}, kSquare);
MOVE(RepeatElementsOften, "repeat", {{"repeats", "8"}, {"axis", "1"}}, {{4096, 512}}, kSquare);
MOVE(RepeatRows, "repeat", {{"repeats", "2"}, {"axis", "0"}}, {{2048, 4096}}, kSquare);
MOVE(Tile, "tile", {{"reps", "(2,2)"}}, {{2048, 2048}}, kSquare);
MOVE(ReverseRows, "reverse", {{"axis", "0"}}, {kSquare}, kSquare);
MOVE(ReverseColumns, "reverse", {{"axis", "1"}}, {kSquare}, kSquare);
// 5592405 rows of 3 are 16777215 elements, one fewer than kSquare has, so the rate compares with
// the others.
MOVE(ReverseColours, "reverse", {{"axis", "1"}}, {{5592405, 3}}, {5592405, 3});
MOVE(Where, "where", {}, {kSquare, kSquare, kSquare}, kSquare);
// One condition for each row instead of one for each element.
MOVE(WhereRows, "where", {}, {{4096}, kSquare, kSquare}, kSquare);

constexpr uint32_t kWords = 131072, kWidth = 128;

/*! \brief Numbers of words: all alike, or as in a text, where the n-th has a share of 1/n. */
auto Words(bool as_in_a_text) {
  // The closure owns its generator with the default seed, so every call of Words starts the same
  // sequence.
  return [as_in_a_text, random = std::mt19937()]() mutable {
    const double share = std::uniform_real_distribution<>()(random);
    // For a share of 0.5 the text yields 361 and the even choice 65536, so half of the words of a
    // text are among the first 362. Both stay below kWords, as the share is below 1.
    return std::floor(as_in_a_text ? std::pow(kWords, share) - 1 : kWords * share);
  };
}

void Take(benchmark::State& state) {
  Kernel take("take", {}, {{kWords, kWidth}, {kWords}}, {kWords, kWidth});
  // Without this all indices would be the ones of Kernel, and a single row would be read over and
  // over.
  take.Fill(1, Words(false));
  for (auto _ : state) take();
  // The 2 stands for reading and writing a row; the indices are not counted.
  state.SetBytesProcessed(state.iterations() * kWords * kWidth * 2 * sizeof(float));
}
BENCHMARK(Take)->UseRealTime();

void EmbeddingGradient(benchmark::State& state) {
  Kernel gradient("_backward_Embedding", {}, {{kWords, kWidth}, {kWords}}, {kWords, kWidth});
  // Skips the first output and adds to the second, which is not cleared between iterations, so its
  // values keep growing.
  gradient.req = {kNullOp, kAddTo};
  gradient.Fill(1, Words(state.range(0)));
  for (auto _ : state) gradient();
}
BENCHMARK(EmbeddingGradient)->ArgName("text")->Arg(0)->Arg(1)->UseRealTime();

void Order(benchmark::State& state, const char* op, Params params, TShape in, TShape out) {
  Kernel kernel(op, params, {in}, out);
  // The conversion to a signed integer gives numbers of both signs, the same ones in each run.
  kernel.Fill(0, [random = std::mt19937()]() mutable { return static_cast<int32_t>(random()); });
  for (auto _ : state) kernel();
  // Counts what is looked at, not what is returned: TopFive has 2560000 items, not 1280.
  state.SetItemsProcessed(state.iterations() * in.Size());
}
#define ORDER(name, ...) BENCHMARK_CAPTURE(Order, name, __VA_ARGS__)->UseRealTime()
ORDER(SortRows, "sort", {}, {1024, 1024}, {1024, 1024});
ORDER(SortShortRows, "sort", {}, {65536, 16}, {65536, 16});
ORDER(SortColumns, "sort", {{"axis", "0"}}, {1024, 1024}, {1024, 1024});
// As many elements as in SortRows and SortShortRows, so the rates show what the length of a row
// costs.
ORDER(SortAll, "sort", {}, {1 << 20}, {1 << 20});
ORDER(TopFive, "topk", {{"k", "5"}}, {256, 10000}, {256, 5});
ORDER(ArgmaxOfRows, "argmax", {{"axis", "1"}}, kSquare, {4096});
ORDER(ArgmaxOfShortRows, "argmax", {{"axis", "1"}}, {1 << 20, 10}, {1 << 20});
ORDER(ArgmaxOfColumns, "argmax", {{"axis", "0"}}, kSquare, {4096});

}  // namespace
}  // namespace quorvel
