/*! \file parallel.h
 *  \brief The one loop over threads that everything in the library uses. */
#pragma once

#include <cstddef>
#include <type_traits>

namespace kestro {

/*! \brief Threads that one loop may use: as many as the OpenMP runtime would take by default. */
int MaxThreads();

namespace parallel {

using Body = void (*)(void* context, size_t begin, size_t end);
void Run(size_t count, size_t grain, Body body, void* context);
void RunMeasured(size_t count, size_t grain, Body body, void* context);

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
 * No range is shorter than `grain` unless `count` is, and up to `grain` elements run on the calling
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

}  // namespace kestro
