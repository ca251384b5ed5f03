/*
 * Feeds handwritten JSON graphs with different version numbers through the "LoadLegacyJSON" pass
 * and checks how the nodes are upgraded. String pieces for single nodes are joined into a document
 * whose last node is the output, and the result is read back from that output. The version decides
 * which upgrades apply, so several tests use the numbers on both sides of a change. Some tests go
 * on to save, infer or run the loaded graph, to show that the upgraded nodes work and not just
 * look right.
 */
#include <zorbel/op.h>
#include <zorbel/pass.h>
#include <zorbel/pass_functions.h>

#include "executor/bind.h"
#include "testing.h"
#include "zorbel/bridge.h"

namespace quorvel {
namespace {

using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;
using zorbel::Graph;
using zorbel::NodePtr;

/*! \brief Loads a text whose nodes are given, the last being the output. */
Graph Load(const std::string& nodes, size_t num_nodes, const std::string& version = "") {
  // An empty version leaves the "attrs" out altogether, which is a case of its own: a document
  // that does not say what wrote it.
  std::string attrs;
  if (!version.empty()) attrs = R"(, "attrs": {"quorvel_version": ["int", )" + version + "]}";
  Graph graph;
  // `num_nodes` must match the number of nodes in the text, as the head is node `num_nodes - 1`.
  graph.SetAttr("json", R"({"nodes": [)" + nodes + R"(], "arg_nodes": [], "heads": [[)" +
                            std::to_string(num_nodes - 1) + ", 0]]" + attrs + "}");
  return zorbel::ApplyPass(std::move(graph), "LoadLegacyJSON");
}

std::vector<std::string> InputNames(const NodePtr& node) {
  std::vector<std::string> names;
  for (const auto& input : node->inputs) names.push_back(input.node->attrs.name);
  return names;
}

// The pieces end in a comma, so another node has to follow them.
const std::string kData = R"({"op": "null", "name": "x", "inputs": []}, )";
const std::string kWeight = R"({"op": "null", "name": "w", "inputs": []}, )";

std::string Scale(const std::string& attrs, const std::string& inputs) {
  return R"({"op": "TestScale", "name": "scale", "attr": {)" + attrs + R"(}, "inputs": [)" +
         inputs + "]}";
}

TEST(LoadLegacyJSON, MovesSettingsToWhereTheyBelong) {
  const Graph graph = Load(
      kData + kWeight +
          Scale(R"("factor": "2", "ctx_group": "dev1", "weight_lr_mult": "0.5", "data.wd_mult": "3",
                   "bias_lr_mult": "4", "_lr_mult": "5", "__wd_mult__": "6")",
                "[0, 0], [1, 0]"),
      3);
  const NodePtr scale = graph.outputs[0].node;
  // Settings that name an input move to that variable, with "_" or "." between the two names. No
  // input is called "bias", so that one stays here and is wrapped in underscores. "_lr_mult" names
  // no input either and gets two more on each side, hence three in front. "__wd_mult__" already
  // has its final form.
  EXPECT_THAT(scale->attrs.dict,
              UnorderedElementsAre(Pair("factor", "2"), Pair("__ctx_group__", "dev1"),
                                   Pair("__bias_lr_mult__", "4"), Pair("___lr_mult__", "5"),
                                   Pair("__wd_mult__", "6")));
  EXPECT_THAT(scale->inputs[0].node->attrs.dict, ElementsAre(Pair("__wd_mult__", "3")));
  EXPECT_THAT(scale->inputs[1].node->attrs.dict, ElementsAre(Pair("__lr_mult__", "0.5")));
  // The settings left in the dictionary must not disturb the parsed parameters of the operator.
  EXPECT_EQ(op::OpPropGetOpProperty(scale->attrs).GetParams().at("factor"), "2");
  // The document lists two inputs; the third is created while loading and named after the node.
  EXPECT_THAT(InputNames(scale), ElementsAre("x", "w", "scale_num_updates"));
}

TEST(LoadLegacyJSON, LoadsItsOwnResultsOfEveryVersion) {
  // The weight is computed, so the setting has no place.
  const std::string nodes = kData + R"({"op": "null", "name": "state", "inputs": []}, )" +
                            R"({"op": "exp", "name": "w", "inputs": [[0, 0]]}, )" +
                            Scale(R"("weight_lr_mult": "2")", "[0, 0], [2, 0], [1, 0]");
  for (const char* version : {"", "800", "904", "905", "1000", "1000000"}) {
    SCOPED_TRACE(version);
    Graph graph = Load(nodes, 4, version);
    // The first round checks the upgraded graph, the second the same graph after saving and
    // loading. An upgrade that ran twice would wrap the key in underscores again.
    for (int i = 0; i < 2; ++i) {
      const NodePtr scale = graph.outputs[0].node;
      EXPECT_THAT(scale->attrs.dict, ElementsAre(Pair("__weight_lr_mult__", "2")));
      EXPECT_EQ(op::OpPropGetOpProperty(scale->attrs).GetParams().at("factor"), "1");
      Graph saved;
      // Only the outputs are taken over, so no attribute of the loaded graph gets into the saved
      // text.
      saved.outputs = graph.outputs;
      // The version has to be set before SaveJSON runs, since the text contains the attributes
      // present at that time.
      saved.SetAttr("quorvel_version", kVersion);
      saved.SetAttr("json", zorbel::pass::SaveJSON(saved));
      graph = zorbel::ApplyPass(std::move(saved), "LoadLegacyJSON");
    }
  }
}

TEST(LoadLegacyJSON, KeepsSettingsFromEveryParserOfTheNode) {
  const Graph graph = Load(kData + R"({"op": "exp", "name": "e", "inputs": [[0, 0]]},
                                      {"op": "clip", "name": "c", "inputs": [[1, 0]],
                                       "attr": {"a_min": "0", "a_max": "0.5", "data_lr_mult": "2"}})",
                           3);
  zorbel::Symbol symbol{graph.outputs};
  // Changing one parameter must work on a node that also keeps the setting for "data", whose input
  // is computed and has no place for it.
  symbol.SetAttrs({{"a_max", "2"}});
  const Bound net(symbol, {{"x", MakeArray({1}, {0})}});
  net.Train();
  // exp(0) = 1 lies within the new range of 0 to 2, so the gradient is exp(0) = 1. Under the old
  // limit of 0.5 the value would be clipped and the gradient 0.
  EXPECT_THAT(Read(net.gradients.at("x")), ElementsAre(1));
}

