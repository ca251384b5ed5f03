/*!
 * \file spin.h
 * \brief Waiting without sleeping, since it takes up to 50 µs to wake a thread.
 */
#pragma once

#include <kestro/process.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace kestro {

inline void Pause() {
#if defined(__x86_64__) || defined(__i386__)
  __builtin_ia32_pause();
#endif
}

/*!
 * \brief A lock for a few instructions: its waiters do not sleep. A forked process takes it over
 * from a thread that it does not have.
 */
class SpinLock {
 public:
  void lock() {
    while (!try_lock()) {
      for (int tries = 0; holder_.load(std::memory_order_relaxed) == generation; ++tries) {
        // The holder may have lost its core.
        if (tries < 100) {
          Pause();
        } else {
          std::this_thread::yield();
        }
      }
    }
  }
  bool try_lock() { return holder_.exchange(generation, std::memory_order_acquire) != generation; }
  void unlock() { holder_.store(0, std::memory_order_release); }

 private:
  /*! \brief The generation of the process that holds it; 0 if it is free. */
  std::atomic<uint32_t> holder_{0};
};

inline const bool has_one_core = std::thread::hardware_concurrency() == 1;

/*!
 * \brief Looks for a while whether a condition comes true, and returns whether it did.
 * \param looks How often it looks before it lets other threads have the core.
 */
template <typename Condition>
bool SpinUntil(const Condition& condition,
               std::chrono::microseconds patience = std::chrono::microseconds(25), int looks = 16) {
  if (condition()) return true;
  if (has_one_core) return false;
  const auto end = std::chrono::steady_clock::now() + patience;
  do {
    for (int i = 0; i < looks; ++i) {
      if (condition()) return true;
      Pause();
    }
    // The thread that makes it true may be queued behind this one: the system likes to wake a
    // thread on the core of whoever wakes it.
    std::this_thread::yield();
  } while (std::chrono::steady_clock::now() < end);
  return condition();
}

}  // namespace kestro
