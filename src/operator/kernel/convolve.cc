#include "operator/kernel/convolve.h"

#include <kestro/parallel.h>
#include <vexil/blas.h>
#include <vexil/reduce.h>

#include <algorithm>

#include "operator/kernel/convolve_direct.h"

namespace quorvel {
namespace op {
namespace {

using kestro::DivideUp;
using zorbel::TShape;

// The unfolded matrix has a row for each channel and kernel position, and a column for each
// position of the output. A tile of it takes half a megabyte of floats, and so half of a core's
// cache.
constexpr size_t kRows = 288;
constexpr size_t kColumns = 448;
/*! \brief Filters that are multiplied with a tile at once. */
constexpr size_t kFilters = 256;
/*! \brief Enough tasks to keep all threads busy. It does not depend on their number, since that
 *  must not change the result. */
constexpr size_t kTasks = 32;

/*! \brief How many of `count` things a task takes, if the rest of the work has `others` parts. */
size_t AtOnce(size_t count, size_t others, size_t least, size_t most) {
  return std::clamp(count * others / kTasks, least, most);
}

/*! \brief A matrix whose rows begin `stride` elements apart. */
template <typename T>
struct Matrix {
  T* data;
  size_t stride;
};

/*! \brief Filters of one group. */
struct Filters {
  size_t group;
  size_t first;
  size_t count;
};

/*! \brief Some columns of the unfolded matrix: positions of one image, or all those of several. */
struct Columns {
  size_t image;
  size_t images;
  size_t begin;
  size_t positions;

  size_t count() const { return images * positions; }
};

/*! \brief The unfolded matrix of all images, tile by tile. */
struct Unfolding : ConvolutionSizes {
  const size_t positions = ConvolutionSizes::positions();
  const size_t plane = ConvolutionSizes::plane();
  const size_t taps = ConvolutionSizes::taps();
  const size_t group_channels = channels / groups;
  const size_t group_filters = filters / groups;
  /*! \brief The rows of a group, each of which meets one weight of every filter. */
  const size_t rows = group_channels * taps;

  /*! \brief Large images are unfolded in strips, small ones several at once. */
  const size_t strips = DivideUp(positions, kColumns);
  const size_t images_at_once = std::clamp<size_t>(
      AtOnce(images * positions, 1, kColumns / 4, kColumns) / positions, 1, images);
  const size_t column_blocks = DivideUp(images, images_at_once) * strips;
  const size_t width = DivideUp(positions, strips);
  const size_t max_columns = images_at_once * width;

  /*! \brief Whether the unfolded matrix is the image itself. */
  bool is_image = true;
  /*!
   * \brief Whether the output has as many positions as the image, in the same order.
   *
   * Then a row is the image, moved by some elements. What this moves from one end of a line to the
   * next line belongs to the padding, and ClearEnds removes it.
   */
  bool is_moved_image = axes[0].in == 1 && axes[0].kernel == 1;

  explicit Unfolding(const ConvolutionSizes& sizes) : ConvolutionSizes(sizes) {
    for (const ConvolutionAxis& axis : axes) {
      is_image &= axis.kernel == 1 && axis.stride == 1 && axis.pad == 0;
      is_moved_image &= axis.in == axis.out && axis.stride == 1;
    }
  }

  Columns ColumnsAt(size_t block) const {
    const size_t image = block / strips * images_at_once, begin = block % strips * width;
    return {image, std::min(images_at_once, images - image), begin,
            std::min(width, positions - begin)};
  }

  Filters FiltersAt(size_t block, size_t at_once) const {
    const size_t blocks = DivideUp(group_filters, at_once);
    const size_t group = block / blocks, begin = block % blocks * at_once;
    return {group, group * group_filters + begin, std::min(at_once, group_filters - begin)};
  }

  /*! \brief The elements of a channel at some columns, if the unfolded matrix is the image. */
  template <typename T>
  Matrix<T> ImageAt(const Columns& columns, size_t channel, T* data) const {
    return {data + (columns.image * channels + channel) * plane + columns.begin, plane};
  }

