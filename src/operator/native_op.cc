// _Native: a binding computes on plain memory, inside the operation that runs the pass.

#include "ndarray/copy.h"
#include "operator/common/callback.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct NativeOpParam : kestro::Parameter<NativeOpParam> {
  void* info;
  bool need_top_grad;
  const NativeOpInfo* pinfo;
  KESTRO_DECLARE_PARAMETER(NativeOpParam) {
    KESTRO_DECLARE_FIELD(info);
    KESTRO_DECLARE_FIELD(need_top_grad)
        .set_default(true)
        .describe(
            "Whether this layer needs out grad for backward. Should be false for loss layers.");
  }
};

/*! \brief The binding works on copies, so that it changes nothing but the results. */
class NativeOp : public Operator {
 public:
  explicit NativeOp(const NativeOpParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    Clear();
    CopyIn(QV_TAG_INPUT, in_data);
    CopyIn(QV_TAG_OUTPUT, out_data, req);
    Run([&] {
      CALL_BINDING(param_.pinfo, forward, ptrs_.size(), ptrs_.data(), ndims_.data(), shapes_.data(),
                   tags_.data());
    });
    CopyOut(QV_TAG_OUTPUT, out_data, req);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    Clear();
    CopyIn(QV_TAG_INPUT, in_data);
    CopyIn(QV_TAG_OUTPUT, out_data);
    CopyIn(QV_TAG_INPUT_GRAD, in_grad, req);
    if (param_.need_top_grad) CopyIn(QV_TAG_OUTPUT_GRAD, out_grad);
    Run([&] {
      CALL_BINDING(param_.pinfo, backward, ptrs_.size(), ptrs_.data(), ndims_.data(),
                   shapes_.data(), tags_.data());
    });
    CopyOut(QV_TAG_INPUT_GRAD, in_grad, req);
  }

 private:
  void Clear() {
    ptrs_.clear();
    ndims_.clear();
    shapes_.clear();
    tags_.clear();
  }

  /*! \brief Appends copies of the blobs to the arguments; zeros for results that will be added. */
  void CopyIn(int tag, const Blobs& blobs, const Requests& req = {}) {
    buffers_[tag].resize(blobs.size());
    for (size_t i = 0; i < blobs.size(); ++i) {
      const TBlob& blob = blobs[i];
      const float* data = blob.Typed<vexil::cpu, float>();
      const size_t size = blob.ndim() == 0 ? 0 : blob.Size();
      std::vector<float>& buffer = buffers_[tag][i];
      if (!req.empty() && req[i] == kAddTo) {
        buffer.assign(size, 0.0f);
      } else {
        buffer.assign(data, data + size);
      }
      ptrs_.push_back(buffer.data());
      ndims_.push_back(blob.ndim());
      shapes_.push_back(const_cast<unsigned*>(blob.shape_.begin()));
      tags_.push_back(tag);
    }
  }

  static void Run(const std::function<void()>& call) {
    if (const std::exception_ptr failure = RunCallback(call)) std::rethrow_exception(failure);
  }

  void CopyOut(int tag, const Blobs& blobs, const Requests& req) {
    for (size_t i = 0; i < blobs.size(); ++i) {
      if (req[i] == kNullOp || buffers_[tag][i].empty()) continue;
      TBlob result = blobs[i];
      result.dptr_ = buffers_[tag][i].data();
      CopyBlob(result, req[i] == kAddTo, blobs[i]);
    }
  }

  const NativeOpParam param_;
  /*! \brief By tag and position. Passes share them: the backward one reads the outputs, and so
   * never runs beside the forward one. */
  std::vector<std::vector<float>> buffers_[QV_TAG_OUTPUT_GRAD + 1];
  // The arguments of a callback, an entry for each array.
  std::vector<float*> ptrs_;
  std::vector<int> ndims_;
  std::vector<unsigned*> shapes_;
  std::vector<int> tags_;
};

class NativeOpProp : public TableProperty<NativeOpProp, NativeOpParam, NativeOp> {
 public:
  std::string TypeString() const override { return "_Native"; }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return OperatorProperty::DeclareBackwardDependency(
        param_.need_top_grad ? out_grad : std::vector<int>(), in_data, out_data);
  }
};

REGISTER_LAYER("_Native", NativeOpProp)
    .describe("Stub for implementing an operator implemented in native frontend language.")
    .add_arguments(NativeOpParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
