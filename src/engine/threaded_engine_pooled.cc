/*
 * Runs operations on two queues shared by all devices: one for copies from and to a GPU, one for
 * everything else. Both are made in the constructor, and the destructor calls Stop while they
 * still exist.
 */
#include <memory>

#include "common/lazy_alloc_array.h"
#include "engine/engine_impl.h"
#include "engine/workers.h"

namespace quorvel::engine {
namespace {

class ThreadedEnginePooled final : public ThreadedEngine {
 public:
  ThreadedEnginePooled() {
    for (FnProperty prop : {FnProperty::kNormal, FnProperty::kCopyToGPU}) {
      WorkersFor(prop, Context());
    }
  }
  ~ThreadedEnginePooled() override { Stop(); }

 protected:
  Workers* WorkersFor(FnProperty prop, Context) override {
    const bool copies = prop == FnProperty::kCopyFromGPU || prop == FnProperty::kCopyToGPU;
    // The flag is the index: copies use slot 1 with one thread, the rest slot 0 with sixteen.
    return workers_.Get(copies, [this, copies] {
      return std::make_unique<Workers>(this, stopped() ? 0 : copies ? 1 : 16, Workers::kFifoOrder);
    });
  }

  void StopWorkers() override {
    workers_.ForEach([](Workers* workers) { workers->Stop(); });
  }
  void ForgetWorkers() override { workers_.Forget(); }

 private:
  /*! \brief Those for everything, and those for copies from and to a GPU. */
  common::LazyAllocArray<Workers> workers_;
};

}  // namespace

Engine* CreateThreadedEnginePooled() { return new ThreadedEnginePooled(); }

}  // namespace quorvel::engine
