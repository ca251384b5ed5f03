#include <kestro/parallel.h>

#include <algorithm>

#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

enum PadMode { kConstant, kEdge };

struct PadParam : public kestro::Parameter<PadParam> {
  int mode;
  TShape pad_width;
  double constant_value;
  KESTRO_DECLARE_PARAMETER(PadParam) {
    KESTRO_DECLARE_FIELD(mode)
        .add_enum("constant", kConstant)
        .add_enum("edge", kEdge)
        .describe(
            "Padding type to use. \"constant\" pads all values with a constant value, the value of "
            "which can be specified with the constant_value option. \"edge\" uses the boundary "
            "values of the array as padding.");
    KESTRO_DECLARE_FIELD(pad_width).describe(
        "A tuple of padding widths of length 2*r, where r is the rank of the input tensor, "
        "specifying number of values padded to the edges of each axis. (before_1, after_1, ... , "
        "before_N, after_N) unique pad widths for each axis.");
    KESTRO_DECLARE_FIELD(constant_value)
        .set_default(0)
        .describe(
            "This option is only used when mode is \"constant\". This value will be used as the "
            "padding value. Defaults to 0 if not specified.");
  }
};

/*! \brief The size of the data along an axis, and what is added at both ends. */
struct PaddedAxis {
  size_t size = 1, before = 0, after = 0;

  size_t padded() const { return before + size + after; }
  // The positions of the output to which position i of the data is the nearest.
  size_t Begin(size_t i) const { return i == 0 ? 0 : before + i; }
  size_t End(size_t i) const { return i + 1 == size ? padded() : before + i + 1; }
};

/*! \brief Images are volumes of depth 1. */
class PadOp : public Operator {
 public:
  PadOp(const PadParam& param, const TShape& data)
      : is_edge_(param.mode == kEdge),
        constant_(param.constant_value),
        volumes_(data.ProdShape(0, 2)) {
    const auto axis = [&](size_t i) {
      return PaddedAxis{data[i], param.pad_width[2 * i], param.pad_width[2 * i + 1]};
    };
    if (data.ndim() == 5) z_ = axis(2);
    y_ = axis(data.ndim() - 2);
    x_ = axis(data.ndim() - 1);
  }

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const float* const data = in_data[0].dptr<float>();
    float* const out = out_data[0].dptr<float>();
    if (req[0] == kAddTo) {
      Pad<vexil::sv::plusto>(data, out);
    } else if (req[0] != kNullOp) {
      Pad<vexil::sv::saveto>(data, out);
    }
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    const float* const padded_grad = out_grad[0].dptr<float>();
    float* const data_grad = in_grad[0].dptr<float>();
    ForEachRow([&](size_t in, size_t out, bool is_first, bool is_border) {
      if (is_border && !is_edge_) return;
      const float* const from = padded_grad + out;
      float* const to = data_grad + in;
      if (req[0] == kAddTo || (is_edge_ && !is_first)) {
        Save(vexil::sv::plusto(), from + x_.before, to);
      } else {
        Save(vexil::sv::saveto(), from + x_.before, to);
      }
      if (!is_edge_) return;
      for (size_t i = 0; i < x_.before; ++i) to[0] += from[i];
      for (size_t i = x_.before + x_.size; i < x_.padded(); ++i) to[x_.size - 1] += from[i];
    });
  }

 private:
  /*!
   * \brief Calls body(in, out, is_first, is_border) with the offsets of each row of the output and
   *  of the nearest row of the data.
   *
   * All calls for one row of the data follow each other on one thread.
   */
  template <typename F>
  void ForEachRow(F&& body) const {
    const size_t rows = volumes_ * z_.size * y_.size;
    kestro::ParallelForMeasured(rows, 1024 / (x_.size + 1) + 1, [&](size_t row, size_t end) {
      size_t y = row % y_.size, z = row / y_.size % z_.size, volume = row / y_.size / z_.size;
      for (; row < end; ++row) {
        bool is_first = true;
        for (size_t out_z = z_.Begin(z); out_z < z_.End(z); ++out_z) {
          for (size_t out_y = y_.Begin(y); out_y < y_.End(y); ++out_y, is_first = false) {
            const size_t out_row = (volume * z_.padded() + out_z) * y_.padded() + out_y;
            body(row * x_.size, out_row * x_.padded(), is_first,
                 out_z != z_.before + z || out_y != y_.before + y);
          }
        }
        if (++y == y_.size) y = 0, ++z;
        if (z == z_.size) z = 0, ++volume;
      }
    });
  }

  // Stores or adds as many elements as a row of the data has.
  void Save(vexil::sv::saveto, const float* from, float* to) const {
    std::copy_n(from, x_.size, to);
  }
  void Save(vexil::sv::plusto, const float* from, float* to) const {
    for (size_t i = 0; i < x_.size; ++i) to[i] += from[i];
  }

  template <typename Saver>
  void Pad(const float* data, float* padded) const {
    const auto fill = [](float* to, size_t count, float value) {
      for (size_t i = 0; i < count; ++i) Saver::Apply(to[i], value);
    };
    ForEachRow([&](size_t in, size_t out, bool, bool is_border) {
      if (is_border && !is_edge_) return fill(padded + out, x_.padded(), constant_);
      const float* const from = data + in;
      float* const to = padded + out + x_.before;
      fill(padded + out, x_.before, is_edge_ ? from[0] : constant_);
      Save(Saver(), from, to);
      fill(to + x_.size, x_.after, is_edge_ ? from[x_.size - 1] : constant_);
    });
  }

  const bool is_edge_;
  const float constant_;
  const size_t volumes_;
  PaddedAxis z_, y_, x_;
};

class PadProp : public MovesElements<Float32Only<LayerProperty<PadProp, PadParam>>> {
 public:
  std::string TypeString() const override { return "Pad"; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 1U) << "Can only be one input to symbol.";
    TShape shape = in_shape->at(0);
    if (shape.ndim() == 0) return false;
    CHECK_GE(param_.pad_width.ndim(), 2 * shape.ndim())
        << "pad_width should hold two widths for each axis of " << shape;
    bool is_complete = true;
    for (uint32_t i = 0; i < shape.ndim(); ++i) {
      const uint32_t before = param_.pad_width[2 * i], after = param_.pad_width[2 * i + 1];
      CHECK_LT(std::max(before, after), 1U << 31)
          << "pad_width should not be negative or as large as 2^31";
      if (shape[i] != 0) {
        shape[i] = vexil::ToDimension(uint64_t{shape[i]} + before + after);
      } else if (before + after != 0) {
        is_complete = false;  // an array that is empty here must not yield an empty output
      }
    }
    out_shape->assign(1, shape);
    return is_complete;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    const TShape &data = in_shape[0], &widths = param_.pad_width;
    if ((data.ndim() != 4 && data.ndim() != 5) ||
        std::count(widths.begin(), widths.begin() + 4, 0) != 4) {
      LOG(FATAL) << "Only 4d or 5d input tensors with padding applied to dimensions > 1 is "
                    "currently implemented.";
    }
    return new PadOp(param_, data);
  }
};

REGISTER_LAYER("Pad", PadProp)
    .describe("Pad an array.\n\nOnly supports 4-D and 5-D input array.\n\n" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "An n-dimensional input tensor.")
    .add_arguments(PadParam::__MANAGER__()->GetFieldInfo());

ZORBEL_REGISTER_OP("Pad").add_alias("pad");

}  // namespace
}  // namespace op
}  // namespace quorvel
