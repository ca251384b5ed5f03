/*
 * Checks the JSON text of a graph in both directions: the exact layout that is written, what
 * survives saving and loading, which older forms are still read and which documents are refused.
 * Documents for the failing cases come from one template of two variables and an addition, in
 * which a single part is replaced at a time. Loaded graphs are compared by their expression text
 * and by selected fields, because their nodes are new objects.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zorbel/pass.h>
#include <zorbel/pass_functions.h>
#include <zorbel/tuple.h>

#include <string>
#include <vector>

#include "zorbel/test_graph.h"

using test_graph::Apply;
using test_graph::ErrorOf;
using test_graph::MakeGraph;
using test_graph::Output;
using test_graph::Text;
using test_graph::Var;
using testing::HasSubstr;
using zorbel::Graph;
using zorbel::NodeEntry;

namespace {

Graph Load(const std::string& json) {
  Graph src;
  src.SetAttr("json", json);
  return zorbel::ApplyPass(src, "LoadJSON");
}

/*! \brief A document of the variables x and y, and a node "s" that adds them. */
std::string Document(const std::string& inputs, const std::string& heads = "[[2, 0]]",
                     const std::string& rest = "", const std::string& arg_nodes = "[0, 1]") {
  // `rest` goes inside the object of node "s", so it must start with a comma and can add or repeat
  // keys there.
  return R"({"nodes": [{"op": "null", "name": "x", "inputs": []},
                       {"op": "null", "name": "y", "inputs": []},
                       {"op": "_pass_add", "name": "s", "inputs": )" +
         inputs + rest + "}], \"arg_nodes\": " + arg_nodes + ", \"heads\": " + heads + "}";
}

}  // namespace

TEST(GraphJSON, HasOneLayout) {
  const NodeEntry data = Var("data");
  // The keys are given out of order and must be written sorted. The value of "a" is a quote and a
  // backslash, both of which need escaping.
  const NodeEntry sum = Apply("_pass_add", "s", {data, data}, {{"b", "1"}, {"a", "\"\\"}});
  const NodeEntry split = Apply("_pass_split", "t", {sum}, {{"axis", "-1"}});
  split.node->control_deps = {data.node};
  Graph graph = MakeGraph({Output(split, 1)});
  graph.SetAttr("note", std::string("x"));
  // The blanks after the commas at the line ends belong to the layout, so an editor that strips
  // them breaks this test. "node_row_ptr" sums up the outputs of the nodes: 1, 1 and 2 give 0, 1,
  // 2, 4. A head is a node, an output index and a version.
  EXPECT_EQ(zorbel::pass::SaveJSON(graph), R"({
  "nodes": [
    {
      "op": "null", 
      "name": "data", 
      "inputs": []
    }, 
    {
      "op": "_pass_add", 
      "name": "s", 
      "attr": {
        "a": "\"\\", 
        "b": "1"
      }, 
      "inputs": [[0, 0, 0], [0, 0, 0]]
    }, 
    {
      "op": "_pass_split", 
      "name": "t", 
      "attr": {"axis": "-1"}, 
      "inputs": [[1, 0, 0]], 
      "control_deps": [0]
    }
  ], 
  "arg_nodes": [0], 
  "node_row_ptr": [0, 1, 2, 4], 
  "heads": [[2, 1, 0]], 
  "attrs": {"note": ["str", "x"]}
})");
  // With no nodes the row pointer still holds its leading 0.
  EXPECT_EQ(zorbel::pass::SaveJSON(Graph()),
            "{\n  \"nodes\": [], \n  \"arg_nodes\": [], \n  \"node_row_ptr\": [0], \n"
            "  \"heads\": []\n}");
}

TEST(GraphJSON, LoadsWhatWasSaved) {
  const NodeEntry x = Var("x"), y = Var("a \"quoted\" name");
  x.node->attrs.dict["a \"quoted\" key"] = "line\nbreak";
  const NodeEntry write = Apply("_pass_update", "w", {{x.node, 0, 1}, y});
  write.node->control_deps = {y.node};
  Graph graph = MakeGraph({write, x, x});
  graph.SetAttr("shape", std::vector<zorbel::TShape>{{2, 3}, {}});
  graph.SetAttr("dtype", std::vector<int>{1, -1});
  const std::string json = zorbel::pass::SaveJSON(graph);
  // Text after the closing brace is ignored.
  const Graph loaded = Load(json + " more text");
  // Only the length is compared here; the lines below check the content.
  EXPECT_EQ(zorbel::pass::SaveJSON(loaded).size(), json.size());
  EXPECT_EQ(Text(loaded.outputs), Text(graph.outputs));
  const zorbel::Node& node = *loaded.outputs[0].node;
  EXPECT_EQ(node.inputs[0].version, 1U);
  EXPECT_EQ(node.inputs[0].node->attrs.dict, x.node->attrs.dict);
  // Both references must lead to one and the same node, not to two equal ones.
  EXPECT_EQ(node.control_deps[0], node.inputs[1].node);
  EXPECT_EQ(loaded.GetAttr<std::vector<int>>("dtype"), (std::vector<int>{1, -1}));
}

TEST(GraphJSON, LoadsOlderDocuments) {
  // Entries of two numbers have no version, and settings may be split between "param" and "attr".
  // Both are merged, and for "k", which is in both, the 3 from "attr" holds.
  const Graph graph = Load(
      Document("[[0, 0], [1, 0]]", "[[2, 0]]",
               R"(, "param": {"k": "1", "l": "2"}, "attr": {"k": "3"}, "backward_source_id": -1)"));
  EXPECT_EQ(Text(graph.outputs), "add(x, y)");
  EXPECT_EQ(graph.outputs[0].node->attrs.dict.at("k"), "3");
  EXPECT_EQ(graph.outputs[0].node->attrs.dict.at("l"), "2");
}

TEST(GraphJSON, RefusesDocumentsThatAreNoGraph) {
  const std::string good = "[[0, 0], [1, 0]]";
  const struct {
    std::string json;
    const char* error;
  } cases[] = {
      {Document("[[9, 0], [1, 0]]"), "there is no node 9"},
      {Document("[[-1, 0], [1, 0]]"), "there is no node 4294967295"},
      {Document(good, "[[3, 0]]"), "there is no node 3"},
      {Document(good, "[[2, 0]]", ", \"control_deps\": [7]"), "there is no node 7"},
      {Document(good, "[[2, 0]]", "", "[0, 1, 5]"), "there is no node 5"},
      {Document("[[2, 0], [1, 0]]"), "node \"s\" depends on its own output"},
      {Document(good, "[[2, 0]]", ", \"control_deps\": [2]"), "depends on its own output"},
      {Document("[[0, 3], [1, 0]]"), "node \"x\" has no such output"},
      {Document(good, "[[2, 3]]"), "node \"s\" has no such output"},
      {Document(good, "[[2, 0]]", "", "[2]"), "node 2 is no variable"},
      {Document("[[0]]"), "invalid json format"},
      {Document("[[0, 0, 0, 0]]"), "invalid json format"},
      {Document(good, "[[2, 0]]", ", \"op\": \"none\""), "Failed loading Op s of type none: "},
      {Document(good).substr(0, Document(good).size() - 2), "Error at Line 2"},
  };
  for (const auto& c : cases) {
    // The document is printed on failure, since the cases have no names.
    EXPECT_THAT(ErrorOf([&] { Load(c.json); }), HasSubstr(c.error)) << c.json;
  }
}
