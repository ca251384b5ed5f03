/*!
 * \file broadcast_reduce.h
 * \brief Repeating an array along some axes, and folding it back along them.
 *
 * Both go between a big shape and a small one, which has as many axes and size 1 along those.
 */
#pragma once

#include <quorvel/op_attr_types.h>
#include <vexil/reduce.h>

namespace quorvel {
namespace op {

/*!
 * \brief Merges neighbouring axes that are all kept or all repeated.
 *
 * The results have two axes or five, the last of them 1 if fewer are left. More are refused.
 */
void BroadcastReduceShapeCompact(const TShape& big, const TShape& small, TShape* new_big,
                                 TShape* new_small);

/*! \brief For inference: refuses shapes, once they are known, with too many runs or elements. */
void CheckBroadcastReduce(const TShape& big, const TShape& small);

/*! \brief The elements of a blob, which must be as many as those of `shape`. */
template <typename T>
T* ElementsInShape(const TBlob& blob, const TShape& shape) {
  T* const data = blob.Typed<vexil::cpu, T>();
  CHECK_EQ(blob.Size(), shape.Size())
      << "TBlob.get_with_shape: new and old shape do not match total elements";
  return data;
}

/*! \brief Repeats `in`, whose elements are taken in shape `small`, to the shape of `out`. */
void BroadcastComputeImpl(OpReqType req, const TBlob& out, const TBlob& in, const TShape& small);

/*!
 * \brief Refuses a reduction that does not end in shape `to`, or that folds nothing.
 * \return Whether a result begins with its first value. Only rows of a matrix, which may be empty,
 *  begin with the reducer's start value.
 */
bool CheckReduction(const TShape& to, const TShape& from);

/*! \brief The part of ReduceToAssign that is the same for whatever is reduced. */
template <typename Reducer, typename T>
void ReduceSource(const vexil::loop::Output& output, const TShape& to, const TShape& from,
                  const vexil::loop::Source<T>& source) {
  if (to == from) {
    vexil::loop::Loop copy = source.loop;
    copy.output = output;
    vexil::loop::Run(copy, from.Size());
    return;
  }
  const bool from_first = CheckReduction(to, from);
  const vexil::loop::ReductionShape shape(from, to);
  vexil::loop::Reduction<Reducer, T>(source, shape, from_first, T(1), output).Run();
}

// Many sources sum, and one compiles the loops.
#define QUORVEL_SUM_OF(T)                                                                   \
  template void ReduceSource<vexil::red::sum, T>(const vexil::loop::Output&, const TShape&, \
                                                 const TShape&, const vexil::loop::Source<T>&)
extern QUORVEL_SUM_OF(float);
extern QUORVEL_SUM_OF(double);
extern QUORVEL_SUM_OF(vexil::half_t);
extern QUORVEL_SUM_OF(uint8_t);
extern QUORVEL_SUM_OF(int32_t);

/*!
 * \brief Reduces OP::Map(in...), of shape `from`, into `out`, of shape `to`, by the request.
 *
 * The shapes are compacted ones, of two axes or five. The operands are those of vexil::Map: arrays,
 * numbers and what vexil::Broadcast returns. Where the shapes are equal nothing is folded, and
 * `out` may be an operand.
 *
 *     ReduceToAssign<vexil::red::sum, vexil::op::mul>(req, lshape, lhs_grad, oshape, out_grad,
 *                                                     vexil::Broadcast(rhs, rshape, oshape));
 */
template <typename Reducer, typename OP = vexil::op::identity, typename T, typename... In>
void ReduceToAssign(OpReqType req, const TShape& to, T* out, const TShape& from, const In&... in) {
  if (req == kNullOp) return;
  const vexil::loop::Computation<OP, T, In...> values(in...);
  ReduceSource<Reducer>(vexil::loop::MakeOutput(req == kAddTo, out), to, from, values.source());
}

/*! \brief Reduces OP::Map(in) to shape `small`, in which the elements of `out` are taken. */
template <typename Reducer, typename OP = vexil::op::identity>
void ReduceAxesComputeImpl(OpReqType req, const TBlob& out, const TBlob& in, const TShape& small) {
  TShape from, to;
  BroadcastReduceShapeCompact(in.shape_, small, &from, &to);
  vexil::TypeFlagSwitch(out.type_flag_, [&](auto type) {
    using T = decltype(type);
    T* const results = ElementsInShape<T>(out, to);
    ReduceToAssign<Reducer, OP>(req, to, results, from, ElementsInShape<T>(in, from));
  });
}

}  // namespace op
}  // namespace quorvel
