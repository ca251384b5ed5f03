/*! \file op_attr_types.h
 *  \brief The operator attributes that graphs, symbols and passes read. */
#pragma once

#include <zorbel/node.h>
#include <zorbel/tuple.h>

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace zorbel {

/*!
 * \brief "FInferShape": fills in what it can tell about the shapes of a node's inputs and outputs.
 *
 * A shape without dimensions is not known yet, and neither is a dimension of 0.
 * \return Whether all shapes are known now.
 */
using FInferShape = std::function<bool(const NodeAttrs& attrs, std::vector<TShape>* in_attrs,
                                       std::vector<TShape>* out_attrs)>;

/*! \brief "FInferType": the same for the flags of element types, where -1 is not known yet. */
using FInferType = std::function<bool(const NodeAttrs& attrs, std::vector<int>* in_attrs,
                                      std::vector<int>* out_attrs)>;

/*!
 * \brief "FGradient": adds the nodes that compute the gradients of a node's inputs.
 *
 * The result has one entry for each input of the node.
 * \param node The node to differentiate.
 * \param out_grads The gradient of each of its outputs.
 */
using FGradient = std::function<std::vector<NodeEntry>(const NodePtr& node,
                                                       const std::vector<NodeEntry>& out_grads)>;

/*! \brief "FInplaceOption": pairs of an input and an output that may share their memory. */
using FInplaceOption = std::function<std::vector<std::pair<int, int>>(const NodeAttrs& attrs)>;

/*! \brief "FMutateInputs": the inputs that the operator writes to. */
using FMutateInputs = std::function<std::vector<uint32_t>(const NodeAttrs& attrs)>;

/*! \brief "FIgnoreInputs": the inputs whose values the operator does not read. */
using FIgnoreInputs = std::function<std::vector<uint32_t>(const NodeAttrs& attrs)>;

/*! \brief "FListInputNames": the names of the inputs; a single "data" where it is not set. */
using FListInputNames = std::function<std::vector<std::string>(const NodeAttrs& attrs)>;

/*! \brief "FListOutputNames": the names of the outputs; "output", numbered if there are several,
 *  where it is not set. */
using FListOutputNames = std::function<std::vector<std::string>(const NodeAttrs& attrs)>;

/*! \brief "FNumVisibleOutputs": how many outputs symbols show; all where it is not set. */
using FNumVisibleOutputs = std::function<uint32_t(const NodeAttrs& attrs)>;

/*! \brief "FSetInputVarAttrOnCompose": may set attributes of a variable that becomes input `index`
 *  of a node, such as the values that it should start with. */
using FSetInputVarAttrOnCompose =
    std::function<void(const NodeAttrs& attrs, const NodePtr& variable, int index)>;

/*! \brief "TIsBackward": whether the operator computes the gradients of the node that its own nodes
 *  name as their first control dependency. */
using TIsBackward = bool;

}  // namespace zorbel
