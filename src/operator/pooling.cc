#include "operator/pooling.h"

#include <vexil/vexil.h>

#include <algorithm>
#include <type_traits>

namespace quorvel {
namespace op {
namespace {

/*! \brief Windows along one axis of an image, whose cells count from 0; padding lies around them.
 */
struct Axis {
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

/*! \brief Up to kWidth neighbouring windows of a plane, which are computed side by side. */
struct Strip {
  int64_t d, h, begin, end;

  int64_t Count() const { return end - begin; }
};
constexpr int64_t kWidth = 256;

/*! \brief The windows on all planes, each of which is one channel of one image. */
struct Windows {
  size_t planes;
  Axis depth, height, width;

  Windows(const TShape& image, const TShape& pooled, const PoolingParam<false>& param)
      : planes(pooled.ProdShape(0, 2)) {
    Axis* const axes[] = {&depth, &height, &width};
    const uint32_t ndim = param.kernel.ndim();
    for (uint32_t i = 0; i < ndim; ++i) {
      const uint32_t size = image[i + 2];
      *axes[3 - ndim + i] = {size, pooled[i + 2], param.global_pool ? size : param.kernel[i],
                             param.global_pool ? 1 : param.stride[i], param.pad[i]};
    }
    // Rows that every window covers as a whole make up longer ones.
    for (Axis* axis : {&height, &depth}) {
      if (!width.IsWhole()) break;
      const int64_t row = width.size;
      width = {axis->size * row, axis->windows, axis->kernel * row, axis->stride * row,
               axis->pad * row};
      *axis = Axis();
    }
  }

  int64_t PlaneSize() const { return depth.size * height.size * width.size; }
  int64_t PlaneWindows() const { return depth.windows * height.windows * width.windows; }

  /*! \brief Calls body(plane) for all planes, on several threads. */
  template <typename F>
  void ForEachPlane(const F& body) const {
    kestro::ParallelForMeasured(planes, 1, [&](size_t plane, size_t end) {
      for (; plane < end; ++plane) body(plane);
    });
  }
  /*! \brief Calls body(strip) for the windows of a plane, in their order. */
  template <typename F>
  void ForEachStrip(const F& body) const {
    for (int64_t d = 0; d < depth.windows; ++d) {
      for (int64_t h = 0; h < height.windows; ++h) {
        for (int64_t w = 0; w < width.windows; w += kWidth) {
          body(Strip{d, h, w, std::min(w + kWidth, width.windows)});
        }
      }
    }
  }
  /*! \brief Calls body(offset) for each row of the plane that runs through a strip. */
  template <typename F>
  void ForEachRow(const Strip& strip, const F& body) const {
    for (int64_t d = depth.Begin(strip.d); d < depth.End(strip.d); ++d) {
      for (int64_t h = height.Begin(strip.h); h < height.End(strip.h); ++h) {
        body((d * height.size + h) * width.size);
      }
    }
  }
};

/*! \brief Calls body with a stride, as a constant where that is common and speeds up loops. */
template <typename F>
void WithStride(int64_t stride, const F& body) {
  switch (stride) {
    case 1:
      return body(std::integral_constant<int64_t, 1>());
    case 2:
      return body(std::integral_constant<int64_t, 2>());
  }
  body(stride);
}

/*! \brief Those windows of a strip whose column k lies in the image, and where it does. */
struct Column {
  int64_t window;
  int64_t cell;
  int64_t count;

