/*!
 * \file threaded_engine.h
 * \brief What the engines with worker threads share: finding out which operations may run.
 */
#pragma once

#include <kestro/spin.h>
#include <quorvel/engine.h>

#include <atomic>
#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <utility>

#include "engine/failures.h"

namespace quorvel::engine {

struct OprBlock;
class Workers;

/*! \brief A variable that an operation reads or writes, and its place in the variable's queue. */
struct Dependency {
  OprBlock* block;
  bool write;
  Dependency* next;
};

/*!
 * \brief A variable with the operations that wait for it, in the order of their pushes.
 *
 * Reads run together and writes alone. What comes behind a write waits for it, even while earlier
 * reads still run, so that readers cannot keep a writer out.
 */
class ThreadedVar : public Var {
 public:
  /*! \brief Lets the operation have the variable at once, and returns true, or queues it. */
  bool Append(Dependency* dependency);
  /*! \brief The end of a read or write. Returns the list of those that may have it now. */
  Dependency* CompleteReadDependency();
  Dependency* CompleteWriteDependency();
  /*! \brief Whether no write is running or queued; then also tells its failures. */
  bool ReadReady(FailureList* failures);

  /*! \brief Belongs to the operation that writes the variable; readers may look at it. */
  Spoiled spoiled;
  /*! \brief In a forked process: the one failure of all that was cut off, which a wait tells. */
  static inline auto& cut_off = *new std::shared_ptr<Failure>;

 private:
  /*! \brief Frees a variable from the operations that a fork has cut off. Expects the lock. */
  void ForgetAncestors();

  kestro::SpinLock lock_;
  bool writing_ = false;
  int32_t num_pending_reads_ = 0;
  /*! \brief That of the process whose operations the variable knows. */
  uint32_t generation_ = kestro::generation;
  /*! \brief The queue; its front is a write whenever the variable is being read. */
  Dependency* first_ = nullptr;
  Dependency* last_ = nullptr;
};

/*! \brief A function with its variables. These lie behind it in memory, the ones it reads first. */
struct ThreadedOpr : Opr {
  ThreadedOpr(Engine::AsyncFunction fn, FnProperty prop, size_t reads, size_t writes) noexcept
      : fn(std::move(fn)), prop(prop), reads(reads), writes(writes), unused(0), in_network(0) {}

  size_t size() const { return reads + writes; }
  ThreadedVar** vars() { return reinterpret_cast<ThreadedVar**>(this + 1); }

  Engine::AsyncFunction fn;
  /*! \brief The variable that is freed when the operation ends. */
  ThreadedVar* deletes = nullptr;
  FnProperty prop;
  /*! \brief The pushes that have not ended, and one for the owner if there is one. */
  std::atomic<int> references{1};
  // Narrow, so that an operation on three variables fits into one line of the cache.
  uint32_t reads;
  uint32_t writes;
  /*! \brief How many of those that it writes, the first ones, it also computes from. */
  uint32_t updates = 0;
  /*! \brief Room behind the variables, left by those that were listed again. */
  uint32_t unused : 31;
  /*! \brief Whether it is pushed again and again, as a node of a network. */
  uint32_t in_network : 1;
};

/*! \brief One push of an operation. Its dependencies lie behind it in memory. */
struct OprBlock {
  explicit OprBlock(ThreadedOpr* opr) noexcept
      : opr(opr), wait(static_cast<int>(opr->size()) + 1) {}

  Dependency* dependencies() { return reinterpret_cast<Dependency*>(this + 1); }

