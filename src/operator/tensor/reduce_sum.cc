// Sums along axes, means, and the norm.
#include "operator/tensor/reduce.h"

namespace quorvel {
namespace op {
namespace {

using vexil::red::sum;

// Each element counts once in its sum, so the output's gradient is copied along the reduced axes.
// Its shape is worked out from the input's gradient, which works even if keepdims dropped those
// axes.
void SumBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                 const Requests& req, const Blobs& outputs) {
  BroadcastComputeImpl(req[0], outputs[0], inputs[0], ReducedShape(attrs, outputs[0].shape_));
}

REGISTER_REDUCE_USE_NONE("sum", ReduceAxesCompute<sum>, SumBackward)
    .add_alias("sum_axis")
    .describe(get_reduce_axes_description("sum") + DEFINED_HERE);

// A count is never converted to the element type, which may not hold it.

/*! \brief Divides sums on their way to an array. */
template <typename T>
struct Means {
  /*! \brief A sum of integers may wrap where their mean does not. */
  using Sum = std::conditional_t<std::is_integral_v<T>, int64_t, T>;
  using Count = std::conditional_t<std::is_integral_v<T>, int64_t, vexil::Real<T>>;

  T* out;
  // For integers this is int64_t and the division truncates: 3 and 4 have the mean 3. In uint8,
  // 200 and 100 would wrap to 44, but the wide sum 300 over 2 gives 150.
  Count count;
  bool add;

  // Receives finished sums in runs: sums[0] belongs to result number begin. The untyped pointers
  // must really refer to a Means<T> and to values of its Sum type.
  static void Write(void* means, size_t begin, size_t size, const void* sums) {
    const auto [out, count, add] = *static_cast<const Means*>(means);
    for (size_t i = 0; i < size; ++i) {
      const T mean = static_cast<T>(static_cast<const Sum*>(sums)[i] / count);
      out[begin + i] = add ? vexil::op::plus::Map(out[begin + i], mean) : mean;
    }
  }
};

void MeanCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                 const Requests& req, const Blobs& outputs) {
  if (req[0] == kNullOp) return;
  TShape from, to;
  BroadcastReduceShapeCompact(inputs[0].shape_, ReducedShape(attrs, inputs[0].shape_), &from, &to);
  // This also protects the division below: a result dimension is either 1 or the input's own, so
  // an input with elements has a result with elements.
  CHECK_NE(from.Size(), 0U) << "can not reduce over empty tensor";
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    using Sum = typename Means<T>::Sum;
    // The count is the number of elements behind each result: (2,3,4) over axes (0,2) gives 24 / 3
    // = 8.
    Means<T> means{ElementsInShape<T>(outputs[0], to),
                   static_cast<typename Means<T>::Count>(from.Size() / to.Size()),
                   req[0] == kAddTo};
    const vexil::loop::Computation<vexil::op::identity, Sum, T*> values(
        ElementsInShape<T>(inputs[0], from));
    // The sums are formed in the type Sum and reach the output only through Write, which divides
    // them and honours an add request. The local means is passed by address, so it has to outlive
    // this call.
    ReduceSource<sum>({&means, sizeof(Sum), Means<T>::Write}, to, from, values.source());
  });
}

// The gradient is converted before the division, so an integer gradient is not divided as an
// integer.
struct Share {
  template <typename T>
  static auto Map(T ograd, vexil::Real<T> count) {
    return vexil::Real<T>(ograd) / count;
  }
};

void MeanBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                  const Requests& req, const Blobs& outputs) {
  const TBlob& igrad = outputs[0];
  TShape big, small;
  BroadcastReduceShapeCompact(igrad.shape_, ReducedShape(attrs, igrad.shape_), &big, &small);
  // An empty input has no gradient to write, and its result may be empty too, so leaving here
  // avoids dividing 0 by 0 below.
  if (req[0] == kNullOp || big.Size() == 0) return;
  vexil::TypeFlagSwitch(igrad.type_flag_, [&](auto type) {
    using T = decltype(type);
    // Each element gets an equal part of its mean's gradient: with 12 elements and 3 means, a
    // quarter.
    vexil::Map<Share>(req[0] == kAddTo, big.Size(), igrad.dptr<T>(),
                      vexil::Broadcast(ElementsInShape<T>(inputs[0], small), small, big),
                      static_cast<vexil::Real<T>>(big.Size() / small.Size()));
  });
}

