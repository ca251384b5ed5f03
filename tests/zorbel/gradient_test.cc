/*
 * Builds small graphs out of the `_pass_` operators, runs the gradient pass on them and checks the
 * result. Most results are compared as text, in which a call such as dmul(g0, x, y)[1] shows the
 * operator, its inputs and the output taken. Where it matters which node is used, the tests follow
 * the inputs and compare pointers or names instead. The local Gradient supplies the head gradients
 * and passes Sum as the function that adds several gradients of one entry.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zorbel/op.h>
#include <zorbel/pass.h>
#include <zorbel/pass_functions.h>

#include <string>
#include <vector>

#include "zorbel/test_graph.h"

using test_graph::Apply;
using test_graph::ErrorOf;
using test_graph::MakeGraph;
using test_graph::Text;
using test_graph::Var;
using testing::HasSubstr;
using zorbel::NodeEntry;

namespace {

/*! \brief Sums with `_pass_add` nodes, and makes variables "zero" where there is nothing to sum. */
NodeEntry Sum(std::vector<NodeEntry>&& gradients) {
  if (gradients.empty()) return Var("zero");
  // A single gradient is passed on without a node, so "g0" is expected in places rather than
  // "add(g0)".
  if (gradients.size() == 1) return gradients[0];
  return Apply("_pass_add", "sum", std::move(gradients));
}

// The head gradient of ys[i] is a variable named "g" and i, so the text shows which head a term
// comes from. The results are in the order of `xs`.
std::string Gradient(std::vector<NodeEntry> ys, const std::vector<NodeEntry>& xs) {
  std::vector<NodeEntry> out_grads;
  for (size_t i = 0; i < ys.size(); ++i) out_grads.push_back(Var("g" + std::to_string(i)));
  return Text(zorbel::pass::Gradient(MakeGraph(ys), ys, xs, out_grads, Sum).outputs);
}

// What the pass sums with if it is given no function.
ZORBEL_REGISTER_OP("__ewise_sum__").set_num_inputs(zorbel::Op::kAnyNumber);
ZORBEL_REGISTER_OP("__zero__").set_num_inputs(0);

}  // namespace

TEST(GradientPass, FollowsTheChainRule) {
  const NodeEntry x = Var("x"), y = Var("y"), z = Var("z");
  const NodeEntry product = Apply("_pass_mul", "p", {x, y});
  const NodeEntry sum = Apply("_pass_add", "s", {product, x});
  // For x * y + x, y is reached through the product alone, while x gets g0 directly and a second
  // term through the product. Asking for x twice gives its gradient twice.
  EXPECT_EQ(Gradient({sum}, {y, x, x}),
            "dmul(g0, x, y)[1], add(g0, dmul(g0, x, y)[0]), "
            "add(g0, dmul(g0, x, y)[0])");
  // The product is a head itself and also an input of the sum, so its own g1 and the g0 from the
  // sum are added before dmul uses them.
  EXPECT_EQ(Gradient({sum, product}, {y}), "dmul(add(g1, g0), x, y)[1]");
  EXPECT_EQ(Gradient({sum, sum}, {product}), "add(g0, g1)");
  // z does not depend on x and adds nothing, so x has just its own head gradient.
  EXPECT_EQ(Gradient({x, z}, {x}), "g0");
  EXPECT_EQ(Gradient({sum}, {}), "");
  const NodeEntry split = Apply("_pass_split", "split", {});
  // The head is output 0 of the node, so no gradient reaches output 1 and Sum gets an empty list.
  EXPECT_EQ(Gradient({split}, {test_graph::Output(split, 1)}), "zero");
}

TEST(GradientPass, SumsWithOperatorsOfItsOwn) {
  const NodeEntry x = Var("x"), unused = Apply("_pass_split", "split", {});
  const NodeEntry sum = Apply("_pass_add", "s", {x, x});
  const auto gradient = [](const NodeEntry& y, const NodeEntry& of) {
    // No summing function is passed here, so the pass falls back on the two operators registered
    // above.
    return zorbel::pass::Gradient(MakeGraph({y}), {y}, {of}, {Var("g")}).outputs[0];
  };
  const NodeEntry of_x = gradient(sum, x), none = gradient(unused, test_graph::Output(unused, 1));
  EXPECT_EQ(of_x.node->attrs.op->name, "__ewise_sum__");
  // x is used twice by the sum, so there are two terms to add.
  EXPECT_EQ(Text({of_x.node->inputs}), "g, g");
  EXPECT_EQ(none.node->attrs.op->name, "__zero__");
  EXPECT_EQ(Text({gradient(sum, sum)}), "g");
}

