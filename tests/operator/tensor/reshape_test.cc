/*
 * Checks the shapes that Reshape, Flatten and expand_dims infer and the messages with which they
 * refuse a shape. Two tests are tables for CheckOperators, with an operator, its parameters, its
 * inputs and then the outputs or a failure in each row. The other runs the shape inference pass by
 * itself, on a graph where a dimension is still unknown.
 */
#include <gtest/gtest.h>
#include <zorbel/pass_functions.h>

#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

TEST(Reshape, FollowsTheCodesOfItsShape) {
  // In (2,-4,-1,3,-2) on (2,3,4), 2 is taken as it is, -4 splits the 3 into -1 and 3, which makes
  // 1 and 3, and -2 copies the remaining 4. With reverse=1 the codes are matched from the right:
  // for (10,5,4), the 0 in (-1,0) then means 4 and leaves 200/4 = 50, while it means 5 and leaves
  // 40 without it.
  CheckOperators({
      {"Reshape", "shape=(4,0,2)", {"(2,3,4) 5"}, {"(4,3,2) 5"}},
      {"Reshape", "shape=(6,1,-1)", {"(2,3,4) 5"}, {"(6,1,4) 5"}},
      {"Reshape", "shape=(-2,1,1)", {"(2,3,4) 5"}, {"(2,3,4,1,1) 5"}},
      {"Reshape", "shape=(0,-3)", {"(2,3,4) 5"}, {"(2,12) 5"}},
      {"Reshape", "shape=(2,-4,-1,3,-2)", {"(2,3,4) 5"}, {"(2,1,3,4) 5"}},
      {"Reshape", "shape=(-1,0)", {"(10,5,4) 5"}, {"(40,5) 5"}},
      {"Reshape", "shape=(-1,0) reverse=1", {"(10,5,4) 5"}, {"(50,4) 5"}},
      {"Reshape", "target_shape=(6,0)", {"(2,3,4) 5"}, {"(6,4) 5"}},
      {"Reshape", "target_shape=(9,0) keep_highest=1", {"(2,3,4) 5"}, {"(2,12) 5"}},
      {"Reshape", "shape=(2,2)", {"1 2 3 4"}, {"(2,2) 1 2 3 4"}},
      {"Flatten", "", {"(3,2,5) 1"}, {"(3,10) 1"}},
      {"Flatten", "", {"1 2"}, {"(2,1) 1 2"}},
      {"expand_dims", "axis=1", {"(2,3) 1"}, {"(2,1,3) 1"}},
      {"expand_dims", "axis=2", {"(2,3) 1"}, {"(2,3,1) 1"}},
  });
}

TEST(Reshape, SplitsADimensionThatIsKnownLater) {
  const zorbel::Symbol x = zorbel::Symbol::CreateVariable("x");
  zorbel::Graph graph;
  graph.outputs = {
      quorvel::Apply("Reshape", {x}, "", {{"shape", "(-4,2,3,0)"}}).outputs[0],
      quorvel::Apply("elemwise_add", {x, zorbel::Symbol::CreateVariable("y")}).outputs[0]};
  // The 0 in the shape of x is a dimension not yet known. Only the addition with y tells that it
  // is 6, which the split into 2 and 3 must agree with.
  graph = zorbel::pass::InferShape(graph, {{0, 4}, {6, 4}});
  EXPECT_EQ(graph.GetAttr<quorvel::Shapes>("shape")[1], zorbel::TShape({2, 3, 4}));
}

TEST(Reshape, RefusesShapesThatDoNotFit) {
  // 65536 times 65536 is 2^32, which wraps to 0 in 32 bits, so the -1 beside them must not be
  // found by dividing by a wrapped product.
  CheckOperators({
      {"Reshape", "shape=(5,)", {"(2,3)"}, Fails("Target: (5,)\nSource: (2,3)")},
      {"Reshape", "", {"(2,3,4)"}, Fails("Target: 0\nSource: 24")},
      {"Reshape", "shape=(-1,-1)", {"(2,3)"}, Fails("One and only one dim can be inferred")},
      {"Reshape", "shape=(-4,-1,0)", {"(2,3)"}, Fails("do not divide original dim 2")},
      {"Reshape", "shape=(-4,-1,-1)", {"(2,3)"}, Fails("Split dims cannot both be -1.")},
      {"Reshape", "shape=(65536,65536,-1)", {"(2,3)"}, Fails("Target shape size is different")},
      // The number of these elements is 24 but for a multiple of 2^64.
      {"Reshape",
       "shape=(1612219601,1698256006,7620)",
       {"(2,3,4)"},
       Fails("Target shape size is different")},
      {"Reshape", "target_shape=()", {"(2,3)"}, Fails("targe_shape or shape must be present.")},
      {"expand_dims", "axis=3", {"(2,3)"}, Fails("axis exceeds the dimension of the array")},
  });
}
