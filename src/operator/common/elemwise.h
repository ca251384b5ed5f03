/*!
 * \file elemwise.h
 * \brief Operators that compute one element after another: what they do and how they register.
 *
 * Such an operator is a functor of elements, and its gradient the functor of a derivative. Element
 * types, requests, loops, inference and documentation are here. CONTRIBUTING.md has an example.
 */
#pragma once

#include <vexil/map.h>
#include <vexil/math.h>

#include <utility>
#include <vector>

#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {

// Functors.

/*!
 * \brief Defines a functor of an element x of type T by an expression.
 *
 * What it yields is converted to T. The functions of vexil::math compute in vexil::Real<T>.
 * Without the parentheses of (x * x), clang-format would take x for the type of a pointer.
 */
#define UNARY_FUNCTOR(Name, ...) \
  struct Name {                  \
    template <typename T>        \
    static auto Map(T x) {       \
      return __VA_ARGS__;        \
    }                            \
  }
/*! \brief The same for two elements, x and y. */
#define BINARY_FUNCTOR(Name, ...) \
  struct Name {                   \
    template <typename T>         \
    static auto Map(T x, T y) {   \
      return __VA_ARGS__;         \
    }                             \
  }

/*!
 * \brief Functors of operators, beside those of vexil::op. The operators are registered here as
 *  well, where `exp` is the functor and not the function of C.
 */
namespace vexil_op {

UNARY_FUNCTOR(negation, -x);
UNARY_FUNCTOR(square, (x * x));
BINARY_FUNCTOR(eq, x == y);
BINARY_FUNCTOR(ne, x != y);
BINARY_FUNCTOR(gt, x > y);
BINARY_FUNCTOR(ge, x >= y);
BINARY_FUNCTOR(lt, x < y);
BINARY_FUNCTOR(le, x <= y);
BINARY_FUNCTOR(left, x);
BINARY_FUNCTOR(right, y);

}  // namespace vexil_op

/*! \brief A running average that takes in one more value. */
struct MovingAverage {
  static float Map(float average, float value, float momentum) {
    return average * momentum + value * (1 - momentum);
  }
};

/*!
 * \brief The type in which several steps are computed for an element of type T: half precision is
 *  narrowed after each of them, everything else is a vexil::Real.
 */
template <typename T>
using Stepwise = std::conditional_t<std::is_same_v<T, vexil::half_t>, T, vexil::Real<T>>;

// What operators compute.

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

/*! \brief Evaluates an expression, or a number, into a tensor or a slice of one, by the request. */
template <typename Target, typename Value>
void Assign(OpReqType req, const Target& out, const Value& value) {
  if (req == kAddTo) {
    out += value;
  } else if (req != kNullOp) {
    vexil::MapExp<vexil::sv::saveto>(&out, value);
  }
}

/*! \brief "FCompute<cpu>" of an operator of one array. */
template <typename OP>
void UnaryCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                  const Requests& req, const Blobs& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    Elementwise<OP, decltype(type)>(req[0], outputs[0], inputs[0]);
  });
}

/*! \brief "FCompute<cpu>" that copies the first input, converted to the output's element type. */
void IdentityCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                     const Requests& req, const Blobs& outputs);

/*! \brief "FCompute<cpu>" of an operator of two arrays of one shape. */
template <typename OP>
void BinaryCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                   const Requests& req, const Blobs& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    Elementwise<OP, decltype(type)>(req[0], outputs[0], inputs[0], inputs[1]);
  });
}

/*! \brief "FCompute<cpu>" of an operator of an array and a number, which ParseScalarAttr has read.
 */
template <typename OP>
void BinaryScalarCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                         const Requests& req, const Blobs& outputs) {
  const double scalar = kestro::get<double>(attrs.parsed);
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using DType = decltype(type);
    Elementwise<OP, DType>(req[0], outputs[0], inputs[0], vexil::Cast<DType>(scalar));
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

/*! \brief The output's gradient times G, the derivative, of the second input and the number. */
template <typename G>
void BinaryScalarBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                          const Requests& req, const Blobs& outputs) {
  const double scalar = kestro::get<double>(attrs.parsed);
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using DType = decltype(type);
    Elementwise<ChainRule<G>, DType>(req[0], outputs[0], inputs[0], inputs[1],
                                     vexil::Cast<DType>(scalar));
  });
}

// The gradients of operators of two arrays. The first gradient is finished before the second one,
// which may then take the memory of the output's gradient.