  /*! \brief Rows [row, end) of a group, unfolded in `space` unless the image serves as it is. */
  template <typename T>
  Matrix<const T> Unfold(const Columns& columns, const T* data, size_t group, size_t row,
                         size_t end, T* space) const {
    if (is_image && columns.images == 1)
      return ImageAt(columns, group * group_channels + row, data);
    data += group * group_channels * plane;
    const size_t stride = axes[2].stride;
    T* unfolded = space;
    for (; row < end; ++row, unfolded += columns.count()) {
      std::fill_n(unfolded, columns.count(), T(0));
      ForEachRun(columns, row, [&](size_t column, size_t element, size_t length) {
        T* const to = unfolded + column;
        const T* const from = data + element;
        if (stride == 1) {
          std::copy_n(from, length, to);
        } else {
          for (size_t i = 0; i < length; ++i) to[i] = from[i * stride];
        }
      });
      if (is_moved_image) ClearEnds(columns, row, unfolded);
    }
    return {space, columns.count()};
  }

  /*! \brief Adds to each element of a group all that Unfold would have copied from it. */
  template <typename T>
  void Fold(const Columns& columns, T* unfolded, size_t group, size_t row, size_t end,
            T* data) const {
    data += group * group_channels * plane;
    const size_t stride = axes[2].stride;
    for (; row < end; ++row, unfolded += columns.count()) {
      if (is_moved_image) ClearEnds(columns, row, unfolded);
      ForEachRun(columns, row, [&](size_t column, size_t element, size_t length) {
        const T* const from = unfolded + column;
        T* const to = data + element;
        if (stride == 1) {
          for (size_t i = 0; i < length; ++i) to[i] += from[i];
        } else {
          for (size_t i = 0; i < length; ++i) to[i * stride] += from[i];
        }
      });
    }
  }

 private:
  /*! \brief The channel of a row, and how far its elements are from the output's positions. */
  struct Row {
    size_t channel;
    ptrdiff_t z, y, x;
  };
  Row RowAt(size_t row) const {
    const auto& [z, y, x] = axes;
    const auto offset = [](size_t tap, const ConvolutionAxis& axis) {
      return static_cast<ptrdiff_t>(tap % axis.kernel * axis.dilate - axis.pad);
    };
    return {row / taps, offset(row / x.kernel / y.kernel, z), offset(row / x.kernel, y),
            offset(row, x)};
  }

  /*!
   * \brief Calls body(column, element, length) for the runs of a row that lie in the image.
   *
   * The columns from `column` on belong to every stride-th element from `element` on.
   */
  template <typename F>
  void ForEachRun(const Columns& columns, size_t row_index, F&& body) const {
    const auto& [z, y, x] = axes;
    const Row row = RowAt(row_index);
    const size_t end = columns.begin + columns.positions;
    const auto call = [&](size_t position, size_t element, size_t length) {
      for (size_t i = 0; i < columns.images; ++i) {
        body(position - columns.begin + i * columns.positions,
             ((columns.image + i) * channels + row.channel) * plane + element, length);
      }
    };
    if (is_moved_image) {
      const ptrdiff_t offset = row.y * x.in + row.x;
      const ptrdiff_t from = std::max<ptrdiff_t>(columns.begin, -offset);
      const ptrdiff_t to = std::min<ptrdiff_t>(end, plane - offset);
      if (from < to) call(from, from + offset, to - from);
      return;
    }
    // The positions of a line whose elements exist.
    const size_t first = row.x >= 0 ? 0 : DivideUp(-row.x, x.stride);
    const size_t last = row.x >= ptrdiff_t(x.in) ? 0 : DivideUp(x.in - row.x, x.stride);
    size_t line = columns.begin / x.out;
    size_t out_y = line % y.out, out_z = line / y.out;
    for (size_t start = line * x.out; start < end; start += x.out) {
      const size_t in_y = out_y * y.stride + row.y, in_z = out_z * z.stride + row.z;
      const size_t from = std::max(start + first, columns.begin);
      const size_t to = std::min(start + std::min(last, x.out), end);
      if (in_y < y.in && in_z < z.in && from < to) {
        call(from, (in_z * y.in + in_y) * x.in + (from - start) * x.stride + row.x, to - from);
      }
      if (++out_y == y.out) {
        out_y = 0;
        ++out_z;
      }
    }
  }

