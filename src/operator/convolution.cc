#include <vexil/reduce.h>

#include <algorithm>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"
#include "operator/common/window_shape.h"
#include "operator/kernel/convolve.h"

namespace quorvel {
namespace op {
namespace {

struct ConvolutionParam : public kestro::Parameter<ConvolutionParam> {
  TShape kernel;
  TShape stride;
  TShape dilate;
  TShape pad;
  uint32_t num_filter;
  uint32_t num_group;
  uint64_t workspace;
  bool no_bias;
  kestro::optional<int> cudnn_tune;
  bool cudnn_off;
  kestro::optional<int> layout;
  KESTRO_DECLARE_PARAMETER(ConvolutionParam) {
    KESTRO_DECLARE_FIELD(kernel).describe("convolution kernel size: (h, w) or (d, h, w)");
    KESTRO_DECLARE_FIELD(stride).set_default(TShape()).describe(
        "convolution stride: (h, w) or (d, h, w)");
    KESTRO_DECLARE_FIELD(dilate).set_default(TShape()).describe(
        "convolution dilate: (h, w) or (d, h, w)");
    KESTRO_DECLARE_FIELD(pad).set_default(TShape()).describe(
        "pad for convolution: (h, w) or (d, h, w)");
    KESTRO_DECLARE_FIELD(num_filter)
        .set_range(1, 100000)
        .describe("convolution filter(channel) number");
    KESTRO_DECLARE_FIELD(num_group).set_default(1).describe("Number of group partitions.");
    KESTRO_DECLARE_FIELD(workspace).set_default(1024).set_range(0, 8192).describe(
        "Maximum temperal workspace allowed for convolution (MB).");
    KESTRO_DECLARE_FIELD(no_bias).set_default(false).describe("Whether to disable bias parameter.");
    KESTRO_DECLARE_FIELD(cudnn_tune)
        .add_enum("off", 0)
        .add_enum("limited_workspace", 1)
        .add_enum("fastest", 2)
        .set_default(kestro::optional<int>())
        .describe("Whether to pick convolution algo by running performance test.");
    KESTRO_DECLARE_FIELD(cudnn_off).set_default(false).describe("Turn off cudnn for this layer.");
    KESTRO_DECLARE_FIELD(layout)
        .add_enum("NCW", vexil::kNCW)
        .add_enum("NCHW", vexil::kNCHW)
        .add_enum("NCDHW", vexil::kNCDHW)
        .add_enum("NHWC", vexil::kNHWC)
        .add_enum("NDHWC", vexil::kNDHWC)
        .set_default(kestro::optional<int>())
        .describe(
            "Set layout for input, output and weight. Empty for\n"
            "    default layout: NCW for 1d, NCHW for 2d and NCDHW for 3d.");
  }
};

enum Inputs { kData, kWeight, kBias };

template <typename DType>
class ConvolutionOp : public Operator {
 public:
  explicit ConvolutionOp(const ConvolutionParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const std::vector<TBlob>& in_data,
               const std::vector<OpReqType>& req, const std::vector<TBlob>& out_data,
               const std::vector<TBlob>& aux_states) override {
    if (req[0] == kNullOp) return;
    Convolve(Sizes(in_data[kData], out_data[0]), in_data[kData].dptr<DType>(),
             in_data[kWeight].dptr<DType>(),
             param_.no_bias ? nullptr : in_data[kBias].dptr<DType>(), req[0] == kAddTo,
             out_data[0].dptr<DType>(), ctx.requested[0]);
  }

  void Backward(const OpContext& ctx, const std::vector<TBlob>& out_grad,
                const std::vector<TBlob>& in_data, const std::vector<TBlob>& out_data,
                const std::vector<OpReqType>& req, const std::vector<TBlob>& in_grad,
                const std::vector<TBlob>& aux_states) override {
    const ConvolutionSizes sizes = Sizes(in_data[kData], out_grad[0]);
    const DType* const grad = out_grad[0].dptr<DType>();
    if (req[kData] != kNullOp) {
      ConvolveDataGradient(sizes, grad, in_data[kWeight].dptr<DType>(), req[kData] == kAddTo,
                           in_grad[kData].dptr<DType>(), ctx.requested[0]);
    }
    if (req[kWeight] != kNullOp) {
      ConvolveWeightGradient(sizes, grad, in_data[kData].dptr<DType>(), req[kWeight] == kAddTo,
                             in_grad[kWeight].dptr<DType>(), ctx.requested[0]);
    }
    if (!param_.no_bias && req[kBias] != kNullOp) {
      TShape bias(out_grad[0].ndim());
      bias[1] = param_.num_filter;
      vexil::Reduce<vexil::red::sum>(req[kBias] == kAddTo, bias, in_grad[kBias].dptr<DType>(),
                                     out_grad[0].shape_, grad);
    }
  }

 private:
  ConvolutionSizes Sizes(const TBlob& data, const TBlob& out) const {
    return ConvolutionSizes(data.shape_, out.shape_, param_.num_group, param_.kernel, param_.stride,
                            param_.dilate, param_.pad);
  }

  const ConvolutionParam param_;
};

class ConvolutionProp : public LayerProperty<ConvolutionProp, ConvolutionParam> {
 public:
  std::string TypeString() const override { return "Convolution"; }
  std::vector<std::string> ListArguments() const override {
    if (param_.no_bias) return {"data", "weight"};
    return {"data", "weight", "bias"};
  }

