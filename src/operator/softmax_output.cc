// SoftmaxOutput, also under its old name Softmax.
#include <vexil/softmax.h>

#include <algorithm>
#include <sstream>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

// Settings shared by the property, which checks shapes with them, and the operator, which computes
// with them. WithClasses is the one place that decides which elements compete in a softmax, so
// both sides use it and agree on the number of labels needed.
struct SoftmaxOutputParam : public kestro::Parameter<SoftmaxOutputParam> {
  float grad_scale;
  // Compared in the element type when the gradient is computed, but as int32_t when valid labels
  // are counted. That count leaves these labels out whether or not use_ignore is set.
  float ignore_label;
  bool multi_output;
  bool use_ignore;
  bool preserve_shape;
  int normalization;
  // When set, Backward also reads the gradient of the output, so DeclareBackwardDependency has to
  // list it.
  bool out_grad;
  KESTRO_DECLARE_PARAMETER(SoftmaxOutputParam) {
    KESTRO_DECLARE_FIELD(grad_scale)
        .set_default(1.0f)
        .describe("Scale the gradient by a float factor");
    KESTRO_DECLARE_FIELD(ignore_label)
        .set_default(-1.0f)
        .describe(
            "the labels with value equals to ``ignore_label`` will be ignored during backward "
            "(only works if use_ignore is set to be true).");
    KESTRO_DECLARE_FIELD(multi_output)
        .set_default(false)
        .describe("If set to true, softmax will applied on axis 1");
    KESTRO_DECLARE_FIELD(use_ignore)
        .set_default(false)
        .describe(
            "If set to true, the ignore_label value will not contribute to the backward gradient");
    KESTRO_DECLARE_FIELD(preserve_shape)
        .set_default(false)
        .describe("If true, softmax will applied on the last axis");
    AddNormalizations(KESTRO_DECLARE_FIELD(normalization)).describe("Normalize the gradient");
    KESTRO_DECLARE_FIELD(out_grad).set_default(false).describe(
        "Apply weighting from output gradient");
  }

  /*! \brief The shape with the classes, whose probabilities add up to 1, in the middle. */
  vexil::Shape<3> WithClasses(const TShape& shape) const {
    // Needs at least one dimension, since the subtraction is unsigned.
    const size_t last = shape.ndim() - 1;
    // Takes precedence over preserve_shape. Data of shape (2, 5, 3, 4) becomes (2, 5, 12): 24
    // softmaxes over five classes.
    if (multi_output) return shape.FlatTo3D(1, 1);
    // Here (2, 5, 4) becomes (10, 4, 1), ten softmaxes over the last axis.
    if (preserve_shape) return shape.FlatTo3D(last, last);
    // Without either flag all axes but the first are classes: (2, 5, 4) becomes (2, 20, 1), just
    // two softmaxes.
    return vexil::Shape3(shape[0], vexil::ToDimension(shape.ProdShape(1, shape.ndim())), 1);
  }
};

enum Inputs { kData, kLabel };

// Gradient for labels that are probabilities themselves: 0.7 against a label of 1 with a scale of
// 1 gives -0.3.
struct ScaledDifference {
  template <typename T>
  static T Map(T probability, T label, T scale) {
    return T(probability - label) * scale;
  }
};

// Turns data into probabilities and, going back, stores the gradient of the cross-entropy loss
// with respect to the data. Backward starts from the probabilities that Forward left in the
// output, so that output must be intact when it runs. The gradient of the output plays a part only
// if the parameter out_grad asks for it.
template <typename DType>
class SoftmaxOutputOp : public Operator {
 public:
  explicit SoftmaxOutputOp(const SoftmaxOutputParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    CHECK_EQ(in_data.size(), 2U) << "SoftmaxOutput Input: [data, label]";
    CHECK_EQ(out_data.size(), 1U) << "SoftmaxOutput Output: [output]";
    // The request is not consulted: the probabilities replace what the output held.
    vexil::Softmax(View(out_data[0]), View(in_data[kData]));
  }

