/*! \file convolution_property.h
 *  \brief What the descriptions of Convolution, the older Convolution_v1 and Deconvolution share.
 */
#pragma once

#include "operator/common/layer.h"
#include "operator/common/window_shape.h"
#include "operator/kernel/convolution_op.h"

namespace quorvel {
namespace op {

// Both instantiations have the same fields and defaults. The flag changes the wording of some
// descriptions and whether "NCW" is accepted as a layout, so a field or default changed here
// changes for both.
template <bool v1>
struct ConvolutionParam : public kestro::Parameter<ConvolutionParam<v1>> {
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
    // An omitted stride, dilate or pad stays a shape without dimensions. Nothing in this struct
    // fills in ones or zeros, so code that reads these fields has to cope with an empty shape.
    KESTRO_DECLARE_FIELD(stride).set_default(TShape()).describe(
        "convolution stride: (h, w) or (d, h, w)");
    KESTRO_DECLARE_FIELD(dilate).set_default(TShape()).describe(
        "convolution dilate: (h, w) or (d, h, w)");
    KESTRO_DECLARE_FIELD(pad).set_default(TShape()).describe(
        "pad for convolution: (h, w) or (d, h, w)");
    KESTRO_DECLARE_FIELD(num_filter)
        .set_range(1, 100000)
        .describe("convolution filter(channel) number");
    KESTRO_DECLARE_FIELD(num_group).set_default(1).describe(
        v1 ? "Number of group partitions. Equivalent to slicing input into num_group\n"
             "    partitions, apply convolution on each, then concatenate the results"
           : "Number of group partitions.");
    KESTRO_DECLARE_FIELD(workspace).set_default(1024).set_range(0, 8192).describe(
        v1 ? "Maximum tmp workspace allowed for convolution (MB)."
           : "Maximum temperal workspace allowed for convolution (MB).");
    KESTRO_DECLARE_FIELD(no_bias).set_default(false).describe("Whether to disable bias parameter.");
    // The empty default is distinct from "off", which is stored as 0. Code can therefore tell a
    // user who chose no tuning from one who chose nothing.
    KESTRO_DECLARE_FIELD(cudnn_tune)
        .add_enum("off", 0)
        .add_enum("limited_workspace", 1)
        .add_enum("fastest", 2)
        .set_default(kestro::optional<int>())
        .describe(v1 ? "Whether to pick convolution algo by running performance test.\n"
                       "    Leads to higher startup time but may give faster speed. Options are:\n"
                       "    'off': no tuning\n"
                       "    'limited_workspace': run test and pick the fastest algorithm that "
                       "doesn't exceed workspace limit.\n"
                       "    'fastest': pick the fastest algorithm and ignore workspace limit.\n"
                       "    If set to None (default), behavior is determined by environment\n"
                       "    variable QUORVEL_CUDNN_AUTOTUNE_DEFAULT: 0 for off,\n"
                       "    1 for limited workspace (default), 2 for fastest."
                     : "Whether to pick convolution algo by running performance test.");
    KESTRO_DECLARE_FIELD(cudnn_off).set_default(false).describe("Turn off cudnn for this layer.");
    // The field's entry is held by reference because one of its values depends on v1. The chain
    // below goes on with the same entry, whereas a copy would lose what is added to it.
    auto& layouts = KESTRO_DECLARE_FIELD(layout);
    if (!v1) layouts.add_enum("NCW", vexil::kNCW);
    layouts.add_enum("NCHW", vexil::kNCHW)
        .add_enum("NCDHW", vexil::kNCDHW)
        .add_enum("NHWC", vexil::kNHWC)
        .add_enum("NDHWC", vexil::kNDHWC)
        .set_default(kestro::optional<int>())
        .describe(v1 ? "Set layout for input, output and weight. Empty for\n"
                       "    default layout: NCHW for 2d and NCDHW for 3d."
                     : "Set layout for input, output and weight. Empty for\n"
                       "    default layout: NCW for 1d, NCHW for 2d and NCDHW for 3d.");
  }

  /*! \brief The sizes of the convolution of data that has its channels first. */
  ConvolutionSizes Sizes(const TShape& data) const {
    // The output shape is worked out first, from these parameters and the data, and then passed on
    // with the data's shape. The field layout is not consulted here, so a caller whose data has
    // its channels last must reorder the shape beforehand.
    return ConvolutionSizes(data, ConvolutionOutput(*this, data), num_group, kernel, stride, dilate,
                            pad);
  }
};

using ConvolutionV1Param = ConvolutionParam<true>;

/*! \brief The inputs of a layer that convolves, and what its operator needs. */
template <typename Layer, typename Param>
class ConvolutionProperty : public LayerProperty<Layer, Param> {
 public:
  // These are positions in ListArguments and must keep its order. kBias is a valid index only
  // while no_bias is false.
  enum Inputs { kData, kWeight, kBias };

  // The length of this list is the number of inputs elsewhere too: InferTypeFromAnyInput resizes
  // the input types to it. Bias comes last, so data and weight keep their positions without it.
  std::vector<std::string> ListArguments() const override {
    if (this->param_.no_bias) return {"data", "weight"};
    return {"data", "weight", "bias"};
  }
  // The gradients of a convolution by data and weight need the other operand and the output's
  // gradient, and that of the bias needs the output's gradient alone. Neither the bias nor the
  // output is listed, so the backward pass must not read them.
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[0], in_data[kData], in_data[kWeight]};
  }
  // Workspace is requested whatever the input shapes are, and separately for each direction, so an
  // operator that needs it in both passes relies on both functions.
  std::vector<ResourceRequest> ForwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
};

}  // namespace op
}  // namespace quorvel
