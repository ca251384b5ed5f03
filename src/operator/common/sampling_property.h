/*! \file sampling_property.h
 *  \brief What the properties of the layers that make grids, and that sample at them, share. */
#pragma once

#include "operator/common/layer.h"

namespace quorvel {
namespace op {

/*! \brief Of a layer with one visible output, whose element type any of its inputs may decide. */
template <typename Layer, typename Param>
class SamplingProperty : public LayerProperty<Layer, Param> {
 public:
  int NumVisibleOutputs() const override { return 1; }

  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    return InferTypeFromAnyInput(*this, in_type, out_type, aux_type);
  }
};

/*! \brief The positions of a grid of (height, width), which must make one dimension. */
inline uint32_t TargetPositions(const TShape& target_shape) {
  CHECK_GE(target_shape.ndim(), 2U) << "incorrect target_shape: " << target_shape;
  CHECK_GT(target_shape[0], 0U) << "incorrect target_shape: " << target_shape[0];
  CHECK_GT(target_shape[1], 0U) << "incorrect target_shape: " << target_shape[1];
  return vexil::ToDimension(target_shape.ProdShape(0, 2));
}

}  // namespace op
}  // namespace quorvel
