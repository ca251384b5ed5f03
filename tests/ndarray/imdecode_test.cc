/*
 * Drives the registered function "_imdecode", and DecodeImage directly, with PNG images made in
 * memory, so that the expected elements can be worked out by hand. Encode makes the bytes,
 * Imdecode packs them into the form in which the registry takes arguments, and Read copies the
 * result back. The death tests at the end decode in a child process while that process exits, and
 * judge it by its exit code.
 */
#include <quorvel/ndarray.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <opencv2/imgcodecs.hpp>
#include <thread>
#include <vector>

#include "ndarray/decode.h"
#include "testing.h"

namespace quorvel {
namespace {

using testing::ElementsAre;

/*! \brief A PNG of 3 rows and 4 columns; channel k of the n-th pixel is 10 n + k. */
std::vector<uint8_t> Encode(int type) {
  cv::Mat image(3, 4, type);
  for (int n = 0; n < 12; ++n) {
    for (int k = 0; k < image.channels(); ++k) {
      // Pixel n = 5 lies in row 1 and column 1 and holds 50, 51 and 52. The largest value, 112,
      // still fits a byte.
      const int value = 10 * n + k;
      if (image.depth() == CV_8U) {
        image.ptr(n / 4)[n % 4 * image.channels() + k] = value;
      } else {
        // The low byte would round the high one up.
        image.ptr<uint16_t>(n / 4)[n % 4 * image.channels() + k] = value * 256 + 255;
      }
    }
  }
  std::vector<uint8_t> bytes;
  cv::imencode(".png", image, bytes);
  return bytes;
}

/*! \brief Calls "_imdecode" with scalars index, x0, y0, x1, y1 and c. */
void Imdecode(std::vector<float> scalars, std::vector<uint8_t> image, NDArray mean, NDArray* out) {
  // The byte count is the seventh scalar. It is taken before the padding byte is added, so an
  // empty image still counts as 0 bytes.
  scalars.push_back(static_cast<float>(image.size()));
  image.push_back(0);  // so that there is an address even for no bytes
  NDArray* used[] = {&mean};
  char* value = reinterpret_cast<char*>(image.data());
  kestro::Registry<NDArrayFunctionReg>::Get()
      ->Find("_imdecode")
      ->body(used, scalars.data(), &out, 1, nullptr, &value);
}

template <typename T = float>
std::vector<T> Read(const NDArray& array) {
  std::vector<T> values(array.shape().Size());
  array.SyncCopyToCPU(values.data(), values.size());
  return values;
}

TEST(Imdecode, StoresTheCutImageByChannels) {
  for (int type : {CV_8UC3, CV_16UC3}) {
    NDArray out;
    // Columns 1 and 2 of rows 1 and 2 are the pixels 5, 6, 9 and 10. The output holds channel 0 of
    // all four before channel 1, and the third channel is dropped.
    Imdecode({0, 1, 1, 3, 3, 2}, Encode(type), NDArray(), &out);
    EXPECT_EQ(out.shape(), TShape({2, 2, 2}));
    EXPECT_THAT(Read(out), ElementsAre(50, 60, 90, 100, 51, 61, 91, 101));
  }
  NDArray gray;
  Imdecode({0, 0, 0, 0, 0, 1}, Encode(CV_8UC3), NDArray(), &gray);
  EXPECT_EQ(gray.shape(), TShape({1, 3, 4})) << "no rows stand for all of the image";
}

TEST(Imdecode, FillsOneImageOfABatchLessTheMean) {
  NDArray batch({2, 1, 1, 2}, Context(), false, vexil::kUint8);
  NDArray mean({1, 1, 2}, Context(), false, vexil::kUint8);
  batch = 7;
  mean = 15;
  // Pixels 1 and 2 hold 10 and 20. Less 15 they are -5, which wraps to 251 in a byte, and 5. Image
  // 0 keeps its sevens.
  Imdecode({1, 1, 0, 3, 1, 1}, Encode(CV_8UC1), mean, &batch);
  EXPECT_THAT(Read<uint8_t>(batch), ElementsAre(7, 7, 251, 5));
  Imdecode({0, 2, 0, 4, 1, 1}, Encode(CV_8UC1), mean, &mean);
  EXPECT_THAT(Read<uint8_t>(mean), ElementsAre(5, 15)) << "into the mean itself";
}

TEST(Imdecode, RefusesWhatDoesNotFit) {
  const std::vector<uint8_t> image = Encode(CV_8UC3);
  const struct {
    std::vector<float> scalars;
    std::vector<uint8_t> image;
    const char* error;
  } cases[] = {
      {{0, 0, 0, 0, 0, 3}, {}, "OpenCV Failed to decode image"},
      {{0, 0, 0, 0, 0, 3}, {1, 2, 3}, "OpenCV Failed to decode image"},
      {{0, 0, 0, 0, 0, 4}, image, "(4 vs. 3) the image has fewer channels"},
      {{0, 0, 0, 5, 3, 3}, image, "no columns 0 to 5 or rows 0 to 3"},
      {{0, 3, 0, 1, 3, 3}, image, "no columns 3 to 1"},
      {{0, 0, 2, 4, 1, 3}, image, "rows 2 to 1"},
      {{2, 0, 0, 4, 3, 3}, image, "Slice end index out of range"},
      {{0, 0, 0, 3, 3, 3}, image, "((3,3,4) vs. (3,3,3)) the output has another shape"},
      {{-1, 0, 0, 4, 3, 3}, image, "-1 is no position"},
      {{0, 0, 0, 4294967296.0f, 3, 3}, image, "is no position"},
  };
  for (const auto& c : cases) {
    // This batch fits the whole image of 3 channels, 3 rows and 4 columns, so that each case is
    // refused for its own fault.
    NDArray batch({2, 3, 3, 4}, Context());
    EXPECT_ERROR(Imdecode(c.scalars, c.image, NDArray(), &batch), c.error);
  }
}

/*! \brief Ends after OpenCV's codecs, which are made while the library loads. */
struct Oldest {
  ~Oldest() {
    if (at_exit) at_exit();
  }
  void (*at_exit)();
} oldest __attribute__((init_priority(101)));

TEST(ImdecodeDeathTest, FailsOnceTheCodecsHaveGone) {
  // On the heap and never freed, so that the bytes outlive the static objects destroyed during
  // exit.
  static const auto& image = *new auto(Encode(CV_8UC3));
  oldest.at_exit = [] {
    EXPECT_ERROR(DecodeImage(image.data(), image.size(), 1), "The process exits");
    // Code 7 tells the parent that the expectation held. _exit ends the child at once, without
    // going on with the exit already under way.
    _exit(HasFailure() ? 1 : 7);
  };
  EXPECT_EXIT(std::exit(0), testing::ExitedWithCode(7), "");
  // The parent has set the pointer too, and would otherwise run the check at its own exit.
  oldest.at_exit = nullptr;
}

TEST(ImdecodeDeathTest, DoesNotKeepTheProcessFromEnding) {
  static const auto& image = *new auto(Encode(CV_8UC3));
  const auto exit_beside_many = [] {
    // Should the exit hang, the alarm kills the child by a signal, which is not an exit with code
    // 7.
    alarm(10);
    for (int i = 0; i < 8; ++i) {
      std::thread([] {
        EXPECT_ANY_THROW(while (true) DecodeImage(image.data(), image.size(), 1));
      }).detach();
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    std::exit(7);
  };
  EXPECT_EXIT(exit_beside_many(), testing::ExitedWithCode(7), "");
}

}  // namespace
}  // namespace quorvel
