// The largest and the smallest elements along axes.
#include "operator/tensor/reduce.h"

namespace quorvel {
namespace op {
namespace {

/*! \brief Begins beyond every finite value, so that the extreme of infinities is one of them. */
template <typename Extreme>
struct FromInfinity : public Extreme {
  template <typename T>
  static void StartValue(T& accumulator) {
    accumulator = vexil::loop::Neutral<Extreme, T>();
  }
};

/*! \brief Every element that equals the extreme receives its whole gradient. */
void ExtremeBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                     const Requests& req, const Blobs& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    const ReduceGradArrays<decltype(type)> arrays(attrs, inputs, outputs);
    arrays.template Propagate<vexil_op::eq>(req[0], arrays.out);
  });
}

REGISTER_REDUCE_USE_IN_OUT("max", ReduceAxesCompute<FromInfinity<vexil::red::maximum>>,
                           ExtremeBackward)
    .add_alias("max_axis")
    .describe(get_reduce_axes_description("max") + DEFINED_HERE);

REGISTER_REDUCE_USE_IN_OUT("min", ReduceAxesCompute<FromInfinity<vexil::red::minimum>>,
                           ExtremeBackward)
    .add_alias("min_axis")
    .describe(get_reduce_axes_description("min") + DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
