// One pool of threads helps with the loops of all callers. Networks run loops of some ten
// microseconds one after another, and each line of memory that goes from one core to another takes
// up to a microsecond. So helpers stay awake between loops, and share as few lines as they can.
#include <kestro/logging.h>
#include <kestro/parallel.h>
#include <kestro/process.h>
#include <kestro/spin.h>
#include <omp.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace kestro {

int MaxThreads() {
  static const int max_threads = [] {
    int threads = omp_get_max_threads();
    try {
      // Other libraries change this for the thread that loads them. A new one has the default. To
      // wait for it is safe here, since it makes no static variable (see kestro/process.h).
      StartThread([&threads] { threads = omp_get_max_threads(); }).join();
    } catch (const std::system_error&) {
    }
    // With more, the pieces of a loop might not fit into a ticket.
    return std::clamp(threads, 1, 1024);
  }();
  return max_threads;
}

namespace parallel {
namespace {

using Clock = std::chrono::steady_clock;
using Microseconds = std::chrono::duration<double, std::micro>;

/*! \brief Loops follow each other closely, so threads look longer than those of the engine do. */
template <typename Condition>
bool Await(const Condition& condition) {
  return SpinUntil(condition, std::chrono::microseconds(300), 256);
}

/*! \brief A loop, cut into pieces. */
struct Loop {
  size_t count, piece;
  SlotBody body;
  void* context;
};

/*!
 * \brief Where one caller at a time offers the pieces of a loop.
 *
 * Each thread has a span of neighbouring pieces, the same in every loop, so that their memory may
 * still be in its cache. When these are done it helps the others.
 */
class Board {
 public:
  /*! \brief The number of a loop on its board, times kPieces, plus a number of its pieces. */
  using Ticket = uint64_t;
  static constexpr Ticket kPieces = 1 << 16;

  bool Reserve() { return !reserved_.exchange(true, std::memory_order_acquire); }
  /*! \brief The latest loop, and all its pieces. */
  Ticket offer() const { return offer_.load(); }

  void Offer(const Loop& loop) {
    loop_ = loop;
    offer_ = (offer_.load(std::memory_order_relaxed) / kPieces + 1) * kPieces +
             (loop.count - 1) / loop.piece + 1;
  }

  /*!
   * \brief Runs what is left of an offer.
   *
   * Tickets only grow, so a thread that is late, even by many loops, gets none. One that gets a
   * ticket may read the loop: Finish waits for its piece.
   */
  void Help(Ticket offer, size_t slot) {
    const Ticket base = offer - offer % kPieces;
    for (size_t k = 0; k < spans_.size(); ++k) {
      const size_t i = (slot + k) % spans_.size();
      const Ticket begin = base + Begin(offer, i), end = base + Begin(offer, i + 1);
      Span& span = spans_[i];
      // Nobody resets a span: what an earlier loop has left there lies before its beginning.
      Ticket seen = span.next.load(std::memory_order_relaxed);
      for (Ticket next; (next = std::max(seen, begin)) < end;) {
        if (!span.next.compare_exchange_weak(seen, next + 1, std::memory_order_relaxed)) continue;
        RunPiece(next - base, slot);
        span.finished.fetch_add(1, std::memory_order_release);
        seen = next + 1;
      }
    }
  }

  /*! \brief Waits for the pieces that others took, gives the board up, and reports failure. */
  void Finish() {
    const Ticket offer = offer_.load(std::memory_order_relaxed);
    for (size_t i = 0; i < spans_.size(); ++i) {
      offered_[i] += Begin(offer, i + 1) - Begin(offer, i);
      const auto finished = [&] {
        return spans_[i].finished.load(std::memory_order_acquire) == offered_[i];
      };
      if (Await(finished)) continue;
      while (!finished()) std::this_thread::sleep_for(Microseconds(20));
    }
    std::exception_ptr error;
    if (failed_.load(std::memory_order_relaxed)) {
      error = std::exchange(error_, nullptr);
      failed_ = false;
    }
    reserved_.store(false, std::memory_order_release);
    if (error) std::rethrow_exception(error);
  }

 private:
  struct alignas(128) Span {
    std::atomic<Ticket> next{0};
    /*! \brief Counts on from loop to loop, like `offered_`. */
    std::atomic<uint64_t> finished{0};
  };

  /*! \brief The first piece of a span. Rounded up, so that the caller has the first of few. */
  size_t Begin(Ticket offer, size_t span) const {
    return (offer % kPieces * span + spans_.size() - 1) / spans_.size();
  }
  void RunPiece(size_t i, size_t slot) {
    if (failed_.load(std::memory_order_relaxed)) return;
    try {
      loop_.body(loop_.context, i * loop_.piece, std::min(loop_.count, (i + 1) * loop_.piece),
                 slot);
    } catch (...) {
      if (!failed_.exchange(true)) error_ = std::current_exception();
    }
  }

