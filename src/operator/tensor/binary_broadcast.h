/*!
 * \file binary_broadcast.h
 * \brief Operators of two arrays that broadcast: what they do and how they register.
 *
 * The shapes are aligned at their last axis. An operand is repeated along the axes where it has
 * size 1 or that it lacks, and its gradient is summed along them. The functors are those of
 * elemwise.h, and so are the compiled loops: all forms of an operator belong into one source.
 */
#pragma once

#include "operator/common/elemwise.h"
#include "operator/tensor/broadcast_reduce.h"

namespace quorvel {
namespace op {

/*! \brief "FInferShape": the output's shape from those of lhs and rhs, never the other way. */
bool BinaryBroadcastShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs);

/*! \brief The shapes of two operands and their result, in five axes each. */
struct CompactShapes {
  TShape lhs, rhs, out;
};

/*!
 * \brief Merges neighbouring axes along which the same operand, or none, is repeated.
 *
 * The last axes are 1 if fewer than five are left. More are refused.
 */
CompactShapes BinaryBroadcastShapeCompact(const TShape& lshape, const TShape& rshape);

/*! \brief The elements of a blob, taken in shape `from` and repeated to shape `to`. */
template <typename DType>
vexil::Strided<DType> Repeated(const TBlob& blob, const TShape& from, const TShape& to) {
  return vexil::Broadcast(ElementsInShape<DType>(blob, from), from, to);
}

/*! \brief "FCompute<cpu>" of an operator of two arrays that broadcast. */
template <typename OP>
void BinaryBroadcastCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                            const Blobs& inputs, const Requests& req, const Blobs& outputs) {
  if (inputs[0].shape_ == inputs[1].shape_)
    return BinaryCompute<OP>(attrs, ctx, inputs, req, outputs);
  if (req[0] == kNullOp) return;
  const CompactShapes shapes = BinaryBroadcastShapeCompact(inputs[0].shape_, inputs[1].shape_);
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using DType = decltype(type);
    vexil::Map<OP>(req[0] == kAddTo, shapes.out.Size(),
                   ElementsInShape<DType>(outputs[0], shapes.out),
                   Repeated<DType>(inputs[0], shapes.lhs, shapes.out),
                   Repeated<DType>(inputs[1], shapes.rhs, shapes.out));
  });
}

// The first gradient is finished before the second one, which may then take the memory of the
// output's gradient.

/*! \brief OP of an element, as part of a sum that begins with 0 and so is never -0. */
template <typename OP>
UNARY_FUNCTOR(FromZero, T(0) + T(OP::Map(x)));

/*! \brief A saver that takes OP of each value. */
template <typename Saver, typename OP>
struct SaveMapped {
  template <typename T>
  static void Apply(T& target, T value) {
    Saver::Apply(target, T(OP::Map(value)));
  }
};

/*!
 * \brief Sums OP of `in`, taken in shape `from`, into `out`, taken in shape `to`.
 *
 * OP at most changes the sign, and so can wait for the sums: an array is summed faster as it is.
 */
template <typename OP, typename DType>
void SumSigned(OpReqType req, const TBlob& out, const TShape& to, const TBlob& in,
               const TShape& from) {
  if (req == kNullOp) return;
  if (to == from) return Elementwise<FromZero<OP>, DType>(req, out, in);
  using vexil::loop::MakeOutput;
  DType* const sums = ElementsInShape<DType>(out, to);
  const DType* const data = ElementsInShape<DType>(in, from);
  const vexil::loop::Computation<vexil::op::identity, DType, const DType*> terms(data);
  ReduceSource<vexil::red::sum>(req == kAddTo
                                    ? MakeOutput<SaveMapped<vexil::sv::plusto, FromZero<OP>>>(sums)
                                    : MakeOutput<SaveMapped<vexil::sv::saveto, FromZero<OP>>>(sums),
                                to, from, terms.source());
}

