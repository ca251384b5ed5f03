// Updates of weights: each makes one pass over its arrays.
#include <vexil/math.h>

#include <limits>
#include <utility>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

constexpr char kClipGradient[] =
    "If it is not negative, every element of the gradient is clipped to "
    "[-clip_gradient, clip_gradient].";
constexpr char kClipWeights[] =
    "If it is not negative, every element of the new weight is clipped to "
    "[-clip_weights, clip_weights].";

// There is no default here, so each optimizer that uses this macro needs a learning rate from its
// caller.
#define DECLARE_LEARNING_RATE() KESTRO_DECLARE_FIELD(lr).describe("learning_rate")
// The struct that uses this must have members named wd, rescale_grad and clip_gradient. The last
// declaration has no semicolon, since the line that uses the macro supplies it. The default
// clip_gradient of -1 turns clipping off, whereas 0 is a real bound that forces the clipped value
// to 0.
#define DECLARE_GRADIENT_FIELDS()                                      \
  KESTRO_DECLARE_FIELD(wd).set_default(0.0f).describe("weight decay"); \
  KESTRO_DECLARE_FIELD(rescale_grad)                                   \
      .set_default(1.0f)                                               \
      .describe("rescale gradient as grad = rescale_grad*grad.");      \
  KESTRO_DECLARE_FIELD(clip_gradient).set_default(-1.0f).describe(kClipGradient)

struct SGDParam : public kestro::Parameter<SGDParam> {
  float lr, wd, rescale_grad, clip_gradient;
  KESTRO_DECLARE_PARAMETER(SGDParam) {
    DECLARE_LEARNING_RATE();
    DECLARE_GRADIENT_FIELDS();
  }
};

struct SGDMomParam : public kestro::Parameter<SGDMomParam> {
  float lr, momentum, wd, rescale_grad, clip_gradient;
  KESTRO_DECLARE_PARAMETER(SGDMomParam) {
    DECLARE_LEARNING_RATE();
    KESTRO_DECLARE_FIELD(momentum).set_default(0.0f).describe("momentum");
    DECLARE_GRADIENT_FIELDS();
  }
};

struct AdamParam : public kestro::Parameter<AdamParam> {
  float lr, beta1, beta2, epsilon, wd, rescale_grad, clip_gradient;
  KESTRO_DECLARE_PARAMETER(AdamParam) {
    DECLARE_LEARNING_RATE();
    KESTRO_DECLARE_FIELD(beta1).set_default(0.9f).describe("beta1");
    KESTRO_DECLARE_FIELD(beta2).set_default(0.999f).describe("beta2");
    KESTRO_DECLARE_FIELD(epsilon).set_default(1e-8f).describe("epsilon");
    DECLARE_GRADIENT_FIELDS();
  }
};

struct RMSPropParam : public kestro::Parameter<RMSPropParam> {
  float lr, gamma1, epsilon, wd, rescale_grad, clip_gradient, clip_weights;
  KESTRO_DECLARE_PARAMETER(RMSPropParam) {
    DECLARE_LEARNING_RATE();
    KESTRO_DECLARE_FIELD(gamma1).set_default(0.95f).describe("gamma1");
    KESTRO_DECLARE_FIELD(epsilon).set_default(1e-8f).describe("epsilon");
    DECLARE_GRADIENT_FIELDS();
    KESTRO_DECLARE_FIELD(clip_weights).set_default(-1.0f).describe(kClipWeights);
  }
};

struct RMSPropAlexParam : public kestro::Parameter<RMSPropAlexParam> {
  float lr, gamma1, gamma2, epsilon, wd, rescale_grad, clip_gradient, clip_weights;
  KESTRO_DECLARE_PARAMETER(RMSPropAlexParam) {
    DECLARE_LEARNING_RATE();
    KESTRO_DECLARE_FIELD(gamma1).set_default(0.95f).describe("gamma1");
    KESTRO_DECLARE_FIELD(gamma2).set_default(0.9f).describe("gamma2");
    KESTRO_DECLARE_FIELD(epsilon).set_default(1e-8f).describe("epsilon");
    DECLARE_GRADIENT_FIELDS();
    KESTRO_DECLARE_FIELD(clip_weights).set_default(-1.0f).describe(kClipWeights);
  }
};

/*! \brief A bound that does not bind when clipping is off. */
float Bound(float clip) { return clip >= 0 ? clip : std::numeric_limits<float>::infinity(); }

