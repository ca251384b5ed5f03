#include "engine/threaded_engine.h"

#include <cxxabi.h>
#include <kestro/logging.h>
#include <kestro/parameter.h>

#include <algorithm>
#include <set>

#include "common/device.h"
#include "common/pool.h"
#include "engine/workers.h"

namespace quorvel::engine {
namespace {

void DropReference(ThreadedOpr* opr) {
  if (opr->references.load(std::memory_order_acquire) == 1 ||
      opr->references.fetch_sub(1, std::memory_order_acq_rel) == 1) {
    common::PoolDelete(opr, (opr->size() + opr->unused) * sizeof(ThreadedVar*));
  }
}

/*! \brief One of the two events after which a block is freed. */
void EndOf(OprBlock* block) {
  if (block->events.load(std::memory_order_acquire) == 1 ||
      block->events.fetch_sub(1, std::memory_order_acq_rel) == 1) {
    ThreadedOpr* opr = block->opr;
    common::PoolDelete(block, opr->size() * sizeof(Dependency));
    DropReference(opr);
  }
}

/*! \brief Whether a variable that is read may be listed again. Few are compared, many suspected. */
bool MayRepeatReads(ThreadedOpr* opr) {
  if (opr->size() > 8) return true;
  ThreadedVar** const vars = opr->vars();
  bool repeats = false;
  for (size_t i = 0; i < opr->reads; ++i) {
    for (size_t j = i + 1; j < opr->size(); ++j) repeats |= vars[i] == vars[j];
  }
  return repeats;
}

/*!
 * \brief Leaves an operation one place at each of its variables.
 *
 * A second one would wait for the first if that is a write, or if another thread's write came in
 * between.
 */
void DropRepeatedReads(ThreadedOpr* opr) {
  ThreadedVar **const reads = opr->vars(), **const writes = reads + opr->reads;
  std::sort(reads, writes);
  const auto is_read = [&](ThreadedVar* var) { return std::binary_search(reads, writes, var); };
  ThreadedVar** const updated = std::partition(writes, writes + opr->writes, is_read);
  const auto is_updated = [&](ThreadedVar* var) { return std::count(writes, updated, var) != 0; };
  ThreadedVar** const end = std::remove_if(reads, std::unique(reads, writes), is_updated);
  if (end != writes) std::copy(writes, writes + opr->writes, end);
  opr->unused = writes - end;
  opr->reads = end - reads;
  opr->updates = updated - writes;
}

using OwnedOpr = std::unique_ptr<ThreadedOpr, void (*)(ThreadedOpr*)>;

OwnedOpr NewThreadedOpr(Engine::AsyncFunction fn, FnProperty prop, VarList reads, VarList writes) {
  auto* opr = common::PoolNew<ThreadedOpr>((reads.size() + writes.size()) * sizeof(ThreadedVar*),
                                           std::move(fn), prop, reads.size(), writes.size());
  ThreadedVar** vars = opr->vars();
  for (VarList list : {reads, writes}) {
    for (Var* var : list) {
      // The worker that used them last has them in its cache; this fetches all at the same time.
      __builtin_prefetch(var, 1);
      *vars++ = static_cast<ThreadedVar*>(var);
    }
  }
  if (reads.size() != 0 && MayRepeatReads(opr)) DropRepeatedReads(opr);
  return OwnedOpr(opr, DropReference);
}

/*!
 * \brief Whether the old value of a variable, if it has one, may still be used after a failure.
 *
 *     who was to write it   never began                     broke off
 *     a pushed function     yes                             no
 *     a node of a network   only if it computes from that   the same
 *
 * So after a failed batch, a network goes on with its states and with sums of gradients. A node
 * that fails has added nothing to a sum yet, but may have changed a state.
 */
bool OldValueStands(const ThreadedOpr& opr, size_t i, bool ran) {
  return opr.in_network ? i < opr.reads + opr.updates : !ran;
}

void CheckDevice(Context ctx) { common::CheckCpu(ctx, "Please compile with CUDA enabled"); }

}  // namespace

void ThreadedVar::ForgetAncestors() {
  // While a write was running, it may have been changing the list.
  if (writing_) new (&spoiled) Spoiled{{}, std::min(spoiled.old_value, OldValue::kNone)};
  // The queue begins with a write.
  if (writing_ || first_ != nullptr) spoiled.failures.push_back(cut_off);
  writing_ = false;
  num_pending_reads_ = 0;
  first_ = last_ = nullptr;
  generation_ = kestro::generation;
}

bool ThreadedVar::Append(Dependency* dependency) {
  const std::lock_guard<kestro::SpinLock> lock(lock_);
  if (generation_ != kestro::generation) ForgetAncestors();
  if (first_ == nullptr && !writing_ && !(dependency->write && num_pending_reads_ != 0)) {
    if (dependency->write) {
      writing_ = true;
    } else {
      ++num_pending_reads_;
    }
    return true;
  }
  (first_ == nullptr ? first_ : last_->next) = dependency;
  last_ = dependency;
  return false;
}

Dependency* ThreadedVar::CompleteReadDependency() {
  const std::lock_guard<kestro::SpinLock> lock(lock_);
  if (--num_pending_reads_ != 0 || first_ == nullptr) return nullptr;
  writing_ = true;
  Dependency* write = first_;
  first_ = std::exchange(write->next, nullptr);
  return write;
}

Dependency* ThreadedVar::CompleteWriteDependency() {
  const std::lock_guard<kestro::SpinLock> lock(lock_);
  Dependency* const granted = first_;
  if (granted == nullptr || !granted->write) {
    writing_ = false;
    Dependency** end = &first_;
    for (; *end != nullptr && !(*end)->write; end = &(*end)->next) ++num_pending_reads_;
    Dependency* const rest = *end;
    *end = nullptr;
    first_ = rest;
  } else {
    first_ = std::exchange(granted->next, nullptr);
  }
  return granted;
}

bool ThreadedVar::ReadReady(FailureList* failures) {
  const std::lock_guard<kestro::SpinLock> lock(lock_);
  if (generation_ != kestro::generation) ForgetAncestors();
  if (writing_ || first_ != nullptr) return false;
  *failures = spoiled.failures;
  return true;
}

ThreadedEngine::ThreadedEngine() : debug_log_(kestro::GetEnv("QUORVEL_ENGINE_INFO", false)) {}

Var* ThreadedEngine::NewVariable(OldValue old_value) {
  auto* var = common::PoolNew<ThreadedVar>(0);
  var->spoiled.old_value = old_value;
  return var;
}

Opr* ThreadedEngine::NewOperator(AsyncFunction fn, VarList const_vars, VarList mutable_vars,
                                 FnProperty prop, const char*) {
  ThreadedOpr* opr = NewThreadedOpr(std::move(fn), prop, const_vars, mutable_vars).release();
  opr->in_network = true;
  return opr;
}

void ThreadedEngine::CheckDuplicate(VarList const_vars, VarList mutable_vars) {
  const std::set<Var*> reads(const_vars.begin(), const_vars.end());
  const std::set<Var*> writes(mutable_vars.begin(), mutable_vars.end());
  if (reads.size() != const_vars.size()) LOG(FATAL) << "duplicate items found in `const_vars`";
  if (writes.size() != mutable_vars.size()) LOG(FATAL) << "duplicate items found in `mutable_vars`";
  for (Var* var : reads) {
    if (writes.count(var) == 0) continue;
    LOG(FATAL) << "duplicate items found between `const_vars` and `mutable_vars`";
  }
}

void ThreadedEngine::DeleteOperator(Opr* op) { DropReference(static_cast<ThreadedOpr*>(op)); }

void ThreadedEngine::Push(Opr* op, Context exec_ctx, int priority, bool) {
  CheckDevice(exec_ctx);
  auto* opr = static_cast<ThreadedOpr*>(op);
  Workers* workers = opr->prop == FnProperty::kAsync ? nullptr : WorkersFor(opr->prop, exec_ctx);
  opr->references.fetch_add(1, std::memory_order_relaxed);
  OwnedOpr reference(opr, DropReference);
  PushBlock(opr, workers, priority);
  reference.release();
}

void ThreadedEngine::PushAsync(AsyncFunction fn, Context exec_ctx, VarList const_vars,
                               VarList mutable_vars, FnProperty prop, int priority, const char*) {
  CheckDevice(exec_ctx);
  Workers* workers = prop == FnProperty::kAsync ? nullptr : WorkersFor(prop, exec_ctx);
  OwnedOpr opr = NewThreadedOpr(std::move(fn), prop, const_vars, mutable_vars);
  PushBlock(opr.get(), workers, priority);
  opr.release();
}

void ThreadedEngine::DeleteVariable(SyncFunction delete_fn, Context, Var* var) {
  OwnedOpr opr = NewThreadedOpr(
      [delete_fn = std::move(delete_fn)](RunContext run_ctx, CallbackOnComplete on_complete) {
        delete_fn(std::move(run_ctx));
        on_complete();
      },
      FnProperty::kAsync, {}, {var});
  opr->deletes = static_cast<ThreadedVar*>(var);
  PushBlock(opr.get(), nullptr, 0);
  opr.release();
}

/*! \brief Fails only before the operation takes its place at any variable. */
void ThreadedEngine::PushBlock(ThreadedOpr* opr, Workers* workers, int priority) {
  auto* block = common::PoolNew<OprBlock>(opr->size() * sizeof(Dependency), opr);
  block->priority = priority;
  block->pushed = failures_.now();
  block->workers = workers;
  block->round = round_;
  pushed_[block->round].fetch_add(1);
  int granted = 1;
  {
    // Two pushes that each got ahead at one of two variables would wait for each other for good.
    std::unique_lock<kestro::SpinLock> lock(push_lock_, std::defer_lock);
    if (opr->size() > 1) lock.lock();
    for (size_t i = 0; i < opr->size(); ++i) {
      auto* dependency =
          new (block->dependencies() + i) Dependency{block, i >= opr->reads, nullptr};
      granted += opr->vars()[i]->Append(dependency);
    }
  }
  // Until here the count cannot reach 0, so that the block is handed on once.
  if (block->wait.fetch_sub(granted) != granted) return;
  if (workers == nullptr) {
    RunHere(block);
  } else {
    workers->Push(block);
  }
}

void ThreadedEngine::ExecuteOprBlock(OprBlock* block) {
  ThreadedOpr* opr = block->opr;
  const bool debug = debug_log_ && block == traced_block_;
  if (debug) {
    LOG(INFO) << "ExecuteOprBlock " << block << "shutdown_phase=" << shutting_down_;
  }
  FailureList failures = FailuresOfReads(block);
  // What writes nothing reports to somebody, and what frees a variable must not be left out.
  const bool needed = opr->writes == 0 || opr->deletes != nullptr;
  // While the process ends, others may still copy and save what is finished.
  const bool unwanted = !needed && shutting_down_ && opr->prop != FnProperty::kAsync;
  if (unwanted) Merge({failures_.left_out}, &failures);
  if (!needed && !failures.empty()) {
    OnComplete(block, failures, false);
    EndOf(block);
    EndOf(block);
    return;
  }
  RunContext run_ctx;
  if (!failures.empty()) run_ctx.failure = Failures::ToException(failures);
  try {
    if (debug) LOG(INFO) << "ExecuteOprFn ";
    opr->fn(std::move(run_ctx), CallbackOnComplete{OnCompleteStatic, this, block});
    if (debug) LOG(INFO) << "Fin ExecuteOprFn ";
  } catch (const abi::__forced_unwind&) {
    throw;  // An interpreter that is shutting down ends the threads that enter it.
  } catch (...) {
    const FailureList thrown = failures_.Add(std::current_exception(), shutting_down_);
    const bool reported = block->events == 1;
    if (!reported) {
      OnComplete(block, thrown, true);
      EndOf(block);
    }
  }
  EndOf(block);
}

FailureList ThreadedEngine::FailuresOfReads(OprBlock* block) {
  ThreadedOpr* opr = block->opr;
  FailureList all;
  for (size_t i = 0; i < opr->reads + opr->updates; ++i) {
    const Spoiled& variable = opr->vars()[i]->spoiled;
    if (variable.failures.empty()) continue;
    // Whoever was told of some only would meet the others when everything is in order again.
    Merge(opr->writes == 0 ? variable.failures : failures_.Obstacles(variable, block->pushed),
          &all);
  }
  return all;
}

void ThreadedEngine::OnCompleteStatic(Engine* engine, void* param, std::exception_ptr failure) {
  auto* self = static_cast<ThreadedEngine*>(engine);
  auto* block = static_cast<OprBlock*>(param);
  FailureList failures;
  if (failure != nullptr) failures = self->failures_.Add(failure, self->shutting_down_);
  self->OnComplete(block, failures, true);
  EndOf(block);
}

void ThreadedEngine::OnComplete(OprBlock* block, const FailureList& failures, bool ran) {
  ThreadedOpr* opr = block->opr;
  OprBlock* here = nullptr;
  for (size_t i = 0; i < opr->size(); ++i) {
    ThreadedVar* var = opr->vars()[i];
    if (i < opr->reads) {
      Release(var->CompleteReadDependency(), false, &here);
      continue;
    }
    if (var == opr->deletes) {
      common::PoolDelete(var, 0);
      continue;
    }
    Spoiled& spoiled = var->spoiled;
    OldValue& old_value = spoiled.old_value;
    if (!failures.empty()) {
      failures_.Spoil(&spoiled, failures);
      if (!OldValueStands(*opr, i, ran)) old_value = std::min(old_value, OldValue::kNone);
    } else if (ran) {
      if (!spoiled.failures.empty()) failures_.Restore(&spoiled, block->pushed);
      if (spoiled.failures.empty() && old_value == OldValue::kNone) old_value = OldValue::kSome;
    }
    const bool debug = debug_log_ && var == traced_var_;
    if (debug) LOG(INFO) << "Complete write dep for " << var;
    Release(var->CompleteWriteDependency(), debug, &here);
  }
  completed_[block->round].fetch_add(1);
  // Nobody waits for the round that goes on.
  if (sleeping_waiters_ != 0 && block->round != round_ && Idle(block->round)) WakeAll();
  if (here != nullptr) RunHere(here);
}

void ThreadedEngine::Release(Dependency* granted, bool debug, OprBlock** here) {
  while (granted != nullptr) {
    // The block may be freed as soon as its count is 0.
    OprBlock* block = granted->block;
    granted = granted->next;
    if (block->wait.fetch_sub(1) != 1) continue;
    if (debug) {
      LOG(INFO) << "PushToExecute " << block;
      traced_block_ = block;
    }
    if (block->workers == nullptr) {
      block->next = *here;
      *here = block;
    } else {
      block->workers->Push(block);
    }
    if (debug) LOG(INFO) << "Fin PushToExecute " << block;
  }
}

void ThreadedEngine::RunHere(OprBlock* first) {
  // Operations that these make ready wait for their turn here, rather than on the stack.
  static thread_local OprBlock** waiting = nullptr;
  if (waiting != nullptr) {
    while (*waiting != nullptr) waiting = &(*waiting)->next;
    *waiting = first;
    return;
  }
  while (first != nullptr) {
    OprBlock* rest = std::exchange(first->next, nullptr);
    waiting = &rest;
    ExecuteOprBlock(first);
    waiting = nullptr;
    first = rest;
  }
}

void ThreadedEngine::WaitForVar(Var* handle) {
  auto* var = static_cast<ThreadedVar*>(handle);
  FailureList failures;
  if (!var->ReadReady(&failures)) {
    if (debug_log_) {
      LOG(INFO) << "Wait for " << var;
      traced_var_ = var;
    }
    struct Result {
      std::atomic<bool> done{false};
      std::condition_variable wake;
      FailureList failures;
    };
    // Shared, since the wait also ends when the engine is stopped.
    const auto result = std::make_shared<Result>();
    PushAsync(
        [this, var, result](RunContext, CallbackOnComplete on_complete) {
          if (debug_log_) LOG(INFO) << "Sync is executed";
          result->failures = var->spoiled.failures;
          on_complete();
          result->done = true;
          if (sleeping_waiters_ != 0) {
            // A waiter that has just looked at its condition is asleep once the mutex is free.
            { const std::lock_guard<std::mutex> lock(sleep_mutex_); }
            result->wake.notify_one();
          }
          if (debug_log_) LOG(INFO) << "Sync is notified";
        },
        Context(), {var}, {}, FnProperty::kAsync, 0, nullptr);
    Wait([&result] { return result->done.load(); }, &result->wake);
    failures = result->failures;
  }
  if (!failures.empty()) failures_.Throw(failures);
}

void ThreadedEngine::WaitForAll() {
  const std::lock_guard<std::mutex> lock(rounds_mutex_);
  std::condition_variable wake;
  // Others may push without a pause, so what they push from now on belongs to another round. Two
  // rounds have all that was pushed before. Two more are for what that pushes in turn: a callback
  // may run a network with another callback, and free it.
  for (int i = 0; i < 4; ++i) {
    const int old = round_;
    round_ = 1 - old;
    Wait([this, old] { return Idle(old); }, &wake);
  }
  failures_.ThrowOldest();
}

bool ThreadedEngine::Idle(int round) const {
  // In this order: what is pushed in between only makes the numbers differ.
  const uint64_t completed = completed_[round];
  return completed == pushed_[round];
}

template <typename Condition>
void ThreadedEngine::Wait(const Condition& condition, std::condition_variable* wake) {
  // Others may push more before it is looked at again.
  bool finished = false;
  const auto ready = [&] { return (finished = condition()) || stopped_; };
  if (!kestro::SpinUntil(ready)) {
    std::unique_lock<std::mutex> lock(sleep_mutex_);
    const auto place = sleepers_.insert(sleepers_.end(), wake);
    ++sleeping_waiters_;
    wake->wait(lock, ready);
    --sleeping_waiters_;
    sleepers_.erase(place);
  }
  if (!finished) throw kestro::ExitError(failures_.left_out->text);
}

void ThreadedEngine::WakeAll() {
  const std::lock_guard<std::mutex> lock(sleep_mutex_);
  for (std::condition_variable* sleeper : sleepers_) sleeper->notify_one();
}

void ThreadedEngine::Stop() {
  stopped_ = true;
  StopWorkers();
  WakeAll();
}

void ThreadedEngine::ForgetThreads() {
  ForgetWorkers();
  ThreadedVar::cut_off = std::make_shared<Failure>(
      "This was still to be computed when the process forked, which a forked process cannot do");
  for (int round : {0, 1}) completed_[round] = pushed_[round].load();
  new (&rounds_mutex_) std::mutex;
  sleeping_waiters_ = 0;
  new (&sleep_mutex_) std::mutex;
  new (&sleepers_) std::list<std::condition_variable*>;
}

}  // namespace quorvel::engine
