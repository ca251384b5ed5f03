/*
 * Computes a linear map of each sample and its gradients by matrix products. Forward views data of
 * more dimensions as a matrix with a row for each sample, writes the bias and adds the product
 * with the transposed weight. Backward derives the gradients of weight, bias and data from the
 * output's gradient, in an order that lets the data's gradient overwrite the data. The property
 * class infers the shapes these products rely on, declares what Backward reads and may overwrite,
 * and picks the element type.
 */
#include <vexil/blas.h>
#include <vexil/reduce.h>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct FullyConnectedParam : public kestro::Parameter<FullyConnectedParam> {
  int num_hidden;
  bool no_bias;
  KESTRO_DECLARE_PARAMETER(FullyConnectedParam) {
    KESTRO_DECLARE_FIELD(num_hidden)
        .set_lower_bound(1)
        .describe("Number of hidden nodes of the output.");
    KESTRO_DECLARE_FIELD(no_bias).set_default(false).describe("Whether to disable bias parameter.");
  }
};

// These are the places in ListArguments. The bias is last, so the other two keep their places when
// it is left out.
enum Inputs { kData, kWeight, kBias };

/*! \brief A matrix with a row for each sample. */
TShape Samples(const TShape& shape) {
  // Data of shape (32, 1, 28, 28) becomes (32, 784), and an output of shape (32, 10) stays as it
  // is.
  return {shape[0], vexil::ToDimension(shape.ProdShape(1, shape.ndim()))};
}

/*! \brief output = data * weight^T + bias */
template <typename DType>
class FullyConnectedOp : public Operator {
 public:
  explicit FullyConnectedOp(const FullyConnectedParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    const TShape data = Samples(in_data[kData].shape_), out = Samples(out_data[0].shape_);
    DType* const result = out_data[0].dptr<DType>();
    bool add = req[0] == kAddTo;
    if (!param_.no_bias) {
      // The one row of the bias is repeated for each sample. Under kAddTo it is added to what the
      // output holds, otherwise it replaces it.
      vexil::Map<vexil::op::identity>(
          add, out.Size(), result,
          vexil::Broadcast(in_data[kBias].dptr<DType>(), TShape{1, out[1]}, out));
      // The result now holds the bias, so the product must be added even if the request is to
      // write. A bias of 1 and a product of 2 give 3; without this the bias would be lost.
      add = true;
    }
    // (batch, input) times the transpose of (hidden, input) gives (batch, hidden). The weight is
    // stored with a row for each hidden node, hence data[1] as the row length of both operands.
    vexil::ParallelGemm(false, true, out[0], out[1], data[1], in_data[kData].dptr<DType>(), data[1],
                        in_data[kWeight].dptr<DType>(), data[1], add, result, out[1]);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // The weight is still read for the data's gradient after its own gradient is written, so the
    // two must not share memory.
    CHECK_NE(req[kWeight], kWriteInplace) << "cannot write weight inplace";
    const TShape data = Samples(in_data[kData].shape_), out = Samples(out_grad[0].shape_);
    const DType* const grad = out_grad[0].dptr<DType>();
    if (req[kWeight] != kNullOp) {
      // The transposed gradient, (hidden, batch), times the data, (batch, input), has the shape of
      // the weight.
      vexil::ParallelGemm(true, false, out[1], data[1], out[0], grad, out[1],
                          in_data[kData].dptr<DType>(), data[1], req[kWeight] == kAddTo,
                          in_grad[kWeight].dptr<DType>(), data[1]);
    }
    // Without a bias there is no third request or gradient, so no_bias has to be tested before
    // req[kBias] is read.
    if (!param_.no_bias && req[kBias] != kNullOp) {
      // The bias enters each sample's row unchanged, so its gradient is the sum of the output's
      // gradient over the samples.
      vexil::Reduce<vexil::red::sum>(req[kBias] == kAddTo, TShape{1, out[1]},
                                     in_grad[kBias].dptr<DType>(), out, grad);
    }
    // The gradient of the data may take the memory of the data, so it comes last.
    if (req[kData] != kNullOp) {
      vexil::ParallelGemm(false, false, out[0], data[1], out[1], grad, out[1],
                          in_data[kWeight].dptr<DType>(), data[1], req[kData] == kAddTo,
                          in_grad[kData].dptr<DType>(), data[1]);
    }
  }

