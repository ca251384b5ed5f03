#include "operator/kernel/normalize.h"

#include <kestro/parallel.h>
#include <vexil/reduce.h>

#include <algorithm>
#include <cmath>

namespace quorvel {
namespace op {
namespace {

/*! \brief Columns that are computed side by side. */
constexpr size_t kWidth = 512;
template <typename T>
using Row = T[kWidth];

/*!
 * \brief Neighbouring channels as a matrix, of which each column belongs to one of them.
 *
 * Short channels lie side by side, and each image is a row. A long channel has several rows in each
 * image. A thread that takes a strip through all steps finds its data in the cache again.
 */
class Strip {
 public:
  /*! \brief Calls body(strip) for strips that together hold all channels, on several threads. */
  template <typename F>
  static void ForEach(const Normalization& n, const F& body) {
    if (n.channels == 0) return;
    const size_t channels = std::clamp<size_t>(kWidth / n.positions, 1, n.channels);
    const size_t strips = (n.channels - 1) / channels + 1;
    kestro::ParallelForMeasured(strips, 1, [&](size_t i, size_t end) {
      for (; i < end; ++i) {
        const size_t first = i * channels;
        body(Strip(n, first, std::min(channels, n.channels - first), strips));
      }
    });
  }

  /*! \brief Gives all columns of a channel a value. */
  void Set(Row<float>& columns, size_t channel, double value) const {
    std::fill_n(columns + (channel - first_) * width_, width_, static_cast<float>(value));
  }
  template <typename F>
  void SetAll(Row<float>& columns, const F& value) const {
    for (size_t c = first_; c < first_ + channels_; ++c) Set(columns, c, value(c));
  }

  /*! \brief Calls body(offset, width) for each row, on several threads if strips are few. */
  template <typename F>
  void ForEachRow(const F& body) const {
    kestro::ParallelForMeasured(parts_, 1, [&](size_t part, size_t end) {
      ForRows(part * rows_ / parts_, end * rows_ / parts_, body);
    });
  }

  /*!
   * \brief Sums up `n` functions of the elements of each channel, and calls use(channel, sums).
   *
   * add(offset, width, sums) adds those of a row to the sums of its columns.
   */
  template <size_t n, typename Add, typename Use>
  void Sum(const Add& add, const Use& use) const {
    // The parts do not depend on the number of threads, and so neither do the results.
    double partial[kMaxPartialSums][n];
    kestro::ParallelForMeasured(parts_, 1, [&](size_t part, size_t end) {
      for (; part < end; ++part) {
        alignas(64) Row<double> sums[n] = {};
        ForRows(part * rows_ / parts_, (part + 1) * rows_ / parts_,
                [&](size_t offset, size_t width) { add(offset, width, sums); });
        for (size_t c = 0; c < channels_; ++c) {
          for (size_t k = 0; k < n; ++k) {
            partial[part * channels_ + c][k] = Total(sums[k] + c * width_, width_);
          }
        }
      }
    });
    for (size_t c = 0; c < channels_; ++c) {
      for (size_t part = 1; part < parts_; ++part) {
        for (size_t k = 0; k < n; ++k) partial[c][k] += partial[part * channels_ + c][k];
      }
      use(first_ + c, partial[c]);
    }
  }

 private:
  static constexpr size_t kMaxPartialSums = 1024;

  Strip(const Normalization& n, size_t first, size_t channels, size_t strips)
      : first_(first),
        channels_(channels),
        start_(first * n.positions),
        length_(channels * n.positions),
        image_(n.channels * n.positions),
        rows_in_image_((length_ - 1) / kWidth + 1),
        columns_((length_ - 1) / rows_in_image_ + 1),
        width_(columns_ / channels),
        rows_(n.images * rows_in_image_),
        parts_(
            std::max<size_t>(std::min({rows_ / 16, 64 / strips, kMaxPartialSums / channels}), 1)) {}

  template <typename F>
  void ForRows(size_t row, size_t end, const F& body) const {
    size_t image = row / rows_in_image_, column = row % rows_in_image_ * columns_;
    for (; row < end; ++row) {
      body(image * image_ + start_ + column, std::min(columns_, length_ - column));
      column += columns_;
      if (column >= length_) {
        column = 0;
        ++image;
      }
    }
  }

  /*! \brief The sum of some values, which are used up. */
  static double Total(double* values, size_t count) {
    while (count > 1) {
      const size_t half = count / 2;
      VEXIL_INDEPENDENT
      for (size_t i = 0; i < half; ++i) values[i] += values[count - half + i];
      count -= half;
    }
    return values[0];
  }

