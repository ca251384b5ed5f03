/*
 * Describes a 2D deconvolution: it checks the parameters, infers the shapes of weight, bias and
 * output, and passes the final sizes on to MakeDeconvolution. Along each axis the output has
 * stride * (data - 1) + kernel + adj - 2 * pad entries. InferShape and Make both get pad and adj
 * from InferPad and the result from OutputShape, so the two agree on the sizes. An axis on which
 * the data has size 0 counts as unknown and stays 0 in the output.
 */
#include "operator/common/convolution_property.h"

namespace quorvel {
namespace op {
namespace {

struct DeconvolutionParam : public kestro::Parameter<DeconvolutionParam> {
  TShape kernel;
  TShape stride;
  TShape pad;
  TShape adj;
  TShape target_shape;
  uint32_t num_filter;
  uint32_t num_group;
  uint64_t workspace;
  bool no_bias;
  KESTRO_DECLARE_PARAMETER(DeconvolutionParam) {
    KESTRO_DECLARE_FIELD(kernel).describe("deconvolution kernel size: (y, x)");
    KESTRO_DECLARE_FIELD(stride).set_default(TShape{1, 1}).describe("deconvolution stride: (y, x)");
    KESTRO_DECLARE_FIELD(pad)
        .set_default(TShape{0, 0})
        .describe(
            "pad for deconvolution: (y, x), a good number is : (kernel-1)/2, if target_shape set, "
            "pad will be ignored and will be computed automatically");
    KESTRO_DECLARE_FIELD(adj)
        .set_default(TShape{0, 0})
        .describe(
            "adjustment for output shape: (y, x), if target_shape set, adj will be ignored and "
            "will be computed automatically");
    KESTRO_DECLARE_FIELD(target_shape)
        .set_default(TShape{0, 0})
        .describe("output shape with targe shape : (y, x)");
    KESTRO_DECLARE_FIELD(num_filter)
        .set_range(1, 100000)
        .describe("deconvolution filter(channel) number");
    KESTRO_DECLARE_FIELD(num_group).set_default(1).describe("number of groups partition");
    KESTRO_DECLARE_FIELD(workspace).set_default(512).set_range(0, 8192).describe(
        "Tmp workspace for deconvolution (MB)");
    KESTRO_DECLARE_FIELD(no_bias).set_default(true).describe("Whether to disable bias parameter.");
  }
};

/*! \brief What is cut off both ends of the output's axes, and what is then added to their far end.
 */
struct Padding {
  TShape pad, adj;
};

class DeconvolutionProp : public ConvolutionProperty<DeconvolutionProp, DeconvolutionParam> {
 public:
  std::string TypeString() const override { return "Deconvolution"; }

  void Init(const KwArgs& kwargs) override {
    param_.Init(kwargs);
    // InferShape divides num_filter by this number.
    CHECK_NE(param_.num_group, 0U) << "a deconvolution has at least one group";
    // The methods below read entries 0 and 1 of these shapes without looking at their length
    // again.
    for (const TShape& axes :
         {param_.kernel, param_.stride, param_.pad, param_.adj, param_.target_shape}) {
      CHECK_GE(axes.ndim(), 2U) << "kernel, stride, pad, adj and target_shape should be (y, x)";
    }
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    const TShape dshape = in_shape->at(kData);
    if (dshape.ndim() == 0) return false;
    CHECK_EQ(dshape.ndim(), 4U) << "Input data should be 4D in batch-num_filter-y-x";
    const uint32_t ksize_y = param_.kernel[0], ksize_x = param_.kernel[1];
    // With 8 data channels, 6 filters and 2 groups, the weight starts with {8, 3}: the data's
    // channels come first, and the filters are split among the groups.
    AssignShape(in_shape, kWeight,
                {dshape[1], param_.num_filter / param_.num_group, ksize_y, ksize_x});
    if (!param_.no_bias) AssignShape(in_shape, kBias, {param_.num_filter});
    const Padding padding = InferPad(dshape);
    CheckGroupsAndWindow(param_, dshape);
    // This also holds for an adj that comes from target_shape. With kernel 1, stride 2 and 4 rows
    // the full size is 7, so a target of 6 needs adj 1 and is refused.
    CHECK_GE(ksize_y - 1, padding.adj[0]) << "adj(y) must be samller than kernel(h)";
    CHECK_GE(ksize_x - 1, padding.adj[1]) << "adj(x) must be samller than kernel(w)";
    out_shape->assign(1, OutputShape(dshape, padding));
    return true;
  }

