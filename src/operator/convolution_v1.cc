/*
 * Registers a convolution layer that infers shapes for kernels of 2 or 3 axes but creates an
 * operator only for those of 2. Init completes the settings, InferShape goes from data to output,
 * and Make also checks the workspace before it creates the operator.
 */
#include "operator/common/convolution_property.h"

namespace quorvel {
namespace op {
namespace {

class ConvolutionV1Prop : public ConvolutionProperty<ConvolutionV1Prop, ConvolutionV1Param> {
 public:
  std::string TypeString() const override { return "Convolution_v1"; }

  void Init(const KwArgs& kwargs) override {
    param_.Init(kwargs);
    if (param_.kernel.ndim() != 2) {
      CHECK_EQ(param_.kernel.ndim(), 3U) << param_.kernel.ndim() << "D convolution not supported";
    }
    CompleteConvolution(&param_);
    for (const TShape& axes : {param_.stride, param_.dilate, param_.pad}) {
      // Longer lists are accepted: a kernel of 2 axes may come with a pad of 3 values.
      CHECK_GE(axes.ndim(), param_.kernel.ndim())
          << "stride, dilate and pad should have a value for each axis of kernel";
    }
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    // Makes room for the output even when the data is unknown and the method gives up below.
    out_shape->resize(1);
    if (in_shape->at(kData).ndim() == 0) return false;
    const TShape data = InferConvolutionInputs(param_, in_shape);
    CheckConvolution(param_, data);
    const TShape out = ConvolutionOutput(param_, data);
    CheckDilation(param_);
    AssignShape(out_shape, 0,
                ConvertLayout(out, ChannelsFirst(param_.kernel.ndim()), *param_.layout));
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    CHECK(param_.layout.value() == vexil::kNCHW || param_.layout.value() == vexil::kNCDHW)
        << "Only support NCHW and NCDHW layout";
    if (param_.kernel.ndim() > 2) LOG(FATAL) << "Volume convolution is not implmented in vexil";
    const ConvolutionSizes sizes = param_.Sizes(in_shape[kData]);
    // The limit is given in units of 2^20 bytes and passed on in elements: 512 for a type of 4
    // bytes makes 536870912 / 4 = 134217728.
    CheckWorkspace(sizes, (param_.workspace << 20) / vexil::vexil_sizeof(dtype), dtype);
    return MakeConvolution(sizes, dtype);
  }
};

REGISTER_LAYER("Convolution_v1", ConvolutionV1Prop)
    .describe("Apply convolution to input then add a bias.")
    .add_argument("data", "Symbol", "Input data to the ConvolutionV1Op.")
    .add_argument("weight", "Symbol", "Weight matrix.")
    .add_argument("bias", "Symbol", "Bias parameter.")
    .add_arguments(ConvolutionV1Param::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
