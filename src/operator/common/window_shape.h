/*!
 * \file window_shape.h
 * \brief Parameters and shapes of layers that slide a window over images.
 *
 * Shapes are in the order (images, channels, ...), with one to three spatial axes. What is
 * specific to convolutions takes their parameter struct, whose fields have these names: kernel,
 * stride, dilate, pad, num_filter, num_group, no_bias and layout.
 */
#pragma once

#include <algorithm>

#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {

/*! \brief Gives a parameter that was left out the same value for each axis of the window. */
inline void CompleteAxes(const TShape& kernel, uint32_t value, TShape* param) {
  if (param->ndim() != 0) return;
  *param = TShape(kernel.ndim());
  for (uint32_t& axis : *param) axis = value;
}

/*! \brief How many positions a window has on an axis of known size; it must fit there. */
inline uint32_t WindowPositions(uint64_t size, uint64_t pad, uint64_t window, uint32_t stride) {
  return vexil::ToDimension((size + 2 * pad - window) / stride + 1);
}

/*! \brief The layout that has the channels before the spatial axes. */
inline int ChannelsFirst(uint32_t spatial_axes) {
  constexpr int kLayouts[] = {vexil::kNCW, vexil::kNCHW, vexil::kNCDHW};
  return kLayouts[spatial_axes - 1];
}

inline TShape ConvertLayout(const TShape& shape, int from, int to) {
  switch (shape.ndim()) {
    case 3:
      return vexil::ConvertLayout(shape.get<3>(), from, to);
    case 4:
      return vexil::ConvertLayout(shape.get<4>(), from, to);
    case 5:
      return vexil::ConvertLayout(shape.get<5>(), from, to);
  }
  LOG(FATAL) << "Unknown convolution type";
}

/*! \brief The size of the kernel on an axis, gaps included. There are none along three axes. */
template <typename Param>
uint64_t KernelExtent(const Param& param, uint32_t axis) {
  const uint64_t kernel = param.kernel[axis];
  return param.kernel.ndim() == 3 ? kernel : param.dilate[axis] * (kernel - 1) + 1;
}

/*! \brief Fills in what is left out of a convolution's parameters. */
template <typename Param>
void CompleteConvolution(Param* param) {
  CHECK_NE(param->num_group, 0U) << "a convolution has at least one group";
  if (!param->layout) param->layout = ChannelsFirst(param->kernel.ndim());
  CompleteAxes(param->kernel, 1, &param->stride);
  CompleteAxes(param->kernel, 1, &param->dilate);
  CompleteAxes(param->kernel, 0, &param->pad);
}

/*!
 * \brief Infers the shapes of weight and bias from that of the data, which is known, and returns
 *  the latter with the channels first.
 */
template <typename Param>
TShape InferConvolutionInputs(const Param& param, Shapes* in_shape) {
  const TShape data = in_shape->at(0);
  const uint32_t axes = param.kernel.ndim();
  constexpr const char* kAxes[] = {"x", "y-x", "depth-y-x"};
  CHECK_EQ(data.ndim(), axes + 2) << "Input data should be " << axes + 2 << "D in batch-num_filter-"
                                  << kAxes[axes - 1];
  const int layout = ChannelsFirst(axes);
  const TShape dshape = ConvertLayout(data, *param.layout, layout);
  TShape weight(axes + 2);
  weight[0] = param.num_filter / param.num_group;
  weight[1] = dshape[1] / param.num_group;
  std::copy(param.kernel.begin(), param.kernel.end(), weight.begin() + 2);
  weight = ConvertLayout(weight, layout, *param.layout);
  weight[0] *= param.num_group;
  AssignShape(in_shape, 1, weight);
  if (!param.no_bias) AssignShape(in_shape, 2, {param.num_filter});
  return dshape;
}

/*! \brief Refuses groups of unequal size, and sizes of 0. */
template <typename Param>
void CheckGroupsAndWindow(const Param& param, const TShape& dshape) {
  CHECK_EQ(dshape[1] % param.num_group, 0U) << "input num_filter must divide group size";
  CHECK_EQ(param.num_filter % param.num_group, 0U) << "output num_filter must divide group size";
  CHECK_GT(param.kernel.Size(), 0U) << "incorrect kernel size: " << param.kernel;
  CHECK_GT(param.stride.Size(), 0U) << "incorrect stride size: " << param.stride;
}

template <typename Param>
void CheckConvolution(const Param& param, const TShape& dshape) {
  CheckGroupsAndWindow(param, dshape);
  CHECK_GT(param.dilate.Size(), 0U) << "incorrect dilate size: " << param.dilate;
}

template <typename Param>
void CheckDilation(const Param& param) {
  if (param.kernel.ndim() < 3) return;
  CHECK_EQ(param.dilate.Size(), 1U) << "Dilate is not supported in 3d convolution";
}

/*! \brief The shape of a convolution's output. Where the data's is unknown, so is this. */
template <typename Param>
TShape ConvolutionOutput(const Param& param, const TShape& dshape) {
  TShape out = dshape;
  out[1] = param.num_filter;
  for (uint32_t i = 0; i < param.kernel.ndim(); ++i) {
    const uint64_t size = dshape[i + 2], pad = param.pad[i], ksize = KernelExtent(param, i);
    if (size == 0) continue;
    CHECK_LE(ksize, size + 2 * pad) << "kernel size exceed input";
    out[i + 2] = WindowPositions(size, pad, ksize, param.stride[i]);
  }
  return out;
}

}  // namespace op
}  // namespace quorvel
