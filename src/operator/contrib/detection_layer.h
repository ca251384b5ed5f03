/*! \file detection_layer.h
 *  \brief What the layers of detection share as layers. */
#pragma once

#include <vexil/map.h>

#include <vector>

#include "operator/common/layer.h"

namespace quorvel {
namespace op {

/*! \brief The base of operators that choose and rank: all their gradients are 0. */
template <typename T>
class DetectionOp : public Operator {
 public:
  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    for (size_t i = 0; i < in_grad.size(); ++i) {
      if (req[i] == kNullOp || req[i] == kAddTo) continue;
      vexil::Map<vexil::op::identity>(false, in_grad[i].Size(), in_grad[i].dptr<T>(), T(0));
    }
  }
};

/*! \brief Makes an operator for any floating type, though inference lets only float32 through. */
class MultiBoxFactory {
 public:
  virtual Operator* CreateOp(int dtype) const = 0;

 protected:
  ~MultiBoxFactory() = default;
};

/*! \brief The base of a property whose operators are `Op<T>`. Its `Make` ends in `CreateOp`. */
template <typename Layer, typename Param, template <typename> class Op>
class MultiBoxProperty : public Float32Only<LayerProperty<Layer, Param>>, public MultiBoxFactory {
 public:
  Operator* CreateOperator(Context ctx) const override { LOG(FATAL) << "Not implemented"; }
  Operator* CreateOp(int dtype) const override {
    return vexil::RealTypeFlagSwitch(
        dtype, [&](auto type) -> Operator* { return new Op<decltype(type)>(this->param_); });
  }
};

/*! \brief Lets a kernel that can only store obey any request. Commit() ends its work. */
template <typename T>
class StoredOutput {
 public:
  StoredOutput(const TBlob& out, OpReqType req)
      : out_(out.dptr<T>()), req_(req), aside_(req == kNullOp || req == kAddTo ? out.Size() : 0) {}

  T* data() { return aside_.empty() ? out_ : aside_.data(); }
  void Commit() {
    if (req_ == kAddTo) vexil::Map<vexil::op::identity>(true, aside_.size(), out_, aside_.data());
  }

 private:
  T* const out_;
  const OpReqType req_;
  std::vector<T> aside_;
};

}  // namespace op
}  // namespace quorvel
