/*! \file op_executor.h
 *  \brief Makes the nodes of a bound graph ready to run. */
#pragma once

#include <kestro/process.h>
#include <quorvel/ndarray.h>
#include <quorvel/operator.h>
#include <zorbel/node.h>

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

namespace quorvel {
namespace exec {

/*! \brief A node with its arrays; it runs any number of times, without preparations. */
struct OpExecutor {
  /*! \brief What a failure calls it. */
  std::string name;
  std::vector<NDArray> in_array, out_array;
  /*! \brief What to do with each output. */
  Requests req;
  OpContext op_ctx;
  OpExecKind exec_type = kExecSync;
  std::function<void(const OpContext& op_ctx)> fn;

  void Run(RunContext run_ctx) {
    op_ctx.run_ctx = std::move(run_ctx);
    try {
      fn(op_ctx);
    } catch (const kestro::ExitError&) {
      throw;
    } catch (const std::exception& error) {
      throw kestro::Error("Error in operator " + name + ": " + error.what());
    }
  }
};

/*! \brief Makes the executors of one graph ready, each after those of the nodes it depends on. */
class OpExecutorFactory {
 public:
  /*! \brief Gives an executor with its arrays and requests what else it needs to run the node. */
  void Attach(const zorbel::Node& node, Context ctx, bool in_backward_pass, OpExecutor* exec);

 private:
  std::vector<Resource> RequestResources(const zorbel::NodeAttrs& attrs, Context ctx);
  /*! \brief Whether the node's operator is to run. If not, arrays without elements make it give
   * zeros. */
  bool Computes(const zorbel::Node& node, bool in_backward_pass, const OpExecutor& exec);

  /*! \brief The layers at work. The node of a layer's gradient runs the same object. */
  std::map<const zorbel::Node*, std::shared_ptr<Operator>> layers_;
  /*! \brief The nodes whose visible outputs have no elements. */
  std::unordered_set<const zorbel::Node*> empty_nodes_;
  /*! \brief One workspace for each device, as its nodes run one after the other. */
  std::map<Context, Resource> temp_space_;
};

}  // namespace exec
}  // namespace quorvel
