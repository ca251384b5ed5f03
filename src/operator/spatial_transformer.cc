/*
 * Warps each image of a batch by its own affine transform and samples the result bilinearly.
 * Forward builds a regular grid over the target, maps it through the six values in loc to source
 * positions, and samples the data there. Both grids are outputs of the operator, so Backward can
 * reuse them without computing them again. It runs the chain in reverse: from output gradient to
 * data, then to the source grid, and from there to loc.
 */
#include "operator/common/sampling_property.h"
#include "operator/kernel/affine_grid.h"
#include "operator/kernel/sample.h"

namespace quorvel {
namespace op {
namespace {

// With a single choice here and in Sampling, the operator does not branch on either parameter.
enum Transform { kAffine };
enum Sampling { kBilinear };

struct SpatialTransformerParam : public kestro::Parameter<SpatialTransformerParam> {
  TShape target_shape;
  int transform_type;
  int sampler_type;
  KESTRO_DECLARE_PARAMETER(SpatialTransformerParam) {
    KESTRO_DECLARE_FIELD(target_shape)
        .set_default({0, 0})
        .describe("output shape(h, w) of spatial transformer: (y, x)");
    KESTRO_DECLARE_FIELD(transform_type)
        .add_enum("affine", kAffine)
        .describe("transformation type");
    KESTRO_DECLARE_FIELD(sampler_type).add_enum("bilinear", kBilinear).describe("sampling type");
  }
};

enum Inputs { kData, kLoc };
enum Outputs { kOut, kGridDst, kGridSrc };

template <typename T>
class SpatialTransformerOp : public Operator {
 public:
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const TShape& shape = out_data[kOut].shape_;
    T* const target = out_data[kGridDst].dptr<T>();
    // Spreads the indexes evenly over -1 to 1: with a last index of 4 they map to -1, -0.5, 0, 0.5
    // and 1.
    MakeTargetGrid(
        shape[2], shape[3], [](size_t i, size_t last) { return -1 + 2.0 * i / last; }, target);
    // Needs the target grid filled by the call above, and must itself finish before the sampler
    // reads the source grid.
    TransformGrid(shape[0], shape.ProdShape(2, 4), in_data[kLoc].dptr<T>(), target, false,
                  out_data[kGridSrc].dptr<T>());
    const Sampler<T> sampler(in_data[kData], out_data[kGridSrc], BeforeImage::kExtrapolated);
    sampler.Forward(req[kOut], out_data[kOut].dptr<T>());
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const TBlob& grid = out_data[kGridSrc];
    // Must be set up just as in Forward, or the gradient would belong to a different sampling.
    const Sampler<T> sampler(in_data[kData], grid, BeforeImage::kExtrapolated);
    sampler.DataGradient(out_grad[kOut].dptr<T>(), req[kData], in_grad[kData].dptr<T>());
    // The rest serves loc alone, so the scratch space is not touched when loc needs no gradient.
    if (req[kLoc] == kNullOp) return;
    T* const grid_grad = ctx.requested[0].get_space<T>(grid.Size());
    // Scratch memory holds leftovers, so the gradient is written and not added, whatever the
    // request for loc is. That request takes effect in the next step.
    sampler.GridGradient(out_grad[kOut].dptr<T>(), kWriteTo, grid_grad);
    TransformGridBackward(grid.shape_[0], grid.shape_[2], grid_grad, out_data[kGridDst].dptr<T>(),
                          req[kLoc] == kAddTo, in_grad[kLoc].dptr<T>());
  }
};

class SpatialTransformerProp
    : public SamplingProperty<SpatialTransformerProp, SpatialTransformerParam> {
 public:
  std::string TypeString() const override { return "SpatialTransformer"; }
  std::vector<std::string> ListArguments() const override { return {"data", "loc"}; }
  std::vector<std::string> ListOutputs() const override {
    return {"output", "grid_dst", "grid_src"};
  }

  void Init(const KwArgs& kwargs) override {
    param_.Init(kwargs);
    // InferShape reads the first two entries as height and width.
    CHECK_GE(param_.target_shape.ndim(), 2U) << "incorrect target_shape: " << param_.target_shape;
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 2U) << "Input:[data, loc]";
    const TShape &dshape = (*in_shape)[kData], &lshape = (*in_shape)[kLoc];
    if (dshape.ndim() == 0) return false;
    CHECK_EQ(dshape.ndim(), 4U) << "input data should be 4D in batch-num_filter-y-x";
    if (lshape.ndim() == 0) return false;
    CHECK_EQ(lshape.ndim(), 2U);
    // A zero here is a dimension not known yet, so inference is put off and not failed.
    if (lshape[1] == 0) return false;
    // Six values make up the 2x3 matrix of an affine transform.
    CHECK_EQ(lshape[1], 6U) << "incorrect locolisation network shape[1], should be 6";
    const TShape& target = param_.target_shape;
    // For data of (8, 3, 28, 28) and a target of (14, 20) there are 280 positions: the output is
    // (8, 3, 14, 20) and the grids are (3, 280) and (8, 2, 280).
    const uint32_t positions = TargetPositions(target);
    *out_shape = {
        {dshape[0], dshape[1], target[0], target[1]}, {3, positions}, {dshape[0], 2, positions}};
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // Neither loc nor the sampled output is listed, because Backward reads neither of them.
    return {out_grad[kOut], out_data[kGridDst], out_data[kGridSrc], in_data[kData]};
  }
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    // Holds the gradient of the source grid in Backward.
    return {ResourceRequest::kTempSpace};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
      // Each image has its own transform, so both inputs need the same batch size.
      CHECK_EQ(in_shape[kLoc][0], in_shape[kData][0])
          << "TBlob.get_with_shape: new and old shape do not match total elements";
      // Half precision is refused at run time; the constexpr branch also keeps the operator from
      // being instantiated for it.
      if constexpr (std::is_same_v<decltype(type), vexil::half_t>) {
        LOG(FATAL) << "Not implmented!";
      } else {
        return new SpatialTransformerOp<decltype(type)>();
      }
    });
  }
};

REGISTER_LAYER("SpatialTransformer", SpatialTransformerProp)
    .describe("Apply spatial transformer to input feature map.")
    .add_argument("data", "Symbol", "Input data to the SpatialTransformerOp.")
    .add_argument("loc", "Symbol",
                  "localisation net, the output dim should be 6 when transform_type is affine. You "
                  "shold initialize the weight and bias with identity tranform.")
    .add_arguments(SpatialTransformerParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
