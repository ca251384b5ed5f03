#include <kestro/logging.h>
#include <kestro/process.h>
#include <quorvel/storage.h>
#include <sys/mman.h>

#include <cstdlib>
#include <deque>
#include <iterator>
#include <mutex>
#include <new>

#include "common/lazy_alloc_array.h"

namespace quorvel {
namespace {

/*! \brief Blocks start on a cache line, which suits vectors. */
constexpr size_t kAlignment = 64;

/*!
 * \brief Blocks that the C library would take from the system and give back to it each time.
 *
 * The system fills them with zeros, page by page, as they are first written. That takes longer than
 * an operation on arrays of that size. Its huge pages help, and so does keeping what was freed last
 * for the next request: most programs free an array when they make the next one.
 */
class LargeBlocks {
 public:
  static constexpr size_t kMinSize = size_t{128} << 10;

  void* Alloc(size_t size) {
    const size_t step = Step(size);
    const size_t capacity = Capacity(size);
    if (capacity == 0) throw std::bad_alloc();
    const std::lock_guard<std::mutex> lock(mutex_);
    for (auto block = kept_.rbegin(); block != kept_.rend(); ++block) {
      if (block->capacity != capacity) continue;
      void* const start = block->start;
      kept_.erase(std::next(block).base());
      kept_bytes_ -= capacity;
      return start;
    }
    void* start;
    if (posix_memalign(&start, step, capacity) != 0) {
      Release(0);
      if (posix_memalign(&start, step, capacity) != 0) throw std::bad_alloc();
    }
    if (step == kHugePage) madvise(start, size, MADV_HUGEPAGE);
    return start;
  }

  void Free(void* start, size_t size) {
    const size_t capacity = Capacity(size);
    if (capacity > kMaxKept) {
      std::free(start);
      return;
    }
    const std::lock_guard<std::mutex> lock(mutex_);
    Release(kMaxKept - capacity);
    kept_.push_back({start, capacity});
    kept_bytes_ += capacity;
  }

 private:
  static constexpr size_t kHugePage = size_t{2} << 20;
#ifdef __SANITIZE_ADDRESS__
  // It finds uses of freed blocks only if these go back to the C library.
  static constexpr size_t kMaxKept = 0;
#else
  /*! \brief About as much as the C library itself may keep of what was freed. */
  static constexpr size_t kMaxKept = size_t{64} << 20;
#endif

  struct Block {
    void* start;
    size_t capacity;
  };

  static size_t Step(size_t size) { return size < 2 * kHugePage ? kMinSize / 2 : kHugePage; }
  /*! \brief The size rounded up, so that blocks fit more than one request; 0 if it is too large. */
  static size_t Capacity(size_t size) { return (size + Step(size) - 1) & ~(Step(size) - 1); }

  /*! \brief Gives blocks back to the system, oldest first, until no more than this is kept. */
  void Release(size_t bytes) {
    while (kept_bytes_ > bytes) {
      kept_bytes_ -= kept_.front().capacity;
      std::free(kept_.front().start);
      kept_.pop_front();
    }
  }

  kestro::HeldAtFork<std::mutex> mutex_;
  std::deque<Block> kept_;
  size_t kept_bytes_ = 0;
};

class StorageImpl : public Storage {
 public:
  Handle Alloc(size_t size, Context ctx) override {
    switch (ctx.dev_type) {
      case Context::kCPU:
        break;
      case Context::kGPU:
      case Context::kCPUPinned:
        LOG(FATAL) << "Compile with USE_CUDA=1 to enable GPU usage";
      default:
        LOG(FATAL) << "Unimplemented device " << static_cast<int>(ctx.dev_type);
    }
    used_cpus_.Get(ctx.dev_id, [] { return std::make_unique<Used>(); });
    if (size >= LargeBlocks::kMinSize) return {large_.Alloc(size), size, ctx};
    void* block;
    if (posix_memalign(&block, kAlignment, size) != 0) throw std::bad_alloc();
    return {block, size, ctx};
  }
  void Free(Handle handle) override {
    CheckUsed(handle.ctx);
    if (handle.size >= LargeBlocks::kMinSize) {
      large_.Free(handle.dptr, handle.size);
    } else {
      std::free(handle.dptr);
    }
  }
  void DirectFree(Handle handle) override {
    CheckUsed(handle.ctx);
    std::free(handle.dptr);
  }

 private:
  /*! \brief The mark of a device that has been asked for memory. All share one heap. */
  struct Used {};

  void CheckUsed(Context ctx) {
    const auto none = [] { return std::unique_ptr<Used>(); };
    if (ctx.dev_type != Context::kCPU || used_cpus_.Get(ctx.dev_id, none) == nullptr) {
      LOG(FATAL) << "Cannot Free space to a device you have not allocated";
    }
  }

  common::LazyAllocArray<Used> used_cpus_;
  LargeBlocks large_;
};

}  // namespace

Storage* Storage::Get() {
  static Storage* const storage = _GetSharedRef().get();
  return storage;
}

std::shared_ptr<Storage> Storage::_GetSharedRef() {
  // Never destroyed: workers, and the host's global objects, free arrays while the process exits.
  static const auto* const storage = new std::shared_ptr<Storage>(std::make_shared<StorageImpl>());
  return *storage;
}

}  // namespace quorvel
