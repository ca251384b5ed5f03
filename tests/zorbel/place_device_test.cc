/*
 * Checks how the device placement pass assigns a device to each node and puts copy nodes between
 * nodes on different devices. Nodes with a "group" get the device of that group, and the others
 * take theirs from connected nodes. The rebuilt graph is compared as an expression text, while the
 * "device" attribute lists the devices in the order of its nodes, copies included.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zorbel/pass_functions.h>

#include <string>
#include <unordered_map>
#include <vector>

#include "zorbel/test_graph.h"

using test_graph::Apply;
using test_graph::ErrorOf;
using test_graph::MakeGraph;
using test_graph::Text;
using test_graph::Var;
using testing::HasSubstr;
using zorbel::Graph;
using zorbel::NodeEntry;

namespace {

using Attrs = std::unordered_map<std::string, std::string>;
const Attrs kFirst = {{"group", "first"}}, kSecond = {{"group", "second"}};

Graph Place(const Graph& graph) {
  // The devices are 1 and 2, so that a 0 in the results can only mean that no device was found.
  return zorbel::pass::PlaceDevice(graph, "group", {{"first", 1}, {"second", 2}}, "_pass_copy");
}

std::vector<int> Devices(const Graph& graph) { return graph.GetAttr<std::vector<int>>("device"); }

}  // namespace

TEST(PlaceDevicePass, CopiesWhatIsReadOnAnotherDevice) {
  const NodeEntry x = Var("x"), y = Var("y");
  const NodeEntry a = Apply("_pass_add", "a", {x, y}, kFirst);
  const NodeEntry b = Apply("_pass_mul", "b", {a, a}, kSecond);
  const NodeEntry c = Apply("_pass_mul", "c", {a, b}, kSecond);
  const NodeEntry back = Apply("_pass_add", "back", {c, a}, kFirst);
  const Graph graph = Place(MakeGraph({back}));
  // The text writes shared nodes out each time, so copy(add(x, y)) appears three times although it
  // is one node. `back` is on the same device as `a` and reads it without a copy.
  EXPECT_EQ(Text(graph.outputs),
            "add(copy(mul(copy(add(x, y)), mul(copy(add(x, y)), copy(add(x, y))))), add(x, y))");
  // x, y, a, its copy, b, c, its copy and back: one copy serves all readers.
  EXPECT_EQ(Devices(graph), (std::vector<int>{1, 1, 1, 2, 2, 2, 1, 1}));
  const zorbel::Node& new_back = *graph.outputs[0].node;
  // The name is made of the source node, its output index and a suffix. The copy of `c` is on
  // device 1, where it is read.
  EXPECT_EQ(new_back.inputs[0].node->attrs.name, "c_0_copy");
  EXPECT_EQ(new_back.inputs[1].node, a.node) << "nodes before the first copy are shared";
}

TEST(PlaceDevicePass, PlacesNodesWithoutGroupBesideTheirNeighbours) {
  const NodeEntry x = Var("x"), y = Var("y"), g = Var("g");
  const NodeEntry p = Apply("_pass_mul", "p", {x, y}, kSecond);
  const NodeEntry gradient = Apply("_backward_pass_mul", "d", {g, x, y});
  gradient.node->control_deps = {p.node};
  const Graph graph = Place(MakeGraph({gradient}));
  // All nodes end up on one device, so no copy is needed and the original node is returned.
  EXPECT_EQ(graph.outputs[0].node, gradient.node);
  // The order is g, x, y, p, d. Only `p` has a group: x and y are its inputs, `d` follows its
  // forward node and `g` follows `d`.
  EXPECT_EQ(Devices(graph), (std::vector<int>{2, 2, 2, 2, 2}));

  // Without a control dependency the gradient takes the device from its input `p`.
  const NodeEntry orphan = Apply("_backward_pass_mul", "orphan", {p, x, y});
  EXPECT_EQ(Devices(Place(MakeGraph({orphan}))), (std::vector<int>{2, 2, 2, 2}));
  EXPECT_EQ(Devices(Place(MakeGraph({Apply("_pass_add", "a", {x, y})}))),
            (std::vector<int>{0, 0, 0}));
}

TEST(PlaceDevicePass, RefusesWhatCannotBePlaced) {
  // `state` has no group and is used on both devices, but `update` writes to it. A copy would take
  // the write in place of the variable, so this must be an error and not a copy.
  const NodeEntry state = Var("state"), x = Var("x");
  const NodeEntry reader = Apply("_pass_add", "reader", {state, x}, kSecond);
  const NodeEntry update = Apply("_pass_update", "update", {state, x}, kFirst);
  EXPECT_THAT(ErrorOf([&] {
                Place(MakeGraph({update, reader}));
              }),
              HasSubstr(" mutable state cannot go across device op=_pass_update "
                        "input_state_index=0"));
  const NodeEntry unknown = Apply("_pass_add", "a", {x, x}, {{"group", "third"}});
  EXPECT_THAT(ErrorOf([&] { Place(MakeGraph({unknown})); }),
              HasSubstr("The device assignment not found for group third"));
  Graph graph = MakeGraph({reader});
  // The list needs one device for each of state, x and reader.
  graph.SetAttr("device", std::vector<int>{0});
  EXPECT_THAT(ErrorOf([&] { Place(graph); }), HasSubstr("(1 vs. 3)"));
}
