#include "operator/kernel/convolve.h"

#include <vexil/blas.h>

#include <algorithm>
#include <vector>

#include "operator/kernel/convolve_direct.h"
#include "operator/kernel/convolve_parts.h"

namespace quorvel {
namespace op {
namespace {

using kestro::DivideUp;
using zorbel::TShape;

// The unfolded matrix has a row for each weight of a filter, that is each tap of each channel, and
// a column for each position of the kernel in each image. A tile of it takes half a megabyte of
// floats, and so half of a core's cache.
constexpr size_t kRows = 288;
constexpr size_t kColumns = 448;
/*! \brief Filters that are multiplied with a tile at once. */
constexpr size_t kFilters = 256;
/*! \brief Enough tasks to keep all threads busy. It does not depend on their number, since that
 *  must not change the result. */
constexpr size_t kTasks = 32;

/*! \brief Elements that sums in parts may take, beside those of the result. */
constexpr size_t kMostSums = 8 << 20;

/*! \brief Cuts for as many tasks as are wanted, where the rest of the work has `others`. */
Cut CutForTasks(size_t count, size_t others, size_t least, size_t most) {
  return {count, DivideUp(count, std::clamp(count * others / kTasks, least, most))};
}

/*! \brief Where there are few blocks, each is summed in several parts, of up to `most` tiles. */
size_t PartsOfSums(size_t blocks, size_t most) {
  return std::clamp<size_t>(kTasks / std::max<size_t>(blocks, 1), 1, std::max<size_t>(most, 1));
}

/*! \brief A matrix whose rows, or columns if it is `turned`, begin `stride` elements apart. */
template <typename T>
struct Matrix {
  size_t rows, columns;
  T* data;
  size_t stride;
  bool turned = false;

  Matrix Turned() const { return {columns, rows, data, stride, !turned}; }
  operator Matrix<const T>() const { return {rows, columns, data, stride, turned}; }
};

/*! \brief c = a * b, or c += that with `add`. */
template <typename T>
void Multiply(const Matrix<const T>& a, const Matrix<const T>& b, bool add, const Matrix<T>& c) {
  if (c.turned) return Multiply(b.Turned(), a.Turned(), add, c.Turned());
  vexil::Gemm(a.turned, b.turned, c.rows, c.columns, a.columns, a.data, a.stride, b.data, b.stride,
              add, c.data, c.stride);
}

/*! \brief Joins neighbours if the kernel takes the inner one's cells all at once, or one by one. */
bool Join(ConvolutionAxis* outer, const ConvolutionAxis& inner) {
  const auto [in, out, kernel, stride, dilate, pad] = *outer;
  const size_t n = inner.in;
  if (in == 1 && out == 1 && kernel == 1 && pad == 0) {
    *outer = inner;
  } else if (inner.pad != 0) {
    return false;
  } else if (inner.kernel == n && inner.out == 1 && inner.dilate == 1 && dilate == 1) {
    *outer = {in * n, out, kernel * n, stride * n, 1, pad * n};
  } else if (inner.kernel == 1 && inner.out == n && inner.stride == 1 && stride == 1) {
    *outer = {in * n, out * n, kernel, 1, dilate * n, pad * n};
  } else {
    return false;
  }
  return true;
}

/*! \brief The same convolution with as few axes as possible, the last ones. */
ConvolutionSizes JoinAxes(ConvolutionSizes sizes) {
  ConvolutionAxis joined[3];
  size_t last = 0;
  for (ConvolutionAxis& axis : sizes.axes) {
    // Steps that are never taken.
    if (axis.out == 1) axis.stride = 1;
    if (axis.kernel == 1) axis.dilate = 1;
    if (!Join(&joined[last], axis)) joined[++last] = axis;
    axis = {};
  }
  std::copy_n(joined, last + 1, sizes.axes + 2 - last);
  return sizes;
}

/*!
 * \brief The unfolded matrix of all images, tile by tile.
 *
 * The lines of a tile in memory are its rows, or its columns where these take longer runs from the
 * image. The other side of the matrix goes along the lines.
 */
class Unfolding : public ConvolutionSizes {
 public:
  const size_t positions = ConvolutionSizes::positions();
  const size_t group_channels = channels / groups;
  const size_t group_filters = filters / groups;
  const size_t group_rows = group_channels * taps();
  const size_t all_columns = images * positions;