// The bound must not be negative. With bound 2, 5 becomes 2 and -5 becomes -2. An infinite bound
// changes nothing, and a NaN passes through because both comparisons fail.
template <typename T>
T Clip(T x, T bound) {
  return x > bound ? bound : x < -bound ? T(-bound) : x;
}

/*! \brief The gradient as adam and rmsprop see it: rescaled, with weight decay, clipped. */
template <typename T>
struct Gradient {
  const T rescale_grad, wd, bound;

  template <typename Param>
  explicit Gradient(const Param& param)
      : rescale_grad(param.rescale_grad), wd(param.wd), bound(Bound(param.clip_gradient)) {}
  // Weight decay is added before clipping, so the bound limits the sum of both; the sgd updates
  // leave decay outside the clip. With rescale_grad 0.5, gradient 4, wd 0.1 and weight 10 the sum
  // is 2 + 1 = 3, which a bound of 2 cuts to 2.
  T operator()(T weight, T gradient) const {
    return Clip<T>(rescale_grad * gradient + wd * weight, bound);
  }
};

/*! \brief x / (root + epsilon), but no step where a float16 cannot tell epsilon from 0. */
template <typename T>
struct Step {
  // This must stay declared before lost_epsilon, whose initializer reads the converted value.
  const T epsilon;
  const bool lost_epsilon;

  // The plain name is the float parameter and this->epsilon is the member already rounded to T.
  // The default 1e-8 lies below half the smallest positive float16, so it becomes 0 there and the
  // flag is set. An epsilon that was given as 0 does not set it.
  explicit Step(float epsilon)
      : epsilon(epsilon), lost_epsilon(epsilon != 0 && this->epsilon == T(0)) {}
  // The guard acts only if the flag is set and the root is 0 as well; otherwise the quotient is
  // taken as it is. The caller must pass a square that is not negative.
  T operator()(T x, T square) const {
    const T divisor = T(vexil::math::sqrt(square)) + epsilon;
    return lost_epsilon && divisor == T(0) ? T(0) : T(x / divisor);
  }
};

// An update is a function of one element of the weight, the gradient and each state, which it
// changes. It returns the new weight. Coefficients are formed from the parameters in float32.

template <typename T>
struct SGDUpdate {
  using Param = SGDParam;
  // With clipping off, rescale_grad is folded into rate and scale is 1. With clipping on, the
  // gradient has to be rescaled before it meets the bound, so the two factors stay apart. For lr
  // 0.1, rescale_grad 0.5 and gradient 4, the step is 0.05 * 4 = 0.2 without clipping, and 0.1 * 1
  // = 0.1 with a bound of 1.
  const T keep, rate, scale, bound;

  explicit SGDUpdate(const Param& p)
      : keep(1 - p.lr * p.wd),
        rate(p.clip_gradient >= 0 ? p.lr : p.rescale_grad * p.lr),
        scale(p.clip_gradient >= 0 ? p.rescale_grad : 1),
        bound(Bound(p.clip_gradient)) {}
  // Decay shrinks the weight through keep and is never clipped: lr 0.1 and wd 0.01 give a keep of
  // 0.999.
  T operator()(T weight, T gradient) const {
    return keep * weight - rate * Clip<T>(scale * gradient, bound);
  }
};

template <typename T>
struct SGDMomUpdate {
  using Param = SGDMomParam;
  const T momentum, decay, rate, scale, bound;

  explicit SGDMomUpdate(const Param& p)
      : momentum(p.momentum),
        decay(p.lr * p.wd),
        rate(p.clip_gradient >= 0 ? p.lr : p.rescale_grad * p.lr),
        scale(p.clip_gradient >= 0 ? p.rescale_grad : 1),
        bound(Bound(p.clip_gradient)) {}
  // The state holds the last signed step, and decay is part of it, so momentum carries earlier
  // decay forward too. With momentum 0.9, an old step of -0.1, no decay and a scaled gradient of
  // 0.1, the step becomes -0.19 and a weight of 1 moves to 0.81.
  T operator()(T weight, T gradient, T& step) const {
    step = momentum * step - decay * weight - rate * Clip<T>(scale * gradient, bound);
    return weight + step;
  }
};

template <typename T>
struct AdamUpdate {
  using Param = AdamParam;
  // Both running means are used as they stand, with no bias correction for states that start at 0;
  // a caller who wants one has to work it into lr.
  const Gradient<T> effective;
  const Step<T> quotient;
  const T lr, beta1, rest1, beta2, rest2;

