/*! \file custom.h
 *  \brief The types of operators that bindings register for the layer "Custom". */
#pragma once

#include <quorvel/c_api.h>

#include <string>

namespace quorvel {
namespace op {

/*! \brief Makes `creator` describe all operators of that type from now on. */
void RegisterCustomOp(const std::string& op_type, CustomOpPropCreator creator);

}  // namespace op
}  // namespace quorvel
