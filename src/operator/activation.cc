/*
 * Applies one of four elementwise functions to an array and, on the way back, combines the
 * incoming gradient with the derivative. The property picks a function and its gradient functor as
 * a pair when it makes the operator, so nothing is chosen per element. The gradient functors take
 * the output y and not the input x, which is why Backward gets by without the input.
 */
#include <limits>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

enum ActivationType { kReLU, kSigmoid, kTanh, kSoftReLU };

struct ActivationParam : public kestro::Parameter<ActivationParam> {
  int act_type;
  KESTRO_DECLARE_PARAMETER(ActivationParam) {
    KESTRO_DECLARE_FIELD(act_type)
        .add_enum("relu", kReLU)
        .add_enum("sigmoid", kSigmoid)
        .add_enum("tanh", kTanh)
        .add_enum("softrelu", kSoftReLU)
        .describe("Activation function to be applied.");
  }
};

UNARY_FUNCTOR(relu, x > T(0) ? x : T(0));
UNARY_FUNCTOR(sigmoid, T(1) / T(1 + vexil::math::exp(-x)));
UNARY_FUNCTOR(tanh, vexil::math::tanh(x));
struct softrelu {
  template <typename T>
  static auto Map(T x) {
    using Real = vexil::Real<T>;
    // A large x makes e infinite, and log1p would then return infinity as well. There log(1 +
    // exp(x)) equals x to within rounding, so x itself is returned: in single precision, x = 100
    // gives 100.
    const Real e = vexil::math::exp(x);
    return e > std::numeric_limits<Real>::max() ? Real(x) : vexil::math::log1p(e);
  }
};

// By the output.
UNARY_FUNCTOR(relu_grad, T(x > T(0) ? 1 : 0));
// An output of 0.5, which belongs to x = 0, gives the slope 0.5 * (1 - 0.5) = 0.25.
UNARY_FUNCTOR(sigmoid_grad, (x * (T(1) - x)));
UNARY_FUNCTOR(tanh_grad, T(1) - x * x);
// With y = log(1 + exp(x)), 1 - exp(-y) is the sigmoid of x. For x = 0, y is about 0.693, exp(-y)
// is 0.5 and so is the slope.
UNARY_FUNCTOR(softrelu_grad, 1 - vexil::math::exp(-x));

template <typename F, typename Grad, typename DType>
class ActivationOp : public Operator {
 public:
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    Elementwise<F, DType>(req[0], out_data[0], in_data[0]);
  }
  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    Elementwise<ChainRule<Grad>, DType>(req[0], in_grad[0], out_grad[0], out_data[0]);
  }
};

class ActivationProp : public InPlace<LayerProperty<ActivationProp, ActivationParam>> {
 public:
  std::string TypeString() const override { return "Activation"; }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // The input is not declared, so a new gradient functor that needs x must add in_data[0] here
    // and pass it on in Backward.
    return {out_grad[0], out_data[0]};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
      using DType = decltype(type);
      // A further activation needs a case here, a name in the parameter's enum and a pair of
      // functors.
      switch (param_.act_type) {
        case kReLU:
          return new ActivationOp<relu, relu_grad, DType>;
        case kSigmoid:
          return new ActivationOp<sigmoid, sigmoid_grad, DType>;
        case kTanh:
          return new ActivationOp<tanh, tanh_grad, DType>;
        case kSoftReLU:
          return new ActivationOp<softrelu, softrelu_grad, DType>;
      }
      LOG(FATAL) << "unknown activation type";
    });
  }
};

REGISTER_LAYER("Activation", ActivationProp)
    .describe(R"(Elementwise activation function.
The activation operations are applied elementwisely to each array elements. The
following types are supported:

- `relu`: Rectified Linear Unit, `y = max(x, 0)`
- `sigmoid`: `y = 1 / (1 + exp(-x))`
- `tanh`: Hyperbolic tangent, `y = (exp(x) - exp(-x)) / (exp(x) + exp(-x))`
- `softrelu`: Soft ReLU, or SoftPlus, `y = log(1 + exp(x))`
)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input data to activation function.")
    .add_arguments(ActivationParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
