/*
 * Cuts one window of rows and columns out of 4D images, the same for every batch entry and
 * channel, and on the way back puts the gradient into that window. The window's size comes from
 * h_w or from the second input, its corner from offset or from centring. The property settles the
 * shapes and tries out the window before it makes the operator. The operator keeps only the
 * parameters and works out the corner anew in each pass, from the shapes of the blobs it is given.
 */
#include <vexil/view.h>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct CropParam : public kestro::Parameter<CropParam> {
  // Decides where the size comes from: with 1 it is h_w, with 2 it is the second input, and h_w is
  // then not looked at.
  int num_args;
  TShape offset;
  TShape h_w;
  bool center_crop;
  KESTRO_DECLARE_PARAMETER(CropParam) {
    KESTRO_DECLARE_FIELD(num_args).set_range(1, 3).describe(
        "Number of inputs for crop, if equals one, then we will use the h_wfor crop height and "
        "width, else if equals two, then we will use the heightand width of the second input "
        "symbol, we name crop_like here");
    KESTRO_DECLARE_FIELD(offset)
        .set_default(TShape{0, 0})
        .describe("crop offset coordinate: (y, x)");
    KESTRO_DECLARE_FIELD(h_w).set_default(TShape{0, 0}).describe("crop height and weight: (h, w)");
    KESTRO_DECLARE_FIELD(center_crop)
        .set_default(false)
        .describe(
            "If set to true, then it will use be the center_crop,or it will crop using the shape "
            "of crop_like");
  }
};

enum Inputs { kData, kCropLike };

vexil::Tensor<vexil::cpu, 4, float> Images(const TBlob& blob) {
  return blob.get<vexil::cpu, 4, float>();
}

/*! \brief The first row and column of the window, which must lie within the data. */
vexil::Shape<2> InferCropOfferset(const CropParam& param, const TShape& data_shape,
                                  const TShape& out_shape) {
  // The spare sizes below are unsigned, so both checks must come before the subtractions, which
  // would otherwise wrap round to a huge number.
  CHECK_GE(data_shape[2], out_shape[2])
      << "data_shape'height should be larger than that of out_shape";
  CHECK_GE(data_shape[3], out_shape[3])
      << "data_shape'weight should be larger than that of out_shape";
  const uint32_t spare_rows = data_shape[2] - out_shape[2];
  const uint32_t spare_columns = data_shape[3] - out_shape[3];
  // Centring ignores offset and rounds down: 7 rows cropped to 4 leave 3 spare, so the window
  // starts at row 1, with one row above it and two below.
  if (param.center_crop) return vexil::Shape2(spare_rows / 2, spare_columns / 2);
  CHECK_GE(param.offset.ndim(), 2U) << "offset should hold a row and a column";
  CHECK_GE(static_cast<int>(param.offset[0]), 0) << "offset[0] should be larger than 0";
  // Equality is allowed: with 7 rows and a window of 4, offset 3 takes rows 3 to 6, the last that
  // fit.
  CHECK_LE(param.offset[0], spare_rows)
      << "offset[0] should be less than the residual space of height";
  CHECK_GE(static_cast<int>(param.offset[1]), 0) << "offset[1] should be larger than 0";
  CHECK_LE(param.offset[1], spare_columns)
      << "offset[1] should be less than the residual space of width";
  return vexil::Shape2(param.offset[0], param.offset[1]);
}

class CropOp : public Operator {
 public:
  explicit CropOp(const CropParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    Assign(req[0], Images(out_data[0]), Window(in_data[kData], out_data[0].shape_));
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // Clearing comes first, because it covers the whole gradient and would wipe out the window if
    // it came later. It also gives the second input a gradient of zero, as only the shape of that
    // input matters. Under kAddTo the earlier sum must stay, and what lies outside the window adds
    // nothing to it.
    for (size_t i = 0; i < in_grad.size(); ++i) {
      if (req[i] != kAddTo) Assign(req[i], Images(in_grad[i]), 0.0f);
    }
    Assign(req[kData], Window(in_grad[kData], out_grad[0].shape_), Images(out_grad[0]));
  }

