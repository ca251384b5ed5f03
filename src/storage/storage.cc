#include <kestro/logging.h>
#include <quorvel/storage.h>
#include <sys/mman.h>

#include <cstdlib>
#include <new>

namespace quorvel {
namespace {

/*! \brief Blocks start on a cache line, which suits vectors. */
constexpr size_t kAlignment = 64;
/*!
 * \brief The system fills a new large array page by page as it is first written. With its huge
 * pages that takes about a tenth of the time.
 */
constexpr size_t kHugePage = size_t{2} << 20;

/*! \brief Blocks as the C library gives them. */
class HostStorage : public Storage {
 public:
  Handle Alloc(size_t size, Context ctx) override {
    CHECK_GE(ctx.dev_id, 0);
    switch (ctx.dev_type) {
      case Context::kCPU:
        break;
      case Context::kGPU:
      case Context::kCPUPinned:
        LOG(FATAL) << "Compile with USE_CUDA=1 to enable GPU usage";
      default:
        LOG(FATAL) << "Unimplemented device " << static_cast<int>(ctx.dev_type);
    }
    void* block;
    const bool large = size >= 2 * kHugePage;
    if (posix_memalign(&block, large ? kHugePage : kAlignment, size) != 0) throw std::bad_alloc();
    if (large) madvise(block, size, MADV_HUGEPAGE);
    return {block, size, ctx};
  }
  void Free(Handle handle) override {
    if (handle.ctx.dev_type != Context::kCPU) {
      LOG(FATAL) << "Cannot Free space to a device you have not allocated";
    }
    std::free(handle.dptr);
  }
  void DirectFree(Handle handle) override { Free(handle); }
};

}  // namespace

Storage* Storage::Get() {
  static Storage* const storage = _GetSharedRef().get();
  return storage;
}

std::shared_ptr<Storage> Storage::_GetSharedRef() {
  static const std::shared_ptr<Storage> storage = std::make_shared<HostStorage>();
  return storage;
}

}  // namespace quorvel
