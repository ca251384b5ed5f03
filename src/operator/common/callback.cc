#include "operator/common/callback.h"

#include <cxxabi.h>
#include <kestro/process.h>

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <set>

#include "common/device.h"
#include "engine/engine_impl.h"
#include "ndarray/copy.h"
#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {
namespace {

struct Callbacks {
  kestro::HeldAtFork<std::mutex> mutex;
  std::set<std::pair<std::string, const void*>> known_tables;
  bool stopped = false;
  int running = 0;
  std::condition_variable one_ended;

  // Never destroyed, since operators may be deleted after all static objects.
  static Callbacks& Get() {
    static auto* callbacks = new Callbacks;
    return *callbacks;
  }
};

/*! \brief Those of the running callbacks that this thread is in. */
thread_local int running_here = 0;
/*! \brief Why none may begin on this thread; null if they may. */
thread_local const char* obstacle_here = nullptr;

const kestro::AfterFork forget_callbacks([] {
  Callbacks::Get().running = running_here;
  new (&Callbacks::Get().one_ended) std::condition_variable;
});

/*! \brief Counts a callback as running while it lives. */
struct Running {
  Running() {
    const std::lock_guard<std::mutex> lock(all.mutex);
    if (all.stopped) throw kestro::ExitError("No callback runs while the process is ending");
    if (obstacle_here != nullptr) throw kestro::Error(obstacle_here);
    ++all.running;
    ++running_here;
  }
  ~Running() {
    const std::lock_guard<std::mutex> lock(all.mutex);
    --all.running;
    --running_here;
    all.one_ended.notify_all();
  }

  Callbacks& all = Callbacks::Get();
  const engine::Turn given_back{false};
};

void CheckList(const char* callback, int count, const void* list) {
  CHECK_GE(count, 0) << "The callback " << callback << " has answered with a negative count";
  CHECK(count == 0 || list != nullptr)
      << "The callback " << callback << " has answered with a null pointer for " << count
      << " numbers";
}

}  // namespace

std::vector<std::string> AskNames(const std::function<void(char**& args)>& ask) {
  char** args = nullptr;
  ask(args);
  std::vector<std::string> names;
  while (args != nullptr && *args != nullptr) names.emplace_back(*args++);
  return names;
}

std::vector<int> AskDependencies(const std::function<void(int& num_dep, int*& rdeps)>& ask) {
  int num_dep = -1;  // A callback that is interrupted may succeed without an answer.
  int* rdeps = nullptr;
  ask(num_dep, rdeps);
  CheckList("declare_backward_dependency", num_dep, rdeps);
  return std::vector<int>(rdeps, rdeps + num_dep);
}

ShapeList::ShapeList(Shapes* given) {
  for (TShape& shape : *given) {
    shapes.push_back(shape.begin());
    ndims.push_back(static_cast<int>(shape.ndim()));
  }
}

void AskShapes(
    const Names& names, Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape,
    const std::function<void(std::vector<unsigned*>& shapes, std::vector<int>& ndims)>& ask) {
  const size_t total = names.arguments.size() + names.outputs.size() + names.aux_states.size();
  ShapeList list(in_shape);
  list.shapes.resize(total);
  list.ndims.resize(total);
  ask(list.shapes, list.ndims);

  // All are copied before an input changes, since any of them may point into it.
  Shapes answers;
  for (size_t i = 0; i < total; ++i) {
    CheckList("infer_shape", list.ndims[i], list.shapes[i]);
    answers.emplace_back(list.shapes[i], list.shapes[i] + list.ndims[i]);
  }
  for (size_t i = 0; i < in_shape->size(); ++i) AssignShape(in_shape, i, answers[i]);
  const auto aux_begin = answers.end() - names.aux_states.size();
  out_shape->assign(answers.begin() + names.arguments.size(), aux_begin);
  aux_shape->assign(aux_begin, answers.end());
}

