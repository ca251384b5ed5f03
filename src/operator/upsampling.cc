/*
 * Enlarges batches of images by a whole factor, either by repeating pixels or by a deconvolution
 * of each channel. UpSamplingProp names the inputs, infers the output's shape and then makes the
 * operator that fits the mode. For repeated pixels this is UpSamplingNearestOp, which takes
 * several inputs of different sizes and stacks their channels or adds them up. It relies on the
 * checks that InferNearest and Make have done on the shapes, since it derives the factor of each
 * input from the heights alone.
 */
#include <vexil/image.h>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"
#include "operator/kernel/convolution_op.h"

namespace quorvel {
namespace op {
namespace {

enum SampleType { kNearest, kBilinear };
enum MultiInputMode { kConcat, kSum };

struct UpSamplingParam : public kestro::Parameter<UpSamplingParam> {
  // Applies to the first input. Further inputs of nearest upsampling get whatever factor brings
  // them to the size this one reaches.
  uint32_t scale;
  // Has to equal the number of channels of the data in bilinear mode, so the default of 0 is
  // refused there by Make.
  uint32_t num_filter;
  int sample_type;
  // Decides how many arguments nearest upsampling lists; bilinear mode lists its two regardless.
  int num_args;
  int multi_input_mode;
  uint64_t workspace;
  KESTRO_DECLARE_PARAMETER(UpSamplingParam) {
    KESTRO_DECLARE_FIELD(scale).set_range(1, 1000).describe("Up sampling scale");
    KESTRO_DECLARE_FIELD(num_filter)
        .set_default(0)
        .describe("Input filter. Only used by bilinear sample_type.");
    KESTRO_DECLARE_FIELD(sample_type)
        .add_enum("nearest", kNearest)
        .add_enum("bilinear", kBilinear)
        .describe("upsampling method");
    KESTRO_DECLARE_FIELD(multi_input_mode)
        .add_enum("concat", kConcat)
        .add_enum("sum", kSum)
        .set_default(kConcat)
        .describe(
            "How to handle multiple input. concat means concatenate upsampled images along the "
            "channel dimension. sum means add all images together, only available for nearest "
            "neighbor upsampling.");
    KESTRO_DECLARE_FIELD(num_args).set_lower_bound(1).describe(
        "Number of inputs to be upsampled. For nearest neighbor upsampling, this can be 1-N; the "
        "size of output will be(scale*h_0,scale*w_0) and all other inputs will be upsampled to "
        "thesame size. For bilinear upsampling this must be 2; 1 input and 1 weight.");
    KESTRO_DECLARE_FIELD(workspace).set_default(512).set_range(0, 8192).describe(
        "Tmp workspace for deconvolution (MB)");
  }
};

template <typename T>
class UpSamplingNearestOp : public Operator {
 public:
  explicit UpSamplingNearestOp(bool sum) : sum_(sum) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    ForEachInput(in_data, out_data[0], [&](size_t i, auto data, auto out, uint32_t scale) {
      // When summing, the first input follows the request, so it may overwrite old contents, and
      // the later ones add to it. When concatenating, each input has channels of its own and the
      // request holds for each.
      Assign(sum_ && i > 0 ? kAddTo : req[0], out, vexil::expr::upsampling_nearest(data, scale));
    });
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    ForEachInput(in_grad, out_grad[0], [&](size_t i, auto data_grad, auto grad, uint32_t scale) {
      const vexil::Shape<2> size = vexil::Shape2(data_grad.size(2), data_grad.size(3));
      // A pixel was copied to a block of scale * scale pixels, so its gradient is the sum over
      // that block. With a factor of 2 and output gradients of 1 it is 4.
      Assign(req[i], data_grad,
             vexil::expr::pool<vexil::red::sum>(grad, size, scale, scale, scale, scale));
    });
  }

 private:
  /*! \brief Calls body(i, input i, its channels of the output, its factor). */
  template <typename F>
  void ForEachInput(const Blobs& inputs, const TBlob& output, F&& body) const {
    const auto out = output.get<vexil::cpu, 4, T>();
    uint32_t channel = 0;
    for (size_t i = 0; i < inputs.size(); ++i) {
      const auto in = inputs[i].get<vexil::cpu, 4, T>();
      // Concatenating inputs of 3 and 5 channels gives them channels [0, 3) and [3, 8). When
      // summing, channel stays 0 and they share the same range. The factor comes from the heights;
      // Make has checked that the widths give the same.
      body(i, in, vexil::expr::slice<1>(out, channel, channel + in.size(1)),
           out.size(2) / in.size(2));
      if (!sum_) channel += in.size(1);
    }
  }