/*! \brief LOP and ROP of the output's gradient. */
template <typename LOP, typename ROP>
void BinaryBackwardUseNone(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                           const Blobs& inputs, const Requests& req, const Blobs& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    Elementwise<LOP, decltype(type)>(req[0], outputs[0], inputs[0]);
    Elementwise<ROP, decltype(type)>(req[1], outputs[1], inputs[0]);
  });
}

/*! \brief The output's gradient times LOP and ROP, the derivatives by each operand, of both. */
template <typename LOP, typename ROP>
void BinaryBackwardUseIn(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                         const Requests& req, const Blobs& outputs) {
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

/*! \brief "FResourceRequest" of operators that need workspace. */
inline std::vector<ResourceRequest> TempSpace(const zorbel::NodeAttrs& attrs) {
  return {ResourceRequest::kTempSpace};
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

/*! \brief Registers an operator of an array and the parameter "scalar". */
#define REGISTER_BINARY_SCALAR(name, OP) \
  REGISTER_BINARY_SCALAR_COMPUTE(name, BinaryScalarCompute<OP>)

/*! \brief The same with an "FCompute<cpu>" of its own. */
#define REGISTER_BINARY_SCALAR_COMPUTE(name, compute)                        \
  ZORBEL_REGISTER_OP(name)                                                   \
      .set_attr_parse_fn(ParseScalarAttr)                                    \
      .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<1, 1>)     \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)        \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}})) \
      .set_attr<FCompute>("FCompute<cpu>", compute)                          \
      .add_argument("data", "ndarray-or-symbol", "source input")             \
      .add_argument("scalar", "float", "scalar input")

/*! \brief Registers the gradient of such an operator, which BinaryScalarBackward computes. */
#define REGISTER_BINARY_SCALAR_GRAD(name, compute)              \
  REGISTER_BINARY_COMPUTE(name, (ElemwiseShape<2, 1>), compute) \
      .set_attr_parse_fn(ParseScalarAttr)                       \
      .add_argument("scalar", "float", "scalar value")

/*! \brief Registers an operator of two arrays, lhs and rhs, of one shape and type. */
#define REGISTER_BINARY(name, OP) \
  REGISTER_BINARY_COMPUTE(name, (ElemwiseShape<2, 1>), BinaryCompute<OP>)

/*! \brief The same with an "FInferShape" and an "FCompute<cpu>" of its own. */
#define REGISTER_BINARY_COMPUTE(name, infer_shape, compute)                          \
  ZORBEL_REGISTER_OP(name)                                                           \
      .set_num_inputs(2)                                                             \
      .set_attr<zorbel::FListInputNames>("FListInputNames", LhsRhsInputNames)        \
      .set_attr<zorbel::FInferShape>("FInferShape", infer_shape)                     \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<2, 1>)                \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}, {1, 0}})) \
      .set_attr<FCompute>("FCompute<cpu>", compute)                                  \
      .add_argument("lhs", "ndarray-or-symbol", "first input")                       \
      .add_argument("rhs", "ndarray-or-symbol", "second input")

/*!
 * \brief Registers an operator of one array and, as "_backward_" and its name, its gradient.
 *
 * G is the derivative: a functor of the input, or in the second form of the output.
 */
#define REGISTER_UNARY_USE_IN(name, OP, G) REGISTER_UNARY_AND_GRAD(name, OP, G, ElemwiseGradUseIn)
#define REGISTER_UNARY_USE_OUT(name, OP, G) REGISTER_UNARY_AND_GRAD(name, OP, G, ElemwiseGradUseOut)

#define REGISTER_UNARY_AND_GRAD(name, OP, G, MakeNode) \
  REGISTER_BINARY("_backward_" name, ChainRule<G>);    \
  REGISTER_UNARY(name, OP).set_attr<zorbel::FGradient>("FGradient", MakeNode{"_backward_" name})

/*!
 * \brief Registers an operator of an array and a number and, as "_backward" and its name, its
 *  gradient. G is the derivative, a functor of the same two.
 */
#define REGISTER_BINARY_SCALAR_USE_IN(name, OP, G)                        \
  REGISTER_BINARY_SCALAR_GRAD("_backward" name, BinaryScalarBackward<G>); \
  REGISTER_BINARY_SCALAR(name, OP).set_attr<zorbel::FGradient>(           \
      "FGradient", ElemwiseGradUseIn{"_backward" name})

/*! \brief The same for two arrays of one shape, with the derivatives by lhs and by rhs. */
#define REGISTER_BINARY_USE_IN(name, OP, LOP, ROP)                   \
  REGISTER_BINARY_GRAD_USE_IN("_backward" name, LOP, ROP);           \
  REGISTER_BINARY(name, OP).set_attr<zorbel::FGradient>("FGradient", \
                                                        ElemwiseGradUseIn{"_backward" name})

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
