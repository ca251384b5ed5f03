/*
 * Makes grids of sampling positions, with x and y in separate channels and -1 to 1 spanning each
 * axis. The affine operator maps one regular grid by a matrix for each image, while the warp
 * operator shifts pixel positions by a flow and then normalizes them. Both write their regular
 * grid to a second output in Forward, but only the affine Backward reads it again. The property
 * class infers the two output shapes from the transformation type and makes the matching operator.
 */
#include <algorithm>

#include "operator/common/sampling_property.h"
#include "operator/kernel/affine_grid.h"

namespace quorvel {
namespace op {
namespace {

enum Transform { kAffine, kWarp };

struct GridGeneratorParam : public kestro::Parameter<GridGeneratorParam> {
  int transform_type;
  TShape target_shape;
  KESTRO_DECLARE_PARAMETER(GridGeneratorParam) {
    KESTRO_DECLARE_FIELD(transform_type)
        .add_enum("affine", kAffine)
        .add_enum("warp", kWarp)
        .describe(
            "transformation type\n"
            "    if transformation type is affine, data is affine matrix : (batch, 6)\n"
            "    if transformation type is warp, data is optical flow : (batch, 2, h, w)");
    KESTRO_DECLARE_FIELD(target_shape)
        .set_default({0, 0})
        .describe(
            "if transformation type is affine, the operator need a target_shape : (H, W)\n"
            "    if transofrmation type is warp, the operator will ignore target_shape");
  }
};

enum Inputs { kData };
// The regular grid has no batch dimension: one copy serves all images.
enum Outputs { kOut, kGridDst };

/*! \brief Maps the regular grid by a matrix for each image. */
class AffineGridOp : public Operator {
 public:
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const TShape& shape = out_data[kOut].shape_;
    float* const target = out_data[kGridDst].dptr<float>();
    // The lambda spreads the indices 0 to last evenly over -1 to 1: for last = 4 they become -1,
    // -0.5, 0, 0.5 and 1.
    MakeTargetGrid(
        shape[2], shape[3], [](size_t i, size_t last) { return -1 + i * float(2.0 / last); },
        target);
    // Tested only after the grid is made, because Backward reads the grid even if the output was
    // not wanted.
    if (req[kOut] == kNullOp) return;
    // ProdShape(2, 4) is height times width, so an output of shape (8, 2, 4, 5) has 8 images of 20
    // positions.
    TransformGrid(shape[0], shape.ProdShape(2, 4), in_data[kData].dptr<float>(), target,
                  req[kOut] == kAddTo, out_data[kOut].dptr<float>());
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    if (req[kData] == kNullOp) return;
    const TShape& shape = out_grad[kOut].shape_;
    // The positions are linear in the matrix, so the gradient needs the regular grid but not the
    // matrix itself.
    TransformGridBackward(shape[0], shape.ProdShape(2, 4), out_grad[kOut].dptr<float>(),
                          out_data[kGridDst].dptr<float>(), req[kData] == kAddTo,
                          in_grad[kData].dptr<float>());
  }
};

/*! \brief Moves each position of the regular grid by a flow, which is given in pixels. */
class WarpGridOp : public Operator {
 public:
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const size_t height = in_data[kData].shape_[2], width = in_data[kData].shape_[3];
    float* const pixels = out_data[kGridDst].dptr<float>();
    // The first row of x positions is finished before the parallel loop, whose threads copy from
    // it.
    for (size_t x = 0; x < width; ++x) pixels[x] = x;
    kestro::ParallelForMeasured(height, 8, [&](size_t y, size_t end) {
      for (; y < end; ++y) {
        // Row 0 is skipped, as it is the source of the copies and would be copied onto itself
        // while others read it.
        if (y > 0) std::copy_n(pixels, width, pixels + y * width);
        // The y positions follow the height rows of x positions. For height 2 and width 3 the grid
        // is 0 1 2 0 1 2, then 0 0 0 1 1 1.
        std::fill_n(pixels + (height + y) * width, width, float(y));
      }
    });
    MapGrids(in_data[kData], req[kOut], out_data[kOut], [=](float flow, size_t i, float radius) {
      // For width 5 the radius is 2: pixel 4 without flow gives 4 / 2 - 1 = 1, and pixel 1 with a
      // flow of 1 gives 0.
      const float coordinate = (flow + pixels[i]) / radius - 1;
      // An axis of one pixel has radius 0; its position is fixed at -1 and the quotient is
      // discarded.
      return radius == 0 ? -1 : coordinate;
    });
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // The derivative of flow / radius is 1 / radius. On an axis of one pixel Forward gives a
    // constant, so the gradient there is 0.
    MapGrids(out_grad[kOut], req[kData], in_grad[kData],
             [](float head, size_t i, float radius) { return radius == 0 ? 0 : head / radius; });
  }

