/*!
 * \file test_graph.h
 * \brief Small operators, and graphs of them as text, for the tests of the passes.
 */
#pragma once

#include <kestro/logging.h>
#include <zorbel/graph.h>
#include <zorbel/node.h>

#include <functional>
#include <string>
#include <unordered_map>
#include <vector>

namespace test_graph {

/*! \brief A variable. */
zorbel::NodeEntry Var(const std::string& name);

/*!
 * \brief The first output of a new node of one of these operators, whose shapes are all equal:
 *  - `_pass_add`, `_pass_mul`: two inputs, one output; any input may be overwritten in place;
 *  - `_pass_split`: one input, two outputs; no gradient;
 *  - `_pass_update`: two inputs, of which the first is a state that it writes to, one output;
 *  - `_pass_copy`: one input, one output.
 */
zorbel::NodeEntry Apply(const std::string& op, const std::string& name,
                        std::vector<zorbel::NodeEntry> inputs,
                        std::unordered_map<std::string, std::string> attrs = {});

/*! \brief Another output of the same node. */
zorbel::NodeEntry Output(const zorbel::NodeEntry& entry, uint32_t index);

zorbel::Graph MakeGraph(std::vector<zorbel::NodeEntry> outputs);

/*! \brief How entries are computed, as in "add(x, split(y)[1])". */
std::string Text(const std::vector<zorbel::NodeEntry>& entries);

/*! \brief The first line of the error that a function throws, without its place in the sources. */
std::string ErrorOf(const std::function<void()>& f);

}  // namespace test_graph
