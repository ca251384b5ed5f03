/*
 * Runs operations on queues whose threads start when WorkersFor first asks for them: one queue per
 * device number, and one for prioritized CPU work that all devices share. The constructor asks for
 * the latter at once. StopWorkers ends the threads of both arrays, and the destructor calls Stop
 * while those arrays and this class's overrides still exist.
 */
#include <kestro/parameter.h>

#include <algorithm>
#include <memory>

#include "common/lazy_alloc_array.h"
#include "engine/engine_impl.h"
#include "engine/workers.h"

namespace quorvel::engine {
namespace {

// A setting of 0 or below still gives one thread, as a queue without any would never run its
// operations.
int ThreadCount(const char* variable, int default_count) {
  return std::max(1, kestro::GetEnv(variable, default_count));
}

class ThreadedEnginePerDevice final : public ThreadedEngine {
 public:
  ThreadedEnginePerDevice()
      : device_threads_(ThreadCount("QUORVEL_CPU_WORKER_NTHREADS", 1)),
        priority_threads_(ThreadCount("QUORVEL_CPU_PRIORITY_NTHREADS", 4)) {
    WorkersFor(FnProperty::kCPUPrioritized, Context());
  }
  ~ThreadedEnginePerDevice() override { Stop(); }

 protected:
  Workers* WorkersFor(FnProperty prop, Context ctx) override {
    if (prop == FnProperty::kCPUPrioritized) {
      return priority_workers_.Get(0, [this] {
        // After the stop, late callers still get an object to push to, but it has no threads and
        // runs nothing.
        return std::make_unique<Workers>(this, stopped() ? 0 : priority_threads_,
                                         Workers::kPriorityOrder);
      });
    }
    return device_workers_.Get(ctx.dev_id, [this] {
      return std::make_unique<Workers>(this, stopped() ? 0 : device_threads_, Workers::kFifoOrder);
    });
  }

  void StopWorkers() override {
    // Until they end, running functions may push to further devices.
    const auto stop = [](Workers* workers) { workers->Stop(); };
    priority_workers_.ForEach(stop);
    device_workers_.ForEach(stop);
  }

  void ForgetWorkers() override {
    priority_workers_.Forget();
    device_workers_.Forget();
  }

 private:
  const int device_threads_;
  const int priority_threads_;
  common::LazyAllocArray<Workers> device_workers_;
  /*! \brief One for all devices. */
  common::LazyAllocArray<Workers> priority_workers_;
};

}  // namespace

Engine* CreateThreadedEnginePerDevice() { return new ThreadedEnginePerDevice(); }

}  // namespace quorvel::engine
