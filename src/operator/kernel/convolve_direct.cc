// Floats are convolved in one of three ways:
// - They are unfolded, in convolve.cc. This is best for kernels that are as wide as the image,
//   and for the gradients of large strides.
// - Kernels slide over bands of lines that lie in a core's cache: see convolve_bands.h.
// - Many tiny images, which are mostly padding, first become one with long lines: PutImagesLast.
// The cheapest way is mostly the one with the fewest products: those with padding count, and those
// that are thrown away.
#include "operator/kernel/convolve_direct.h"

#include <vexil/map.h>
#include <vexil/strided.h>

#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

#include "operator/kernel/convolve_bands.h"
#include "operator/kernel/convolve_costs.h"

namespace quorvel {
namespace op {
namespace direct {
namespace {

using kestro::DivideUp;
using namespace vexil::vector;

/*! \brief Filters that are computed at once: three vectors of each fill the registers. */
constexpr size_t kFilters = kRegisters / 4;
size_t FiltersAtOnce(const Bands& b) { return b.filters <= 3 ? 1 : kFilters; }

/*! \brief The results of some filters for all lines of a band: a row for each filter. */
template <size_t filters>
struct FilterBlock {
  const float* band;
  const WeightedRun *runs, *runs_end;
  const float* weights[filters];
  float* rows;
  size_t row_size;
  /*! \brief Where the results will go. That memory is fetched while they are computed. */
  float* targets[filters];

  /*! \brief Computes the results from `begin` on, in tiles of up to `vectors`. */
  template <size_t vectors>
  void Compute(size_t begin = 0) const {
    for (; begin + vectors * kLanes <= row_size; begin += vectors * kLanes) {
      // Two smaller tiles are faster than a large one and a single vector.
      if (vectors > 2 && begin + (vectors + 1) * kLanes == row_size) break;
      ComputeTile<vectors>(begin);
    }
    if constexpr (vectors > 1) Compute<(vectors + 1) / 2>(begin);
  }

