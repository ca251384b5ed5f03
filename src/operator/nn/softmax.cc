// softmax and log_softmax along one axis.
#include <vexil/vexil.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

struct SoftmaxParam : public kestro::Parameter<SoftmaxParam> {
  int axis;
  KESTRO_DECLARE_PARAMETER(SoftmaxParam) {
    KESTRO_DECLARE_FIELD(axis).set_default(-1).describe(
        "The axis along which to compute softmax. By default use the last axis");
  }
};

// Functors of an element less the largest one of its line, and the line's sum.

struct SoftmaxOf {
  template <typename T>
  static auto Map(T x, T sum) {
    return vexil::math::exp(x) / vexil::Real<T>(sum);
  }
};
struct LogSoftmaxOf {
  template <typename T>
  static auto Map(T x, T sum) {
    return vexil::Real<T>(x) - vexil::math::log(sum);
  }
};

// Functors of the output's gradient, the output and the line's sum. The sum is that of `Term`.

struct SoftmaxGrad {
  using Term = vexil::op::mul;
  template <typename T>
  static T Map(T ograd, T out, T sum) {
    return out * T(ograd - sum);
  }
};
struct LogSoftmaxGrad {
  struct Term {
    template <typename T>
    static T Map(T ograd, T out) {
      return ograd;
    }
  };
  template <typename T>
  static T Map(T ograd, T out, T sum) {
    return ograd - T(vexil::math::exp(out) * vexil::Real<T>(sum));
  }
};

/*!
 * \brief Neighbouring lines along an axis, computed side by side: each column is a line.
 *
 * A line that lies in one piece is folded to rows instead, so that all columns belong to it.
 */
template <typename T>
class Lines {
 public:
  /*! \brief One value for each column. */
  using Row = T[64];

  /*! \brief Calls body(lines) for all lines along an axis of an array, on several threads. */
  template <typename F>
  static void ForEach(const TShape& shape, int axis, const F& body) {
    constexpr size_t kWidth = std::extent_v<Row>;
    axis = CheckAxis(axis, shape.ndim());
    const size_t before = shape.ProdShape(0, axis), length = shape[axis];
    const size_t behind = shape.ProdShape(axis + 1, shape.ndim());
    if (before * length * behind == 0) return;
    const size_t strips = (behind - 1) / kWidth + 1;
    kestro::ParallelForMeasured(before * strips, 1, [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) {
        const size_t column = i % strips * kWidth;
        Lines lines;
        lines.start_ = i / strips * length * behind + column;
        lines.folded_ = behind == 1;
        // Half precision is summed in plain order.
        const size_t fold = std::is_same_v<T, vexil::half_t> ? 1 : std::min(length, kWidth);
        lines.width_ = lines.folded_ ? fold : std::min(kWidth, behind - column);
        lines.stride_ = lines.folded_ ? fold : behind;
        lines.rows_ = lines.folded_ ? length / fold : length;
        lines.rest_ = lines.folded_ ? length % fold : 0;
        body(lines);
      }
    });
  }

  /*! \brief Calls body(column, position) for every element, row by row. */
  template <typename F>
  void ForEachElement(const F& body) const {
    for (size_t row = 0; row <= rows_; ++row) {
      const size_t start = start_ + row * stride_, width = row < rows_ ? width_ : rest_;
      VEXIL_INDEPENDENT
      for (size_t i = 0; i < width; ++i) body(i, start + i);
    }
  }

  /*! \brief The largest element of each line. */
  void Largest(const T* in, Row& largest) const {
    const auto max = [](T a, T b) { return b > a ? b : a; };
    std::fill_n(largest, width_, T(-std::numeric_limits<T>::infinity()));
    ForEachElement([&](size_t i, size_t k) { largest[i] = max(largest[i], in[k]); });
    Join(largest, max);
  }

  /*! \brief The sum of term(column, position) over each line. */
  template <typename F>
  void Sum(const F& term, Row& sums) const {
    std::fill_n(sums, width_, T(0));
    ForEachElement([&](size_t i, size_t k) { sums[i] = T(sums[i] + term(i, k)); });
    Join(sums, [](T a, T b) { return T(a + b); });
  }

 private:
  /*! \brief Gives all columns of a folded line one common result. */
  template <typename F>
  void Join(Row& results, const F& join) const {
    if (!folded_) return;
    for (size_t i = 1; i < width_; ++i) results[0] = join(results[0], results[i]);
    std::fill_n(results, width_, T(results[0]));
  }

  size_t start_, rows_, width_, stride_;
  /*! \brief What is left of a folded line behind its last full row. */
  size_t rest_;
  bool folded_;
};

