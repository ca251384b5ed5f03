/*!
 * \file engine.h
 * \brief The engine, which runs pushed functions in the order that their variables demand.
 */
#pragma once

#include <kestro/array_view.h>
#include <quorvel/base.h>

#include <cstddef>
#include <exception>
#include <functional>
#include <initializer_list>
#include <memory>
#include <type_traits>
#include <utility>
#include <vector>

namespace quorvel {

class Engine;

/*! \brief What kind of function an operation runs. */
enum class FnProperty : int32_t {
  kNormal = 0,
  kCopyFromGPU = 1,
  kCopyToGPU = 2,
  /*! \brief Overtakes normal work; higher priorities first. */
  kCPUPrioritized = 3,
  /*!
   * \brief A function that is quick to return, whenever its work ends. It runs on the thread that
   *  makes it ready, which may be the one that pushes it.
   */
  kAsync = 4
};

namespace engine {

/*! \brief Something that operations read or write, known to the engine by this handle alone. */
struct Var {};

/*! \brief The value that readers may use once a failure has kept a variable from being written:
 *  none before the first write, and never one in memory that each step fills anew, as a network
 *  does. */
enum class OldValue { kNever, kNone, kSome };

/*! \brief A function bound to its variables once and pushed any number of times. */
struct Opr {};

/*! \brief Tells the engine that the work of an asynchronous function has ended. */
struct CallbackOnComplete {
  void (*callback)(Engine* engine, void* param, std::exception_ptr failure) = nullptr;
  Engine* engine = nullptr;
  void* param = nullptr;

  /*! \brief Must be called exactly once, on any thread; with an exception if the work failed. */
  void operator()(std::exception_ptr failure = nullptr) const {
    callback(engine, param, std::move(failure));
  }
};

/*! \brief The variables of an operation: a vector or a braced list that outlives the call. */
class VarList : public kestro::array_view<Var*> {
 public:
  VarList() = default;
  VarList(const std::vector<Var*>& vars) : array_view(vars) {}  // NOLINT
  VarList(std::initializer_list<Var*> vars) : array_view(vars.begin(), vars.size()) {}
};

/*! \brief Memory for a pushed function, taken from pools. */
void* AllocateFunction(size_t size);
void FreeFunction(void* memory, size_t size);

/*! \brief A function that can be moved but not copied, so that it may own what it works on. */
template <typename... Args>
class Function {
 public:
  Function() = default;
  template <typename F, typename = std::enable_if_t<!std::is_same_v<std::decay_t<F>, Function> &&
                                                    std::is_invocable_v<std::decay_t<F>&, Args...>>>
  Function(F&& function)  // NOLINT: any callable is a function
      : holder_(new Holder<std::decay_t<F>>(std::forward<F>(function))) {}

  void operator()(Args... args) const {
    if (holder_ == nullptr) throw std::bad_function_call();
    holder_->Call(std::move(args)...);
  }

 private:
  struct Base {
    virtual ~Base() = default;
    virtual void Call(Args... args) = 0;
    static void* operator new(size_t size) { return AllocateFunction(size); }
    static void operator delete(void* memory, size_t size) { FreeFunction(memory, size); }
  };
  template <typename F>
  struct Holder final : Base {
    static_assert(alignof(F) <= alignof(std::max_align_t));
    template <typename Source>
    explicit Holder(Source&& source) : function(std::forward<Source>(source)) {}
    void Call(Args... args) override { function(std::move(args)...); }
    F function;
  };

  std::unique_ptr<Base> holder_;
};

}  // namespace engine

/*!
 * \brief Runs functions on worker threads.
 *
 * A function starts once every function pushed before it that writes a variable it reads, or that
 * reads or writes a variable it writes, has ended. A variable that a function writes is listed once
 * among those written; if it computes from the old value, also among those read.
 *
 * When a function throws, everything computed from the variables it writes fails with it, and the
 * next wait for any of these throws the error. From then on the variables can be written again.
 * All members may be called on any thread and by running functions, except that these must not
 * wait.
 */
class Engine {
 public:
  /*!
   * \brief A function that may return before its work has ended, which it reports through the
   *  callback. One that throws must not have passed the callback on.
   */
  using AsyncFunction = engine::Function<RunContext, engine::CallbackOnComplete>;
  /*! \brief A function whose work has ended when it returns. */
  using SyncFunction = engine::Function<RunContext>;

  virtual ~Engine() = default;

  /*! \brief The process is about to exit: operations that have not started no longer run. */
  virtual void NotifyShutdown() = 0;
  virtual engine::Var* NewVariable(engine::OldValue old_value = engine::OldValue::kSome) = 0;
  /*! \brief Makes an operation to be pushed many times. The name must outlive it. */
  virtual engine::Opr* NewOperator(AsyncFunction fn, engine::VarList const_vars,
                                   engine::VarList mutable_vars,
                                   FnProperty prop = FnProperty::kNormal,
                                   const char* name = nullptr) = 0;
  /*! \brief Frees an operation once it has run as often as it was pushed. Returns at once. */
  virtual void DeleteOperator(engine::Opr* op) = 0;
  virtual void Push(engine::Opr* op, Context exec_ctx, int priority = 0,
                    bool profiling = false) = 0;
  virtual void PushAsync(AsyncFunction fn, Context exec_ctx, engine::VarList const_vars,
                         engine::VarList mutable_vars, FnProperty prop = FnProperty::kNormal,
                         int priority = 0, const char* name = nullptr) = 0;
  /*!
   * \brief Runs a function after everything pushed on the variable, then frees the variable.
   *  Returns at once; the variable must not be used any more.
   */
  virtual void DeleteVariable(SyncFunction delete_fn, Context exec_ctx, engine::Var* var) = 0;
  /*!
   * \brief Returns once everything pushed so far that writes the variable has ended.
   *  Throws the failure that spoiled the variable, each time until it has been written again.
   */
  virtual void WaitForVar(engine::Var* var) = 0;
  /*!
   * \brief Returns once everything pushed so far has ended.
   *  Throws the oldest failure that no wait has thrown yet; the others count as thrown, too.
   */
  virtual void WaitForAll() = 0;
  /*! \brief Ends the threads of the engine. Operations that have not started never run, and waits
   *  for them throw. Comes when a function that the engine runs ends the process. */
  virtual void Stop() = 0;

  void PushSync(SyncFunction fn, Context exec_ctx, engine::VarList const_vars,
                engine::VarList mutable_vars, FnProperty prop = FnProperty::kNormal,
                int priority = 0, const char* name = nullptr) {
    PushAsync(
        [fn = std::move(fn)](RunContext run_ctx, engine::CallbackOnComplete on_complete) {
          fn(std::move(run_ctx));
          on_complete();
        },
        exec_ctx, const_vars, mutable_vars, prop, priority, name);
  }

  /*! \brief The engine of the process, made on first use. */
  static Engine* Get();
  /*! \brief The same as a shared pointer. The engine lasts as long as the process. */
  static std::shared_ptr<Engine> _GetSharedRef();
};

}  // namespace quorvel
