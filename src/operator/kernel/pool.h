/*! \file pool.h
 *  \brief Windows that slide over images of one to three axes: their folds, and the gradients. */
#pragma once

#include <quorvel/base.h>
#include <vexil/math.h>
#include <vexil/reduce.h>

#include <algorithm>
#include <type_traits>

namespace quorvel {
namespace op {
namespace pool {

/*! \brief Windows along one axis of an image, whose cells count from 0; padding lies around them.
 */
struct PoolingAxis {
  int64_t size = 1;
  int64_t windows = 1;
  int64_t kernel = 1;
  int64_t stride = 1;
  int64_t pad = 0;

  /*! \brief The cells of the image in a window. The end may lie before the beginning. */
  int64_t Begin(int64_t window) const { return std::max<int64_t>(window * stride - pad, 0); }
  int64_t End(int64_t window) const { return std::min(window * stride - pad + kernel, size); }
  /*! \brief How many cells a window has, with those of the padding. */
  int64_t Extent(int64_t window) const {
    return std::min(kernel, size + 2 * pad - window * stride);
  }
  /*! \brief Whether the whole image is the only window. */
  bool IsWhole() const { return windows == 1 && pad == 0 && kernel == size; }
};

/*! \brief Neighbouring windows of a plane, which are computed side by side. */
struct WindowStrip {
  static constexpr int64_t kMaxWindows = 256;

  /*! \brief Which windows they are, along depth, height and width. */
  int64_t d, h, begin, end;

  int64_t Count() const { return end - begin; }
};

/*! \brief In which order the cells of a window are visited. */
enum Order {
  kForwards,
  kBackwards,
  /*!
   * \brief Backwards, the same cell of all windows at a time: the last one of a window comes before
   *  the first one of the next, so that a cell which they share meets them in their order.
   */
  kCellByCell
};

/*! \brief The windows on all planes, each of which is one channel of one image. */
class Windows {
 public:
  Windows(const TShape& image, const TShape& pooled, const TShape& kernel, const TShape& stride,
          const TShape& pad)
      : planes_(pooled.ProdShape(0, 2)) {
    // Axes that the images don't have consist of one cell.
    PoolingAxis* const axes[] = {&depth_, &height_, &width_};
    const uint32_t ndim = kernel.ndim();
    for (uint32_t i = 0; i < ndim; ++i) {
      *axes[3 - ndim + i] = {image[i + 2], pooled[i + 2], kernel[i], stride[i], pad[i]};
    }
    // Rows that the windows cover as a whole make up longer ones.
    for (PoolingAxis* axis : {&height_, &depth_}) {
      if (!width_.IsWhole()) break;
      const int64_t row = width_.size;
      width_ = {axis->size * row, axis->windows, axis->kernel * row, axis->stride * row,
                axis->pad * row};
      *axis = PoolingAxis();
    }
    inner_begin_ = (width_.pad + width_.stride - 1) / width_.stride;
    inner_end_ = (width_.size + width_.pad - width_.kernel) / width_.stride + 1;
    if (inner_end_ - inner_begin_ < width_.kernel) inner_end_ = inner_begin_;
  }

  int64_t PlaneSize() const { return depth_.size * height_.size * width_.size; }
  int64_t PlaneWindows() const { return depth_.windows * height_.windows * width_.windows; }

  /*! \brief Calls body(plane) for all planes, on several threads. */
  template <typename F>
  void ForEachPlane(const F& body) const {
    kestro::ParallelForMeasured(planes_, 1, [&](size_t plane, size_t end) {
      for (; plane < end; ++plane) body(plane);
    });
  }
  /*! \brief Calls body(strip) for the windows of a plane, in their order. */
  template <typename F>
  void ForEachStrip(const F& body) const {
    for (int64_t d = 0; d < depth_.windows; ++d) {
      for (int64_t h = 0; h < height_.windows; ++h) {
        for (int64_t w = 0; w < width_.windows; w += WindowStrip::kMaxWindows) {
          body(WindowStrip{d, h, w, std::min(w + WindowStrip::kMaxWindows, width_.windows)});
        }
      }
    }
  }

