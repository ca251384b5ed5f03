// Floats are convolved in one of three ways:
// - They are unfolded, in convolve.cc. This is best for kernels that are as wide as the image,
//   and for the gradients of large strides.
// - Kernels slide over bands, which is most of this file.
// - Many tiny images, which are mostly padding, first become one with long lines: PutImagesLast.
// ChooseWay takes the cheapest, which is mostly the one with the fewest products: those with
// padding count, and those that are thrown away. The gradient of the weights has the first two
// ways, and chooses by itself.
//
// To slide, a thread copies a band of lines into its cache, laid out so that each weight meets one
// run of memory: with the zeros of the padding between the lines, and with a stride of n as n
// planes that hold every nth cell. The results for all lines are then one long row, a sum of moved
// runs, which is computed in registers. What that row has between the lines is thrown away. In a
// volume, the planes that a result needs are copied as if they were more channels. Channels that
// don't fit into the cache take turns.
#include "operator/kernel/convolve_direct.h"

#include <vexil/map.h>
#include <vexil/strided.h>
#include <vexil/vector.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>
#include <vector>

#include "operator/kernel/convolve_parts.h"

namespace quorvel {
namespace op {
namespace direct {
namespace {

using kestro::DivideUp;
using namespace vexil::vector;

/*! \brief Filters that are computed at once: three vectors of each fill the registers. */
constexpr size_t kFilters = kRegisters / 4;
/*! \brief Filters whose gradients are computed at once, each for eight weights or more. */
constexpr size_t kGradients = kRegisters / 10;
/*! \brief Floats of a band in the second cache of a core, and in the first. */
constexpr size_t kLargeBand = 96 << 10, kSmallBand = 4 << 10;

/*! \brief Floats of the largest arrays that are worth moving: those that several caches hold. */
constexpr size_t kMostMoved = 8 << 20;
/*! \brief Moving a float takes as long as so many products. */
constexpr double kMoving = 300;
/*! \brief The cost of what shall not be done. */
constexpr double kNever = std::numeric_limits<double>::infinity();

size_t WholeVectors(size_t floats) { return DivideUp(floats, kLanes) * kLanes; }

/*! \brief Result i along an axis is made of the cells i * stride + tap * dilate + first. */
struct Axis {
  ptrdiff_t in, out, kernel, stride, dilate, first;
  /*! \brief The results go to every `step`th cell from `phase` on, of `cells` in all. */
  ptrdiff_t phase = 0, step = 1, cells = out;
  /*! \brief Backwards, tap i is tap `last - i * gap` of the layer. */
  ptrdiff_t last = 0, gap = 0;

