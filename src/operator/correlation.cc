/*
 * Compares windows of data1 with displaced windows of data2, and gives the mean of the comparison
 * for each displacement as a channel of the output. CorrelationProp checks the settings and sizes
 * three outputs, two of them hidden. Forward copies the inputs into the hidden ones, padded and
 * with the channels last, and compares there; Backward reads the same copies instead of the
 * inputs, so Forward must have filled them. Geometry supplies both passes with the mapping between
 * windows, pixels and offsets, so a change to it affects both.
 */
#include <kestro/parallel.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct CorrelationParam : public kestro::Parameter<CorrelationParam> {
  uint32_t kernel_size;
  // Also the margin kept free around the windows of data1, so that displaced windows stay inside
  // the padded data2.
  uint32_t max_displacement;
  uint32_t stride1;
  // Step between displacements. It need not divide max_displacement: 5 with a step of 2 gives -4,
  // -2, 0, 2 and 4.
  uint32_t stride2;
  uint32_t pad_size;
  bool is_multiply;
  KESTRO_DECLARE_PARAMETER(CorrelationParam) {
    KESTRO_DECLARE_FIELD(kernel_size)
        .set_default(1)
        .describe("kernel size for Correlation must be an odd number");
    KESTRO_DECLARE_FIELD(max_displacement)
        .set_default(1)
        .describe("Max displacement of Correlation ");
    KESTRO_DECLARE_FIELD(stride1).set_default(1).describe("stride1 quantize data1 globally");
    KESTRO_DECLARE_FIELD(stride2).set_default(1).describe(
        "stride2 quantize data2 within the neighborhood centered around data1");
    KESTRO_DECLARE_FIELD(pad_size).set_default(0).describe("pad for Correlation");
    KESTRO_DECLARE_FIELD(is_multiply)
        .set_default(true)
        .describe("operation type is either multiplication or subduction");
  }
};

enum Inputs { kData1, kData2 };
/*! \brief The hidden outputs are the inputs with their padding, and with the channels last. */
enum Outputs { kOut, kTemp1, kTemp2 };

// How two values are compared. Slope<input>(own, other) is the derivative by that input's value.

struct Product {
  static float Map(float a, float b) { return a * b; }
  template <Inputs input>
  static float Slope(float own, float other) {
    return other;
  }
};
struct Distance {
  static float Map(float a, float b) { return std::abs(a - b); }
  template <Inputs input>
  static float Slope(float own, float other) {
    // Of equal values, that of data1 counts as the larger.
    if (input == kData1) return other <= own ? 1 : -1;
    return own <= other ? -1 : 1;
  }
};

/*! \brief Channels that are computed side by side, in vectors. */
constexpr int64_t kLanes = 16;

/*! \brief Where the windows lie. Coordinates count in the padded images. */
struct Geometry {
  Geometry(const CorrelationParam& param, int64_t channels, int64_t height, int64_t width)
      : kernel(param.kernel_size),
        margin(param.max_displacement),
        stride1(param.stride1),
        stride2(param.stride2),
        radius(margin / stride2),
        shifts(2 * radius + 1),
        channels(channels),
        height(height),
        width(width),
        top_height(Windows(height)),
        top_width(Windows(width)) {}

  /*! \brief The first coordinate of window i, along either axis. */
  int64_t Start(int64_t i) const { return margin + i * stride1; }
  /*! \brief How far displacement d moves the window in data2. */
  int64_t Shift(int64_t d) const { return (d - radius) * stride2; }
  /*! \brief The windows [first, second) of an axis with `count` that hold a coordinate. */
  std::pair<int64_t, int64_t> Covering(int64_t at, int64_t count) const {
    // Counts the windows that start at `by` or before. Those that hold `at` start after at -
    // kernel and no later than `at`. With a margin of 2, a stride1 of 2, a kernel of 3 and 2
    // windows, starting at 2 and 4, the coordinate 6 gives [1, 2).
    const auto begun = [&](int64_t by) {
      // Integer division rounds towards zero, so without the test against margin a `by` just below
      // it would count one window: (1 - 2) / 2 + 1 = 1.
      return by < margin ? 0 : std::min(count, (by - margin) / stride1 + 1);
    };
    return {begun(at - kernel), begun(at)};
  }
  /*! \brief The offset of a pixel in a padded copy. */
  int64_t Pixel(int64_t image, int64_t y, int64_t x) const {
    return ((image * height + y) * width + x) * channels;
  }
  /*! \brief The offset of a row of the output. */
  int64_t TopRow(int64_t image, int64_t dy, int64_t dx, int64_t i) const {
    // Displacements form the channels, dy before dx: with 5 shifts, dy 1 and dx 3 lie in channel
    // 8.
    return (((image * shifts + dy) * shifts + dx) * top_height + i) * top_width;
  }
  float WindowSize() const { return kernel * kernel * channels; }

