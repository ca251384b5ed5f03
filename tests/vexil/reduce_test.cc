/*
 * Checks reductions over chosen dimensions, and broadcasting as their inverse in shape. The main
 * test computes its expected results with a plain loop that sends each input position to its
 * output position through Reduced, and compares them with Reduce for many shapes and each choice
 * of dimensions. The other tests pin down details that depend on how a fold begins and how it
 * rounds: empty input, negative zero, long float sums, halves, NaN and infinity. The last one
 * covers the older MapReduce functions on tensors.
 */
#include <gtest/gtest.h>
#include <vexil/vexil.h>

#include <cmath>
#include <ostream>
#include <vector>

#include "testing.h"

using vexil::cpu;
using vexil::half_t;
using vexil::Shape1;
using vexil::Shape2;
using vexil::Tensor;
namespace red = vexil::red;

namespace {

/*! \brief A shape as operators have it. */
struct Dims : public std::vector<uint32_t> {
  using vector::vector;
  int ndim() const { return size(); }
  size_t Size() const {
    // Starts as a size_t so that the product is not computed in 32 bits. A shape without
    // dimensions has one element.
    size_t result = 1;
    for (uint32_t d : *this) result *= d;
    return result;
  }
};
std::ostream& operator<<(std::ostream& os, const Dims& dims) {
  for (uint32_t d : dims) os << d << ' ';
  return os;
}

// Combines an input element with a second argument before the fold; below that argument is the
// constant 2.
struct Product {
  template <typename T>
  static T Map(T x, T y) {
    return x * y;
  }
};

/*! \brief A result that tells in which order its values were folded. */
struct Hash {
  // Tells Reduce that it may not regroup or reorder the values.
  static constexpr bool kAnyOrder = false;
  static void StartValue(int32_t& accumulator) { accumulator = 0; }
  // Folding 1 and then 2 gives 33, while 2 and then 1 gives 63.
  static void Fold(int32_t& accumulator, int32_t value) { accumulator = 31 * accumulator + value; }
};

/*! \brief The position in an array of shape `to` that belongs to position i in one of `from`. */
size_t Reduced(size_t i, const Dims& from, const Dims& to) {
  size_t position = 0, stride = 1;
  // Splits i into coordinates from the last dimension to the first and leaves out those that were
  // reduced to 1. With from {2, 3} and i = 5 the coordinates are (1, 2): the position is 2 for to
  // = {1, 3} and 1 for to = {2, 1}.
  for (int d = from.ndim() - 1; d >= 0; --d) {
    if (to[d] != 1) position += i % from[d] * stride;
    i /= from[d];
    stride *= to[d];
  }
  return position;
}

template <typename Reducer, typename T>
std::vector<T> Reduce(const Dims& from, const Dims& to, const std::vector<T>& in) {
  std::vector<T> out(to.Size());
  vexil::Reduce<Reducer>(false, to, out.data(), from, in.data());
  return out;
}

}  // namespace

TEST(Reduce, FoldsAnyDimensionsAndBroadcastsThemBack) {
  // Small and long, narrow and wide rows, in every combination of kept and reduced dimensions.
  const Dims shapes[] = {{2, 3, 4, 5, 6}, {1, 100, 700}, {70, 5, 3, 60},  {20000, 3, 2},
                         {3, 300000},     {100, 90, 49}, {3, 2, 5, 2500}, {2, 7, 3, 11, 9, 4}};
  for (const Dims& from : shapes) {
    std::vector<double> in(from.Size());
    for (size_t i = 0; i < in.size(); ++i) in[i] = i * 7919 % 1000;  // whose sums are exact
    // Bit d of the mask reduces dimension d, so mask 0 reduces nothing and the last mask reduces
    // everything. Five dimensions give 32 cases.
    for (int mask = 0; mask < 1 << from.ndim(); ++mask) {
      Dims to = from;
      for (int d = 0; d < from.ndim(); ++d) {
        if (mask >> d & 1) to[d] = 1;
      }
      // The maxima may start at 0 because no input is negative.
      std::vector<double> sums(to.Size()), maxima(to.Size()), repeated(from.Size());
      std::vector<int32_t> hashes(to.Size());
      for (size_t i = 0; i < in.size(); ++i) {
        const size_t k = Reduced(i, from, to);
        sums[k] += in[i];
        maxima[k] = std::max(maxima[k], in[i]);
        // The input is walked in ascending order, so the hashes demand that same order from
        // Reduce.
        Hash::Fold(hashes[k], in[i]);
        // Broadcasting an array whose element k is k must put k at each position that was reduced
        // to it.
        repeated[i] = k;
      }
      EXPECT_EQ(Reduce<red::sum>(from, to, in), sums) << from << "to " << to;
      EXPECT_EQ(Reduce<red::maximum>(from, to, in), maxima) << from << "to " << to;
      EXPECT_EQ(Reduce<Hash>(from, to, std::vector<int32_t>(in.begin(), in.end())), hashes)
          << from << "to " << to;

      std::vector<double> positions(to.Size()), broadcast(from.Size());
      for (size_t k = 0; k < positions.size(); ++k) positions[k] = k;
      vexil::Map<vexil::op::identity>(false, in.size(), broadcast.data(),
                                      vexil::Broadcast(positions.data(), to, from));
      EXPECT_EQ(broadcast, repeated) << to << "to " << from;

      // The gradient of a broadcast operand: a computation, reduced and added.
      std::vector<double> added = sums;
      // Adds the sum of 2 * x to the sum of x that is already there, which makes three times the
      // sum.
      vexil::Reduce<red::sum, Product>(true, to, added.data(), from, in.data(), 2.0);
      for (double& sum : sums) sum *= 3;
      EXPECT_EQ(added, sums) << from << "to " << to;
    }
  }
}

