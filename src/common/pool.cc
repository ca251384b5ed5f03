#include "common/pool.h"

#include <kestro/logging.h>
#include <kestro/spin.h>
#include <kestro/thread_local.h>

#include <cstdlib>
#include <mutex>
#include <vector>

namespace quorvel::common {
namespace {

// Block sizes are the multiples of a cache line up to 1 KB; larger blocks come from the heap.
constexpr size_t kUnit = 64;
constexpr size_t kClasses = 16;
constexpr size_t kChunkSize = 16384;

#ifdef __SANITIZE_ADDRESS__
// It finds uses of freed blocks only if these come from the heap.
constexpr bool kPooled = false;
#else
constexpr bool kPooled = true;
#endif

size_t ClassOf(size_t size) { return kPooled ? (size - 1) / kUnit : kClasses; }

struct Cell {
  Cell* next;
};

/*! \brief Free cells of one size. */
struct Chain {
  Cell* head = nullptr;
  size_t length = 0;

  void Push(void* block) {
    head = new (block) Cell{head};
    ++length;
  }
  void* Pop() {
    Cell* cell = head;
    head = cell->next;
    --length;
    return cell;
  }
};

/*! \brief What threads hand to each other, a whole chain at a time. */
struct Exchange {
  kestro::HeldAtFork<kestro::SpinLock> lock;
  std::vector<Chain> chains;
};

Exchange& ExchangeOf(size_t index) {
  // Never destroyed: objects are freed until the very end of the process.
  static Exchange* const exchanges = new Exchange[kClasses];
  return exchanges[index];
}

void Give(size_t index, const Chain& chain) {
  Exchange& exchange = ExchangeOf(index);
  const std::lock_guard<kestro::SpinLock> lock(exchange.lock);
  exchange.chains.push_back(chain);
}

size_t CellsPerChunk(size_t index) { return kChunkSize / ((index + 1) * kUnit); }

/*! \brief Full chains from other threads, or else new memory. */
Chain Take(size_t index) {
  Exchange& exchange = ExchangeOf(index);
  {
    const std::lock_guard<kestro::SpinLock> lock(exchange.lock);
    if (!exchange.chains.empty()) {
      const Chain chain = exchange.chains.back();
      exchange.chains.pop_back();
      return chain;
    }
  }
  void* chunk = nullptr;
  const int ret = posix_memalign(&chunk, 4096, kChunkSize);
  CHECK_EQ(ret, 0) << "Allocation failed";
  Chain chain;
  for (size_t i = CellsPerChunk(index); i-- > 0;) {
    chain.Push(static_cast<char*>(chunk) + i * (index + 1) * kUnit);
  }
  return chain;
}

/*! \brief The calling thread's free cells: one chain in use, and a spare one that is full. */
struct Cache {
  Chain current;
  Chain spare;
};

thread_local Cache caches[kClasses];

/*! \brief Gives the cells of a thread to the others when it ends. */
struct Returner {
  ~Returner() {
    for (size_t i = 0; i < kClasses; ++i) {
      for (Chain* chain : {&caches[i].current, &caches[i].spare}) {
        if (chain->length != 0) Give(i, *chain);
        *chain = Chain();
      }
    }
  }
};
using Returners = kestro::ThreadLocalStore<Returner>;

}  // namespace

void* PoolAllocate(size_t size) {
  const size_t index = ClassOf(size);
  if (index >= kClasses) return ::operator new(size, std::align_val_t(kUnit));
  Cache& cache = caches[index];
  if (cache.current.length == 0) {
    Returners::Get();
    std::swap(cache.current, cache.spare);
    if (cache.current.length == 0) cache.current = Take(index);
  }
  return cache.current.Pop();
}

void PoolFree(void* block, size_t size) {
  const size_t index = ClassOf(size);
  if (index >= kClasses) {
    ::operator delete(block, std::align_val_t(kUnit));
    return;
  }
  Cache& cache = caches[index];
  if (cache.current.length == 0) Returners::Get();
  if (cache.current.length == CellsPerChunk(index)) {
    if (cache.spare.length != 0) Give(index, cache.spare);
    cache.spare = cache.current;
    cache.current = Chain();
  }
  cache.current.Push(block);
}

}  // namespace quorvel::common