  // Members are initialised in this order, and Windows reads margin, kernel and stride1, so these
  // must stay ahead of top_height and top_width.
  const int64_t kernel, margin, stride1, stride2, radius, shifts;
  const int64_t channels, height, width, top_height, top_width;

 private:
  int64_t Windows(int64_t extent) const {
    // The room is the number of possible starts. An extent of 10, a margin of 2 and a kernel of 3
    // leave 4, from 2 to 5; a stride1 of 2 uses 2 and 4. A stride1 of 0 yields no windows, which
    // InferShape refuses, instead of a division by zero.
    const int64_t room = extent - 2 * margin - (kernel - 1);
    return room < 1 || stride1 == 0 ? 0 : (room - 1) / stride1 + 1;
  }
};

template <typename Compare>
class CorrelationOp : public Operator {
 public:
  explicit CorrelationOp(const CorrelationParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const Geometry g = GeometryOf(out_data[kTemp1]);
    // The copies are made even if the output is not wanted, because Backward depends on them.
    AddPad(g, in_data[kData1], out_data[kTemp1].dptr<float>());
    AddPad(g, in_data[kData2], out_data[kTemp2].dptr<float>());
    if (req[kOut] == kNullOp) return;
    const float *const a = out_data[kTemp1].dptr<float>(), *b = out_data[kTemp2].dptr<float>();
    float* const out = out_data[kOut].dptr<float>();
    const bool add = req[kOut] == kAddTo;
    const size_t rows = in_data[kData1].shape_[0] * g.top_height * g.shifts;
    kestro::ParallelForMeasured(rows, 1, [&](int64_t row, int64_t end) {
      for (; row < end; ++row) {
        // A row of work is one image, one row of windows and one dy, with dy changing fastest. It
        // writes output rows of its own dy and i, so threads do not meet.
        const int64_t dy = row % g.shifts, i = row / g.shifts % g.top_height;
        const int64_t image = row / g.shifts / g.top_height, y = g.Start(i);
        for (int64_t j = 0; j < g.top_width; ++j) {
          const float* const window = a + g.Pixel(image, y, g.Start(j));
          const float* const level = b + g.Pixel(image, y + g.Shift(dy), g.Start(j));
          for (int64_t dx = 0; dx < g.shifts; ++dx) {
            const float mean = Sum(g, window, level + g.Shift(dx) * g.channels) / g.WindowSize();
            float& result = out[g.TopRow(image, dy, dx, i) + j];
            result = add ? result + mean : mean;
          }
        }
      }
    });
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const TBlob &a = out_data[kTemp1], &b = out_data[kTemp2];
    Gradient<kData1>(out_grad[kOut].dptr<float>(), a, b, req[kData1], in_grad[kData1]);
    Gradient<kData2>(out_grad[kOut].dptr<float>(), b, a, req[kData2], in_grad[kData2]);
  }

 private:
  Geometry GeometryOf(const TBlob& padded) const {
    return Geometry(param_, padded.shape_[3], padded.shape_[1], padded.shape_[2]);
  }

