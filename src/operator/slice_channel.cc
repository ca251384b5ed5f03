/*
 * Splits an array into equal parts along one axis, and joins the gradients of the parts again on
 * the way back. The property does the shape work in both directions: PartOf derives an output from
 * the input, WholeOf the input from an output, so that what is known on one side completes the
 * other. The operator itself keeps nothing but the axis, already checked against the input's
 * dimensions, and leaves the moving of elements to the join kernel.
 */
#include "operator/common/layer.h"
#include "operator/kernel/join.h"

namespace quorvel {
namespace op {
namespace {

struct SliceChannelParam : public kestro::Parameter<SliceChannelParam> {
  int num_outputs;
  int axis;
  bool squeeze_axis;
  KESTRO_DECLARE_PARAMETER(SliceChannelParam) {
    // The lower bound keeps the remainder and the division in PartOf from dividing by zero.
    KESTRO_DECLARE_FIELD(num_outputs)
        .set_lower_bound(1)
        .describe("Number of outputs to be sliced.");
    KESTRO_DECLARE_FIELD(axis).set_default(1).describe("Dimension along which to slice.");
    KESTRO_DECLARE_FIELD(squeeze_axis)
        .set_default(false)
        .describe(
            "If true, the dimension will be squeezed. Also, input.shape[axis] must be the same as "
            "`num_outputs` when squeeze_axis is turned on.");
  }
};

class SliceChannelOp : public Operator {
 public:
  explicit SliceChannelOp(size_t axis) : axis_(axis) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    // Each output has its own request, so the whole list is passed on; Backward fills a single
    // blob and needs just the first.
    SplitAlongAxis(in_data[0], out_data, axis_, req);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    ConcatenateAlongAxis(out_grad, in_grad[0], axis_, req[0]);
  }

 private:
  const size_t axis_;
};

class SliceChannelProp : public MovesElements<LayerProperty<SliceChannelProp, SliceChannelParam>> {
 public:
  std::string TypeString() const override { return "SliceChannel"; }
  std::vector<std::string> ListOutputs() const override {
    return NumberedNames("output", param_.num_outputs);
  }
  // Has to agree with the number of names from ListOutputs, hence the same parameter in both.
  int NumOutputs() const override { return param_.num_outputs; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    // The axis can't be checked before the number of dimensions is known.
    if (in_shape->at(0).ndim() == 0) return false;
    const uint32_t real_axis = CheckAxis(param_.axis, in_shape->at(0).ndim());
    // Taken once, before the loop starts to change the input shape.
    const TShape part = PartOf(in_shape->at(0), real_axis);
    CHECK_EQ(static_cast<int>(out_shape->size()), param_.num_outputs)
        << "Size of output shape mismatch!";
    for (size_t i = 0; i < out_shape->size(); ++i) {
      // What a vector is split into has no shape of its own: any that holds one element will do.
      AssignShape(out_shape, i, part.ndim() == 0 ? TShape((*out_shape)[i].ndim()) : part);
      // Feeds back what an output already knew. With three outputs along axis 1, an input of (0,
      // 6) gives parts of (0, 2); if one output is known to be (4, 2), the input is given (4, 6).
      // For a squeezed vector the part is empty and the input becomes (3).
      AssignShape(in_shape, 0, WholeOf(part.ndim() == 0 ? part : (*out_shape)[i], real_axis));
    }
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    const int real_axis = CheckAxis(param_.axis, in_shape[0].ndim());
    // The element type is not used: every type the switch accepts gets the same operator, which is
    // no template.
    return vexil::TypeFlagSwitch(dtype, [&](auto) { return new SliceChannelOp(real_axis); });
  }

 private:
  /*! \brief The shape of the outputs for that of the input. */
  TShape PartOf(const TShape& dshape, uint32_t real_axis) const {
    const uint32_t num_outputs = param_.num_outputs, length = dshape[real_axis];
    // A length of 0, not yet known, passes as well and stays 0 in the parts.
    CHECK_EQ(length % num_outputs, 0U)
        << "You are trying to split the " << real_axis << "-th axis of input tensor with shape "
        << dshape << " into num_outputs=" << num_outputs
        << " evenly sized chunks, but this is not possible because " << num_outputs
        << " does not evenly divide " << length;
    std::vector<uint32_t> part(dshape.begin(), dshape.end());
    // Splitting (6, 4) along axis 0 into three parts gives (2, 4).
    part[real_axis] /= num_outputs;
    if (param_.squeeze_axis) {
      // Only an axis that shrinks to length 1 can be dropped without losing elements, so (3, 4) in
      // three parts becomes (4).
      CHECK(length == 0 || length == num_outputs)
          << "If squeeze axis is True, the size of the sliced axis must be the same as num_outputs."
          << " Input shape=" << dshape << ", axis=" << real_axis << ", num_outputs=" << num_outputs
          << ".";
      part.erase(part.begin() + real_axis);
    }
    return TShape(part.begin(), part.end());
  }

  /*! \brief The shape of the input for that of an output. */
  TShape WholeOf(const TShape& part, uint32_t real_axis) const {
    std::vector<uint32_t> whole(part.begin(), part.end());
    // A squeezed output lacks the sliced axis, so it is put back with length 1; the multiplication
    // below then turns it into num_outputs.
    if (param_.squeeze_axis) whole.insert(whole.begin() + real_axis, 1);
    // The product is formed in 64 bits so that it can't wrap before ToDimension sees it.
    whole[real_axis] = vexil::ToDimension(uint64_t{whole[real_axis]} * param_.num_outputs);
    return TShape(whole.begin(), whole.end());
  }
};

REGISTER_LAYER("SliceChannel", SliceChannelProp)
    .describe(R"(Split an array along a particular axis into multiple sub-arrays.

An input of shape ``(d_0, ..., d_n)`` that is sliced into *m* sub-arrays (``num_outputs=m``) along
axis *k* gives a list of *m* arrays, each of shape ``(d_0, ..., d_k/m, ..., d_n)``.

For example::

  x = [[1, 2],
       [3, 4],
       [5, 6],
       [7, 8]]  // 4x2 array

  y = split(x, axis=0, num_outputs=4)  // a list of 4 arrays
  y[0] = [[ 1.,  2.]]  // 1x2 array

  z = split(x, axis=0, num_outputs=2)  // a list of 2 arrays
  z[0] = [[ 1.,  2.],
          [ 3.,  4.]]

With the optional argument ``squeeze_axis=1``, the *k*-th dimension is removed from the shape when it
becomes 1::

  y = split(x, axis=0, num_outputs=4, squeeze_axis=1)
  y[0] = [ 1.,  2.]  // (2,) vector

)" DEFINED_HERE)
    .set_result_type("ndarray-or-symbol[]")
    .add_arguments(SliceChannelParam::__MANAGER__()->GetFieldInfo());

ZORBEL_REGISTER_OP("SliceChannel").add_alias("split");

}  // namespace
}  // namespace op
}  // namespace quorvel
