// The default augmenter: it resizes, warps, pads and crops an image, and shifts its colours.
#include <kestro/text.h>
#include <vexil/base.h>
#include <zorbel/tuple.h>

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "io/draw.h"
#include "io/image_augmenter.h"
#include "ndarray/decode.h"

namespace quorvel::io {
namespace {

using vexil::index_t;

// Stands for "no limit": Warps compares max_img_size with exactly this value, so the default below
// has to be the same constant.
constexpr float kNoSizeLimit = 1e10f;
/*! \brief Interpolation methods beside those of OpenCV. */
enum { kInterAuto = 9, kInterRandom = 10 };

// The defaults switch the optional stages off. Warps, CropsAnySize and Process compare with these
// very values, so a changed default must be changed there too.
struct DefaultImageAugmentParam : kestro::Parameter<DefaultImageAugmentParam> {
  int resize;
  bool rand_crop;
  int max_rotate_angle;
  float max_aspect_ratio;
  float max_shear_ratio;
  // -1 means not set. Setting either one selects CropAnySize in place of CropOutputSize.
  int max_crop_size, min_crop_size;
  float max_random_scale, min_random_scale;
  float max_img_size, min_img_size;
  int random_h, random_s, random_l;
  // Counts only when above 0; otherwise the angle comes from max_rotate_angle, unless there is a
  // rotate_list.
  int rotate;
  int fill_value;
  // Channels, height, width. The augmenter reads only the last two.
  zorbel::TShape data_shape;
  int inter_method;
  int pad;

  KESTRO_DECLARE_PARAMETER(DefaultImageAugmentParam) {
    const char* const crop_size =
        "Crop both width and height into a random size in ``[min_crop_size, max_crop_size]``";
    const char* const random_scale =
        "Resize into ``[width*s, height*s]`` with ``s`` randsomly chosen from "
        "``[min_random_scale, max_random_scale]``";
    KESTRO_DECLARE_FIELD(resize).set_default(-1).describe(
        "Down scale the shorter edge to a new size  before applying other augmentations.");
    KESTRO_DECLARE_FIELD(rand_crop).set_default(false).describe(
        "If or not randomly crop the image");
    KESTRO_DECLARE_FIELD(max_rotate_angle)
        .set_default(0)
        .describe("Rotate by a random degree in ``[-v, v]``");
    KESTRO_DECLARE_FIELD(max_aspect_ratio)
        .set_default(0.0f)
        .describe(
            "Change the aspect (namely width/height) to a random value in "
            "``[1 - max_aspect_ratio, 1 + max_aspect_ratio]``");
    KESTRO_DECLARE_FIELD(max_shear_ratio)
        .set_default(0.0f)
        .describe(
            "Apply a shear transformation (namely ``(x,y)->(x+my,y)``) with ``m`` randomly chose "
            "from ``[-max_shear_ratio, max_shear_ratio]``");
    KESTRO_DECLARE_FIELD(max_crop_size).set_default(-1).describe(crop_size);
    KESTRO_DECLARE_FIELD(min_crop_size).set_default(-1).describe(crop_size);
    KESTRO_DECLARE_FIELD(max_random_scale).set_default(1.0f).describe(random_scale);
    KESTRO_DECLARE_FIELD(min_random_scale).set_default(1.0f).describe(random_scale);
    KESTRO_DECLARE_FIELD(max_img_size)
        .set_default(kNoSizeLimit)
        .describe(
            "Set the maximal width and height after all resize and rotate argumentation  are "
            "applied");
    KESTRO_DECLARE_FIELD(min_img_size)
        .set_default(0.0f)
        .describe(
            "Set the minimal width and height after all resize and rotate argumentation  are "
            "applied");
    KESTRO_DECLARE_FIELD(random_h).set_default(0).describe(
        "Add a random value in ``[-random_h, random_h]`` to the H channel in HSL color space.");
    KESTRO_DECLARE_FIELD(random_s).set_default(0).describe(
        "Add a random value in ``[-random_s, random_s]`` to the S channel in HSL color space.");
    KESTRO_DECLARE_FIELD(random_l).set_default(0).describe(
        "Add a random value in ``[-random_l, random_l]`` to the L channel in HSL color space.");
    KESTRO_DECLARE_FIELD(rotate).set_default(-1).describe(
        "Rotate by an angle. If set, it overrites the ``max_rotate_angle`` option.");
    KESTRO_DECLARE_FIELD(fill_value)
        .set_default(255)
        .describe("Set the padding pixes value into ``fill_value``.");
    KESTRO_DECLARE_FIELD(data_shape)
        .set_ndim(3)
        .set_nonzero()
        .describe("The shape of a output image.");
    KESTRO_DECLARE_FIELD(inter_method)
        .set_default(1)
        .describe(
            "The interpolation method: 0-NN 1-bilinear 2-cubic 3-area 4-lanczos4 9-auto 10-rand.");
    KESTRO_DECLARE_FIELD(pad).set_default(0).describe(
        "Change size from ``[width, height]`` into ``[pad + width + pad, pad + height + pad]`` by "
        "padding pixes");
  }
};

/*! \brief The whole part of a size, which a strange image or parameter may have made anything. */
cv::Size CheckedSize(double width, double height) {
  // Written so that NaN fails too, since comparisons with it are false. As both sides are at least
  // 1, neither can exceed kMaxPixels once the product passes. The casts then drop the fraction:
  // 99.9 becomes 99.
  CHECK(width >= 1 && height >= 1 && width * height <= kMaxPixels)
      << "cannot make an image of " << width << " x " << height << " pixels";
  return {static_cast<int>(width), static_cast<int>(height)};
}

class DefaultImageAugmenter : public ImageAugmenter {
 public:
  // The parameters of other stages arrive here as well, so unknown keys are collected instead of
  // refused, and only rotate_list is picked out of them.
  void Init(const kestro::parameter::KeyValues& kwargs) override {
    kestro::parameter::KeyValues others;
    param_.Init(kwargs, &others);
    for (const auto& [key, value] : others) {
      if (key != "rotate_list") continue;
      for (const std::string& angle : kestro::Split(value, ',')) {
        // "10,-20" gives the angles 10 and -20. Text that does not start with a number counts as
        // 0.
        rotate_list_.push_back(static_cast<int>(std::strtol(angle.c_str(), nullptr, 10)));
      }
    }
    // CropAnySize converts the minimum to uint32_t, where a negative one would become huge. This
    // also catches a max_crop_size given alone, since the minimum is then still -1.
    if (CropsAnySize()) {
      CHECK_GE(param_.min_crop_size, 0) << "max_crop_size needs a min_crop_size";
    }
    // Warp draws from -max_rotate_angle to max_rotate_angle, and the distribution needs its lower
    // bound not to exceed its upper one.
    if (Warps()) CHECK_GE(param_.max_rotate_angle, 0) << "max_rotate_angle must not be negative";
  }