  explicit AdamUpdate(const Param& p)
      : effective(p),
        quotient(p.epsilon),
        lr(p.lr),
        beta1(p.beta1),
        rest1(1 - p.beta1),
        beta2(p.beta2),
        rest2(1 - p.beta2) {}
  // Both states are brought up to date before the quotient, so the current gradient already counts
  // in its own step. From zero states with the default betas, g = 2 gives a mean of 0.2 and a
  // variance of 0.004, and the weight moves by about 3.16 * lr. The variance is an average of
  // squares from which no mean is subtracted.
  T operator()(T weight, T gradient, T& mean, T& variance) const {
    const T g = effective(weight, gradient);
    mean = beta1 * mean + rest1 * g;
    variance = beta2 * variance + rest2 * T(g * g);
    return weight - quotient(lr * mean, variance);
  }
};

/*! \brief The running mean of squared gradients, for both forms of rmsprop. */
template <typename T>
struct SquareMean {
  // The two coefficients add up to 1 before rounding. RMSPropAlexUpdate also reads them directly
  // for its mean of plain gradients.
  const T gamma, rest;
  const bool clipped;

  template <typename Param>
  explicit SquareMean(const Param& p)
      : gamma(p.gamma1), rest(1 - p.gamma1), clipped(p.clip_gradient >= 0) {}
  // The two products are equal in exact arithmetic but differ in rounding and range. In float16 a
  // g of 300 squares to 90000, beyond the largest finite value of 65504, while 0.05 * 300 * 300
  // taken from the left stays near 4500. Reordering either one changes results.
  T operator()(T mean, T g) const {
    return (clipped ? T(T(rest * g) * g) : T(rest * T(g * g))) + gamma * mean;
  }
};

template <typename T>
struct RMSPropUpdate {
  using Param = RMSPropParam;
  const Gradient<T> effective;
  const SquareMean<T> square_mean;
  const Step<T> quotient;
  const T lr, weight_bound;

  explicit RMSPropUpdate(const Param& p)
      : effective(p),
        square_mean(p),
        quotient(p.epsilon),
        lr(p.lr),
        weight_bound(Bound(p.clip_weights)) {}
  // The state is updated first, so the divisor includes the current gradient: from n = 0 with
  // gamma1 0.95, g = 2 gives n = 0.2 and a quotient of about 4.47. The weight bound applies to the
  // finished weight, not to the step.
  T operator()(T weight, T gradient, T& n) const {
    const T g = effective(weight, gradient);
    n = square_mean(n, g);
    return Clip<T>(weight - lr * quotient(g, n), weight_bound);
  }
};

template <typename T>
struct RMSPropAlexUpdate {
  using Param = RMSPropAlexParam;
  const Gradient<T> effective;
  const SquareMean<T> square_mean;
  const Step<T> quotient;
  const T lr, gamma2, weight_bound;

  explicit RMSPropAlexUpdate(const Param& p)
      : effective(p),
        square_mean(p),
        quotient(p.epsilon),
        lr(p.lr),
        gamma2(p.gamma2),
        weight_bound(Bound(p.clip_weights)) {}
  // Here g is a state, the running mean of gradients, and c is the effective gradient that other
  // updates call g. From zero states with gamma1 0.95, c = 2 gives n = 0.2, g = 0.1 and a variance
  // of 0.19. The third state, delta, is the signed step with its own momentum gamma2.
  T operator()(T weight, T gradient, T& n, T& g, T& delta) const {
    const T c = effective(weight, gradient);
    n = square_mean(n, c);
    // Both means must decay by the same coefficients, or n less the square of g would not be a
    // variance.
    g = square_mean.rest * c + square_mean.gamma * g;
    // With a steady gradient, rounding takes this variance below 0.
    const T variance = n - T(g * g);
    // The square root in the quotient would turn a negative variance into NaN, which delta would
    // then carry into every later step.
    delta = gamma2 * delta - lr * quotient(c, variance < T(0) ? T(0) : variance);
    return Clip<T>(weight + delta, weight_bound);
  }
};

