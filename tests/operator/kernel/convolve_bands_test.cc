#include "operator/kernel/convolve_bands.h"

#include <vector>

#include "testing.h"

namespace quorvel {
namespace op {
namespace direct {
namespace {

/*! \brief The cells that a result reads along an axis, by its taps. -1 stands for the padding. */
std::vector<std::vector<ptrdiff_t>> CellsOf(const SlidingAxis& axis) {
  std::vector<std::vector<ptrdiff_t>> cells(axis.out);
  for (ptrdiff_t result = 0; result < axis.out; ++result) {
    for (const SlidingAxis::Tap& tap : axis.taps) {
      const ptrdiff_t cell = axis.Cell(result, tap);
      cells[result].push_back(0 <= cell && cell < axis.in ? cell : -1);
    }
  }
  return cells;
}

using Cells = std::vector<std::vector<ptrdiff_t>>;

TEST(ConvolveBands, FindTheCellsThatTapsRead) {
  // Five cells, a kernel of three, a stride of two and a padding of one.
  const ConvolutionAxis axis = {5, 3, 3, 2, 1, 1};
  EXPECT_EQ(CellsOf(SlidingAxis::Forward(axis)), (Cells{{-1, 0, 1}, {1, 2, 3}, {3, 4, -1}}));
  // Cells 0, 2 and 4 were read by the middle tap, cells 1 and 3 by the last and the first one.
  EXPECT_EQ(CellsOf(SlidingAxis::Backward(axis, 0)), (Cells{{0}, {1}, {2}}));
  EXPECT_EQ(CellsOf(SlidingAxis::Backward(axis, 1)), (Cells{{0, 1}, {1, 2}}));
}

TEST(ConvolveBands, ShareTheZerosBetweenLines) {
  const auto pitch = [](const ConvolutionAxis& axis) { return SlidingAxis::Forward(axis).Pitch(); };
  EXPECT_EQ(pitch({3, 3, 3, 1, 1, 1}), 4);
  EXPECT_EQ(pitch({9, 9, 5, 1, 1, 2}), 11);
  EXPECT_EQ(pitch({9, 7, 3, 1, 1, 0}), 9);
  EXPECT_EQ(pitch({9, 9, 1, 1, 1, 0}), 9);
}

/*! \brief An image of 2x3 for a kernel of 3x3 and a padding of 1. */
TEST(ConvolveBands, LayEachWeightsCellsInOneRun) {
  const ConvolutionSizes sizes({1, 1, 2, 3}, {1, 1, 2, 3}, 1, {3, 3}, {1, 1}, {1, 1}, {1, 1});
  const Bands bands = Passes(sizes, false, 1)[0];
  ASSERT_EQ(bands.all(), 1);
  const std::vector<float> image = {1, 2, 3, 4, 5, 6};
  std::vector<float> copy(bands.CopySize(), -1);
  bands.Copy(bands[0], {0, 1}, image.data(), copy.data());
  copy.resize(17);
  EXPECT_EQ(copy, (std::vector<float>{0, 0, 0, 0, 0, 1, 2, 3, 0, 4, 5, 6, 0, 0, 0, 0, 0}));
  std::vector<uint32_t> begins;
  const std::vector<std::vector<WeightedRun>> runs = bands.Runs();
  for (const WeightedRun& run : runs[1]) begins.push_back(run.begin);
  EXPECT_EQ(begins, (std::vector<uint32_t>{0, 1, 2, 4, 5, 6, 8, 9, 10}));
}

}  // namespace
}  // namespace direct
}  // namespace op
}  // namespace quorvel