  void Init(const KwArgs& kwargs) override {
    param_.Init(kwargs);
    if (param_.kernel.ndim() != 1 && param_.kernel.ndim() != 2) {
      CHECK_EQ(param_.kernel.ndim(), 3U) << param_.kernel.ndim() << "D convolution not supported";
    }
    CompleteConvolution(&param_);
    for (const TShape& axes : {param_.stride, param_.dilate, param_.pad}) {
      CHECK_EQ(axes.ndim(), param_.kernel.ndim())
          << "stride, dilate and pad should have the same length as kernel";
    }
  }

  bool InferShape(std::vector<TShape>* in_shape, std::vector<TShape>* out_shape,
                  std::vector<TShape>* aux_shape) const override {
    if (in_shape->at(kData).ndim() == 0) return false;
    const int layout = *param_.layout, channels_first = ChannelsFirst(param_.kernel.ndim());
    TShape data = InferConvolutionInputs(param_, in_shape);
    CheckConvolution(param_, data);
    CheckDilation(param_);
    AssignShape(out_shape, 0,
                ConvertLayout(ConvolutionOutput(param_, data), channels_first, layout));
    if (param_.kernel.ndim() == 1) return true;

    // What is unknown of the data may follow from the output.
    const TShape out = ConvertLayout(out_shape->at(0), layout, channels_first);
    data[0] = out[0];
    for (uint32_t i = 0; i < param_.kernel.ndim(); ++i) {
      if (param_.stride[i] != 1 || data[i + 2] != 0 || out[i + 2] == 0) continue;
      const uint64_t padded = out[i + 2] + KernelExtent(param_, i) - 1;
      CHECK_GT(padded, uint64_t{2} * param_.pad[i]) << "kernel size exceed input";
      data[i + 2] = vexil::ToDimension(padded - uint64_t{2} * param_.pad[i]);
    }
    AssignShape(in_shape, kData, ConvertLayout(data, channels_first, layout));
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[0], in_data[kData], in_data[kWeight]};
  }
  std::vector<ResourceRequest> ForwardResource(const std::vector<TShape>& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  std::vector<ResourceRequest> BackwardResource(
      const std::vector<TShape>& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }

  Operator* Make(const std::vector<TShape>& in_shape, int dtype) const {
    return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
      CHECK(param_.layout.value() == vexil::kNCW || param_.layout.value() == vexil::kNCHW ||
            param_.layout.value() == vexil::kNCDHW)
          << "Only support NCW, NCHW and NCDHW layout";
      if constexpr (std::is_same_v<decltype(type), vexil::half_t>) {
        LOG(FATAL) << "Not implmented!";
      } else {
        return new ConvolutionOp<decltype(type)>(param_);
      }
    });
  }
};

REGISTER_LAYER("Convolution", ConvolutionProp)
    .describe(R"(Compute *N*-D convolution on *(N+2)*-D input.

In the simplest 2-D case, the output channel *i* of the sample *n* is

.. math::

   out[n,i,:,:] = bias[i] + \sum_{j=0}^{channel-1} data[n,j,:,:] \star weight[i,j,:,:]

where :math:`\star` is the 2-D cross-correlation operator.

For general 2-D convolution, the shapes are

- **data**: *(batch_size, channel, height, width)*
- **weight**: *(num_filter, channel, kernel[0], kernel[1])*
- **bias**: *(num_filter,)*
- **out**: *(batch_size, num_filter, out_height, out_weight)*.

Define::

  f(x,k,p,s,d) = floor((x+2*p-d*(k-1)-1)/s)+1

then we have::

  out_height=f(height, kernel[0], pad[0], stride[0], dilate[0])
  out_weight=f(weight, kernel[1], pad[1], stride[1], dilate[1])

If ``no_bias`` is set to be true, then the ``bias`` term is ignored.

The default data ``layout`` is *NCHW*, namely *(batch_size, channel, height, width)*. Other layouts,
such as *NHWC*, can be chosen.

If ``num_group`` is larger than 1, denoted by *g*, then ``data`` is split evenly into *g* parts along
the channel axis, and ``weight`` along its first dimension. The *i*-th part of the data is convolved
with the *i*-th part of the weight, and the *g* results are concatenated.

1-D convolution is 2-D convolution whose data and weight have a last axis of size 1.

For 3-D convolution, the shapes are

- **data**: *(batch_size, channel, depth, height, width)*
- **weight**: *(num_filter, channel, kernel[0], kernel[1], kernel[2])*
- **bias**: *(num_filter,)*
- **out**: *(batch_size, num_filter, out_depth, out_height, out_weight)*.

Both ``weight`` and ``bias`` are learnable parameters.

There are other options to tune the performance.

- **cudnn_tune**: whether to time the available algorithms first, which makes the start slower and
  may make the rest faster. The options are

  - **off**: no tuning
  - **limited_workspace**: run trials, and pick the fastest algorithm within the workspace limit
  - **fastest**: pick the fastest algorithm, whatever workspace it needs
  - **None** (default): the environment variable ``QUORVEL_CUDNN_AUTOTUNE_DEFAULT`` decides: 0 for
    off, 1 for limited workspace (default), 2 for fastest.

- **workspace**: a larger number uses more device memory, and may be faster.

)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input data to the ConvolutionOp.")
    .add_argument("weight", "ndarray-or-symbol", "Weight matrix.")
    .add_argument("bias", "ndarray-or-symbol", "Bias parameter.")
    .add_arguments(ConvolutionParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
