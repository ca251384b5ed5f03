// A layer for the tests of what all layers pass through: it has a parameter, a weight, a state that
// its gradient updates, a hidden output and outputs that may take the memory of inputs.
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct ScaleParam : kestro::Parameter<ScaleParam> {
  float factor;
  KESTRO_DECLARE_PARAMETER(ScaleParam) { KESTRO_DECLARE_FIELD(factor).set_default(1); }
};

// Adds for kAddTo, leaves the target alone for kNullOp and overwrites it for the other requests.
template <typename DType>
void Store(DType* target, OpReqType req, DType value) {
  if (req == kAddTo) {
    *target += value;
  } else if (req != kNullOp) {
    *target = value;
  }
}

/*! \brief output = factor * weight * data. */
template <typename DType>
class ScaleOp : public Operator {
 public:
  explicit ScaleOp(float factor) : factor_(factor) {}

  // With a factor of 2, a weight of 3 and data of 5, the output gets 30 and the hidden copy 5. The
  // request governs just the visible output; the copy is stored regardless, because Backward reads
  // it.
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const DType* data = in_data[0].dptr<DType>();
    const DType scale = factor_ * *in_data[1].dptr<DType>();
    for (size_t i = 0; i < in_data[0].Size(); ++i) {
      // The copy has to come first. ForwardInplaceOption lets the output take the memory of the
      // data, and storing the output before this line would put the scaled value into the copy.
      out_data[1].dptr<DType>()[i] = data[i];
      Store(out_data[0].dptr<DType>() + i, req[0], scale * data[i]);
    }
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // Blobs that DeclareBackwardDependency leaves out are expected to arrive with a null pointer.
    // The data is one of them, so its values come from the hidden copy.
    CHECK(in_data[0].dptr_ == nullptr) << "the data is not among what the layer asked for";
    const DType* grad = out_grad[0].dptr<DType>();
    const DType* data = out_data[1].dptr<DType>();
    const DType scale = factor_ * *in_data[1].dptr<DType>();
    DType sum = 0;
    for (size_t i = 0; i < out_grad[0].Size(); ++i) {
      // The sum needs grad[i] as it came in. The gradient of the data may share its memory, so the
      // store below can replace it.
      sum += grad[i] * data[i];
      Store(in_grad[0].dptr<DType>() + i, req[0], scale * grad[i]);
    }
    // With a factor of 2, gradients 1 1 and data 3 4, the weight gets 2*(3+4) = 14. The state
    // after it counts backward passes, whatever the requests are.
    Store(in_grad[1].dptr<DType>(), req[1], factor_ * sum);
    *aux_states[0].dptr<DType>() += 1;
  }

 private:
  DType factor_;
};

class ScaleProp : public LayerProperty<ScaleProp, ScaleParam> {
 public:
  std::vector<std::string> ListArguments() const override { return {"data", "weight"}; }
  std::vector<std::string> ListOutputs() const override { return {"output", "data_copy"}; }
  std::vector<std::string> ListAuxiliaryStates() const override { return {"num_updates"}; }
  int NumVisibleOutputs() const override { return 1; }
  std::string TypeString() const override { return "TestScale"; }

  // The weight has one element whatever the data is, so its shape is set even when the data is
  // unknown and the method returns false.
  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    const TShape data = in_shape->at(0);
    in_shape->at(1) = TShape{1};
    if (data.ndim() == 0) return false;
    out_shape->assign(2, data);
    aux_shape->assign(1, TShape{1});
    return true;
  }
  // Asks for the copy in place of the data, whose memory the output may have overwritten by then.
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[0], in_data[1], out_data[1]};
  }
  std::vector<std::pair<int, void*>> ForwardInplaceOption(
      const std::vector<int>& in_data, const std::vector<void*>& out_data) const override {
    return {{in_data[0], out_data[0]}};
  }
  std::vector<std::pair<int, void*>> BackwardInplaceOption(
      const std::vector<int>& out_grad, const std::vector<int>& in_data,
      const std::vector<int>& out_data, const std::vector<void*>& in_grad) const override {
    return {{out_grad[0], in_grad[0]}};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // The lambda names its return type because it makes a different ScaleOp for each element type,
    // and the switch needs one common type.
    return vexil::RealTypeFlagSwitch(
        dtype, [&](auto type) -> Operator* { return new ScaleOp<decltype(type)>(param_.factor); });
  }
};

REGISTER_LAYER("TestScale", ScaleProp)
    .describe("Scales its data.")
    .add_argument("data", "ndarray-or-symbol", "The data.")
    .add_arguments(ScaleParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