  // With default parameters only the middle crop takes place, and the result is a view of src.
  // Each later stage works on the size the earlier ones left, so their order decides which part of
  // the image survives. It also fixes the order of the random draws.
  cv::Mat Process(const cv::Mat& src, std::mt19937* random) override {
    cv::Mat res = src;
    if (param_.resize != -1) res = ResizeShorterEdge(res, random);
    if (Warps()) res = Warp(res, random);
    if (param_.pad > 0) res = Pad(res);
    // One of the two crops runs for each image, and both end at the height and width of
    // data_shape.
    res = CropsAnySize() ? CropAnySize(res, random) : CropOutputSize(res, random);
    if (param_.random_h != 0 || param_.random_s != 0 || param_.random_l != 0) {
      res = ShiftColours(res, random);
    }
    return res;
  }

 private:
  // True as soon as one parameter of Warp differs from its neutral value. If all are neutral,
  // Warp's draws are skipped as well, so switching one on also changes the numbers that the later
  // stages get.
  bool Warps() const {
    return param_.max_rotate_angle > 0 || param_.max_shear_ratio > 0 || param_.rotate > 0 ||
           !rotate_list_.empty() || param_.max_random_scale != 1 || param_.min_random_scale != 1 ||
           param_.max_aspect_ratio != 0 || param_.max_img_size != kNoSizeLimit ||
           param_.min_img_size != 0;
  }
  bool CropsAnySize() const { return param_.max_crop_size != -1 || param_.min_crop_size != -1; }
  cv::Size OutputSize() const { return CheckedSize(param_.data_shape[2], param_.data_shape[1]); }
  cv::Scalar Fill() const {
    return cv::Scalar(param_.fill_value, param_.fill_value, param_.fill_value);
  }

  void CheckMethod() const {
    const int method = param_.inter_method;
    CHECK((0 <= method && method <= 4) || method == kInterAuto || method == kInterRandom)
        << "invalid inter_method: valid value 0,1,2,3,9,10";
  }

  // Chooses the method for one change of size. Only kInterRandom makes a draw; the bounds are
  // inclusive, so it yields one of the five methods 0 to 4.
  int Method(cv::Size from, cv::Size to, std::mt19937* random) const {
    if (param_.inter_method == kInterRandom) {
      return static_cast<int>(DrawInteger<uint64_t>(0, cv::INTER_LANCZOS4, random));
    }
    if (param_.inter_method != kInterAuto) return param_.inter_method;
    // Enlarging both sides takes cubic, shrinking both takes area. Anything mixed or equal falls
    // through to linear, such as 100 x 100 to 200 x 50.
    if (to.width > from.width && to.height > from.height) return cv::INTER_CUBIC;
    if (to.width < from.width && to.height < from.height) return cv::INTER_AREA;
    return cv::INTER_LINEAR;
  }

