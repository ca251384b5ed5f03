/*!
 * \file elemwise.h
 * \brief Operators that compute one element after another: what they do and how they register.
 *
 * Such an operator is a functor with a static `Map` from elements to an element, and a gradient is
 * the functor of a derivative. Element types, requests, loops, inference and documentation are
 * here:
 *
 *     struct Square {
 *       template <typename T>
 *       static T Map(T x) { return x * x; }
 *     };
 *     struct SquareGrad {
 *       template <typename T>
 *       static T Map(T x) { return T(2) * x; }
 *     };
 *
 *     REGISTER_UNARY("square", Square)
 *         .describe("The square of every element." DEFINED_HERE)
 *         .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseIn{"_backward_square"});
 *     REGISTER_UNARY_GRAD("_backward_square", SquareGrad);
 */
#pragma once

#include <vexil/vexil.h>

#include <utility>
#include <vector>

#include "operator/operator_common.h"

namespace quorvel {
namespace op {

/*! \brief The elements of an operand, or the number that stands in for them. */
template <typename DType>
const DType* Elements(const TBlob& blob, size_t size) {
  CHECK_EQ(blob.Size(), size) << "Assignment: Shape of Tensors are not consistent with target, "
                              << "eshape: (" << blob.Size() << ",) dshape:(" << size << ",)";
  return blob.Typed<vexil::cpu, DType>();
}
template <typename DType>
DType Elements(DType number, size_t size) {
  return number;
}

/*!
 * \brief out[i] = OP::Map(in[i]...), by the request. Operands are blobs or numbers of type DType.
 *
 * The result may lie in the memory of an operand.
 */
template <typename OP, typename DType, typename... In>
void Elementwise(OpReqType req, const TBlob& out, const In&... in) {
  if (req == kNullOp) return;
  const size_t size = out.Size();
  vexil::Map<OP>(req == kAddTo, size, out.Typed<vexil::cpu, DType>(), Elements<DType>(in, size)...);
}

/*! \brief "FCompute<cpu>" of an operator of one array. */
template <typename OP>
void UnaryCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                  const std::vector<TBlob>& inputs, const std::vector<OpReqType>& req,
                  const std::vector<TBlob>& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    Elementwise<OP, decltype(type)>(req[0], outputs[0], inputs[0]);
  });
}

/*! \brief "FCompute<cpu>" that copies the first input, unless the output is that memory already. */
void IdentityCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                     const std::vector<TBlob>& inputs, const std::vector<OpReqType>& req,
                     const std::vector<TBlob>& outputs);

/*! \brief "FCompute<cpu>" of an operator of two arrays of one shape. */
template <typename OP>
void BinaryCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                   const std::vector<TBlob>& inputs, const std::vector<OpReqType>& req,
                   const std::vector<TBlob>& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    Elementwise<OP, decltype(type)>(req[0], outputs[0], inputs[0], inputs[1]);
  });
}

/*! \brief The gradient of an operand: that of the result times the derivative G. */
template <typename G>
struct ChainRule {
  template <typename T, typename... X>
  static T Map(T ograd, X... x) {
    return ograd * vexil::Cast<T>(G::Map(x...));
  }
};

// The gradients of operators of two arrays. The first gradient is finished before the second one,
// which may then take the memory of the output's gradient.

/*! \brief LOP and ROP of the output's gradient. */
template <typename LOP, typename ROP>
void BinaryBackwardUseNone(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                           const std::vector<TBlob>& inputs, const std::vector<OpReqType>& req,
                           const std::vector<TBlob>& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    Elementwise<LOP, decltype(type)>(req[0], outputs[0], inputs[0]);
    Elementwise<ROP, decltype(type)>(req[1], outputs[1], inputs[0]);
  });
}

/*! \brief The output's gradient times LOP and ROP, the derivatives by each operand, of both. */
template <typename LOP, typename ROP>
void BinaryBackwardUseIn(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                         const std::vector<TBlob>& inputs, const std::vector<OpReqType>& req,
                         const std::vector<TBlob>& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using DType = decltype(type);
    Elementwise<ChainRule<LOP>, DType>(req[0], outputs[0], inputs[0], inputs[1], inputs[2]);
    Elementwise<ChainRule<ROP>, DType>(req[1], outputs[1], inputs[0], inputs[1], inputs[2]);
  });
}

/*! \brief "FInplaceOption" from a list of pairs (input, output). */
inline zorbel::FInplaceOption Inplace(std::vector<std::pair<int, int>> pairs) {
  return [pairs = std::move(pairs)](const zorbel::NodeAttrs& attrs) { return pairs; };
}

/*! \brief Registers an operator of one array whose result may take its memory. */
#define REGISTER_UNARY(name, OP) REGISTER_UNARY_COMPUTE(name, UnaryCompute<OP>)

/*! \brief The same with an "FCompute<cpu>" of its own. */
#define REGISTER_UNARY_COMPUTE(name, compute)                                \
  ZORBEL_REGISTER_OP(name)                                                   \
      .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<1, 1>)     \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)        \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}})) \
      .set_attr<FCompute>("FCompute<cpu>", compute)                          \
      .add_argument("data", "ndarray-or-symbol", "The input")

/*! \brief Registers an operator of two arrays, lhs and rhs, of one shape and type. */
#define REGISTER_BINARY(name, OP)                                                    \
  ZORBEL_REGISTER_OP(name)                                                           \
      .set_num_inputs(2)                                                             \
      .set_attr<zorbel::FListInputNames>("FListInputNames", LhsRhsNames)             \
      .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<2, 1>)             \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<2, 1>)                \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}, {1, 0}})) \
      .set_attr<FCompute>("FCompute<cpu>", BinaryCompute<OP>)                        \
      .add_argument("lhs", "ndarray-or-symbol", "first input")                       \
      .add_argument("rhs", "ndarray-or-symbol", "second input")

/*!
 * \brief Registers the gradient of an operator of one array from its derivative G, which is given
 *  the operator's input or output: whichever the operator's "FGradient" passes on.
 */
#define REGISTER_UNARY_GRAD(name, G) REGISTER_BINARY(name, ChainRule<G>)

/*! \brief Registers the gradients by lhs and rhs from LOP and ROP of the output's gradient. */
#define REGISTER_BINARY_GRAD_USE_NONE(name, LOP, ROP) \
  REGISTER_BINARY_GRAD(name, 1, Inplace({{0, 0}, {0, 1}}), (BinaryBackwardUseNone<LOP, ROP>))

/*! \brief Registers the gradients by lhs and rhs from the derivatives, functors of both. */
#define REGISTER_BINARY_GRAD_USE_IN(name, LOP, ROP) \
  REGISTER_BINARY_GRAD(name, 3, Inplace({{0, 1}}), (BinaryBackwardUseIn<LOP, ROP>))

#define REGISTER_BINARY_GRAD(name, num_inputs, inplace, compute)   \
  ZORBEL_REGISTER_OP(name)                                         \
      .set_num_inputs(num_inputs)                                  \
      .set_num_outputs(2)                                          \
      .set_attr<zorbel::TIsBackward>("TIsBackward", true)          \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", inplace) \
      .set_attr<FCompute>("FCompute<cpu>", compute)

}  // namespace op
}  // namespace quorvel
