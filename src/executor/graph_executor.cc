/*
 * Runs a bound graph by pushing operations to the engine that were made beforehand. Forward,
 * PartialForward and Backward choose a range of node numbers, and RunOps has SetTraining bring the
 * training flag of these nodes up to date before it pushes them. Backward reuses the flag of the
 * run before it, so a forward pass has to come first.
 */
#include "executor/graph_executor.h"

#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>

#include <utility>

#include "executor/operator_call.h"

namespace quorvel {
namespace exec {

void GraphExecutor::Forward(bool is_train) { RunOps(is_train, 0, forward_node_count_); }

void GraphExecutor::PartialForward(bool is_train, int step, int* step_left) {
  *step_left = 0;
  // The sign is tested before the cast, which would turn a negative step into a huge number. With
  // 5 forward nodes, step 1 runs the nodes [1, 2) and leaves 3, while step 5 runs nothing and
  // leaves 0.
  if (step < 0 || static_cast<size_t>(step) >= forward_node_count_) return;
  RunOps(is_train, step, step + 1);
  *step_left = static_cast<int>(forward_node_count_) - step - 1;
}

void GraphExecutor::Backward(const std::vector<NDArray>& head_grads) {
  for (size_t i = 0; i < head_grad_arrays_.size(); ++i) {
    if (head_grad_arrays_[i].is_none()) continue;
    // Only outputs that need a gradient are checked, so the list may be shorter than that of the
    // outputs if those at its end need none.
    CHECK(i < head_grads.size() && !head_grads[i].is_none())
        << "Because the last operator is not Loss function, "
        << "head_gradient is required in calling backward.";
    CopyFromTo(head_grads[i], &head_grad_arrays_[i]);
  }
  RunOps(is_train_, forward_node_count_, op_nodes_.size());
}

void GraphExecutor::Print(std::ostream& os) const {
  zorbel::Symbol symbol;
  symbol.outputs = graph_.outputs;
  symbol.Print(os);
  os << "Total " << (graph_.GetAttr<size_t>("storage_allocated_bytes") >> 20) << " MB allocated\n"
     << "Total " << 11 << " TempSpace resource requested\n";
}

void GraphExecutor::SetMonitorCallback(const MonitorCallback& callback) {
  CHECK(callback) << "invalid callback";
  monitor_callback_ = callback;
}

void GraphExecutor::RunOps(bool is_train, size_t begin, size_t end) {
  is_train_ = is_train;
  SetTraining(is_train, begin, end);
  Engine* engine = Engine::Get();
  for (size_t n = begin; n < end; ++n) {
    const OpNode& opnode = op_nodes_[n];
    if (opnode.exec == nullptr) continue;
    const Segment& segment = segments_[n];
    // A segment that reaches past the end would run nodes that were not asked for, so its nodes
    // are pushed singly. A monitor needs single nodes too.
    if (segment.opr != nullptr && segment.node_end <= end && !monitor_callback_) {
      engine->Push(segment.opr.get(), opnode.ctx);
      // The loop adds one: after the segment [3, 7), n is 6 here and the next node is 7.
      n = segment.node_end - 1;
      continue;
    }
    engine->Push(opnode.cached_opr.get(), opnode.ctx);
    if (monitor_callback_) {
      // The node may still be pending in the engine when the callback gets its arrays.
      ReportOutputs(*graph_.indexed_graph()[n].source_node, opnode.exec->out_array);
    }
  }
}

void GraphExecutor::SetTraining(bool is_train, size_t begin, size_t end) {
  std::vector<std::shared_ptr<OpExecutor>> execs;
  std::vector<engine::Var*> vars;
  for (size_t n = begin; n < end; ++n) {
    OpNode& opnode = op_nodes_[n];
    // Nodes that already have the flag are left out, so repeated runs in one mode push nothing
    // extra.
    if (opnode.is_train == is_train || opnode.exec == nullptr) continue;
    opnode.is_train = is_train;
    execs.push_back(opnode.exec);
    vars.insert(vars.end(), opnode.write_vars.begin(), opnode.write_vars.end());
  }
  if (execs.empty()) return;
  // Earlier runs of the nodes may be pending, and are to see the flag that they were pushed with.
  // Reading what they write takes a turn between them, and leaves no output looking written.
  SortUnique(&vars);
  Engine::Get()->PushSync(
      [execs = std::move(execs), is_train](RunContext) {
        for (const std::shared_ptr<OpExecutor>& exec : execs) {
          exec->op_ctx.is_train = is_train;
        }
      },
      Context(), vars, {}, FnProperty::kAsync);
}

void GraphExecutor::ReportOutputs(const zorbel::Node& node,
                                  const std::vector<NDArray>& outputs) const {
  static const auto& flist_outputs =
      zorbel::Op::GetAttr<zorbel::FListOutputNames>("FListOutputNames");
  std::vector<std::string> names;
  if (flist_outputs.count(node.attrs.op)) names = flist_outputs[node.attrs.op](node.attrs);
  for (size_t i = 0; i < outputs.size(); ++i) {
    const std::string name = i < names.size() ? names[i] : std::to_string(i);
    // The copy on the heap is not deleted here, so releasing it falls to the callback.
    monitor_callback_((node.attrs.name + "_" + name).c_str(), new NDArray(outputs[i]));
  }
}

}  // namespace exec
}  // namespace quorvel