  // For result i, a tap reads cell (i + Shift) * stride + Plane, where 0 <= Plane < stride.
  ptrdiff_t Plane(ptrdiff_t tap) const { return tap * dilate + first - Shift(tap) * stride; }
  ptrdiff_t Shift(ptrdiff_t tap) const {
    const ptrdiff_t cell = tap * dilate + first;
    return (cell < 0 ? cell - stride + 1 : cell) / stride;
  }
  /*! \brief How many more cells of a plane are read than there are results. */
  ptrdiff_t Halo() const { return kernel == 0 ? 0 : Shift(kernel - 1) - Shift(0); }
  /*! \brief Tap i reads the same plane as tap i % Planes(). */
  ptrdiff_t Planes() const { return std::min(kernel, stride / std::gcd(stride, dilate)); }
  /*! \brief The cells of the image in the plane of a tap. */
  ptrdiff_t Cells(ptrdiff_t tap) const { return (in - Plane(tap) + stride - 1) / stride; }
  /*! \brief The cell that a tap reads, or a large number for one in the padding. */
  size_t Cell(ptrdiff_t result, ptrdiff_t tap) const {
    return result * stride + tap * dilate + first;
  }
  /*! \brief From one line to the next. The zeros behind a line also stand before the next one. */
  ptrdiff_t Pitch() const {
    // The zeros that are read on either side of a line.
    const ptrdiff_t before = -Shift(0), behind = out + Halo() - before - (in + stride - 1) / stride;
    return out + Halo() - std::clamp<ptrdiff_t>(std::min(before, behind), 0, Halo());
  }
};

Axis ForwardAxis(const ConvolutionAxis& axis) {
  const auto number = [](size_t size) { return static_cast<ptrdiff_t>(size); };
  return {number(axis.in),     number(axis.out),    number(axis.kernel),
          number(axis.stride), number(axis.dilate), -number(axis.pad)};
}

/*!
 * \brief How the cells of one phase, every stride-th one, get their gradients: by a convolution of
 *  the output's gradient with the taps that read them, backwards. There may be none.
 */
Axis BackwardAxis(const Axis& forward, ptrdiff_t phase) {
  const ptrdiff_t common = std::gcd(forward.stride, forward.dilate), gap = forward.stride / common;
  ptrdiff_t last = forward.kernel - 1;
  while (last >= 0 && forward.Plane(last) != phase) --last;
  return {/*in=*/forward.out,
          /*out=*/(forward.in - phase + forward.stride - 1) / forward.stride,
          /*kernel=*/(last + gap) / gap,
          /*stride=*/1,
          /*dilate=*/forward.dilate / common,
          /*first=*/-forward.Shift(last),
          phase,
          /*step=*/forward.stride,
          /*cells=*/forward.in,
          last,
          gap};
}

/*! \brief to[i] = from[i * step], for at least one i. */
inline void Gather(float* to, const float* from, size_t step, size_t count) {
  size_t i = 0;
  if (step == 1) {
    for (; i + kLanes <= count; i += kLanes) Store(to + i, Load(from + i));
    if (i < count) StoreFirst(to + i, LoadFirst(from + i, count - i), count - i);
  } else if (step == 2) {
    for (; i + kLanes < count; i += kLanes, from += 2 * kLanes) {
      Store(to + i, EvenLanes(Load(from), Load(from + kLanes)));
    }
    const size_t rest = 2 * (count - i) - 1, low = std::min(rest, kLanes);
    StoreFirst(to + i, EvenLanes(LoadFirst(from, low), LoadFirst(from + low, rest - low)),
               count - i);
  } else {
    for (; i < count; ++i) to[i] = from[i * step];
  }
}

/*! \brief to[i * step] = or += from[i] + bias. `from` has room for whole vectors. */
inline void Scatter(bool add, float* to, size_t step, const float* from, float bias, size_t count) {
  if (step != 1) {
    for (size_t i = 0; i < count; ++i, to += step)
      *to = add ? *to + (from[i] + bias) : from[i] + bias;
    return;
  }
  size_t i = 0;
  for (; i + kLanes <= count; i += kLanes) {
    const Floats values = Load(from + i) + bias;
    Store(to + i, add ? Load(to + i) + values : values);
  }
  if (i == count) return;
  const Floats values = Load(from + i) + bias;
  StoreFirst(to + i, add ? LoadFirst(to + i, count - i) + values : values, count - i);
}

/*! \brief Some lines of the results of one group in one image, all at one depth. */
struct Band {
  /*! \brief The image times the number of groups, plus the group. */
  size_t group;
  ptrdiff_t depth, line, lines;
  /*! \brief The taps along the depth that meet the image. */
  ptrdiff_t first_tap = 0, taps = 0;
};

/*! \brief A convolution, cut into bands, and how these lie in the cache. */
struct Layout {
  const Axis z, y, x;
  const size_t images, groups;
  /*! \brief Those of one group. */
  const size_t channels, filters;
  /*! \brief The weights of a filter. */
  const size_t rows = channels * z.kernel * y.kernel * x.kernel;
  /*! \brief With so few filters, each is computed alone. */
  const bool alone = filters <= 3;
  const size_t blocks = alone ? filters : DivideUp(filters, kFilters);
  const ptrdiff_t pitch = x.Pitch();
  /*! \brief The planes that each channel has in the cache. */
  const size_t planes = z.kernel * y.Planes() * x.Planes();
  /*! \brief The bands at each depth of an image, and the lines of the largest. */
  size_t bands, lines;
  /*! \brief So many channels of a band are in the cache at once. */
  size_t chunk;
  /*! \brief Where bands are few, several tasks share the filters of each. */
  size_t shares;

