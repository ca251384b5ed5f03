/*!
 * \file convolve_bands.h
 * \brief How images lie in the cache of a core, so that kernels can slide over them.
 *
 * A band is some lines of an image, with the zeros of the padding between them. Those behind a line
 * also stand before the next one. This is an image of 2x3 for a kernel of 3x3 and a padding of 1:
 *
 *     0 0 0 0   0 1 2 3   0 4 5 6   0 0 0 0   0
 *
 * The first weight meets the run of cells that begins at 0 of this band, the others those at 1, 2,
 * 4, 5, 6, 8, 9 and 10. The sum of the runs, each times its weight, is a row that has the results
 * of all lines. What lies between these, here every fourth, is thrown away.
 *
 * With a stride of n, a channel becomes planes that hold every nth cell. In a volume, the planes at
 * all depths that a result needs are copied as if they were more channels.
 */
#pragma once

#include <quorvel/resource.h>
#include <vexil/vector.h>

#include <cstddef>
#include <cstdint>
#include <vector>

#include "operator/kernel/convolve.h"
#include "operator/kernel/convolve_parts.h"

namespace quorvel {
namespace op {
namespace direct {

/*! \brief What a kernel that slides along one axis reads and yields. */
struct SlidingAxis {
  /*! \brief Every stride-th cell from `first` on. */
  struct Plane {
    ptrdiff_t first, cells;
  };
  /*! \brief For result i, tap `index` of the layer reads cell i + shift of a plane. */
  struct Tap {
    size_t index, plane;
    ptrdiff_t shift;
  };

  ptrdiff_t in, stride, out;
  /*! \brief Result i is stored in cell i * step + first of `cells`. */
  ptrdiff_t first, step, cells;
  /*! \brief In the order of the cells that they read. There may be none. */
  std::vector<Tap> taps = {};
  std::vector<Plane> planes = {};

  static SlidingAxis Forward(const ConvolutionAxis& axis);
  /*! \brief The gradients of every stride-th cell of the data from `phase` on. */
  static SlidingAxis Backward(const ConvolutionAxis& axis, ptrdiff_t phase);

  /*! \brief The first cell of a plane that is read. */
  ptrdiff_t Start() const { return taps.empty() ? 0 : taps.front().shift; }
  /*! \brief How many more cells of a plane are read than there are results. */
  ptrdiff_t Halo() const { return taps.empty() ? 0 : taps.back().shift - Start(); }
  /*! \brief From one line to the next in a band whose lines go along this axis. */
  ptrdiff_t Pitch() const;
  /*! \brief The cell that a tap reads. It may lie in the padding. */
  ptrdiff_t Cell(ptrdiff_t result, const Tap& tap) const {
    return (result + tap.shift) * stride + planes[tap.plane].first;
  }
  /*! \brief The taps that read no padding for a result. */
  Range TapsInside(ptrdiff_t result) const;

 private:
  /*! \brief Adds a tap that reads `cell` for the first result. */
  void AddTap(size_t index, ptrdiff_t cell);
};

/*! \brief Some lines of the results of one group in one image, all at one depth. */
struct Band {
  /*! \brief The image times the number of groups, plus the group. */
  size_t group;
  ptrdiff_t depth, line, lines;
  /*! \brief The taps along the depth that meet the image. */
  Range taps;
};

/*! \brief A weight, and where the run of cells begins that it meets. */
struct WeightedRun {
  uint32_t weight, begin;
};

/*! \brief A convolution, or a part of a gradient that is one, cut into bands. */
struct Bands {
  SlidingAxis z, y, x;
  size_t images, groups;
  /*! \brief Those of one group. */
  size_t channels, filters;
  /*! \brief The weights of a channel at one depth, and all of a filter. */
  size_t taps = y.taps.size() * x.taps.size(), filter_size = channels * z.taps.size() * taps;
  /*! \brief From one line of a band to the next. */
  ptrdiff_t pitch = x.Pitch();
  /*! \brief The planes of a channel, with those for each tap along the depth. */
  size_t planes = z.taps.size() * y.planes.size() * x.planes.size();
  /*! \brief The bands at each depth of an image, and the lines of the largest. */
  size_t count = 0, lines = 0;
  /*! \brief So many channels of a band are in the cache at once. */
  size_t chunk = 0;
  /*! \brief The floats of a plane in the cache. */
  size_t plane_size = 0;

  /*! \brief Makes bands that fit into the cache, and that so many threads can share evenly. */
  void CutFor(size_t threads);

  size_t all() const { return images * groups * z.out * count; }
  Band operator[](size_t index) const;

  /*! \brief Where the results of the first filter go, and from there to those of the next one. */
  size_t Target(const Band& band) const;
  size_t ResultsSize() const { return z.cells * y.cells * x.cells; }
  /*! \brief The first weight of a filter that some channels of a band use. */
  size_t FirstWeight(const Band& band, const Range& some) const {
    return (some.begin * z.taps.size() + band.taps.begin) * taps;
  }

  /*! \brief The floats of a row of results, whole vectors. */
  size_t RowSize(size_t lines) const;
  /*! \brief Those that a thread needs for a copy of a band, and for some rows behind it. */
  size_t CopySize() const { return chunk * planes * plane_size; }
  size_t Space(size_t rows) const {
    return CopySize() + rows * RowSize(lines) + vexil::vector::kLanes;
  }

  /*! \brief Copies some channels of a band. */
  void Copy(const Band& band, const Range& channels, const float* data, float* copy) const;
  /*!
   * \brief The runs of a chunk, by the number of taps along the depth that bands have.
   *
   * Their weights count from the first one that the band uses.
   */
  std::vector<std::vector<WeightedRun>> Runs() const;
};

/*!
 * \brief The convolutions that lead from the data to the output, or from its gradient to that of
 * the data.
 *
 * Forward, that is the layer's. Backward, every stride-th cell along each axis has weights of its
 * own, and so a convolution.
 */
std::vector<Bands> Passes(const ConvolutionSizes& sizes, bool backward, size_t threads);

/*! \brief Copies every step-th cell of some lines, which begin a pitch apart. */
void CopyLines(const float* from, ptrdiff_t from_pitch, ptrdiff_t step, ptrdiff_t lines,
               ptrdiff_t length, float* to, ptrdiff_t to_pitch);

/*! \brief Temporary space that begins where a vector should. */
float* AlignedSpace(const Resource& resource, size_t size);

}  // namespace direct
}  // namespace op
}  // namespace quorvel
