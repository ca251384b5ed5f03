/*
 * Compares the library's random numbers with ones computed here from std::mt19937. A Random and a
 * standard engine get the same seed and must stay in step through draws of several types and
 * lengths, so the order of the calls matters: a call that took one draw too many or too few would
 * spoil the comparisons after it. Further tests look at padding, at the upper bound of uniform
 * numbers and at sizes that are too large.
 */
#include <gmock/gmock.h>
#include <vexil/random.h>

#include <cmath>
#include <random>
#include <vector>

namespace vexil {
namespace {

using testing::Each;
using testing::ElementsAre;

// Draws with mean 1 and deviation 2. The generator comes in by pointer, so its state moves on from
// call to call.
template <typename DType>
std::vector<DType> Gaussian(Random* random, size_t size) {
  std::vector<DType> samples(size);
  Tensor<cpu, 1, DType> tensor(samples.data(), Shape1(size));
  random->SampleGaussian(&tensor, DType(1), DType(2));
  return samples;
}

/*! \brief Sample by sample, from the generator of the standard library. */
template <typename DType, typename Unit>
std::vector<DType> GaussianReference(size_t size, const Unit& unit) {
  std::vector<DType> samples;
  while (samples.size() < size) {
    // x is drawn before y, as the declarations run in order, but y yields the first sample of the
    // pair.
    const DType x = 2 * unit() - 1, y = 2 * unit() - 1, r2 = x * x + y * y;
    // Only points inside the unit circle count; the centre is left out because its logarithm is
    // infinite.
    if (r2 > 1 || r2 == 0) continue;
    const DType m = std::sqrt(-2 * std::log(r2) / r2);
    samples.push_back(1 + y * m * 2);
    if (samples.size() < size) samples.push_back(1 + x * m * 2);
  }
  return samples;
}

TEST(Random, DrawsTheSequenceOfItsSeed) {
  std::mt19937 engine(7);
  const auto unit = [&engine] { return static_cast<float>(engine()) * 0x1p-32f; };
  const auto wide_unit = [&engine] {
    // The low word must be drawn first. It has a statement of its own because the operands of a
    // sum may be evaluated in either order.
    const double low = engine();
    return (low + engine() * 0x1p32) * 0x1p-64;
  };
  Random random(3);
  random.Seed(7);
  std::vector<float> samples(1501);
  Tensor<cpu, 1, float> tensor(samples.data(), Shape1(1501));
  // The bounds may be given in descending order: the result is 3 + (1 - 3) * u.
  random.SampleUniform(&tensor, 3.0f, 1.0f);
  for (float sample : samples) EXPECT_EQ(sample, 3 - 2 * unit());
  // Another type goes on where the first one stopped, and odd counts lose no draw.
  for (size_t size : {1, 3, 2001}) {
    EXPECT_THAT(Gaussian<float>(&random, size),
                testing::Pointwise(testing::FloatNear(1e-5), GaussianReference<float>(size, unit)));
    EXPECT_THAT(
        Gaussian<double>(&random, size),
        testing::Pointwise(testing::DoubleNear(1e-12), GaussianReference<double>(size, wide_unit)));
  }
  tensor.shape_ = Shape1(1);
  // A deviation of 0 takes nothing from the generator, as the next uniform sample is still the
  // next one of the reference.
  random.SampleGaussian(&tensor, 5.0f, 0.0f);
  EXPECT_EQ(samples[0], 5);
  random.SampleUniform(&tensor);
  EXPECT_EQ(samples[0], unit());
}

TEST(Random, LeavesPaddingAlone) {
  float samples[12] = {};
  // Rows of 2 lie 4 apart, so the third number of a row is padding and must stay 0.
  Tensor<cpu, 2, float> tensor(samples, Shape2(3, 2), 4, nullptr);
  Random random(0);
  random.SampleUniform(&tensor, 1.0f, 2.0f);
  for (int row = 0; row < 3; ++row) {
    EXPECT_GE(samples[4 * row + 1], 1);
    EXPECT_EQ(samples[4 * row + 2], 0);
  }
  EXPECT_FLOAT_EQ(samples[0], 1.5488135f);
}

TEST(Random, GivesNumbersBelowOneToThoseWhoNeedThem) {
  Random random(0);
  size_t ones = 0;
  // One draw in 2^25 rounds to 1.
  for (int i = 0; i < 100; ++i) {
    // Of the 200 million draws about 6 would be 1 after plain rounding.
    const Tensor<cpu, 2, float> samples = random.uniform(Shape2(1000, 2000));
    ones += std::count(samples.dptr_, samples.dptr_ + 2000000, 1.0f);
  }
  EXPECT_EQ(ones, 0u);
}

}  // namespace
}  // namespace vexil

TEST(Random, RefusesMoreSamplesThanItsBufferCanCount) {
  // 65536 * 65536 is 2^32, which wraps to 0 in 32 bits.
  EXPECT_THROW(vexil::Random(0).uniform(vexil::Shape2(65536, 65536)), kestro::Error);
}