  cv::Mat Resize(const cv::Mat& src, cv::Size size, std::mt19937* random) const {
    cv::Mat res;
    cv::resize(src, res, size, 0, 0, Method(src.size(), size, random));
    return res;
  }

  // Keeps the proportions: with resize = 256, an image of 640 x 480 becomes 341 x 256, as 256 *
  // 640 / 480 is rounded down. Smaller images are enlarged. The source must not be empty, since
  // its shorter edge is the divisor.
  cv::Mat ResizeShorterEdge(const cv::Mat& src, std::mt19937* random) const {
    CheckMethod();
    // In 64 bits, so that the products below do not overflow before the division.
    const int64_t edge = param_.resize, shorter = std::min(src.rows, src.cols);
    return Resize(src, CheckedSize(edge * src.cols / shorter, edge * src.rows / shorter), random);
  }

  /*! \brief Shears, rotates, scales and stretches around the centre, all in one step. */
  cv::Mat Warp(const cv::Mat& src, std::mt19937* random) {
    const float s = DrawWithin(param_.max_shear_ratio, random);
    // Drawn even if one of the next two settings replaces the result, so that the draws after it
    // stay the same. A rotate_list wins over rotate, which wins over this angle; choosing from the
    // list takes a further draw.
    int angle = DrawInteger(-param_.max_rotate_angle, param_.max_rotate_angle, random);
    if (param_.rotate > 0) angle = param_.rotate;
    if (!rotate_list_.empty()) {
      angle = rotate_list_[DrawInteger(0, static_cast<int>(rotate_list_.size()) - 1, random)];
    }
    const float a = static_cast<float>(std::cos(angle / 180.0 * M_PI));
    const float b = static_cast<float>(std::sin(angle / 180.0 * M_PI));
    // A fraction of 0.25 with limits 0.5 and 1.5 gives a scale of 0.75.
    const float scale = DrawFraction(random) * (param_.max_random_scale - param_.min_random_scale) +
                        param_.min_random_scale;
    // The two factors have the quotient ratio and the mean scale, as hs + ws = 2 * scale. A scale
    // of 1 with a ratio of 1.5 gives hs = 0.8 and ws = 1.2; a ratio of 1 makes both equal to
    // scale.
    const float ratio = DrawWithin(param_.max_aspect_ratio, random) + 1;
    const float hs = 2 * scale / (1 + ratio);
    const float ws = ratio * hs;
    // The limits act on the canvas alone, while the matrix keeps scaling by hs and ws. An edge of
    // 100 with scale 2 and a max_img_size of 150 gets a canvas of 150. If the two limits
    // contradict each other, min_img_size wins.
    const auto scaled = [&](int edge) {
      return std::max(param_.min_img_size, std::min(param_.max_img_size, edge * scale));
    };
    const float width = scaled(src.cols), height = scaled(src.rows);

    // Maps source points to target points. Without shear and rotation only hs on x and ws on y
    // remain. The last column is filled in below, because it depends on the other two.
    cv::Matx23f m(a * hs - s * b * ws, s * a * ws + b * hs, 0, -b * ws, a * ws, 0);
    // Moves the centre of the source onto the centre of the canvas. For 100 columns, a factor of
    // 0.8 and a width of 100 the shift is (100 - 80) / 2 = 10, and so 50 goes to 40 + 10 = 50.
    m(0, 2) = (width - (m(0, 0) * src.cols + m(0, 1) * src.rows)) * 0.5f;
    m(1, 2) = (height - (m(1, 0) * src.cols + m(1, 1) * src.rows)) * 0.5f;
    CheckMethod();
    const cv::Size size = CheckedSize(width, height);
    // The result shares the memory of warped_, so the next call may overwrite it. What the source
    // does not cover gets the fill value.
    cv::warpAffine(src, warped_, m, size, Method(src.size(), size, random), cv::BORDER_CONSTANT,
                   Fill());
    return warped_;
  }

  cv::Mat Pad(const cv::Mat& src) const {
    const int pad = param_.pad;
    // The factor 2.0 makes the sums doubles, so a huge pad cannot overflow an int before
    // CheckedSize refuses it. A width of 100 with a pad of 4 gives 108.
    cv::Mat res(CheckedSize(src.cols + 2.0 * pad, src.rows + 2.0 * pad), src.type());
    // Isolated, or what an augmenter before has cropped away would come back as the border.
    cv::copyMakeBorder(src, res, pad, pad, pad, pad, cv::BORDER_CONSTANT | cv::BORDER_ISOLATED,
                       Fill());
    return res;
  }

