/*
 * Checks the default augmenter against images that the tests build with plain OpenCV calls, pixel
 * for pixel. Noise images go through Augment with the parameters of a case, and Difference must
 * then be 0. The seed given to Augment lets a test replay the random draws with a generator of its
 * own. Requests that cannot be met must raise an error.
 */
#include "io/image_augmenter.h"

#include <opencv2/imgproc.hpp>

#include "io/image_testing.h"
#include "testing.h"

namespace {

using kestro::parameter::KeyValues;

// The result is cloned before the augmenter dies at the return, so it cannot point into memory
// that the augmenter owned.
cv::Mat Augment(const cv::Mat& image, cv::Size size, KeyValues kwargs, uint32_t seed = 1) {
  kwargs.push_back({"data_shape", cv::format("(3,%d,%d)", size.height, size.width)});
  const auto augmenter = quorvel::io::ImageAugmenter::Create("aug_default");
  augmenter->Init(kwargs);
  std::mt19937 random(seed);
  return augmenter->Process(image.clone(), &random).clone();
}

cv::Mat Resized(const cv::Mat& image, cv::Size size, int method) {
  cv::Mat resized;
  cv::resize(image, resized, size, 0, 0, method);
  return resized;
}

double Difference(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF); }

}  // namespace

TEST(DefaultAugmenter, ResizesPadsAndCrops) {
  const cv::Mat image = Noise(12, 8);
  cv::Mat padded(16, 12, CV_8UC3, cv::Scalar(7, 7, 7));
  image.copyTo(padded(cv::Rect(2, 2, 8, 12)));
  // The expected size becomes the target shape. Where that is smaller, the centre is cut out,
  // rounded down: 3 rows by 5 columns of 12 by 8 start at (12 - 3) / 2 = 4 and (8 - 5) / 2 = 1.
  // Resize sets the shorter edge, so 8 becomes 5 and 12 becomes 60 / 8 = 7.
  const struct {
    KeyValues kwargs;
    cv::Mat expected;
  } cases[] = {
      {{}, image(cv::Rect(1, 4, 5, 3))},
      {{{"max_rotate_angle", "-5"}}, image},
      {{{"resize", "5"}}, Resized(image, {5, 7}, cv::INTER_LINEAR)},
      {{{"resize", "2"}, {"inter_method", "9"}}, Resized(image, {2, 3}, cv::INTER_AREA)},
      {{{"resize", "16"}, {"inter_method", "9"}}, Resized(image, {16, 24}, cv::INTER_CUBIC)},
      {{{"pad", "2"}, {"fill_value", "7"}}, padded},
      // The result has the size of the source, whose memory it must not take.
      {{{"min_crop_size", "4"}, {"max_crop_size", "4"}},
       Resized(image(cv::Rect(2, 4, 4, 4)), {8, 12}, cv::INTER_LINEAR)},
      {{{"min_random_scale", "0.5"}, {"max_random_scale", "0.5"}},
       Resized(image, {4, 6}, cv::INTER_NEAREST)},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Difference(Augment(image, c.expected.size(), c.kwargs), c.expected), 0)
        << ::testing::PrintToString(c.kwargs);
  }
}

TEST(DefaultAugmenter, RotatesAroundTheCentre) {
  const cv::Mat image = Noise(8, 8);
  // The centre is a corner of pixels, so that a quarter turn moves them down by one row.
  cv::Mat turned, expected(8, 8, CV_8UC3, cv::Scalar(255, 255, 255));
  cv::rotate(image, turned, cv::ROTATE_90_COUNTERCLOCKWISE);
  turned.rowRange(0, 7).copyTo(expected.rowRange(1, 8));
  // A fixed angle overrides the random range, and a list overrides the fixed angle. Since 450 is
  // 90 plus a full turn, each seed must give the same image.
  for (const KeyValues& kwargs : {KeyValues{{"rotate", "90"}, {"max_rotate_angle", "30"}},
                                  KeyValues{{"rotate", "10"}, {"rotate_list", "90, 450,"}}}) {
    for (uint32_t seed = 0; seed < 4; ++seed) {
      EXPECT_EQ(Difference(Augment(image, {8, 8}, kwargs, seed), expected), 0);
    }
  }
}

TEST(DefaultAugmenter, DrawsTheCropAndThenTheColours) {
  const cv::Mat image = Noise(40, 30);
  std::mt19937 random(5);
  const int y = std::uniform_int_distribution<uint32_t>(0, 30)(random);
  const int x = std::uniform_int_distribution<uint32_t>(0, 20)(random);
  // Maps a 32-bit draw to a shift from -limit to just under limit, cut towards zero: with limit
  // 100, a draw of 0 gives -100 and 0xC0000000 gives 50. The draws must come in the order hue,
  // saturation, lightness.
  const auto shift = [&](int limit) { return int((random() / 0x1p31 - 1) * limit); };
  const int dh = shift(100), ds = shift(60), dl = shift(40);
  cv::Mat expected;
  cv::cvtColor(image(cv::Rect(x, y, 10, 10)), expected, cv::COLOR_BGR2HLS);
  expected += cv::Scalar(dh, dl, ds);
  // The addition saturates at 0 and 255, but hue has the lower cap of 180.
  cv::min(expected, cv::Mat(10, 10, CV_8UC3, cv::Scalar(180, 255, 255)), expected);
  cv::cvtColor(expected, expected, cv::COLOR_HLS2BGR);
  const KeyValues kwargs = {
      {"rand_crop", "1"}, {"random_h", "100"}, {"random_s", "60"}, {"random_l", "40"}};
  EXPECT_EQ(Difference(Augment(image, {10, 10}, kwargs, 5), expected), 0);
}

TEST(DefaultAugmenter, RefusesWhatItCannotMake) {
  const struct {
    KeyValues kwargs;
    const char* error;
  } cases[] = {
      {{{"resize", "3"}}, "input image size smaller than input shape"},
      {{{"min_crop_size", "2"}}, "input image size smaller than max_crop_size"},
      {{{"min_crop_size", "2"}, {"max_crop_size", "9"}}, "smaller than max_crop_size"},
      {{{"resize", "8"}, {"inter_method", "5"}}, "invalid inter_method: valid value 0,1,2,3,9,10"},
      {{{"resize", "536870912"}}, "cannot make an image of"},
      {{{"pad", "2147483647"}}, "cannot make an image of"},
      {{{"min_img_size", "1e20"}}, "cannot make an image of"},
  };
  for (const auto& c : cases) EXPECT_ERROR(Augment(Noise(8, 8), {4, 4}, c.kwargs), c.error);
}
