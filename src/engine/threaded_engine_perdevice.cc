#include <kestro/parameter.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "common/lazy_alloc_array.h"
#include "engine/engine_impl.h"
#include "engine/workers.h"

namespace quorvel::engine {
namespace {

int ThreadCount(const char* variable, int default_count) {
  return std::max(1, kestro::GetEnv(variable, default_count));
}

class ThreadedEnginePerDevice final : public ThreadedEngine {
 public:
  ThreadedEnginePerDevice()
      : device_threads_(ThreadCount("QUORVEL_CPU_WORKER_NTHREADS", 1)),
        priority_workers_(this, ThreadCount("QUORVEL_CPU_PRIORITY_NTHREADS", 4),
                          Workers::kPriority) {}
  ~ThreadedEnginePerDevice() override { Stop(); }

 protected:
  Workers* WorkersFor(FnProperty prop, Context ctx) override {
    if (prop == FnProperty::kCPUPrioritized) return &priority_workers_;
    return device_workers_.Get(ctx.dev_id, [this] {
      return std::make_unique<Workers>(this, stopped() ? 0 : device_threads_, Workers::kFifo);
    });
  }

  void StopWorkers() override {
    // Joined outside of ForEach: until they end, running functions may push to further devices.
    std::vector<Workers*> all = {&priority_workers_};
    device_workers_.ForEach([&all](Workers* workers) { all.push_back(workers); });
    for (Workers* workers : all) workers->Stop();
  }

 private:
  const int device_threads_;
  common::LazyAllocArray<Workers> device_workers_;
  Workers priority_workers_;
};

}  // namespace

Engine* CreateThreadedEnginePerDevice() { return new ThreadedEnginePerDevice(); }

}  // namespace quorvel::engine