  /*! \brief Makes bands that fit into the cache, and that some threads can share evenly. */
  Layout(const Axis& z, const Axis& y, const Axis& x, size_t images, size_t groups, size_t channels,
         size_t filters, size_t threads)
      : z(z), y(y), x(x), images(images), groups(groups), channels(channels), filters(filters) {
    // Short bands throw away more, and copy the lines of their halos more often.
    const size_t halo = y.Halo();
    const size_t least_lines = std::max(DivideUp(6 * kLanes, pitch), halo);
    // Each band reads all weights. Where these are few, small bands stay in the first cache.
    const size_t fit = std::clamp(2 * filters * rows, kSmallBand, kLargeBand) / pitch /
                       std::max<size_t>(channels * planes, 1);
    bands = DivideUp(y.out, std::max(fit, least_lines + halo) - halo);
    if (AllBands() < 4 * threads) {
      // With a multiple of so many bands, all threads get the same number.
      const size_t even = threads / std::gcd(threads, images * groups * z.out);
      bands = std::max(bands, std::min(DivideUp(bands, even) * even, y.out / least_lines));
    }
    lines = DivideUp(y.out, bands);
    const size_t cells = std::max<size_t>(planes, 1) * (lines + halo) * pitch;
    chunk = channels * cells <= 4 * kLargeBand
                ? channels
                : DivideUp(channels, DivideUp(channels * cells, 2 * kLargeBand));
    // Each task may have to copy the band, which takes as long as some dozen weights for each cell.
    shares = std::min(blocks, std::clamp<size_t>(filters * y.kernel * x.kernel / 32,
                                                 DivideUp(threads, AllBands()),
                                                 DivideUp(8 * threads, AllBands())));
  }

  size_t AllBands() const { return images * groups * z.out * bands; }
  Band BandAt(size_t index) const {
    const Range some = Cut{size_t(y.out), bands}.TakeFrom(&index);
    Band band;
    band.group = index / z.out, band.depth = index % z.out;
    band.line = some.begin, band.lines = some.size();
    const auto exists = [&](ptrdiff_t tap) { return z.Cell(band.depth, tap) < size_t(z.in); };
    while (band.first_tap < z.kernel && !exists(band.first_tap)) ++band.first_tap;
    while (band.first_tap + band.taps < z.kernel && exists(band.first_tap + band.taps)) ++band.taps;
    return band;
  }
  /*! \brief The floats of a row of results. */
  size_t RowSize(size_t lines) const { return WholeVectors((lines - 1) * pitch + x.out); }
  /*! \brief An odd number of vectors, so that planes don't fight over a few places in the cache. */
  size_t PlaneSize() const {
    return WholeVectors(RowSize(lines) + y.Halo() * pitch + x.Halo()) | kLanes;
  }
  /*! \brief The floats that a chunk takes, and those of the results of a task. */
  size_t ChunkSize() const { return chunk * planes * PlaneSize(); }
  size_t ResultsSize() const {
    return (chunk == channels ? 1 : DivideUp(blocks, shares)) * kFilters * RowSize(lines);
  }
  /*!
   * \brief The products of all channels and filters of a group, with those that are thrown away.
   *
   * A filter alone counts three times, since those of a block share the cells that they load. With
   * short vectors, as in a build for any processor, the BLAS multiplies faster. Results of all
   * filters at once, which chunks of channels need, may take too much memory.
   */
  double Cost() const {
    if ((kLanes < 8 && !alone) || ResultsSize() > 16 * kLargeBand) return kNever;
    double taps = 0;
    for (ptrdiff_t depth = 0; depth < z.out; ++depth) taps += BandAt(depth * bands).taps;
    return taps * y.kernel * x.kernel * RowSize(lines) * blocks * (alone ? 3 : kFilters) * images *
           bands * channels;
  }
};

/*! \brief Copies bands into the cache, and knows where each weight's run begins there. */
class Bands {
 public:
  explicit Bands(const Layout& layout) : l_(layout), plane_size_(layout.PlaneSize()) {
    const Axis &y = l_.y, &x = l_.x;
    const ptrdiff_t y_planes = y.Planes(), x_planes = x.Planes();
    for (ptrdiff_t i = 0; i < y_planes * x_planes; ++i) {
      const ptrdiff_t down = i / x_planes, across = i % x_planes;
      const ptrdiff_t left = std::max<ptrdiff_t>(x.Shift(0), 0);
      const ptrdiff_t right = std::min(x.Shift(0) + l_.pitch, x.Cells(across));
      parts_.push_back({y.Plane(down) * x.in + x.Plane(across) + left * x.stride, left - x.Shift(0),
                        right - left, y.Cells(down)});
    }
    const size_t taps = y.kernel * x.kernel;
    offsets_.resize(l_.chunk * l_.z.kernel * taps);
    for (size_t i = 0; i < offsets_.size(); ++i) {
      const ptrdiff_t down = i / x.kernel, across = i % x.kernel;
      offsets_[i] = i >= taps ? offsets_[i - taps] + parts_.size() * plane_size_
                              : (down % y_planes * x_planes + across % x_planes) * plane_size_ +
                                    (y.Shift(down) - y.Shift(0)) * l_.pitch + x.Shift(across) -
                                    x.Shift(0);
    }
  }

