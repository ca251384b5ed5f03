/*
 * Checks tuples and shapes: reading them from text, copying and moving, the overflow limits of
 * their sizes, flattening to a fixed rank, and their use as checked parameters. Read turns a parse
 * into one string, so that a table can compare the value and the unread rest together. PadParam
 * does the same service for parameters, where the tests compare the exact messages.
 */
#include <kestro/optional.h>
#include <zorbel/tuple.h>

#include <cstdint>
#include <sstream>
#include <string>
#include <utility>

#include "testing.h"

using zorbel::TShape;
using zorbel::Tuple;

namespace {

/*! \brief The text of the tuple that was read and of what is left, or "fails". */
template <typename T>
std::string Read(const std::string& text) {
  std::istringstream is(text);
  // Starts with five values, so that anything the read fails to replace would show in the result.
  T tuple{9, 9, 9, 9, 9};
  if (!(is >> tuple)) return "fails";
  std::ostringstream os;
  os << tuple;
  // Looks ahead without consuming anything, so " left " is added only if some text remains, be it
  // a single blank.
  if (is.peek() != EOF) os << " left " << is.rdbuf();
  return os.str();
}

}  // namespace

TEST(Tuple, IsReadFromText) {
  const struct {
    const char* text;
    const char* shape;
  } cases[] = {
      {"(2,3)", "(2,3)"},
      {"[2,3]", "(2,3)"},
      {" ( 2 , 3 , ) ", "(2,3) left  "},
      {"(2L,3L]", "(2,3)"},
      {"5", "(5,)"},
      {"(4,)", "(4,)"},
      {"()", "()"},
      {"( )", "()"},
      {"(1,2,3,4,5,6)x", "(1,2,3,4,5,6) left x"},
      {"(-1,2)", "(4294967295,2)"},
      {"[]", "fails"},
      {"-1", "fails"},
      {"", "fails"},
      {"(", "fails"},
      {"(2;3)", "fails"},
      {"(2,x)", "fails"},
      {"(2 3)", "fails"},
      {"(2,3", "fails"},
      {"(4294967296,)", "fails"},
      {"None", "fails"},
  };
  // Dimensions are unsigned 32-bit numbers: -1 in a tuple wraps to 4294967295, while 4294967296 is
  // one too large and fails.
  for (const auto& c : cases) EXPECT_EQ(Read<TShape>(c.text), c.shape) << c.text;

  using Optionals = Tuple<kestro::optional<int>>;
  EXPECT_EQ(Read<Tuple<int>>("(-1,)"), "(-1,)");
  EXPECT_EQ(Read<Optionals>("[0, None,-1, 2L ]"), "(0,None,-1,2)");
  EXPECT_EQ(Read<Optionals>("(None)"), "(None,)");
  EXPECT_EQ(Read<Optionals>("(Non)"), "fails");
}

// Every way from a short or a long tuple to another one, also where a long one has shrunk before.
TEST(Tuple, KeepsItsValuesWhenCopiedAndMoved) {
  // The lengths 0, 2, 4, 5 and 7 are combined as start, intermediate and final value.
  const TShape shapes[] = {{}, {1, 2}, {1, 2, 3, 4}, {1, 2, 3, 4, 5}, {1, 2, 3, 4, 5, 6, 7}};
  for (const TShape& from : shapes) {
    for (const TShape& first : shapes) {
      TShape copied(first);
      for (const TShape& second : shapes) {
        // Takes on each length in turn and ends at seven values, so the assignment after the loop
        // often has to shrink it.
        copied = second;
        EXPECT_EQ(copied, second);
      }
      copied = from;
      EXPECT_EQ(copied, from);
      const TShape& self = copied;
      copied = self;
      EXPECT_EQ(copied, from);

      TShape moved(first);
      moved = std::move(copied);
      EXPECT_EQ(moved, from);
      // A tuple that was moved from is empty, not merely unspecified.
      EXPECT_EQ(copied, TShape());
      EXPECT_EQ(TShape(std::move(moved)), from);
    }
  }
  EXPECT_NE(TShape({1, 2}), TShape({1, 2, 1}));
  // In parentheses the number is a rank, filled with ones; in braces it would be a dimension.
  EXPECT_EQ(TShape(6u), TShape({1, 1, 1, 1, 1, 1}));
}

