#include <vexil/map.h>
#include <vexil/math.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct ROIPoolingParam : public kestro::Parameter<ROIPoolingParam> {
  TShape pooled_size;
  float spatial_scale;
  KESTRO_DECLARE_PARAMETER(ROIPoolingParam) {
    KESTRO_DECLARE_FIELD(pooled_size).set_ndim(2).set_nonzero().describe("fix pooled size: (h, w)");
    KESTRO_DECLARE_FIELD(spatial_scale)
        .set_range(0.0f, 1.0f)
        .describe(
            "Ratio of input feature map height (or w) to raw image height (or w). "
            "Equals the reciprocal of total stride in convolutional layers");
  }
};

enum Inputs { kData, kBox };
enum Outputs { kOut, kMaxIdx };

/*! \brief Numbers in a row of regions: the image and the coordinates x1, y1, x2, y2. */
constexpr size_t kRegionSize = 5;

/*! \brief Where a region lies along one axis of its image, and how it is cut into bins. */
template <typename T>
class Extent {
 public:
  Extent(T from, T to, float scale, int64_t size, int64_t bins)
      : first_(Cell(from, scale)),
        last_(Cell(to, scale)),
        size_(size),
        bin_(T(std::max<int64_t>(last_ - first_ + 1, 1)) / T(bins)) {}

  /*! \brief The cells of a bin that lie in the image. */
  int64_t Begin(int64_t bin) const { return Clip(std::floor(vexil::Real<T>(T(bin) * bin_))); }
  int64_t End(int64_t bin) const { return Clip(std::ceil(vexil::Real<T>(T(bin + 1) * bin_))); }
  /*! \brief Whether a cell hands its value to a bin. In the gradient this decides. */
  bool Feeds(int64_t cell, int64_t bin) const {
    using Real = vexil::Real<T>;
    return first_ <= cell && cell <= last_ && std::floor(Real(T(cell - first_) / bin_)) <= bin &&
           bin < std::ceil(Real(T(cell - first_ + 1) / bin_));
  }

 private:
  /*! \brief The cell of a coordinate, moved closer where it would be too far out for integers. */
  static int64_t Cell(T coordinate, float scale) {
    constexpr double kFar = 1e9;
    const double cell = std::round(vexil::Real<T>(T(coordinate * scale)));
    return static_cast<int64_t>(cell > -kFar ? std::min(cell, kFar) : -kFar);
  }
  int64_t Clip(vexil::Real<T> offset) const {
    return std::clamp<int64_t>(first_ + vexil::Cast<int32_t>(offset), 0, size_);
  }

  const int64_t first_, last_, size_;
  const T bin_;
};

template <typename T>
class ROIPoolingOp : public Operator {
 public:
  explicit ROIPoolingOp(const ROIPoolingParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    CheckImages(in_data[kBox], in_data[kData].shape_[0]);
    switch (req[kOut]) {
      case kNullOp:
        return ROIPoolForward<Skip>(in_data, out_data);
      case kAddTo:
        return ROIPoolForward<vexil::sv::plusto>(in_data, out_data);
      default:
        return ROIPoolForward<vexil::sv::saveto>(in_data, out_data);
    }
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    for (int input : {kData, kBox}) {
      CHECK_NE(req[input], kWriteInplace) << "ROIPooling: Backward doesn't support kWriteInplace.";
    }
    const TBlob& grad = in_grad[kData];
    CheckImages(in_data[kBox], grad.shape_[0]);
    if (req[kData] == kAddTo) {
      const size_t size = grad.Size();
      T* const sums = ctx.requested[0].get_space<T>(size);
      Route(out_grad[kOut], in_data[kBox], out_data[kMaxIdx], grad.shape_, sums);
      vexil::Map<vexil::op::identity>(true, size, grad.dptr<T>(), sums);
    } else if (req[kData] != kNullOp) {
      Route(out_grad[kOut], in_data[kBox], out_data[kMaxIdx], grad.shape_, grad.dptr<T>());
    }
    // The regions have no gradient.
    if (req[kBox] != kNullOp && req[kBox] != kAddTo) {
      std::fill_n(in_grad[kBox].dptr<T>(), in_grad[kBox].Size(), T(0));
    }
  }

 private:
  struct Skip {
    static void Apply(T& target, T value) {}
  };

  /*! \brief Refuses regions on images that don't exist. Fractions of a number are cut off. */
  static void CheckImages(const TBlob& rois, uint32_t batch_size) {
    const T* const regions = rois.dptr<T>();
    for (size_t i = 0; i < rois.Size(); i += kRegionSize) {
      const double roi_batch_ind = std::trunc(static_cast<double>(regions[i]));
      CHECK(roi_batch_ind >= 0 && roi_batch_ind < batch_size)
          << "a region lies on image " << roi_batch_ind << " of a batch of " << batch_size;
    }
  }

  Extent<T> Rows(const T* region, const TShape& shape) const {
    return {region[2], region[4], param_.spatial_scale, shape[2], param_.pooled_size[0]};
  }
  Extent<T> Columns(const T* region, const TShape& shape) const {
    return {region[1], region[3], param_.spatial_scale, shape[3], param_.pooled_size[1]};
  }