  // The limit on adj is stricter here than in InferShape. With stride 1 only adj 0 passes, so a
  // target_shape must then differ from the full size by an even number.
  Operator* Make(const Shapes& in_shape, int dtype) const {
    const TShape& data = in_shape[kData];
    const Padding padding = InferPad(data);
    // Otherwise the output would have room for more positions of the kernel than the data has.
    CHECK(padding.adj[0] < param_.stride[0] && padding.adj[1] < param_.stride[1])
        << "adj " << padding.adj << " must be smaller than stride " << param_.stride;
    const ConvolutionSizes sizes(OutputShape(data, padding), data, param_.num_group,
                                 {param_.kernel[0], param_.kernel[1]}, param_.stride, {1, 1},
                                 padding.pad);
    return MakeDeconvolution(sizes, param_.workspace, dtype);
  }

 private:
  /*! \brief How far the kernels reach along an axis (0 or 1) on which the data's size is known. */
  uint64_t FullSize(const TShape& data, int axis) const {
    // Stride 2, 4 rows and kernel 3 give 2 * 3 + 3 = 9. The product is taken in 64 bits so that it
    // cannot wrap, but a size of 0 would wrap in the subtraction, which is why callers skip such
    // axes.
    return uint64_t{param_.stride[axis]} * (data[2 + axis] - 1) + param_.kernel[axis];
  }

  Padding InferPad(const TShape& data) const {
    const TShape& target_shape = param_.target_shape;
    // The given pad and adj count only if both targets are 0. If just one is 0, that is the size
    // aimed at on its axis.
    if (target_shape[0] == 0 && target_shape[1] == 0) return {param_.pad, param_.adj};
    Padding padding = {{0, 0}, {0, 0}};
    for (int i : {0, 1}) {
      if (data[2 + i] == 0) continue;
      CHECK_GE(FullSize(data, i), target_shape[i]) << "too big target shape";
      const uint64_t surplus = FullSize(data, i) - target_shape[i];
      // Rounding up cuts one entry too many when the surplus is odd, and adj gives it back. From 9
      // to 6 the surplus is 3, so pad is 2 and adj is 1: 9 + 1 - 4 = 6.
      padding.pad[i] = vexil::ToDimension((surplus + 1) / 2);
      padding.adj[i] = surplus % 2;
    }
    return padding;
  }

  TShape OutputShape(const TShape& data, const Padding& padding) const {
    TShape out = {data[0], param_.num_filter, 0, 0};
    for (int i : {0, 1}) {
      if (data[2 + i] == 0) continue;
      const uint64_t size = FullSize(data, i) + padding.adj[i], cut = uint64_t{2} * padding.pad[i];
      // Must come before the unsigned subtraction below. A cut as large as the size passes and
      // leaves an axis of 0.
      CHECK_LE(cut, size) << "pad " << padding.pad << " exceeds the output";
      out[2 + i] = vexil::ToDimension(size - cut);
    }
    return out;
  }
};

REGISTER_LAYER("Deconvolution", DeconvolutionProp)
    .describe("Apply deconvolution to input then add a bias.")
    .add_argument("data", "Symbol", "Input data to the DeconvolutionOp.")
    .add_argument("weight", "Symbol", "Weight matrix.")
    .add_argument("bias", "Symbol", "Bias parameter.")
    .add_arguments(DeconvolutionParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
