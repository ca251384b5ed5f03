#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct RegressionOutputParam : public kestro::Parameter<RegressionOutputParam> {
  float grad_scale;
  KESTRO_DECLARE_PARAMETER(RegressionOutputParam) {
    KESTRO_DECLARE_FIELD(grad_scale)
        .set_default(1.0f)
        .describe("Scale the gradient by a float factor");
  }
};

enum Inputs { kData, kLabel };

UNARY_FUNCTOR(sigmoid, 1 / (1 + vexil::math::exp(-x)));
BINARY_FUNCTOR(minus_sign, x - y > 0 ? 1 : -1);

// A kind of regression has a name, what it makes of the data, and how its gradient follows from the
// output and the label.
struct Linear {
  static constexpr const char* kName = "LinearRegressionOutput";
  using Output = vexil::op::identity;
  using Grad = vexil::op::minus;
};
struct MeanAbsoluteError {
  static constexpr const char* kName = "MAERegressionOutput";
  using Output = vexil::op::identity;
  using Grad = minus_sign;
};
struct Logistic {
  static constexpr const char* kName = "LogisticRegressionOutput";
  using Output = sigmoid;
  using Grad = vexil::op::minus;
};

template <typename G>
struct Scaled {
  static float Map(float output, float label, float scale) { return scale * G::Map(output, label); }
};

template <typename Kind>
class RegressionOutputOp : public Operator {
 public:
  explicit RegressionOutputOp(const RegressionOutputParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    CHECK_EQ(in_data.size(), 2U) << "RegressionOutputOp Input: [data, label]";
    CHECK_EQ(out_data.size(), 1U) << "RegressionOutputOp Output: [output]";
    Elementwise<typename Kind::Output, float>(req[0], out_data[0], in_data[kData]);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const TBlob& label = in_data[kLabel];
    const float labels_per_sample = label.Size() / label.shape_[0];
    Elementwise<Scaled<typename Kind::Grad>, float>(req[kData], in_grad[kData], out_data[0], label,
                                                    param_.grad_scale / labels_per_sample);
    Elementwise<vexil::op::identity, float>(req[kLabel], in_grad[kLabel], 0.0f);
  }

 private:
  const RegressionOutputParam param_;
};

template <typename Kind>
class RegressionOutputProp
    : public Float32OfAnyShape<
          OutputLayer<LayerProperty<RegressionOutputProp<Kind>, RegressionOutputParam>>> {
 public:
  std::string TypeString() const override { return Kind::kName; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 2U) << "Input:[data, label]";
    const TShape data = in_shape->at(kData);
    TShape& label = in_shape->at(kLabel);
    if (data.ndim() == 0) return false;
    const bool is_column = data.ndim() == 2 && data[1] == 1;
    const bool merged = MergeShape(&label, is_column && label.ndim() != 2 ? TShape{data[0]} : data);
    if (!merged && label[0] == 0) label[0] = data[0];
    const bool fits = label[0] == data[0] && label.Size() == data.Size();
    // What the label still lacks may follow from other nodes.
    if (!fits && !shape_is_none(label) && !shape_is_none(data)) AssignShape(in_shape, kLabel, data);
    out_shape->assign(1, data);
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    return new RegressionOutputOp<Kind>(this->param_);
  }
};

#define REGISTER_REGRESSION_OUTPUT(Kind)                           \
  REGISTER_LAYER(Kind::kName, RegressionOutputProp<Kind>)          \
      .add_argument("data", "Symbol", "Input data to function.")   \
      .add_argument("label", "Symbol", "Input label to function.") \
      .add_arguments(RegressionOutputParam::__MANAGER__()->GetFieldInfo())

REGISTER_REGRESSION_OUTPUT(Linear).describe(
    "Use linear regression for final output, this is used on final output of a net.");
REGISTER_REGRESSION_OUTPUT(MeanAbsoluteError)
    .describe(
        "Use mean absolute error regression for final output, this is used on final output of a "
        "net.");
REGISTER_REGRESSION_OUTPUT(Logistic).describe(
    "Use Logistic regression for final output, this is used on final output of a net.\n"
    "Logistic regression is suitable for binary classification or probability prediction tasks.");

}  // namespace
}  // namespace op
}  // namespace quorvel
