/*
 * Runs the shape and type inference passes on small graphs and compares the values they leave in
 * the graph attributes. Known values enter as arguments for the variables, as strings in the node
 * dictionaries under a chosen key, or as a preset list with one value per entry. They then spread
 * from inputs to outputs and back until the rest is filled in or a conflict is reported. Failing
 * cases are checked by a part of the error text.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zorbel/pass_functions.h>
#include <zorbel/tuple.h>

#include <cstdint>
#include <sstream>
#include <string>
#include <vector>

#include "zorbel/test_graph.h"

using test_graph::Apply;
using test_graph::ErrorOf;
using test_graph::MakeGraph;
using test_graph::Output;
using test_graph::Var;
using testing::HasSubstr;
using zorbel::Graph;
using zorbel::NodeEntry;
using zorbel::TShape;

namespace {

/*! \brief The shapes of all entries in the order of their nodes. */
std::string Shapes(const Graph& graph) {
  // Entries follow the node numbering, so the text for `b = (x + y) + w` lists x, y, a, w, b.
  std::ostringstream os;
  for (const TShape& shape : graph.GetAttr<std::vector<TShape>>("shape")) os << shape;
  return os.str();
}

uint64_t NumUnknown(const Graph& graph) {
  return graph.GetAttr<uint64_t>("shape_num_unknown_nodes");
}

}  // namespace

TEST(InferShapePass, CarriesShapesForthAndBack) {
  const NodeEntry x = Var("x"), y = Var("y"), w = Var("w");
  w.node->attrs.dict["__shape__"] = "(2, 0)";
  const NodeEntry a = Apply("_pass_add", "a", {x, y});
  const NodeEntry b = Apply("_pass_add", "b", {a, w});
  const Graph graph = MakeGraph({b});

  // Only `x` gets a shape. It reaches `a` and `b` going forward, and `y` and `w` only by going
  // back from the outputs.
  Graph result = zorbel::pass::InferShape(graph, {TShape{2, 3}});
  EXPECT_EQ(Shapes(result), "(2,3)(2,3)(2,3)(2,3)(2,3)");
  EXPECT_EQ(NumUnknown(result), 0U);
  EXPECT_EQ(result.attrs.count("shape_inputs"), 0U);

  // A 0 is an unknown dimension. `x` brings the 3 and the dictionary of `w` brings the 2; they
  // meet at `b` as (2,3), which then completes all the others.
  result = zorbel::pass::InferShape(graph, {TShape{0, 3}}, "__shape__");
  EXPECT_EQ(Shapes(result), "(2,3)(2,3)(2,3)(2,3)(2,3)");

  Graph from_output = graph;
  // The list has one shape per entry and only that of `b` is known, so everything else has to be
  // inferred backwards.
  from_output.SetAttr("shape", std::vector<TShape>{{}, {}, {}, {}, {4}});
  EXPECT_EQ(Shapes(zorbel::pass::InferShape(from_output, {})), "(4,)(4,)(4,)(4,)(4,)");

  // Without a key the "__shape__" of `w` is not read, so all five entries stay unknown.
  result = zorbel::pass::InferShape(graph, {});
  EXPECT_EQ(Shapes(result), "()()()()()");
  EXPECT_EQ(NumUnknown(result), 5U);
}