  template <typename Stride>
  Column(const Axis& axis, Stride stride, int64_t k, const Strip& strip) {
    const int64_t shift = k - axis.pad;
    const int64_t begin =
        shift < 0 ? std::max(strip.begin, (stride - 1 - shift) / stride) : strip.begin;
    const int64_t end = std::min(strip.end, (axis.size - shift + stride - 1) / stride);
    window = begin - strip.begin;
    cell = begin * stride + shift;
    count = end - begin;
  }
};

template <typename Reducer, typename T>
void FoldCells(const T* cells, int64_t count, T* result) {
  // Long rows go through several accumulators, except in half precision, which keeps the order.
  if constexpr (!std::is_same_v<T, vexil::half_t>) {
    constexpr int64_t kLong = 32, kBlock = 8192;
    while (count > kLong) {
      const int64_t block = std::min(count, kBlock);
      vexil::loop::Accumulators<Reducer, T> accumulators;
      accumulators.Fold(cells, block);
      Reducer::Fold(*result, accumulators.Result());
      cells += block;
      count -= block;
    }
  }
  for (int64_t i = 0; i < count; ++i) Reducer::Fold(*result, cells[i]);
}

/*! \brief Folds a row of an image into the results of the windows of a strip. */
template <typename Reducer, typename T>
void FoldRow(const Axis& axis, const Strip& strip, const T* row, T* results) {
  if (axis.windows < axis.kernel) {
    for (int64_t w = strip.begin; w < strip.end; ++w) {
      FoldCells<Reducer>(row + axis.Begin(w), axis.End(w) - axis.Begin(w), results++);
    }
    return;
  }
  WithStride(axis.stride, [&](auto stride) {
    for (int64_t k = 0; k < axis.kernel; ++k) {
      const Column column(axis, stride, k, strip);
      VEXIL_INDEPENDENT
      for (int64_t i = 0; i < column.count; ++i) {
        Reducer::Fold(results[column.window + i], row[column.cell + i * stride]);
      }
    }
  });
}

/*! \brief Divides a value for each window of a strip by its size. */
template <typename T>
void DivideBySize(const Windows& windows, const Strip& strip, T* values) {
  const int64_t rows = windows.depth.Extent(strip.d) * windows.height.Extent(strip.h);
  for (int64_t i = 0; i < strip.Count(); ++i) {
    // A window that begins behind the padding has no cells: 0 stays 0.
    const int64_t size = std::max<int64_t>(rows * windows.width.Extent(strip.begin + i), 1);
    values[i] = T(values[i] / vexil::Real<T>(size));
  }
}

template <typename Reducer, typename T>
void Pool(const Windows& windows, bool average, bool add, const T* in, T* out) {
  windows.ForEachPlane([&](size_t plane) {
    const T* const image = in + plane * windows.PlaneSize();
    T* pooled = out + plane * windows.PlaneWindows();
    windows.ForEachStrip([&](const Strip& strip) {
      T results[kWidth];
      for (int64_t i = 0; i < strip.Count(); ++i) Reducer::StartValue(results[i]);
      windows.ForEachRow(strip, [&](int64_t row) {
        FoldRow<Reducer>(windows.width, strip, image + row, results);
      });
      if (average) DivideBySize(windows, strip, results);
      for (int64_t i = 0; i < strip.Count(); ++i) {
        pooled[i] = add ? pooled[i] + results[i] : results[i];
      }
      pooled += strip.Count();
    });
  });
}

/*! \brief Adds a value for each window of a strip to its cells in a row of an image. */
template <typename T>
void SpreadRow(const Axis& axis, const Strip& strip, const T* values, T* row) {
  if (axis.windows < axis.kernel) {
    for (int64_t w = strip.begin; w < strip.end; ++w, ++values) {
      for (int64_t i = axis.Begin(w); i < axis.End(w); ++i) row[i] += *values;
    }
    return;
  }
  WithStride(axis.stride, [&](auto stride) {
    // From the last column to the first, so that each cell meets its windows in their order.
    for (int64_t k = axis.kernel - 1; k >= 0; --k) {
      const Column column(axis, stride, k, strip);
      VEXIL_INDEPENDENT
      for (int64_t i = 0; i < column.count; ++i) {
        row[column.cell + i * stride] += values[column.window + i];
      }
    }
  });
}

/*! \brief The gradient of sums and averages. */
template <typename T>
void Spread(const Windows& windows, bool average, const T* out_grad, T* in_grad) {
  windows.ForEachStrip([&](const Strip& strip) {
    T values[kWidth];
    std::copy_n(out_grad, strip.Count(), values);
    if (average) DivideBySize(windows, strip, values);
    windows.ForEachRow(
        strip, [&](int64_t row) { SpreadRow(windows.width, strip, values, in_grad + row); });
    out_grad += strip.Count();
  });
}

/*! \brief Searches a row of an image for the maxima of windows, where no cell is known yet. */
template <typename T>
void FindMaxima(const Axis& axis, const Strip& strip, const T* image, int64_t row, const T* maxima,
                int64_t* cells) {
  if (axis.windows < axis.kernel) {
    for (int64_t w = strip.begin; w < strip.end; ++w, ++maxima, ++cells) {
      for (int64_t i = axis.Begin(w); *cells < 0 && i < axis.End(w); ++i) {
        if (image[row + i] == *maxima) *cells = row + i;
      }
    }
    return;
  }
  WithStride(axis.stride, [&](auto stride) {
    for (int64_t k = 0; k < axis.kernel; ++k) {
      const Column column(axis, stride, k, strip);
      VEXIL_INDEPENDENT
      for (int64_t i = 0; i < column.count; ++i) {
        const int64_t cell = row + column.cell + i * stride;
        int64_t& found = cells[column.window + i];
        found = found < 0 && image[cell] == maxima[column.window + i] ? cell : found;
      }
    }
  });
}

/*! \brief The gradient of maxima goes to the first cell that has the value. */
template <typename T>
void Route(const Windows& windows, const T* image, const T* pooled, const T* out_grad, T* in_grad) {
  windows.ForEachStrip([&](const Strip& strip) {
    int64_t cells[kWidth];
    std::fill_n(cells, strip.Count(), -1);
    windows.ForEachRow(
        strip, [&](int64_t row) { FindMaxima(windows.width, strip, image, row, pooled, cells); });
    for (int64_t i = 0; i < strip.Count(); ++i) {
      if (cells[i] >= 0) in_grad[cells[i]] += out_grad[i];
    }
    pooled += strip.Count();
    out_grad += strip.Count();
  });
}

template <typename T>
class PoolingOp : public Operator {
 public:
  explicit PoolingOp(const PoolingParam<false>& param) : param_(param) {}

