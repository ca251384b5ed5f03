#include <kestro/parallel.h>
#include <omp.h>
#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <algorithm>
#include <future>
#include <vector>

namespace kestro {

int MaxThreads() {
  static const int threads = std::max(1, omp_get_max_threads());
  return threads;
}

namespace parallel {

#ifdef __SANITIZE_THREAD__
// The thread sanitizer does not see how oneTBB hands work over and would report every loop.
void Run(size_t count, size_t grain, Body body, void* context) {
  const size_t piece = std::max(grain, count / static_cast<size_t>(MaxThreads()) + 1);
  std::vector<std::future<void>> pieces;
  for (size_t begin = 0; begin < count; begin += piece) {
    const size_t end = std::min(count, begin + piece);
    pieces.push_back(std::async(std::launch::async, body, context, begin, end));
  }
  for (auto& done : pieces) done.get();
}
#else
void Run(size_t count, size_t grain, Body body, void* context) {
  // Never destroyed: at exit, other threads may still be in a loop.
  static auto& arena = *new tbb::task_arena(MaxThreads());
  // Four pieces a thread even out cores that are slowed by others.
  const size_t piece = std::max(grain, count / (4 * static_cast<size_t>(MaxThreads())) + 1);
  arena.execute([&] {
    tbb::parallel_for(
        tbb::blocked_range<size_t>(0, count, piece),
        [&](const tbb::blocked_range<size_t>& range) { body(context, range.begin(), range.end()); },
        tbb::simple_partitioner());
  });
}
#endif

}  // namespace parallel
}  // namespace kestro
