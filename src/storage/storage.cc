#include <kestro/logging.h>
#include <quorvel/storage.h>

#include <cstdlib>
#include <new>

namespace quorvel {
namespace {

/*! \brief Blocks as the C library gives them. Large vectors like to start on a cache line. */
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
    if (posix_memalign(&block, 64, size) != 0) throw std::bad_alloc();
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
