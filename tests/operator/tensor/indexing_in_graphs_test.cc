// What the tables of the indexing operators cannot show: shapes that are known late, outputs that
// are added or never read, and gradients whose inputs are not what the forward pass left.
#include <zorbel/pass_functions.h>

#include <cmath>

#include "executor/bind.h"
#include "testing.h"

namespace quorvel {
namespace {

using testing::ElementsAre;
using vexil::kFloat32;
using vexil::kInt32;
using zorbel::Symbol;

Symbol Var(const std::string& name) { return Symbol::CreateVariable(name); }

/*! \brief The shape that inference finds for the first output, from those of the variables. */
TShape OutputShape(const Symbol& symbol, const Shapes& inputs) {
  zorbel::Graph graph;
  graph.outputs = symbol.outputs;
  graph = zorbel::pass::InferShape(std::move(graph), inputs);
  const zorbel::IndexedGraph& idx = graph.indexed_graph();
  // Inference stores a shape for each entry of the graph, variables and intermediate results
  // included, so the output has to be looked up through its entry id.
  return graph.GetAttr<Shapes>("shape")[idx.entry_id(idx.output_entries()[0])];
}

// An empty shape is wholly unknown and an extent of 0 is an unknown extent, so an operator must
// leave its output open at first and settle it once x is known. For take with x as both array and
// indices, x = (2,3) replaces the first axis by the index shape, giving (2,3,3); repeat without an
// axis flattens six elements into 12.
TEST(Indexing, WaitsForShapesThatALaterNodeReveals) {
  const Symbol x = Var("x");
  const struct {
    Symbol symbol;
    TShape first, expected;
  } cases[] = {
      {Apply("one_hot", {x}, "", {{"depth", "4"}}), {}, {2, 3, 4}},
      {Apply("take", {x, x}), {}, {2, 3, 3}},
      {Apply("repeat", {x}, "", {{"repeats", "2"}}), {}, {12}},
      {Apply("repeat", {x}, "", {{"repeats", "2"}, {"axis", "1"}}), {}, {2, 6}},
      {Apply("tile", {x}, "", {{"reps", "(2,2)"}}), {2, 0}, {4, 6}},
      {Apply("sort", {x}, "", {{"axis", "None"}}), {}, {6}},
      {Apply("sort", {x}), {2, 0}, {2, 3}},
      {Apply("slice", {x}, "", {{"begin", "(1,1)"}, {"end", "()"}}), {2, 0}, {1, 2}},
      {Apply("slice_axis", {x}, "", {{"axis", "1"}, {"begin", "1"}, {"end", "3"}}), {2, 0}, {2, 2}},
      {Apply("_crop_assign_scalar", {x}, "", {{"begin", "(0,0)"}, {"end", "(1,2)"}}),
       {2, 0},
       {2, 3}},
      {Apply("batch_take", {x, Apply("argmax_channel", {x})}), {2, 0}, {2}},
      {Apply("where", {Apply("argmax_channel", {x}), x, x}), {0, 3}, {2, 3}},
  };
  for (const auto& c : cases) {
    // The sum with y, whose shape is (2,3), fixes x after c.symbol has already been visited, so
    // inference has to return to that node. Keeping c.symbol first makes it the output that
    // OutputShape reads and puts x before y among the variables, as the list of shapes expects.
    const Symbol group = Symbol::CreateGroup({c.symbol, x + Var("y")});
    EXPECT_EQ(OutputShape(group, {c.first, {2, 3}}), c.expected) << &c - cases;
  }
}

TEST(Indexing, RefusesInInferenceWhatWouldFailToRun) {
  const Symbol x = Var("x");
  // With x unknown there is nothing to refuse yet, and the output stays unknown with ndim 0.
  EXPECT_EQ(OutputShape(Apply("take", {x, Var("i")}), {{}, {2}}).ndim(), 0u);
  EXPECT_ERROR(OutputShape(Apply("take", {x, x}), {{2}}), "at least 2");
  // argsort returns positions, which its output type must hold exactly, and float32 is exact for
  // whole numbers up to 2^24. sort returns values, so it accepts the same length.
  EXPECT_ERROR(OutputShape(Apply("argsort", {x}), {{(1 << 24) + 1}}), "cannot hold the positions");
  EXPECT_EQ(OutputShape(Apply("sort", {x}), {{(1 << 24) + 1}}).Size(), (1u << 24) + 1);
  // Three repeated axes alternate with the three axes of x, which leaves more separate axes than
  // the gradient can reduce.
  EXPECT_ERROR(OutputShape(Apply("tile", {x}, "", {{"reps", "(2,2,2)"}}), {{2, 2, 2}}),
               "Too many reduction axes from ");
  EXPECT_ERROR(OutputShape(Apply("reverse", {x}, "", {{"axis", "1"}}), {{2}}), "no axis 1");
}

// Each operator runs alone first and then as a summand, and the second result must exceed the
// first by the ones that exp(zeros) contributes. argmax over axis 0 of the rows 4 1 and 2 3 gives
// 0 1 alone and must give 1 2 in the sum; an operator that overwrote its output would still give 0
// 1.
TEST(Indexing, AddsOutputsWhereAsked) {
  const Symbol x = Var("x"), i = Var("i");
  const Symbol symbols[] = {
      Apply("take", {x, Apply("argmax", {x}, "", {{"axis", "1"}})}),
      Apply("one_hot", {i}, "", {{"depth", "2"}, {"off_value", "2"}}),
      Apply("pick", {x, i}, "", {{"axis", "1"}}),
      Apply("argmax", {x}, "", {{"axis", "0"}}),
      Apply("topk", {x}, "", {{"ret_typ", "mask"}}),
      Apply("sort", {x}, "", {{"axis", "0"}}),
      Apply("slice", {x}, "", {{"begin", "(0,1)"}, {"end", "()"}}),
      Apply("_crop_assign_scalar", {x}, "",
            {{"scalar", "9"}, {"begin", "(0,1)"}, {"end", "(1,2)"}}),
      Apply("repeat", {x}, "", {{"repeats", "2"}}),
  };
  const Bound::Arrays inputs = {{"x", MakeArray({2, 2}, {4, 1, 2, 3}, kFloat32)},
                                {"i", MakeArray({2}, {1, 0}, kInt32)}};
  for (const Symbol& symbol : symbols) {
    const Bound alone(symbol, inputs, {kNullOp});
    alone.executor->Forward(false);
    std::vector<double> expected = Read(alone.executor->outputs()[0]);
    for (double& value : expected) value += 1;
    // The second summand is added into the memory of the first.
    Bound::Arrays more = inputs;
    // The extra input takes its shape from the output just computed, as the shapes differ among
    // the symbols.
    more["zeros"] = MakeArray(alone.executor->outputs()[0].shape(), {0}, kFloat32);
    const Bound sum(Apply("_copy", {Apply("_grad_add", {Apply("exp", {Var("zeros")}), symbol})}),
                    more, {kNullOp});
    sum.executor->Forward(false);
    EXPECT_EQ(Read(sum.executor->outputs()[0]), expected) << &symbol - symbols;
  }
}

TEST(Indexing, ComputesOutputsBesideOnesThatNobodyReads) {
  const Symbol both = Apply("topk", {Var("x")}, "", {{"k", "2"}, {"ret_typ", "both"}});
  // Each pass binds one of the two outputs and leaves the other unread. The two largest of 5 7 6
  // are 7 and 6 at positions 1 and 2, so the gradient of the values is 0 1 1. For the positions, 1
  // - read turns it into zeros, as they pass no gradient on.
  for (size_t read : {0, 1}) {
    const Bound bound(both[read], {{"x", MakeArray({3}, {5, 7, 6}, kFloat32)}});
    bound.Train();
    EXPECT_THAT(Read(bound.executor->outputs()[0]),
                read == 0 ? ElementsAre(7, 6) : ElementsAre(1, 2));
    EXPECT_THAT(Read(bound.gradients.at("x")), ElementsAre(0, 1 - read, 1 - read));
  }
}

TEST(Indexing, ChecksThePositionsOfGradients) {
  for (double position : {1e6, -1.0, 0.5, double{NAN}}) {
    const Bound bound(Apply("topk", {Var("x")}, "", {{"ret_typ", "both"}}),
                      {{"x", MakeArray({3}, {5, 7, 6}, kFloat32)}});
    bound.executor->Forward(true);
    // Overwriting the positions between the two passes shows that the backward pass reads them
    // from the output and has to check them: 1e6 and -1 lie outside the axis, 0.5 falls between
    // two elements, and NaN compares false with any bound.
    Write(bound.executor->outputs()[1], {position});
    bound.executor->Backward({MakeArray({1}, {1}, kFloat32), MakeArray({1}, {1}, kFloat32)});
    // The error surfaces when the gradient is read, not from the call of Backward.
    EXPECT_ERROR(Read(bound.gradients.at("x")), "is no position along an axis of 3 elements");
  }
}

TEST(Indexing, ChecksTheIndicesOfGradients) {
  // BlockGrad stops the gradient into the indices, which leaves index 5 against rows 0 to 4 as the
  // one thing to refuse. The second binding turns this round: index 0 is valid, but i now asks for
  // a gradient.
  const Symbol take = Apply("take", {Var("x"), Apply("BlockGrad", {Var("i")})});
  const Bound::Arrays inputs = {{"x", MakeArray({5, 1}, {1})}, {"i", MakeArray({1}, {5})}};
  const Bound bound(take, inputs);
  bound.Train();
  EXPECT_ERROR(Read(bound.gradients.at("x")), "take: index 5 is outside an array of 5 rows");

  const Bound of_indices(Apply("take", {Var("x"), Var("i")}),
                         {{"x", inputs.at("x")}, {"i", MakeArray({1}, {0})}});
  of_indices.Train();
  EXPECT_ERROR(Read(of_indices.gradients.at("i")), "doesn't support gradient into index");
}

// A saved graph may give the node of a gradient other parameters than its forward node has.
TEST(Indexing, RefusesGradientsThatDoNotFitTheirForwardNode) {
  const struct {
    std::string op;
    Symbol::Dict forward, backward;
    const char* error;
  } cases[] = {
      {"slice", {{"begin", "0"}, {"end", "2"}}, {{"begin", "3"}, {"end", "4"}}, "out of range"},
      {"slice_axis",
       {{"axis", "0"}, {"begin", "0"}, {"end", "2"}},
       {{"axis", "0"}, {"begin", "0"}, {"end", "4"}},
       "do not match total elements"},
      {"repeat", {{"repeats", "2"}}, {{"repeats", "1000"}}, "Shape size mismatch"},
      {"tile", {{"reps", "2"}}, {{"reps", "1000"}}, "Shape size mismatch"},
      {"reverse", {{"axis", "0"}}, {{"axis", "3"}}, "no axis 3"},
  };
  for (const auto& c : cases) {
    const Symbol forward = Apply(c.op, {Var("x")}, "", c.forward);
    const Symbol backward = Apply("_backward_" + c.op, {forward}, "", c.backward);
    // The control dependency ties the gradient to its forward node. Such a graph can still be
    // bound, and the mismatch shows when it runs: repeat makes 8 elements out of 4, while a
    // gradient with repeats=1000 needs 4000.
    backward.outputs[0].node->control_deps = {forward.outputs[0].node};
    const Bound bound(backward, {{"x", MakeArray({4}, {1})}}, {kNullOp});
    bound.executor->Forward(false);
    EXPECT_ERROR(Read(bound.executor->outputs()[0]), c.error) << c.op;
  }

  const Symbol x = Var("x"), backward = Apply("_backward_where", {Var("large"), x});
  // Here inference itself has to refuse: the incoming gradient has 4096 elements, but the forward
  // node named by the control dependency yields 4.
  backward.outputs[0].node->control_deps = {Apply("where", {x, x, x}).outputs[0].node};
  EXPECT_ERROR(OutputShape(backward, {{4096}, {4}}), "inconsistent with the forward shape");
}

}  // namespace
}  // namespace quorvel
