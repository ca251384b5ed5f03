/*!
 * \file convolve_direct.h
 * \brief The passes of convolve.h without unfolding, for float32.
 *
 * Each returns false, and does nothing, for sizes at which unfolding is faster. So does the
 * gradient of the weights if it comes upon a NaN.
 */
#pragma once

#include "operator/kernel/convolve.h"

namespace quorvel {
namespace op {
namespace direct {

bool Convolve(const ConvolutionSizes& sizes, const float* data, const float* weight,
              const float* bias, bool add, float* out, const Resource& space);

bool ConvolveDataGradient(const ConvolutionSizes& sizes, const float* out_grad, const float* weight,
                          bool add, float* data_grad, const Resource& space);

bool ConvolveWeightGradient(const ConvolutionSizes& sizes, const float* out_grad, const float* data,
                            bool add, float* weight_grad, const Resource& space);

}  // namespace direct
}  // namespace op
}  // namespace quorvel