 private:
  // The result is a view into the blob, so that Forward can read from it and Backward can write
  // through it.
  vexil::expr::ViewExp<4, float> Window(const TBlob& data, const TShape& out) const {
    const vexil::Shape<2> offset = InferCropOfferset(param_, data.shape_, out);
    return vexil::expr::crop(Images(data), vexil::Shape2(out[2], out[3]), offset[0], offset[1]);
  }

  const CropParam param_;
};

class CropProp : public MovesElements<Float32OfAnyShape<LayerProperty<CropProp, CropParam>>> {
 public:
  std::string TypeString() const override { return "Crop"; }
  std::vector<std::string> ListArguments() const override {
    return NumberedNames("arg", param_.num_args);
  }
  /*! \brief Of crop_like, only the height and width count. */
  bool AcceptsEmptyInputs() const override { return true; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    const TShape& data_shape = in_shape->at(kData);
    if (data_shape.ndim() == 0) return false;
    CHECK_EQ(data_shape.ndim(), 4U) << "Input data should be 4D in batch-num_filter-y-x";
    if (param_.num_args == 1) {
      CheckSize(data_shape);
    } else if (param_.num_args == 2 && in_shape->at(kCropLike).ndim() != 0) {
      CHECK_EQ(in_shape->at(kCropLike).ndim(), 4U)
          << "crop_like should be 4D in batch-num_filter-y-x";
    } else {
      // Reached while the shape of the second input is not known yet, and for any num_args other
      // than 1 and 2.
      return false;
    }
    out_shape->assign(1, OutputShape(*in_shape));
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // The passes would refuse such a window too, but not on the caller's thread.
    if (in_shape[kData].ndim() != 0)
      InferCropOfferset(param_, in_shape[kData], OutputShape(in_shape));
    return new CropOp(param_);
  }

 private:
  void CheckSize(const TShape& data_shape) const {
    CHECK_GE(param_.h_w.ndim(), 2U) << "h_w should hold a height and a width";
    // The default h_w of 0 fails here, so a crop with one input has to set it.
    CHECK_GE(static_cast<int>(param_.h_w[0]), 1)
        << "the crop height(h_w[0]) should be larger than 1";
    // A height of 0 sets no upper limit, so that a partly known shape can still pass.
    if (data_shape[2] != 0) {
      CHECK_LE(param_.h_w[0], data_shape[2])
          << "the crop height(h_w[0]) should be less than the input data's height";
    }
    CHECK_GE(static_cast<int>(param_.h_w[1]), 1)
        << "the crop width(h_w[1]) should be larger than 1";
    if (data_shape[3] != 0) {
      CHECK_LE(param_.h_w[1], data_shape[3])
          << "the crop width(h_w[1]) should be less than the input data's width";
    }
  }

  // Takes batch and channels from the data: {8, 3, 7, 9} with h_w {4, 5} becomes {8, 3, 4, 5}.
  // Unless num_args is 1, the second shape must be there with its 4 axes, which InferShape checks.
  TShape OutputShape(const Shapes& in_shape) const {
    TShape out = in_shape[kData];
    for (int i : {2, 3}) out[i] = param_.num_args == 1 ? param_.h_w[i - 2] : in_shape[kCropLike][i];
    return out;
  }
};

REGISTER_LAYER("Crop", CropProp)
    .describe(
        "Crop the 2nd and 3rd dim of input data, with the corresponding size of h_w or with width "
        "and height of the second input symbol, i.e., with one input, we need h_w to specify the "
        "crop height and width, otherwise the second input symbol's size will be used")
    .add_argument(
        "data", "Symbol or Symbol[]",
        "Tensor or List of Tensors, the second input will be used as crop_like shape reference")
    .add_arguments(CropParam::__MANAGER__()->GetFieldInfo())
    .set_key_var_num_args("num_args");

}  // namespace
}  // namespace op
}  // namespace quorvel
