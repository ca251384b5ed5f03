/*
 * Builds small graphs by hand from one registered operator and variables, then checks how they are
 * indexed, how attributes are shared between graph copies and how nodes are released. Indexing
 * walks from the outputs to the dependencies and numbers nodes and their outputs, so the expected
 * numbers follow from the order of inputs and control dependencies. Nodes are reference counted,
 * which is why tests that form cycles must break them again and why a long chain is a case of its
 * own.
 */
#include <gtest/gtest.h>
#include <pthread.h>
#include <zorbel/graph.h>
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>

#include <string>
#include <utility>
#include <vector>

using namespace zorbel;

// Two outputs with one visible make the count of entries differ from the count of nodes. Only a
// node named "writer" mutates an input, namely input 1, so the name given to a node selects its
// behaviour.
ZORBEL_REGISTER_OP("_test_graph_op")
    .set_num_inputs(Op::kAnyNumber)
    .set_num_outputs(2)
    .set_attr<FNumVisibleOutputs>("FNumVisibleOutputs", [](const NodeAttrs&) { return 1; })
    .set_attr<FMutateInputs>("FMutateInputs", [](const NodeAttrs& attrs) {
      return attrs.name == "writer" ? std::vector<uint32_t>{1} : std::vector<uint32_t>{};
    });

namespace {

NodePtr MakeNode(const std::string& name, std::vector<NodeEntry> inputs,
                 std::vector<NodePtr> control_deps = {}) {
  const NodePtr node = Node::Create();
  node->attrs.op = Op::Get("_test_graph_op");
  node->attrs.name = name;
  node->inputs = std::move(inputs);
  node->control_deps = std::move(control_deps);
  return node;
}

}  // namespace

TEST(IndexedGraph, NumbersNodesAfterWhatTheyDependOn) {
  const NodePtr x = CreateVariableNode("x");
  const NodePtr state = CreateVariableNode("state");
  const NodePtr late = CreateVariableNode("late");
  const NodePtr reader = MakeNode("reader", {{x, 0, 0}});
  const NodePtr writer = MakeNode("writer", {{reader, 1, 0}, {state, 0, 3}}, {late, x});
  Graph graph;
  // Listing `writer` twice must not number it twice, yet all three outputs stay in the output
  // list.
  graph.outputs = {{writer, 0, 0}, {reader, 0, 0}, {writer, 0, 0}};

  const IndexedGraph& idx = graph.indexed_graph();
  EXPECT_EQ(&idx, &graph.indexed_graph());
  std::string names;
  for (uint32_t i = 0; i < idx.num_nodes(); ++i) {
    names += idx[i].source_node->attrs.name + ' ';
    EXPECT_EQ(idx.node_index(idx[i].source_node), i);
  }
  // Inputs come before control dependencies: `writer` first reaches `reader`, which needs `x`,
  // then `state`, then `late`. Its second control dependency `x` already has number 0.
  EXPECT_EQ(names, "x reader state late writer ");
  EXPECT_EQ(idx.input_nodes(), (std::vector<uint32_t>{0, 2, 3}));
  EXPECT_EQ(idx.mutated_input_nodes(), std::unordered_set<uint32_t>{2});
  // Hidden outputs are numbered, too.
  EXPECT_EQ(idx.num_node_entries(), 7);
  ASSERT_EQ(idx[4].inputs.size(), 2);
  // Entries count all outputs of the preceding nodes: `x` takes 0, `reader` 1 and 2, `state` 3,
  // `late` 4, `writer` 5 and 6. Output 1 of `reader` is therefore 1 + 1 = 2.
  EXPECT_EQ(idx.entry_id(idx[4].inputs[0]), 2);
  EXPECT_EQ(idx[4].inputs[1].version, 3);
  EXPECT_EQ(std::vector<uint32_t>(idx[4].control_deps.begin(), idx[4].control_deps.end()),
            (std::vector<uint32_t>{3, 0}));
  ASSERT_EQ(idx.output_entries().size(), 3);
  EXPECT_EQ(idx.entry_id(idx.output_entries()[1]), 1);
}

TEST(IndexedGraph, RefusesWhatCannotRun) {
  const auto index = [](const NodePtr& node) {
    Graph graph;
    graph.outputs = {{node}};
    graph.indexed_graph();
  };
  const NodePtr itself = MakeNode("itself", {});
  itself->inputs = {{itself}};
  const NodePtr a = MakeNode("a", {});
  const NodePtr b = MakeNode("b", {}, {a});
  a->inputs = {{b}};
  const NodePtr x = CreateVariableNode("x");
  // In turn: a node that reads itself, a cycle of one input and one control dependency entered
  // from either side, a writer without the input 1 that it mutates, and a variable asked for a
  // second output.
  for (const NodePtr& node : {itself, a, b, MakeNode("writer", {{x}}),
                              MakeNode("reader of a missing output", {{x, 1}})}) {
    EXPECT_THROW(index(node), kestro::Error) << node->attrs.name;
  }
  // Nodes in a cycle hold references to each other and would never be released; cutting one edge
  // of each cycle is enough.
  itself->inputs.clear();
  a->inputs.clear();
}

TEST(Graph, SharesItsAttributesWithCopies) {
  Graph graph;
  graph.SetAttr("text", std::string("value"));
  Graph copy = graph;
  // The value is still shared with `graph`, so it has to be copied here; only the entry of `copy`
  // goes away.
  EXPECT_EQ(copy.MoveCopyAttr<std::string>("text"), "value");
  EXPECT_EQ(graph.GetAttr<std::string>("text"), "value");
  EXPECT_THROW(copy.GetAttr<std::string>("text"), kestro::Error);
  EXPECT_THROW(graph.GetAttr<int>("text"), kestro::Error);
  // Asking for the wrong type must throw before the attribute is removed, as the next line still
  // takes it.
  EXPECT_THROW(graph.MoveCopyAttr<int>("text"), kestro::Error);
  EXPECT_EQ(graph.MoveCopyAttr<std::string>("text"), "value");
  EXPECT_THROW(graph.MoveCopyAttr<std::string>("text"), kestro::Error);
}

// Chains of inputs, of control dependencies and of both in turns, on a stack that would overflow if
// one node released the next.
TEST(Node, ReleasesLongChainsOnASmallStack) {
  const auto release_chains = [](void*) -> void* {
    for (int kind = 0; kind < 3; ++kind) {
      const NodePtr first = CreateVariableNode("first");
      NodePtr last = first;
      for (int i = 0; i < 200000; ++i) {
        const NodePtr next = CreateVariableNode("");
        if (kind == 0 || (kind == 2 && i % 2 == 0)) {
          next->inputs = {{last}, {last}};
        } else {
          next->control_deps = {last};
        }
        last = next;
      }
      // `first` keeps the start of the chain alive, so its count drops to 1 only if every later
      // node has been released.
      last.reset();
      if (first.use_count() != 1) return nullptr;
    }
    // The address of a static outlives the thread, and a null result is left to mean failure.
    static int success;
    return &success;
  };
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // 256 KiB for 200000 nodes is little more than one byte per node, so a nested call for each node
  // cannot fit.
  pthread_attr_setstacksize(&attributes, 256 << 10);
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, release_chains, nullptr), 0);
  void* result = nullptr;
  pthread_join(thread, &result);
  pthread_attr_destroy(&attributes);
  EXPECT_NE(result, nullptr);
}