  template <typename T>
  void ClearEnds(const Columns& columns, size_t row, T* unfolded) const {
    const ptrdiff_t width = axes[2].in, offset = RowAt(row).x;
    if (offset == 0) return;
    const ptrdiff_t length = std::min(std::abs(offset), width);
    const ptrdiff_t first = (offset > 0 ? width - length : 0) - columns.begin % width;
    const ptrdiff_t count = columns.positions;
    for (size_t i = 0; i < columns.images; ++i, unfolded += count) {
      for (ptrdiff_t gap = first; gap < count; gap += width) {
        const ptrdiff_t from = std::max<ptrdiff_t>(gap, 0), to = std::min(gap + length, count);
        for (ptrdiff_t k = from; k < to; ++k) unfolded[k] = 0;
      }
    }
  }
};

/*! \brief Runs body(task, space) for all tasks. Each thread has space for `size` elements. */
template <typename T, typename F>
void ForEachTask(size_t tasks, T* space, size_t size, F&& body) {
  kestro::ParallelTasks(tasks, [&](size_t task, size_t slot) { body(task, space + slot * size); });
}

/*!
 * \brief Calls body(filter, element, place) for the rows that make up a part of the output.
 *
 * A row begins at `element` of the output, and at `place` of a matrix of these columns alone.
 */
template <typename F>
void ForEachOutputRow(const Unfolding& u, const Columns& columns, const Filters& filters,
                      F&& body) {
  size_t place = 0;
  for (size_t filter = filters.first; filter < filters.first + filters.count; ++filter) {
    for (size_t image = columns.image; image < columns.image + columns.images; ++image) {
      body(filter, (image * u.filters + filter) * u.positions + columns.begin, place);
      place += columns.positions;
    }
  }
}

/*! \brief Copies a part of the output's gradient into a matrix of its own. */
template <typename T>
void CopyOutput(const Unfolding& u, const Columns& columns, const Filters& filters, const T* out,
                T* matrix) {
  ForEachOutputRow(u, columns, filters, [&](size_t, size_t element, size_t place) {
    std::copy_n(out + element, columns.positions, matrix + place);
  });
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
  const size_t filters_at_once = AtOnce(u.group_filters, u.column_blocks * u.groups, 64, kFilters);
  const size_t filter_blocks = u.groups * DivideUp(u.group_filters, filters_at_once);
  const size_t space_size = (kRows + filters_at_once) * u.max_columns;
  T* const all_space = resource.get_space<T>(kestro::MaxThreads() * space_size);

  const auto compute = [&](size_t task, T* space) {
    const Columns columns = u.ColumnsAt(task % u.column_blocks);
    const Filters filters = u.FiltersAt(task / u.column_blocks, filters_at_once);
    T* const result = space + kRows * u.max_columns;
    size_t row = 0;
    do {
      const size_t end = std::min(row + kRows, u.rows);
      const Matrix<const T> unfolded = u.Unfold(columns, data, filters.group, row, end, space);
      vexil::Gemm(false, false, filters.count, columns.count(), end - row,
                  weight + filters.first * u.rows + row, u.rows, unfolded.data, unfolded.stride,
                  row > 0, result, columns.count());
      row = end;
    } while (row < u.rows);
    ForEachOutputRow(u, columns, filters, [&](size_t filter, size_t element, size_t place) {
      const T offset = bias == nullptr ? T(0) : bias[filter];
      const T* const from = result + place;
      T* const to = out + element;
      if (add) {
        for (size_t i = 0; i < columns.positions; ++i) to[i] += from[i] + offset;
      } else {
        for (size_t i = 0; i < columns.positions; ++i) to[i] = from[i] + offset;
      }
    });
  };
  ForEachTask(filter_blocks * u.column_blocks, all_space, space_size, compute);
}

template <typename T>
void ConvolveDataGradient(const ConvolutionSizes& sizes, const T* out_grad, const T* weight,
                          bool add, T* data_grad, const Resource& resource) {
  if (sizes.is_empty()) return;
  if constexpr (std::is_same_v<T, float>) {
    if (direct::ConvolveDataGradient(sizes, out_grad, weight, add, data_grad, resource)) return;
  }
  const Unfolding u(sizes);
  // A task has all columns of its images and channels, so that nobody else adds to their gradients.
  const size_t image_blocks = u.column_blocks / u.strips;
  const size_t channels_at_once = AtOnce(u.group_channels, image_blocks * u.groups,
                                         DivideUp(32, u.taps), DivideUp(kRows, u.taps));
  const size_t channel_blocks = DivideUp(u.group_channels, channels_at_once);
  const size_t filter_blocks = DivideUp(u.group_filters, kFilters);
  const size_t space_size = (channels_at_once * u.taps + kFilters) * u.max_columns;
  T* const all_space = resource.get_space<T>(kestro::MaxThreads() * space_size);

  const auto compute = [&](size_t task, T* space) {
    const size_t image_block = task / channel_blocks / u.groups;
    const size_t group = task / channel_blocks % u.groups;
    const size_t channel = task % channel_blocks * channels_at_once;
    const size_t channels = std::min(channels_at_once, u.group_channels - channel);
    const size_t row = channel * u.taps, end = row + channels * u.taps;
    T* const grad = space + channels_at_once * u.taps * u.max_columns;
    for (size_t strip = 0; strip < u.strips; ++strip) {
      const Columns columns = u.ColumnsAt(image_block * u.strips + strip);
      const bool direct = u.is_image && columns.images == 1;
      const Matrix<T> unfolded =
          direct ? u.ImageAt(columns, group * u.group_channels + channel, data_grad)
                 : Matrix<T>{space, columns.count()};
      for (size_t i = 0; i < filter_blocks; ++i) {
        const Filters filters = u.FiltersAt(group * filter_blocks + i, kFilters);
        CopyOutput(u, columns, filters, out_grad, grad);
        vexil::Gemm(true, false, end - row, columns.count(), filters.count,
                    weight + filters.first * u.rows + row, u.rows, grad, columns.count(),
                    i > 0 || (direct && add), unfolded.data, unfolded.stride);
      }
      if (direct) continue;
      if (strip == 0 && !add) {
        for (size_t i = columns.image; i < columns.image + columns.images; ++i) {
          std::fill_n(data_grad + (i * u.channels + group * u.group_channels + channel) * u.plane,
                      channels * u.plane, T(0));
        }
      }
      u.Fold(columns, space, group, row, end, data_grad);
    }
  };
  ForEachTask(image_blocks * u.groups * channel_blocks, all_space, space_size, compute);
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
  const size_t row_blocks = DivideUp(u.rows, kRows);
  const size_t blocks = row_blocks * u.groups * DivideUp(u.group_filters, kFilters);
  // Where there are few blocks, each is summed in several parts.
  const size_t parts = std::clamp<size_t>(kTasks / blocks, 1, u.column_blocks);
  const size_t space_size = (kRows + kFilters) * u.max_columns;
  T* const all_space = resource.get_space<T>(kestro::MaxThreads() * space_size + parts * size);
  T* const sums = all_space + kestro::MaxThreads() * space_size;

  const auto compute = [&](size_t task, T* space) {
    const size_t part = task / blocks;
    const size_t row = task % row_blocks * kRows, end = std::min(row + kRows, u.rows);
    const Filters filters = u.FiltersAt(task % blocks / row_blocks, kFilters);
    T* const sum = sums + part * size + filters.first * u.rows + row;
    T* const grad = space + kRows * u.max_columns;
    const size_t first = u.column_blocks * part / parts;
    for (size_t i = first; i < u.column_blocks * (part + 1) / parts; ++i) {
      const Columns columns = u.ColumnsAt(i);
      const Matrix<const T> unfolded = u.Unfold(columns, data, filters.group, row, end, space);
      CopyOutput(u, columns, filters, out_grad, grad);
      vexil::Gemm(false, true, filters.count, end - row, columns.count(), grad, columns.count(),
                  unfolded.data, unfolded.stride, i > first, sum, u.rows);
    }
  };
  ForEachTask(blocks * parts, all_space, space_size, compute);
  const uint32_t length = vexil::ToDimension(size);
  vexil::Reduce<vexil::red::sum>(add, TShape{1, length}, weight_grad,
                                 TShape{static_cast<uint32_t>(parts), length}, sums);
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
