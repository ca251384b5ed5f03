/*! \file convolution_op.h
 *  \brief The operators of all layers that convolve. Their inputs are data, weight and maybe bias.
 */
#pragma once

#include <quorvel/operator.h>

#include "operator/kernel/convolve.h"

namespace quorvel {
namespace op {

// Both need temporary space, and refuse all element types but float32 and float64.

Operator* MakeConvolution(const ConvolutionSizes& sizes, int dtype);

/*!
 * \brief The convolution of these sizes turned round: it leads from that one's output to its data.
 *
 * `workspace` is the layer's parameter, in megabytes.
 */
Operator* MakeDeconvolution(const ConvolutionSizes& sizes, uint64_t workspace, int dtype);

/*!
 * \brief Refuses a workspace of so many elements unless it holds an unfolded image and its product.
 *
 * The older layers define their parameter `workspace` by this, though far less is used.
 */
void CheckWorkspace(const ConvolutionSizes& sizes, uint64_t workspace, int dtype);

}  // namespace op
}  // namespace quorvel
