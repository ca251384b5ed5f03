/*
 * Computes the summed cross entropy between the softmax of a batch of scores and one class label
 * per row, along with its gradient. Shape inference matches rows to labels. The forward pass turns
 * scores into probabilities, takes one loss per row and adds the losses up, while the backward
 * pass works the probabilities out again from the data instead of having them handed over. Both
 * passes take their scratch memory from ctx.requested[0], which the TempSpace request in each
 * registration provides.
 */
#include <vexil/reduce.h>
#include <vexil/softmax.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

bool SoftmaxCrossEntropyShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  CHECK_EQ((*in_attrs)[0].ndim(), 2U) << "SoftmaxCrossEntropy only accept 2D data";
  CHECK_EQ((*in_attrs)[1].ndim(), 1U) << "SoftmaxCrossEntropy only accept 1D label";
  const uint32_t samples = (*in_attrs)[0][0], labels = (*in_attrs)[1][0];
  // A size of zero counts as not known yet and is not compared: data of shape (0, 10) with 32
  // labels gets through, and 32 is then offered as the row count of the data.
  if (samples != 0 && labels != 0) {
    CHECK_EQ(samples, labels) << "SoftmaxCrossEntropy: data label shape mismatch";
  }
  AssignShape(in_attrs, 0, {labels, 0});
  AssignShape(in_attrs, 1, {samples});
  AssignShape(out_attrs, 0, {1});
  return true;
}

/*! \brief The loss of sample i: -log of the probability of its class. */
struct CrossEntropy {
  template <typename T>
  static void Map(size_t i, T* losses, const T* probabilities, size_t classes, const T* labels) {
    using Real = vexil::Real<T>;
    // A negative class becomes a large one, and no such class has a probability.
    const size_t own = vexil::Cast<int32_t>(labels[i]);
    const Real probability = own < classes ? Real(probabilities[i * classes + own]) : Real(0);
    // The floor bounds a loss at -log(1e-8), about 18.42, where log(0) would be infinite. A label
    // outside the classes arrives here with probability 0; NaN also ends at the floor, because its
    // comparison is false.
    constexpr float kLeast = 1e-8f;
    losses[i] = -T(vexil::math::log(probability > kLeast ? probability : Real(kLeast)));
  }
};

/*! \brief The inputs are the data and the label. */
void SoftmaxCrossEntropyForward(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                                const Blobs& inputs, const Requests& req, const Blobs& outputs) {
  vexil::RealTypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    if (req[0] == kNullOp) return;
    const auto data = inputs[0].get<vexil::cpu, 2, T>();
    const uint32_t samples = data.shape_[0], classes = data.shape_[1];
    // One block holds both arrays, losses first: 2 rows of 3 classes take 8 elements, 0 to 1 for
    // the losses and 2 to 7 for the probabilities.
    T* const losses = ctx.requested[0].get_space<T>(samples + inputs[0].Size());
    T* const probabilities = losses + samples;
    vexil::Softmax({probabilities, data.shape_}, data);
    vexil::Kernel<CrossEntropy, vexil::cpu>::Launch(nullptr, samples, losses, probabilities,
                                                    classes, inputs[1].dptr<T>());
    vexil::Reduce<vexil::red::sum>(req[0] == kAddTo, TShape{1}, outputs[0].dptr<T>(),
                                   TShape{samples}, losses);
  });
}

/*! \brief The inputs are the gradient of the loss, the data and the label. */
void SoftmaxCrossEntropyBackward(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
                                 const Blobs& inputs, const Requests& req, const Blobs& outputs) {
  CHECK_EQ(req[1], kNullOp) << "SoftmaxCrossEntropy: Cannot take gradient wrt label";
  vexil::RealTypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    if (req[0] == kNullOp) return;
    const auto data = inputs[1].get<vexil::cpu, 2, T>();
    vexil::Tensor<vexil::cpu, 2, T> grad = outputs[0].get<vexil::cpu, 2, T>();
    // With kAddTo the output already holds a sum that the softmax would overwrite, so the work
    // moves to temporary space. Otherwise the output itself is the work space.
    if (req[0] == kAddTo) grad.dptr_ = ctx.requested[0].get_space<T>(inputs[1].Size());
    vexil::Softmax(grad, data);
    vexil::SoftmaxGrad(grad, grad, inputs[2].get<vexil::cpu, 1, T>());
    // By the chain rule the single gradient value of the loss scales the whole matrix. Only this
    // step honours req[0].
    Elementwise<vexil::op::mul, T>(req[0], outputs[0], TBlob(grad), inputs[0].dptr<T>()[0]);
  });
}

ZORBEL_REGISTER_OP("softmax_cross_entropy")
    .describe("Calculate cross_entropy(data, one_hot(label))" FROM_HERE)
    .set_num_inputs(2)
    .set_attr<zorbel::FInferShape>("FInferShape", SoftmaxCrossEntropyShape)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<2, 1>)
    .set_attr<FResourceRequest>("FResourceRequest", TempSpace)
    .set_attr<TAcceptsEmptyInputs>("TAcceptsEmptyInputs", true)
    .set_attr<FCompute>("FCompute<cpu>", SoftmaxCrossEntropyForward)
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseIn{"_backward_softmax_cross_entropy"})
    .add_argument("data", "NDArray", "Input data")
    .add_argument("label", "NDArray", "Input label");

// There is one output per forward input, though the one for the label must be requested as
// kNullOp.
ZORBEL_REGISTER_OP("_backward_softmax_cross_entropy")
    .set_num_inputs(3)
    .set_num_outputs(2)
    .set_attr<FResourceRequest>("FResourceRequest", TempSpace)
    .set_attr<zorbel::TIsBackward>("TIsBackward", true)
    .set_attr<FCompute>("FCompute<cpu>", SoftmaxCrossEntropyBackward);

}  // namespace
}  // namespace op
}  // namespace quorvel
