/*! \file sample.h
 *  \brief Bilinear sampling of images at the points of a grid, and its gradients. */
#pragma once

#include <quorvel/op_attr_types.h>

#include <cstddef>

namespace quorvel {
namespace op {

/*! \brief What lies left of and above an image. To the right and below it there are zeros. */
enum class BeforeImage { kZeros, kExtrapolated };

/*!
 * \brief Samples a batch of images (N, C, H, W) of a floating-point type into (N, C, points).
 *
 * The grid is (N, 2, points): all x of an image, then all y. -1 is the centre of the first pixel of
 * an axis, 1 that of the last.
 */
template <typename T>
class Sampler {
 public:
  Sampler(const TBlob& data, const TBlob& grid, BeforeImage before);

  void Forward(OpReqType req, T* out) const;
  void DataGradient(const T* out_grad, OpReqType req, T* data_grad) const;
  void GridGradient(const T* out_grad, OpReqType req, T* grid_grad) const;

 private:
  class Block;
  /*! \brief Calls body(image, first point, block) for blocks of all points, on all threads. */
  template <typename F>
  void ForEachBlock(const F& body) const;

  const T *const data_, *const grid_;
  const size_t images_, channels_, height_, width_, points_;
  const BeforeImage before_;
};

}  // namespace op
}  // namespace quorvel