  const bool sum_;
};

/*! \brief "bilinear" is a deconvolution of each channel. Its weight is left to an initialiser. */
class UpSamplingProp : public LayerProperty<UpSamplingProp, UpSamplingParam> {
 public:
  std::string TypeString() const override { return "UpSampling"; }
  std::vector<std::string> ListArguments() const override {
    if (is_bilinear()) return {"data", "weight"};
    return NumberedNames("arg", param_.num_args);
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    if (!is_bilinear()) return InferNearest(*in_shape, out_shape);
    const TShape dshape = in_shape->at(0);
    CHECK_EQ(dshape.ndim(), 4U)
        << "UpSamplingBilinear: Input data should be 4D in (batch, channel, y, x)";
    // One square filter for each channel: 3 channels and a scale of 2 give a weight of shape (3,
    // 1, 4, 4).
    AssignShape(in_shape, 1, {dshape[1], 1, kernel(), kernel()});
    out_shape->assign(1, Enlarged(dshape));
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // The order is that of the deconvolution's backward inputs: output gradient, data, weight.
    // Nearest upsampling needs only the output gradient, because copying has a slope that does not
    // depend on the values.
    if (is_bilinear()) return {out_grad[0], in_data[0], in_data[1]};
    return out_grad;
  }
  std::vector<ResourceRequest> ForwardResource(const Shapes& in_shape) const override {
    // Only the deconvolution works with temporary space.
    if (is_bilinear()) return {ResourceRequest::kTempSpace};
    return {};
  }
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return ForwardResource(in_shape);
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    const TShape &data = in_shape[0], out = Enlarged(data);
    if (is_bilinear()) {
      // The second test is needed because 0 channels would match the default num_filter of 0.
      CHECK(param_.num_filter == data[1] && data[1] != 0)
          << "num_filter is " << param_.num_filter << ", but the data has " << data[1]
          << " channels";
      // With this padding and kernel() the output is exactly scale times the input. For a scale of
      // 3 the kernel is 5 and the padding 1, so 4 pixels become (4 - 1) * 3 + 5 - 2 * 1 = 12.
      const uint32_t scale = param_.scale, pad = scale / 2;
      // A deconvolution runs a convolution backwards, so the enlarged image comes first, as the
      // convolution's input, and the data second, as its output.
      const ConvolutionSizes sizes(out, data, data[1], {kernel(), kernel()}, {scale, scale}, {1, 1},
                                   {pad, pad});
      return MakeDeconvolution(sizes, param_.workspace, dtype);
    }
    // InferNearest checks height and width separately, but the operator uses one factor for both.
    // An output of 8 x 8 and an input of 4 x 2 would need 2 and 4, which is refused here.
    for (const TShape& shape : in_shape) {
      CHECK(shape[0] == out[0] && out[2] / shape[2] == out[3] / shape[3])
          << "no factor enlarges an input of shape " << shape << " to "
          << TShape{out[0], shape[1], out[2], out[3]};
    }
    return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
      return new UpSamplingNearestOp<decltype(type)>(param_.multi_input_mode == kSum);
    });
  }

 private:
  bool is_bilinear() const { return param_.sample_type == kBilinear; }
  // Twice the scale, less one if it is odd: 4 for a scale of 2, 5 for 3, and 1 for 1.
  uint32_t kernel() const { return 2 * param_.scale - param_.scale % 2; }

  TShape Enlarged(TShape shape) const {
    // The product is formed in 64 bits, so that it does not wrap before ToDimension sees it:
    // 5000000 * 1000 exceeds 32 bits.
    for (int i : {2, 3}) shape[i] = vexil::ToDimension(uint64_t{shape[i]} * param_.scale);
    return shape;
  }

  bool InferNearest(const Shapes& in_shape, Shapes* out_shape) const {
    for (const TShape& shape : in_shape) {
      CHECK_EQ(shape.ndim(), 4U)
          << "UpSamplingNearest: Input data should be 4D in (batch, channel, y, x)";
    }
    TShape oshape = Enlarged(in_shape[0]);
    // Enlarged copied the channels of the first input; the loop below counts them anew from 0.
    oshape[1] = 0;
    const uint32_t oh = oshape[2], ow = oshape[3];
    bool knows_channels = true;
    for (const TShape& shape : in_shape) {
      // A size of 0 is not known yet and must not reach the remainders below. The output's shape
      // is left untouched in that case.
      if (shape[2] == 0 || shape[3] == 0) return false;
      CHECK_EQ(oh % shape[2], 0U) << "UpSamplingNearest: input height of " << shape[2]
                                  << "does not divide output height of " << oh;
      CHECK_EQ(ow % shape[3], 0U) << "UpSamplingNearest: input width of " << shape[3]
                                  << "does not divide output width of " << ow;
      if (param_.multi_input_mode == kConcat) {
        oshape[1] = vexil::ToDimension(uint64_t{oshape[1]} + shape[1]);
        knows_channels &= shape[1] != 0;
      } else if (shape[1] != 0) {
        // Inputs with unknown channels are passed over; those that are known must agree.
        CHECK(oshape[1] == 0 || oshape[1] == shape[1])
            << "Number of channels must be the same when multi_input_mode==sum";
        oshape[1] = shape[1];
      }
    }
    // A partial sum would be taken for the real number: inputs of 3 and of unknown channels must
    // give unknown, not 3.
    if (!knows_channels) oshape[1] = 0;
    out_shape->assign(1, oshape);
    return knows_channels;
  }
};

REGISTER_LAYER("UpSampling", UpSamplingProp)
    .describe("Perform nearest neighboor/bilinear up sampling to inputs")
    .add_argument("data", "Symbol[]", "Array of tensors to upsample")
    .add_arguments(UpSamplingParam::__MANAGER__()->GetFieldInfo())
    .set_key_var_num_args("num_args");

// Adds to the operator of the same name an initial value for input 1, which is the weight in
// bilinear mode.
ZORBEL_REGISTER_OP("UpSampling")
    .set_attr<zorbel::FSetInputVarAttrOnCompose>("FSetInputVarAttrOnCompose",
                                                 InitialValues({{1, "bilinear"}}));

}  // namespace
}  // namespace op
}  // namespace quorvel