  const size_t first_, channels_;
  /*! \brief Where the strip starts in an image, its elements there, and all those of an image. */
  const size_t start_, length_, image_;
  const size_t rows_in_image_;
  /*! \brief All columns, and those of each channel. */
  const size_t columns_, width_;
  const size_t rows_;
  /*! \brief Parts of the rows that may be computed at the same time: several if strips are few. */
  const size_t parts_;
};

/*! \brief Calls body(saver) with the saver of vexil for a request that is not kNullOp. */
template <typename F>
void WithSaver(OpReqType req, const F& body) {
  req == kAddTo ? body(vexil::sv::plusto()) : body(vexil::sv::saveto());
}

}  // namespace

void Normalization::Forward(bool measure, const Blobs& in_data, OpReqType req,
                            const TBlob& out) const {
  const float* const data = in_data[kData].dptr<float>();
  const float* const gamma = in_data[kGamma].dptr<float>();
  const float* const beta = in_data[kBeta].dptr<float>();
  float* const result = out.dptr<float>();
  const double count = static_cast<double>(images * positions);
  const auto slope_of = [&](size_t c) { return gamma[c % scales] / std::sqrt(var[c] + eps); };
  if (!measure && positions >= 32 && req != kNullOp) {
    // With nothing to sum, threads take the planes in the order in which the layers around do.
    return WithSaver(req, [&](auto saver) {
      kestro::ParallelFor(images * channels, 4096 / positions + 1, [&](size_t plane, size_t end) {
        for (; plane < end; ++plane) {
          const size_t c = plane % channels, last = (plane + 1) * positions;
          const float center = mean[c], slope = slope_of(c), shift = beta[c % scales];
          VEXIL_INDEPENDENT
          for (size_t i = plane * positions; i < last; ++i)
            saver.Apply(result[i], (data[i] - center) * slope + shift);
        }
      });
    });
  }
  Strip::ForEach(*this, [&](const Strip& strip) {
    alignas(64) Row<float> center, slope, shift;
    if (measure) {
      // Less the first element, so that equal elements have no variance at all.
      const auto first = [&](size_t c) { return data[c * positions]; };
      strip.SetAll(center, first);
      strip.Sum<2>(
          [&](size_t offset, size_t width, Row<double>* sums) {
            VEXIL_INDEPENDENT
            for (size_t i = 0; i < width; ++i) {
              const double x = data[offset + i] - center[i];
              sums[0][i] += x;
              sums[1][i] += x * x;
            }
          },
          [&](size_t c, const double* sums) {
            const double x = sums[0] / count;
            mean[c] = static_cast<float>(first(c) + x);
            var[c] = static_cast<float>(std::max(sums[1] / count - x * x, 0.0));
          });
    }
    if (req == kNullOp) return;
    strip.SetAll(center, [&](size_t c) { return mean[c]; });
    strip.SetAll(slope, slope_of);
    strip.SetAll(shift, [&](size_t c) { return beta[c % scales]; });
    WithSaver(req, [&](auto saver) {
      strip.ForEachRow([&](size_t offset, size_t width) {
        VEXIL_INDEPENDENT
        for (size_t i = 0; i < width; ++i) {
          saver.Apply(result[offset + i], (data[offset + i] - center[i]) * slope[i] + shift[i]);
        }
      });
    });
  });
}

void Normalization::Backward(bool measured, const TBlob& out_grad, const Blobs& in_data,
                             const OpReqType* req, const Blobs& in_grad, float* space) const {
  const float* const data = in_data[kData].dptr<float>();
  const float* const gamma = in_data[kGamma].dptr<float>();
  const float* const head = out_grad.dptr<float>();
  float* const grad = in_grad[kData].dptr<float>();
  float *const gamma_grad = space, *const beta_grad = space + channels;
  const double count = static_cast<double>(images * positions);
  Strip::ForEach(*this, [&](const Strip& strip) {
    // The gradient of the data is slope * head + tilt * (data - center) + shift. The last two terms
    // come through the variance and the mean.
    alignas(64) Row<float> center, slope, tilt, shift;
    const auto inverse = [&](size_t c) { return 1 / std::sqrt(double{var[c]} + eps); };
    strip.SetAll(slope, [&](size_t c) { return gamma[c % scales] * inverse(c); });
    if (measured || req[kGamma] != kNullOp || req[kBeta] != kNullOp) {
      strip.SetAll(center, [&](size_t c) { return mean[c]; });
      strip.Sum<3>(
          [&](size_t offset, size_t width, Row<double>* sums) {
            VEXIL_INDEPENDENT
            for (size_t i = 0; i < width; ++i) {
              const double x = data[offset + i] - center[i], dy = head[offset + i];
              sums[0][i] += dy;
              sums[1][i] += dy * x;
              sums[2][i] += x;
            }
          },
          [&](size_t c, const double* sums) {
            const double scale = gamma[c % scales], root = inverse(c);
            beta_grad[c] = static_cast<float>(sums[0]);
            gamma_grad[c] = static_cast<float>(sums[1] * root);
            const double var_grad = -0.5 * scale * sums[1] * root * root * root;
            const double mean_grad = -scale * sums[0] * root - 2 * var_grad * sums[2] / count;
            strip.Set(tilt, c, 2 * var_grad / count);
            strip.Set(shift, c, mean_grad / count);
          });
    }
    if (req[kData] == kNullOp) return;
    WithSaver(req[kData], [&](auto saver) {
      strip.ForEachRow([&](size_t offset, size_t width) {
        if (measured) {
          VEXIL_INDEPENDENT
          for (size_t i = 0; i < width; ++i) {
            const float x = data[offset + i] - center[i];
            saver.Apply(grad[offset + i], slope[i] * head[offset + i] + tilt[i] * x + shift[i]);
          }
        } else {
          VEXIL_INDEPENDENT
          for (size_t i = 0; i < width; ++i) {
            saver.Apply(grad[offset + i], slope[i] * head[offset + i]);
          }
        }
      });
    });
  });
  const auto add_up = [&](NormalizationInputs input, const float* parts) {
    if (req[input] == kNullOp) return;
    const uint32_t columns = vexil::ToDimension(scales);
    vexil::Reduce<vexil::red::sum>(req[input] == kAddTo, TShape{1, columns},
                                   in_grad[input].dptr<float>(),
                                   TShape{vexil::ToDimension(channels / scales), columns}, parts);
  };
  add_up(kGamma, gamma_grad);
  add_up(kBeta, beta_grad);
}

}  // namespace op
}  // namespace quorvel
