/*
 * Checks the element loops: Map on plain arrays, assignment of tensor expressions, and Kernel,
 * which hands bare indices to a function. An operation is a type with a static Map, and the loops
 * call it for single elements. The tests fix what must not depend on the size of the work, how
 * numbers are converted when types differ, what integer arithmetic gives at its limits, and which
 * shapes are refused.
 */
#include <gtest/gtest.h>
#include <vexil/vexil.h>

#include <cmath>
#include <vector>

#include "testing.h"

using vexil::cpu;
using vexil::half_t;
using vexil::Shape2;
using vexil::Tensor;
using vexil::expr::F;
namespace op = vexil::op;

namespace {

struct Exp {
  template <typename T>
  static auto Map(T x) {
    return vexil::math::exp(x);
  }
};

std::vector<float> Ramp(size_t size, float step = 0.25f) {
  std::vector<float> values(size);
  for (size_t i = 0; i < size; ++i) values[i] = step * i;
  return values;
}

// Runs one binary operation through the library's loop on two scalars, so that the tests see the
// library's arithmetic and not the plain operators of the language.
template <typename T, typename OP>
T Apply(T x, T y) {
  T result = 0;
  vexil::Map<OP>(false, 1, &result, x, y);
  return result;
}

}  // namespace

TEST(Map, ComputesEachElementAlikeWhateverTheSize) {
  const size_t size = 300007;  // enough for several threads
  const std::vector<float> in = Ramp(size, 1e-4f);
  std::vector<float> all(size), each(size), added(size, 1.0f);
  vexil::Map<Exp>(false, size, all.data(), in.data());
  vexil::Map<Exp>(true, size, added.data(), in.data());
  for (size_t i = 0; i < size; ++i) {
    // A run of length 1 must give the very bits that the same element got in the long run,
    // wherever it stood there. Exact equality is intended.
    vexil::Map<Exp>(false, 1, &each[i], &in[i]);
    ASSERT_EQ(added[i], 1.0f + all[i]);
  }
  EXPECT_EQ(all, each);
  EXPECT_FLOAT_EQ(all[12345], std::exp(in[12345]));
}

TEST(Map, ConvertsBetweenElementTypes) {
  // Bytes take the low 8 bits of the number as an int: 300 gives 44, -1 gives 255 and 65504 gives
  // 224. What no int can hold, NaN included, becomes the lowest int, whose low byte is 0.
  const double values[] = {300.7, -1.5, 255.9, 3e9, NAN, -2147483648.0, 65504.002};
  uint8_t bytes[7];
  int32_t ints[7];
  half_t halves[7];
  vexil::Map<op::identity>(false, 7, bytes, values);
  vexil::Map<op::identity>(false, 7, ints, values);
  vexil::Map<op::identity>(false, 7, halves, values);
  const int32_t min = -2147483647 - 1;
  EXPECT_EQ(std::vector<int>(bytes, bytes + 7), (std::vector<int>{44, 255, 255, 0, 0, 0, 224}));
  EXPECT_EQ(std::vector<int>(ints, ints + 7),
            (std::vector<int>{300, -1, 255, min, min, min, 65504}));
  // Halves between 256 and 512 are 0.25 apart and conversion cuts off, so 300.7 becomes 300.5. The
  // last value lies just above 65504, the largest finite half, and becomes infinity.
  EXPECT_EQ(float(halves[0]), 300.5f);
  EXPECT_EQ(float(halves[6]), INFINITY);
}

TEST(Map, WrapsIntegersAndNeverTraps) {
  const int32_t min = -2147483647 - 1;
  EXPECT_EQ((Apply<int32_t, op::plus>(2147483647, 1)), min);
  EXPECT_EQ((Apply<int32_t, op::div>(-7, 2)), -3);
  EXPECT_EQ((Apply<int32_t, op::div>(7, 0)), 0);
  // In plain C++ this quotient and a division by zero are undefined and stop the program on some
  // processors. Here they give the lowest int and 0.
  EXPECT_EQ((Apply<int32_t, op::div>(min, -1)), min);
  EXPECT_EQ((Apply<uint8_t, op::plus>(200, 100)), 44);
  EXPECT_EQ((Apply<uint8_t, op::minus>(3, 5)), 254);
  EXPECT_EQ((Apply<uint8_t, op::div>(7, 0)), 0);
}

TEST(Expression, ReadsAndWritesPaddedRows) {
  std::vector<float> a = Ramp(30), b(30, -1.0f);
  const Tensor<cpu, 2> dense(a.data(), Shape2(3, 5));
  const Tensor<cpu, 2> padded(b.data(), Shape2(3, 5), 8, nullptr);
  padded = dense * 2 + 1;
  // Subtracts exp(0) = 1 and so leaves exactly twice dense in padded. The division that follows
  // gives 2 everywhere but at element 0, where it is 0 / 0; the loop below therefore starts at 1.
  padded -= F<Exp>(dense * 0);
  dense = padded / dense;  // an operand may be the target
  EXPECT_EQ(b[4], 2.0f);
  for (int i = 1; i < 15; ++i) ASSERT_EQ(a[i], 2.0f);
  // Elements 5 to 7 are the gap between the first row of 5 and the next one at 8, and keep their
  // old value.
  EXPECT_EQ((std::vector<float>{b[5], b[6], b[7]}), (std::vector<float>{-1, -1, -1}));
}

TEST(Expression, ConvertsTheElementType) {
  float values[] = {1.5f, -2.5f, 1e10f};
  int32_t ints[3];
  const Tensor<cpu, 1> source(values, vexil::Shape1(3));
  // The cast comes before the product: 1.5 is cut to 1 and doubled to 2. 1e10 becomes the lowest
  // int, which wraps to 0 when doubled.
  Tensor<cpu, 1, int32_t>(ints, vexil::Shape1(3)) = vexil::expr::typecast<int32_t>(source) * 2;
  EXPECT_EQ((std::vector<int32_t>(ints, ints + 3)), (std::vector<int32_t>{2, -4, 0}));
}

TEST(Expression, RefusesShapesThatDiffer) {
  std::vector<float> data(20);
  const auto tensor = [&](int rows, int columns) {
    return Tensor<cpu, 2>(data.data(), Shape2(rows, columns));
  };
  const auto t34 = tensor(3, 4), t35 = tensor(3, 5), t04 = tensor(0, 4);
  EXPECT_ERROR(t34 = (t34 + t34) * (t34 + t35),
               "((3,4) vs. (3,5)) BinaryMapExp: Shapes of operands "
               "are not the same, Shape1=(3,4), Shape2=(3,5)");
  EXPECT_ERROR(t35 = t34 * 2,
               "Assignment: Shape of Tensors are not consistent with target, eshape: (3,4) "
               "dshape:(3,5)");
  EXPECT_ERROR(t34 = t04 * 2, "") << "a tensor without elements is no number";
  EXPECT_ERROR(t34 = t04 + t34, "");
  // Without elements on both sides the shapes agree, and the assignment does nothing.
  t04 = t04 + t04;
}

TEST(Kernel, RunsEachIndexOnce) {
  struct Increment {
    static void Map(size_t i, int* visits) { ++visits[i]; }
  };
  // Counts of -1 and 0 must run nothing. In the longer runs a skipped index would leave a 0 and a
  // repeated one a 2.
  for (int count : {-1, 0, 1, 5, 1000003}) {
    std::vector<int> visits(std::max(count, 0));
    vexil::Kernel<Increment, cpu>::Launch(nullptr, count, visits.data());
    EXPECT_EQ(visits, std::vector<int>(visits.size(), 1));
  }
}
