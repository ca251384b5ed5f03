/*! \file bridge.h
 *  \brief Makes layers and array functions known as operators, so that graphs can hold them. */
#pragma once

#include <quorvel/operator.h>
#include <zorbel/node.h>

namespace quorvel {
namespace op {

/*! \brief Registers an operator for every layer, and one for its gradients, "_backward_" + name. */
void RegisterLegacyOpProp();

/*! \brief Registers an operator for every array function; it runs through "FNDArrayFunction". */
void RegisterLegacyNDFunc();

/*! \brief Does both, once in a process. Whoever lists operators or loads a graph calls it first. */
void RegisterLayers();

/*! \brief The property that a layer's node and its gradient node share. */
const OperatorProperty& OpPropGetOpProperty(const zorbel::NodeAttrs& attrs);
/*! \brief The same for any node: null unless it is a layer's or its gradient's. */
const OperatorProperty* FindOpProperty(const zorbel::NodeAttrs& attrs);

}  // namespace op
}  // namespace quorvel