  /*! \brief A view of a part of the image: its middle, or any with `rand_crop`. */
  cv::Mat Crop(const cv::Mat& src, cv::Size size, std::mt19937* random) const {
    // The room is unsigned, so the callers must make sure that the crop fits; a negative
    // difference would wrap to a huge number. Without rand_crop, an odd room rounds down: 5 gives
    // 2.
    const auto start = [&](uint32_t room) {
      return static_cast<int>(param_.rand_crop ? DrawInteger(0U, room, random) : room / 2);
    };
    // The row is drawn before the column; swapping the two lines would give other crops for the
    // same seed.
    const int y = start(src.rows - size.height);
    const int x = start(src.cols - size.width);
    return src(cv::Rect(cv::Point(x, y), size));
  }

  // Cuts out a square with a random edge and stretches it to the output size, whatever the
  // proportions of that are.
  cv::Mat CropAnySize(const cv::Mat& res, std::mt19937* random) const {
    // Compares with the largest edge, not with the one drawn, so whether an image passes does not
    // depend on chance. It also keeps the bounds of the draw in order.
    CHECK(res.cols >= param_.max_crop_size && res.rows >= param_.max_crop_size &&
          param_.max_crop_size >= param_.min_crop_size)
        << "input image size smaller than max_crop_size";
    const uint32_t edge = DrawInteger<uint32_t>(param_.min_crop_size, param_.max_crop_size, random);
    return Resize(Crop(res, CheckedSize(edge, edge), random), OutputSize(), random);
  }

  // The check keeps the room in Crop from wrapping. The pixels are not copied, so the result
  // shares them with res.
  cv::Mat CropOutputSize(const cv::Mat& res, std::mt19937* random) const {
    CHECK(static_cast<index_t>(res.rows) >= param_.data_shape[1] &&
          static_cast<index_t>(res.cols) >= param_.data_shape[2])
        << "input image size smaller than input shape";
    return Crop(res, OutputSize(), random);
  }

  /*! \brief Adds to the hue, the lightness and the saturation of all pixels alike. */
  cv::Mat ShiftColours(const cv::Mat& src, std::mt19937* random) const {
    // The cut to int goes towards 0, so a limit of 10 gives 10 or -10 only at the very ends of the
    // range. Clamping comes first so that a huge limit still fits an int; a shift of 255 already
    // takes lightness and saturation from one end to the other.
    const auto shift = [&](int limit) {
      return static_cast<int>(std::clamp(DrawWithin(limit, random), -255.0f, 255.0f));
    };
    // Drawn as hue, saturation, lightness, even for a limit of 0. The pixels below hold lightness
    // before saturation.
    const int dh = shift(param_.random_h), ds = shift(param_.random_s), dl = shift(param_.random_l);
    cv::Mat hls, res;
    cv::cvtColor(src, hls, cv::COLOR_BGR2HLS);
    // OpenCV has just allocated this matrix, so its rows lie without gaps and one pointer can run
    // through all of them.
    uint8_t* const end = hls.data + 3 * hls.total();
    for (uint8_t* pixel = hls.data; pixel != end; pixel += 3) {
      // OpenCV stores the hue of byte images in halves of a degree, hence the 180. The sum is
      // clamped and does not go round: 175 + 10 gives 180.
      pixel[0] = static_cast<uint8_t>(std::clamp(pixel[0] + dh, 0, 180));
      pixel[1] = static_cast<uint8_t>(std::clamp(pixel[1] + dl, 0, 255));
      pixel[2] = static_cast<uint8_t>(std::clamp(pixel[2] + ds, 0, 255));
    }
    cv::cvtColor(hls, res, cv::COLOR_HLS2BGR);
    return res;
  }

  DefaultImageAugmentParam param_;
  /*! \brief If there are any, the angles to choose from. */
  std::vector<int> rotate_list_;
  // Kept between calls so that images of equal size can reuse the memory. Because of it, an
  // augmenter cannot serve two threads at once.
  cv::Mat warped_;
};

KESTRO_REGISTER(ImageAugmenterReg, "aug_default").describe("default augmenter").set_function([] {
  return std::make_unique<DefaultImageAugmenter>();
});

}  // namespace

// The registered function builds a new object at each call, so callers do not share angles or
// buffers. An unknown name is an error.
std::unique_ptr<ImageAugmenter> ImageAugmenter::Create(const std::string& name) {
  const ImageAugmenterReg* entry = kestro::Registry<ImageAugmenterReg>::Get()->Find(name);
  CHECK(entry != nullptr) << "Cannot find image augmenter '" << name << "'";
  return entry->body();
}

std::vector<kestro::ParamFieldInfo> ListDefaultAugParams() {
  return DefaultImageAugmentParam::__MANAGER__()->GetFieldInfo();
}

}  // namespace quorvel::io
