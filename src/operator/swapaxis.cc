/*
 * Exchanges two axes of an array by viewing it in five dimensions, whatever its real number of
 * axes, so that a single fixed swap of dimensions 1 and 3 serves every case. Forward and Backward
 * share that routine, since a swap undoes itself. InferShape checks the axes against the array
 * before the operator indexes shapes with them.
 */
#include <vexil/view.h>

#include <algorithm>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct SwapAxisParam : public kestro::Parameter<SwapAxisParam> {
  uint32_t dim1;
  uint32_t dim2;
  KESTRO_DECLARE_PARAMETER(SwapAxisParam) {
    KESTRO_DECLARE_FIELD(dim1).set_default(0).describe("the first axis to be swapped.");
    KESTRO_DECLARE_FIELD(dim2).set_default(0).describe("the second axis to be swapped.");
  }
};

template <typename T>
class SwapAxisOp : public Operator {
 public:
  // Sorting makes the order of dim1 and dim2 irrelevant and gives Folded ranges that never run
  // backwards. Equal axes are refused here and not in InferShape; as both default to 0, at least
  // one has to be set.
  explicit SwapAxisOp(const SwapAxisParam& p)
      : low_(std::min(p.dim1, p.dim2)), high_(std::max(p.dim1, p.dim2)) {
    CHECK_NE(p.dim1, p.dim2) << "dim1 can not be equal dim2.";
  }

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    SwapAxis(in_data[0], req[0], out_data[0]);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // The output's gradient has the swapped shape, so swapping the same axes again brings each
    // element back to its place in the input.
    SwapAxis(out_grad[0], req[0], in_grad[0]);
  }

 private:
  void SwapAxis(const TBlob& from, OpReqType req, const TBlob& to) const {
    // Both blobs are folded at the same axes, but each by its own shape, so dimensions 1 and 3
    // have exchanged sizes between them.
    Assign(req, Folded(to), vexil::expr::swapaxis<1, 3>(Folded(from)));
  }

  /*! \brief The two axes, and what lies before, between and behind them. */
  vexil::Tensor<vexil::cpu, 5, T> Folded(const TBlob& blob) const {
    const TShape& shape = blob.shape_;
    const auto fold = [&](size_t begin, size_t end) {
      return vexil::ToDimension(shape.ProdShape(begin, end));
    };
    // An empty range has the product 1. Swapping axes 0 and 2 of (2, 3, 4, 5) views the input as
    // (1, 2, 3, 4, 5) and the output, of shape (4, 3, 2, 5), as (1, 4, 3, 2, 5).
    return blob.get_with_shape<vexil::cpu, 5, T>(vexil::Shape5(fold(0, low_), shape[low_],
                                                               fold(low_ + 1, high_), shape[high_],
                                                               fold(high_ + 1, shape.ndim())));
  }

  // low_ < high_ holds from construction on, and Folded depends on it.
  const uint32_t low_, high_;
};

class SwapAxisProp : public MovesElements<LayerProperty<SwapAxisProp, SwapAxisParam>> {
 public:
  std::string TypeString() const override { return "SwapAxis"; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    // A copy, because the swap below must leave the input's shape as it is.
    TShape shape = in_shape->at(0);
    if (shape.ndim() == 0) return false;
    for (uint32_t dim : {param_.dim1, param_.dim2}) {
      CHECK_LT(dim, shape.ndim()) << "an array of shape " << shape << " has no axis " << dim;
    }
    std::swap(shape[param_.dim1], shape[param_.dim2]);
    out_shape->assign(1, shape);
    return true;
  }

  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    const int dtype = in_type->at(0);
    // The type goes from input to output only; a known output type does not fill in the input's.
    CHECK_NE(dtype, -1) << "Input must have specified type";
    out_type->assign(1, dtype);
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    return vexil::RealTypeFlagSwitch(
        dtype, [&](auto type) -> Operator* { return new SwapAxisOp<decltype(type)>(param_); });
  }
};

REGISTER_LAYER("SwapAxis", SwapAxisProp)
    .describe(R"(Interchange two axes of an array.

Examples::

  x = [[1, 2, 3]])
  swapaxes(x, 0, 1) = [[ 1],
                       [ 2],
                       [ 3]]

  x = [[[ 0, 1],
        [ 2, 3]],
       [[ 4, 5],
        [ 6, 7]]]  // (2,2,2) array

 swapaxes(x, 0, 2) = [[[ 0, 4],
                       [ 2, 6]],
                      [[ 1, 5],
                       [ 3, 7]]]
)" DEFINED_HERE)
    .add_argument("data", "ndarray-or-symbol", "Input array.")
    .add_arguments(SwapAxisParam::__MANAGER__()->GetFieldInfo());

ZORBEL_REGISTER_OP("SwapAxis").add_alias("swapaxes");

}  // namespace
}  // namespace op
}  // namespace quorvel