 private:
  const FullyConnectedParam param_;
};

class FullyConnectedProp : public LayerProperty<FullyConnectedProp, FullyConnectedParam> {
 public:
  std::string TypeString() const override { return "FullyConnected"; }
  std::vector<std::string> ListArguments() const override {
    if (param_.no_bias) return {"data", "weight"};
    return {"data", "weight", "bias"};
  }
  bool AcceptsEmptyInputs() const override { return true; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    if (param_.no_bias) {
      CHECK_EQ(in_shape->size(), 2U) << "Input:[data, weight]";
    } else {
      CHECK_EQ(in_shape->size(), 3U) << "Input:[data, weight, bias]";
    }
    TShape data = in_shape->at(kData);
    // Copied before the output's shape is assigned below, to tell a shape that was given from one
    // that is inferred here.
    const TShape given_out = out_shape->at(0);
    if (data.ndim() == 0) return false;
    const uint32_t hidden = param_.num_hidden;
    // The weight's columns depend only on the dimensions after the first, so the batch size need
    // not be known yet.
    AssignShape(in_shape, kWeight, {hidden, Samples(data)[1]});
    if (!param_.no_bias) AssignShape(in_shape, kBias, {hidden});
    AssignShape(out_shape, 0, {data[0], hidden});
    // A given output shape passes its batch size back to the data: an output of (32, 10) turns
    // data of (0, 784) into (32, 784).
    if (given_out.ndim() != 0) {
      data[0] = given_out[0];
      AssignShape(in_shape, kData, data);
    }
    return true;
  }
  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    zorbel::NodeAttrs attrs;
    attrs.name = TypeString();
    return SameType(attrs, in_type, out_type);
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // The bias and the output are left out, as no gradient depends on their values.
    return {out_grad[0], in_data[kData], in_data[kWeight]};
  }
  std::vector<std::pair<int, void*>> BackwardInplaceOption(
      const std::vector<int>& out_grad, const std::vector<int>& in_data,
      const std::vector<int>& out_data, const std::vector<void*>& in_grad) const override {
    // This holds only as long as Backward computes the data's gradient last, since the weight's
    // gradient reads the data.
    return {{in_data[kData], in_grad[kData]}};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // The products take the data's row length for the weight too, so a weight with other columns
    // would be read at wrong offsets.
    CHECK_EQ(Samples(in_shape[kData])[1], in_shape[kWeight][1])
        << "weight of shape " << in_shape[kWeight] << " for data of shape " << in_shape[kData];
    switch (dtype) {
      case vexil::kFloat32:
        return new FullyConnectedOp<float>(param_);
      case vexil::kFloat64:
        return new FullyConnectedOp<double>(param_);
      case vexil::kFloat16:
        // LOG(FATAL) does not return, so this case needs no break and the function no return at
        // its end.
        LOG(FATAL) << "float16 fully connected layer is currently"
                   << "only supported by CuDNN version.";
    }
    LOG(FATAL) << "Unsupported type " << dtype;
  }
};

REGISTER_LAYER("FullyConnected", FullyConnectedProp)
    .describe(R"(Apply a linear transformation: :math:`Y = XW^T + b`.

Shapes:

- **data**: `(batch_size, input_dim)`
- **weight**: `(num_hidden, input_dim)`
- **bias**: `(num_hidden,)`
- **out**: `(batch_size, num_hidden)`

The learnable parameters include both ``weight`` and ``bias``.

If ``no_bias`` is set to be true, then the ``bias`` term is ignored.

)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input data.")
    .add_argument("weight", "ndarray-or-symbol", "Weight matrix.")
    .add_argument("bias", "ndarray-or-symbol", "Bias parameter.")
    .add_arguments(FullyConnectedParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
