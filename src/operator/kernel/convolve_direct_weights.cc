// The gradient of the weights: each is the sum of the products of the output's gradient with the
// run of cells that the weight meets.
#include <algorithm>
#include <atomic>
#include <cmath>

#include "operator/kernel/convolve_bands.h"
#include "operator/kernel/convolve_costs.h"
#include "operator/kernel/convolve_direct.h"

namespace quorvel {
namespace op {
namespace direct {
namespace {

using kestro::DivideUp;
using namespace vexil::vector;

/*! \brief Filters that are computed at once, for eight weights each. One alone has nine. */
constexpr size_t kFilters = kRegisters / 10;

/*!
 * \brief Adds the sums of some rows of gradients, each times up to `runs` runs of cells.
 *
 * The sum of a row and a run goes to the run's weight in `sums`, which a next row has `step`
 * behind.
 */
template <size_t filters, size_t runs>
[[gnu::noinline]] void AddProducts(const float* rows, size_t row_size, size_t row_count,
                                   const float* copy, const WeightedRun* run, size_t run_count,
                                   float* sums, size_t step) {
  const float* cells[runs];
  for (size_t k = 0; k < runs; ++k) cells[k] = copy + run[std::min(k, run_count - 1)].begin;
  Floats products[filters][runs] = {};
  for (size_t i = 0; i < row_size; i += kLanes) {
    Floats values[filters];
#pragma GCC unroll 9
    for (size_t f = 0; f < filters; ++f) values[f] = Load(rows + f * row_size + i);
#pragma GCC unroll 9
    for (size_t k = 0; k < runs; ++k) {
      const Floats moved = InRegister(Load(cells[k] + i));
#pragma GCC unroll 9
      for (size_t f = 0; f < filters; ++f)
        products[f][k] = MultiplyAdd(values[f], moved, products[f][k]);
    }
  }
#pragma GCC unroll 9
  for (size_t k = 0; k < runs; ++k) {
    if (k >= run_count) break;
#pragma GCC unroll 9
    for (size_t f = 0; f < filters; ++f) {
      if (f < row_count) sums[f * step + run[k].weight] += Sum(products[f][k]);
    }
  }
}

/*!
 * \brief Adds what one band contributes to the gradients of the weights of some channels.
 *
 * Both `runs` and `sums` begin with the first weight that the band uses. `rows` is temporary space.
 */
template <size_t at_once>
void AddBand(const Bands& b, const Band& band, const float* copy, const WeightedRun* runs,
             size_t count, const float* out_grad, float* rows, float* sums) {
  constexpr size_t kRuns = at_once == 1 ? 9 : 8;
  const size_t row_size = b.RowSize(band.lines);
  out_grad += b.Target(band);
  for (size_t filter = 0; filter < b.filters; filter += at_once) {
    const size_t filters = std::min(at_once, b.filters - filter);
    // The gradients as rows of results, with zeros between their lines.
    for (size_t i = 0; i < at_once * row_size; i += kLanes) Store(rows + i, Floats{});
    for (size_t f = 0; f < filters; ++f) {
      CopyLines(out_grad + (filter + f) * b.ResultsSize(), b.x.out, 1, band.lines, b.x.out,
                rows + f * row_size, b.pitch);
    }
    for (size_t i = 0; i < count; i += kRuns) {
      AddProducts<at_once, kRuns>(rows, row_size, filters, copy, runs + i,
                                  std::min(kRuns, count - i), sums + filter * b.filter_size,
                                  b.filter_size);
    }
  }
}

}  // namespace

bool ConvolveWeightGradient(const ConvolutionSizes& sizes, const float* out_grad, const float* data,
                            bool add, float* weight_grad, const Resource& resource) {
  if (sizes.channels * sizes.filters * sizes.plane() == 0) return false;
  const Bands b = Passes(sizes, false, 1)[0];
  const size_t at_once = b.filters <= 2 ? 1 : kFilters;
  if (b.pitch > kLongestLine) return false;
  const double cost = kSlidingGradient * b.count * (b.RowSize(b.lines) + kSummingUp * kLanes) *
                      DivideUp(b.filters, at_once) * at_once;
  if (cost > (kMultiplying * b.filters + kUnfoldingGradient) * b.y.out * b.x.out) return false;

  // Each part of the bands has sums of its own, which together take no more room than the data. The
  // parts don't depend on the threads.
  const size_t size = sizes.filters * b.filter_size, channel_size = b.filter_size / b.channels;
  const size_t bands_of_image = b.z.out * b.count, all_bands = b.images * bands_of_image;
  const size_t parts =
      std::clamp<size_t>(sizes.images * sizes.channels * sizes.plane() / size, 1, all_bands);
  const size_t threads = kestro::MaxThreads();
  // The channels of a task fit into the cache.
  const size_t shares = std::max(std::min(b.channels, DivideUp(4 * threads, parts * b.groups)),
                                 DivideUp(b.channels, b.chunk));
  const size_t space_size = b.Space(at_once);
  float* const all_space = AlignedSpace(resource, threads * space_size + parts * size);
  float* const all_sums = all_space + threads * space_size;
  const std::vector<std::vector<WeightedRun>> runs = b.Runs();
  const auto add_band = at_once == 1 ? AddBand<1> : AddBand<kFilters>;
  std::atomic<bool> has_nan{false};
  kestro::ParallelTasks(parts * b.groups * shares, [&](size_t task, size_t slot) {
    const Range channels = Cut{b.channels, shares}.TakeFrom(&task);
    const size_t group = task % b.groups, part = task / b.groups;
    float* const copy = all_space + slot * space_size;
    float* const sums = all_sums + part * size + group * b.filters * b.filter_size;
    const auto for_each_filter = [&](auto&& body) {
      for (size_t f = 0; f < b.filters; ++f) {
        float* const filter = sums + f * b.filter_size;
        body(filter + channels.begin * channel_size, filter + channels.end * channel_size);
      }
    };
    for_each_filter([](float* from, float* to) { std::fill(from, to, 0.f); });
    const Range some = Cut{all_bands, parts}[part];
    for (size_t i = some.begin; i < some.end; ++i) {
      const size_t image = i / bands_of_image;
      const Band band = b[(image * b.groups + group) * bands_of_image + i % bands_of_image];
      b.Copy(band, channels, data, copy);
      add_band(b, band, copy, runs[band.taps.size()].data(),
               channels.size() * band.taps.size() * b.taps, out_grad, copy + b.CopySize(),
               sums + b.FirstWeight(band, channels));
    }
    for_each_filter([&](float* from, float* to) {
      if (std::any_of(from, to, [](float sum) { return std::isnan(sum); })) has_nan = true;
    });
  });
  // The zeros between the lines meet cells that a weight does not. If one of those is not finite,
  // only unfolding keeps it out of the sum.
  if (has_nan) return false;
  SumParts(add, parts, all_sums, size, weight_grad);
  return true;
}

}  // namespace direct
}  // namespace op
}  // namespace quorvel