  // What a helper needs to begin comes in one line.
  alignas(64) std::atomic<Ticket> offer_{0};
  Loop loop_ = {};
  std::atomic<bool> failed_{false};
  std::exception_ptr error_;

  alignas(64) std::vector<Span> spans_ = std::vector<Span>(MaxThreads());

  // The caller's own.
  alignas(128) std::atomic<bool> reserved_{false};
  /*! \brief For each span, the pieces of all loops so far. */
  std::vector<uint64_t> offered_ = std::vector<uint64_t>(MaxThreads());
};

class Pool {
 public:
  /*! \brief Never destroyed: loops may run while the process ends. */
  static Pool& Get() {
    Pool* const pool = pool_.load(std::memory_order_acquire);
    return pool != nullptr ? *pool : Make();
  }
  /*! \brief Lets a forked process make its own. */
  static void Forget() { pool_ = nullptr; }

  bool IsAwake() const { return sleepers_.load(std::memory_order_relaxed) == 0; }

  /*! \brief The caller helps with no other loop, and needs no helper: it may do all pieces itself.
   */
  void Run(const Loop& loop) {
    for (Board& board : boards_) {
      if (!board.Reserve()) continue;
      board.Offer(loop);
      WakeOne();
      board.Help(board.offer(), 0);
      board.Finish();
      return;
    }
    // With so many loops at once, all cores are busy.
    loop.body(loop.context, 0, loop.count, 0);
  }

 private:
  static constexpr size_t kBoards = 8;

  static Pool& Make() {
    const std::lock_guard lock(making_);
    if (pool_ == nullptr) pool_ = new Pool;
    return *pool_;
  }

  Pool() {
    for (int slot = 1; slot < MaxThreads(); ++slot) {
      try {
        StartThread([this, slot] { Serve(slot); }).detach();
      } catch (const std::exception& error) {
        LOG(WARNING) << "Loops run on " << slot << " of " << MaxThreads()
                     << " threads: " << error.what();
        break;
      }
    }
  }

  void WakeOne() {
    // The offer is stored before this load, and a sleeper is counted before it looks for offers.
    // All four are sequentially consistent, so at least one side sees the other.
    if (sleepers_ == 0) return;
    // Whoever has decided to sleep does so before this gets the lock.
    std::unique_lock(mutex_).unlock();
    wake_.notify_one();
  }

  void Serve(size_t slot) {
    Board::Ticket seen[kBoards] = {};
    size_t i = 0;
    const auto find_offer = [&] {
      for (i = 0; i < kBoards && boards_[i].offer() == seen[i];) ++i;
      return i < kBoards;
    };
    for (;;) {
      if (!Await(find_offer)) {
        std::unique_lock lock(mutex_);
        ++sleepers_;
        wake_.wait(lock, find_offer);
        --sleepers_;
        lock.unlock();
        // Waking takes time, so the caller wakes one helper and each of them two more.
        WakeOne();
        WakeOne();
      }
      boards_[i].Help(seen[i] = boards_[i].offer(), slot);
    }
  }

  static inline std::atomic<Pool*> pool_{nullptr};
  static inline HeldAtFork<std::mutex> making_;

  Board boards_[kBoards];
  std::atomic<int> sleepers_{0};
  std::mutex mutex_;
  std::condition_variable wake_;
};

const AfterFork forget_pool(Pool::Forget);

/*! \brief Runs the elements from `begin` on. */
void RunFrom(size_t begin, size_t count, size_t grain, Body body, void* context) {
  struct Rest {
    Body body;
    void* context;
    size_t offset;
  } rest{body, context, begin};
  const auto run = [](void* context, size_t begin, size_t end, size_t) {
    const Rest& rest = *static_cast<Rest*>(context);
    rest.body(rest.context, rest.offset + begin, rest.offset + end);
  };
  // Four pieces a thread even out cores that are slowed by others.
  RunInSlots(count - begin, grain, 4, run, &rest);
}

}  // namespace

void RunInSlots(size_t count, size_t grain, size_t pieces_of_thread, SlotBody body, void* context) {
  const size_t piece = std::max(grain, (count - 1) / (pieces_of_thread * MaxThreads()) + 1);
  Pool::Get().Run({count, piece, body, context});
}

void Run(size_t count, size_t grain, Body body, void* context) {
  RunFrom(0, count, grain, body, context);
}

void RunMeasured(size_t count, size_t grain, Body body, void* context) {
  // Helpers take about as long to come.
  const Microseconds worth_calling(Pool::Get().IsAwake() ? 3 : 30);
  const auto start = Clock::now();
  size_t done = 0;
  // A look at the clock costs about as much as a few dozen cheap elements, so they become rarer.
  for (size_t piece = grain; done < count; piece = 3 * done) {
    const size_t end = std::min(count, done + piece);
    body(context, done, end);
    done = end;
    if (done < count && (Clock::now() - start) * (double(count - done) / done) > worth_calling) {
      return RunFrom(done, count, grain, body, context);
    }
  }
}

}  // namespace parallel
}  // namespace kestro