  const uint32_t* offsets() const { return offsets_.data(); }

  /*! \brief Copies channels of a band, each as many times as the band has taps along the depth. */
  void Copy(const Band& band, size_t channel, size_t channels, const float* data,
            float* plane) const {
    const ptrdiff_t step = l_.x.stride, pitch = l_.pitch, line_step = l_.y.stride * l_.x.in;
    const ptrdiff_t in_size = l_.y.in * l_.x.in, plane_size = plane_size_;
    // The lines of the planes that the band reads, and the first one below the padding.
    const ptrdiff_t top = band.line + top_, bottom = top + band.lines + halo_;
    const ptrdiff_t first = std::max<ptrdiff_t>(top, 0);
    const ptrdiff_t length = std::min(bottom * line_step, in_size) - first * line_step;
    data += (band.group * l_.channels + channel) * l_.z.in * in_size +
            l_.z.Cell(band.depth, band.first_tap) * in_size + first * line_step;
    // Channels are fetched some 1024 floats before their turn: another core may have them.
    const size_t ahead = DivideUp(1024, std::max<ptrdiff_t>(length * band.taps, 1));
    for (size_t c = 0; c < channels; ++c, data += l_.z.in * in_size) {
      for (ptrdiff_t tap = 0; tap < band.taps; ++tap) {
        const float* const from = data + tap * l_.z.dilate * in_size;
        if (c + ahead < channels) {
          const float* const next = from + ahead * l_.z.in * in_size;
          for (ptrdiff_t i = 0; i < length; i += 16) __builtin_prefetch(next + i);
        }
        for (const Part part : parts_) {
          for (ptrdiff_t i = 0; i < plane_size; i += kLanes) Store(plane + i, Floats{});
          const ptrdiff_t lines = part.count > 0 ? std::min(bottom, part.lines) - first : 0;
          const ptrdiff_t to = (first - top) * pitch + part.to;
          if (lines > 0 && step == 1 && part.count == pitch && line_step == pitch) {
            Gather(plane + to, from + part.from, 1, lines * pitch);
          } else {
            for (ptrdiff_t i = 0; i < lines; ++i)
              Gather(plane + to + i * pitch, from + part.from + i * line_step, step, part.count);
          }
          plane += plane_size;
        }
      }
    }
  }

 private:
  /*!
   * \brief The part of a channel in one plane: `count` cells of each of its `lines`.
   *
   * The first is cell `from` of the channel, and goes to place `to` of its line in the plane.
   */
  struct Part {
    ptrdiff_t from, to, count, lines;
  };

  const Layout& l_;
  const size_t plane_size_;
  const ptrdiff_t top_ = l_.y.Shift(0), halo_ = l_.y.Halo();
  std::vector<Part> parts_;
  std::vector<uint32_t> offsets_;
};

/*! \brief The rows of results of some filters over one band. */
template <size_t filters>
struct Product {
  /*! \brief The first `rows` of every `step` weights are used, `times` times. */
  const float* weights[filters];
  size_t times, rows, step;
  const uint32_t* offsets;
  const float* band;
  /*! \brief Rows of `size` floats. */
  float* results;
  size_t size;
  /*! \brief Whether the results are added to what is there. */
  bool adds;
  /*! \brief Where they will go. That memory is fetched while they are computed. */
  float* targets[filters];

