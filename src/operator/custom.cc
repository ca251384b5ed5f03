// Custom: a binding works on arrays on a thread of the operator's own, where it may wait for them.

#include "operator/custom.h"

#include <cxxabi.h>
#include <kestro/process.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <queue>
#include <system_error>
#include <thread>

#include "engine/engine_impl.h"
#include "operator/common/callback.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

/*! \brief What one operator has to do, in order, all of it on one thread. */
struct Tasks {
  std::queue<engine::Function<>> queue;
  std::condition_variable posted;
  /*! \brief Whether a callback has made the operator, and may wait for it. */
  const bool nested = EngineWaitsForThisThread();
  /*! \brief The generation of the process in which it stands in line or is served; 0 if none. */
  uint32_t begun = 0;
  /*! \brief Whether the last task is posted. */
  bool ended = false;
};

/*!
 * \brief Threads that serve one operator after the other, each from its first task to its last.
 *
 * Those at work may wait for operators in line, in ways that nobody sees here. But the line never
 * stands still for long, because one thread does nothing but watch it. This one starts the others,
 * and fails what waits if it cannot.
 */
class Crew {
 public:
  static Crew* Get() {
    static auto* const crew = new Crew;  // Its threads last as long as the process.
    return crew;
  }

  /*! \brief Posts a task. After the last one, the tasks are freed. */
  void Post(Tasks* tasks, engine::Function<> task, bool is_last = false) {
    const std::lock_guard<std::mutex> lock(mutex_);
    if (!is_watched_) kestro::StartThread([this] { Watch(); }).detach();
    is_watched_ = true;
    const uint32_t begun = std::exchange(tasks->begun, kestro::generation);
    if (begun != 0 && begun != kestro::generation) {
      // Another thread may have been changing these when the process was forked.
      new (&tasks->queue) std::queue<engine::Function<>>;
      new (&tasks->posted) std::condition_variable;
    }
    tasks->queue.push(std::move(task));
    tasks->ended = is_last;
    if (begun == kestro::generation) return tasks->posted.notify_one();
    if (line_.empty()) moved_ = std::chrono::steady_clock::now();
    line_.insert(tasks->nested ? line_.begin() : line_.end(), tasks);
    lengthened_.notify_one();
    CallWorker();
  }

 private:
  void Watch() {
    RefuseCallbacksHere("No thread can be started for this callback");
    std::unique_lock<std::mutex> lock(mutex_);
    for (uint32_t workers = 0;;) {
      lengthened_.wait(lock, [this] { return !line_.empty(); });
      const auto moved = moved_;
      // The more are at work, the less does another one help.
      const std::chrono::milliseconds patience(1 + working_ / 4);
      lock.unlock();
      std::this_thread::sleep_for(patience);
      lock.lock();
      if (moved != moved_) continue;
      try {
        kestro::StartThread([this, workers] { Work(workers); }).detach();
        ++workers;
      } catch (const std::system_error&) {
        // Those at work may only be slow.
        if (std::chrono::steady_clock::now() - moved < std::chrono::seconds(2)) continue;
        while (!line_.empty()) ServeFirst(&lock, false);
      }
    }
  }

  void Work(uint32_t seed) {
    RandomSeed(seed);
    std::condition_variable called;
    std::unique_lock<std::mutex> lock(mutex_);
    while (true) {
      idle_.push_back(&called);
      const bool is_needed =
          called.wait_for(lock, std::chrono::seconds(1), [this] { return !line_.empty(); });
      idle_.remove(&called);
      if (is_needed) {
        ServeFirst(&lock, true);
      } else if (!idle_.empty()) {
        return;  // One stays, and goes on with its random numbers.
      }
    }
  }

  /*! \brief Wakes the one that was busy last, whose random numbers then go on. */
  void CallWorker() {
    if (!line_.empty() && !idle_.empty()) idle_.back()->notify_one();
  }

  /*! \brief Runs the tasks of the first operator in line, up to its last or those there are. */
  void ServeFirst(std::unique_lock<std::mutex>* lock, bool up_to_last) {
    Tasks* const tasks = line_.front();
    line_.pop_front();
    moved_ = std::chrono::steady_clock::now();
    CallWorker();
    while (!tasks->queue.empty()) {
      engine::Function<> task = std::move(tasks->queue.front());
      tasks->queue.pop();
      ++working_;
      lock->unlock();
      task();
      task = {};
      lock->lock();
      --working_;
      const auto is_posted = [&] { return !tasks->queue.empty() || tasks->ended; };
      if (up_to_last) tasks->posted.wait(*lock, is_posted);
    }
    tasks->begun = 0;
    if (tasks->ended) delete tasks;
  }

