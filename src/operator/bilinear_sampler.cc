/*
 * Samples each image of a batch at the positions that its grid names, and computes gradients for
 * both the images and the grid. The output has the batch and channels of the data but the height
 * and width of the grid. The operator keeps nothing between the passes: each builds its sampler
 * from the two inputs, so Backward needs both of them again. InferShape works with shapes that are
 * partly unknown, and Make repeats or adds the checks that need the final ones.
 */
#include "operator/common/sampling_property.h"
#include "operator/kernel/sample.h"

namespace quorvel {
namespace op {
namespace {

struct BilinearSamplerParam : public kestro::Parameter<BilinearSamplerParam> {
  KESTRO_DECLARE_PARAMETER(BilinearSamplerParam) {}
};

enum Inputs { kData, kGrid };
/*! \brief Neither pass uses kTmp. */
enum Outputs { kOut, kTmp };

template <typename T>
class BilinearSamplerOp : public Operator {
 public:
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const Sampler<T> sampler(in_data[kData], in_data[kGrid], BeforeImage::kZeros);
    sampler.Forward(req[kOut], out_data[kOut].dptr<T>());
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // Must be built with the same arguments as in Forward, the treatment of positions outside the
    // image included; otherwise the gradients would belong to another function.
    const Sampler<T> sampler(in_data[kData], in_data[kGrid], BeforeImage::kZeros);
    sampler.DataGradient(out_grad[kOut].dptr<T>(), req[kData], in_grad[kData].dptr<T>());
    sampler.GridGradient(out_grad[kOut].dptr<T>(), req[kGrid], in_grad[kGrid].dptr<T>());
  }
};

class BilinearSamplerProp : public SamplingProperty<BilinearSamplerProp, BilinearSamplerParam> {
 public:
  std::string TypeString() const override { return "BilinearSampler"; }
  std::vector<std::string> ListArguments() const override { return {"data", "grid"}; }
  std::vector<std::string> ListOutputs() const override { return {"output", "tmp"}; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 2U) << "Input:[data, grid]";
    const TShape &dshape = (*in_shape)[kData], &lshape = (*in_shape)[kGrid];
    if (dshape.ndim() == 0) return false;
    CHECK_EQ(dshape.ndim(), 4U) << "input data should be 4D in batch-num_filter-y-x";
    if (lshape.ndim() == 0) return false;
    CHECK_EQ(lshape.ndim(), 4U) << "Sampler grid should be 4D in batch-2-y-x";
    // An extent of 0 is still unknown at this point and matches anything.
    if (dshape[0] != 0 && lshape[0] != 0) {
      CHECK_EQ(dshape[0], lshape[0]) << "each image needs a grid";
    }
    // The grid's second axis holds x and y; while its extent is unknown, inference has to be tried
    // again later.
    if (lshape[1] == 0) return false;
    // Data of (8, 3, 32, 32) and a grid of (8, 2, 10, 20) give an output of (8, 3, 10, 20) and a
    // kTmp of (8, 10, 20, 2).
    CHECK_EQ(lshape[1], 2U) << "incorrect grid shape[1], should be 2";
    *out_shape = {{dshape[0], dshape[1], lshape[2], lshape[3]},
                  {lshape[0], lshape[2], lshape[3], 2}};
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[kOut], in_data[kData], out_data[kTmp], in_data[kGrid]};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // By now an extent of 0 is a size.
    const TShape &dshape = in_shape[kData], &lshape = in_shape[kGrid];
    // InferShape skipped this comparison if either extent was 0. Now an empty batch of images with
    // a grid for 8 is refused.
    CHECK_EQ(dshape[0], lshape[0]) << "each image needs a grid";
    CHECK_GT(lshape[2], 0U) << "incorrect grid_shape: " << lshape[2];
    CHECK_GT(lshape[3], 0U) << "incorrect grid_shape: " << lshape[3];
    // One element type serves the data, the grid and the output, since the operator reads and
    // writes them all as T.
    return vexil::RealTypeFlagSwitch(
        dtype, [](auto type) -> Operator* { return new BilinearSamplerOp<decltype(type)>(); });
  }
};

REGISTER_LAYER("BilinearSampler", BilinearSamplerProp)
    .describe(
        "Apply bilinear sampling to input feature map\n"
        "    output[batch, channel, y_dst, x_dst] = G(data[batch, channel, y_src, x_src)\n"
        "    x_dst, y_dst enumerate all spatial locations in output\n"
        "    x_src = grid[batch, 0, y_dst, x_dst]\n"
        "    y_src = grid[batch, 1, y_dst, x_dst]\n"
        "    G() denotes the bilinear interpolation kernel\n"
        "The out-boundary points will be padded as zeros. (The boundary is defined to be [-1, 1])\n"
        "The shape of output will be (data.shape[0], data.shape[1], grid.shape[2], grid.shape[3])\n"
        "The operator assumes that grid has been nomalized. If you want to design a CustomOp to "
        "manipulate grid, please refer to GridGeneratorOp.")
    .add_argument("data", "Symbol", "Input data to the BilinearsamplerOp.")
    .add_argument("grid", "Symbol",
                  "Input grid to the BilinearsamplerOp.grid has two channels: x_src, y_src");

}  // namespace
}  // namespace op
}  // namespace quorvel
