/*
 * Normalizes each channel of each image by its own mean and variance, then applies a gamma and a
 * beta per channel. The property settles the shapes and creates the operator, which holds nothing
 * but its parameter. In each pass the operator describes the blobs as a Normalization, which does
 * the arithmetic. Mean and variance live in two further outputs, so Backward depends on these
 * being as Forward left them.
 */
#include "operator/common/elemwise.h"
#include "operator/kernel/normalize.h"

namespace quorvel {
namespace op {
namespace {

struct InstanceNormParam : public kestro::Parameter<InstanceNormParam> {
  float eps;
  KESTRO_DECLARE_PARAMETER(InstanceNormParam) {
    KESTRO_DECLARE_FIELD(eps).set_default(1e-3f).describe("Epsilon to prevent division by 0.");
  }
};

class InstanceNormOp : public Operator {
 public:
  explicit InstanceNormOp(const InstanceNormParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    // The flag is true whatever ctx says, so training and prediction take the same path.
    Instances(in_data, out_data).Forward(true, in_data, req[0], out_data[0]);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const Normalization instances = Instances(in_data, out_data);
    // The first requested resource must give temporary space, two floats per channel: 6 for 3
    // channels.
    instances.Backward(true, out_grad[0], in_data, req.data(), in_grad,
                       ctx.requested[0].get_space<float>(2 * instances.channels));
  }

 private:
  /*! \brief Each channel of each image, normalised by itself. */
  Normalization Instances(const Blobs& in_data, const Blobs& out_data) const {
    const TBlob &mean = out_data[kMean], &var = out_data[kVar];
    const TShape& shape = in_data[kData].shape_;
    // Data of shape (2, 3, 4, 5) has a mean of shape (2, 3), which gives 6 instances of 4 * 5 = 20
    // elements, and 3 channels. The pointers lead into the output blobs; no statistics are copied.
    return {1,
            mean.Size(),
            shape.ProdShape(2, shape.ndim()),
            shape[1],
            param_.eps,
            mean.dptr<float>(),
            var.dptr<float>()};
  }

  const InstanceNormParam param_;
};

class InstanceNormProp
    : public Float32Only<NormalizationProperty<InstanceNormProp, InstanceNormParam>> {
 public:
  std::string TypeString() const override { return "InstanceNorm"; }
  // Mean and variance stay hidden from the user, though InferShape gives all three outputs a
  // shape.
  int NumVisibleOutputs() const override { return 1; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 3U) << "Input:[data]";
    // This must be a copy: *in_shape is overwritten below, and data is still read after that.
    const TShape data = in_shape->at(0);
    // A rank of 0 means that the shape isn't known yet, which is no error.
    if (data.ndim() == 0) return false;
    // Only dimension 1 is needed to derive the other shapes, so rank 2 passes here and is refused
    // in Make.
    CHECK_GE(data.ndim(), 2U) << "InstanceNorm: data of shape " << data << " has no channels";
    *in_shape = {data, {data[1]}, {data[1]}};
    *out_shape = {data, {data[0], data[1]}, {data[0], data[1]}};
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    const TShape& data = in_shape[0];
    CHECK_GE(data.ndim(), 3U) << "InstanceNorm only supports input tensors of rank >= 3.";
    // A dimension of 0 would leave nothing to take a mean of.
    CHECK(!shape_is_none(data)) << "data of shape " << data << " has no elements";
    return new InstanceNormOp(param_);
  }
};

REGISTER_LAYER("InstanceNorm", InstanceNormProp)
    .add_argument("data", "Symbol",
                  "A n-dimensional tensor (n > 2) of the form [batch, channel, spatial_dim1, "
                  "spatial_dim2, ...].")
    .add_argument("gamma", "Symbol",
                  "A vector of length 'channel', which multiplies the normalized input.")
    .add_argument("beta", "Symbol",
                  "A vector of length 'channel', which is added to the product of the normalized "
                  "input and the weight.")
    .add_arguments(InstanceNormParam::__MANAGER__()->GetFieldInfo())
    .describe(
        "An operator taking in a n-dimensional input tensor (n > 2), and normalizing the input by "
        "subtracting the mean and variance calculated over the spatial dimensions. This is an "
        "implemention of the operator described in \"Instance Normalization: The Missing "
        "Ingredient "
        "for Fast Stylization\", Dmitry Ulyanov, Andrea Vedaldi, Victor Lempitsky, 2016 "
        "(arXiv:1607.08022v2). "
        "This layer is similar to batch normalization, with two differences: first, the "
        "normalization is carried out per example ('instance'), not over a batch. Second, the same "
        "normalization is applied both at test and train time. This operation is also known as "
        "'contrast normalization'.");

}  // namespace
}  // namespace op
}  // namespace quorvel
