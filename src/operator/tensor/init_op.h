/*! \file init_op.h
 *  \brief The parameters of operators that make an array out of nothing. */
#pragma once

#include <string>

#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {

constexpr char kContextDescription[] =
    "Context of output, in format [cpu|gpu|cpu_pinned](n).Only used for imperative calls.";

struct InitOpParam : kestro::Parameter<InitOpParam> {
  TShape shape;
  std::string ctx;
  /*! \brief An element-type flag; -1, which no text sets, leaves the type to inference. */
  int dtype;

  KESTRO_DECLARE_PARAMETER(InitOpParam) {
    KESTRO_DECLARE_FIELD(shape).set_default(TShape()).describe("The shape of the output");
    KESTRO_DECLARE_FIELD(ctx).set_default("").describe(kContextDescription);
    AddTypeNames(KESTRO_DECLARE_FIELD(dtype))
        .set_default(vexil::kFloat32)
        .describe("Target data type.");
  }
};

}  // namespace op
}  // namespace quorvel
