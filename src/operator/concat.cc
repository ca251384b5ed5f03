/*
 * Joins arrays along one axis and, in the backward pass, splits the gradient along the same axis.
 * The property works first: it merges what is known of the shapes of inputs and output, infers the
 * type, and then makes the operator, which is given nothing but the axis. A size of 0 stands for
 * one not known yet, so shape inference may run with gaps and report that it is not complete.
 */
#include "operator/common/layer.h"
#include "operator/kernel/join.h"

namespace quorvel {
namespace op {
namespace {

struct ConcatParam : public kestro::Parameter<ConcatParam> {
  int num_args;
  int dim;
  KESTRO_DECLARE_PARAMETER(ConcatParam) {
    KESTRO_DECLARE_FIELD(num_args).set_lower_bound(1).describe("Number of inputs to be concated.");
    KESTRO_DECLARE_FIELD(dim).set_range(0, 4).set_default(1).describe(
        "the dimension to be concated.");
  }
};

class ConcatOp : public Operator {
 public:
  explicit ConcatOp(size_t dimension) : dimension_(dimension) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    ConcatenateAlongAxis(in_data, out_data[0], dimension_, req[0]);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    SplitAlongAxis(out_grad[0], in_grad, dimension_, req);
  }

 private:
  const size_t dimension_;
};

class ConcatProp : public MovesElements<LayerProperty<ConcatProp, ConcatParam>> {
 public:
  std::string TypeString() const override { return "Concat"; }
  std::vector<std::string> ListArguments() const override {
    return NumberedNames("arg", param_.num_args);
  }

  // Knowledge flows both ways: a known output fills gaps in the inputs just as the inputs fill
  // those of the output. For inputs (2, 3) and (0, 5) with dim 1, the common shape becomes (2, 0),
  // the second input (2, 5) and the output (2, 8).
  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    const uint32_t dim = param_.dim;
    // What all arrays have in common. Those that contradict it are named below.
    TShape dshape;
    const auto merge = [&](TShape tmp) {
      if (tmp.ndim() == 0) return;
      CHECK_LT(dim, tmp.ndim()) << "concat dim " << dim << " out of range of input shape " << tmp;
      // The inputs may differ on this axis, so its size is blanked before merging.
      tmp[dim] = 0;
      shape_assign(&dshape, tmp);
    };
    for (const TShape& shape : *in_shape) merge(shape);
    TShape& out = out_shape->at(0);
    merge(out);
    if (dshape.ndim() == 0) return false;

    uint64_t length = 0;
    bool is_known = true;
    for (TShape& shape : *in_shape) {
      // The common shape still has 0 on the joined axis here, so an input keeps its own length
      // there.
      CHECK(shape_assign(&shape, dshape))
          << "Incompatible input shape: expected " << dshape << ", got " << shape;
      length += shape[dim];
      is_known &= shape[dim] != 0;
    }
    // One unknown length leaves the total unknown, so the axis stays 0 and the result below is
    // false.
    if (is_known) dshape[dim] = vexil::ToDimension(length);
    CHECK(shape_assign(&out, dshape))
        << "Incompatible output shape: expected " << dshape << ", got " << out;
    return !shape_is_none(dshape);
  }

  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    return InferTypeFromAnyInput(*this, in_type, out_type, aux_type);
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    return vexil::TypeFlagSwitch(dtype, [&](auto) { return new ConcatOp(param_.dim); });
  }
};

REGISTER_LAYER("Concat", ConcatProp)
    .describe(R"(Concate a list of array along a given axis.

The inputs must have the same size on every axis but the given one.

For example::

  x = [[1,1], [1,1]]
  y = [[2,2], [2,2]]
  z = [[3,3], [3,3], [3,3]]

  Concat(x, y, z, dim=0) = [[1,1], [1,1], [2,2], [2,2], [3,3], [3,3], [3,3]]

)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol[]", "List of tensors to concatenate")
    .add_arguments(ConcatParam::__MANAGER__()->GetFieldInfo())
    .set_key_var_num_args("num_args");

ZORBEL_REGISTER_OP("Concat").add_alias("concat");

}  // namespace
}  // namespace op
}  // namespace quorvel
