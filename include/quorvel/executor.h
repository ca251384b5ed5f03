/*! \file executor.h
 *  \brief The executor: a symbol bound to arrays, run forward and backward. */
#pragma once

#include <quorvel/ndarray.h>
#include <quorvel/op_attr_types.h>
#include <zorbel/symbol.h>

#include <functional>
#include <map>
#include <ostream>
#include <string>
#include <vector>

namespace quorvel {

class Executor {
 public:
  /*! \brief Receives the name of a node's output and a new NDArray of it, which it then owns. */
  using MonitorCallback = std::function<void(const char* name, void* array)>;

  virtual ~Executor() = default;
  virtual void Forward(bool is_train) = 0;
  /*! \brief Runs forward node number `step` alone and tells how many come after it. */
  virtual void PartialForward(bool is_train, int step, int* step_left) = 0;
  /*!
   * \brief Computes the gradients from those of the outputs, which loss layers do not need. Once
   *  for each forward pass, since it works in the memory of what that left for it.
   */
  virtual void Backward(const std::vector<NDArray>& head_grads) = 0;
  virtual void Print(std::ostream& os) const {}
  virtual const std::vector<NDArray>& outputs() const = 0;
  virtual void SetMonitorCallback(const MonitorCallback& callback) {}

  /*!
   * \brief Binds a symbol to arrays; the caller owns the executor.
   *
   * `in_args`, `arg_grads` and `grad_reqs` follow the symbol's arguments, `aux_states` its
   * auxiliary states. Nodes whose "__ctx_group__" names a key of `group2ctx` run on that device. An
   * executor given as `shared_executor` lends its memory: the two must not run at the same time.
   */
  static Executor* Bind(zorbel::Symbol symbol, const Context& default_ctx,
                        const std::map<std::string, Context>& group2ctx,
                        const std::vector<NDArray>& in_args, const std::vector<NDArray>& arg_grads,
                        const Requests& grad_reqs, const std::vector<NDArray>& aux_states,
                        Executor* shared_executor = nullptr);
};

}  // namespace quorvel
