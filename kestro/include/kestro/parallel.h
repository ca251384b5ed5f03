/*! \file parallel.h
 *  \brief The one loop over threads that everything in the library uses. */
#pragma once

#include <cstddef>
#include <type_traits>

namespace kestro {

/*! \brief Threads that one loop may use: as many as the OpenMP runtime would take by default. */
int MaxThreads();

/*! \brief How many pieces of size `b` cover `a`. */
constexpr size_t DivideUp(size_t a, size_t b) { return (a + b - 1) / b; }

namespace parallel {

using Body = void (*)(void* context, size_t begin, size_t end);
void Run(size_t count, size_t grain, Body body, void* context);
void RunMeasured(size_t count, size_t grain, Body body, void* context);
using SlotBody = void (*)(void* context, size_t begin, size_t end, size_t slot);
void RunInSlots(size_t count, size_t grain, size_t pieces_of_thread, SlotBody body, void* context);

template <typename F>
void Call(void* context, size_t begin, size_t end) {
  (*static_cast<F*>(context))(begin, end);
}
template <typename F>
void* Context(F& body) {
  return const_cast<void*>(static_cast<const void*>(&body));
}

}  // namespace parallel

/*!
 * \brief Calls body(begin, end) for ranges that together cover [0, count), on several threads.
 *
 * No range but the last is shorter than `grain`, and up to `grain` elements run on the calling
 * thread alone. How the ranges are cut depends on the number of threads: a sum that must not depend
 * on it runs over blocks of its own choosing. An exception of a body reaches the caller.
 */
template <typename F>
void ParallelFor(size_t count, size_t grain, F&& body) {
  if (count == 0) return;
  if (count <= grain || MaxThreads() == 1) {
    body(size_t{0}, count);
  } else {
    parallel::Run(count, grain, parallel::Call<std::remove_reference_t<F>>,
                  parallel::Context(body));
  }
}

/*!
 * \brief ParallelFor for many elements of unknown cost.
 *
 * The calling thread begins alone. It calls for others once it sees that the rest will take longer
 * than waking them. `grain` is the least number of elements worth a look at the clock.
 */
template <typename F>
void ParallelForMeasured(size_t count, size_t grain, F&& body) {
  if (count == 0) return;
  if (count <= grain || MaxThreads() == 1) {
    body(size_t{0}, count);
  } else {
    parallel::RunMeasured(count, grain, parallel::Call<std::remove_reference_t<F>>,
                          parallel::Context(body));
  }
}

/*!
 * \brief Calls body(task, slot) for the tasks from 0 to count - 1, on several threads.
 *
 * Calls that run at the same time have different slots, all below MaxThreads(), so that each slot
 * can have a workspace. A slot mostly stays with one thread and gets neighbouring tasks.
 */
template <typename F>
void ParallelTasks(size_t count, F&& body) {
  const auto run = [](void* context, size_t task, size_t end, size_t slot) {
    for (; task < end; ++task) (*static_cast<std::remove_reference_t<F>*>(context))(task, slot);
  };
  if (count <= 1 || MaxThreads() == 1) {
    run(parallel::Context(body), 0, count, 0);
  } else {
    parallel::RunInSlots(count, 1, 16, run, parallel::Context(body));
  }
}

}  // namespace kestro
