/*! \file softmax.h
 *  \brief The softmax of arrays along an axis, and its gradient. */
#pragma once

#include <vexil/softmax.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {

/*! \brief `Result` is one of those of vexil::Softmax. */
template <typename Result, typename T>
void SoftmaxForward(uint32_t axis, const TBlob& data, OpReqType req, const TBlob& out) {
  if (req == kNullOp) return;
  const vexil::Shape<3> shape = data.shape_.FlatTo3D(axis, axis);
  vexil::Softmax<Result>(out.get_with_shape<vexil::cpu, 3, T>(shape),
                         data.get_with_shape<vexil::cpu, 3, T>(shape), req == kAddTo);
}

// Functors of the output's gradient, the output and the sum of `Term` of both over their line.

struct softmax_bwd {
  using Term = vexil::op::mul;
  template <typename T>
  static T Map(T ograd, T out, T sum) {
    return out * T(ograd - sum);
  }
};
struct log_softmax_bwd {
  using Term = vexil_op::left;
  template <typename T>
  static T Map(T ograd, T out, T sum) {
    return ograd - T(vexil::math::exp(out) * vexil::Real<T>(sum));
  }
};

template <typename OP, typename T>
void SoftmaxBackward(uint32_t axis, const Resource& workspace, const TBlob& out_grad,
                     const TBlob& out, OpReqType req, const TBlob& in_grad) {
  if (req == kNullOp) return;
  const TShape shape = in_grad.shape_.FlatTo3D(axis, axis), lines = {shape[0], 1, shape[2]};
  const size_t size = shape.Size();
  const T *const grad = Elements<T>(out_grad, size), *const y = Elements<T>(out, size);
  T* const sums = workspace.get_space<T>(lines.Size());
  vexil::Reduce<vexil::red::sum, typename OP::Term>(false, lines, sums, shape, grad, y);
  vexil::Map<OP>(req == kAddTo, size, in_grad.dptr<T>(), grad, y,
                 vexil::Broadcast(sums, lines, shape));
}

}  // namespace op
}  // namespace quorvel
