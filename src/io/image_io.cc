// Operators that decode, resize and pad images. Their arrays are (height, width, channels).
#include <quorvel/ndarray.h>

#include <algorithm>
#include <climits>
#include <opencv2/imgproc.hpp>

#include "ndarray/copy.h"
#include "ndarray/decode.h"
#include "operator/common/operator_common.h"

namespace quorvel::io {
namespace {

using vexil::cpu;
using zorbel::NodeAttrs;

/*! \brief A matrix over the memory of an image. */
cv::Mat AsMatrix(const TBlob& image) {
  // The matrix borrows the memory of the blob, which must outlive it. Rows lie without gaps and
  // the channels of a pixel side by side.
  const TShape& shape = image.shape_;
  // OpenCV counts rows, and the bytes of a row, in ints.
  CHECK(shape[0] <= INT_MAX &&
        shape.ProdShape(1, 3) * vexil::vexil_sizeof(image.type_flag_) <= INT_MAX)
      << "an image of shape " << shape << " is too large";
  // Byte images come in by the last case. Float16 has no case here because ImageType refuses it
  // beforehand.
  const int depth = image.type_flag_ == vexil::kFloat32   ? CV_32F
                    : image.type_flag_ == vexil::kFloat64 ? CV_64F
                    : image.type_flag_ == vexil::kInt32   ? CV_32S
                                                          : CV_8U;
  return cv::Mat(shape[0], shape[1], CV_MAKETYPE(depth, shape[2]), image.dptr_);
}

// Decoding

struct ImdecodeParam : kestro::Parameter<ImdecodeParam> {
  // NewImage expects three channels for anything but 0. If a greater value makes the decoder
  // return another number, the shape check in StoreImage fails.
  int flag;
  bool to_rgb;
  KESTRO_DECLARE_PARAMETER(ImdecodeParam) {
    KESTRO_DECLARE_FIELD(flag).set_lower_bound(0).set_default(1).describe(
        "Convert decoded image to grayscale (0) or color (1).");
    KESTRO_DECLARE_FIELD(to_rgb).set_default(true).describe(
        "Whether to convert decoded image to quorvel's default RGB format (instead of opencv's "
        "default BGR).");
  }
};

cv::Mat Decode(const NDArray& buf, const ImdecodeParam& param) {
  return DecodeImage(buf.data().dptr_, buf.shape().Size(), param.flag);
}

// Settles only shape and type; StoreImage asks for the memory just before it writes.
NDArray NewImage(uint32_t height, uint32_t width, const ImdecodeParam& param) {
  return NDArray(TShape{height, width, param.flag == 0 ? 1U : 3U}, Context(), true, vexil::kUint8);
}

// Writes a decoded image into the array made for it. The shapes must agree first: OpenCV writes
// into a given matrix only if its size and type fit, and would otherwise allocate another and
// leave the array as it was.
void StoreImage(const cv::Mat& dst, const ImdecodeParam& param, const NDArray& out) {
  CHECK(!dst.empty()) << "OpenCV Failed to decode image";
  const TShape decoded{uint32_t(dst.rows), uint32_t(dst.cols), uint32_t(dst.channels())};
  CHECK_EQ(decoded, out.shape()) << "the image is not what its header and the flag announce";
  out.CheckAndAlloc();
  const OpenCVInUse in_use;
  // A gray image has no channels to swap, so it is copied whatever to_rgb says.
  if (param.to_rgb && dst.channels() == 3) {
    cv::cvtColor(dst, AsMatrix(out.data()), cv::COLOR_BGR2RGB);
  } else {
    dst.copyTo(AsMatrix(out.data()));
  }
}

// Has two ways to the result. If the size can be read from the header, the array is returned at
// once and the engine decodes later. Otherwise the image is decoded here, since only then its
// shape is known.
void Imdecode(const NodeAttrs& attrs, const std::vector<NDArray>& inputs,
              std::vector<NDArray>* outputs) {
  const auto& param = kestro::get<ImdecodeParam>(attrs.parsed);
  CHECK(!inputs[0].is_none()) << "the buffer is not initialized";
  CHECK_EQ(inputs[0].ctx().dev_mask(), cpu::kDevMask) << "Only supports cpu input";
  CHECK_EQ(inputs[0].dtype(), vexil::kUint8) << "Input needs to be uint8 buffer";
  const NDArray& buf = inputs[0];
  // The header is read on this thread, so whatever still writes the buffer has to finish first.
  buf.WaitToRead();

  NDArray out;
  if (const auto size = AnnouncedSize(buf.data().dptr_, buf.shape().Size())) {
    // The shape is all that the caller needs to go on.
    out = NewImage(size->height, size->width, param);
    // The function holds copies of the arrays and the parameters, since it may run after this call
    // has returned. It names the buffer as read and the output as written, so the engine orders it
    // with other uses. Bytes with a good header but broken pixels fail in there, not here.
    Engine::Get()->PushSync(
        [buf, out, param](RunContext) { StoreImage(Decode(buf, param), param, out); }, out.ctx(),
        {buf.var()}, {out.var()});
  } else if (const cv::Mat image = Decode(buf, param); !image.empty()) {
    // Nobody else knows the new array yet, so it can be filled without the engine.
    out = NewImage(image.rows, image.cols, param);
    StoreImage(image, param, out);
  } else {
    // Not an error: the caller gets an NDArray that was only default constructed.
    LOG(INFO) << "Invalid image file. Only supports png and jpg.";
  }
  outputs->at(0) = out;
}

// Registered as a function on arrays, without shape inference, because the size of the result
// depends on the bytes and not on the shape of the buffer.
ZORBEL_REGISTER_OP("_cvimdecode")
    .describe(
        "Decode image with OpenCV. \nNote: return image in RGB by default, instead of OpenCV's "
        "default BGR.")
    .set_attr_parse_fn(op::ParamParser<ImdecodeParam>)
    .set_attr<FNDArrayFunction>("FNDArrayFunction", Imdecode)
    .add_argument("buf", "NDArray", "Buffer containing binary encoded image")
    .add_arguments(ImdecodeParam::__MANAGER__()->GetFieldInfo());

// Operators from one image to another. Their Param has the shape of the result and computes it.

struct ResizeParam : kestro::Parameter<ResizeParam> {
  int w, h;
  int interp;
  KESTRO_DECLARE_PARAMETER(ResizeParam) {
    KESTRO_DECLARE_FIELD(w).set_lower_bound(1).describe("Width of resized image.");
    KESTRO_DECLARE_FIELD(h).set_lower_bound(1).describe("Height of resized image.");
    KESTRO_DECLARE_FIELD(interp)
        .set_default(cv::INTER_LINEAR)
        .describe("Interpolation method (default=cv2.INTER_LINEAR).");
  }

