// _NDArray: a binding queues work on arrays, from inside the operation that begins the pass.

#include "operator/common/callback.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct NDArrayOpParam : kestro::Parameter<NDArrayOpParam> {
  void* info;
  // Not a declared field, so parsing the arguments does not set it. Both passes and the dependency
  // query call the binding through it, so it has to be set before them.
  const NDArrayOpInfo* pinfo;
  KESTRO_DECLARE_PARAMETER(NDArrayOpParam) { KESTRO_DECLARE_FIELD(info); }
};

// Gathers the blobs of a pass with tags that tell the binding their roles, then hands over to its
// callback.
class NDArrayOp : public Operator {
 public:
  explicit NDArrayOp(const NDArrayOpParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    ArrayPass pass(ctx);
    pass.Add(QV_TAG_INPUT, in_data);
    // Results are added together with their requests, unlike the arrays that are just read.
    pass.AddResults(QV_TAG_OUTPUT, out_data, req);
    // Run consumes the pass, so arrays must be added before it. The callback gets a single count,
    // which holds for the pointers and the tags alike.
    std::move(pass).Run([&](auto& ptrs, auto& tags) {
      CALL_BINDING(param_.pinfo, forward, ptrs.size(), ptrs.data(), tags.data());
    });
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    ArrayPass pass(ctx);
    pass.Add(QV_TAG_INPUT, in_data);
    pass.Add(QV_TAG_OUTPUT, out_data);
    // The input's gradient is the result here, while the outputs of the forward pass are now plain
    // operands.
    pass.AddResults(QV_TAG_INPUT_GRAD, in_grad, req);
    pass.Add(QV_TAG_OUTPUT_GRAD, out_grad);
    std::move(pass).Run([&](auto& ptrs, auto& tags) {
      CALL_BINDING(param_.pinfo, backward, ptrs.size(), ptrs.data(), tags.data());
    });
  }

  // The binding only queues its work, so a pass may still be going on when Forward or Backward
  // returns.
  OpExecKind exec_type() const override { return kExecAsync; }

 private:
  const NDArrayOpParam param_;
};

class NDArrayOpProp : public TableProperty<NDArrayOpProp, NDArrayOpParam, NDArrayOp> {
 public:
  std::string TypeString() const override { return "_NDArray"; }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // The binding itself chooses what its backward pass needs: it sets the count and the pointer
    // to the chosen ids, from which the list is made.
    return AskDependencies([&](int& num_dep, int*& rdeps) {
      CALL_BINDING(param_.pinfo, declare_backward_dependency, out_grad.data(), in_data.data(),
                   out_data.data(), &num_dep, &rdeps);
    });
  }
};

REGISTER_LAYER("_NDArray", NDArrayOpProp)
    .describe(
        "Stub for implementing an operator implemented in native frontend language with ndarray.")
    .add_arguments(NDArrayOpParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
