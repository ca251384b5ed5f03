/*! \file init_op.h
 *  \brief The parameters of operators that make an array out of nothing. */
#pragma once

#include <kestro/parameter.h>
#include <quorvel/tensor_blob.h>

#include <string>

namespace quorvel {
namespace op {

struct InitOpParam : kestro::Parameter<InitOpParam> {
  TShape shape;
  std::string ctx;
  /*! \brief An element-type flag; -1, which no text sets, leaves the type to inference. */
  int dtype;

  KESTRO_DECLARE_PARAMETER(InitOpParam) {
    KESTRO_DECLARE_FIELD(shape).set_default(TShape()).describe("The shape of the output");
    KESTRO_DECLARE_FIELD(ctx).set_default("").describe(
        "Context of output, in format [cpu|gpu|cpu_pinned](n)."
        "Only used for imperative calls.");
    KESTRO_DECLARE_FIELD(dtype)
        .add_enum("float32", vexil::DataType<float>::kFlag)
        .add_enum("float64", vexil::DataType<double>::kFlag)
        .add_enum("float16", vexil::DataType<vexil::half::half_t>::kFlag)
        .add_enum("uint8", vexil::DataType<uint8_t>::kFlag)
        .add_enum("int32", vexil::DataType<int32_t>::kFlag)
        .set_default(vexil::DataType<float>::kFlag)
        .describe("Target data type.");
  }
};

}  // namespace op
}  // namespace quorvel