TEST(Reduce, SumsNothingToZero) {
  for (const Dims& from : {Dims{0, 3}, Dims{4, 0}, Dims{0, 0}}) {
    // Reducing {0, 3} to {1, 3} must still write three zeros, although there is no input to read.
    // Where the target is empty too, nothing is written.
    for (const Dims& to : {Dims{1, 1}, Dims{from[0], 1}, Dims{1, from[1]}, from}) {
      const std::vector<float> sums = Reduce<red::sum, float>(from, to, {});
      EXPECT_EQ(sums, std::vector<float>(to.Size()));
    }
  }
}

TEST(Reduce, KeepsTheSignOfZeroUnlessItBeginsWithTheStartValue) {
  const std::vector<float> zeros(200, -0.0f);
  // -0 + -0 stays -0, but 0 + -0 is +0, so the sign tells how a sum began. Over a whole array and
  // down columns it begins with the first value, along rows with the start value 0.
  EXPECT_TRUE(std::signbit(Reduce<red::sum>({200}, {1}, zeros)[0]));
  EXPECT_TRUE(std::signbit(Reduce<red::sum>({100, 2}, {1, 2}, zeros)[0]));
  EXPECT_FALSE(std::signbit(Reduce<red::sum>({2, 100}, {2, 1}, zeros)[0]));
}

TEST(Reduce, AddsManyFloatsAccurately) {
  const size_t size = 10000000;
  const std::vector<float> in(size, 0.1f);
  // Near a million floats are 0.0625 apart, so a single running float would grow by 0.125 instead
  // of 0.1 at each step there. The narrow tolerance rules such a sum out.
  EXPECT_NEAR(Reduce<red::sum>({10000000}, {1}, in)[0], 1e6f, 2);
  EXPECT_NEAR(Reduce<red::sum>({5000000, 2}, {1, 2}, in)[1], 5e5f, 1);
}

TEST(Reduce, NarrowsHalfSumsAtEveryStep) {
  // From 2048 on halves are 2 apart, so adding 1 changes nothing and the sum stays there.
  EXPECT_EQ(Reduce<red::sum>({4096}, {1}, std::vector<half_t>(4096, 1.0f))[0], 2048.0f);
  EXPECT_EQ(Reduce<red::sum>({4096, 3}, {1, 3}, std::vector<half_t>(4096 * 3, 1.0f))[2], 2048.0f);
}

TEST(Reduce, TreatsNanAndInfinityByTheirPlace) {
  const float nan = NAN, inf = INFINITY, lowest = std::numeric_limits<float>::lowest();
  // Down the columns the first value begins, along the rows the lowest finite one.
  for (uint32_t size : {2, 1000}) {
    std::vector<float> in(size, -inf);
    EXPECT_EQ(Reduce<red::maximum>({size, 1, 1}, {1, 1, 1}, in)[0], -inf);
    in.resize(2 * size, -inf);
    EXPECT_EQ(Reduce<red::maximum>({2, size}, {2, 1}, in)[1], lowest);
    // A comparison with NaN is false, so a NaN that meets an accumulator is passed over. As the
    // first value of a column it becomes the accumulator itself and stays to the end.
    in[size] = nan;
    in[size + 1] = 1.5f;
    EXPECT_EQ(Reduce<red::maximum>({2, size}, {2, 1}, in)[1], 1.5f);
    std::vector<float> column(size, 1.5f);
    column.back() = nan;
    EXPECT_EQ(Reduce<red::minimum>({size, 1}, {1, 1}, column)[0], 1.5f);
    column.front() = nan;
    EXPECT_TRUE(std::isnan(Reduce<red::minimum>({size, 1}, {1, 1}, column)[0]));
  }
}

TEST(MapReduce, ScalesAndSaves) {
  float data[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, sums[] = {1, 1, 1};
  const Tensor<cpu, 2> matrix(data, Shape2(2, 2)), wide(data, Shape2(4, 3));
  const Tensor<cpu, 1> two(sums, Shape1(2)), three(sums, Shape1(3));
  // Sums the columns of {1, 2; 3, 4} to 4 and 6, halves them and adds them to the ones.
  vexil::MapReduceKeepLowest<vexil::sv::plusto, red::sum>(&two, matrix, 0.5f);
  EXPECT_EQ(std::vector<float>(sums, sums + 2), (std::vector<float>{3, 4}));
  // Keeps dimension 1 and sums over the other three. Its first entry collects 1, 2, 7 and 8, and
  // twice their sum is 36.
  vexil::MapReduceKeepHighDim<vexil::sv::saveto, red::sum, 1>(
      &three, Tensor<cpu, 4>(data, vexil::Shape4(2, 3, 1, 2)) * 2);
  EXPECT_EQ(std::vector<float>(sums, sums + 3), (std::vector<float>{36, 52, 68}));
  const auto reduce = [](const Tensor<cpu, 1>& to, const Tensor<cpu, 2>& from) {
    vexil::MapReduceKeepLowest<vexil::sv::saveto, red::sum>(&to, from);
  };
  EXPECT_ERROR(reduce(two, wide),
               "(3 vs. 2) MapReduceKeepLowest::reduction dimension do not match");
  // Unlike Reduce, these functions refuse input without rows.
  EXPECT_ERROR(reduce(three, Tensor<cpu, 2>(data, Shape2(0, 3))),
               "can not reduce over empty tensor");
}