REGISTER_REDUCE_USE_NONE("mean", MeanCompute, MeanBackward)
    .describe(get_reduce_axes_description("mean") + DEFINED_HERE);

UNARY_FUNCTOR(ZeroIfNan, x != x ? T(0) : x);
// A NaN differs from itself, so this is 0 for a NaN and 1 for any other value. The gradient thus
// skips the elements that ZeroIfNan left out of the sum.
UNARY_FUNCTOR(nansum_grad, x == x);

void NanSumBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                    const Requests& req, const Blobs& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    const ReduceGradArrays<decltype(type)> arrays(attrs, inputs, outputs);
    // The derivative depends on the input element alone, so no array per result is passed.
    arrays.template Propagate<nansum_grad>(req[0]);
  });
}

REGISTER_REDUCE_USE_IN_OUT("nansum", (ReduceAxesCompute<sum, ZeroIfNan>), NanSumBackward)
    .describe(R"(Compute the sum of array elements over given axes with ``NaN`` ignored

Refer to ``sum`` for more details.

)" DEFINED_HERE);

// The whole input is reduced to one number, so the output shape is (1,) for any known input shape
// and no axes are read.
bool L2NormShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  CHECK_EQ(in_attrs->size(), 1U);
  const TShape& ishape = (*in_attrs)[0];
  if (ishape.ndim() == 0) return false;
  CheckBroadcastReduce(ishape, TShape(ishape.ndim()));
  AssignShape(out_attrs, 0, TShape{1});
  return true;
}

bool L2NormType(const zorbel::NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  if (!ElemwiseType<1, 1>(attrs, in_attrs, out_attrs)) return false;
  // Float16 is refused during type inference, which lets L2NormCompute choose between double and
  // float alone.
  vexil::RealTypeFlagSwitch((*out_attrs)[0], [](auto type) {
    if (std::is_same_v<decltype(type), vexil::half_t>) LOG(FATAL) << "Not implmented!";
  });
  return true;
}

template <typename T>
void L2Norm(OpReqType req, const TBlob& out, const TBlob& in) {
  if (req == kNullOp) return;
  T squares;
  // The input is viewed as one row of all its elements and summed into a local variable. That
  // variable starts without a value, so it is written and never added to, whatever the request.
  ReduceToAssign<sum, vexil_op::square>(kWriteTo, {1, 1}, &squares,
                                        {1, vexil::ToDimension(in.Size())}, in.dptr<T>());
  // The request applies to the root, not to the squares: 3 and 4 give 25, and 5 is what gets
  // written or added.
  Elementwise<vexil::op::identity, T>(req, out, std::sqrt(squares));
}

void L2NormCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                   const Requests& req, const Blobs& outputs) {
  const auto norm = outputs[0].type_flag_ == vexil::kFloat64 ? L2Norm<double> : L2Norm<float>;
  norm(req[0], outputs[0], inputs[0]);
}

// The mean rejects an empty input, whereas this operator is registered as accepting one.
ZORBEL_REGISTER_OP("norm")
    .describe(R"(Compute the L2 norm.

Flatten then input array and then compute the l2 norm.

Examples::

  x = [[1, 2],
       [3, 4]]

  norm(x) = [5.47722578]

)" DEFINED_HERE)
    .set_attr<zorbel::FInferShape>("FInferShape", L2NormShape)
    .set_attr<zorbel::FInferType>("FInferType", L2NormType)
    .set_attr<TAcceptsEmptyInputs>("TAcceptsEmptyInputs", true)
    .set_attr<FCompute>("FCompute<cpu>", L2NormCompute)
    .add_argument("src", "ndarray-or-symbol", "Source input");

}  // namespace
}  // namespace op
}  // namespace quorvel
