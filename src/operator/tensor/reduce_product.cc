// Products along axes.
#include <algorithm>

#include "operator/tensor/reduce.h"

namespace quorvel {
namespace op {
namespace {

struct Product {
  /*! \brief In another order a part may overflow or vanish where the whole does not. */
  static constexpr bool kAnyOrder = false;

  template <typename T>
  static void StartValue(T& accumulator) {
    accumulator = T(1);
  }
  template <typename T>
  static void Fold(T& accumulator, T value) {
    accumulator = vexil::op::mul::Map(accumulator, value);
  }
};

UNARY_FUNCTOR(OneIfNan, x != x ? T(1) : x);
UNARY_FUNCTOR(IsZero, x == T(0));

/*! \brief An element as a factor of the derivative by a zero. */
template <bool skip_nan>
UNARY_FUNCTOR(OtherFactor, x == T(0) || (skip_nan && x != x) ? T(1) : x);

/*! \brief The product of an element's fellows. That of a zero cannot be had by dividing. */
template <bool skip_nan>
struct ProductGrad {
  template <typename T>
  static T Map(T x, T out, T at_zero) {
    const T others = x == T(0) ? at_zero : vexil::Quotient(out, x);
    return skip_nan && x != x ? T(0) : others;
  }
};

/*! \brief For each result, its derivative by a factor that is 0: nothing if there is a second. */
template <bool skip_nan, typename T>
std::vector<T> DerivativesAtZero(const ReduceGradArrays<T>& arrays) {
  const size_t size = arrays.small.Size();
  std::vector<T> others(size, T(0));
  const auto may_hold_zero = [](T product) { return product == T(0) || product != product; };
  if (std::none_of(arrays.out, arrays.out + size, may_hold_zero)) return others;
  std::vector<int32_t> zeros(size);
  ReduceToAssign<vexil::red::sum, IsZero>(kWriteTo, arrays.small, zeros.data(), arrays.big,
                                          arrays.data);
  ReduceToAssign<Product, OtherFactor<skip_nan>>(kWriteTo, arrays.small, others.data(), arrays.big,
                                                 arrays.data);
  for (size_t i = 0; i < size; ++i) {
    if (zeros[i] != 1) others[i] = T(0);
  }
  return others;
}

template <bool skip_nan>
void ProductBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                     const Requests& req, const Blobs& outputs) {
  if (req[0] == kNullOp) return;
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    const ReduceGradArrays<decltype(type)> arrays(attrs, inputs, outputs);
    const auto at_zero = DerivativesAtZero<skip_nan>(arrays);
    arrays.template Propagate<ProductGrad<skip_nan>>(req[0], arrays.out, at_zero.data());
  });
}

REGISTER_REDUCE_USE_IN_OUT("prod", ReduceAxesCompute<Product>, ProductBackward<false>)
    .describe(get_reduce_axes_description("product") + DEFINED_HERE);

REGISTER_REDUCE_USE_IN_OUT("nanprod", (ReduceAxesCompute<Product, OneIfNan>), ProductBackward<true>)
    .describe(R"(Compute the product of array elements over given axes with ``NaN`` ignored

Refer to ``prod`` for more details.

)" DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