  ThreadedOpr* opr;
  /*! \brief The variables that it may not have yet, and one more for the pushing thread. */
  std::atomic<int> wait;
  /*! \brief What must happen before the block is freed: the function's return and its report. */
  std::atomic<int> events{2};
  int priority = 0;
  /*! \brief See WaitForAll. */
  int round = 0;
  /*! \brief See Failures::now. */
  uint64_t pushed = 0;
  /*! \brief Who runs it; null if whoever finds it ready does. */
  Workers* workers = nullptr;
  /*! \brief The next block in the queue of the workers. */
  OprBlock* next = nullptr;
};

/*!
 * \brief Orders operations by their variables.
 *
 * Nothing schedules: the thread that ends an operation hands those that it held up to the workers.
 * What derives from this class decides which workers these are.
 */
class ThreadedEngine : public Engine {
 public:
  void NotifyShutdown() override { shutting_down_ = true; }
  Var* NewVariable(OldValue old_value) override;
  Opr* NewOperator(AsyncFunction fn, VarList const_vars, VarList mutable_vars, FnProperty prop,
                   const char* name) override;
  void DeleteOperator(Opr* op) override;
  void Push(Opr* op, Context exec_ctx, int priority, bool profiling) override;
  void PushAsync(AsyncFunction fn, Context exec_ctx, VarList const_vars, VarList mutable_vars,
                 FnProperty prop, int priority, const char* name) override;
  void DeleteVariable(SyncFunction delete_fn, Context exec_ctx, Var* var) override;
  void WaitForVar(Var* var) override;
  void WaitForAll() override;
  void Stop() override;

  /*! \brief Fails if a variable is listed more than once. */
  static void CheckDuplicate(VarList const_vars, VarList mutable_vars);

  /*! \brief Runs an operation whose turn has come. */
  void ExecuteOprBlock(OprBlock* block);

  /*! \brief In a forked process: goes on without the threads, and what they had to do. */
  void ForgetThreads();

 protected:
  ThreadedEngine();
  /*! \brief The workers for such an operation, made if need be. Called on the pushing thread. */
  virtual Workers* WorkersFor(FnProperty prop, Context ctx) = 0;
  /*! \brief Ends the workers after the operations that they are running. */
  virtual void StopWorkers() = 0;
  /*! \brief Has new workers made when they are next needed. */
  virtual void ForgetWorkers() = 0;
  bool stopped() const { return stopped_; }

 private:
  void PushBlock(ThreadedOpr* opr, Workers* workers, int priority);
  FailureList FailuresOfReads(OprBlock* block);
  static void OnCompleteStatic(Engine* engine, void* block, std::exception_ptr failure);
  void OnComplete(OprBlock* block, const FailureList& failures, bool ran);
  /*! \brief Hands operations on whose last variable this was; `here` collects those to run here. */
  void Release(Dependency* granted, bool debug, OprBlock** here);
  void RunHere(OprBlock* first);
  /*! \brief Whether all operations of a round have ended. */
  bool Idle(int round) const;
  /*! \brief Waits for a condition, and looks at it again when `wake` is notified. Throws if the
   *  engine was stopped first. */
  template <typename Condition>
  void Wait(const Condition& condition, std::condition_variable* wake);
  void WakeAll();

  std::atomic<bool> shutting_down_{false};
  std::atomic<bool> stopped_{false};
  const bool debug_log_;
  /*! \brief With debug_log_: what the last WaitForVar waits for, and the operation it released. */
  std::atomic<ThreadedVar*> traced_var_{nullptr};
  std::atomic<OprBlock*> traced_block_{nullptr};
  Failures failures_;

  /*! \brief Held while somebody waits for all. */
  std::mutex rounds_mutex_;
  // Two counters for each round, so that pushing threads and workers do not fight over one.
  alignas(64) std::atomic<uint64_t> pushed_[2]{};
  /*! \brief To which of the two rounds an operation that is pushed belongs. */
  std::atomic<int> round_{0};
  /*! \brief Held while an operation takes its place at several variables. */
  kestro::SpinLock push_lock_;
  alignas(64) std::atomic<uint64_t> completed_[2]{};
  alignas(64) std::atomic<int> sleeping_waiters_{0};
  std::mutex sleep_mutex_;
  /*! \brief One for each sleeping waiter, so that a result wakes only those that wait for it. */
  std::list<std::condition_variable*> sleepers_;
};

}  // namespace quorvel::engine
