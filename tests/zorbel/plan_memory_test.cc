/*
 * Checks which storage block the memory planner gives to each entry, how many bytes that takes in
 * total and how environment variables change it. Graphs are built with chosen element counts,
 * planned, and read through attributes such as "storage_id". Entries are numbered in the order of
 * the nodes, so each expected list reads along the computation. A block can be used again once the
 * last reader of its entry is done, and an operator may also overwrite an input in place.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zorbel/pass.h>
#include <zorbel/tuple.h>

#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "testing.h"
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

using Ints = std::vector<int>;

/*! \brief A graph whose entries have these numbers of elements; 0 stands for an unknown shape. */
Graph WithSizes(std::vector<NodeEntry> outputs, const std::vector<uint32_t>& sizes) {
  Graph graph = MakeGraph(std::move(outputs));
  std::vector<TShape> shapes;
  for (uint32_t size : sizes) shapes.push_back(size == 0 ? TShape() : TShape{size});
  graph.SetAttr("shape", shapes);
  // All entries share type 0, which takes four bytes per element in the totals below.
  graph.SetAttr("dtype", Ints(sizes.size(), 0));
  return graph;
}

Graph Plan(const Graph& graph) { return zorbel::ApplyPass(graph, "PlanMemory"); }
Ints Storage(const Graph& graph) { return Plan(graph).GetAttr<Ints>("storage_id"); }
uint64_t Bytes(const Graph& graph) {
  return Plan(graph).GetAttr<uint64_t>("storage_allocated_bytes");
}

/*! \brief x and a chain of nodes that square it again and again. */
Graph Chain(const std::vector<uint32_t>& sizes) {
  NodeEntry entry = Var("x");
  // The first size is that of `x`, so n sizes make n - 1 nodes. Each entry is read by the next
  // node alone.
  for (size_t i = 1; i < sizes.size(); ++i) entry = Apply("_pass_mul", "", {entry, entry});
  return WithSizes({entry}, sizes);
}

}  // namespace

TEST(PlanMemoryPass, ReusesTheBlocksOfEntriesThatNobodyReadsAnyMore) {
  const Graph chain = Chain({100, 100, 100, 100, 100});
  // `x` is a variable and gets no block. An entry needs a block other than its input's, but the
  // one before the input is free again, so two blocks alternate: 2 * 100 * 4 = 800 bytes.
  EXPECT_EQ(Storage(chain), (Ints{-1, 0, 1, 0, 1}));
  EXPECT_EQ(Bytes(chain), 800U);
  // The block of 10 is too small to grow to 1000; that of 100 is not.
  EXPECT_EQ(Storage(Chain({10, 10, 1000, 1000, 100})), (Ints{-1, 0, 1, 2, 1}));
  EXPECT_EQ(Storage(Chain({1, 100, 1, 1000})), (Ints{-1, 0, 1, 0}));

  Graph split = WithSizes({Apply("_pass_split", "", {Var("x")})}, {5, 5, 0});
  // The output of unknown shape has no block and is counted as not allocated; the variable also
  // has -1 but is not counted.
  EXPECT_EQ(Storage(split), (Ints{-1, 0, -1}));
  EXPECT_EQ(Plan(split).GetAttr<uint64_t>("storage_num_not_allocated"), 1U);
  // Now only output 1 is used. The unread output 0 is marked with -2 in the list of in-place
  // indices.
  split = WithSizes({Output(split.outputs[0], 1)}, {5, 5, 5});
  EXPECT_EQ(Plan(split).GetAttr<Ints>("storage_inplace_index"), (Ints{-1, -2, -1}));
}