/*! \brief Stores or adds, as the request says. */
template <typename T>
void Save(OpReqType req, T& target, T value) {
  target = req == kAddTo ? T(target + value) : value;
}

template <typename OP>
void SoftmaxCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                    const std::vector<TBlob>& inputs, const std::vector<OpReqType>& req,
                    const std::vector<TBlob>& outputs) {
  if (req[0] == kNullOp) return;
  const int axis = kestro::get<SoftmaxParam>(attrs.parsed).axis;
  vexil::RealTypeFlagSwitch(inputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    T* const out = outputs[0].dptr<T>();
    const T* const in = Elements<T>(inputs[0], outputs[0].Size());
    Lines<T>::ForEach(inputs[0].shape_, axis, [&](const Lines<T>& lines) {
      typename Lines<T>::Row largest, sums;
      lines.Largest(in, largest);
      lines.Sum([&](size_t i, size_t k) { return vexil::math::exp(T(in[k] - largest[i])); }, sums);
      lines.ForEachElement([&](size_t i, size_t k) {
        Save(req[0], out[k], T(OP::Map(T(in[k] - largest[i]), sums[i])));
      });
    });
  });
}

/*! \brief The inputs are the output's gradient and the output. */
template <typename OP>
void SoftmaxGradCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                        const std::vector<TBlob>& inputs, const std::vector<OpReqType>& req,
                        const std::vector<TBlob>& outputs) {
  if (req[0] == kNullOp) return;
  const int axis = kestro::get<SoftmaxParam>(attrs.parsed).axis;
  vexil::RealTypeFlagSwitch(inputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    T* const igrad = outputs[0].dptr<T>();
    const T* const ograd = Elements<T>(inputs[0], outputs[0].Size());
    const T* const out = Elements<T>(inputs[1], outputs[0].Size());
    Lines<T>::ForEach(inputs[0].shape_, axis, [&](const Lines<T>& lines) {
      typename Lines<T>::Row sums;
      lines.Sum([&](size_t, size_t k) { return OP::Term::Map(ograd[k], out[k]); }, sums);
      lines.ForEachElement(
          [&](size_t i, size_t k) { Save(req[0], igrad[k], OP::Map(ograd[k], out[k], sums[i])); });
    });
  });
}

/*! \brief ElemwiseShape that refuses an axis the arrays do not have. */
template <int n_in>
bool SoftmaxShape(const zorbel::NodeAttrs& attrs, std::vector<TShape>* in,
                  std::vector<TShape>* out) {
  if (!ElemwiseShape<n_in, 1>(attrs, in, out)) return false;
  CheckAxis(kestro::get<SoftmaxParam>(attrs.parsed).axis, (*out)[0].ndim());
  return true;
}

#define REGISTER_SOFTMAX(name, OP)                                                     \
  ZORBEL_REGISTER_OP(name)                                                             \
      .set_attr_parse_fn(ParamParser<SoftmaxParam>)                                    \
      .set_attr<zorbel::FInferShape>("FInferShape", SoftmaxShape<1>)                   \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)                  \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}}))           \
      .set_attr<FCompute>("FCompute<cpu>", SoftmaxCompute<OP>)                         \
      .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseOut{"_backward_" name}) \
      .add_argument("data", "ndarray-or-symbol", "The input")                          \
      .add_argument("data", "ndarray-or-symbol", "Input data.")                        \
      .add_arguments(SoftmaxParam::__MANAGER__()->GetFieldInfo())

#define REGISTER_SOFTMAX_GRAD(name, OP)                                              \
  ZORBEL_REGISTER_OP(name)                                                           \
      .set_num_inputs(2)                                                             \
      .set_attr_parse_fn(ParamParser<SoftmaxParam>)                                  \
      .set_attr<zorbel::FListInputNames>("FListInputNames", LhsRhsNames)             \
      .set_attr<zorbel::FInferShape>("FInferShape", SoftmaxShape<2>)                 \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<2, 1>)                \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}, {1, 0}})) \
      .set_attr<FCompute>("FCompute<cpu>", SoftmaxGradCompute<OP>)                   \
      .add_argument("lhs", "ndarray-or-symbol", "first input")                       \
      .add_argument("rhs", "ndarray-or-symbol", "second input")

REGISTER_SOFTMAX("softmax", SoftmaxOf);
REGISTER_SOFTMAX_GRAD("_backward_softmax", SoftmaxGrad);
REGISTER_SOFTMAX("log_softmax", LogSoftmaxOf);
REGISTER_SOFTMAX_GRAD("_backward_log_softmax", LogSoftmaxGrad);

}  // namespace
}  // namespace op
}  // namespace quorvel