void PrepareCallbacks(Context ctx) {
  common::CheckCpu(ctx, "GPU is not enabled");
  [[maybe_unused]] static const int registered = std::atexit([] {
    StopCallbacks();
    // A callback that ends the process never returns to those that wait for it.
    if (running_here != 0) Engine::Get()->Stop();
  });
}

std::exception_ptr RunCallback(const std::function<void()>& call) {
  try {
    const Running running;
    call();
    return nullptr;
  } catch (const abi::__forced_unwind&) {
    // An interpreter that is shutting down ends the threads that enter it, and soon frees what
    // further callbacks would call.
    const std::lock_guard<std::mutex> lock(Callbacks::Get().mutex);
    Callbacks::Get().stopped = true;
    throw;
  } catch (...) {
    return std::current_exception();
  }
}

void RefuseCallbacksHere(const char* reason) { obstacle_here = reason; }

bool EngineWaitsForThisThread() { return running_here != 0 && !engine::IsNaive(*Engine::Get()); }

void StopCallbacks() {
  kestro::NoteExit();
  Callbacks& all = Callbacks::Get();
  std::unique_lock<std::mutex> lock(all.mutex);
  if (std::exchange(all.stopped, true)) return;
  // One may wait for something that the thread which ends the process will never do.
  all.one_ended.wait_for(lock, std::chrono::seconds(2),
                         [&] { return all.running == running_here; });
}

void ArrayPass::Add(int tag, const Blobs& blobs) {
  for (const TBlob& blob : blobs) {
    const bool is_empty = blob.dptr_ == nullptr && blob.ndim() == 0;
    arrays_.push_back(is_empty ? NDArray() : NDArray(blob, 0));
    tags_.push_back(tag);
  }
}

void ArrayPass::AddResults(int tag, const Blobs& blobs, const Requests& req) {
  const size_t first = arrays_.size();
  Add(tag, blobs);
  for (size_t i = 0; i < blobs.size(); ++i) {
    NDArray& array = arrays_[first + i];
    if (array.is_none() || req[i] == kWriteTo || req[i] == kWriteInplace) continue;
    array = NDArray(array.shape(), Context(), true, array.dtype());
    if (req[i] == kAddTo) additions_.emplace_back(array.data(), blobs[i]);
  }
}

void ArrayPass::Run(const Callback& callback) && {
  std::vector<engine::Var*> vars;
  for (const NDArray& array : arrays_) {
    if (!array.is_none()) vars.push_back(array.var());
  }
  const auto failure = std::make_shared<std::exception_ptr>(RunCallback([&] {
    std::vector<void*> ptrs;
    for (const NDArray& array : arrays_) ptrs.push_back(new NDArray(array));
    callback(ptrs, tags_);
  }));
  // Whether queued work has failed is asked before the write: that would count as filling the
  // arrays again, and clear them of what anybody has been told.
  const auto note_failure = [failure](RunContext run_ctx) {
    if (*failure == nullptr) *failure = std::move(run_ctx.failure);
  };
  Engine* engine = Engine::Get();
  engine->PushSync(note_failure, Context(), vars, {}, FnProperty::kAsync);
  // What only reads an array must end too, before its memory serves others.
  engine->PushSync([](RunContext) {}, Context(), {}, vars, FnProperty::kAsync);
  engine->PushSync(
      [pass = std::move(*this), failure](RunContext) {
        if (*failure == nullptr) {
          for (const auto& [result, sum] : pass.additions_) CopyBlob(result, true, sum);
        }
        pass.on_complete_(std::move(*failure));
      },
      Context(), vars, {});
}

void RememberTable(const std::string& type, const void* table) {
  Callbacks& all = Callbacks::Get();
  const std::lock_guard<std::mutex> lock(all.mutex);
  all.known_tables.emplace(type, table);
}

bool IsKnownTable(const std::string& type, const void* table) {
  Callbacks& all = Callbacks::Get();
  const std::lock_guard<std::mutex> lock(all.mutex);
  return all.known_tables.count({type, table}) != 0;
}

}  // namespace op
}  // namespace quorvel
