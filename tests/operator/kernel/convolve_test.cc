#include "operator/kernel/convolve.h"

#include <limits>
#include <random>
#include <vector>

#include "testing.h"

namespace quorvel {
namespace op {
namespace {

/*! \brief Small integers, so that sums are exact in any order. */
template <typename T>
std::vector<T> Random(size_t size) {
  static std::mt19937 generator;
  std::vector<T> elements(size);
  for (T& x : elements) x = static_cast<T>(generator() % 7) - 3;
  return elements;
}

/*! \brief Calls body(output, data, weight) with the positions of all elements that are multiplied.
 */
template <typename F>
void ForEachProduct(const ConvolutionSizes& s, F&& body) {
  const auto& [z, y, x] = s.axes;
  const size_t channels = s.channels / s.groups;
  const auto input = [](size_t out, size_t tap, const ConvolutionAxis& axis) {
    return out * axis.stride + tap * axis.dilate - axis.pad;
  };
  size_t out = 0;
  for (size_t n = 0; n < s.images; ++n) {
    for (size_t f = 0; f < s.filters; ++f) {
      for (size_t position = 0; position < s.positions(); ++position, ++out) {
        const size_t out_x = position % x.out, out_y = position / x.out % y.out;
        const size_t out_z = position / x.out / y.out;
        for (size_t row = 0; row < channels * s.taps(); ++row) {
          const size_t in_x = input(out_x, row % x.kernel, x);
          const size_t in_y = input(out_y, row / x.kernel % y.kernel, y);
          const size_t in_z = input(out_z, row / x.kernel / y.kernel % z.kernel, z);
          if (in_x >= x.in || in_y >= y.in || in_z >= z.in) continue;
          const size_t channel = f / (s.filters / s.groups) * channels + row / s.taps();
          body(out, (((n * s.channels + channel) * z.in + in_z) * y.in + in_y) * x.in + in_x,
               f * channels * s.taps() + row);
        }
      }
    }
  }
}

using Shape = zorbel::TShape;
struct Case {
  Shape data, out;
  size_t groups;
  Shape kernel, stride, dilate, pad;
};

template <typename T>
void CompareWithPlainLoops(const Case& c) {
  using Elements = std::vector<T>;
  const Resource space = ResourceManager::Get()->Request({}, ResourceRequest::kTempSpace);
  const ConvolutionSizes sizes(c.data, c.out, c.groups, c.kernel, c.stride, c.dilate, c.pad);
  const Elements data = Random<T>(c.data.Size()), grad = Random<T>(c.out.Size());
  const Elements weight = Random<T>(c.out[1] * c.data[1] / c.groups * c.kernel.Size());
  const Elements bias = Random<T>(c.out[1]);
  for (bool add : {false, true}) {
    Elements out(grad.size(), 1), data_grad(data.size(), 1), weight_grad(weight.size(), 1);
    Elements expected_out(grad.size(), add), expected_data(data.size(), add);
    Elements expected_weight(weight.size(), add);
    for (size_t i = 0; i < grad.size(); ++i) {
      expected_out[i] += bias[i / sizes.positions() % sizes.filters];
    }
    ForEachProduct(sizes, [&](size_t o, size_t d, size_t w) {
      expected_out[o] += data[d] * weight[w];
      expected_data[d] += grad[o] * weight[w];
      expected_weight[w] += grad[o] * data[d];
    });
    Convolve(sizes, data.data(), weight.data(), bias.data(), add, out.data(), space);
    ConvolveDataGradient(sizes, grad.data(), weight.data(), add, data_grad.data(), space);
    ConvolveWeightGradient(sizes, grad.data(), data.data(), add, weight_grad.data(), space);
    EXPECT_TRUE(out == expected_out) << "output for " << c.data;
    EXPECT_TRUE(data_grad == expected_data) << "gradient of data " << c.data;
    EXPECT_TRUE(weight_grad == expected_weight) << "gradient of weights for " << c.data;
  }
}

TEST(Convolve, AgreesWithPlainLoops) {
  const std::vector<Case> cases = {
      // Images in one piece, several at once and in strips; lines of the output like the image's.
      {{3, 4, 9, 8}, {3, 6, 9, 8}, 2, {3, 3}, {1, 1}, {1, 1}, {1, 1}},
      {{70, 2, 5, 5}, {70, 3, 5, 5}, 1, {5, 3}, {1, 1}, {1, 1}, {2, 1}},
      {{2, 3, 31, 33}, {2, 4, 31, 33}, 1, {3, 3}, {1, 1}, {2, 3}, {2, 3}},
      // Other lines: strides, gaps, kernels that reach beyond the image, no padding.
      {{2, 3, 41, 37}, {2, 4, 22, 12}, 1, {3, 4}, {2, 3}, {1, 2}, {2, 1}},
      {{2, 2, 2, 3}, {2, 3, 4, 5}, 1, {3, 3}, {1, 1}, {1, 1}, {2, 2}},
      {{1, 2, 30, 29}, {1, 3, 28, 27}, 1, {3, 3}, {1, 1}, {1, 1}, {0, 0}},
      // The matrix is the image itself, or nearly.
      {{2, 5, 30, 20}, {2, 4, 30, 20}, 1, {1, 1}, {1, 1}, {1, 1}, {0, 0}},
      {{9, 6, 3, 3}, {9, 4, 2, 2}, 2, {1, 1}, {2, 2}, {1, 1}, {0, 0}},
      {{2, 0, 3, 3}, {2, 3, 2, 2}, 1, {2, 2}, {1, 1}, {1, 1}, {0, 0}},
      // More channels and filters than one product takes.
      {{2, 70, 6, 5}, {2, 300, 6, 5}, 1, {3, 3}, {1, 1}, {1, 1}, {1, 1}},
      // A group for each channel: in bands, with strides, several filters and a wide kernel.
      {{2, 3, 90, 70}, {2, 3, 90, 70}, 3, {3, 3}, {1, 1}, {1, 1}, {1, 1}},
      {{2, 3, 35, 66}, {2, 6, 18, 33}, 3, {5, 5}, {2, 2}, {1, 1}, {2, 2}},
      // Many filters over one image, with taps that all read the same cells of a stride.
      {{1, 9, 40, 63}, {1, 20, 20, 32}, 1, {3, 3}, {2, 2}, {2, 2}, {2, 2}},
      {{1, 16, 28, 28}, {1, 17, 14, 14}, 1, {1, 1}, {2, 2}, {1, 1}, {0, 0}},
      // One and three axes.
      {{2, 4, 1000}, {2, 6, 499}, 2, {5}, {2}, {1}, {1}},
      {{2, 2, 4, 5, 6}, {2, 3, 4, 5, 6}, 1, {1, 3, 3}, {1, 1, 1}, {1, 1, 1}, {0, 1, 1}},
      {{2, 2, 5, 6, 7}, {2, 3, 3, 5, 8}, 1, {3, 2, 2}, {2, 1, 1}, {1, 1, 1}, {1, 0, 1}},
      {{2, 9, 4, 20, 20}, {2, 8, 4, 20, 20}, 1, {3, 3, 3}, {1, 1, 1}, {1, 1, 1}, {1, 1, 1}},
      {{3, 2, 1, 1, 5}, {3, 12, 1, 1, 5}, 2, {3, 3, 3}, {1, 1, 1}, {1, 1, 1}, {1, 1, 1}},
      // A kernel as wide as the image, or as large.
      {{3, 2, 9, 50}, {3, 4, 7, 1}, 1, {3, 50}, {1, 1}, {1, 1}, {0, 0}},
      {{40, 6, 5, 5}, {40, 8, 1, 1}, 2, {5, 5}, {1, 1}, {1, 1}, {0, 0}},
      // Many tiny images, which are mostly padding.
      {{50, 20, 2, 2}, {50, 30, 2, 2}, 1, {3, 3}, {1, 1}, {1, 1}, {1, 1}},
      // With so many channels they are worth being moved side by side.
      {{16, 64, 2, 2}, {16, 70, 2, 2}, 1, {3, 3}, {1, 1}, {1, 1}, {1, 1}},
      // More channels than fit into the cache at once, and few filters with many weights.
      {{1, 400, 16, 80}, {1, 4, 8, 40}, 1, {9, 3}, {2, 2}, {1, 1}, {4, 1}},
  };
  for (const Case& c : cases) {
    CompareWithPlainLoops<double>(c);
    CompareWithPlainLoops<float>(c);
  }
}

// Floats take one of several ways, by their sizes.
TEST(Convolve, AgreesWithPlainLoopsAtAnySizes) {
  std::mt19937 generator;
  const auto between = [&](uint32_t low, uint32_t high) -> uint32_t {
    return low + generator() % (high - low + 1);
  };
  for (int i = 0; i < 300; ++i) {
    const uint32_t images = between(1, 2), groups = between(1, 2), most = i % 2 == 0 ? 2 : 10;
    Case c = {{images, groups * between(1, most), 0, 0},
              {images, groups * between(1, most), 0, 0},
              groups,
              Shape(2),
              Shape(2),
              Shape(2),
              Shape(2)};
    for (int axis : {0, 1}) {
      c.kernel[axis] = between(1, 4), c.stride[axis] = between(1, 3);
      c.dilate[axis] = between(1, 3), c.pad[axis] = between(0, 4);
      const int32_t spare = 2 * c.pad[axis] - (c.kernel[axis] - 1) * c.dilate[axis] - 1;
      c.data[axis + 2] = std::max(1, -spare) + between(0, axis == 0 ? 12 : 50);
      c.out[axis + 2] = (c.data[axis + 2] + spare) / c.stride[axis] + 1;
    }
    SCOPED_TRACE(testing::Message() << c.kernel << c.stride << c.dilate << c.pad);
    CompareWithPlainLoops<float>(c);
  }
}

TEST(Convolve, AddsUpTheGradientOfEveryCellOfALongSignal) {
  const Resource space = ResourceManager::Get()->Request({}, ResourceRequest::kTempSpace);
  constexpr uint32_t kLength = 1 << 21;
  const ConvolutionSizes sizes({1, 1, kLength}, {1, 1, kLength - 1}, 1, {2}, {1}, {1}, {0});
  const std::vector<float> data(kLength, .1f), grad(kLength - 1, 1);
  std::vector<float> weight_grad(2);
  ConvolveWeightGradient(sizes, grad.data(), data.data(), false, weight_grad.data(), space);
  for (float sum : weight_grad) EXPECT_NEAR(sum / (kLength - 1), .1, 1e-6);
}

TEST(Convolve, KeepsAnInfiniteCellFromWeightsThatDoNotMeetIt) {
  const Resource space = ResourceManager::Get()->Request({}, ResourceRequest::kTempSpace);
  const ConvolutionSizes sizes({1, 1, 5, 5}, {1, 1, 4, 4}, 1, {2, 2}, {1, 1}, {1, 1}, {0, 0});
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  std::vector<float> data(25, 1), grad(16, 1), weight_grad(4, 1);
  data[4] = kInfinity;  // the upper right corner
  ConvolveWeightGradient(sizes, grad.data(), data.data(), true, weight_grad.data(), space);
  EXPECT_EQ(weight_grad, (std::vector<float>{17, kInfinity, 17, 17}));
}

}  // namespace
}  // namespace op
}  // namespace quorvel
