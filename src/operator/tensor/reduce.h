/*! \file reduce.h
 *  \brief What the reductions along axes share: parameters, inference and registration. */
#pragma once

#include <string>
#include <vector>

#include "operator/common/elemwise.h"
#include "operator/tensor/broadcast_reduce.h"

namespace quorvel {
namespace op {

struct ReduceAxesParam : public kestro::Parameter<ReduceAxesParam> {
  TShape axis;
  bool keepdims;
  KESTRO_DECLARE_PARAMETER(ReduceAxesParam) {
    KESTRO_DECLARE_FIELD(axis).set_default(TShape()).describe("The axes to perform the reduction.");
    KESTRO_DECLARE_FIELD(keepdims).set_default(false).describe(
        "If true, the axes which are reduced are left in the result as dimension with size one.");
  }
};

/*! \brief The attribute parser of the reductions and their gradients; it sorts the axes. */
void AxesParamParser(zorbel::NodeAttrs* attrs);

/*! \brief `shape` with size 1 along the node's axes, or along all if it names none. */
TShape ReducedShape(const zorbel::NodeAttrs& attrs, const TShape& shape);

bool ReduceAxesShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs);

/*! \brief The documentation of the reduction that computes `what`, such as "product". */
std::string get_reduce_axes_description(const std::string& what);

/*! \brief "FCompute<cpu>" that reduces OP of each element. */
template <typename Reducer, typename OP = vexil::op::identity>
void ReduceAxesCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                       const Requests& req, const Blobs& outputs) {
  ReduceAxesComputeImpl<Reducer, OP>(req[0], outputs[0], inputs[0],
                                     ReducedShape(attrs, inputs[0].shape_));
}

/*! \brief "FGradient": the named operator, of the output's gradient, the input and the output. */
struct ReduceGrad {
  const char* grad_op_name;
  std::vector<zorbel::NodeEntry> operator()(const zorbel::NodePtr& node,
                                            const std::vector<zorbel::NodeEntry>& ograds) const;
};

/*! \brief The blobs that a node made by ReduceGrad is given, as arrays of type T. */
template <typename T>
struct ReduceGradArrays {
  ReduceGradArrays(const zorbel::NodeAttrs& attrs, const Blobs& inputs, const Blobs& outputs) {
    const TShape& shape = outputs[0].shape_;
    BroadcastReduceShapeCompact(shape, ReducedShape(attrs, shape), &big, &small);
    igrad = ElementsInShape<T>(outputs[0], big);
    ograd = ElementsInShape<T>(inputs[0], small);
    data = ElementsInShape<T>(inputs[1], big);
    out = ElementsInShape<T>(inputs[2], small);
  }

  /*! \brief igrad = ograd * G::Map(data, per_result...), by the request. */
  template <typename G, typename... Small>
  void Propagate(OpReqType req, const Small*... per_result) const {
    if (req == kNullOp) return;
    vexil::Map<ChainRule<G>>(req == kAddTo, big.Size(), igrad, vexil::Broadcast(ograd, small, big),
                             data, vexil::Broadcast(per_result, small, big)...);
  }

  TShape big, small;
  T* igrad;
  const T* ograd;
  const T* data;
  const T* out;
};

/*! \brief Registers a reduction and, as "_backward_" and its name, its gradient. */
#define REGISTER_REDUCE(name, compute, MakeNode, grad_inputs, grad_compute)          \
  ZORBEL_REGISTER_OP("_backward_" name)                                              \
      .set_num_inputs(grad_inputs)                                                   \
      .set_attr_parse_fn(AxesParamParser)                                            \
      .set_attr<zorbel::TIsBackward>("TIsBackward", true)                            \
      .set_attr<FCompute>("FCompute<cpu>", grad_compute);                            \
  ZORBEL_REGISTER_OP(name)                                                           \
      .set_attr_parse_fn(AxesParamParser)                                            \
      .set_attr<zorbel::FInferShape>("FInferShape", ReduceAxesShape)                 \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)                \
      .set_attr<std::string>("TEmptyInputError", "can not reduce over empty tensor") \
      .set_attr<FCompute>("FCompute<cpu>", compute)                                  \
      .set_attr<zorbel::FGradient>("FGradient", MakeNode{"_backward_" name})         \
      .add_argument("data", "ndarray-or-symbol", "The input")                        \
      .add_arguments(ReduceAxesParam::__MANAGER__()->GetFieldInfo())

/*! \brief The gradient is computed from that of the output alone, or by a node of ReduceGrad. */
#define REGISTER_REDUCE_USE_NONE(name, compute, grad_compute) \
  REGISTER_REDUCE(name, compute, ElemwiseGradUseNone, 1, grad_compute)
#define REGISTER_REDUCE_USE_IN_OUT(name, compute, grad_compute) \
  REGISTER_REDUCE(name, compute, ReduceGrad, 3, grad_compute)

}  // namespace op
}  // namespace quorvel
