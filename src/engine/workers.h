/*!
 * \file workers.h
 * \brief The threads of the engines.
 */
#pragma once

#include <kestro/spin.h>

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <thread>
#include <vector>

#include "engine/threaded_engine.h"

namespace quorvel::engine {

/*! \brief Threads that run the operations of one queue. */
class Workers {
 public:
  enum Order {
    kFifoOrder,
    /*! \brief By priority. These threads sleep whenever there is nothing to do. */
    kPriorityOrder
  };

  Workers(ThreadedEngine* engine, int threads, Order order);
  ~Workers() { Stop(); }

  void Push(OprBlock* block);
  /*! \brief Ends the threads. What is queued then, or later, is never run. */
  void Stop();

 private:
  /*! \brief Waits for a block; null once the threads are to end. */
  OprBlock* Pop();
  OprBlock* Take();
  /*!
   * \brief Whether the caller is to wake a thread: one at a time, since waking costs more than most
   *  operations. The thread that takes up work sees to it that the rest does not wait for long.
   */
  bool MustWake();

  const Order order_;
  kestro::SpinLock lock_;
  std::atomic<bool> stopped_{false};
  std::atomic<size_t> queued_{0};
  OprBlock* first_ = nullptr;
  OprBlock* last_ = nullptr;
  std::vector<OprBlock*> heap_;
  size_t sleeping_ = 0;
  /*! \brief A thread looks for work, or one is on its way out of sleep. */
  bool looking_ = false;
  bool woken_ = false;
  std::condition_variable_any wake_;
  std::vector<std::thread> threads_;
};

}  // namespace quorvel::engine