  explicit Unfolding(const ConvolutionSizes& sizes) : ConvolutionSizes(JoinAxes(sizes)) {
    for (size_t i = 0; i < 3; ++i) {
      const ConvolutionAxis& axis = axes[i];
      lines_.places[i] = axis.kernel, lines_.steps[i] = axis.dilate;
      along_.places[i] = axis.out, along_.steps[i] = axis.stride;
    }
    turned_ = RunLength(lines_) > RunLength(along_);
    if (turned_) std::swap(lines_, along_);
    is_moved_image_ = IsWhole(along_);
    is_image_ =
        is_moved_image_ && lines_.all() == 1 && axes[0].pad + axes[1].pad + axes[2].pad == 0;
  }

  /*! \brief Whether a tile lies in the image as it is. */
  bool IsImage(const Range& columns) const {
    return is_image_ && (turned_ || columns.begin / plane_ == (columns.end - 1) / plane_);
  }
  template <typename T>
  Matrix<T> ImageAt(size_t group, const Range& rows, const Range& columns, T* data) const {
    data += group * group_channels * plane_;
    if (turned_) {
      data += columns.begin * lines_.stride + rows.begin;
    } else {
      data += columns.begin / plane_ * along_.stride + columns.begin % plane_ +
              rows.begin * lines_.stride;
    }
    return {rows.size(), columns.size(), data, lines_.stride, turned_};
  }

  /*! \brief A tile in memory of its own. */
  template <typename T>
  Matrix<T> TileAt(const Range& rows, const Range& columns, T* space) const {
    return {rows.size(), columns.size(), space, turned_ ? rows.size() : columns.size(), turned_};
  }

  /*! \brief Rows of a group, unfolded in `space` unless the image serves as it is. */
  template <typename T>
  Matrix<const T> Unfold(size_t group, const Range& rows, const Range& columns, const T* data,
                         T* space) const {
    if (IsImage(columns)) return ImageAt(group, rows, columns, data);
    std::fill_n(space, rows.size() * columns.size(), T(0));
    const size_t step = along_.steps[2];
    ForEachRun(group, rows, columns, [&](size_t place, size_t element, size_t length) {
      const T* const from = data + element;
      T* const to = space + place;
      if (step == 1) {
        std::copy_n(from, length, to);
      } else {
        for (size_t i = 0; i < length; ++i) to[i] = from[i * step];
      }
    });
    ClearEnds(rows, columns, space);
    return TileAt(rows, columns, space);
  }

  /*! \brief Adds to each element of a group all that Unfold would have copied from it. */
  template <typename T>
  void Fold(size_t group, const Range& rows, const Range& columns, T* space, T* data) const {
    ClearEnds(rows, columns, space);
    const size_t step = along_.steps[2];
    ForEachRun(group, rows, columns, [&](size_t place, size_t element, size_t length) {
      const T* const from = space + place;
      T* const to = data + element;
      if (step == 1) {
        for (size_t i = 0; i < length; ++i) to[i] += from[i];
      } else {
        for (size_t i = 0; i < length; ++i) to[i * step] += from[i];
      }
    });
  }

 private:
  /*! \brief The rows, which are taps of channels, or the columns, which are positions in images. */
  struct Side {
    /*! \brief Elements from one channel or image to the next. */
    size_t stride;
    /*! \brief The taps or positions along each axis, and how many cells they are apart. */
    size_t places[3] = {}, steps[3] = {};

    size_t all() const { return places[0] * places[1] * places[2]; }
  };

  /*! \brief Whether the places are as many as the cells, in the same order. */
  bool IsWhole(const Side& side) const {
    bool whole = true;
    for (size_t i = 0; i < 3; ++i) whole &= side.places[i] == axes[i].in && side.steps[i] == 1;
    return whole;
  }
  /*! \brief How many elements follow each other, both in a side and in the image. */
  size_t RunLength(const Side& side) const {
    return IsWhole(side) ? plane_ : side.places[2] / side.steps[2];
  }

