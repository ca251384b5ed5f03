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
  /*! \brief The generation of the process in which a thread serves it, or will; 0 if none does. */
  uint32_t begun = 0;
  /*! \brief Called after the last task, as soon as that is posted. */
  engine::CallbackOnComplete on_end;
};

/*!
 * \brief Threads that serve one operator after the other, each from its first task to its last.
 *
 * A direct call makes an operator for one pass, and a caller may queue thousands. So kAtOnce
 * threads work at a time, and further operators stand in line. But those at work may wait for one
 * of these, in ways that nobody sees here: so one more begins every 100 ms, and one that a callback
 * has made begins at once.
 */
class Crew {
 public:
  static Crew* Get() {
    static auto* const crew = new Crew;  // Its threads last as long as the process.
    return crew;
  }

  /*! \brief Posts a task. With `on_end` it is the last one, after which the tasks are freed. */
  void Post(Tasks* tasks, engine::Function<> task, engine::CallbackOnComplete on_end = {}) {
    const std::lock_guard<std::mutex> lock(mutex_);
    if (tasks->begun != kestro::generation) Enlist(tasks);
    tasks->queue.push(std::move(task));
    tasks->on_end = on_end;
    tasks->posted.notify_one();
  }

 private:
  static constexpr int kAtOnce = 32;

  void Enlist(Tasks* tasks) {
    Call();
    line_.insert(tasks->nested ? line_.begin() : line_.end(), tasks);
    if (tasks->begun != 0) {
      // The thread that served it before the process was forked may have been changing these.
      new (&tasks->queue) std::queue<engine::Function<>>;
      new (&tasks->posted) std::condition_variable;
    }
    tasks->begun = kestro::generation;
  }

  /*! \brief Sees to it that a thread looks at the line. */
  void Call() {
    if (looking_ != 0) return called_.notify_one();
    try {
      kestro::StartThread([this] { Work(); }).detach();
      ++looking_;
    } catch (const std::system_error&) {
      if (working_ == 0) throw;  // Otherwise one of those at work looks at it later.
    }
  }

  void Work() {
    std::unique_lock<std::mutex> lock(mutex_);
    // One always stays, which also continues the random numbers of the calls before.
    while (looking_ == 1 || (!line_.empty() && working_ < kAtOnce)) {
      called_.wait(lock, [this] { return !line_.empty(); });
      Tasks* const first = line_.front();
      const auto moved = [&] { return line_.empty() || line_.front() != first; };
      if (!first->nested) {
        called_.wait_for(lock, std::chrono::milliseconds(100),
                         [&] { return moved() || working_ < kAtOnce; });
      }
      if (moved()) continue;
      line_.pop_front();
      --looking_;
      ++working_;
      if (!line_.empty()) Call();
      Serve(first, &lock);
      // Not before: where a callback has ended this thread, the operator may still post something.
      const std::unique_ptr<Tasks> ended(first);
      --working_;
      ++looking_;
      lock.unlock();
      ended->on_end();
      lock.lock();
    }
    --looking_;
  }

  void Serve(Tasks* tasks, std::unique_lock<std::mutex>* lock) {
    while (!tasks->queue.empty() || tasks->on_end.callback == nullptr) {
      if (tasks->queue.empty()) {
        if (!line_.empty()) Call();
        --working_;
        tasks->posted.wait(*lock, [&] { return !tasks->queue.empty(); });
        ++working_;
      }
      engine::Function<> task = std::move(tasks->queue.front());
      tasks->queue.pop();
      lock->unlock();
      task();
      task = {};
      lock->lock();
    }
  }

  std::mutex mutex_;
  std::condition_variable called_;
  std::list<Tasks*> line_;
  /*! \brief Threads that run a task, and those that are free for an operator. */
  int working_ = 0, looking_ = 0;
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
template <typename Table>
using Filled = std::unique_ptr<const Table, Release>;

class CustomOp : public Operator {
 public:
  explicit CustomOp(Filled<CustomOpInfo> op_info) : op_info_(std::move(op_info)) {}

  ~CustomOp() override {
    if (!tasks_->begun) return;
    // The binding takes its leave on the thread that it knows, after all passes. The engine counts
    // that as work, but this thread does not wait: it may hold the lock of the binding's language.
    Engine::Get()->PushAsync(
        [tasks = tasks_.release(), table = op_info_.release()](
            RunContext, engine::CallbackOnComplete on_complete) {
          Crew::Get()->Post(
              tasks, [table] { Release()(table); }, on_complete);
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

class CustomOpProp : public OperatorProperty {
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
    auto info = std::make_unique<CustomOpPropInfo>();
    CHECK(creator(op_type.c_str(), keys.size(), keys.data(), vals.data(), info.get()))
        << "there can be no " << op_type << " with these parameters";
    info_.reset(info.release());
    counts_ = {ListArguments().size(), ListOutputs().size(), ListAuxiliaryStates().size()};
  }
  std::map<std::string, std::string> GetParams() const override {
    return {kwargs_.begin(), kwargs_.end()};
  }

  std::vector<std::string> ListArguments() const override {
    return AskNames([&](char**& args) { CALL_BINDING(info_, list_arguments, &args); });
  }
  std::vector<std::string> ListOutputs() const override {
    return AskNames([&](char**& args) { CALL_BINDING(info_, list_outputs, &args); });
  }
  std::vector<std::string> ListAuxiliaryStates() const override {
    return AskNames([&](char**& args) { CALL_BINDING(info_, list_auxiliary_states, &args); });
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    AskShapes(counts_, in_shape, out_shape, aux_shape, [&](auto& shapes, auto& ndims) {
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
    auto empty = std::make_unique<CustomOpInfo>();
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
  NameCounts counts_;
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
