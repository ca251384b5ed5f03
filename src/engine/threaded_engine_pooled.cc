#include "engine/engine_impl.h"
#include "engine/workers.h"

namespace quorvel::engine {
namespace {

class ThreadedEnginePooled final : public ThreadedEngine {
 public:
  ~ThreadedEnginePooled() override { Stop(); }

 protected:
  Workers* WorkersFor(FnProperty prop, Context) override {
    const bool copies = prop == FnProperty::kCopyFromGPU || prop == FnProperty::kCopyToGPU;
    return copies ? &copy_workers_ : &workers_;
  }

  void StopWorkers() override {
    copy_workers_.Stop();
    workers_.Stop();
  }

 private:
  Workers workers_{this, 16, Workers::kFifo};
  Workers copy_workers_{this, 1, Workers::kFifo};
};

}  // namespace

Engine* CreateThreadedEnginePooled() { return new ThreadedEnginePooled(); }

}  // namespace quorvel::engine