  // Checks here stop bad parameters before Apply meets them. The result has height before width,
  // while cv::Size in Apply takes the width first.
  TShape OutputShape(const TShape& image) const {
    CHECK(0 <= interp && interp < cv::INTER_MAX) << "unknown interpolation method " << interp;
    // It counts in 65536ths of a pixel, in ints, and reads outside the image where these overflow.
    constexpr uint32_t kMaxExactEdge = INT_MAX >> 16;
    // The bound is 2147483647 >> 16 = 32767, and it holds for the edges of the source as well as
    // of the result.
    CHECK(interp != cv::INTER_NEAREST_EXACT ||
          std::max({image[0], image[1], uint32_t(h), uint32_t(w)}) <= kMaxExactEdge)
        << "interpolation method " << interp << " takes edges of up to " << kMaxExactEdge;
    return {uint32_t(h), uint32_t(w), image[2]};
  }
  void Apply(const cv::Mat& src, cv::Mat* dst) const {
    cv::resize(src, *dst, cv::Size(w, h), 0, 0, interp);
  }
};

struct MakeBorderParam : kestro::Parameter<MakeBorderParam> {
  int top, bot, left, right;
  int type;
  double value;
  KESTRO_DECLARE_PARAMETER(MakeBorderParam) {
    KESTRO_DECLARE_FIELD(top).describe("Top margin.");
    KESTRO_DECLARE_FIELD(bot).describe("Bottom margin.");
    KESTRO_DECLARE_FIELD(left).describe("Left margin.");
    KESTRO_DECLARE_FIELD(right).describe("Right margin.");
    KESTRO_DECLARE_FIELD(type)
        .set_default(cv::BORDER_CONSTANT)
        .describe("Filling type (default=cv2.BORDER_CONSTANT).");
    KESTRO_DECLARE_FIELD(value).set_default(0.0).describe("Fill with value.");
  }

