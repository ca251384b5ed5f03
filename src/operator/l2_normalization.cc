/*
 * Divides float data by the root of the sum of squares of groups of its elements, and computes the
 * gradient of that. The mode picks the groups, and Extents folds the shape into three dimensions
 * so that a group is a line along the middle one, which lets both passes treat the modes alike.
 * Forward leaves the norms in a second output that users do not see, and Backward reads them there
 * with the normalized output instead of going back to the data. The property class declares the
 * shapes, scratch space and dependencies on which the two passes rely.
 */
#include <vexil/reduce.h>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

// Which elements share a norm: those of a whole instance, those at one position across the
// channels of an instance, or those of one channel of an instance.
enum L2NormalizationMode { kInstance, kChannel, kSpatial };

struct L2NormalizationParam : public kestro::Parameter<L2NormalizationParam> {
  // Added to the sum of squares before the root is taken, not to the norm itself.
  float eps;
  int mode;
  KESTRO_DECLARE_PARAMETER(L2NormalizationParam) {
    KESTRO_DECLARE_FIELD(eps).set_default(1e-10f).describe("Epsilon to prevent div 0");
    KESTRO_DECLARE_FIELD(mode)
        .add_enum("instance", kInstance)
        .add_enum("channel", kChannel)
        .add_enum("spatial", kSpatial)
        .set_default(kInstance)
        .describe(
            "Normalization Mode. If set to instance, this operator will compute a norm for each "
            "instance in the batch; this is the default mode. If set to channel, this operator "
            "will compute a cross channel norm at each position of each instance. If set to "
            "spatial, this operator will compute a norm for each channel.");
  }
};

struct Norm {
  template <typename T>
  static T Map(T sum, T eps) {
    // A line of zeros gets the norm sqrt(eps), which is 1e-5 by default, so its elements divide to
    // 0 and not to NaN.
    return vexil::math::sqrt(sum + eps);
  }
};
struct NormalizeGrad {
  template <typename T>
  static T Map(T grad, T y, T grad_along_y, T norm) {
    // With y = x / norm, the derivative of y[i] by x[j] is ((i == j) - y[i] * y[j]) / norm, and
    // grad_along_y is the sum of grad * y over the line. For x = (3, 4), norm 5, y = (0.6, 0.8)
    // and grad = (1, 0), that sum is 0.6 and the results are 0.128 and -0.096.
    return (grad - y * grad_along_y) / norm;
  }
};

class L2NormalizationOp : public Operator {
 public:
  explicit L2NormalizationOp(const L2NormalizationParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    const Extents extents(in_data[0].shape_, param_.mode);
    const float* const data = in_data[0].dptr<float>();
    float* const norm = out_data[1].dptr<float>();
    // The norms take three steps in the same memory: sums of squares, then roots in place, then
    // division. They overwrite what the memory held even if the output itself is added to, since
    // only the last step follows the request.
    vexil::Reduce<vexil::red::sum, vexil_op::square>(false, extents.norm, norm, extents.data, data);
    vexil::Map<Norm>(false, extents.norm.Size(), norm, norm, param_.eps);
    vexil::Map<vexil::op::div>(req[0] == kAddTo, extents.data.Size(), out_data[0].dptr<float>(),
                               data, vexil::Broadcast(norm, extents.norm, extents.data));
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    // The shape comes from the output because the data is not among the declared dependencies of
    // this pass.
    const Extents extents(out_data[0].shape_, param_.mode);
    const float* const grad = out_grad[0].dptr<float>();
    const float* const out = out_data[0].dptr<float>();
    const float* const norm = out_data[1].dptr<float>();
    // One element for each line, from the scratch space that BackwardResource asks for.
    float* const grad_along_out = ctx.requested[0].get_space<float>(extents.norm.Size());
    // These sums must be complete before the next step writes, as the input's gradient may lie in
    // the memory of the output's gradient. That step then reads and writes the same position, so
    // sharing does no harm there.
    vexil::Reduce<vexil::red::sum, vexil::op::mul>(false, extents.norm, grad_along_out,
                                                   extents.data, grad, out);
    vexil::Map<NormalizeGrad>(req[0] == kAddTo, extents.data.Size(), in_grad[0].dptr<float>(), grad,
                              out, vexil::Broadcast(grad_along_out, extents.norm, extents.data),
                              vexil::Broadcast(norm, extents.norm, extents.data));
  }

 private:
  /*! \brief The data with the elements of a norm along one dimension, which the norms lack. */
  struct Extents {
    // Both are {outer, line, inner}, and the norms have 1 in the middle. A shape of (2, 3, 4, 5)
    // gives the data {2, 60, 1} for "instance", {2, 3, 20} for "channel" and {6, 20, 1} for
    // "spatial".
    TShape data, norm;
    Extents(const TShape& shape, int mode) {
      // The product of the dimensions from first up to, but not including, last.
      const auto size = [&](size_t first, size_t last) {
        return vexil::ToDimension(shape.ProdShape(first, last));
      };
      const size_t end = shape.ndim();
      switch (mode) {
        case kInstance:
          data = {shape[0], size(1, end), 1};
          break;
        case kChannel:
          data = {shape[0], shape[1], size(2, end)};
          break;
        case kSpatial:
          data = {size(0, 2), size(2, end), 1};
          break;
      }
      // The number of norms must equal the size of the second output in InferShape. For (2, 3, 4,
      // 5) it is 2, 40 or 6, matching (2), (2, 1, 4, 5) and (2, 3).
      norm = {data[0], 1, data[2]};
    }
  };

  const L2NormalizationParam param_;
};

class L2NormalizationProp
    : public Float32OfAnyShape<LayerProperty<L2NormalizationProp, L2NormalizationParam>> {
 public:
  std::string TypeString() const override { return "L2Normalization"; }
  std::vector<std::string> ListOutputs() const override { return {"output", "norm"}; }
  int NumVisibleOutputs() const override { return 1; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 1U) << "L2Normalization layer only accepts data as input";
    const TShape dshape = in_shape->at(0);
    // No dimensions means that the shape is not known yet, so nothing can be inferred.
    if (dshape.ndim() == 0) return false;
    TShape norm = {dshape[0]};
    if (param_.mode == kChannel) {
      CHECK_GE(dshape.ndim(), 3U) << "At lease 3 dimensions required in channel mode";
      // The norms keep the rank of the data, with a single channel.
      norm = dshape;
      norm[1] = 1;
    } else if (param_.mode == kSpatial) {
      CHECK_GE(dshape.ndim(), 3U) << "At lease 3 dimensions required in spatial mode";
      norm = {dshape[0], dshape[1]};
    }
    *out_shape = {dshape, norm};
    return true;
  }

  // Holds the sums of gradient times output, one for each norm.
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  // The gradient is expressed by the output and the norms alone, so the input need not be kept for
  // the backward pass.
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[0], out_data[0], out_data[1]};
  }
  std::vector<std::pair<int, void*>> BackwardInplaceOption(
      const std::vector<int>& out_grad, const std::vector<int>& in_data,
      const std::vector<int>& out_data, const std::vector<void*>& in_grad) const override {
    return {{out_grad[0], in_grad[0]}};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const { return new L2NormalizationOp(param_); }
};

REGISTER_LAYER("L2Normalization", L2NormalizationProp)
    .describe("Set the l2 norm of each instance to a constant.")
    .add_argument("data", "Symbol", "Input data to the L2NormalizationOp.")
    .add_arguments(L2NormalizationParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
