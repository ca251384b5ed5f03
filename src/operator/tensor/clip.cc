// Elements limited to an interval.
#include <algorithm>
#include <cmath>
#include <limits>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

struct ClipParam : kestro::Parameter<ClipParam> {
  float a_min, a_max;
  KESTRO_DECLARE_PARAMETER(ClipParam) {
    KESTRO_DECLARE_FIELD(a_min).describe("Minimum value");
    KESTRO_DECLARE_FIELD(a_max).describe("Maximum value");
  }
};

/*!
 * \brief A bound as an element. One that an integer type cannot hold is the nearest that it can,
 * and NaN is `none`, which limits nothing.
 */
template <typename T>
T Bound(float bound, T none) {
  using Limits = std::numeric_limits<T>;
  if constexpr (std::is_integral_v<T>) {
    return std::isnan(bound) ? none : T(std::clamp<double>(bound, Limits::min(), Limits::max()));
  } else {
    return T(bound);
  }
}

struct clip {
  template <typename T>
  static T Map(T x, T low, T high) {
    return x > high ? high : x < low ? low : x;
  }
};
struct clip_grad {
  template <typename T>
  static T Map(T ograd, T x, T low, T high) {
    return (x > high) | (x < low) ? T(0) : ograd;
  }
};

/*! \brief "FCompute<cpu>": a functor of the inputs at some positions, and of the two bounds. */
template <typename OP, size_t... input>
void ClipCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                 const Requests& req, const Blobs& outputs) {
  const auto& param = kestro::get<ClipParam>(attrs.parsed);
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    Elementwise<OP, T>(req[0], outputs[0], inputs[input]...,
                       Bound(param.a_min, std::numeric_limits<T>::lowest()),
                       Bound(param.a_max, std::numeric_limits<T>::max()));
  });
}

ZORBEL_REGISTER_OP("clip")
    .describe(R"(Clip (limit) the values in an array, elementwise

Given an interval, values outside the interval are clipped to the interval edges. That is::

   clip(x) = max(min(x, a_max), a_min))" DEFINED_HERE)
    .set_attr_parse_fn(ParamParser<ClipParam>)
    .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<1, 1>)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)
    .set_attr<FCompute>("FCompute<cpu>", ClipCompute<clip, 0>)
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseIn{"_backward_clip"})
    .add_argument("data", "ndarray-or-symbol", "Source input")
    .add_arguments(ClipParam::__MANAGER__()->GetFieldInfo());

REGISTER_BACKWARD("_backward_clip", (ClipCompute<clip_grad, 0, 1>))
    .set_num_inputs(2)
    .set_attr_parse_fn(ParamParser<ClipParam>);

}  // namespace
}  // namespace op
}  // namespace quorvel