TEST(InferShapePass, GivesGradientsTheShapesOfTheirForwardNode) {
  const NodeEntry x = Var("x"), y = Var("y"), g = Var("g");
  const NodeEntry product = Apply("_pass_mul", "p", {x, y});
  const auto backward = [&](std::vector<NodeEntry> inputs) {
    const NodeEntry gradient = Apply("_backward_pass_mul", "d", std::move(inputs));
    // The control dependency is how a backward node names its forward node. The handle is const,
    // but the node behind it can still be changed.
    gradient.node->control_deps = {product.node};
    return gradient;
  };
  const NodeEntry gradient = backward({g, x, y});
  const Graph result = zorbel::pass::InferShape(MakeGraph({product, gradient}), {TShape{2, 3}});
  // The entries are x, y, p, g and the two outputs of the gradient. `g` takes the shape of the
  // product, and the two outputs take those of x and y.
  EXPECT_EQ(Shapes(result), "(2,3)(2,3)(2,3)(2,3)(2,3)(2,3)");

  // Kernels of backward operators rely on these shapes, even if somebody made the node by hand.
  const NodeEntry other = Var("other");
  const auto infer = [&](const NodeEntry& node) {
    return ErrorOf([&] {
      // The third shape belongs to the third variable met, which is `other` or `g`, since x and y
      // are reached first through the product.
      zorbel::pass::InferShape(MakeGraph({product, node}), {TShape{2, 3}, TShape{2, 3}, TShape{9}});
    });
  };
  EXPECT_THAT(infer(backward({other, x, y})), HasSubstr("((9,) vs. (2,3)) Backward shape"));
  // `g` has the shape (9,) here as well, but the expected message is about the missing input `y`.
  EXPECT_THAT(infer(backward({g, x})), HasSubstr("has other inputs than the gradient of \"p\""));
  gradient.node->control_deps.clear();
  EXPECT_THAT(infer(gradient), HasSubstr("BackwardOp need to have control_deps to its forward op"));
  // An addition is a forward node whose operator does not lead to this gradient, so having some
  // control dependency is not enough.
  gradient.node->control_deps = {Apply("_pass_add", "s", {x, y}).node};
  EXPECT_THAT(infer(gradient), HasSubstr("Node \"s\" has no gradient for its input 0"));
}

TEST(InferShapePass, RefusesWhatDoesNotFit) {
  const NodeEntry x = Var("x"), y = Var("y"), z = Var("z"), w = Var("w");
  const NodeEntry sum = Apply("_pass_add", "sum", {x, y});
  const auto infer = [](const Graph& graph, const std::vector<TShape>& shapes) {
    return ErrorOf([&] { zorbel::pass::InferShape(graph, shapes, "__shape__"); });
  };
  EXPECT_THAT(infer(MakeGraph({sum}), {{2}, {3}}), HasSubstr("Error in operator sum: "));
  EXPECT_THAT(infer(MakeGraph({sum}), {{2}, {2}, {2}}),
              HasSubstr("(3 vs. 2) More provided shapes than number of arguments."));
  Graph graph = MakeGraph({sum});
  // One value for the three entries x, y and sum.
  graph.SetAttr("shape", std::vector<TShape>(1));
  EXPECT_THAT(infer(graph, {}), HasSubstr("must have one value for each node entry"));
  x.node->attrs.dict["__shape__"] = "[]";
  EXPECT_THAT(infer(MakeGraph({sum}), {}), HasSubstr("Invalid attribute"));

  // The neighbours of "copy" complete its shapes, which then differ.
  const NodeEntry copy = Apply("_pass_split", "copy", {z});
  // Variables are met in the order z, y, w, so z is (0,4), y is (10,4) and w is (3,4). Through `a`
  // the output of `copy` becomes (10,4), while through `b` its input becomes (3,4).
  const NodeEntry a = Apply("_pass_add", "a", {copy, y});
  const NodeEntry b = Apply("_pass_add", "b", {z, w});
  EXPECT_THAT(infer(MakeGraph({a, b}), {{0, 4}, {10, 4}, {3, 4}}),
              HasSubstr("Error in operator copy: "));
}

TEST(InferTypePass, SpreadsOneTypeOverOperatorsThatSayNothing) {
  const NodeEntry x = Var("x"), y = Var("y");
  x.node->attrs.dict["__dtype__"] = "1";
  const NodeEntry sum = Apply("_pass_add", "sum", {x, y});
  // The type 1 of `x` goes forward to `sum` and back from there to `y`, although neither operator
  // nor variable declares a rule for it.
  const Graph result = zorbel::pass::InferType(MakeGraph({sum}), {}, "__dtype__");
  EXPECT_EQ(result.GetAttr<std::vector<int>>("dtype"), (std::vector<int>{1, 1, 1}));
  EXPECT_EQ(result.GetAttr<uint64_t>("dtype_num_unknown_nodes"), 0U);
  // The same graph without the key: the "__dtype__" of `x` is ignored and all three entries remain
  // unknown.
  const Graph unknown = zorbel::pass::InferType(MakeGraph({sum}), {});
  EXPECT_EQ(unknown.GetAttr<uint64_t>("dtype_num_unknown_nodes"), 3U);
}
