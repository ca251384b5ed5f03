/*
 * Passes the scores through unchanged going forward and, going back, produces the gradient of a
 * hinge loss between those scores and the class labels. The property class derives the label shape
 * from the data and, in Make, turns the chosen loss and element type into template arguments, so
 * the inner loop branches on neither. Backward reads the scores from the output that Forward
 * filled, so Forward has to run first, and it ignores out_grad because the loss starts the
 * gradient itself.
 */
#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct SVMOutputParam : public kestro::Parameter<SVMOutputParam> {
  float margin;
  float regularization_coefficient;
  // Read only in Make, where it selects the functor; the operator does not keep it.
  bool use_linear;
  KESTRO_DECLARE_PARAMETER(SVMOutputParam) {
    KESTRO_DECLARE_FIELD(margin).set_default(1.0f).describe(
        "Scale the DType(param_.margin) for activation size");
    KESTRO_DECLARE_FIELD(regularization_coefficient)
        .set_default(1.0f)
        .describe(
            "Scale the coefficient responsible for balacing coefficient size and error tradeoff");
    KESTRO_DECLARE_FIELD(use_linear)
        .set_default(false)
        .describe("If set true, uses L1-SVM objective function. Default uses L2-SVM objective");
  }
};

enum Inputs { kData, kLabel };

// The gradient by the score of the labelled class, and by those of the others.

struct L1_SVM {
  template <typename T>
  static T Own(T score, T margin, T coefficient) {
    // The comparison is strict: with margin 1 and coefficient 0.5, a score of 0.8 gives -0.5 and a
    // score of exactly 1 gives zero.
    return -T(score < margin ? 1 : 0) * coefficient;
  }
  template <typename T>
  static T Other(T score, T margin, T coefficient) {
    // The score counts with its sign flipped, so the step lies at -margin: with margin 1 and
    // coefficient 0.5, a score of -0.8 gives 0.5 and one of -1 gives zero.
    return T(-score < margin ? 1 : 0) * coefficient;
  }
};
struct L2_SVM {
  template <typename T>
  static T Own(T score, T margin, T coefficient) {
    // Derivative of coefficient * (margin - score)^2 below the margin: with margin 1 and
    // coefficient 1, a score of 0.25 gives 2 * 0.75 * -1 = -1.5.
    return (margin > score ? T(T(2) * T(margin - score)) : T(0)) * -coefficient;
  }
  template <typename T>
  static T Other(T score, T margin, T coefficient) {
    // The two minus signs cancel, so the result is never negative for a positive coefficient:
    // margin 1, coefficient 1 and score 0.25 give -2 * 1.25 * -1 = 2.5.
    return (margin > -score ? T(T(-2) * T(score + margin)) : T(0)) * -coefficient;
  }
};

template <typename Loss, typename DType>
class SVMOutputOp : public Operator {
 public:
  explicit SVMOutputOp(const SVMOutputParam& param)
      : margin_(param.margin), coefficient_(param.regularization_coefficient) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    CHECK_EQ(in_data.size(), 2U) << "Expecting [data, label]";
    CHECK_EQ(out_data.size(), 1U) << "Expecting [output]";
    CHECK_EQ(req.size(), 1U) << "Expecting output.size() == req.size()";
    IdentityCompute({}, ctx, in_data, req, out_data);
  }

  /*! \brief Stores the gradient of the data whatever the request, which users rely on. */
  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const vexil::Shape<2> shape = out_data[0].shape_.FlatTo2D();
    CHECK_EQ(in_grad[kData].shape_.FlatTo2D(), shape) << "SVMOutputs: shape mismatch";
    const size_t classes = shape[1];
    const DType* const labels = in_data[kLabel].dptr<DType>();
    const DType* const scores = out_data[0].dptr<DType>();
    DType* const grads = in_grad[kData].dptr<DType>();
    kestro::ParallelForMeasured(shape[0], 1, [&](size_t row, size_t end) {
      for (; row < end; ++row) {
        const DType* const score = scores + row * classes;
        DType* const grad = grads + row * classes;
        // A negative label wraps to a huge size_t and fails the test against classes, so such a
        // row has no labelled class and treats each score as one of the others.
        const size_t own = vexil::Cast<int32_t>(labels[row]);
        // Taken before the loop, which overwrites grad[own] and would change score[own] too if
        // both arrays share memory.
        const DType own_score = own < classes ? score[own] : DType(0);
        // Covers the labelled class as well, to keep the loop free of a test; that one value is
        // replaced afterwards.
        VEXIL_INDEPENDENT
        for (size_t i = 0; i < classes; ++i) grad[i] = Loss::Other(score[i], margin_, coefficient_);
        if (own < classes) grad[own] = Loss::Own(own_score, margin_, coefficient_);
      }
    });
    Elementwise<vexil::op::identity, DType>(req[kLabel], in_grad[kLabel], DType(0));
  }

 private:
  const DType margin_, coefficient_;
};

class SVMOutputProp : public OutputLayer<LayerProperty<SVMOutputProp, SVMOutputParam>> {
 public:
  std::string TypeString() const override { return "SVMOutput"; }
  // Matches Backward, which never looks at req[kData].
  bool AlwaysStores() const override { return true; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 2U) << "Input:[data, label]";
    const TShape data = in_shape->at(kData);
    if (data.ndim() == 0) return false;
    // One label for each row of scores: data of shape (2, 3, 4) needs labels of shape (2, 3).
    AssignShape(in_shape, kLabel, TShape(data.begin(), data.end() - 1));
    out_shape->assign(1, data);
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // Backward reads labels[row] without a bound of its own, so this check keeps it inside the
    // array. Surplus labels are accepted and not read.
    CHECK_GE(in_shape[kLabel].Size(), in_shape[kData].FlatTo2D()[0])
        << "too few labels for data of shape " << in_shape[kData];
    return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
      using DType = decltype(type);
      if (param_.use_linear) return new SVMOutputOp<L1_SVM, DType>(param_);
      return new SVMOutputOp<L2_SVM, DType>(param_);
    });
  }
};

REGISTER_LAYER("SVMOutput", SVMOutputProp)
    .describe("Support Vector Machine based transformation on input, backprop L2-SVM")
    .add_argument("data", "Symbol", "Input data to svm.")
    .add_argument("label", "Symbol", "Label data.")
    .add_arguments(SVMOutputParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
