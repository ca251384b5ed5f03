/*! \file pass.h
 *  \brief Passes: named functions from graph to graph. */
#pragma once

#include <kestro/registry.h>
#include <zorbel/graph.h>

#include <functional>
#include <string>
#include <vector>

/*!
 * \brief Registers a pass while the library loads.
 *
 *     ZORBEL_REGISTER_PASS("PlanMemory")
 *         .describe("Plan the memory allocation of each node entries.")
 *         .set_function(PlanMemory)
 *         .require_graph_attr("shape")
 *         .provide_graph_attr("storage_id");
 */
#define ZORBEL_REGISTER_PASS(name) KESTRO_REGISTER(zorbel::PassFunctionReg, name)

namespace zorbel {

using PassFunction = std::function<Graph(Graph src)>;

/*! \brief A pass and what it needs. */
struct PassFunctionReg : kestro::FunctionRegEntryBase<PassFunctionReg, PassFunction> {
  /*! \brief Whether the pass changes nodes or edges, and not only attributes of the graph. */
  bool changes_graph = false;
  /*! \brief Operator attributes that the pass reads, for documentation. */
  std::vector<std::string> op_attrs_read;
  /*! \brief Graph attributes that must exist before the pass runs. */
  std::vector<std::string> graph_attrs_required;
  /*! \brief Graph attributes that the pass adds. */
  std::vector<std::string> graph_attrs_provided;

  PassFunctionReg& set_changes_graph(bool changes) {
    changes_graph = changes;
    return *this;
  }
  PassFunctionReg& read_op_attr(const std::string& name) {
    op_attrs_read.push_back(name);
    return *this;
  }
  PassFunctionReg& require_graph_attr(const std::string& name) {
    graph_attrs_required.push_back(name);
    return *this;
  }
  PassFunctionReg& provide_graph_attr(const std::string& name) {
    graph_attrs_provided.push_back(name);
    return *this;
  }
};

/*! \brief Runs passes one after the other; each must find the graph attributes that it requires. */
Graph ApplyPasses(Graph src, const std::vector<std::string>& passes);
Graph ApplyPass(Graph src, const std::string& pass);

/*! \brief The first pass that provides a graph attribute, or null. */
const PassFunctionReg* FindPassDep(const std::string& attr_name);

}  // namespace zorbel