  /*!
   * \brief Calls visit(i, cell, count) for `count` neighbouring cells of the image in window i of a
   *  strip, until all cells of all windows are visited.
   *
   * Many windows are visited side by side, in vectors, with single cells.
   */
  template <typename Visit>
  void ForEachRun(const WindowStrip& strip, Order order, const Visit& visit) const {
    const int64_t inner_begin = std::clamp(inner_begin_, strip.begin, strip.end);
    const int64_t inner_end = std::clamp(inner_end_, inner_begin, strip.end);
    const int64_t front = depth_.Begin(strip.d), back = depth_.End(strip.d);
    const int64_t top = height_.Begin(strip.h), bottom = height_.End(strip.h);
    for (int64_t d = front; d < back; ++d) {
      const int64_t layer = (order == kForwards ? d : front + back - 1 - d) * height_.size;
      const auto visit_alone = [&](int64_t w, int64_t end) {
        for (; w < end; ++w) {
          for (int64_t h = top; h < bottom; ++h) {
            const int64_t y = order == kForwards ? h : top + bottom - 1 - h;
            const int64_t row = (layer + y) * width_.size;
            const int64_t begin = width_.Begin(w);
            visit(w - strip.begin, row + begin, width_.End(w) - begin);
          }
        }
      };
      visit_alone(strip.begin, inner_begin);
      if (inner_begin < inner_end) {
        const int64_t first = (layer + top) * width_.size + width_.Begin(inner_begin);
        VisitInner(order, inner_begin - strip.begin, inner_end - inner_begin, first, bottom - top,
                   visit);
      }
      visit_alone(inner_end, strip.end);
    }
  }

  /*! \brief Divides a value for each window of a strip by the size of the window. */
  template <typename T>
  void DivideBySize(const WindowStrip& strip, T* values) const {
    const int64_t rows = depth_.Extent(strip.d) * height_.Extent(strip.h);
    for (int64_t i = 0; i < strip.Count(); ++i) {
      // A window that begins behind the padding has no cells: 0 stays 0.
      const int64_t size = std::max<int64_t>(rows * width_.Extent(strip.begin + i), 1);
      values[i] = T(values[i] / vexil::Real<T>(size));
    }
  }

 private:
  /*!
   * \brief Visits some rows of `count` inner windows from number `window` of the strip on.
   *
   * The first one begins at the cell `first`.
   */
  template <typename Visit>
  void VisitInner(Order order, int64_t window, int64_t count, int64_t first, int64_t rows,
                  const Visit& visit) const {
    const int64_t kernel = width_.kernel, row_size = width_.size;
    constexpr std::integral_constant<int64_t, 1> k1;
    constexpr std::integral_constant<int64_t, 2> k2;
    constexpr std::integral_constant<int64_t, 3> k3;
    // All windows go through a square of cells at once. Compilers make the best loops of constants.
    const auto visit_square = [&](auto side, auto stride, int64_t corner) {
      VEXIL_INDEPENDENT
      for (int64_t i = 0; i < count; ++i) {
        for (int64_t k = 0; k < side * side; ++k) {
          const int64_t n = order == kForwards ? k : side * side - 1 - k;
          visit(window + i, corner + i * stride + n / side * row_size + n % side, k1);
        }
      }
    };
    if (rows == kernel && (order != kCellByCell || kernel <= width_.stride)) {
      if (kernel == 2 && width_.stride == 2) return visit_square(k2, k2, first);
      if (kernel == 3 && width_.stride == 2) return visit_square(k3, k2, first);
      if (kernel == 3 && width_.stride == 1) return visit_square(k3, k1, first);
    }
    for (int64_t k = 0; k < rows * kernel; ++k) {
      const int64_t n = order == kForwards ? k : rows * kernel - 1 - k;
      const int64_t cell = first + n / kernel * row_size + n % kernel;
      if (width_.stride == 1) {
        visit_square(k1, k1, cell);
      } else if (width_.stride == 2) {
        visit_square(k1, k2, cell);
      } else {
        visit_square(k1, width_.stride, cell);
      }
    }
  }

