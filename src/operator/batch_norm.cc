/*
 * Normalises each channel, along axis 1, by a mean and a variance, then scales it by gamma and
 * shifts it by beta. In training the statistics are those of the batch: Forward leaves them in the
 * second and third outputs, where Backward finds them. Otherwise both passes use the moving
 * statistics. It is Backward that blends the batch statistics into the moving ones, so a training
 * Forward alone does not change them. The property settles shapes and types first and makes the
 * operator for data of 2 or 4 dimensions.
 */
#include "operator/common/elemwise.h"
#include "operator/kernel/normalize.h"

namespace quorvel {
namespace op {
namespace {

struct BatchNormParam : public kestro::Parameter<BatchNormParam> {
  float eps;
  float momentum;
  bool fix_gamma;
  bool use_global_stats;
  bool output_mean_var;
  KESTRO_DECLARE_PARAMETER(BatchNormParam) {
    KESTRO_DECLARE_FIELD(eps).set_default(1e-3f).describe("Epsilon to prevent div 0");
    KESTRO_DECLARE_FIELD(momentum).set_default(0.9f).describe("Momentum for moving average");
    KESTRO_DECLARE_FIELD(fix_gamma).set_default(true).describe("Fix gamma while training");
    KESTRO_DECLARE_FIELD(use_global_stats)
        .set_default(false)
        .describe(
            "Whether use global moving statistics instead of local batch-norm. This will force "
            "change batch-norm into a scale shift operator.");
    KESTRO_DECLARE_FIELD(output_mean_var)
        .set_default(false)
        .describe("Output All,normal mean and var");
  }
};

// The order is that of ListAuxiliaryStates, since these values index aux_states.
enum States { kMovingMean, kMovingVar };

class BatchNormOp : public Operator {
 public:
  explicit BatchNormOp(const BatchNormParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const TBlob &mean = out_data[kMean], &var = out_data[kVar];
    // Must come before the kernel runs, since that reads gamma from in_data.
    FixGamma(in_data);
    if (UsesBatch(ctx, in_data)) {
      // The kernel gets bare pointers for the mean and the variance and never sees these requests,
      // so adding to the outputs cannot be honoured. A kNullOp passes, but the statistics are
      // still stored, because Backward reads them.
      for (OpReqType r : {req[kMean], req[kVar]}) CHECK(r == kNullOp || r == kWriteTo);
      Channels(in_data, mean, var).Forward(true, in_data, req[kOut], out_data[kOut]);
      return;
    }
    Channels(in_data, aux_states[kMovingMean], aux_states[kMovingVar])
        .Forward(false, in_data, req[kOut], out_data[kOut]);
    // Backward takes the moving statistics directly in this case, so these two outputs are filled
    // just for a caller who asked to see them.
    if (param_.output_mean_var) {
      Elementwise<vexil::op::identity, float>(req[kMean], mean, aux_states[kMovingMean]);
      Elementwise<vexil::op::identity, float>(req[kVar], var, aux_states[kMovingVar]);
    }
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // Has to come out as it did in Forward: if it were true here but false there, the mean and
    // variance outputs would not hold the statistics of the batch.
    const bool measured = UsesBatch(ctx, in_data);
    const TBlob &moving_mean = aux_states[kMovingMean], &moving_var = aux_states[kMovingVar];
    const TBlob& mean = measured ? out_data[kMean] : moving_mean;
    const TBlob& var = measured ? out_data[kVar] : moving_var;
    FixGamma(in_data);
    OpReqType requests[] = {req[kData], req[kGamma], req[kBeta]};
    // A fixed gamma has the gradient 0. It is stored under the caller's own request, so that
    // kAddTo keeps what has been summed so far; the kernel is then told to leave gamma's gradient
    // alone, or it would put the real one there.
    if (param_.fix_gamma) {
      Elementwise<vexil::op::identity, float>(req[kGamma], in_grad[kGamma], 0.0f);
      requests[kGamma] = kNullOp;
    }
    Channels(in_data, mean, var)
        .Backward(measured, out_grad[0], in_data, requests, in_grad,
                  ctx.requested[0].get_space<float>(2 * mean.Size()));
    // Runs once for each Backward: two of them after one Forward count the batch twice. With a
    // momentum of 0.9, a moving mean of 2 and a batch mean of 1 become 0.9 * 2 + 0.1 * 1 = 1.9.
    if (measured) {
      Elementwise<MovingAverage, float>(kWriteTo, moving_mean, moving_mean, mean, param_.momentum);
      Elementwise<MovingAverage, float>(kWriteTo, moving_var, moving_var, var, param_.momentum);
    }
  }

