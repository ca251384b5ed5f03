/*
 * Checks the basic types: half precision numbers, type flags, shapes, and tensors that own memory
 * or view it. Halves are compared as bit patterns, because NaN equals nothing and the two zeros
 * equal each other. The tensor tests depend on the stride, the distance between the starts of
 * neighbouring rows, which may exceed the row length.
 */
#include <vexil/expression.h>
#include <vexil/tensor.h>

#include <cmath>
#include <cstring>
#include <sstream>
#include <vector>

#include "testing.h"

using vexil::half_t;

namespace {

// Copies the bytes, as reading a float through an integer pointer is undefined.
uint32_t Bits(float value) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof(bits));
  return bits;
}

float FromBits(uint32_t bits) {
  float value;
  std::memcpy(&value, &bits, sizeof(value));
  return value;
}

template <typename T>
std::string Text(const T& value) {
  std::ostringstream os;
  os << value;
  return os.str();
}

}  // namespace

TEST(Half, TruncatesFloats) {
  // Digits that do not fit are cut off, not rounded: 0.9999 becomes 0x3BFF, just below 1, and 11.1
  // becomes 11.09375. Finite values above 65504 become infinity all the same. A NaN must remain
  // one: 0x7F800001 would lose its one payload bit and turn into infinity, so the result is
  // 0x7C01.
  const struct {
    uint32_t value;
    uint16_t half;
  } rows[] = {
      {Bits(1.0f), 0x3C00},        {Bits(0.9999f), 0x3BFF},
      {Bits(11.1f), 0x498C},       {Bits(65504.0f), 0x7BFF},
      {0x477FE001, 0x7C00},        {Bits(-65505.0f), 0xFC00},
      {Bits(1e20f), 0x7C00},       {Bits(0x1p-14f), 0x0400},
      {0x387FFFFF, 0x03FF},        {Bits(0x1p-24f), 0x0001},
      {Bits(0x1.EP-24f), 0x0001},  {Bits(-0x1p-25f), 0x8000},
      {Bits(-0.0f), 0x8000},       {Bits(INFINITY), 0x7C00},
      {0x7FC00000, 0x7E00},        {0xFFC00000, 0xFE00},
      {0x7F800001, 0x7C01},        {0x7FA00000, 0x7D00},
      {Bits(1.00073242f), 0x3C00}, {1, 0x0000},
  };
  for (const auto& row : rows) {
    EXPECT_EQ(vexil::half::FloatToHalfBits(FromBits(row.value)), row.half) << std::hex << row.value;
  }
}

TEST(Half, WidensExactly) {
  EXPECT_EQ(float(half_t::FromBits(0x0001)), 0x1p-24f);
  EXPECT_EQ(float(half_t::FromBits(0x7BFF)), 65504.0f);
  // Widening shifts the payload of a NaN left by 13 bits, so 1 becomes 0x2000.
  EXPECT_EQ(Bits(half_t::FromBits(0x7C01)), 0x7F802000u);
  // Goes through all 65536 patterns, NaNs included: narrowing must restore the bits that were
  // widened.
  for (uint32_t bits = 0; bits < 65536; ++bits) {
    ASSERT_EQ(vexil::half::FloatToHalfBits(vexil::half::HalfBitsToFloat(bits)), bits);
  }
}

TEST(Half, NarrowsAfterEveryOperation) {
  const half_t one = 1, small = 0x1p-11;
  // Halves just above 1 are 2^-10 apart, so adding 2^-11 is lost both times. Added to each other
  // first, the two small numbers make a full step that survives.
  EXPECT_EQ((one + small) + small, 1.0f);
  EXPECT_EQ(one + (small + small), 1.0f + 0x1p-10f);
  EXPECT_EQ(one + 0x1p-11f, 1.0f + 0x1p-11f) << "beside a float it is a float";
}

TEST(TypeFlags, SelectTheElementType) {
  const size_t sizes[] = {4, 8, 2, 1, 4};
  for (int flag = 0; flag < 5; ++flag) EXPECT_EQ(vexil::vexil_sizeof(flag), sizes[flag]);
  EXPECT_ERROR(vexil::vexil_sizeof(-1), "Unknown type enum -1");
  // The callback does nothing; the tests only need the switch to accept or refuse the flag.
  auto real = [](int flag) { vexil::RealTypeFlagSwitch(flag, [](auto) {}); };
  real(vexil::kFloat16);
  EXPECT_ERROR(real(3), "This operation only support floating point types not uint8");
  EXPECT_ERROR(real(4), "This operation only support floating point types, not int32");
  // The message for an unknown flag names the source file of the caller.
  EXPECT_ERROR(real(5), "tensor_test.cc");
}

