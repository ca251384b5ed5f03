// The array function that decodes an image.
#include <quorvel/ndarray.h>
#include <vexil/functor.h>

#include <cmath>
#include <opencv2/imgcodecs.hpp>

#include "ndarray/decode.h"

namespace quorvel {
namespace {

using vexil::cpu;

/*! \brief Stores the image whose first pixel is given, less the mean if there is one. */
template <typename DType>
void Store(const uint8_t* image, size_t row_step, size_t pixel_step, const TShape& shape,
           const DType* mean, DType* out) {
  const size_t channels = shape[0], height = shape[1], width = shape[2];
  for (size_t k = 0; k < channels; ++k) {
    for (size_t i = 0; i < height; ++i) {
      const uint8_t* const row = image + i * row_step + k;
      const auto pixel = [&](size_t j) { return vexil::Cast<DType>(row[j * pixel_step]); };
      if (mean == nullptr) {
        for (size_t j = 0; j < width; ++j) out[j] = pixel(j);
      } else {
        // In one step, since the output may be the mean.
        for (size_t j = 0; j < width; ++j) out[j] = vexil::op::minus::Map(pixel(j), mean[j]);
        mean += width;
      }
      out += width;
    }
  }
}

/*!
 * \brief Decodes an image, cuts out columns x0 to x1 and rows y0 to y1, and stores it channel by
 *  channel, less the mean. A batch receives it at an index; an output that is none is made.
 */
void Imdecode(NDArray* ret, const NDArray& mean, size_t index, size_t x0, size_t y0, size_t x1,
              size_t y1, size_t n_channels, size_t size, const char* str_img) {
  const cv::Mat res =
      DecodeImage(str_img, size, n_channels == 1 ? cv::IMREAD_GRAYSCALE : cv::IMREAD_UNCHANGED);
  CHECK(!res.empty()) << "OpenCV Failed to decode image";
  CHECK_LE(n_channels, static_cast<size_t>(res.channels())) << "the image has fewer channels";
  if (y0 == y1) {
    x0 = y0 = 0;
    x1 = res.cols;
    y1 = res.rows;
  }
  CHECK(x0 <= x1 && x1 <= static_cast<size_t>(res.cols) && y0 <= y1 &&
        y1 <= static_cast<size_t>(res.rows))
      << "the image has no columns " << x0 << " to " << x1 << " or rows " << y0 << " to " << y1;
  const TShape shape{static_cast<uint32_t>(n_channels), static_cast<uint32_t>(y1 - y0),
                     static_cast<uint32_t>(x1 - x0)};
  if (ret->is_none()) {
    const int dtype = mean.is_none() ? vexil::default_type_flag : mean.dtype();
    *ret = NDArray(shape, Context(), false, dtype);
  }

  NDArray buff = *ret;
  if (ret->shape().ndim() == 4) {
    const auto i = static_cast<uint32_t>(index);
    buff = ret->Slice(i, i + 1).Reshape(TShape(ret->shape().begin() + 1, ret->shape().end()));
  }
  CHECK_EQ(buff.ctx().dev_mask(), cpu::kDevMask);
  CHECK_EQ(buff.shape(), shape) << "the output has another shape than the image";
  if (!mean.is_none()) {
    CHECK_EQ(mean.dtype(), buff.dtype());
    CHECK_EQ(mean.ctx().dev_mask(), cpu::kDevMask);
    CHECK_EQ(mean.shape(), shape) << "the mean has another shape than the image";
    mean.WaitToRead();
  }
  buff.WaitForWorkers();
  buff.WaitToWrite();

  const uint8_t* const image = res.ptr(static_cast<int>(y0)) + x0 * res.elemSize();
  const TBlob out = buff.data();
  vexil::TypeFlagSwitch(out.type_flag_, [&](auto type) {
    using DType = decltype(type);
    Store(image, res.step, res.elemSize(), out.shape_,
          mean.is_none() ? nullptr : mean.data().dptr<DType>(), out.dptr<DType>());
  });
}

size_t ToSize(float scalar) {
  CHECK(std::isfinite(scalar) && scalar > -1 && scalar < 0x1p32f)
      << scalar << " is no position in an image or a batch";
  return static_cast<size_t>(scalar);
}

void ImdecodeBody(NDArray** used, float* scalars, NDArray** mutated, int num_params, char** keys,
                  char** values) {
  CHECK_EQ(num_params, 1);
  // Larger numbers have lost their last digits on the way, so that the end of the image is unknown.
  const size_t size = ToSize(scalars[6]);
  CHECK_LE(size, size_t{1} << 24) << "the encoded image is too large";
  Imdecode(mutated[0], *used[0], ToSize(scalars[0]), ToSize(scalars[1]), ToSize(scalars[2]),
           ToSize(scalars[3]), ToSize(scalars[4]), ToSize(scalars[5]), size, values[0]);
}

KESTRO_REGISTER(NDArrayFunctionReg, "_imdecode")
    .describe("Decode an image, clip to (x0, y0, x1, y1), subtract mean, and write to buffer")
    .set_function(ImdecodeBody)
    .set_counts(1, 7, 1)
    .set_call_flags(kArraysBeforeScalars | kAcceptEmptyOutput)
    .add_argument("mean", "NDArray", "image mean")
    .add_argument("index", "int", "buffer position for output")
    .add_argument("x0", "int", "x0")
    .add_argument("y0", "int", "y0")
    .add_argument("x1", "int", "x1")
    .add_argument("y1", "int", "y1")
    .add_argument("c", "int", "channel")
    .add_argument("size", "int", "length of str_img");

}  // namespace
}  // namespace quorvel