  /*! \brief Computes the results from `begin` on, in tiles of up to `vectors`. */
  template <size_t vectors>
  void Compute(size_t begin = 0) const {
    for (; begin + vectors * kLanes <= size; begin += vectors * kLanes) {
      // Two smaller tiles are faster than a large one and a single vector.
      if (vectors > 2 && begin + (vectors + 1) * kLanes == size) break;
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
    float* to = results + begin;
    const size_t stride = size;
    if (adds) {
#pragma GCC unroll 8
      for (size_t f = 0; f < filters; ++f) {
#pragma GCC unroll 8
        for (size_t v = 0; v < vectors; ++v) sums[f][v] = Load(to + f * stride + v * kLanes);
      }
    }
    const uint32_t* offset = offsets;
    for (size_t first = 0; first < times * step; first += step) {
      for (size_t row = first; row < first + rows; ++row) {
        const float* const run = band + begin + *offset++;
        Floats cells[vectors];
#pragma GCC unroll 8
        for (size_t v = 0; v < vectors; ++v) cells[v] = Load(run + v * kLanes);
#pragma GCC unroll 8
        for (size_t f = 0; f < filters; ++f) {
          const Floats weight = Repeat(weights[f][row]);
#pragma GCC unroll 8
          for (size_t v = 0; v < vectors; ++v)
            sums[f][v] = MultiplyAdd(weight, cells[v], sums[f][v]);
        }
      }
    }
#pragma GCC unroll 8
    for (size_t f = 0; f < filters; ++f) {
#pragma GCC unroll 8
      for (size_t v = 0; v < vectors; ++v) Store(to + f * stride + v * kLanes, sums[f][v]);
    }
  }
};

/*! \brief Temporary space that begins where a vector should. */
float* AlignedSpace(const Resource& resource, size_t size) {
  const auto address = reinterpret_cast<uintptr_t>(resource.get_space<float>(size + kLanes));
  return reinterpret_cast<float*>(DivideUp(address, sizeof(Floats)) * sizeof(Floats));
}

/*! \brief The floats that a thread of Slide needs. */
size_t SlideSpace(const Layout& l) { return l.ChunkSize() + l.ResultsSize() + kLanes; }

/*! \brief Slides `at_once` filters at a time over all bands. */
template <size_t at_once>
void Slide(const Layout& l, const float* data, const float* weight, const float* bias, bool add,
           float* out, float* space) {
  const Bands bands(l);
  const Axis &z = l.z, &y = l.y, &x = l.x;
  const size_t space_size = SlideSpace(l), chunk_size = l.ChunkSize(), taps = y.kernel * x.kernel;
  const ptrdiff_t line_step = y.step * x.cells, plane = y.cells * x.cells, volume = z.cells * plane;
  const bool one_run = x.step == 1 && l.pitch == x.out && line_step == x.out;
  const bool in_chunks = l.chunk < l.channels;
  // The band that each slot has copied last.
  struct alignas(64) Held {
    size_t band = SIZE_MAX;
  };
  std::vector<Held> held(l.shares > 1 && !in_chunks ? kestro::MaxThreads() : 0);

  kestro::ParallelTasks(l.AllBands() * l.shares, [&](size_t task, size_t slot) {
    const Range blocks = Cut{l.blocks, l.shares}.TakeFrom(&task);
    const Band band = l.BandAt(task);
    float* const copy = space + slot * space_size;
    const size_t first = band.group % l.groups * l.filters;
    float* const corner = out + band.group * l.filters * volume +
                          (band.depth * z.step + z.phase) * plane +
                          (band.line * y.step + y.phase) * x.cells + x.phase;
    const ptrdiff_t lines = one_run ? 1 : band.lines, width = one_run ? band.lines * x.out : x.out;
    const ptrdiff_t step = x.step, pitch = l.pitch;

    Product<at_once> product = {};
    product.offsets = bands.offsets(), product.band = copy, product.size = l.RowSize(band.lines);
    size_t channel = 0;
    do {
      const size_t channels = std::min(l.chunk, l.channels - channel);
      if (held.empty() || std::exchange(held[slot].band, task) != task)
        bands.Copy(band, channel, channels, data, copy);
      // All weights of a chunk follow each other, unless some along the depth meet only padding.
      const bool all = band.taps == z.kernel;
      product.times = all ? 1 : channels, product.step = z.kernel * taps;
      product.rows = (all ? channels : 1) * band.taps * taps;
      product.results = copy + chunk_size;
      product.adds = channel > 0;
      for (size_t block = blocks.begin; block < blocks.end; ++block) {
        const size_t filter = block * at_once, count = std::min(at_once, l.filters - filter);
        for (size_t f = 0; f < at_once; ++f) {
          // The last filter fills up its block.
          const size_t some = filter + std::min(f, count - 1);
          product.weights[f] =
              weight + (first + some) * l.rows + (channel * z.kernel + band.first_tap) * taps;
          product.targets[f] = corner + some * volume;
        }
        product.template Compute<at_once == 1 ? 8 : 3>();
        for (size_t f = 0; f < count && channel + channels == l.channels; ++f) {
          const float offset = bias == nullptr ? 0 : bias[first + filter + f];
          const float* const from = product.results + f * product.size;
          float* const to = product.targets[f];
          for (ptrdiff_t i = 0; i < lines; ++i)
            Scatter(add, to + i * line_step, step, from + i * pitch, offset, width);
        }
        if (in_chunks) product.results += at_once * product.size;
      }
      channel += channels;
    } while (channel < l.channels);
  });
}

void Slide(const Layout& l, const float* data, const float* weight, const float* bias, bool add,
           float* out, float* space) {
  (l.alone ? Slide<1> : Slide<kFilters>)(l, data, weight, bias, add, out, space);
}

Layout ForwardLayout(const ConvolutionSizes& s, size_t threads) {
  return {ForwardAxis(s.axes[0]),
          ForwardAxis(s.axes[1]),
          ForwardAxis(s.axes[2]),
          s.images,
          s.groups,
          s.channels / s.groups,
          s.filters / s.groups,
          threads};
}

// What ways cost, in products of one group. This and all that decides upon a result's way does not
// look at the threads: however bands are cut, each result is the same sum, but another way has
// another one.

/*! \brief Unfolding takes as long as some more filters. */
double CostOfUnfolding(const ConvolutionSizes& s) {
  const double filters = s.filters / s.groups, rows = s.channels / s.groups * s.taps();
  return (1.5 * filters + 32) * rows * s.images * s.positions();
}

double CostOfForward(const ConvolutionSizes& sizes) { return ForwardLayout(sizes, 1).Cost(); }

/*! \brief Calls body(layout) for the cells that each phase of the strides has. */
template <typename F>
void ForEachPhase(const ConvolutionSizes& s, size_t threads, F&& body) {
  const Axis z = ForwardAxis(s.axes[0]), y = ForwardAxis(s.axes[1]), x = ForwardAxis(s.axes[2]);
  for (ptrdiff_t i = 0; i < z.stride * y.stride * x.stride; ++i) {
    body(Layout(BackwardAxis(z, i / x.stride / y.stride), BackwardAxis(y, i / x.stride % y.stride),
                BackwardAxis(x, i % x.stride), s.images, s.groups, s.filters / s.groups,
                s.channels / s.groups, threads));
  }
}
double CostOfBackward(const ConvolutionSizes& s) {
  // Each phase is a pass over the whole gradient.
  for (const ConvolutionAxis& axis : s.axes) {
    if (axis.stride > std::min<size_t>(axis.in, 2)) return kNever;
  }
  double cost = 0;
  ForEachPhase(s, 1, [&](const Layout& l) { cost += l.Cost(); });
  return cost;
}

/*! \brief The weights of a phase, with channels and filters in each other's place. */
void TurnWeights(const ConvolutionSizes& s, const Layout& l, const float* weight, float* turned) {
  // What a layer takes for channels, the layout of its gradient has for filters.
  const size_t channels = l.filters, filters = l.channels, taps = s.taps();
  const size_t height = s.axes[1].kernel, width = s.axes[2].kernel;
  kestro::ParallelForMeasured(s.channels, 8, [&](size_t begin, size_t end) {
    for (size_t f = 0; f < filters; ++f) {
      for (size_t c = begin; c < end; ++c) {
        const float* const from =
            weight + ((c / channels * filters + f) * channels + c % channels) * taps;
        float* to = turned + c * l.rows + f * (l.rows / filters);
        for (ptrdiff_t h = l.z.last; h >= 0; h -= l.z.gap) {
          for (ptrdiff_t i = l.y.last; i >= 0; i -= l.y.gap) {
            for (ptrdiff_t k = l.x.last; k >= 0; k -= l.x.gap)
              *to++ = from[(h * height + i) * width + k];
          }
        }
      }
    }
  });
}

/*! \brief to = or += the matrix `from`, turned round. */
void Turn(bool add, size_t rows, size_t columns, const float* from, float* to) {
  vexil::Positions positions;
  positions.Add(rows, columns);
  positions.Add(columns, 1);
  vexil::Map<vexil::op::identity>(add, rows * columns, to, vexil::Strided<float>{from, positions});
}

/*! \brief Whether many images can become one with long lines, in which they are the last axis. */
bool CanPutImagesLast(const ConvolutionSizes& s) {
  const auto& [z, y, x] = s.axes;
  return s.images > 1 && z.in == 1 && z.kernel == 1 && z.pad == 0 && y.pad + x.pad > 0 &&
         s.images * (s.channels * s.plane() + s.filters * s.positions()) <= kMostMoved;
}
ConvolutionSizes PutImagesLast(ConvolutionSizes sizes) {
  auto& [z, y, x] = sizes.axes;
  z = y, y = x, x = {sizes.images, sizes.images};
  sizes.images = 1;
  return sizes;
}

/*! \brief Runs pass(sizes, from, add, to), which slides, unless unfolding costs less. */
template <typename F>
bool ChooseWay(const ConvolutionSizes& s, double (*cost_of)(const ConvolutionSizes&),
               const float* from, size_t from_size, bool add, float* to, size_t to_size,
               const Resource& resource, F&& pass) {
  if (s.channels * s.filters * s.plane() == 0) return false;
  const double cost = cost_of(s), least = std::min(cost, CostOfUnfolding(s));
  if (CanPutImagesLast(s)) {
    const size_t size = s.images * (from_size + to_size);
    const ConvolutionSizes turned = PutImagesLast(s);
    if (cost_of(turned) + kMoving * size / s.groups < least) {
      float* const turned_from =
          static_cast<float*>(resource.get_host_space_internal(size * sizeof(float)));
      float* const turned_to = turned_from + s.images * from_size;
      Turn(false, s.images, from_size, from, turned_from);
      pass(turned, turned_from, false, turned_to);
      Turn(add, to_size, s.images, turned_to, to);
      return true;
    }
  }
  if (cost > least) return false;
  pass(s, from, add, to);
  return true;
}

/*!
 * \brief Adds what one band contributes to the gradients of the weights of some channels.
 *
 * `copy` holds the channels. `grad` has room for `at_once` rows of results.
 */
template <size_t at_once>
void AddProducts(const Layout& l, const Band& band, size_t channel, size_t channels,
                 const uint32_t* offsets, const float* copy, const float* out_grad, float* grad,
                 float* sums) {
  constexpr size_t kRows = at_once == 1 ? 9 : 8;
  const size_t length = l.RowSize(band.lines), width = l.x.out, pitch = l.pitch;
  const size_t plane = l.y.out * width, taps = l.y.kernel * l.x.kernel, rows = band.taps * taps;
  out_grad += (band.group * l.filters * l.z.out + band.depth) * plane + band.line * width;
  sums += (channel * l.z.kernel + band.first_tap) * taps;
  for (size_t filter = 0; filter < l.filters; filter += at_once) {
    const size_t count = std::min(at_once, l.filters - filter);
    // The gradients as rows of results, with zeros between their lines.
    for (size_t i = 0; i < at_once * length; i += kLanes) Store(grad + i, Floats{});
    for (size_t f = 0; f < count; ++f) {
      const float* const from = out_grad + (filter + f) * l.z.out * plane;
      for (ptrdiff_t i = 0; i < band.lines; ++i)
        Gather(grad + f * length + i * pitch, from + i * width, 1, width);
    }
    for (size_t row = 0; row < channels * rows; row += kRows) {
      const size_t some = std::min(kRows, channels * rows - row);
      const float* runs[kRows];
      for (size_t k = 0; k < kRows; ++k) runs[k] = copy + offsets[row + std::min(k, some - 1)];
      Floats products[at_once][kRows] = {};
      for (size_t i = 0; i < length; i += kLanes) {
        Floats values[at_once];
#pragma GCC unroll 9
        for (size_t f = 0; f < at_once; ++f) values[f] = Load(grad + f * length + i);
#pragma GCC unroll 9
        for (size_t k = 0; k < kRows; ++k) {
          const Floats cells = InRegister(Load(runs[k] + i));
#pragma GCC unroll 9
          for (size_t f = 0; f < at_once; ++f)
            products[f][k] = MultiplyAdd(values[f], cells, products[f][k]);
        }
      }
#pragma GCC unroll 9
      for (size_t k = 0; k < kRows; ++k) {
        if (k >= some) break;
        // A band may have fewer taps than the filters.
        float* const to = sums + (row + k) / rows * l.z.kernel * taps + (row + k) % rows;
#pragma GCC unroll 9
        for (size_t f = 0; f < at_once; ++f) {
          if (f < count) to[(filter + f) * l.rows] += Sum(products[f][k]);
        }
      }
    }
  }
}

}  // namespace

bool Convolve(const ConvolutionSizes& sizes, const float* data, const float* weight,
              const float* bias, bool add, float* out, const Resource& resource) {
  const auto slide = [&](const ConvolutionSizes& s, const float* from, bool adds, float* to) {
    const size_t threads = kestro::MaxThreads();
    const Layout l = ForwardLayout(s, threads);
    Slide(l, from, weight, bias, adds, to, AlignedSpace(resource, threads * SlideSpace(l)));
  };
  return ChooseWay(sizes, CostOfForward, data, sizes.channels * sizes.plane(), add, out,
                   sizes.filters * sizes.positions(), resource, slide);
}

bool ConvolveDataGradient(const ConvolutionSizes& sizes, const float* out_grad, const float* weight,
                          bool add, float* data_grad, const Resource& resource) {
  const auto slide = [&](const ConvolutionSizes& s, const float* from, bool adds, float* to) {
    const size_t threads = kestro::MaxThreads();
    ForEachPhase(s, threads, [&](const Layout& l) {
      float* const space = AlignedSpace(resource, threads * SlideSpace(l) + s.channels * l.rows);
      float* const turned = space + threads * SlideSpace(l);
      TurnWeights(s, l, weight, turned);
      Slide(l, from, turned, nullptr, adds, to, space);
    });
  };
  return ChooseWay(sizes, CostOfBackward, out_grad, sizes.filters * sizes.positions(), add,
                   data_grad, sizes.channels * sizes.plane(), resource, slide);
}

bool ConvolveWeightGradient(const ConvolutionSizes& sizes, const float* out_grad, const float* data,
                            bool add, float* weight_grad, const Resource& resource) {
  if (sizes.channels * sizes.filters * sizes.plane() == 0) return false;
  // Each part of the bands has sums of its own, so the parts don't depend on the threads.
  const Layout l = ForwardLayout(sizes, 1);
  // Summing up the lanes of a product takes as long as some ten vectors, and unfolding even longer
  // than for a result.
  const size_t at_once = l.filters <= 2 ? 1 : kGradients;
  const double cost =
      1.5 * l.bands * (l.RowSize(l.lines) + 10 * kLanes) * DivideUp(l.filters, at_once) * at_once;
  if (cost > (1.5 * l.filters + 64) * l.y.out * l.x.out) return false;
  const size_t size = sizes.filters * l.rows, bands_of_image = l.z.out * l.bands;
  const size_t all_bands = l.images * bands_of_image, threads = kestro::MaxThreads();
  // Those sums shall take no more room than the data.
  const size_t parts =
      std::clamp<size_t>(sizes.images * sizes.channels * sizes.plane() / size, 1, all_bands);
  const size_t shares = std::min(l.channels, DivideUp(4 * threads, parts * l.groups));
  const size_t space_size = l.ChunkSize() + kGradients * l.RowSize(l.lines);
  float* const all_space = AlignedSpace(resource, threads * space_size + parts * size);
  float* const all_sums = all_space + threads * space_size;
  const Bands bands(l);
  std::atomic<bool> has_nan{false};
  kestro::ParallelTasks(parts * l.groups * shares, [&](size_t task, size_t slot) {
    const Range own = Cut{l.channels, shares}.TakeFrom(&task);
    const size_t group = task % l.groups, part = task / l.groups;
    const size_t taps = l.rows / l.channels;
    float* const copy = all_space + slot * space_size;
    float* const sums = all_sums + part * size + group * l.filters * l.rows;
    const auto for_each_filter = [&](auto&& body) {
      for (size_t f = 0; f < l.filters; ++f)
        body(sums + f * l.rows + own.begin * taps, sums + f * l.rows + own.end * taps);
    };
    for_each_filter([](float* from, float* to) { std::fill(from, to, 0.f); });
    const Range some = Cut{all_bands, parts}[part];
    for (size_t i = some.begin; i < some.end; ++i) {
      const size_t image = i / bands_of_image;
      const Band band = l.BandAt((image * l.groups + group) * bands_of_image + i % bands_of_image);
      for (size_t channel = own.begin; channel < own.end; channel += l.chunk) {
        const size_t channels = std::min(l.chunk, own.end - channel);
        bands.Copy(band, channel, channels, data, copy);
        const auto add_products = at_once == 1 ? AddProducts<1> : AddProducts<kGradients>;
        add_products(l, band, channel, channels, bands.offsets(), copy, out_grad,
                     copy + l.ChunkSize(), sums);
      }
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