TEST(GradientPass, MirrorsTheNodesThatAreComputedAgain) {
  const NodeEntry x = Var("x");
  const NodeEntry inner = Apply("_pass_mul", "inner", {x, x});
  const NodeEntry outer = Apply("_pass_mul", "outer", {inner, x});
  const NodeEntry kept = Apply("_pass_mul", "kept", {outer, x});
  // The head gradient itself reads `outer`, which lets the end of the test check that the pass
  // does not redirect nodes of the caller.
  const NodeEntry head = Apply("_pass_add", "head", {Var("g"), outer});
  // Says which nodes may be computed again: `inner` and `outer`, but not `kept` or a variable.
  const auto mirror = [](const zorbel::Node& node) {
    return !node.is_variable() && node.attrs.name != "kept";
  };
  const auto gradient = [&](const NodeEntry& of) {
    return zorbel::pass::Gradient(MakeGraph({kept}), {kept}, {of}, {head}, Sum, mirror).outputs[0];
  };
  const NodeEntry of_inner = gradient(inner), last = gradient(outer);
  // Input 0 of a dmul node is the gradient coming in, and inputs 1 and 2 are the factors. Here the
  // factors are the copy of `inner` and x itself, as variables are not copied.
  const zorbel::Node& of_outer = *of_inner.node;
  EXPECT_EQ(of_outer.control_deps[0]->attrs.name, "outer_mirror");
  EXPECT_EQ(of_outer.inputs[1].node->attrs.name, "inner_mirror");
  EXPECT_EQ(of_outer.inputs[2].node, x.node);
  const zorbel::Node& of_kept = *of_outer.inputs[0].node;
  // `kept` has no copy, so its gradient depends on the original node but reads the copy of
  // `outer`.
  EXPECT_EQ(of_kept.control_deps[0], kept.node);
  EXPECT_EQ(of_kept.inputs[1].node->attrs.name, "outer_mirror");
  // Nothing is computed again for a gradient that could read the original.
  EXPECT_EQ(last.node->inputs[1].node, outer.node);
  // What the caller has made stays as it is.
  EXPECT_EQ(kept.node->inputs[0].node, outer.node);
  EXPECT_EQ(head.node->inputs[1].node, outer.node);
}

TEST(GradientPass, RefusesWhatHasNoGradient) {
  const NodeEntry x = Var("x"), y = Var("y");
  const NodeEntry sum = Apply("_pass_add", "s", {x, x});
  EXPECT_THAT(ErrorOf([&] { Gradient({sum}, {y}); }),
              HasSubstr("No head of the gradient depends on node \"y\""));
  // A variable has one output, so index 1 is past the end.
  EXPECT_THAT(ErrorOf([&] { Gradient({sum}, {test_graph::Output(x, 1)}); }),
              HasSubstr("Node \"x\" has no such output"));
  // Here the path to x leads through the split node, so its gradient function is needed. In the
  // earlier tests the node had no inputs, and the lack of one did not matter.
  EXPECT_THAT(ErrorOf([&] { Gradient({Apply("_pass_split", "split", {x})}, {x}); }),
              HasSubstr("Attribute FGradient has not been registered for Operator _pass_split"));
  // One head and no head gradient: the two lists must have the same length.
  EXPECT_THAT(ErrorOf([&] { zorbel::pass::Gradient(MakeGraph({sum}), {sum}, {x}, {}); }),
              HasSubstr("(1 vs. 0)"));
  // Run by name, the pass takes its arguments from graph attributes, and none are set here.
  EXPECT_THAT(ErrorOf([&] { zorbel::ApplyPass(MakeGraph({sum}), "Gradient"); }),
              HasSubstr("grad_ys is required by pass Gradient"));
}