  void AddPad(const Geometry& g, const TBlob& data, float* padded) const {
    const int64_t pad = param_.pad_size, height = data.shape_[2], width = data.shape_[3];
    kestro::ParallelForMeasured(data.shape_[0] * g.height, 1, [&](int64_t row, int64_t end) {
      for (; row < end; ++row) {
        const int64_t image = row / g.height, y = row % g.height - pad;
        // Here row counts through the images, which Pixel permits: image * height + y is the same
        // number. Rows and edges of padding keep these zeros.
        std::fill_n(padded + g.Pixel(0, row, 0), g.width * g.channels, 0.0f);
        if (y < 0 || y >= height) continue;
        // Points at channel 0 of this row; channel c lies c * height * width further on, as the
        // inputs have their channels before the axes of the image.
        const float* const in = data.dptr<float>() + (image * g.channels * height + y) * width;
        float* const out = padded + g.Pixel(0, row, pad);
        // So few channels at a time that their rows stay in the cache together.
        for (int64_t first = 0; first < g.channels; first += 8) {
          const int64_t last = std::min(first + 8, g.channels);
          for (int64_t x = 0; x < width; ++x) {
            for (int64_t c = first; c < last; ++c) {
              out[x * g.channels + c] = in[c * height * width + x];
            }
          }
        }
      }
    });
  }

  /*! \brief Compares two windows, each of whose rows is one run of values. */
  static float Sum(const Geometry& g, const float* a, const float* b) {
    // A kernel of 3 with 7 channels gives runs of 21 values: 16 go through the lanes and 5 into
    // rest.
    const int64_t length = g.kernel * g.channels, whole = length - length % kLanes;
    float lanes[kLanes] = {}, rest = 0;
    for (int64_t y = 0; y < g.kernel; ++y) {
      const int64_t row = g.Pixel(0, y, 0);
      for (int64_t i = row; i < row + whole; i += kLanes) {
#pragma GCC unroll 1
        for (int64_t k = 0; k < kLanes; ++k) lanes[k] += Compare::Map(a[i + k], b[i + k]);
      }
      for (int64_t i = row + whole; i < row + length; ++i) rest += Compare::Map(a[i], b[i]);
    }
    // Folds 16 lanes into 8, then 4, then one sum. The numbers assume that kLanes is 16. Another
    // order of adding could round differently.
    for (int64_t k = 0; k < 8; ++k) lanes[k] += lanes[k + 8];
    for (int64_t k = 0; k < 4; ++k) lanes[k] += lanes[k + 4];
    return (lanes[0] + lanes[2]) + (lanes[1] + lanes[3]) + rest;
  }

  /*!
   * \brief The gradient of one input. Each of its pixels collects what comes from the pixels of the
   *  other input that it was compared with, so that no two threads write to the same place.
   */
  template <Inputs input>
  void Gradient(const float* heads, const TBlob& own, const TBlob& other, OpReqType req,
                const TBlob& grad) const {
    if (req == kNullOp) return;
    const Geometry g = GeometryOf(own);
    const int64_t pad = param_.pad_size, height = g.height - 2 * pad, width = g.width - 2 * pad;
    // The windows lie in data1: on the pixel itself, or on the one that it was compared with.
    const auto partner = [&](int64_t at, int64_t d) {
      // From data2 the way leads back: pixel 7 under a shift of 2 was compared with pixel 5 of
      // data1.
      return input == kData1 ? at + g.Shift(d) : at - g.Shift(d);
    };
    const auto covering = [&](int64_t at, int64_t d, int64_t count) {
      return g.Covering(input == kData1 ? at : partner(at, d), count);
    };
    std::vector<std::pair<int64_t, int64_t>> columns;
    // The ranges along x are the same for each row, so they are computed once, for the pixels that
    // are not padding.
    for (int64_t x = pad; x < pad + width; ++x) {
      for (int64_t dx = 0; dx < g.shifts; ++dx) columns.push_back(covering(x, dx, g.top_width));
    }
    const float *const own_data = own.dptr<float>(), *const other_data = other.dptr<float>();
    kestro::ParallelForMeasured(own.shape_[0] * height, 1, [&](int64_t row, int64_t end) {
      std::vector<float> sums(width * g.channels);
      for (; row < end; ++row) {
        const int64_t image = row / height, y = row % height + pad;
        std::fill(sums.begin(), sums.end(), 0.0f);
        for (int64_t dy = 0; dy < g.shifts; ++dy) {
          const auto [top, bottom] = covering(y, dy, g.top_height);
          for (int64_t x = 0; top < bottom && x < width; ++x) {
            for (int64_t dx = 0; dx < g.shifts; ++dx) {
              const auto [left, right] = columns[x * g.shifts + dx];
              // An empty range means that no window paired these pixels. The partner may then lie
              // outside the image, so this test and top < bottom must come before other_data is
              // read.
              if (left == right) continue;
              // The slope depends on the pair of pixels and not on the window, so the heads of the
              // windows that share the pair are added first and multiplied once.
              float head = 0;
              for (int64_t i = top; i < bottom; ++i) {
                for (int64_t j = left; j < right; ++j) {
                  head += heads[g.TopRow(image, dy, dx, i) + j];
                }
              }
              AddShare<input>(g.channels, head, own_data + g.Pixel(image, y, x + pad),
                              other_data + g.Pixel(image, partner(y, dy), partner(x + pad, dx)),
                              &sums[x * g.channels]);
            }
          }
        }
        for (int64_t c = 0; c < g.channels; ++c) {
          float* const out =
              grad.dptr<float>() + ((image * g.channels + c) * height + y - pad) * width;
          for (int64_t x = 0; x < width; ++x) {
            // Divides by the same count as the mean in Forward. In sums the channels come last,
            // while the gradient has a plane for each.
            out[x] = (req == kAddTo ? out[x] : 0) + sums[x * g.channels + c] / g.WindowSize();
          }
        }
      }
    });
  }