/*! \brief Runs an update on every element; the arrays behind the gradient are its states. */
template <template <typename> class Update, size_t... state>
void Compute(const zorbel::NodeAttrs& attrs, const Blobs& inputs, OpReqType req,
             const TBlob& output, std::index_sequence<state...>) {
  // The weight's type selects T, and the gradient, the states and the output are all accessed as
  // that type.
  vexil::RealTypeFlagSwitch(inputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    const Update<T> update(kestro::get<typename Update<T>::Param>(attrs.parsed));
    const size_t size = output.Size();
    const T* const weight = Elements<T>(inputs[0], size);
    const T* const gradient = Elements<T>(inputs[1], size);
    // Inputs arrive as const, but the update writes its states in place, so the const is cast
    // away; FMutateInputs declares these inputs at registration. The closing nullptr keeps the
    // array from having zero length when there are no states.
    T* const states[] = {const_cast<T*>(Elements<T>(inputs[2 + state], size))..., nullptr};
    T* const out = output.dptr<T>();
    // The way of saving is passed in as a function, so the request is examined once and not for
    // each element.
    const auto run = [&](auto save) {
      kestro::ParallelForMeasured(size, 4096, [&](size_t begin, size_t end) {
        VEXIL_INDEPENDENT
        for (size_t i = begin; i < end; ++i) {
          // The output may share memory with the weight. That works because element i is read in
          // full before it is written, and no other element is touched.
          save(out[i], update(weight[i], gradient[i], states[state][i]...));
        }
      });
    };
    switch (req) {
      // The new weight is dropped, but the update still runs, so the states advance even when no
      // output is wanted.
      case kNullOp:
        return run([](T&, T) {});
      // What is added is the whole new weight, not the step: a target of 5 and a new weight of 0.9
      // give 5.9.
      case kAddTo:
        return run([](T& target, T value) { target = target + value; });
      default:
        return run([](T& target, T value) { target = value; });
    }
  });
}

// Turns the number of states into the index pack that Compute expands, and passes on the only
// output with its request.
template <template <typename> class Update, size_t num_states>
void UpdateCompute(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                   const Requests& req, const Blobs& outputs) {
  Compute<Update>(attrs, inputs, req[0], outputs[0], std::make_index_sequence<num_states>());
}

// Inputs 0 and 1 are the weight and the gradient, so states start at 2: States<3> gives 2, 3 and
// 4.
template <size_t num_states>
std::vector<uint32_t> States(const zorbel::NodeAttrs& attrs) {
  std::vector<uint32_t> states;
  for (uint32_t i = 0; i < num_states; ++i) states.push_back(2 + i);
  return states;
}

// The count of states must match the reference parameters of the update's call operator, and the
// inputs follow their order. Param is the same type for any T, so float merely serves to name it.
#define REGISTER_UPDATE(name, Update, num_states)                                     \
  ZORBEL_REGISTER_OP(name)                                                            \
      .set_num_inputs(2 + num_states)                                                 \
      .set_attr_parse_fn(ParamParser<Update<float>::Param>)                           \
      .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<2 + num_states, 1>) \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<2 + num_states, 1>)    \
      .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}}))          \
      .set_attr<FCompute>("FCompute<cpu>", UpdateCompute<Update, num_states>)         \
      .add_arguments(Update<float>::Param::__MANAGER__()->GetFieldInfo())

// Without states there is no input to mutate, so FMutateInputs is not set.
REGISTER_UPDATE("sgd_update", SGDUpdate, 0).describe("Updater function for sgd optimizer");

REGISTER_UPDATE("sgd_mom_update", SGDMomUpdate, 1)
    .describe("Updater function for sgd optimizer")
    .set_attr<zorbel::FMutateInputs>("FMutateInputs", States<1>);

// Input 2 is the mean and input 3 the variance.
REGISTER_UPDATE("adam_update", AdamUpdate, 2)
    .describe("Updater function for adam optimizer")
    .set_attr<zorbel::FMutateInputs>("FMutateInputs", States<2>);

REGISTER_UPDATE("rmsprop_update", RMSPropUpdate, 1)
    .describe("Updater function for RMSProp optimizer.")
    .set_attr<zorbel::FMutateInputs>("FMutateInputs", States<1>);

// Inputs 2, 3 and 4 are n, g and delta, in that order.
REGISTER_UPDATE("rmspropalex_update", RMSPropAlexUpdate, 3)
    .describe("Updater function for RMSPropAlex optimizer.")
    .set_attr<zorbel::FMutateInputs>("FMutateInputs", States<3>);

}  // namespace
}  // namespace op
}  // namespace quorvel
