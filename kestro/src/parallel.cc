#include <kestro/parallel.h>
#include <omp.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <algorithm>
#include <atomic>
#include <chrono>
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
/*! \brief A number of its own for each thread. */
size_t ThreadNumber() {
  static std::atomic<size_t> threads{0};
  thread_local const size_t number = threads.fetch_add(1, std::memory_order_relaxed);
  return number;
}

/*! \brief Pieces next to each other that wait for a thread. */
struct alignas(64) Span {
  std::atomic<size_t> next;
  size_t end;
};

void Run(size_t count, size_t grain, Body body, void* context) {
  // Four pieces a thread even out cores that are slowed by others.
  const size_t threads = MaxThreads();
  const size_t piece = std::max(grain, count / (4 * threads) + 1);
  const size_t pieces = (count + piece - 1) / piece;
  std::vector<Span> spans(std::min(threads, pieces));
  for (size_t i = 0; i < spans.size(); ++i) {
    spans[i].next = pieces * i / spans.size();
    spans[i].end = pieces * (i + 1) / spans.size();
  }
  // A thread begins where it began in the last loop, whose memory may still be in its cache. Then
  // it helps the others.
  const auto take_pieces = [&](size_t) {
    const size_t home = ThreadNumber();
    for (size_t k = 0; k < spans.size(); ++k) {
      Span& span = spans[(home + k) % spans.size()];
      for (size_t i; (i = span.next.fetch_add(1, std::memory_order_relaxed)) < span.end;) {
        body(context, i * piece, std::min(count, (i + 1) * piece));
      }
    }
  };
  // Isolated, so that a thread that waits in an inner loop does not begin another part of an outer
  // one. The arena is that of the calling thread: callers in a common one would wait for each
  // other.
  tbb::this_task_arena::isolate(
      [&] { tbb::parallel_for(size_t{0}, spans.size(), take_pieces, tbb::simple_partitioner()); });
}
#endif

void RunMeasured(size_t count, size_t grain, Body body, void* context) {
  using Clock = std::chrono::steady_clock;
  // Threads that sleep take about as long to come.
  constexpr std::chrono::duration<double, std::micro> kWorthWaking(30);
  const auto start = Clock::now();
  size_t done = 0;
  // A look at the clock costs about as much as a few dozen cheap elements, so they become rarer.
  for (size_t piece = grain; done < count; piece = 3 * done) {
    const size_t end = std::min(count, done + piece);
    body(context, done, end);
    done = end;
    if (done < count && (Clock::now() - start) * (double(count - done) / done) > kWorthWaking) {
      struct Rest {
        Body body;
        void* context;
        size_t offset;
      } rest{body, context, done};
      Run(
          count - done, grain,
          [](void* context, size_t begin, size_t end) {
            const Rest& rest = *static_cast<Rest*>(context);
            rest.body(rest.context, rest.offset + begin, rest.offset + end);
          },
          &rest);
      return;
    }
  }
}

}  // namespace parallel
}  // namespace kestro
