/*
 * Checks the helpers that fill in shapes and types and fold an array around one axis. A dimension
 * of 0 is unknown, and {} is a shape of which nothing is known. The helpers write their findings
 * into the arguments they get by pointer, so the tests look at these after each call.
 */
#include "operator/common/operator_common.h"

#include <gtest/gtest.h>

#include "testing.h"

namespace quorvel {
namespace op {
namespace {

// Only the name is set, since the error messages quote it.
zorbel::NodeAttrs Named(const std::string& name) {
  zorbel::NodeAttrs attrs;
  attrs.name = name;
  return attrs;
}

TEST(ElemwiseShape, FillsWhatIsUnknownFromAllSides) {
  struct {
    Shapes in, out;
    TShape all;
    bool complete;
  } cases[] = {
      {{{2, 0}, {0, 3}}, {{}}, {2, 3}, true},
      {{{}, {}}, {{4, 5}}, {4, 5}, true},
      {{{0, 3}, {}}, {{}}, {0, 3}, false},
      {{{}, {}}, {{}}, {}, false},
  };
  for (auto& c : cases) {
    EXPECT_EQ((ElemwiseShape<2, 1>(Named("sum"), &c.in, &c.out)), c.complete);
    // Inputs are completed too: (2,0) and (0,3) both become (2,3). The call returns false while
    // something remains unknown.
    EXPECT_EQ(c.in, Shapes(2, c.all));
    EXPECT_EQ(c.out[0], c.all);
  }
}

TEST(ElemwiseShape, NamesTheInputThatDoesNotFit) {
  Shapes in = {{2, 3}, {2, 4}}, out(1);
  EXPECT_ERROR((ElemwiseShape<2, 1>(Named("sum"), &in, &out)),
               "Incompatible attr in node sum at 1-th input: expected (2,3), got (2,4)");
  Types in_type = {0}, out_type = {1};
  EXPECT_ERROR((ElemwiseType<1, 1>(Named("copy"), &in_type, &out_type)),
               "Incompatible attr in node copy at 0-th output: expected 0, got 1");
}

TEST(AssignShape, ReportsAContradictionWithItsPosition) {
  Shapes shapes = {{}, {0, 3}};
  try {
    AssignShape(&shapes, 1, {2, 4});
    FAIL();
  } catch (const InferShapeError& error) {
    EXPECT_EQ(error.index, 1);
    // The unknown first dimension is filled with 2 before the second one contradicts, hence (2,3)
    // and not (0,3).
    EXPECT_STREQ(error.what(), "Shape inconsistent, Provided=(2,3), inferred shape=(2,4)");
  }
}

TEST(AxisShapeCompact, FoldsTheOtherAxes) {
  struct {
    TShape shape;
    int axis;
    bool allow_2d;
    TShape compact;
    int place;
  } cases[] = {
      {{2, 3, 4}, 1, true, {2, 3, 4}, 1}, {{2, 3, 4}, -1, true, {6, 4}, 1},
      {{2, 3, 4}, 0, true, {2, 12}, 0},   {{2, 3, 4}, 0, false, {1, 2, 12}, 1},
      {{7}, 0, true, {1, 7}, 1},
  };
  for (const auto& c : cases) {
    // Turns -1 into 2 for three dimensions; AxisShapeCompact then folds 2 * 3 into 6 and moves the
    // axis to 1.
    int axis = CheckAxis(c.axis, c.shape.ndim());
    EXPECT_EQ(AxisShapeCompact(c.shape, &axis, c.allow_2d), c.compact);
    EXPECT_EQ(axis, c.place);
  }
  EXPECT_ERROR(CheckAxis(3, 3), "axis 3 exceeds input dimension of 3");
  EXPECT_ERROR(CheckAxis(-4, 3), "axis -4 exceeds input dimension of 3");
}

}  // namespace
}  // namespace op
}  // namespace quorvel