  std::mutex mutex_;
  std::list<Tasks*> line_;
  /*! \brief When the line began, or an operator has left it. */
  std::chrono::steady_clock::time_point moved_;
  std::condition_variable lengthened_;
  bool is_watched_ = false;
  /*! \brief Threads that run a task. */
  int working_ = 0;
  /*! \brief Threads without an operator, the one that was busy last at the end. */
  std::list<std::condition_variable*> idle_;
};

const kestro::AfterFork forget_crew([] { new (Crew::Get()) Crew; });

/*! \brief Frees a table that the binding has filled, and tells it so. */
struct Release {
  template <typename Table>
  void operator()(const Table* filled) const {
    const std::unique_ptr<const Table> table(filled);
    if (table->del == nullptr) return;
    try {
      RunCallback([&] {
        try {
          table->del(table->p_del);
        } catch (const std::exception& error) {  // There is no call that could fail with it.
          LOG(WARNING) << "The callback del of a custom operator has failed: " << error.what();
        }
      });
    } catch (const abi::__forced_unwind&) {
      // An interpreter that is shutting down ends this thread. It cannot leave a destructor so, and
      // waits here for the end of the process.
      while (true) pause();
    }
  }
};

/*! \brief A table of an operator with this `op_type`. */
template <typename Table>
struct Named : Table {
  std::string op_type;
};
template <typename Table>
std::string NameOf(const Named<Table>& table) {
  return "Custom operator " + table.op_type;
}
template <typename Table>
using Filled = std::unique_ptr<const Named<Table>, Release>;

class CustomOp : public Operator {
 public:
  explicit CustomOp(Filled<CustomOpInfo> op_info) : op_info_(std::move(op_info)) {}

  ~CustomOp() override {
    if (engine::IsNaive(*Engine::Get())) return;
    // The binding takes its leave on the thread that it knows, after all passes. The engine counts
    // that as work, but this thread does not wait: it may hold the lock of the binding's language.
    Engine::Get()->PushAsync(
        [tasks = tasks_.release(), table = op_info_.release()](
            RunContext, engine::CallbackOnComplete on_complete) {
          const auto release = [table, on_complete] {
            Release()(table);
            on_complete();
          };
          Crew::Get()->Post(tasks, release, true);
        },
        Context(), {}, {}, FnProperty::kAsync);
  }

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    ArrayPass pass(ctx);
    pass.Add(QV_TAG_INPUT, in_data);
    pass.Add(QV_TAG_OUTPUT, out_data);
    pass.Add(QV_TAG_AUX_STATE, aux_states);
    const std::vector<int> reqs(req.begin(), req.end());
    Start(std::move(pass), [table = op_info_.get(), reqs, ctx](auto& ptrs, auto& tags) {
      CALL_BINDING(table, forward, ptrs.size(), ptrs.data(), tags.data(), reqs.data(),
                   ctx.is_train);
    });
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    ArrayPass pass(ctx);
    pass.Add(QV_TAG_INPUT, in_data);
    pass.Add(QV_TAG_OUTPUT, out_data);
    pass.AddResults(QV_TAG_INPUT_GRAD, in_grad, req);
    pass.Add(QV_TAG_AUX_STATE, aux_states);
    pass.Add(QV_TAG_OUTPUT_GRAD, out_grad);
    const std::vector<int> reqs(req.begin(), req.end());
    Start(std::move(pass), [table = op_info_.get(), reqs](auto& ptrs, auto& tags) {
      CALL_BINDING(table, backward, ptrs.size(), ptrs.data(), tags.data(), reqs.data(), true);
    });
  }

  OpExecKind exec_type() const override { return kExecAsync; }

 private:
  void Start(ArrayPass pass, ArrayPass::Callback callback) {
    if (engine::IsNaive(*Engine::Get())) return std::move(pass).Run(callback);
    Crew::Get()->Post(tasks_.get(),
                      [pass = std::move(pass), callback = std::move(callback)]() mutable {
                        std::move(pass).Run(callback);
                      });
  }

  Filled<CustomOpInfo> op_info_;
  std::unique_ptr<Tasks> tasks_ = std::make_unique<Tasks>();
};

