/*
 * Checks that the "OrderMutation" pass turns the versions on variable entries into control
 * dependencies. A version counts the writes a reader wants to have seen, and a writer carries the
 * version that it produces. A graph with writes comes back with new nodes where needed, and one
 * without writes comes back unchanged.
 */
#include <gtest/gtest.h>
#include <zorbel/pass.h>

#include <set>
#include <string>
#include <vector>

#include "zorbel/test_graph.h"

using test_graph::Apply;
using test_graph::MakeGraph;
using test_graph::Var;
using zorbel::NodeEntry;

namespace {

/*! \brief The same variable after so many writes. */
NodeEntry After(const NodeEntry& variable, uint32_t version) { return {variable.node, 0, version}; }

std::set<std::string> WaitsFor(const NodeEntry& entry) {
  // A set, so neither the order nor repeated dependencies matter to the comparison.
  std::set<std::string> names;
  for (const zorbel::NodePtr& node : entry.node->control_deps) names.insert(node->attrs.name);
  return names;
}

}  // namespace

TEST(OrderMutationPass, OrdersReadsAndWritesOfAVariable) {
  const NodeEntry v = Var("v"), x = Var("x");
  const NodeEntry a = Apply("_pass_add", "a", {v, x});
  const NodeEntry b = Apply("_pass_add", "b", {v, x});
  // `write1` produces version 1 and also reads version 0, so it is both the writer and one of the
  // readers it would have to wait for.
  const NodeEntry write1 = Apply("_pass_update", "write1", {After(v, 1), v});
  const NodeEntry c = Apply("_pass_add", "c", {After(v, 1), x});
  const NodeEntry write2 = Apply("_pass_update", "write2", {After(v, 2), x});
  const NodeEntry write3 = Apply("_pass_update", "write3", {After(v, 3), x});
  const NodeEntry reader = Apply("_pass_add", "reader", {write3, x});
  // The outputs are listed roughly in reverse of the order in which they must run, so the pass has
  // to go by the versions and not by the position of nodes.
  zorbel::Graph graph = MakeGraph({write3, write2, c, write1, b, a, reader});
  graph.SetAttr("note", 1);
  const zorbel::Graph ordered = zorbel::ApplyPass(graph, "OrderMutation");

  using Names = std::set<std::string>;
  // Nobody reads version 2, so `write3` waits for the previous write itself.
  EXPECT_EQ(WaitsFor(ordered.outputs[0]), Names{"write2"});
  // `c` reads version 1 and waits for `write1`, so waiting for `c` covers that write as well.
  EXPECT_EQ(WaitsFor(ordered.outputs[1]), Names{"c"});
  EXPECT_EQ(WaitsFor(ordered.outputs[2]), Names{"write1"});
  EXPECT_EQ(WaitsFor(ordered.outputs[3]), (Names{"a", "b"})) << "but not for itself";
  EXPECT_EQ(ordered.outputs[4].node, b.node) << "nodes before the first write are shared";
  // `write3` was replaced by a new node, and whoever reads it must point to the new one.
  EXPECT_EQ(ordered.outputs[6].node->inputs[0].node, ordered.outputs[0].node);
  EXPECT_TRUE(WaitsFor(write1).empty()) << "the source stays as it was";
  // The attribute "note" is not carried over to the rebuilt graph, unlike in the next test.
  EXPECT_TRUE(ordered.attrs.empty());
}

TEST(OrderMutationPass, LeavesGraphsWithoutWritesAlone) {
  const NodeEntry v = Var("v");
  zorbel::Graph graph = MakeGraph({Apply("_pass_add", "a", {v, v})});
  graph.SetAttr("note", 1);
  const zorbel::Graph same = zorbel::ApplyPass(graph, "OrderMutation");
  EXPECT_EQ(same.outputs[0].node, graph.outputs[0].node);
  EXPECT_EQ(same.GetAttr<int>("note"), 1);
}