 private:
  /*! \brief Whether to normalise by the statistics of the batch. An empty one has none. */
  bool UsesBatch(const OpContext& ctx, const Blobs& in_data) const {
    return ctx.is_train && !param_.use_global_stats && in_data[kData].Size() != 0;
  }

  /*! \brief Stores the ones that are missing: where they stand, others may be reading them. */
  void FixGamma(const Blobs& in_data) const {
    if (!param_.fix_gamma) return;
    float* const gamma = in_data[kGamma].dptr<float>();
    for (size_t c = 0; c < in_data[kGamma].Size(); ++c) {
      if (gamma[c] != 1) gamma[c] = 1;
    }
  }

  // Describes the data to the kernel as images, channels and values per channel: a shape of (8, 3,
  // 4, 5) gives 8, 3 and 20. If any extent is 0, it becomes 0 images of 1 value, while the channel
  // count stays that of the data. The result borrows the memory of mean and var, and a training
  // Forward writes through these pointers.
  Normalization Channels(const Blobs& in_data, const TBlob& mean, const TBlob& var) const {
    const TShape& shape = in_data[kData].shape_;
    const bool empty = in_data[kData].Size() == 0;
    return {empty ? 0 : shape[0],
            shape[1],
            empty ? 1 : shape.ProdShape(2, shape.ndim()),
            shape[1],
            param_.eps,
            mean.dptr<float>(),
            var.dptr<float>()};
  }

  const BatchNormParam param_;
};

class BatchNormProp : public NormalizationProperty<BatchNormProp, BatchNormParam> {
 public:
  std::string TypeString() const override { return "BatchNorm"; }
  std::vector<std::string> ListAuxiliaryStates() const override {
    return {"moving_mean", "moving_var"};
  }
  int NumVisibleOutputs() const override { return param_.output_mean_var ? 3 : 1; }
  /*! \brief An empty batch leaves the moving statistics as its mean and variance. */
  bool AcceptsEmptyInputs() const override { return param_.output_mean_var; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 3U) << "Input:[data, gamma, beta]";
    const TShape data = in_shape->at(kData);
    // Without the shape of the data nothing can be inferred yet; false says so.
    if (data.ndim() == 0) return false;
    CHECK_GE(data.ndim(), 2U) << "BatchNorm: data of shape " << data << " has no channels";
    // Gamma, beta and all the statistics have one value per channel: data of (8, 3, 4, 5) gives
    // them the shape (3).
    const TShape channels = {data[1]};
    *in_shape = *out_shape = {data, channels, channels};
    *aux_shape = {channels, channels};
    return true;
  }