  template <typename Saver>
  void ROIPoolForward(const Blobs& in_data, const Blobs& out_data) const {
    const TShape& shape = in_data[kData].shape_;
    const int64_t width = shape[3], plane = shape.ProdShape(2, 4);
    const size_t channels = shape[1], bins = param_.pooled_size.Size();
    kestro::ParallelForMeasured(
        out_data[kOut].shape_.ProdShape(0, 2), 1, [&](size_t i, size_t end) {
          for (; i < end; ++i) {
            const T* const region = in_data[kBox].dptr<T>() + i / channels * kRegionSize;
            const Extent<T> rows = Rows(region, shape), columns = Columns(region, shape);
            const T* const image =
                in_data[kData].dptr<T>() +
                (static_cast<size_t>(region[0]) * channels + i % channels) * plane;
            T* out = out_data[kOut].dptr<T>() + i * bins;
            T* max_idx = out_data[kMaxIdx].dptr<T>() + i * bins;
            ForEachBin([&](int64_t y, int64_t x) {
              const int64_t left = columns.Begin(x), right = columns.End(x);
              const int64_t top = rows.Begin(y), bottom = rows.End(y);
              T maximum = T(std::numeric_limits<float>::lowest());
              int64_t index = -1;
              for (int64_t row = top * width; row < bottom * width; row += width) {
                for (int64_t cell = row + left; cell < row + right; ++cell) {
                  if (image[cell] > maximum) maximum = image[index = cell];
                }
              }
              Saver::Apply(*out++, top < bottom && left < right ? maximum : T(0));
              *max_idx++ = T(index);
            });
          }
        });
  }

  /*! \brief Hands the gradient of each maximum to the cell that it came from. */
  void Route(const TBlob& out_grad, const TBlob& rois, const TBlob& max_idx, const TShape& shape,
             T* in_grad) const {
    const int64_t width = shape[3], plane = shape.ProdShape(2, 4);
    const size_t channels = shape[1], bins = param_.pooled_size.Size();
    kestro::ParallelForMeasured(shape.ProdShape(0, 2), 1, [&](size_t i, size_t end) {
      for (; i < end; ++i) {
        T* const grad = in_grad + i * plane;
        std::fill_n(grad, plane, T(0));
        for (size_t r = 0; r < rois.shape_[0]; ++r) {
          const T* const region = rois.dptr<T>() + r * kRegionSize;
          if (static_cast<size_t>(region[0]) != i / channels) continue;
          const Extent<T> rows = Rows(region, shape), columns = Columns(region, shape);
          size_t bin = (r * channels + i % channels) * bins;
          ForEachBin([&](int64_t y, int64_t x) {
            const double index = max_idx.dptr<T>()[bin];
            const T value = out_grad.dptr<T>()[bin++];
            if (!(0 <= index && index < plane)) return;
            const int64_t cell = static_cast<int64_t>(index);
            if (rows.Feeds(cell / width, y) && columns.Feeds(cell % width, x)) grad[cell] += value;
          });
        }
      }
    });
  }

  template <typename F>
  void ForEachBin(const F& body) const {
    for (int64_t y = 0; y < param_.pooled_size[0]; ++y) {
      for (int64_t x = 0; x < param_.pooled_size[1]; ++x) body(y, x);
    }
  }

  const ROIPoolingParam param_;
};

class ROIPoolingProp : public LayerProperty<ROIPoolingProp, ROIPoolingParam> {
 public:
  std::string TypeString() const override { return "ROIPooling"; }
  std::vector<std::string> ListArguments() const override { return {"data", "rois"}; }
  std::vector<std::string> ListOutputs() const override { return {"output", "maxidx"}; }
  int NumVisibleOutputs() const override { return 1; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 2U) << "Input:[data, rois]";
    const TShape dshape = in_shape->at(kData), bshape = in_shape->at(kBox);
    CHECK_EQ(dshape.ndim(), 4U) << "data should be a 4D tensor";
    CHECK_EQ(bshape.ndim(), 2U) << "bbox should be a 2D tensor of shape [batch, 5]";
    if (bshape[1] == 0) return false;
    CHECK_EQ(bshape[1], kRegionSize) << "bbox should be a 2D tensor of shape [batch, 5]";
    out_shape->assign(2, {bshape[0], dshape[1], param_.pooled_size[0], param_.pooled_size[1]});
    return true;
  }

  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    const int dtype = in_type->at(kData);
    CHECK_EQ(dtype, (*in_type)[1]);
    CHECK_NE(dtype, -1) << "Input must have specified type";
    out_type->assign(2, dtype);
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[kOut], in_data[kBox], out_data[kMaxIdx]};
  }
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    return vexil::RealTypeFlagSwitch(
        dtype, [&](auto type) -> Operator* { return new ROIPoolingOp<decltype(type)>(param_); });
  }
};

REGISTER_LAYER("ROIPooling", ROIPoolingProp)
    .describe(
        "Performs region-of-interest pooling on inputs. Resize bounding box coordinates by "
        "spatial_scale and crop input feature maps accordingly. The cropped feature maps are "
        "pooled by max pooling to a fixed size output indicated by pooled_size. batch_size will "
        "change to the number of region bounding boxes after ROIPooling")
    .add_argument("data", "Symbol", "Input data to the pooling operator, a 4D Feature maps")
    .add_argument("rois", "Symbol",
                  "Bounding box coordinates, a 2D array of [[batch_index, x1, y1, x2, y2]]. "
                  "(x1, y1) and (x2, y2) are top left and down right corners of designated region "
                  "of interest. batch_index indicates the index of corresponding image in the "
                  "input data")
    .add_arguments(ROIPoolingParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
