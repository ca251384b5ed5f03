/*
 * Passes its input through unchanged and, going backward, fills the input's gradient with a
 * constant, so that the input acts as the loss to minimize. The gradient of the output is ignored.
 * The constant is grad_scale, optionally divided by the batch size or by the number of elements
 * above a threshold. Just the last choice looks at the data, so the property requests scratch
 * space and keeps the input for that choice alone.
 */
#include <vexil/reduce.h>

#include <algorithm>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct MakeLossParam : public kestro::Parameter<MakeLossParam> {
  float grad_scale;
  // The comparison is strict: an element equal to the threshold is not valid.
  float valid_thresh;
  int normalization;
  KESTRO_DECLARE_PARAMETER(MakeLossParam) {
    KESTRO_DECLARE_FIELD(grad_scale)
        .set_default(1.0f)
        .describe("gradient scale as a supplement to unary and binary operators");
    KESTRO_DECLARE_FIELD(valid_thresh)
        .set_default(0.0f)
        .describe(
            "regard element valid when x > valid_thresh, this is used only in valid normalization "
            "mode.");
    AddNormalizations(KESTRO_DECLARE_FIELD(normalization))
        .describe(
            "If set to null, op will not normalize on output gradient."
            "If set to batch, op will normalize gradient by divide batch size."
            "If set to valid, op will normalize gradient by divide # sample marked as valid");
  }
};

template <typename DType>
class MakeLossOp : public Operator {
 public:
  explicit MakeLossOp(const MakeLossParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    CHECK_EQ(in_data.size(), 1U) << "MakeLoss can only be used to one input";
    IdentityCompute({}, ctx, in_data, req, out_data);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    DType grad = param_.grad_scale;
    if (param_.normalization == kNormalizeBatch) {
      // The first dimension is the batch, so grad_scale 1 and a batch of 4 give 0.25. The shape is
      // taken from the gradient because the data is no dependency in this mode.
      grad = param_.grad_scale / in_grad[0].shape_.FlatTo2D()[0];
    } else if (param_.normalization == kNormalizeValid) {
      // The lower limit of 1 avoids a division by zero when no element is valid. With 5 valid
      // elements and grad_scale 1 the constant is 0.2.
      grad = grad / std::max<DType>(1, CountValid(ctx, in_data[0]));
    }
    // A scalar source gives every element the same value, subject to the request.
    Elementwise<vexil::op::identity, DType>(req[0], in_grad[0], grad);
  }

 private:
  /*! \brief The number of valid elements. Half precision counts column by column, up to 2048. */
  DType CountValid(const OpContext& ctx, const TBlob& data) const {
    // Half precision cannot represent 2049, so a count that grows by ones would stall at 2048. For
    // a shape of (600, 10) each column counts to 600 at most, and the ten counts are then added.
    const TShape shape = data.shape_.FlatTo2D(), columns = {1, shape[1]};
    DType* const counts = ctx.requested[0].get_space<DType>(shape[1]);
    // The comparison contributes 1 for a valid element and 0 otherwise, with the threshold first
    // converted to the type of the data.
    vexil::Reduce<vexil::red::sum, vexil_op::gt>(false, columns, counts, shape, data.dptr<DType>(),
                                                 DType(param_.valid_thresh));
    DType count;
    vexil::Reduce<vexil::red::sum>(false, TShape{1, 1}, &count, columns, counts);
    return count;
  }

  const MakeLossParam param_;
};

class MakeLossProp : public InPlace<LayerProperty<MakeLossProp, MakeLossParam>> {
 public:
  std::string TypeString() const override { return "MakeLoss"; }

  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    // -1 stands for an unknown type. It is refused here rather than left for a later attempt.
    CHECK_NE(in_type->at(0), -1) << "Input must have specified type";
    return InPlace::InferType(in_type, out_type, aux_type);
  }

  // Room for the counts of CountValid, one for each column.
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    if (param_.normalization == kNormalizeValid) return {ResourceRequest::kTempSpace};
    return {};
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // The output's gradient is left out in both cases, since Backward never reads it.
    if (param_.normalization == kNormalizeValid) return {in_data[0]};
    return {};
  }
  // Offers no sharing, as the output's gradient is not a dependency and its memory is not
  // Backward's to reuse.
  std::vector<std::pair<int, void*>> BackwardInplaceOption(
      const std::vector<int>& out_grad, const std::vector<int>& in_data,
      const std::vector<int>& out_data, const std::vector<void*>& in_grad) const override {
    return {};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // The argument of the lambda matters only for its type. The return type is spelled out because
    // the instantiations of MakeLossOp would otherwise yield different pointer types.
    return vexil::RealTypeFlagSwitch(
        dtype, [&](auto type) -> Operator* { return new MakeLossOp<decltype(type)>(param_); });
  }
};

REGISTER_LAYER("MakeLoss", MakeLossProp)
    .describe(
        "Get output from a symbol and pass 1 gradient back. This is used as a terminal loss if "
        "unary and binary operator are used to composite a loss with no declaration of backward "
        "dependency")
    .add_argument("data", "Symbol", "Input data.")
    .add_arguments(MakeLossParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
