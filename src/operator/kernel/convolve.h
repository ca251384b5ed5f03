/*!
 * \file convolve.h
 * \brief The arithmetic of convolution layers: filters slid over images, and both gradients.
 *
 * A convolution is a matrix product of the filters with the image's patches, unfolded into columns.
 * The unfolded matrix is many times as large as the image, so it never exists as a whole: each
 * thread unfolds tiles that fit into its cache, and multiplies them there. Most sizes of float32
 * do without it: see convolve_direct.h.
 */
#pragma once

#include <quorvel/resource.h>
#include <zorbel/tuple.h>

#include <cstddef>

namespace quorvel {
namespace op {

/*! \brief What a convolution does along one axis. */
struct ConvolutionAxis {
  size_t in = 1;
  size_t out = 1;
  size_t kernel = 1;
  size_t stride = 1;
  size_t dilate = 1;
  size_t pad = 0;
};

/*! \brief The sizes of a convolution. All channels and filters are counted, not those of a group.
 */
struct ConvolutionSizes {
  size_t images;
  size_t groups;
  size_t channels;
  size_t filters;
  /*! \brief Depth, height and width. One that is not used has size 1. */
  ConvolutionAxis axes[3];

  /*!
   * \brief From shapes in the order (images, channels, ...) and what holds for each spatial axis.
   *
   * `data` is the shape of what the filters slide over, `out` that of what they yield.
   */
  ConvolutionSizes(const zorbel::TShape& data, const zorbel::TShape& out, size_t groups,
                   const zorbel::TShape& kernel, const zorbel::TShape& stride,
                   const zorbel::TShape& dilate, const zorbel::TShape& pad);

  /*! \brief Positions of the kernel in an image, and elements of a channel and of the kernel. */
  size_t positions() const { return axes[0].out * axes[1].out * axes[2].out; }
  size_t plane() const { return axes[0].in * axes[1].in * axes[2].in; }
  size_t taps() const { return axes[0].kernel * axes[1].kernel * axes[2].kernel; }
  bool is_empty() const { return images * positions() == 0; }
};

// T is float or double. The filters lie as (filter, channel of its group, kernel...). With `add`,
// results are added to what is there. `space` is temporary space.

/*! \brief out = data * weight + bias, of which the bias may be null. */
template <typename T>
void Convolve(const ConvolutionSizes& sizes, const T* data, const T* weight, const T* bias,
              bool add, T* out, const Resource& space);

/*! \brief The gradient by the data, from that of the output. */
template <typename T>
void ConvolveDataGradient(const ConvolutionSizes& sizes, const T* out_grad, const T* weight,
                          bool add, T* data_grad, const Resource& space);

/*! \brief The gradient by the filters, from the data and the gradient of the output. */
template <typename T>
void ConvolveWeightGradient(const ConvolutionSizes& sizes, const T* out_grad, const T* data,
                            bool add, T* weight_grad, const Resource& space);

}  // namespace op
}  // namespace quorvel