  template <size_t vectors>
  [[gnu::noinline]] void ComputeTile(size_t begin) const {
    for (float* target : targets) {
      for (size_t i = 0; i < vectors * kLanes; i += 16) __builtin_prefetch(target + begin + i, 1);
    }
    // Unrolled, so that all sums stay in registers.
    Floats sums[filters][vectors] = {};
    for (const WeightedRun* run = runs; run < runs_end; ++run) {
      Floats cells[vectors];
#pragma GCC unroll 8
      for (size_t v = 0; v < vectors; ++v) cells[v] = Load(band + run->begin + begin + v * kLanes);
#pragma GCC unroll 8
      for (size_t f = 0; f < filters; ++f) {
        const Floats weight = Repeat(weights[f][run->weight]);
#pragma GCC unroll 8
        for (size_t v = 0; v < vectors; ++v) sums[f][v] = MultiplyAdd(weight, cells[v], sums[f][v]);
      }
    }
#pragma GCC unroll 8
    for (size_t f = 0; f < filters; ++f) {
#pragma GCC unroll 8
      for (size_t v = 0; v < vectors; ++v)
        Store(rows + f * row_size + begin + v * kLanes, sums[f][v]);
    }
  }
};

/*! \brief Stores or adds a row of results, but for what it has between the lines. */
void StoreRow(const Bands& b, const Band& band, const float* row, float bias, bool add, float* to) {
  const ptrdiff_t step = b.x.step, line_step = b.y.step * b.x.cells;
  ptrdiff_t lines = band.lines, length = b.x.out;
  // Lines that follow each other on both sides are one.
  if (length == b.pitch && length * step == line_step) length *= std::exchange(lines, 1);
  for (; lines > 0; --lines, row += b.pitch, to += line_step) {
    ptrdiff_t i = 0;
    if (step != 1) {
      for (; i < length; ++i) {
        const float value = row[i] + bias;
        to[i * step] = add ? to[i * step] + value : value;
      }
      continue;
    }
    for (; i + ptrdiff_t(kLanes) <= length; i += kLanes) {
      const Floats values = Load(row + i) + bias;
      Store(to + i, add ? Load(to + i) + values : values);
    }
    if (i == length) continue;
    const Floats values = Load(row + i) + bias;
    StoreFirst(to + i, add ? LoadFirst(to + i, length - i) + values : values, length - i);
  }
}

/*! \brief Slides over some channels of all bands, with `at_once` filters at a time. */
template <size_t at_once>
void SlideOverChannels(const Bands& b, const Range& channels, const float* data,
                       const float* weight, const float* bias, bool add, float* out, float* space) {
  const size_t blocks = DivideUp(b.filters, at_once), threads = kestro::MaxThreads();
  // Where bands are few, several tasks share the filters of each. A thread may then have to copy
  // the band for each of them, which takes as long as some dozen weights for each cell.
  const size_t shares =
      std::min(blocks, std::clamp<size_t>(b.filters * b.taps / 32, DivideUp(threads, b.all()),
                                          DivideUp(8 * threads, b.all())));
  const std::vector<std::vector<WeightedRun>> runs = b.Runs();
  /*! \brief What a thread has copied last. */
  struct alignas(64) Held {
    size_t band = SIZE_MAX;
  };
  std::vector<Held> held(threads);

  kestro::ParallelTasks(b.all() * shares, [&](size_t task, size_t slot) {
    const Range some = Cut{blocks, shares}.TakeFrom(&task);
    const Band band = b[task];
    float* const copy = space + slot * b.Space(kFilters);
    if (std::exchange(held[slot].band, task) != task) b.Copy(band, channels, data, copy);

    FilterBlock<at_once> block = {};
    block.band = copy, block.rows = copy + b.CopySize();
    block.row_size = b.RowSize(band.lines);
    block.runs = runs[band.taps.size()].data();
    block.runs_end = block.runs + channels.size() * band.taps.size() * b.taps;
    const size_t group_filter = band.group % b.groups * b.filters;
    float* const targets = out + b.Target(band);
    const float* const weights =
        weight + group_filter * b.filter_size + b.FirstWeight(band, channels);
    for (size_t i = some.begin; i < some.end; ++i) {
      const size_t filter = i * at_once, count = std::min(at_once, b.filters - filter);
      for (size_t f = 0; f < at_once; ++f) {
        // The last filter fills up its block.
        const size_t own = filter + std::min(f, count - 1);
        block.weights[f] = weights + own * b.filter_size;
        block.targets[f] = targets + own * b.ResultsSize();
      }
      block.template Compute<at_once == 1 ? 8 : 3>();
      for (size_t f = 0; f < count; ++f) {
        StoreRow(b, band, block.rows + f * block.row_size,
                 bias == nullptr ? 0 : bias[group_filter + filter + f], add, block.targets[f]);
      }
    }
  });
}

void SlideOverBands(const Bands& b, const float* data, const float* weight, const float* bias,
                    bool add, float* out, float* space) {
  const auto slide = FiltersAtOnce(b) == 1 ? SlideOverChannels<1> : SlideOverChannels<kFilters>;
  // Channels that don't fit into the cache take turns.
  for (size_t begin = 0; begin < b.channels; begin += b.chunk) {
    const Range channels = {begin, std::min(begin + b.chunk, b.channels)};
    slide(b, channels, data, weight, begin == 0 ? bias : nullptr, add || begin > 0, out, space);
  }
}

/*! \brief The weights of a pass backward, with channels and filters in each other's place. */
void TurnWeights(const ConvolutionSizes& s, const Bands& b, const float* weight, float* turned) {
  const size_t height = s.axes[1].kernel, width = s.axes[2].kernel;
  kestro::ParallelForMeasured(s.channels, 8, [&](size_t begin, size_t end) {
    for (size_t c = begin; c < end; ++c) {
      float* to = turned + c * b.filter_size;
      for (size_t f = 0; f < b.channels; ++f) {
        const float* const from =
            weight + ((c / b.filters * b.channels + f) * b.filters + c % b.filters) * s.taps();
        for (const SlidingAxis::Tap& z : b.z.taps) {
          for (const SlidingAxis::Tap& y : b.y.taps) {
            for (const SlidingAxis::Tap& x : b.x.taps)
              *to++ = from[(z.index * height + y.index) * width + x.index];
          }
        }
      }
    }
  });
}

/*! \brief Slides from the data to the output, or from its gradient to that of the data. */
void Slide(const ConvolutionSizes& s, bool backward, const float* from, const float* weight,
           const float* bias, bool add, float* to, const Resource& resource) {
  const size_t threads = kestro::MaxThreads();
  for (const Bands& b : Passes(s, backward, threads)) {
    const size_t size = threads * b.Space(kFilters);
    float* const space = AlignedSpace(resource, size + (backward ? s.channels * b.filter_size : 0));
    if (backward) TurnWeights(s, b, weight, space + size);
    SlideOverBands(b, from, backward ? space + size : weight, bias, add, to, space);
  }
}

// This and all that decides upon a result's way does not look at the threads: however bands are
// cut, each result is the same sum, but another way has another one.

constexpr double kNever = std::numeric_limits<double>::infinity();

/*! \brief The products of a group, with those that are thrown away. */
double CostOfSliding(const ConvolutionSizes& s, bool backward) {
  for (const ConvolutionAxis& axis : s.axes) {
    // Each pass reads the whole gradient.
    if (backward && axis.stride > std::min<size_t>(axis.in, 2)) return kNever;
  }
  double cost = 0;
  for (const Bands& b : Passes(s, backward, 1)) {
    if (b.pitch > kLongestLine) return kNever;
    const size_t at_once = FiltersAtOnce(b);
    // With short vectors, as in a build for any processor, the BLAS multiplies faster.
    if (kLanes < 8 && at_once > 1) return kNever;
    double taps = 0;
    for (ptrdiff_t depth = 0; depth < b.z.out; ++depth) taps += b.z.TapsInside(depth).size();
    cost += taps * b.taps * b.channels * DivideUp(b.filters, at_once) *
            (at_once == 1 ? kAlone : at_once) * b.images * b.count * b.RowSize(b.lines);
  }
  return cost;
}

double CostOfUnfolding(const ConvolutionSizes& s) {
  const double filters = s.filters / s.groups, rows = s.channels / s.groups * s.taps();
  return (kMultiplying * filters + kUnfolding) * rows * s.images * s.positions();
}

/*! \brief Whether many images can become one with long lines, in which they are the last axis. */
bool CanPutImagesLast(const ConvolutionSizes& s) {
  const auto& [z, y, x] = s.axes;
  return s.images > 1 && z.in == 1 && z.kernel == 1 && z.pad == 0 && y.pad + x.pad > 0;
}
ConvolutionSizes PutImagesLast(ConvolutionSizes sizes) {
  auto& [z, y, x] = sizes.axes;
  z = y, y = x, x = {sizes.images, sizes.images};
  sizes.images = 1;
  return sizes;
}

/*! \brief to = or += the matrix `from`, turned round. */
void Turn(bool add, size_t rows, size_t columns, const float* from, float* to) {
  vexil::Positions positions;
  positions.Add(rows, columns);
  positions.Add(columns, 1);
  vexil::Map<vexil::op::identity>(add, rows * columns, to, vexil::Strided<float>{from, positions});
}

/*! \brief Slides, with the images last or as they are, unless unfolding costs less. */
bool SlideIfCheapest(const ConvolutionSizes& s, bool backward, const float* from,
                     const float* weight, const float* bias, bool add, float* to,
                     const Resource& resource) {
  if (s.channels * s.filters * s.plane() == 0) return false;
  const double cost = CostOfSliding(s, backward), least = std::min(cost, CostOfUnfolding(s));
  if (CanPutImagesLast(s)) {
    const ConvolutionSizes turned = PutImagesLast(s);
    size_t from_size = s.channels * s.plane(), to_size = s.filters * s.positions();
    if (backward) std::swap(from_size, to_size);
    const size_t size = s.images * (from_size + to_size);
    if (size <= kMostMoved && CostOfSliding(turned, backward) + kMoving * size / s.groups < least) {
      float* const turned_from = resource.get_host_space_typed<1, float>(vexil::Shape1(size)).dptr_;
      float* const turned_to = turned_from + s.images * from_size;
      Turn(false, s.images, from_size, from, turned_from);
      Slide(turned, backward, turned_from, weight, bias, false, turned_to, resource);
      Turn(add, to_size, s.images, turned_to, to);
      return true;
    }
  }
  if (cost > least) return false;
  Slide(s, backward, from, weight, bias, add, to, resource);
  return true;
}

}  // namespace

bool Convolve(const ConvolutionSizes& sizes, const float* data, const float* weight,
              const float* bias, bool add, float* out, const Resource& resource) {
  return SlideIfCheapest(sizes, false, data, weight, bias, add, out, resource);
}

bool ConvolveDataGradient(const ConvolutionSizes& sizes, const float* out_grad, const float* weight,
                          bool add, float* data_grad, const Resource& resource) {
  return SlideIfCheapest(sizes, true, out_grad, weight, nullptr, add, data_grad, resource);
}

}  // namespace direct
}  // namespace op
}  // namespace quorvel