  const size_t planes_;
  PoolingAxis depth_, height_, width_;
  /*! \brief The windows without padding at the sides, unless they are few and wide. */
  int64_t inner_begin_, inner_end_;
};

/*! \brief Folds a run of cells. Long ones half by half: a large sum would lose single cells. */
template <typename Reducer, typename T>
T FoldRun(const T* cells, size_t count) {
  if (count <= 16384) return vexil::loop::FoldRow<Reducer>(cells, count);
  T total = FoldRun<Reducer>(cells, count / 2);
  Reducer::Fold(total, FoldRun<Reducer>(cells + count / 2, count - count / 2));
  return total;
}

/*! \brief Folds the cells of each window of all planes; stores or adds the results. */
template <typename Reducer, typename T>
void Pool(const Windows& windows, bool average, bool add, const T* in, T* out) {
  // Half precision is folded in plain order.
  constexpr bool kPlain = std::is_same_v<T, vexil::half_t>;
  windows.ForEachPlane([&](size_t plane) {
    const T* const image = in + plane * windows.PlaneSize();
    T* pooled = out + plane * windows.PlaneWindows();
    windows.ForEachStrip([&](const WindowStrip& strip) {
      T results[WindowStrip::kMaxWindows];
      for (int64_t i = 0; i < strip.Count(); ++i) Reducer::StartValue(results[i]);
      windows.ForEachRun(strip, kForwards, [&](int64_t i, int64_t cell, auto count) {
        if (!kPlain && count >= 32) {
          Reducer::Fold(results[i], FoldRun<Reducer>(image + cell, count));
        } else {
          for (int64_t k = 0; k < count; ++k) Reducer::Fold(results[i], image[cell + k]);
        }
      });
      if (average) windows.DivideBySize(strip, results);
      if (add) {
        vexil::loop::FoldInto<vexil::red::sum>(pooled, results, strip.Count());
      } else {
        std::copy_n(results, strip.Count(), pooled);
      }
      pooled += strip.Count();
    });
  });
}

/*! \brief The gradient of a sum or an average goes to all cells of the window. */
template <typename T>
void Spread(const Windows& windows, bool average, const T* out_grad, T* in_grad) {
  windows.ForEachStrip([&](const WindowStrip& strip) {
    T values[WindowStrip::kMaxWindows];
    std::copy_n(out_grad, strip.Count(), values);
    if (average) windows.DivideBySize(strip, values);
    windows.ForEachRun(strip, kCellByCell, [&](int64_t i, int64_t cell, auto count) {
      for (int64_t k = 0; k < count; ++k) in_grad[cell + k] += values[i];
    });
    out_grad += strip.Count();
  });
}

/*! \brief The gradient of a maximum goes to the first cell of the window that has this value. */
template <typename T>
void Route(const Windows& windows, const T* image, const T* pooled, const T* out_grad, T* in_grad) {
  windows.ForEachStrip([&](const WindowStrip& strip) {
    int64_t cells[WindowStrip::kMaxWindows];
    std::fill_n(cells, strip.Count(), -1);
    windows.ForEachRun(strip, kBackwards, [&](int64_t i, int64_t cell, auto count) {
      for (int64_t k = count; k-- > 0;)
        cells[i] = image[cell + k] == pooled[i] ? cell + k : cells[i];
    });
    for (int64_t i = 0; i < strip.Count(); ++i) {
      if (cells[i] >= 0) in_grad[cells[i]] += out_grad[i];
    }
    pooled += strip.Count();
    out_grad += strip.Count();
  });
}

}  // namespace pool
}  // namespace op
}  // namespace quorvel