  /*! \brief Stores the gradient of the data whatever the request, which users rely on. */
  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const TBlob &label = in_data[kLabel], &out = out_data[0], &grad = in_grad[kData];
    // Equal shapes mean one target probability per class; any other shape is read as class
    // indices. In the first case only grad_scale applies, while ignore_label and normalization
    // have no effect.
    if (label.shape_ == out.shape_) {
      Elementwise<ScaledDifference, DType>(kWriteTo, grad, out, label, DType(param_.grad_scale));
    } else {
      const auto probabilities = View(out);
      // One label is read for each sample and position, which Make has made sure exist.
      const size_t samples = probabilities.shape_[0], positions = probabilities.shape_[2];
      // There may be more labels than are read.
      const vexil::Tensor<vexil::cpu, 2, DType> labels(label.dptr<DType>(),
                                                       vexil::Shape2(samples, positions));
      const DType ignored = param_.ignore_label;
      // A null pointer stands for no ignored label. Otherwise it points to a local that outlives
      // the call.
      vexil::SoftmaxGrad(View(grad), probabilities, labels, param_.use_ignore ? &ignored : nullptr,
                         DType(Scale(label, positions)));
    }
    // Has to follow the branches above, as it multiplies the gradient they have just written in
    // place.
    if (param_.out_grad) Elementwise<vexil::op::mul, DType>(kWriteTo, grad, grad, out_grad[0]);
    // Labels get a zero gradient, and unlike the data they do follow their own request.
    Elementwise<vexil::op::identity, DType>(req[kLabel], in_grad[kLabel], DType(0));
  }

 private:
  vexil::Tensor<vexil::cpu, 3, DType> View(const TBlob& blob) const {
    // Data, output and gradient have the same shape, so their views line up element by element.
    return blob.get_with_shape<vexil::cpu, 3, DType>(param_.WithClasses(blob.shape_));
  }

  /*! \brief The factor of the gradient, which has a label for each of `positions` per sample. */
  float Scale(const TBlob& label, size_t positions) const {
    const size_t size = label.Size();
    switch (param_.normalization) {
      case kNormalizeBatch:
        // The integer quotient is the number of labels per position, which is the batch size if no
        // label is left over. For 24 labels and 12 positions the factor is grad_scale / 12 / 2.
        // Make's check on the label count keeps the quotient above zero.
        return param_.grad_scale / positions / (size / positions);
      case kNormalizeValid: {
        const int32_t ignored = vexil::Cast<int32_t>(param_.ignore_label);
        const DType* const labels = label.dptr<DType>();
        // Runs over the whole label blob, including labels beyond those that the gradient reads.
        const size_t valid = std::count_if(labels, labels + size, [=](DType value) {
          return vexil::Cast<int32_t>(value) != ignored;
        });
        // The lower limit of 1 avoids a division by zero when every label is ignored. With four
        // labels of which one is ignored, the factor is grad_scale / 3.
        return param_.grad_scale / std::max<size_t>(valid, 1);
      }
      default:
        // There is more than one position only with multi_output; in the other layouts this leaves
        // grad_scale as it is.
        return param_.grad_scale / positions;
    }
  }

  const SoftmaxOutputParam param_;
};

class SoftmaxOutputProp : public OutputLayer<LayerProperty<SoftmaxOutputProp, SoftmaxOutputParam>> {
 public:
  std::string TypeString() const override { return "SoftmaxOutput"; }
  // Goes with Backward, which writes the data gradient with kWriteTo and does not look at its
  // request.
  bool AlwaysStores() const override { return true; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 2U) << "Input:[data, label]";
    const TShape data = in_shape->at(kData);
    if (data.ndim() == 0) return false;
    if (param_.multi_output) {
      // WithClasses and InferLabel both take axis 1 as the classes in this mode.
      CHECK_GE(data.ndim(), 2U) << "SoftmaxOutput: multi_output needs data with an axis 1";
    }
    // A label shaped like the data already counts as probabilities and needs no inference.
    if (in_shape->at(kLabel) != data) InferLabel(data, in_shape);
    out_shape->assign(1, data);
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // Backward multiplies by the output gradient in this mode, so it must be kept alive as well.
    if (param_.out_grad) return {in_data[kLabel], out_data[0], out_grad[0]};
    return OutputLayer::DeclareBackwardDependency(out_grad, in_data, out_data);
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    const TShape &data = in_shape[kData], &label = in_shape[kLabel];
    // From here on every dimension is known and nonzero, which the divisions in Scale depend on.
    CHECK(!shape_is_none(data)) << "data of shape " << data << " has no elements";
    const vexil::Shape<3> shape = param_.WithClasses(data);
    // Multiplied in 64 bits to avoid wrapping. Data viewed as (2, 5, 12) needs at least 24 labels;
    // more are accepted.
    CHECK_GE(label.Size(), uint64_t{shape[0]} * shape[2])
        << "too few labels for data of shape " << data;
    return vexil::RealTypeFlagSwitch(
        dtype, [&](auto type) -> Operator* { return new SoftmaxOutputOp<decltype(type)>(param_); });
  }

 private:
  /*! \brief Finds out what the label is: an index for each softmax, or probabilities. */
  void InferLabel(const TShape& data, Shapes* in_shape) const {
    TShape& label = in_shape->at(kLabel);
    // Tries a candidate and, if it fits what is known of the label, merges it in. The first fit
    // therefore wins, and the order of the calls below decides what an unknown label becomes.
    const auto is = [&](const TShape& shape) { return MergeShape(&label, shape); };
    if (!param_.multi_output) {
      // Data of (2, 5, 4) gives labels of (2, 5). That is one per softmax with preserve_shape, but
      // ten for two softmaxes without it, which is how surplus labels arise.
      const TShape indices(data.begin(), data.end() - 1);
      if (!is(indices) && !is(data)) AssignShape(in_shape, kLabel, indices);
      return;
    }
    // For data of (2, 5, 3, 4) the candidates are (2, 12), then (2, 3, 4), then (2, 1, 3, 4), and
    // last the data's own shape.
    const TShape folded = {data[0], vexil::ToDimension(data.ProdShape(2, data.ndim()))};
    TShape one_class = data, no_class(data.ndim() - 1);
    one_class[1] = 1;
    no_class[0] = data[0];
    std::copy(data.begin() + 2, data.end(), no_class.begin() + 1);
    // While data has unknown dimensions a mismatch is not yet final, so the error is raised only
    // once they are all known.
    if (is(folded) || is(no_class) || is(one_class) || is(data) || shape_is_none(data)) return;
    std::ostringstream os;
    os << "Expecting " << folded << " or " << no_class << ". But got " << label;
    throw InferShapeError(os.str(), kLabel);
  }
};