TEST(LoadLegacyJSON, HasOperatorsTellHowTheirInputsStart) {
  const std::string nodes = kData + kWeight + R"({"op": "LeakyReLU", "name": "act",
                            "attr": {"act_type": "prelu"}, "inputs": [[0, 0], [1, 0]]})";
  // 903 and 904 are the two sides of the change: the older document gets an initial value for the
  // slope, the newer one is left as it is.
  EXPECT_THAT(Load(nodes, 3, "903").outputs[0].node->inputs[1].node->attrs.dict,
              ElementsAre(Pair("__init__", R"(["Constant", {"value": 0.25}])")));
  EXPECT_THAT(Load(nodes, 3, "904").outputs[0].node->inputs[1].node->attrs.dict, ElementsAre());
}

TEST(LoadLegacyJSON, DropsTheAxisThatUsedToMeanNone) {
  // The input is (2,3). Without an axis the result is one element, axis 0 leaves 3, and from 905
  // on -1 is the last axis and leaves 2. A document without a version is treated like an old one.
  const struct {
    std::string op, axis, version;
    TShape shape;
  } cases[] = {{"argmax", "-1", "904", {1}},
               {"argmin", "-1", "", {1}},
               {"argmax", "0", "904", {3}},
               {"argmax", "-1", "905", {2}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.op + " " + c.axis + " " + c.version);
    Graph graph = Load(kData + R"({"op": ")" + c.op + R"(", "name": "a", "attr": {"axis": ")" +
                           c.axis + R"(", "old_lr_mult": "1"}, "inputs": [[0, 0]]})",
                       2, c.version);
    // The shape {1} marks the cases in which the axis has to be gone; in the others it must still
    // be there.
    EXPECT_EQ(graph.outputs[0].node->attrs.dict.count("axis"), c.shape != TShape{1u} ? 1u : 0u);
    graph = zorbel::pass::InferShape(std::move(graph), {{2, 3}});
    // The output node comes last in the numbering, so its shape is the last in the list.
    EXPECT_EQ(graph.GetAttr<Shapes>("shape").back(), c.shape);
  }
}

TEST(LoadLegacyJSON, RefusesNodesThatLackInputs) {
  const std::string nodes = kData + kWeight + Scale("", "[0, 0], [1, 0]");
  // At 899 the missing third input is added; at 905 the same document is an error.
  EXPECT_EQ(Load(nodes, 3, "899").outputs[0].node->inputs.size(), 3u);
  EXPECT_ERROR(Load(nodes, 3, "905"), "node \"scale\" lacks inputs of operator TestScale");
  EXPECT_ERROR(Load(kData + Scale("", "[0, 1]"), 2, "800"), "node \"x\" has no such output");
  EXPECT_THAT(Load(Scale("", ""), 1, "905").outputs[0].node->inputs, ElementsAre())
      << "an operator that is alone is not composed yet";
}

}  // namespace
}  // namespace quorvel