  /*! \brief The cells that the first place along a line of the matrix would have. */
  struct Line {
    size_t base;
    ptrdiff_t z, y, x;
  };
  Line LineAt(size_t index) const {
    const size_t* const places = lines_.places;
    const auto cell = [&](size_t place, size_t axis) {
      return static_cast<ptrdiff_t>(place % places[axis] * lines_.steps[axis] - axes[axis].pad);
    };
    return {index / lines_.all() * lines_.stride, cell(index / places[2] / places[1], 0),
            cell(index / places[2], 1), cell(index, 2)};
  }

  /*! \brief Places of one channel or image that belong to every step-th element from `element` on.
   */
  struct Run {
    size_t begin, end, element;
  };
  /*! \brief Finds the runs of a line among places [from, to). */
  void FindRuns(const Line& line, size_t from, size_t to, std::vector<Run>* runs) const {
    const auto& [z, y, x] = axes;
    const auto& [stride, places, steps] = along_;
    const auto add = [&](ptrdiff_t begin, ptrdiff_t end, size_t element) {
      if (begin < end) runs->push_back({size_t(begin), size_t(end), element});
    };
    runs->clear();
    if (is_moved_image_) {
      const ptrdiff_t offset = (line.z * y.in + line.y) * x.in + line.x;
      const ptrdiff_t begin = std::max<ptrdiff_t>(from, -offset);
      return add(begin, std::min<ptrdiff_t>(to, plane_ - offset), begin + offset);
    }
    // The places of a row of cells that exist.
    const size_t step = steps[2], first = line.x >= 0 ? 0 : DivideUp(-line.x, step);
    const size_t last = line.x >= ptrdiff_t(x.in) ? 0 : DivideUp(x.in - line.x, step);
    for (size_t row = from / places[2]; row * places[2] < to; ++row) {
      const size_t start = row * places[2], begin = std::max(start + first, from);
      const size_t in_y = row % places[1] * steps[1] + line.y;
      const size_t in_z = row / places[1] * steps[0] + line.z;
      if (in_y < y.in && in_z < z.in) {
        add(begin, std::min(start + std::min(last, places[2]), to),
            (in_z * y.in + in_y) * x.in + (begin - start) * step + line.x);
      }
    }
  }

  /*!
   * \brief Calls body(place, element, length) for the runs of a tile that lie in the image.
   *
   * The elements from `place` of the tile on belong to every step-th one from `element` on.
   */
  template <typename F>
  void ForEachRun(size_t group, const Range& rows, const Range& columns, F&& body) const {
    const Range &lines = turned_ ? columns : rows, &along = turned_ ? rows : columns;
    const size_t all = along_.all(), first = along.begin % all;
    const bool is_one = first + along.size() <= all;
    std::vector<Run> runs;
    size_t place = 0;
    for (size_t i = lines.begin; i < lines.end; ++i) {
      const Line line = LineAt(i);
      FindRuns(line, is_one ? first : 0, is_one ? first + along.size() : all, &runs);
      // The runs are the same for each channel or image.
      size_t base = line.base + group * group_channels * plane_ + along.begin / all * along_.stride;
      const size_t line_end = place + along.size();
      for (size_t from = first; place < line_end; from = 0, base += along_.stride) {
        const size_t to = std::min(all, from + line_end - place);
        for (const Run& run : runs) {
          const size_t begin = std::max(run.begin, from), end = std::min(run.end, to);
          if (begin >= end) continue;
          body(place + begin - from, base + run.element + (begin - run.begin) * along_.steps[2],
               end - begin);
        }
        place += to - from;
      }
    }
  }