// Behaves like SoftmaxOutputProp apart from its type name and the notice logged by Init, which
// must still call the base to read the parameters.
class DeprecatedSoftmaxProp : public SoftmaxOutputProp {
 public:
  std::string TypeString() const override { return "Softmax"; }
  void Init(const KwArgs& kwargs) override {
    LOG(INFO) << "Softmax symbol is renamed to SoftmaxOutput. "
              << "This API will be deprecated in Dec, 2015";
    SoftmaxOutputProp::Init(kwargs);
  }
};

REGISTER_LAYER("SoftmaxOutput", SoftmaxOutputProp)
    .describe(R"(Softmax with logit loss.

In the forward pass, the softmax output is returned. Assume the input data has
shape *(n,k)*, then the output will have the same shape as the input, which is computed by

.. math::
   out[i,:] = softmax(data[i,:])

for :math:`i=0,...,n-1`, where

.. math::
   softmax(x) = \left[..., \frac{exp(x[j])}{exp(x[0])+...+exp(x[k-1])}, ...\right]

For general *N*-D input array with shape :math:`(d_1, ..., d_n)`. Denoted by the size
:math:`s=d_1d_2...d_n`. The way to compute softmax various:

- ``preserve_shape`` is false (default). Reshape input into a 2-D array with
  shape :math:`(d_1, s/d_1)` beforing computing the softmax, and then reshaped back to the
  original shape.

- ``preserve_shape`` is true. For all :math:`i_1, ..., i_{n-1}`, compute

  .. math::
    out[i_1, ..., i_{n-1}, :] = softmax(data[i_1, ..., i_{n-1},:])

- ``multi_output`` is true. For all :math:`i_1, ..., i_{n-1}`, compute

  .. math::
    out[i_1, :, ..., i_{n-1}] = softmax(data[i_1, :, ..., i_{n-1}])

In the backward pass, the logit loss, also called cross-entroy loss, is
added. The provided label can be a *(N-1)*-D label index array or a *N*-D label
probability array.

Examples with a particular label can be ignored during backward by specifying
``ignore_label`` (also need ``use_ignore`` to be true).

A scale can be applied to the gradient by ``grad_scale``, which is often used in
mutli-loss object function in which we can given each loss different weight. It
also supports various ways to normalize the gradient by ``normalization``:

- **null**: do nothing
- **batch**: divide by batch size (number of examples)
- **valid**: divide by the number of examples which are not ignored.
)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input data.")
    .add_argument("label", "ndarray-or-symbol", "Ground truth label.")
    .add_arguments(SoftmaxOutputParam::__MANAGER__()->GetFieldInfo());

REGISTER_LAYER("Softmax", DeprecatedSoftmaxProp)
    .describe("DEPRECATED: Perform a softmax transformation on input. Please use SoftmaxOutput")
    .add_argument("data", "ndarray-or-symbol", "Input data to softmax.")
    .add_arguments(SoftmaxOutputParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