TEST(Shape, PrintsAndFlattens) {
  EXPECT_EQ(Text(vexil::Shape1(7)), "(7,)");
  EXPECT_EQ(Text(vexil::Shape5(1, 2, 3, 4, 5)), "(1,2,3,4,5)");
  // The leading dimensions are merged, 2 * 3 * 4 = 24, and the last is kept. A single dimension
  // becomes one row.
  EXPECT_EQ(vexil::Shape4(2, 3, 4, 5).FlatTo2D(), vexil::Shape2(24, 5));
  EXPECT_EQ(vexil::Shape1(5).FlatTo2D(), vexil::Shape2(1, 5));
  // The total of 2^32 fits Size, but not the 32 bits of a single dimension, so flattening to one
  // must fail.
  const vexil::Shape<2> large = vexil::Shape2(65536, 65536);
  EXPECT_EQ(large.Size(), size_t{1} << 32);
  EXPECT_ERROR(large.FlatTo1D(), "too many elements");
}

TEST(Shape, ConvertsLayouts) {
  const vexil::Shape<4> nhwc = vexil::Shape4(2, 3, 4, 5), nchw = vexil::Shape4(2, 5, 3, 4);
  // The 5 channels move from the end to the second place, and height 3 and width 4 follow them.
  EXPECT_EQ(vexil::ConvertLayout(nhwc, vexil::kNHWC, vexil::kNCHW), nchw);
  EXPECT_EQ(vexil::ConvertLayout(nchw, vexil::kNCHW, vexil::kNHWC), nhwc);
  EXPECT_ERROR(vexil::ConvertLayout(nchw, vexil::kNCHW, 7), "Invalid layout for 4d shape 7");
  // A layout for four dimensions is refused for a shape with three.
  EXPECT_ERROR(vexil::ConvertLayout(vexil::Shape3(1, 2, 3), vexil::kNCHW, vexil::kNCW),
               "Invalid layout for 3d shape 0");
}

TEST(Tensor, AddressesPaddedRows) {
  vexil::TensorContainer<vexil::cpu, 3, float> padded;
  padded.Resize(vexil::Shape3(2, 3, 5));
  // Rows of 5 floats are padded to 8, so element [1][2][4] lies at (1*3 + 2) * 8 + 4 = 44.
  EXPECT_EQ(padded.stride_, 8u);
  EXPECT_EQ(&padded[1][2][4], padded.dptr_ + (1 * 3 + 2) * 8 + 4);
  float* const block = padded.dptr_;
  // Shrinking keeps both the memory and the stride, although rows of 3 would need less.
  padded.Resize(vexil::Shape3(1, 2, 3));
  EXPECT_EQ(padded.dptr_, block);
  EXPECT_EQ(padded.stride_, 8u);
  // The argument false turns padding off, and rows follow each other directly.
  vexil::TensorContainer<vexil::cpu, 2, float> dense(false);
  dense.Resize(vexil::Shape2(3, 5));
  EXPECT_EQ(dense.stride_, 5u);
  dense = 2.0f;
  dense = dense + dense;
  EXPECT_EQ(dense[2][4], 4);
}

TEST(Tensor, CopiesBetweenPaddedAndDense) {
  std::vector<float> source(15), result(15);
  for (int i = 0; i < 15; ++i) source[i] = i;
  const vexil::Shape<2> shape = vexil::Shape2(3, 5);
  vexil::TensorContainer<vexil::cpu, 2, float> padded;
  padded.Resize(shape);
  const vexil::Tensor<vexil::cpu, 2> from(source.data(), shape), to(result.data(), shape);
  // The two sides have strides 8 and 5, so a copy of one block would misplace the later rows.
  vexil::Copy<2, float>(padded, from);
  vexil::Copy<2, float>(to, padded);
  EXPECT_EQ(result, source);
  // Equal numbers of elements are not enough; the shapes must match.
  EXPECT_ERROR((vexil::Copy<2, float>(to, {source.data(), vexil::Shape2(5, 3)})),
               "Copy:shape mismatch:(3,5) vs (5,3)");
}
