/*
 * Registers the convolution layer for kernels of 1 to 3 axes. Init parses and completes the
 * settings, InferShape derives the output from the data and, where it can, the data from the
 * output, and Make turns the settings and the shape of the data into an operator. Shapes are
 * computed with the channels first and pass through ConvertLayout to reach the chosen layout. Init
 * must run first, because InferShape indexes stride and pad by the axes of the kernel.
 */
#include "operator/common/convolution_property.h"

namespace quorvel {
namespace op {
namespace {

class ConvolutionProp : public ConvolutionProperty<ConvolutionProp, ConvolutionParam<false>> {
 public:
  std::string TypeString() const override { return "Convolution"; }

  void Init(const KwArgs& kwargs) override {
    param_.Init(kwargs);
    if (param_.kernel.ndim() != 1 && param_.kernel.ndim() != 2) {
      CHECK_EQ(param_.kernel.ndim(), 3U) << param_.kernel.ndim() << "D convolution not supported";
    }
    CompleteConvolution(&param_);
    // Checked after CompleteConvolution, which may still change the settings. InferShape later
    // reads a stride and a pad for each axis of the kernel, so the lengths have to agree by then.
    for (const TShape& axes : {param_.stride, param_.dilate, param_.pad}) {
      CHECK_EQ(axes.ndim(), param_.kernel.ndim())
          << "stride, dilate and pad should have the same length as kernel";
    }
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    if (in_shape->at(kData).ndim() == 0) return false;
    const int layout = *param_.layout, channels_first = ChannelsFirst(param_.kernel.ndim());
    TShape data = InferConvolutionInputs(param_, in_shape);
    CheckConvolution(param_, data);
    CheckDilation(param_);
    AssignShape(out_shape, 0,
                ConvertLayout(ConvolutionOutput(param_, data), channels_first, layout));
    // One-dimensional kernels stop here: their data is not completed from the output.
    if (param_.kernel.ndim() == 1) return true;

    // What is unknown of the data may follow from the output.
    const TShape out = ConvertLayout(out_shape->at(0), layout, channels_first);
    data[0] = out[0];
    for (uint32_t i = 0; i < param_.kernel.ndim(); ++i) {
      // Going back from output to data has one answer only for a stride of 1. With a stride of 2,
      // a kernel of 3 and a pad of 1, the sizes 31 and 32 both give 16. A 0 stands for a size that
      // is not known yet.
      if (param_.stride[i] != 1 || data[i + 2] != 0 || out[i + 2] == 0) continue;
      const uint64_t padded = out[i + 2] + KernelExtent(param_, i) - 1;
      // The padding must be smaller than `padded`, or the unsigned subtraction below would wrap.
      // For example, an output of 32, an undilated kernel of 3 and a pad of 1 give 34, and the
      // data is 32.
      CHECK_GT(padded, uint64_t{2} * param_.pad[i]) << "kernel size exceed input";
      data[i + 2] = vexil::ToDimension(padded - uint64_t{2} * param_.pad[i]);
    }
    AssignShape(in_shape, kData, ConvertLayout(data, channels_first, layout));
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // InferShape converts other layouts as well, but an operator is made only for those with the
    // channels first.
    CHECK(param_.layout.value() == vexil::kNCW || param_.layout.value() == vexil::kNCHW ||
          param_.layout.value() == vexil::kNCDHW)
        << "Only support NCW, NCHW and NCDHW layout";
    return MakeConvolution(param_.Sizes(in_shape[kData]), dtype);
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
    .add_arguments(ConvolutionParam<false>::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
