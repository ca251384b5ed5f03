/*
 * Runs each pushed operation on the pushing thread before the push returns, so that the waits have
 * nothing to do. Push and PushAsync both lead to Run, which takes the turn, calls the function and
 * looks at what the callback left in a Completion. The turn is one mutex for the whole process,
 * with a flag for each thread.
 */
#include <kestro/logging.h>
#include <kestro/process.h>
#include <vexil/tensor.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "common/device.h"
#include "engine/engine_impl.h"

namespace quorvel::engine {
namespace {

struct NaiveEngineOpr : Opr {
  explicit NaiveEngineOpr(Engine::AsyncFunction fn) : fn(std::move(fn)) {}
  Engine::AsyncFunction fn;
};

/*! \brief What the callback of one push has been told. */
struct Completion {
  // Set after the failure is stored, so that whoever sees it true may read the failure.
  std::atomic<bool> done{false};
  std::exception_ptr failure;
};

class NaiveEngine final : public Engine {
 public:
  void NotifyShutdown() override {}

  // Nothing is ever pending on a variable, so that any distinct addresses serve.
  Var* NewVariable(OldValue) override { return reinterpret_cast<Var*>(++variables_); }

  // The variable lists are dropped: the order of the pushes already orders the operations.
  Opr* NewOperator(AsyncFunction fn, VarList, VarList, FnProperty, const char*) override {
    return new NaiveEngineOpr(std::move(fn));
  }
  void DeleteOperator(Opr* op) override { delete static_cast<NaiveEngineOpr*>(op); }

  void Push(Opr* op, Context exec_ctx, int, bool) override {
    Run(static_cast<NaiveEngineOpr*>(op)->fn, exec_ctx);
  }
  void PushAsync(AsyncFunction fn, Context exec_ctx, VarList, VarList, FnProperty, int,
                 const char*) override {
    Run(fn, exec_ctx);
  }
  void DeleteVariable(SyncFunction delete_fn, Context, Var*) override {
    // Nothing uses it any more, so that this need not wait for a turn.
    delete_fn({&stream_});
  }

  void WaitForVar(Var*) override {}
  void WaitForAll() override {}
  void Stop() override {}

 private:
  void Run(const AsyncFunction& fn, Context exec_ctx) {
    common::CheckCpu(exec_ctx, "GPU is not enabled");
    const Turn turn(true);
    auto completion = std::make_unique<Completion>();
    fn({&stream_}, {OnComplete, this, completion.get()});
    // Read once, since the record may be moved away before the check below.
    const bool completed = completion->done;
    if (!completed) {
      // The callback may still be called later, and writes there.
      unreported_.push_back(std::move(completion));
    }
    CHECK(completed) << "NaiveEngine only support synchronize Push so far";
    // The failure reaches whoever pushed, at the push itself rather than at a later wait.
    if (completion->failure != nullptr) std::rethrow_exception(completion->failure);
  }

  static void OnComplete(Engine*, void* param, std::exception_ptr failure) {
    auto* completion = static_cast<Completion*>(param);
    completion->failure = std::move(failure);
    completion->done = true;
  }

  // Incremented before use, so that the first handle is 1 rather than null. Handles are only
  // numbers and must not be dereferenced.
  std::atomic<uintptr_t> variables_{0};
  vexil::Stream<vexil::cpu> stream_;
  std::vector<std::unique_ptr<Completion>> unreported_;
};

}  // namespace

Engine* CreateNaiveEngine() { return new NaiveEngine(); }

// Locks or unlocks only when the thread's state changes, and returns the previous state. If a
// thread that has the turn asks again, it gets true and no second lock, which would block it on
// its own mutex.
bool Turn::Set(bool has) {
  static auto& turn = *new kestro::HeldAtFork<std::mutex>;
  static thread_local bool has_turn = false;
  if (has && !has_turn) turn.lock();
  if (!has && has_turn) turn.unlock();
  return std::exchange(has_turn, has);
}

bool IsNaive(const Engine& engine) { return dynamic_cast<const NaiveEngine*>(&engine) != nullptr; }

}  // namespace quorvel::engine
