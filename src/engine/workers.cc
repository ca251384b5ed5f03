/*
 * Hands queued operations to a set of threads, in order of arrival through a linked list or by
 * priority through a heap. Push adds a block; each thread loops on Pop, which waits, takes one
 * block and may wake the next sleeper. One spin lock guards the queue and the flags that limit
 * wake-ups. Stop ends the loops by making Pop return null.
 */
#include "engine/workers.h"

#include <kestro/process.h>

#include <algorithm>
#include <mutex>

namespace quorvel::engine {
namespace {

bool LessUrgent(const OprBlock* a, const OprBlock* b) { return a->priority < b->priority; }

}  // namespace

Workers::Workers(ThreadedEngine* engine, int threads, Order order) : order_(order) {
  try {
    for (int i = 0; i < threads; ++i) {
      threads_.push_back(kestro::StartThread([this, engine] {
        while (OprBlock* block = Pop()) engine->ExecuteOprBlock(block);
      }));
    }
  } catch (...) {
    // The destructor does not run after a throw, and destroying a std::thread that is still
    // joinable would end the process.
    Stop();
    throw;
  }
}

void Workers::Push(OprBlock* block) {
  bool wake;
  {
    const std::lock_guard<kestro::SpinLock> lock(lock_);
    if (order_ == kPriorityOrder) {
      heap_.push_back(block);
      std::push_heap(heap_.begin(), heap_.end(), LessUrgent);
    } else {
      (first_ == nullptr ? first_ : last_->next) = block;
      last_ = block;
    }
    queued_.store(queued_.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    wake = MustWake();
  }
  if (wake) wake_.notify_one();
}

// Needs the lock. woken_ stays set until a sleeper is up, so several quick pushes send one
// notification.
bool Workers::MustWake() {
  if (queued_.load(std::memory_order_relaxed) == 0 || looking_ || woken_ || sleeping_ == 0) {
    return false;
  }
  woken_ = true;
  return true;
}

OprBlock* Workers::Take() {
  queued_.store(queued_.load(std::memory_order_relaxed) - 1, std::memory_order_relaxed);
  if (order_ == kPriorityOrder) {
    std::pop_heap(heap_.begin(), heap_.end(), LessUrgent);
    OprBlock* block = heap_.back();
    heap_.pop_back();
    return block;
  }
  OprBlock* block = first_;
  // last_ goes stale when the list empties, but Push follows it only while first_ is set.
  first_ = std::exchange(block->next, nullptr);
  return block;
}

OprBlock* Workers::Pop() {
  const auto awaited = [this] {
    return queued_.load(std::memory_order_relaxed) != 0 || stopped_.load(std::memory_order_relaxed);
  };
  std::unique_lock<kestro::SpinLock> lock(lock_);
  // At most one thread spins, without the lock. Another may take the block before it has the lock
  // again, hence the loop below.
  if (!awaited() && order_ == kFifoOrder && !looking_) {
    looking_ = true;
    lock.unlock();
    kestro::SpinUntil(awaited);
    lock.lock();
    looking_ = false;
  }
  while (!awaited()) {
    ++sleeping_;
    wake_.wait(lock);
    --sleeping_;
    woken_ = false;
  }
  if (stopped_) return nullptr;
  OprBlock* block = Take();
  const bool wake = MustWake();
  lock.unlock();
  if (wake) wake_.notify_one();
  return block;
}

void Workers::Stop() {
  {
    const std::lock_guard<kestro::SpinLock> lock(lock_);
    stopped_ = true;
  }
  wake_.notify_all();
  for (std::thread& thread : threads_) {
    // One of them may be the thread that ends the process.
    if (thread.joinable() && thread.get_id() != std::this_thread::get_id()) thread.join();
  }
}

}  // namespace quorvel::engine
