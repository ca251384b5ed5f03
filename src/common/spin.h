/*!
 * \file spin.h
 * \brief Waiting without sleeping, since it takes up to 50 µs to wake a thread.
 */
#pragma once

#include <atomic>
#include <chrono>
#include <thread>

namespace quorvel::common {

inline void Pause() {
#if defined(__x86_64__) || defined(__i386__)
  __builtin_ia32_pause();
#endif
}

/*! \brief A lock for a few instructions: its waiters do not sleep. */
class SpinLock {
 public:
  void lock() {
    while (locked_.exchange(true, std::memory_order_acquire)) {
      for (int tries = 0; locked_.load(std::memory_order_relaxed); ++tries) {
        // The holder may have lost its core.
        if (tries < 100) {
          Pause();
        } else {
          std::this_thread::yield();
        }
      }
    }
  }
  void unlock() { locked_.store(false, std::memory_order_release); }

 private:
  std::atomic<bool> locked_{false};
};

/*! \brief Looks for about 25 µs whether the condition comes true, and returns whether it did. */
template <typename Condition>
bool SpinUntil(const Condition& condition) {
  static const bool alone = std::thread::hardware_concurrency() == 1;
  if (alone) return condition();
  const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(25);
  do {
    for (int i = 0; i < 16; ++i) {
      if (condition()) return true;
      Pause();
    }
    // The thread that makes it true may be queued behind this one: the system likes to wake a
    // thread on the core of whoever wakes it.
    std::this_thread::yield();
  } while (std::chrono::steady_clock::now() < end);
  return condition();
}

}  // namespace quorvel::common
