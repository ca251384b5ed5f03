/*
 * Turns the axes of a reduction into shapes and builds the node for its gradient. The parser must
 * run first, because shape inference relies on the sorted axes it stores in the node. ReducedShape
 * keeps the rank and puts 1 on reduced axes, and ReduceAxesShape then drops those axes unless
 * keepdims is set. A gradient node gets the same attributes, so it can derive the same shapes
 * again.
 */
#include "operator/tensor/reduce.h"

#include <algorithm>

namespace quorvel {
namespace op {

void AxesParamParser(zorbel::NodeAttrs* attrs) {
  ReduceAxesParam param;
  param.Init(attrs->dict);
  // The searches for repeated and for named axes in ReduceAxesShape both need this order.
  std::sort(param.axis.begin(), param.axis.end());
  attrs->parsed = std::move(param);
}

TShape ReducedShape(const zorbel::NodeAttrs& attrs, const TShape& shape) {
  const TShape& axes = kestro::get<ReduceAxesParam>(attrs.parsed).axis;
  TShape reduced = shape;
  if (axes.ndim() == 0) std::fill(reduced.begin(), reduced.end(), 1);
  // Goes from the largest axis down, so an error names the largest one. Shape (2,3,4) with axes
  // (0,2) gives (1,3,1).
  for (uint32_t i = axes.ndim(); i-- > 0;) {
    CHECK_LT(axes[i], shape.ndim())
        << "Reduction axis " << axes[i] << " Exceeds input dimensions " << shape;
    reduced[axes[i]] = 1;
  }
  return reduced;
}

bool ReduceAxesShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  CHECK_EQ(in_attrs->size(), 1U);
  const TShape& ishape = (*in_attrs)[0];
  if (ishape.ndim() == 0) return false;
  const auto& param = kestro::get<ReduceAxesParam>(attrs.parsed);
  const TShape& axes = param.axis;
  TShape oshape = ReducedShape(attrs, ishape);
  CheckBroadcastReduce(ishape, oshape);
  if (!param.keepdims) {
    // A repeated axis would be subtracted twice from the rank below. With keepdims it does no
    // harm, as the same size is set to 1 again.
    CHECK(std::adjacent_find(axes.begin(), axes.end()) == axes.end())
        << "Reduction axes " << axes << " name an axis twice";
    // The result keeps at least one dimension, so naming both axes of a matrix gives (1,) and not
    // a shape of rank 0, which stands for unknown.
    oshape = TShape(axes.ndim() == 0 ? 1 : std::max(1U, ishape.ndim() - axes.ndim()));
    // Copies the sizes of the axes not named, in order: (2,3,4) with axes (0,2) gives (3).
    for (uint32_t i = 0, kept = 0; axes.ndim() != 0 && i < ishape.ndim(); ++i) {
      if (!std::binary_search(axes.begin(), axes.end(), i)) oshape[kept++] = ishape[i];
    }
  }
  AssignShape(out_attrs, 0, oshape);
  return true;
}

std::string get_reduce_axes_description(const std::string& what) {
  return "Compute the " + what + R"( of array elements over given axes.

The argument ``axis`` specifies the axes to compute over:

- **()**: compute over all elements into a scalar array with shape ``(1,)``. This is
  the default option.
- **int**: compute over along a particular axis. If input has shape ``(n, m, k)``,
  use ``axis=0`` will result in an array with shape ``(m, k)``.
- **tuple of int**: compute over multiple axes. Again assume input shape ``(n, m,
  k)``, with ``axis=(0,2)`` we obtain a ``(m,)`` shape array.

If ``keepdims = 1``, then the result array will has the same number of dimensions
as the input, while the reduced axes will have size 1.
)";
}

// The order of output gradient, input and output is the one in which ReduceGradArrays reads its
// blobs.
std::vector<zorbel::NodeEntry> ReduceGrad::operator()(
    const zorbel::NodePtr& node, const std::vector<zorbel::NodeEntry>& ograds) const {
  return MakeGradNode(grad_op_name, node, {ograds[0], node->inputs[0], {node, 0, 0}},
                      node->attrs.dict);
}

}  // namespace op
}  // namespace quorvel