  /*! \brief Removes what moving the image brings from one row or plane of cells to the next. */
  template <typename T>
  void ClearEnds(const Range& rows, const Range& columns, T* tile) const {
    if (!is_moved_image_) return;
    const Range &lines = turned_ ? columns : rows, &along = turned_ ? rows : columns;
    const auto clear = [&](ptrdiff_t period, ptrdiff_t offset) {
      if (offset == 0) return;
      const ptrdiff_t length = std::min(std::abs(offset), period), count = along.size();
      ptrdiff_t gap = (offset > 0 ? period - length : 0) - along.begin % period;
      for (; gap < count; gap += period) {
        const ptrdiff_t end = std::min(gap + length, count);
        for (ptrdiff_t i = std::max<ptrdiff_t>(gap, 0); i < end; ++i) tile[i] = 0;
      }
    };
    const size_t width = axes[2].in;
    for (size_t i = lines.begin; i < lines.end; ++i, tile += along.size()) {
      const Line line = LineAt(i);
      clear(width, line.x);
      // A single plane gets nothing from others.
      if (axes[0].in > 1 || line.z != 0) clear(width * axes[1].in, line.y * width);
    }
  }

  const size_t plane_ = plane();
  /*! \brief The side that has a line for each place, and the one whose places follow in a line. */
  Side lines_{plane_}, along_{channels * plane_};
  /*! \brief Whether the lines are columns of the matrix. */
  bool turned_;
  /*! \brief Whether each line is the image, but for the cells that it is moved by. */
  bool is_moved_image_;
  /*! \brief Whether the lines are the image itself. */
  bool is_image_;
};

/*!
 * \brief Calls body(filter, element, place, length) for the runs that make up a part of the output.
 *
 * A run begins at `element` of the output, and at `place` of a matrix of these columns alone.
 */
template <typename F>
void ForEachOutputRun(const Unfolding& u, size_t group, const Range& filters, const Range& columns,
                      F&& body) {
  size_t place = 0;
  for (size_t i = filters.begin; i < filters.end; ++i) {
    const size_t filter = group * u.group_filters + i, end = place + columns.size();
    size_t image = columns.begin / u.positions, position = columns.begin % u.positions;
    for (; place < end; ++image, position = 0) {
      const size_t length = std::min(u.positions - position, end - place);
      body(filter, (image * u.filters + filter) * u.positions + position, place, length);
      place += length;
    }
  }
}

/*! \brief A part of the output's gradient, copied to `space` if it isn't a matrix by itself. */
template <typename T>
Matrix<const T> OutputAt(const Unfolding& u, size_t group, const Range& filters,
                         const Range& columns, const T* out, T* space) {
  if (u.positions == 1) {
    return {filters.size(), columns.size(),
            out + columns.begin * u.filters + group * u.group_filters + filters.begin, u.filters,
            true};
  }
  ForEachOutputRun(u, group, filters, columns, [&](size_t, size_t element, size_t place, size_t n) {
    std::copy_n(out + element, n, space + place);
  });
  return {filters.size(), columns.size(), space, columns.size()};
}

/*! \brief Some weights of some filters, as a matrix with a row for each filter. */
template <typename T>
Matrix<T> WeightsAt(const Unfolding& u, size_t group, const Range& filters, const Range& rows,
                    T* weight) {
  return {filters.size(), rows.size(),
          weight + (group * u.group_filters + filters.begin) * u.group_rows + rows.begin,
          u.group_rows};
}

}  // namespace

ConvolutionSizes::ConvolutionSizes(const TShape& data, const TShape& out, size_t groups,
                                   const TShape& kernel, const TShape& stride, const TShape& dilate,
                                   const TShape& pad)
    : images(data[0]), groups(groups), channels(data[1]), filters(out[1]) {
  const size_t rank = kernel.ndim();
  for (size_t i = 0; i < rank; ++i) {
    axes[3 - rank + i] = {data[2 + i], out[2 + i], kernel[i], stride[i], dilate[i], pad[i]};
  }
}

template <typename T>
void Convolve(const ConvolutionSizes& sizes, const T* data, const T* weight, const T* bias,
              bool add, T* out, const Resource& resource) {
  if (sizes.is_empty()) return;
  if constexpr (std::is_same_v<T, float>) {
    if (direct::Convolve(sizes, data, weight, bias, add, out, resource)) return;
  }
  const Unfolding u(sizes);
  // Each row that a task unfolds should meet many filters, so rather few rows than few filters.
  const size_t row_tiles = std::max<size_t>(1, DivideUp(u.group_rows, kRows));
  const Cut columns = CutForTasks(u.all_columns, row_tiles, kColumns / 4, kColumns);
  const Cut filters =
      CutForTasks(u.group_filters, row_tiles * columns.parts * u.groups, 64, kFilters);
  const size_t blocks = columns.parts * u.groups * filters.parts;
  const Cut tiles = {row_tiles, PartsOfSums(blocks, row_tiles)};
  const Cut rows = {u.group_rows, row_tiles};
  const size_t size = u.filters * u.all_columns;
  const size_t sums_size = tiles.parts == 1 ? 0 : tiles.parts * size;
  const size_t space_size = (kRows + filters.largest()) * columns.largest();
  T* const sums = resource.get_space<T>(kestro::MaxThreads() * space_size + sums_size);

  kestro::ParallelTasks(blocks * tiles.parts, [&](size_t task, size_t slot) {
    T* const space = sums + sums_size + slot * space_size;
    const Range at = columns.TakeFrom(&task), some = filters.TakeFrom(&task);
    const size_t group = task % u.groups, part = task / u.groups;
    const Matrix<T> result = {some.size(), at.size(), space + kRows * at.size(), at.size()};
    const Range all = tiles[part];
    for (size_t i = all.begin; i < all.end; ++i) {
      Multiply(WeightsAt(u, group, some, rows[i], weight),
               u.Unfold(group, rows[i], at, data, space), i > all.begin, result);
    }
    const bool adds = add && tiles.parts == 1;
    T* const target = tiles.parts == 1 ? out : sums + part * size;
    ForEachOutputRun(u, group, some, at,
                     [&](size_t filter, size_t element, size_t place, size_t n) {
                       const T offset = bias == nullptr || part > 0 ? T(0) : bias[filter];
                       const T* const from = result.data + place;
                       T* const to = target + element;
                       if (adds) {
                         for (size_t i = 0; i < n; ++i) to[i] += from[i] + offset;
                       } else {
                         for (size_t i = 0; i < n; ++i) to[i] = from[i] + offset;
                       }
                     });
  });
  if (tiles.parts > 1) SumParts(add, tiles.parts, sums, size, out);
}

template <typename T>
void ConvolveDataGradient(const ConvolutionSizes& sizes, const T* out_grad, const T* weight,
                          bool add, T* data_grad, const Resource& resource) {
  if (sizes.is_empty()) return;
  if constexpr (std::is_same_v<T, float>) {
    if (direct::ConvolveDataGradient(sizes, out_grad, weight, add, data_grad, resource)) return;
  }
  const Unfolding u(sizes);
  const size_t taps = u.taps(), plane = u.plane();
  // Columns overlap in an image, so a task has all those of its images and channels.
  const Cut images = CutForTasks(u.images, 1, DivideUp(kColumns / 4, u.positions),
                                 DivideUp(kColumns, u.positions));
  const Cut channels = CutForTasks(u.group_channels, images.parts * u.groups, DivideUp(32, taps),
                                   DivideUp(kRows, taps));
  const Cut filters = {u.group_filters, DivideUp(u.group_filters, kFilters)};
  const size_t blocks = images.parts * u.groups * channels.parts;
  const size_t size = u.images * u.channels * plane;
  const size_t parts = PartsOfSums(
      blocks, std::min(DivideUp(u.positions, kColumns), kMostSums / std::max<size_t>(size, 1)));
  const size_t sums_size = parts == 1 ? 0 : parts * size;
  const size_t space_size = (kRows + kFilters) * kColumns;
  T* const sums = resource.get_space<T>(kestro::MaxThreads() * space_size + sums_size);

  kestro::ParallelTasks(blocks * parts, [&](size_t task, size_t slot) {
    T* const space = sums + sums_size + slot * space_size;
    const Range at = channels.TakeFrom(&task), some = images.TakeFrom(&task);
    const size_t group = task % u.groups, part = task / u.groups;
    T* const target = parts == 1 ? data_grad : sums + part * size;
    if (!add || parts > 1) {
      for (size_t i = some.begin; i < some.end; ++i) {
        std::fill_n(target + (i * u.channels + group * u.group_channels + at.begin) * plane,
                    at.size() * plane, T(0));
      }
    }
    const Cut columns = {some.size() * u.positions, DivideUp(some.size() * u.positions, kColumns)};
    const Cut rows = {at.size() * taps, DivideUp(at.size() * taps, kRows)};
    const Range all = Cut{columns.parts, parts}[part];
    for (size_t i = all.begin * rows.parts; i < all.end * rows.parts; ++i) {
      Range column = columns[i / rows.parts], row = rows[i % rows.parts];
      column.begin += some.begin * u.positions, column.end += some.begin * u.positions;
      row.begin += at.begin * taps, row.end += at.begin * taps;
      const bool is_image = u.IsImage(column);
      const Matrix<T> tile =
          is_image ? u.ImageAt(group, row, column, target) : u.TileAt(row, column, space);
      for (size_t k = 0; k < filters.parts; ++k) {
        Multiply(WeightsAt(u, group, filters[k], row, weight).Turned(),
                 OutputAt(u, group, filters[k], column, out_grad, space + kRows * kColumns),
                 is_image || k > 0, tile);
      }
      if (!is_image) u.Fold(group, row, column, space, target);
    }
  });
  if (parts > 1) SumParts(add, parts, sums, size, data_grad);
}

template <typename T>
void ConvolveWeightGradient(const ConvolutionSizes& sizes, const T* out_grad, const T* data,
                            bool add, T* weight_grad, const Resource& resource) {
  const size_t size = sizes.filters * (sizes.channels / sizes.groups) * sizes.taps();
  if (sizes.is_empty() || size == 0) {
    if (!add) std::fill_n(weight_grad, size, T(0));
    return;
  }
  if constexpr (std::is_same_v<T, float>) {
    if (direct::ConvolveWeightGradient(sizes, out_grad, data, add, weight_grad, resource)) return;
  }
  const Unfolding u(sizes);
  const Cut rows = {u.group_rows, DivideUp(u.group_rows, kRows)};
  const Cut filters = {u.group_filters, DivideUp(u.group_filters, kFilters)};
  const Cut columns = CutForTasks(u.all_columns, 1, kColumns / 2, kColumns);
  const size_t blocks = rows.parts * u.groups * filters.parts;
  const Cut tiles = {columns.parts, PartsOfSums(blocks, columns.parts)};
  const size_t space_size = (kRows + kFilters) * columns.largest();
  // The sums come last: the threads' caches still hold the beginning from the pass before.
  T* const all_space =
      resource.get_space<T>(kestro::MaxThreads() * space_size + tiles.parts * size);
  T* const sums = all_space + kestro::MaxThreads() * space_size;

  kestro::ParallelTasks(blocks * tiles.parts, [&](size_t task, size_t slot) {
    T* const space = all_space + slot * space_size;
    const Range row = rows.TakeFrom(&task), some = filters.TakeFrom(&task);
    const size_t group = task % u.groups, part = task / u.groups;
    const Range all = tiles[part];
    for (size_t i = all.begin; i < all.end; ++i) {
      Multiply(OutputAt(u, group, some, columns[i], out_grad, space + kRows * columns.largest()),
               u.Unfold(group, row, columns[i], data, space).Turned(), i > all.begin,
               WeightsAt(u, group, some, row, sums + part * size));
    }
  });
  SumParts(add, tiles.parts, sums, size, weight_grad);
}

#define INSTANTIATE(T)                                                                        \
  template void Convolve(const ConvolutionSizes&, const T*, const T*, const T*, bool, T*,     \
                         const Resource&);                                                    \
  template void ConvolveDataGradient(const ConvolutionSizes&, const T*, const T*, bool, T*,   \
                                     const Resource&);                                        \
  template void ConvolveWeightGradient(const ConvolutionSizes&, const T*, const T*, bool, T*, \
                                       const Resource&);
INSTANTIATE(float)
INSTANTIATE(double)

}  // namespace op
}  // namespace quorvel