/*! \brief Sums of LOP and ROP of the output's gradient. */
template <typename LOP, typename ROP>
void BinaryBroadcastBackwardUseNone(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                                    const Blobs& inputs, const Requests& req,
                                    const Blobs& outputs) {
  if (outputs[0].shape_ == outputs[1].shape_ || inputs[0].Size() == 1) {
    return BinaryBackwardUseNone<LOP, ROP>(attrs, ctx, inputs, req, outputs);
  }
  const CompactShapes shapes = BinaryBroadcastShapeCompact(outputs[0].shape_, outputs[1].shape_);
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using DType = decltype(type);
    SumSigned<LOP, DType>(req[0], outputs[0], shapes.lhs, inputs[0], shapes.out);
    SumSigned<ROP, DType>(req[1], outputs[1], shapes.rhs, inputs[0], shapes.out);
  });
}

/*! \brief Sums `ograd` times G of the operands, all of shape `from`, into `out`, of shape `to`. */
template <typename G, typename DType>
void SumChained(OpReqType req, const TBlob& out, const TShape& to, const TShape& from,
                const DType* ograd, const vexil::Strided<DType>& lhs,
                const vexil::Strided<DType>& rhs) {
  using vexil::red::sum;
  DType* const sums = ElementsInShape<DType>(out, to);
  if constexpr (std::is_same_v<G, vexil_op::left> || std::is_same_v<G, vexil_op::right>) {
    // An operand would be repeated into buffers even if nothing read them.
    ReduceToAssign<sum, vexil::op::mul>(req, to, sums, from, ograd,
                                        std::is_same_v<G, vexil_op::left> ? lhs : rhs);
  } else {
    ReduceToAssign<sum, ChainRule<G>>(req, to, sums, from, ograd, lhs, rhs);
  }
}

/*! \brief Sums of the output's gradient times LOP and ROP, the derivatives by each operand. */
template <typename LOP, typename ROP>
void BinaryBroadcastBackwardUseIn(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                                  const Blobs& inputs, const Requests& req, const Blobs& outputs) {
  if (outputs[0].shape_ == outputs[1].shape_) {
    return BinaryBackwardUseIn<LOP, ROP>(attrs, ctx, inputs, req, outputs);
  }
  const CompactShapes shapes = BinaryBroadcastShapeCompact(outputs[0].shape_, outputs[1].shape_);
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using DType = decltype(type);
    const DType* const ograd = ElementsInShape<DType>(inputs[0], shapes.out);
    const auto lhs = Repeated<DType>(inputs[1], shapes.lhs, shapes.out);
    const auto rhs = Repeated<DType>(inputs[2], shapes.rhs, shapes.out);
    SumChained<LOP>(req[0], outputs[0], shapes.lhs, shapes.out, ograd, lhs, rhs);
    SumChained<ROP>(req[1], outputs[1], shapes.rhs, shapes.out, ograd, lhs, rhs);
  });
}

/*! \brief Registers an operator of two arrays, lhs and rhs, that broadcast. */
#define REGISTER_BROADCAST(name, OP) \
  REGISTER_BINARY_COMPUTE(name, BinaryBroadcastShape, BinaryBroadcastCompute<OP>)

/*!
 * \brief The same with its gradients, as "_backward_" and its name.
 *
 * LOP and ROP are functors of the output's gradient, or in the second form the derivatives.
 */
#define REGISTER_BROADCAST_USE_NONE(name, OP, LOP, ROP)                 \
  REGISTER_BINARY_GRAD("_backward_" name, 1, Inplace({{0, 0}, {0, 1}}), \
                       (BinaryBroadcastBackwardUseNone<LOP, ROP>));     \
  REGISTER_BROADCAST(name, OP).set_attr<zorbel::FGradient>("FGradient", \
                                                           ElemwiseGradUseNone{"_backward_" name})

#define REGISTER_BROADCAST_USE_IN(name, OP, LOP, ROP)                   \
  REGISTER_BINARY_GRAD("_backward_" name, 3, Inplace({{0, 1}}),         \
                       (BinaryBroadcastBackwardUseIn<LOP, ROP>));       \
  REGISTER_BROADCAST(name, OP).set_attr<zorbel::FGradient>("FGradient", \
                                                           ElemwiseGradUseIn{"_backward_" name})

}  // namespace op
}  // namespace quorvel
