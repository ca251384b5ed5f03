/*! \file pass_functions.h
 *  \brief The passes of this library as functions. */
#pragma once

#include <zorbel/graph.h>
#include <zorbel/tuple.h>

#include <functional>
#include <string>
#include <unordered_map>
#include <vector>

namespace zorbel::pass {

/*! \brief Makes one gradient of all the gradients that an output of a node has received. */
using AggregateFunction = std::function<NodeEntry(std::vector<NodeEntry>&& gradients)>;
/*! \brief Whether (not 0) to compute a node again for its gradient, and not keep its outputs. */
using MirrorFunction = std::function<int(const Node& node)>;
/*! \brief May wrap a gradient so that it takes its attributes from the entry it belongs to. */
using AttrHintFunction = std::function<NodeEntry(const NodeEntry& gradient, const NodeEntry& like)>;

/*!
 * \brief A graph whose outputs are the gradients of `ys` with respect to each of `xs`.
 * \param ys_out_grad The gradients that flow into `ys`.
 * \param aggregate_fun By default operators named "__zero__" and "__ewise_sum__" do it.
 */
Graph Gradient(Graph graph, std::vector<NodeEntry> ys, std::vector<NodeEntry> xs,
               std::vector<NodeEntry> ys_out_grad, AggregateFunction aggregate_fun = nullptr,
               MirrorFunction mirror_fun = nullptr, AttrHintFunction attr_hint_fun = nullptr);

/*!
 * \brief Gives every node a device, the graph attribute "device", and copies between devices.
 * \param device_group_attr_key The attribute by which nodes name their group.
 * \param device_assign_map The device of each group.
 * \param device_copy_op The operator that copies.
 */
Graph PlaceDevice(Graph graph, std::string device_group_attr_key,
                  std::unordered_map<std::string, int> device_assign_map,
                  std::string device_copy_op);

/*!
 * \brief Gives every node entry a shape, the graph attribute "shape"; "shape_num_unknown_nodes" is
 *  the number of entries whose shape is still unknown.
 * \param shape_inputs Shapes of the first variables of the graph, unknown ones included.
 * \param shape_attr_key The attribute in which other variables may have their shape.
 */
Graph InferShape(Graph graph, std::vector<TShape> shape_inputs, std::string shape_attr_key = "");

/*! \brief The same for element types: "dtype" and "dtype_num_unknown_nodes". */
Graph InferType(Graph graph, std::vector<int> dtype_inputs, std::string dtype_attr_key = "");

/*! \brief The graph as JSON, with its attributes. The pass "LoadJSON" reads it. */
std::string SaveJSON(Graph graph);

/*! \brief Runs the attribute parser, if there is one, of a node that has been read from a text. */
void ParseLoadedAttrs(Node* node);
/*! \brief Whether this thread is inside ParseLoadedAttrs, for parsers that trust only callers. */
bool IsParsingLoadedAttrs();

}  // namespace zorbel::pass