class CustomOpProp : public NamedByBinding {
 public:
  static void Register(const std::string& op_type, CustomOpPropCreator creator) {
    const std::lock_guard<std::mutex> lock(registry_mutex_);
    if (!registry_.insert_or_assign(op_type, creator).second) {
      LOG(WARNING) << "New registration is overriding existing custom operator " << op_type;
    }
  }

  void Init(const KwArgs& kwargs) override {
    kwargs_ = kwargs;
    std::string op_type;
    std::vector<const char*> keys, vals;
    for (const auto& [key, value] : kwargs_) {
      if (key == "op_type") {
        op_type = value;
      } else {
        keys.push_back(key.c_str());
        vals.push_back(value.c_str());
      }
    }
    CHECK_NE(op_type, "") << "Custom operator type missing";
    const CustomOpPropCreator creator = Find(op_type);
    info_.reset();
    auto info = std::make_unique<Named<CustomOpPropInfo>>();
    info->op_type = op_type;
    CHECK(creator(op_type.c_str(), keys.size(), keys.data(), vals.data(), info.get()))
        << "there can be no " << op_type << " with these parameters";
    info_.reset(info.release());
    names_ = {AskNames([&](char**& args) { CALL_BINDING(info_, list_arguments, &args); }),
              AskNames([&](char**& args) { CALL_BINDING(info_, list_outputs, &args); }),
              AskNames([&](char**& args) { CALL_BINDING(info_, list_auxiliary_states, &args); })};
  }
  std::map<std::string, std::string> GetParams() const override {
    return {kwargs_.begin(), kwargs_.end()};
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    AskShapes(names_, in_shape, out_shape, aux_shape, [&](auto& shapes, auto& ndims) {
      CALL_BINDING(info_, infer_shape, shapes.size(), ndims.data(), shapes.data());
    });
    return true;
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return AskDependencies([&](int& num_dep, int*& rdeps) {
      CALL_BINDING(info_, declare_backward_dependency, out_grad.data(), in_data.data(),
                   out_data.data(), &num_dep, &rdeps);
    });
  }

  OperatorProperty* Copy() const override {
    auto copy = std::make_unique<CustomOpProp>();
    copy->Init(kwargs_);
    return copy.release();
  }
  Operator* CreateOperator(Context ctx) const override { LOG(FATAL) << "Not Implemented."; }
  Operator* CreateOperatorEx(Context ctx, Shapes* in_shape, Types* in_type) const override {
    auto [shapes, ndims] = ShapeList(in_shape);
    const char* const device = ctx.dev_mask() == vexil::cpu::kDevMask ? "cpu" : "gpu";
    auto empty = std::make_unique<Named<CustomOpInfo>>();
    empty->op_type = info_->op_type;
    CustomOpInfo* const op_info = empty.get();
    CALL_BINDING(info_, create_operator, device, shapes.size(), shapes.data(), ndims.data(),
                 in_type->data(), op_info);
    Filled<CustomOpInfo> filled(empty.release());
    PrepareCallbacks(ctx);
    return new CustomOp(std::move(filled));
  }
  std::string TypeString() const override { return "Custom"; }

 private:
  static CustomOpPropCreator Find(const std::string& op_type) {
    const std::lock_guard<std::mutex> lock(registry_mutex_);
    CHECK(registry_.find(op_type) != registry_.end())
        << "Cannot find custom operator type " << op_type;
    return registry_[op_type];
  }

  static inline kestro::HeldAtFork<std::mutex> registry_mutex_;
  // Never destroyed, like all registries.
  static inline auto& registry_ = *new std::map<std::string, CustomOpPropCreator>;

  KwArgs kwargs_;
  Filled<CustomOpPropInfo> info_;
};

REGISTER_LAYER("Custom", CustomOpProp)
    .describe("Custom operator implemented in frontend.")
    .add_argument("op_type", "string", "Type of custom operator. Must be registered first.");

}  // namespace

void RegisterCustomOp(const std::string& op_type, CustomOpPropCreator creator) {
  CustomOpProp::Register(op_type, creator);
}

}  // namespace op
}  // namespace quorvel