 private:
  /*!
   * \brief out = map(in, offset in the grid of its image, pixels from the middle of its axis to the
   *  end) for arrays (N, 2, H, W).
   */
  template <typename F>
  static void MapGrids(const TBlob& in, OpReqType req, const TBlob& out, const F& map) {
    if (req == kNullOp) return;
    const size_t height = in.shape_[2], width = in.shape_[3];
    const float* const source = in.dptr<float>();
    float* const result = out.dptr<float>();
    // The loop runs over the rows of all images and both channels, N * 2 * H in number, and each
    // row is written by one thread.
    kestro::ParallelForMeasured(in.shape_.ProdShape(0, 3), 8, [=](size_t row, size_t end) {
      for (; row < end; ++row) {
        // The row within its image, over both channels. For height 4, row 13 gives 5, which is row
        // 1 of the y channel, so the radius comes from the height: 1.5.
        const size_t in_grid = row % (2 * height);
        const float radius = (float(in_grid < height ? width : height) - 1.0) / 2;
        for (size_t x = 0, i = row * width; x < width; ++x, ++i) {
          // Both channels of pixels lie in one array, so this offset finds x positions for the
          // first channel and y positions for the second.
          const float value = map(source[i], in_grid * width + x, radius);
          result[i] = req == kAddTo ? result[i] + value : value;
        }
      }
    });
  }
};

class GridGeneratorProp : public SamplingProperty<GridGeneratorProp, GridGeneratorParam> {
 public:
  std::string TypeString() const override { return "GridGenerator"; }
  std::vector<std::string> ListOutputs() const override { return {"output", "grid_dst"}; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 1U) << "Input:[data]";
    const TShape &lshape = (*in_shape)[kData], &target = param_.target_shape;
    if (lshape.ndim() == 0) return false;
    if (param_.transform_type == kAffine) {
      CHECK_EQ(lshape.ndim(), 2U) << "if transform_type is affine, data is affine matrix"
                                     "affine matrix should be 2D in batch-num_hidden";
      // A dimension of 0 means not known yet, so inference reports itself incomplete instead of
      // failing the check below.
      if (lshape[1] == 0) return false;
      CHECK_EQ(lshape[1], 6U) << "incorrect data shape[1], should be 6";
      const uint32_t positions = TargetPositions(target);
      *out_shape = {{lshape[0], 2, target[0], target[1]}, {3, positions}};
    } else {
      CHECK_EQ(lshape.ndim(), 4U) << "if transform_type is warp, data is optical flow"
                                     "optical flow should be 4D in batch-num_hidden-y-x";
      if (lshape[1] == 0) return false;
      CHECK_EQ(lshape[1], 2U) << "incorrect data shape[1], should be 2";
      *out_shape = {lshape, {2, lshape[2], lshape[3]}};
    }
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // The warp gradient depends on neither the flow nor the grid, only on the size of each axis,
    // which the gradient's own shape tells.
    if (param_.transform_type == kWarp) return {out_grad[kOut]};
    return {out_grad[kOut], out_data[kGridDst]};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // Both operators read and write their blobs as float, without a type switch.
    if (dtype != vexil::kFloat32) LOG(FATAL) << "Other DTypes are not supported!";
    if (param_.transform_type == kWarp) return new WarpGridOp();
    return new AffineGridOp();
  }
};

REGISTER_LAYER("GridGenerator", GridGeneratorProp)
    .describe("generate sampling grid for bilinear sampling.")
    .add_argument("data", "Symbol", "Input data to the GridGeneratorOp.")
    .add_arguments(GridGeneratorParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