TEST(PlanMemoryPass, OverwritesInputsInPlace) {
  const NodeEntry x = Var("x"), y = Var("y");
  const NodeEntry a = Apply("_pass_mul", "a", {x, x});
  const NodeEntry b = Apply("_pass_mul", "b", {y, y});
  const NodeEntry sum = Apply("_pass_add", "sum", {a, b});
  const NodeEntry last = Apply("_pass_add", "last", {sum, a});
  // Entries: x, a, y, b, sum, last. `a` is still to be read when `sum` is computed.
  Graph graph = WithSizes({last}, {5, 5, 5, 5, 5, 5});
  // `sum` cannot overwrite `a`, which `last` still reads, so it takes block 1 from `b`. `last`
  // then overwrites `sum`. The in-place indices 1 and 0 are the positions of those inputs.
  EXPECT_EQ(Storage(graph), (Ints{-1, 0, -1, 1, 1, 1}));
  EXPECT_EQ(Plan(graph).GetAttr<Ints>("storage_inplace_index"), (Ints{-1, -1, -1, -1, 1, 0}));
  // `sum` has another type than `b` now and needs a new block, but `last` has the type of `sum`
  // and still overwrites it.
  graph.SetAttr("dtype", Ints{0, 0, 0, 0, 1, 1});
  EXPECT_EQ(Storage(graph), (Ints{-1, 0, -1, 1, 2, 2}));
  graph.SetAttr("dtype", Ints(6, 0));
  // -1 leaves the choice to the planner, while -2 is kept as given. `sum` overwrites `b` in place
  // and so inherits its -2, and `last` inherits it from `sum`.
  graph.SetAttr("storage", Ints{-2, -1, -2, -2, -1, -1});
  EXPECT_EQ(Storage(graph), (Ints{-2, 0, -2, -2, -2, -2}));
  EXPECT_EQ(Plan(graph).attrs.count("storage"), 0U);
}

TEST(PlanMemoryPass, KeepsToTheSettingsOfTheEnvironment) {
  const Graph chain = Chain({1, 100, 10, 10, 100});
  {
    // A range of 0 turns reuse off, and the search must not turn it on again. The settings last
    // until the end of their block.
    const Environment range("ZORBEL_EXEC_MATCH_RANGE", "0");
    EXPECT_EQ(Storage(chain), (Ints{-1, 0, 1, 2, 3}));
    const Environment search("ZORBEL_AUTO_SEARCH_MATCH_RANGE", "true");
    EXPECT_EQ(Storage(chain), (Ints{-1, 0, 1, 2, 3}));
  }
  // The third node takes the block of 100 for its 10 elements, so the last has to grow the block
  // of 10 to 100: 200 elements or 800 bytes.
  EXPECT_EQ(Bytes(chain), 800U);
  {
    const Environment search("ZORBEL_AUTO_SEARCH_MATCH_RANGE", "true");
    // The search finds a plan in which the third node gets its own block of 10 and the last one
    // takes the block of 100: 100 + 10 + 10 = 120 elements or 480 bytes.
    EXPECT_EQ(Bytes(chain), 480U);
  }
  {
    const Environment range("ZORBEL_EXEC_MATCH_RANGE", "-1");
    EXPECT_THAT(ErrorOf([&] { Plan(chain); }), HasSubstr("Parameter ZORBEL_EXEC_MATCH_RANGE"));
  }
  // Two chains side by side: the blocks of one colour stay with it.
  const NodeEntry x = Var("x");
  const auto square = [](const NodeEntry& e) { return Apply("_pass_mul", "", {e, e}); };
  const NodeEntry longer = square(square(square(x)));
  const Graph graph = WithSizes({longer, square(square(x))}, {5, 5, 5, 5, 5, 5});
  // The shorter chain starts with block 1, free since the end of the longer one. Block 0 holds an
  // output and stays taken, so the last entry needs block 2.
  EXPECT_EQ(Storage(graph), (Ints{-1, 0, 1, 0, 1, 2}));
  const Environment colours("ZORBEL_EXEC_NUM_TEMP", "2");
  // With two colours the chains are told apart and the shorter one may not take block 1.
  EXPECT_EQ(Storage(graph), (Ints{-1, 0, 1, 0, 2, 3}));
}

TEST(PlanMemoryPass, RefusesListsOfTheWrongLength) {
  const Graph chain = Chain({5, 5, 5});
  // The chain has three nodes and three entries. The last list has the right length, but it holds
  // a 0, which is not accepted as a given storage.
  const struct {
    const char* name;
    Ints value;
  } cases[] = {{"dtype", {0}}, {"device", {0}}, {"storage", {-1}}, {"storage", {-1, 0, -1}}};
  for (const auto& c : cases) {
    Graph graph = chain;
    graph.SetAttr(c.name, c.value);
    EXPECT_THAT(ErrorOf([&] { Plan(graph); }), HasSubstr("\"" + std::string(c.name) + "\" m"));
  }
  Graph graph = chain;
  graph.SetAttr("shape", std::vector<TShape>(1));
  EXPECT_THAT(ErrorOf([&] { Plan(graph); }), HasSubstr("\"shape\" must have one value"));
}