  void Forward(const OpContext& ctx, const std::vector<TBlob>& in_data,
               const std::vector<OpReqType>& req, const std::vector<TBlob>& out_data,
               const std::vector<TBlob>& aux_states) override {
    if (req[0] == kNullOp) return;
    const Windows windows(in_data[0].shape_, out_data[0].shape_, param_);
    const auto pool =
        param_.pool_type == kMaxPooling ? Pool<vexil::red::maximum, T> : Pool<vexil::red::sum, T>;
    pool(windows, param_.pool_type == kAvgPooling, req[0] == kAddTo, in_data[0].dptr<T>(),
         out_data[0].dptr<T>());
  }

  void Backward(const OpContext& ctx, const std::vector<TBlob>& out_grad,
                const std::vector<TBlob>& in_data, const std::vector<TBlob>& out_data,
                const std::vector<OpReqType>& req, const std::vector<TBlob>& in_grad,
                const std::vector<TBlob>& aux_states) override {
    if (req[0] == kNullOp) return;
    const Windows windows(in_grad[0].shape_, out_grad[0].shape_, param_);
    const T* const data = in_data[0].dptr<T>();
    const T* const pooled = out_data[0].dptr<T>();
    windows.ForEachPlane([&](size_t plane) {
      const size_t first = plane * windows.PlaneSize(), window = plane * windows.PlaneWindows();
      T* const grad = in_grad[0].dptr<T>() + first;
      const T* const pooled_grad = out_grad[0].dptr<T>() + window;
      if (req[0] != kAddTo) std::fill_n(grad, windows.PlaneSize(), T(0));
      if (param_.pool_type == kMaxPooling) {
        Route(windows, data + first, pooled + window, pooled_grad, grad);
      } else {
        Spread(windows, param_.pool_type == kAvgPooling, pooled_grad, grad);
      }
    });
  }

 private:
  const PoolingParam<false> param_;
};

class PoolingProp : public PoolingProperty<PoolingProp, false> {
 public:
  std::string TypeString() const override { return "Pooling"; }

  Operator* Make(const std::vector<TShape>& in_shape, int dtype) const {
    return vexil::RealTypeFlagSwitch(
        dtype, [&](auto type) -> Operator* { return new PoolingOp<decltype(type)>(param_); });
  }
};

REGISTER_LAYER("Pooling", PoolingProp)
    .describe(R"(Perform pooling on the input.

The shapes for 1-D pooling are
- **data**: *(batch_size, channel, width)*,
- **out**: *(batch_size, num_filter, out_width)*.

The shapes for 2-D pooling is

- **data**: *(batch_size, channel, height, width)*
- **out**: *(batch_size, num_filter, out_height, out_width)*, with::

    out_height = f(height, kernel[0], pad[0], stride[0])
    out_width = f(width, kernel[1], pad[1], stride[1])

The defintion of *f* depends on ``pooling_convention``, which has two options:

- **valid** (default)::

    f(x, k, p, s) = floor(x+2*p-k)/s+1

- **full**::

    f(x, k, p, s) = ceil(x+2*p-k)/s+1

But ``global_pool`` is set to be true, then do a global pooling, namely reset
``kernel=(height, width)``.

Three pooling options are supported by ``pool_type``:

- **avg**: average pooling
- **max**: max pooling
- **sum**: sum pooling

1-D pooling is special case of 2-D pooling with *width=1* and
*kernel[1]=1*.

For 3-D pooling, an additional *depth* dimension is added before
*height*. Namely the input data will have shape *(batch_size, channel, depth,
height, width)*.

)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input data to the pooling operator.")
    .add_arguments(PoolingParam<false>::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
