/*
 * Passes its input through unchanged and adds the gradient of a sparseness penalty on the way
 * back. Forward is a plain copy; the work is in Backward, which averages the activations of each
 * unit over the batch, updates a moving average in training and turns that average into a penalty
 * gradient for each unit. The moving average is an auxiliary state that lasts from one Backward to
 * the next. The property class sizes it, requests the scratch memory, and has it start from zero.
 */
#include <vexil/reduce.h>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct IdentityAttachKLSparseRegParam : public kestro::Parameter<IdentityAttachKLSparseRegParam> {
  float sparseness_target;
  float penalty;
  float momentum;
  KESTRO_DECLARE_PARAMETER(IdentityAttachKLSparseRegParam) {
    KESTRO_DECLARE_FIELD(sparseness_target)
        .set_default(0.1f)
        .set_range(0, 1)
        .describe("The sparseness target");
    KESTRO_DECLARE_FIELD(penalty).set_default(0.001f).describe(
        "The tradeoff parameter for the sparseness penalty");
    KESTRO_DECLARE_FIELD(momentum).set_default(0.9f).set_range(0, 1).describe(
        "The momentum for running average");
  }
};

/*!
 * \brief The derivative of the penalty by the average activation of a unit.
 *
 * The penalty is the Kullback-Leibler divergence between the target and the average, as chances
 * that the unit is active.
 */
struct PenaltyGrad {
  // For a target of 0.1 and an average of 0.2 this is (-0.5 + 1.125) * penalty, so descent lowers
  // the activation; at an average of 0.1 the terms cancel. The formula needs averages strictly
  // between 0 and 1.
  static float Map(float average, float target, float penalty) {
    return (-target / average + (1 - target) / (1 - average)) * penalty;
  }
};

class IdentityAttachKLSparseRegOp : public Operator {
 public:
  explicit IdentityAttachKLSparseRegOp(const IdentityAttachKLSparseRegParam& param)
      : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    IdentityCompute({}, ctx, in_data, req, out_data);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const auto data = in_data[0].FlatTo2D<vexil::cpu, float>();
    const auto average = aux_states[0].get<vexil::cpu, 1, float>();
    const size_t units = average.shape_[0];
    // One scratch value for each unit, used twice: first for the mean of the batch, then for the
    // penalty's gradient.
    const auto space =
        ctx.requested[0].get_space_typed<vexil::cpu, 1, float>(average.shape_, nullptr);
    vexil::MapReduceKeepLowest<vexil::sv::saveto, vexil::red::sum>(&space, data);
    // The sum over the rows becomes a mean: for data of shape (32, 10), ten sums are each divided
    // by 32.
    space /= static_cast<float>(data.shape_[0]);
    // Outside training the stored average stays as it is, but the penalty is still derived from it
    // below.
    if (ctx.is_train) {
      vexil::Map<MovingAverage>(false, units, average.dptr_, average.dptr_, space.dptr_,
                                param_.momentum);
    }
    // This comes after the update, so the moving average advances even if the data's gradient is
    // not wanted.
    if (req[0] == kNullOp) return;
    // Overwrites the batch mean, which the moving average must have taken in by now.
    vexil::Map<PenaltyGrad>(false, units, space.dptr_, average.dptr_, param_.sparseness_target,
                            param_.penalty);
    // The row of penalty gradients is repeated for each sample, so every sample of a unit gets the
    // same amount added to its gradient.
    vexil::Map<vexil::op::plus>(
        req[0] == kAddTo, in_data[0].Size(), in_grad[0].dptr<float>(),
        vexil::Broadcast(space.dptr_, TShape{1, data.shape_[1]}, TShape(data.shape_)),
        out_grad[0].dptr<float>());
  }

 private:
  const IdentityAttachKLSparseRegParam param_;
};

class IdentityAttachKLSparseRegProp
    : public Float32OfAnyShape<
          InPlace<LayerProperty<IdentityAttachKLSparseRegProp, IdentityAttachKLSparseRegParam>>> {
 public:
  std::string TypeString() const override { return "IdentityAttachKLSparseReg"; }
  std::vector<std::string> ListAuxiliaryStates() const override { return {"moving_avg"}; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 1U);
    const TShape data = in_shape->at(0);
    if (data.ndim() == 0) return false;
    // The second dimension counts the units, so data of shape (32, 10) has a moving average of 10
    // values.
    CHECK_GE(data.ndim(), 2U) << "IdentityAttachKLSparseReg: data of shape " << data
                              << " has no units";
    *out_shape = {data};
    *aux_shape = {{data[1]}};
    return true;
  }

  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    // Backward takes its scratch memory from this resource, as ctx.requested[0].
    return {ResourceRequest::kTempSpace};
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // The data is listed because the batch mean is taken from it in Backward, not in Forward.
    return {out_grad[0], in_data[0]};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    return new IdentityAttachKLSparseRegOp(param_);
  }
};

REGISTER_LAYER("IdentityAttachKLSparseReg", IdentityAttachKLSparseRegProp)
    .describe("Apply a sparse regularization to the output a sigmoid activation function.")
    .add_argument("data", "Symbol", "Input data.")
    .add_arguments(IdentityAttachKLSparseRegParam::__MANAGER__()->GetFieldInfo());

// Input 1 is moving_avg, which is counted after the only argument, data, at 0.
ZORBEL_REGISTER_OP("IdentityAttachKLSparseReg")
    .set_attr<zorbel::FSetInputVarAttrOnCompose>("FSetInputVarAttrOnCompose",
                                                 InitialValues({{1, "zero"}}));

}  // namespace
}  // namespace op
}  // namespace quorvel
