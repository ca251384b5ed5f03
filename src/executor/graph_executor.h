/*! \file graph_executor.h
 *  \brief The executor of symbols. */
#pragma once

#include <quorvel/executor.h>
#include <zorbel/graph.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "executor/op_executor.h"

namespace quorvel {
namespace exec {

/*!
 * \brief Runs a graph that was prepared once and for all when it was bound.
 *
 * Each node, and each segment of nodes that may as well run together, is an operation known to the
 * engine. A run does nothing but push these. Nodes are numbered as in the graph's indexed form,
 * those of the forward part first.
 */
class GraphExecutor : public Executor {
 public:
  /*! \brief The parameters are those of Executor::Bind. */
  GraphExecutor(const zorbel::Symbol& symbol, const Context& default_ctx,
                const std::map<std::string, Context>& group2ctx,
                const std::vector<NDArray>& in_args, const std::vector<NDArray>& arg_grads,
                const Requests& grad_reqs, const std::vector<NDArray>& aux_states,
                GraphExecutor* shared_executor);

  void Forward(bool is_train) override;
  void PartialForward(bool is_train, int step, int* step_left) override;
  void Backward(const std::vector<NDArray>& head_grads) override;
  void Print(std::ostream& os) const override;
  const std::vector<NDArray>& outputs() const override { return output_arrays_; }
  void SetMonitorCallback(const MonitorCallback& callback) override;

 private:
  struct DeleteOpr {
    void operator()(engine::Opr* opr) const { Engine::Get()->DeleteOperator(opr); }
  };
  using OprPtr = std::unique_ptr<engine::Opr, DeleteOpr>;

  struct OpNode {
    Context ctx;
    /*! \brief Null for variables and for nodes whose work others do. */
    std::shared_ptr<OpExecutor> exec;
    OprPtr cached_opr;
    std::vector<engine::Var*> read_vars, write_vars;
    /*! \brief The training flag of the last run that was pushed. */
    bool is_train = false;
  };

  /*! \brief Consecutive nodes of one device that may run as one operation. */
  struct Segment {
    size_t node_end = 0;
    /*! \brief Null if there is but one node. */
    OprPtr opr;
  };

  /*! \brief Finds out which variables a node reads and writes. */
  void ListVariables(uint32_t nid);
  void InitOpSegs();
  /*! \brief Makes the operation of the segment that starts at this node. */
  void CreateCachedSegOpr(size_t begin);

  /*! \brief Runs the nodes [begin, end). */
  void RunOps(bool is_train, size_t begin, size_t end);
  void SetTraining(bool is_train, size_t begin, size_t end);
  void ReportOutputs(const zorbel::Node& node, const std::vector<NDArray>& outputs) const;

  zorbel::Graph graph_;
  size_t forward_node_count_ = 0;
  /*! \brief Whether the latest forward pass was one of training, which a backward pass follows. */
  bool is_train_ = false;
  std::vector<OpNode> op_nodes_;
  /*! \brief For each node the segment that starts there, if any. */
  std::vector<Segment> segments_;
  /*! \brief The memory that the outputs of nodes lie in, and that other executors may share. */
  std::vector<NDArray> data_pool_;
  std::vector<NDArray> output_arrays_;
  /*! \brief For each output where its gradient goes; none if it is not needed. */
  std::vector<NDArray> head_grad_arrays_;
  MonitorCallback monitor_callback_;
};

}  // namespace exec
}  // namespace quorvel
