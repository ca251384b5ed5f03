#include <kestro/parameter.h>
#include <kestro/thread_local.h>
#include <quorvel/resource.h>
#include <quorvel/storage.h>
#include <vexil/random.h>

#include <utility>
#include <vector>

#include "common/device.h"

namespace quorvel {
namespace {

/*! \brief A block that grows with what is asked of it and never shrinks. */
class Workspace {
 public:
  Workspace() = default;
  Workspace(const Workspace&) = delete;
  ~Workspace() { Free(); }

  void* Get(size_t size) {
    if (size > handle_.size) {
      Free();
      handle_ = Storage::Get()->Alloc(size, Context());
    }
    return handle_.dptr;
  }

 private:
  void Free() {
    // Emptied first, so that a request that fails leaves nothing behind that has been freed.
    if (handle_.size != 0) Storage::Get()->DirectFree(std::exchange(handle_, {}));
  }

  Storage::Handle handle_;
};

struct Workspaces {
  Workspace device, host;
};

/*! \brief A resource whose state goes after all operations that were pushed on it. */
template <typename State, typename... Args>
Resource MakeResource(ResourceRequest::Type type, int32_t id, Args... args) {
  engine::Var* const var = Engine::Get()->NewVariable();
  const auto free = [var](State* state) {
    Engine::Get()->DeleteVariable([state](RunContext) { delete state; }, Context(), var);
  };
  return {type, var, id, std::shared_ptr<State>(new State(args...), free)};
}

class ResourceManagerImpl final : public ResourceManager {
 public:
  ResourceManagerImpl() : temp_spaces_(CopiesOfTempSpace()) {
    for (size_t i = 0; i < temp_spaces_.size(); ++i) {
      temp_spaces_[i] = MakeResource<Workspaces>(ResourceRequest::kTempSpace, i);
    }
  }

  Resource Request(Context ctx, const ResourceRequest& req) override {
    common::CheckCpu(ctx, "GPU is not enabled");
    switch (req.type) {
      case ResourceRequest::kRandom:
        return random_;
      case ResourceRequest::kTempSpace:
        next_temp_space_ = (next_temp_space_ + 1) % temp_spaces_.size();
        return temp_spaces_[next_temp_space_];
      default:
        LOG(FATAL) << "Unknown supported type " << req.type;
    }
  }

  void SeedRandom(uint32_t seed) override {
    // The factor is part of what a seed stands for: other numbers would follow without it.
    const uint32_t device_seed = seed * 127;
    const auto reseed = [random = random_.get_random(), device_seed](RunContext) {
      random->Seed(device_seed);
    };
    Engine::Get()->PushSync(reseed, Context(), {}, {random_.var});
  }

 private:
  static int CopiesOfTempSpace() {
    constexpr char kVariable[] = "QUORVEL_CPU_TEMP_COPY";
    const int copies = kestro::GetEnv(kVariable, 4);
    CHECK_GE(copies, 1) << kVariable << " must be at least 1";
    return copies;
  }

  const Resource random_ = MakeResource<vexil::Random>(ResourceRequest::kRandom, 0, 0);
  /*! \brief Several, so that operations need not wait for each other's. */
  std::vector<Resource> temp_spaces_;
  size_t next_temp_space_ = 0;
};

}  // namespace

void* Resource::get_space_internal(size_t size) const {
  return static_cast<Workspaces*>(ptr_.get())->device.Get(size);
}

void* Resource::get_host_space_internal(size_t size) const {
  return static_cast<Workspaces*>(ptr_.get())->host.Get(size);
}

ResourceManager* ResourceManager::Get() {
  return kestro::ThreadLocalStore<ResourceManagerImpl>::Get();
}

}  // namespace quorvel
