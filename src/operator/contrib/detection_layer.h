/*! \file detection_layer.h
 *  \brief What the layers of detection share as layers. */
#pragma once

#include <vexil/map.h>

#include <limits>
#include <vector>

#include "operator/common/layer.h"

namespace quorvel {
namespace op {

/*! \brief The base of operators that choose and rank: all their gradients are 0. */
template <typename T>
class DetectionOp : public Operator {
 public:
  void Backward(const OpContext& ctx, const std::vector<TBlob>& out_grad,
                const std::vector<TBlob>& in_data, const std::vector<TBlob>& out_data,
                const std::vector<OpReqType>& req, const std::vector<TBlob>& in_grad,
                const std::vector<TBlob>& aux_states) override {
    for (size_t i = 0; i < in_grad.size(); ++i) {
      if (req[i] == kNullOp || req[i] == kAddTo) continue;
      vexil::Map<vexil::op::identity>(false, in_grad[i].Size(), in_grad[i].dptr<T>(), T(0));
    }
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

/*! \brief The dimension that holds `each` entries for `count` things. */
inline uint32_t DimensionFor(uint64_t count, uint64_t each) {
  CHECK(each == 0 || count <= std::numeric_limits<uint32_t>::max() / each)
      << count << " times " << each << " entries are too many for one dimension";
  return static_cast<uint32_t>(count * each);
}

}  // namespace op
}  // namespace quorvel
