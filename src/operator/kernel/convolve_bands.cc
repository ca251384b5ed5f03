#include "operator/kernel/convolve_bands.h"

#include <algorithm>
#include <numeric>

#include "operator/kernel/convolve_costs.h"

namespace quorvel {
namespace op {
namespace direct {

using kestro::DivideUp;
using namespace vexil::vector;

void SlidingAxis::AddTap(size_t index, ptrdiff_t cell) {
  const ptrdiff_t first = (cell % stride + stride) % stride;
  size_t plane = 0;
  while (plane < planes.size() && planes[plane].first != first) ++plane;
  if (plane == planes.size()) planes.push_back({first, (in - first + stride - 1) / stride});
  taps.push_back({index, plane, (cell - first) / stride});
}

SlidingAxis SlidingAxis::Forward(const ConvolutionAxis& axis) {
  const ptrdiff_t in = axis.in, stride = axis.stride, out = axis.out;
  SlidingAxis forward = {in, stride, out, /*first=*/0, /*step=*/1, /*cells=*/out};
  forward.taps.reserve(axis.kernel);
  for (size_t i = 0; i < axis.kernel; ++i) forward.AddTap(i, i * axis.dilate - axis.pad);
  return forward;
}

SlidingAxis SlidingAxis::Backward(const ConvolutionAxis& axis, ptrdiff_t phase) {
  const ptrdiff_t in = axis.in, stride = axis.stride, out = axis.out;
  SlidingAxis backward = {out, 1, (in - phase + stride - 1) / stride, phase, stride, in};
  // Tap i has read cell `phase` for the result with result * stride + i * dilate - pad == phase.
  for (size_t i = axis.kernel; i-- > 0;) {
    const ptrdiff_t distance = phase + axis.pad - i * axis.dilate;
    if (distance % stride == 0) backward.AddTap(i, /*result=*/distance / stride);
  }
  return backward;
}

ptrdiff_t SlidingAxis::Pitch() const {
  // The zeros that are read on either side of a line.
  const ptrdiff_t before = -Start(), behind = out + Halo() - before - (in + stride - 1) / stride;
  return out + Halo() - std::clamp<ptrdiff_t>(std::min(before, behind), 0, Halo());
}

Range SlidingAxis::TapsInside(ptrdiff_t result) const {
  Range some = {0, taps.size()};
  while (some.size() > 0 && Cell(result, taps[some.begin]) < 0) ++some.begin;
  while (some.size() > 0 && Cell(result, taps[some.end - 1]) >= in) --some.end;
  return some;
}

static size_t WholeVectors(size_t floats) { return DivideUp(floats, kLanes) * kLanes; }

size_t Bands::RowSize(size_t lines) const { return WholeVectors((lines - 1) * pitch + x.out); }

void Bands::CutFor(size_t threads) {
  // Short bands throw away more, and copy the lines of their halos more often.
  const size_t halo = y.Halo(), least_lines = std::max(DivideUp(6 * kLanes, pitch), halo);
  // Each band reads all weights. Where these are few, small bands stay in the first cache.
  const size_t line_size = channels * std::max<size_t>(planes, 1) * pitch;
  const size_t fit = std::clamp(2 * filters * filter_size, kFirstCache, kSecondCache) / line_size;
  count = DivideUp(y.out, std::max(fit, least_lines + halo) - halo);
  if (all() < 4 * threads) {
    // With a multiple of so many bands, all threads get the same number.
    const size_t even = threads / std::gcd(threads, images * groups * z.out);
    count = std::max(count, std::min(DivideUp(count, even) * even, y.out / least_lines));
  }
  lines = DivideUp(y.out, count);
  const size_t size = (lines + halo) * line_size;
  // Chunks change the order of sums, and yet don't depend on the threads: bands that don't fit have
  // the fewest lines in any case.
  chunk =
      size <= 4 * kSecondCache ? channels : DivideUp(channels, DivideUp(size, 2 * kSecondCache));
  // With an odd number of vectors, planes don't fight over a few places in the cache.
  plane_size = WholeVectors(RowSize(lines) + halo * pitch + x.Halo()) | kLanes;
}

Band Bands::operator[](size_t index) const {
  const Range some = Cut{size_t(y.out), count}.TakeFrom(&index);
  const ptrdiff_t depth = index % z.out;
  return {index / z.out, depth, ptrdiff_t(some.begin), ptrdiff_t(some.size()), z.TapsInside(depth)};
}

size_t Bands::Target(const Band& band) const {
  const size_t plane = band.group * filters * z.cells + band.depth * z.step + z.first;
  return (plane * y.cells + band.line * y.step + y.first) * x.cells + x.first;
}

void Bands::Copy(const Band& band, const Range& some, const float* data, float* copy) const {
  const ptrdiff_t in_size = y.in * x.in, line_step = y.stride * x.in;
  // The lines of the planes that the band reads, and the cells that lines have in the image.
  const ptrdiff_t top = band.line + y.Start(), bottom = top + band.lines + y.Halo();
  const ptrdiff_t first = std::max<ptrdiff_t>(top, 0), left = std::max<ptrdiff_t>(x.Start(), 0);
  const ptrdiff_t length = std::min(bottom * line_step, in_size) - first * line_step;
  // Channels are fetched some 1024 floats before their turn: another core may have them.
  const size_t ahead = DivideUp(1024, std::max<ptrdiff_t>(length * band.taps.size(), 1));
  for (size_t c = some.begin; c < some.end; ++c) {
    for (size_t tap = band.taps.begin; tap < band.taps.end; ++tap) {
      const float* const from =
          data + first * line_step +
          ((band.group * channels + c) * z.in + z.Cell(band.depth, z.taps[tap])) * in_size;
      for (ptrdiff_t i = 0; i < length && c + ahead < some.end; i += 16)
        __builtin_prefetch(from + ahead * z.in * in_size + i);
      for (const SlidingAxis::Plane& down : y.planes) {
        for (const SlidingAxis::Plane& across : x.planes) {
          for (size_t i = 0; i < plane_size; i += kLanes) Store(copy + i, Floats{});
          CopyLines(from + down.first * x.in + left * x.stride + across.first, line_step, x.stride,
                    std::min(bottom, down.cells) - first,
                    std::min<ptrdiff_t>(x.Start() + pitch, across.cells) - left,
                    copy + (first - top) * pitch + left - x.Start(), pitch);
          copy += plane_size;
        }
      }
    }
  }
}

std::vector<std::vector<WeightedRun>> Bands::Runs() const {
  // Those of one channel at one depth. All others are these, moved.
  std::vector<WeightedRun> first;
  for (const SlidingAxis::Tap& down : y.taps) {
    for (const SlidingAxis::Tap& across : x.taps) {
      const size_t plane = down.plane * x.planes.size() + across.plane;
      const size_t begin =
          plane * plane_size + (down.shift - y.Start()) * pitch + across.shift - x.Start();
      first.push_back({uint32_t(first.size()), uint32_t(begin)});
    }
  }
  // No more taps than there are cells can meet the image.
  std::vector<std::vector<WeightedRun>> runs(std::min<size_t>(z.taps.size(), z.in) + 1);
  for (size_t depth_taps = 1; depth_taps < runs.size(); ++depth_taps) {
    runs[depth_taps].resize(chunk * depth_taps * taps);
    WeightedRun* to = runs[depth_taps].data();
    for (size_t i = 0; i < chunk * depth_taps; ++i) {
      const uint32_t weight = (i / depth_taps * z.taps.size() + i % depth_taps) * taps;
      const uint32_t begin = i * y.planes.size() * x.planes.size() * plane_size;
      for (const WeightedRun& run : first) *to++ = {run.weight + weight, run.begin + begin};
    }
  }
  return runs;
}

std::vector<Bands> Passes(const ConvolutionSizes& s, bool backward, size_t threads) {
  const auto& [z, y, x] = s.axes;
  const size_t channels = s.channels / s.groups, filters = s.filters / s.groups;
  std::vector<Bands> passes;
  if (!backward) {
    passes.push_back({SlidingAxis::Forward(z), SlidingAxis::Forward(y), SlidingAxis::Forward(x),
                      s.images, s.groups, channels, filters});
  }
  for (size_t i = 0; backward && i < z.stride * y.stride * x.stride; ++i) {
    passes.push_back({SlidingAxis::Backward(z, i / x.stride / y.stride),
                      SlidingAxis::Backward(y, i / x.stride % y.stride),
                      SlidingAxis::Backward(x, i % x.stride), s.images, s.groups, filters,
                      channels});
  }
  for (Bands& bands : passes) bands.CutFor(threads);
  return passes;
}

void CopyLines(const float* from, ptrdiff_t from_pitch, ptrdiff_t step, ptrdiff_t lines,
               ptrdiff_t length, float* to, ptrdiff_t to_pitch) {
  // Lines that follow each other on both sides are one.
  if (length == to_pitch && length * step == from_pitch && lines > 0) length *= lines, lines = 1;
  for (; lines > 0; --lines, from += from_pitch, to += to_pitch) {
    ptrdiff_t i = 0;
    if (step == 1) {
      for (; i + ptrdiff_t(kLanes) <= length; i += kLanes) Store(to + i, Load(from + i));
      if (i < length) StoreFirst(to + i, LoadFirst(from + i, length - i), length - i);
    } else {
      for (; i < length; ++i) to[i] = from[step * i];
    }
  }
}

float* AlignedSpace(const Resource& resource, size_t size) {
  const auto address = reinterpret_cast<uintptr_t>(resource.get_space<float>(size + kLanes));
  return reinterpret_cast<float*>(DivideUp(address, sizeof(Floats)) * sizeof(Floats));
}

}  // namespace direct
}  // namespace op
}  // namespace quorvel