  // An extent of 0 means unknown and must stay 0, or the margins alone would pass for a size: 480
  // with margins of 10 and 10 gives 500, but 0 gives 0. The sum is made in 64 bits so that it can
  // be compared before it is narrowed.
  static uint32_t Padded(uint32_t size, int before, int behind) {
    CHECK(before >= 0 && behind >= 0) << "margins must not be negative";
    const int64_t padded = int64_t{size} + before + behind;
    CHECK_LE(padded, INT_MAX) << "the image is too large with its margins";
    return size == 0 ? 0 : static_cast<uint32_t>(padded);
  }
  TShape OutputShape(const TShape& image) const {
    // BORDER_ISOLATED is a flag on top of the filling type, so it is taken off before the range is
    // checked. BORDER_REFLECT with the flag passes as BORDER_REFLECT; a negative type stays
    // negative and is refused.
    const int filling = type & ~cv::BORDER_ISOLATED;
    CHECK(0 <= filling && filling <= cv::BORDER_REFLECT_101) << "unknown filling type " << type;
    return {Padded(image[0], top, bot), Padded(image[1], left, right), image[2]};
  }
  void Apply(const cv::Mat& src, cv::Mat* dst) const {
    cv::copyMakeBorder(src, *dst, top, bot, left, right, type, cv::Scalar(value));
  }
};

// Returns false as long as the input is not known to have three dimensions or an extent of the
// result is still unknown, and leaves the output shape alone then.
template <typename Param>
bool ImageShape(const NodeAttrs& attrs, Shapes* in, Shapes* out) {
  if (in->size() != 1 || in->at(0).ndim() != 3) return false;
  const TShape shape = kestro::get<Param>(attrs.parsed).OutputShape(in->at(0));
  // AsMatrix packs the number of channels into OpenCV's type code, which has no room for more.
  CHECK_LE(shape[2], CV_CN_MAX) << "an image has at most " << CV_CN_MAX << " channels";
  if (op::shape_is_none(shape)) return false;
  *out = {shape};
  return true;
}

// The check comes after the inference so that it sees the type which that settled for the input.
bool ImageType(const NodeAttrs& attrs, std::vector<int>* in, std::vector<int>* out) {
  const bool known = op::ElemwiseType<1, 1>(attrs, in, out);
  CHECK_NE(in->at(0), vexil::kFloat16) << "imresize doesn't support fp16";
  return known;
}

// Lets OpenCV write straight into the output where it can. It overwrites its target, so for kAddTo
// the result goes to a matrix of its own and is added afterwards.
template <typename Param>
void ImageCompute(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                  const Requests& req, const Blobs& outputs) {
  if (req[0] == kNullOp) return;
  const TBlob& out = outputs[0];
  const OpenCVInUse in_use;
  cv::Mat dst = AsMatrix(out);
  // The size and type are read from the view of the output before the new matrix replaces it.
  if (req[0] == kAddTo) dst = cv::Mat(dst.size(), dst.type());
  // Remembered to notice if OpenCV swaps the memory, in which case the result would not reach the
  // output.
  const uint8_t* const memory = dst.data;
  kestro::get<Param>(attrs.parsed).Apply(AsMatrix(inputs[0]), &dst);
  // OpenCV takes other memory if it finds the given one unfit.
  CHECK(dst.data == memory) << "the output does not fit the image";
  if (req[0] == kAddTo) {
    // A newly allocated matrix has no gaps between its rows, so it can be described with the shape
    // of the output.
    CopyBlob(TBlob(dst.data, out.shape_, out.dev_mask_, out.type_flag_), true, out);
  }
}

// A Param must offer OutputShape and Apply besides its fields. The macro ends without a semicolon
// so that a description can be chained to it.
#define REGISTER_IMAGE_OPERATOR(name, Param)                           \
  ZORBEL_REGISTER_OP(name)                                             \
      .set_attr_parse_fn(op::ParamParser<Param>)                       \
      .set_attr<zorbel::FInferShape>("FInferShape", ImageShape<Param>) \
      .set_attr<zorbel::FInferType>("FInferType", ImageType)           \
      .set_attr<FCompute>("FCompute<cpu>", ImageCompute<Param>)        \
      .add_argument("src", "NDArray", "source image")                  \
      .add_arguments(Param::__MANAGER__()->GetFieldInfo())

REGISTER_IMAGE_OPERATOR("_cvimresize", ResizeParam).describe("Resize image with OpenCV. \n");

REGISTER_IMAGE_OPERATOR("_cvcopyMakeBorder", MakeBorderParam)
    .describe("Pad image border with OpenCV. \n");

}  // namespace
}  // namespace quorvel::io
