// Custom: a binding works on arrays on a thread of the operator's own, where it may wait for them.

#include "operator/custom.h"

#include <condition_variable>
#include <memory>
#include <mutex>
#include <queue>
#include <thread>

#include "engine/engine_impl.h"
#include "operator/common/callback.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

/*!
 * \brief A thread that runs tasks in the order they come. It serves one operator after the other,
 *  and lasts as long as the process.
 *
 * A direct call makes an operator for one pass. A new thread for each would leave behind what the
 * library keeps for every thread that calls it, and draw the same random numbers as the one before.
 */
class Worker {
 public:
  /*! \brief One that is idle, or else a new one: a pass may wait for any number of others. */
  static Worker* Hire() {
    const std::lock_guard<std::mutex> lock(idle_mutex_);
    return idle_ == nullptr ? new Worker : std::exchange(idle_, idle_->next_idle_);
  }
  void Dismiss() {
    const std::lock_guard<std::mutex> lock(idle_mutex_);
    next_idle_ = std::exchange(idle_, this);
  }

  void Post(engine::Function<> task) {
    const std::lock_guard<std::mutex> lock(mutex_);
    tasks_.push(std::move(task));
    posted_.notify_one();
  }

 private:
  Worker() {
    std::thread([this] {
      while (true) NextTask()();
    }).detach();
  }

  engine::Function<> NextTask() {
    std::unique_lock<std::mutex> lock(mutex_);
    posted_.wait(lock, [this] { return !tasks_.empty(); });
    engine::Function<> task = std::move(tasks_.front());
    tasks_.pop();
    return task;
  }

  static inline std::mutex idle_mutex_;
  static inline Worker* idle_ = nullptr;
  Worker* next_idle_ = nullptr;

  std::mutex mutex_;
  std::condition_variable posted_;
  std::queue<engine::Function<>> tasks_;
};

/*! \brief Frees a table that the binding has filled, and tells it so. */
struct Release {
  template <typename Table>
  void operator()(const Table* filled) const {
    const std::unique_ptr<const Table> table(filled);
    if (table->del == nullptr) return;
    RunCallback([&] {
      try {
        table->del(table->p_del);
      } catch (const std::exception& error) {  // There is no call that could fail with it.
        LOG(WARNING) << "The callback del of a custom operator has failed: " << error.what();
      }
    });
  }
};
template <typename Table>
using Filled = std::unique_ptr<const Table, Release>;

class CustomOp : public Operator {
 public:
  explicit CustomOp(Filled<CustomOpInfo> op_info) : op_info_(std::move(op_info)) {}

  ~CustomOp() override {
    if (worker_ == nullptr) return;
    // The binding takes its leave on the thread that it knows, after all passes. The engine counts
    // that as work, but this thread does not wait: it may hold the lock of the binding's language.
    Engine::Get()->PushAsync(
        [worker = worker_, table = op_info_.release()](RunContext,
                                                       engine::CallbackOnComplete on_complete) {
          worker->Post([=] {
            Release()(table);
            worker->Dismiss();
            on_complete();
          });
        },
        Context(), {}, {}, FnProperty::kAsync);
  }

  void Forward(const OpContext& ctx, const std::vector<TBlob>& in_data,
               const std::vector<OpReqType>& req, const std::vector<TBlob>& out_data,
               const std::vector<TBlob>& aux_states) override {
    ArrayPass pass(ctx);
    pass.Add(QV_TAG_INPUT, in_data);
    pass.Add(QV_TAG_OUTPUT, out_data);
    pass.Add(QV_TAG_AUX_STATE, aux_states);
    const std::vector<int> reqs(req.begin(), req.end());
    Start(std::move(pass), [op_info_ = op_info_.get(), reqs, ctx](auto& ptrs, auto& tags) {
      CALL_BINDING(op_info_, forward, ptrs.size(), ptrs.data(), tags.data(), reqs.data(),
                   ctx.is_train);
    });
  }

  void Backward(const OpContext& ctx, const std::vector<TBlob>& out_grad,
                const std::vector<TBlob>& in_data, const std::vector<TBlob>& out_data,
                const std::vector<OpReqType>& req, const std::vector<TBlob>& in_grad,
                const std::vector<TBlob>& aux_states) override {
    ArrayPass pass(ctx);
    pass.Add(QV_TAG_INPUT, in_data);
    pass.Add(QV_TAG_OUTPUT, out_data);
    pass.Add(QV_TAG_INPUT_GRAD, in_grad);
    pass.Add(QV_TAG_AUX_STATE, aux_states);
    pass.Add(QV_TAG_OUTPUT_GRAD, out_grad);
    const std::vector<int> reqs(req.begin(), req.end());
    Start(std::move(pass), [op_info_ = op_info_.get(), reqs](auto& ptrs, auto& tags) {
      CALL_BINDING(op_info_, backward, ptrs.size(), ptrs.data(), tags.data(), reqs.data(), true);
    });
  }

  int exec_type() const override { return kExecAsync; }

 private:
  void Start(ArrayPass pass, ArrayPass::Callback callback) {
    if (engine::IsNaive(*Engine::Get())) return std::move(pass).Run(callback);
    const std::lock_guard<std::mutex> lock(mutex_);
    // No sooner than here, as a caller may queue more calls than there can be threads.
    if (worker_ == nullptr) worker_ = Worker::Hire();
    worker_->Post([pass = std::move(pass), callback = std::move(callback)]() mutable {
      std::move(pass).Run(callback);
    });
  }

  Filled<CustomOpInfo> op_info_;
  /*! \brief A forward and a backward pass may begin at the same time. */
  std::mutex mutex_;
  Worker* worker_ = nullptr;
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
    CHECK(creator(op_type.c_str(), keys.size(), keys.data(), vals.data(), info.get()));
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

  bool InferShape(std::vector<TShape>* in_shape, std::vector<TShape>* out_shape,
                  std::vector<TShape>* aux_shape) const override {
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
  Operator* CreateOperatorEx(Context ctx, std::vector<TShape>* in_shape,
                             std::vector<int>* in_type) const override {
    auto [shapes, ndims] = ShapeList(in_shape);
    const std::string str_ctx = ctx.dev_mask() == vexil::cpu::kDevMask ? "cpu" : "gpu";
    auto empty = std::make_unique<CustomOpInfo>();
    CustomOpInfo* const op_info = empty.get();
    CALL_BINDING(info_, create_operator, str_ctx.c_str(), shapes.size(), shapes.data(),
                 ndims.data(), in_type->data(), op_info);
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

  static inline std::mutex registry_mutex_;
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