  template <Inputs input>
  static void AddShare(int64_t channels, float head, const float* own, const float* other,
                       float* __restrict sums) {
    for (int64_t c = 0; c < channels; ++c) {
      sums[c] += Compare::template Slope<input>(own[c], other[c]) * head;
    }
  }

  const CorrelationParam param_;
};

class CorrelationProp : public Float32OfAnyShape<LayerProperty<CorrelationProp, CorrelationParam>> {
 public:
  std::string TypeString() const override { return "Correlation"; }
  std::vector<std::string> ListArguments() const override { return {"data1", "data2"}; }
  std::vector<std::string> ListOutputs() const override { return {"output", "tmp1", "tmp2"}; }
  int NumVisibleOutputs() const override { return 1; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 2U) << "Input:[data1, data2]";
    const TShape &dshape1 = (*in_shape)[kData1], &dshape2 = (*in_shape)[kData2];
    CHECK_EQ(dshape1.ndim(), 4U) << "data should be a 4D tensor";
    CHECK_EQ(dshape2.ndim(), 4U) << "data should be a 4D tensor";
    CHECK_EQ(param_.kernel_size % 2, 1U) << "kernel size for Correlation must be an odd number";
    // Geometry divides by stride2 in its constructor, so this must come first.
    CHECK_GT(param_.stride2, 0U) << "stride2 must not be 0";
    AssignShape(in_shape, kData2, dshape1);
    if (dshape1[2] == 0 || dshape1[3] == 0) return false;

    const int64_t padding = 2 * int64_t{param_.pad_size};
    // Data of 48 by 64 with a pad_size and max_displacement of 20, a kernel of 1, stride1 1 and
    // stride2 2 is padded to 88 by 104. It gives 21 * 21 = 441 channels of 48 by 64.
    const Geometry g(param_, dshape1[1], dshape1[2] + padding, dshape1[3] + padding);
    constexpr const char* kNoRoom =
        "Correlation cannot be done with current settings."
        "Neighborhood and kernel don't fit in blob";
    CHECK_GE(g.top_width, 1) << kNoRoom;
    CHECK_GE(g.top_height, 1) << kNoRoom;
    using vexil::ToDimension;
    const TShape padded = {dshape1[0], ToDimension(g.height), ToDimension(g.width), dshape1[1]};
    const size_t shifts = ToDimension(g.shifts);
    *out_shape = {{dshape1[0], ToDimension(shifts * shifts), ToDimension(g.top_height),
                   ToDimension(g.top_width)},
                  padded,
                  padded};
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // The inputs are left out, since Gradient takes sizes and values from the padded copies.
    return {out_grad[kOut], out_data[kTemp1], out_data[kTemp2]};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // The comparison is a template argument, so the inner loops contain no test of is_multiply.
    if (param_.is_multiply) return new CorrelationOp<Product>(param_);
    return new CorrelationOp<Distance>(param_);
  }
};

REGISTER_LAYER("Correlation", CorrelationProp)
    .describe("Apply correlation to inputs")
    .add_argument("data1", "Symbol", "Input data1 to the correlation.")
    .add_argument("data2", "Symbol", "Input data2 to the correlation.")
    .add_arguments(CorrelationParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