  /*! \brief What belongs to channels is float32 for float16 data. */
  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    CHECK_GE(in_type->size(), 1U);
    const int dtype = in_type->at(kData);
    CHECK_NE(dtype, -1) << "First input must have specified type";
    const int dtype_param = dtype == vexil::kFloat16 ? vexil::kFloat32 : dtype;
    // Fills in types that are still unknown, marked -1, and refuses those that differ from
    // dtype_param. Names must be in the order of types, since both share the index in the message.
    const auto complete = [&](Types* types, size_t i, const std::vector<std::string>& names) {
      for (; i < types->size(); ++i) {
        int& type = (*types)[i];
        if (type == -1) type = dtype_param;
        CHECK_EQ(type, dtype_param)
            << "This layer requires uniform type. "
            << "Expected " << dtype_param << " v.s. given " << type << " at " << names[i];
      }
    };
    // Starts at 1 because the data keeps its own type, which may be float16 while the others are
    // float32.
    complete(in_type, 1, ListArguments());
    complete(aux_type, 0, ListAuxiliaryStates());
    // An aux_type that arrives empty passes the loop untouched and gets its two entries here.
    aux_type->assign(2, dtype_param);
    *out_type = {dtype, dtype_param, dtype_param};
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    CheckFloat32(dtype);
    const TShape& data = in_shape[kData];
    // InferShape lets through any shape with at least 2 dimensions; the limit applies once an
    // operator is made. The advised reshape turns (8, 3, 4, 5, 6) into (8, 3, 120, 1), which keeps
    // the same values in each channel and thus the same statistics.
    CHECK(data.ndim() == 2 || data.ndim() == 4)
        << "data of shape " << data << " has neither 2 nor 4 dimensions. Reshape with "
        << "shape=(0,0,-1,1) gives it 4";
    return new BatchNormOp(param_);
  }
};

REGISTER_LAYER("BatchNorm", BatchNormProp)
    .describe(R"(Batch normalization.

Normalizes a data batch by mean and variance, and applies a scale ``gamma`` as
well as offset ``beta``.

Assume the input has more than one dimension and we normalize along axis 1.
We first compute the mean and variance along this axis:

.. math::

  data\_mean[i] = mean(data[:,i,:,...]) \\
  data\_var[i] = var(data[:,i,:,...])

Then compute the normalized output, which has the same shape as input, as following:

.. math::

  out[:,i,:,...] = \frac{data[:,i,:,...] - data\_mean[i]}{\sqrt{data\_var[i]+\epsilon}} * gamma[i] + beta[i]

Both *mean* and *var* returns a scalar by treating the input as a vector.

Assume the input has size *k* on axis 1, then both ``gamma`` and ``beta``
have shape *(k,)*. If ``output_mean_var`` is set to be true, then outputs both ``data_mean`` and
``data_var`` as well, which are needed for the backward pass.

Besides the inputs and the outputs, this operator accepts two auxiliary
states, ``moving_mean`` and ``moving_var``, which are *k*-length
vectors. They are global statistics for the whole dataset, which are updated
by::

  moving_mean = moving_mean * momentum + data_mean * (1 - momentum)
  moving_var = moving_var * momentum + data_var * (1 - momentum)

If ``use_global_stats`` is set to be true, then ``moving_mean`` and
``moving_var`` are used instead of ``data_mean`` and ``data_var`` to compute
the output. It is often used during inference.

Both ``gamma`` and ``beta`` are learnable parameters. But if ``fix_gamma`` is true,
then set ``gamma`` to 1 and its gradient to 0.

)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input data to batch normalization")
    .add_argument("gamma", "ndarray-or-symbol", "gamma array")
    .add_argument("beta", "ndarray-or-symbol", "beta array")
    .add_arguments(BatchNormParam::__MANAGER__()->GetFieldInfo());

// The positions run on from the arguments into the auxiliary states: 0 to 2 are data, gamma and
// beta, 3 is moving_mean and 4 is moving_var. Starting from a mean of 0 and a variance of 1, the
// moving statistics leave the data nearly unchanged until training has updated them.
ZORBEL_REGISTER_OP("BatchNorm")
    .set_attr<zorbel::FSetInputVarAttrOnCompose>("FSetInputVarAttrOnCompose",
                                                 InitialValues({{3, "zero"}, {4, "one"}}));

}  // namespace
}  // namespace op
}  // namespace quorvel