TEST(TShape, RefusesSizesThatWouldWrap) {
  const uint32_t k64Ki = 65536;
  EXPECT_EQ(TShape().Size(), 1);
  // The product is 2^64 - 2^48, which still fits into 64 bits.
  EXPECT_EQ(TShape({k64Ki, k64Ki, k64Ki, k64Ki - 1}).Size(), (uint64_t{1} << 48) * (k64Ki - 1));
  // The first four dimensions alone would reach 2^64, but a zero makes the size 0 and no error.
  EXPECT_EQ(TShape({k64Ki, k64Ki, k64Ki, k64Ki, 0}).Size(), 0);
  EXPECT_THROW(TShape({k64Ki, k64Ki, k64Ki, k64Ki}).Size(), kestro::Error);
  EXPECT_EQ(TShape({k64Ki, k64Ki}).SizeInBytes(8), uint64_t{1} << 35);
  // 2^63 elements still fit; two bytes for each of them do not.
  EXPECT_THROW(TShape({k64Ki, k64Ki, k64Ki, k64Ki / 2}).SizeInBytes(2), kestro::Error);
  // The size would fit, but the leading dimensions merge into one of 2^32, too large for a 32-bit
  // dimension.
  EXPECT_THROW(TShape({k64Ki, k64Ki, 1}).FlatTo2D(), kestro::Error);
  EXPECT_THROW(TShape({2, k64Ki, k64Ki}).FlatTo3D(1, 2), kestro::Error);
}

TEST(TShape, BecomesAShapeOfFixedRank) {
  const TShape shape{2, 3, 4, 5};
  EXPECT_EQ(shape.get<4>(), vexil::Shape4(2, 3, 4, 5));
  EXPECT_EQ(TShape(vexil::Shape4(2, 3, 4, 5)), shape);
  // The last dimension stays and the others are multiplied: 2 * 3 * 4 = 24.
  EXPECT_EQ(shape.FlatTo2D(), vexil::Shape2(24, 5));
  EXPECT_EQ(TShape{5}.FlatTo2D(), vexil::Shape2(1, 5));
  EXPECT_EQ(TShape().FlatTo2D(), vexil::Shape2(0, 0));
  // Both axes given are included in the middle: 3 * 4 = 12.
  EXPECT_EQ(shape.FlatTo3D(1, 2), vexil::Shape3(2, 12, 5));
  // With no axes before or after the range, the outer dimensions are 1.
  EXPECT_EQ(shape.FlatTo3D(0, 3), vexil::Shape3(1, 120, 1));
  EXPECT_THROW(shape.FlatTo3D(2, 1), kestro::Error);
  EXPECT_ERROR(shape.get<2>(), "dimension do not match target dimension 2 vs 4");
}

namespace {

struct PadParam : kestro::Parameter<PadParam> {
  TShape pad;
  TShape kernel;
  Tuple<int> axes;
  KESTRO_DECLARE_PARAMETER(PadParam) {
    KESTRO_DECLARE_FIELD(pad).set_default(TShape{0, 0});
    // Has no default, so each Init must supply it.
    KESTRO_DECLARE_FIELD(kernel).set_ndim(2).set_nonzero();
    KESTRO_DECLARE_FIELD(axes).set_default({});
  }
};

}  // namespace

TEST(TShape, IsAParameterWithChecks) {
  PadParam param;
  const auto init = [&](const std::string& kernel) -> std::string {
    try {
      param.Init(kestro::parameter::KeyValues{{"kernel", kernel}, {"axes", "(-1,2)"}});
      return "";
    } catch (const kestro::ParamError& error) {
      return error.what();
    }
  };
  EXPECT_EQ(init(" (3,4) "), "");
  EXPECT_EQ(param.kernel, TShape({3, 4}));
  EXPECT_EQ(param.pad, TShape({0, 0}));
  EXPECT_EQ(param.axes, Tuple<int>({-1, 2}));
  // The shape parses here; it is the check on the number of dimensions that refuses it.
  EXPECT_EQ(init("(3,4,5)"),
            "value (3,4,5)for Parameter kernel has wrong dimensions, expected dimension=2");
  EXPECT_EQ(init("(3,0)"),
            "value (3,0)for Parameter kernel is invalid, the input shape must be nonzero in all "
            "dimensions");
  // Unlike reading from a stream, a parameter may not leave text behind the tuple.
  EXPECT_EQ(init("(3,4)x"),
            "Invalid Parameter format for kernel expect Shape(tuple) but value='(3,4)x'");
  // Field 0 is `pad`, the first one declared.
  EXPECT_EQ(PadParam::__MANAGER__()->GetFieldInfo()[0].type_info_str,
            "Shape(tuple), optional, default=(0,0)");
}
