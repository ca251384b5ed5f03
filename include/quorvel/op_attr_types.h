/*! \file op_attr_types.h
 *  \brief What kernels are called with, and the operator attributes that the framework adds. */
#pragma once

#include <quorvel/base.h>
#include <quorvel/engine.h>
#include <quorvel/resource.h>
#include <quorvel/tensor_blob.h>
#include <zorbel/node.h>
#include <zorbel/op_attr_types.h>

#include <cstdint>
#include <functional>
#include <vector>

namespace quorvel {

class NDArray;
class Operator;

/*! \brief What an operator does with one of its outputs. */
enum OpReqType : uint32_t {
  /*! \brief Leaves it alone. */
  kNullOp,
  /*! \brief Stores the result. */
  kWriteTo,
  /*! \brief Stores the result over the memory of an input. */
  kWriteInplace,
  /*! \brief Adds the result to what is there. */
  kAddTo
};

using Requests = std::vector<OpReqType>;
/*! \brief Element types, -1 being unknown. */
using Types = std::vector<int>;

/*! \brief What a kernel may use besides its arrays. */
struct OpContext {
  int is_train = 0;
  RunContext run_ctx;
  /*! \brief Called by an operator that finishes later (kExecAsync). */
  engine::CallbackOnComplete async_on_complete;
  /*! \brief The resources that the operator asked for, in the order of its request. */
  std::vector<Resource> requested;

  template <typename Device>
  vexil::Stream<Device>* get_stream() const {
    return static_cast<vexil::Stream<Device>*>(run_ctx.stream);
  }
};

/*! \brief "FCompute<cpu>": computes the outputs, each by its request, and is done when it returns.
 */
using FCompute =
    std::function<void(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                       const Requests& req, const Blobs& outputs)>;

/*! \brief "FResourceRequest": the resources that a node of the operator needs to run. */
using FResourceRequest =
    std::function<std::vector<ResourceRequest>(const zorbel::NodeAttrs& attrs)>;

/*! \brief "FNDArrayFunction": an operator that pushes its own work on arrays to the engine. */
using FNDArrayFunction =
    std::function<void(const zorbel::NodeAttrs& attrs, const std::vector<NDArray>& inputs,
                       std::vector<NDArray>* outputs)>;

/*! \brief "FCreateLayerOp": makes the object that runs a layer; the caller owns it. */
using FCreateLayerOp = std::function<Operator*(const zorbel::NodeAttrs& attrs, Context ctx,
                                               const Shapes& in_shape, const Types& in_type)>;

/*! \brief "TIsLayerOpBackward": whether the operator computes the gradients of a layer, whose node
 *  its own nodes name as their first control dependency. */
using TIsLayerOpBackward = bool;

/*!
 * \brief "TAcceptsEmptyInputs": whether the operator gives a meaning to an input without elements
 *  beside an output with elements, as a product over nothing does. Others are refused such arrays.
 *
 * Inference takes an extent of 0 for unknown, so its kernel compares the real sizes itself.
 */
using TAcceptsEmptyInputs = bool;

}  // namespace quorvel
