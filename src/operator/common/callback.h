/*! \file callback.h
 *  \brief What the operators share whose bodies are functions of a language binding. The tables of
 *  these functions are described in quorvel/c_api.h. */
#pragma once

#include <quorvel/c_api.h>
#include <quorvel/ndarray.h>
#include <quorvel/operator.h>
#include <zorbel/pass_functions.h>

#include <exception>
#include <functional>
#include <map>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

/*! \brief Calls a function of a table with the arguments and its own state. It is an error if there
 *  is no such function, or if it returns false. */
#define CALL_BINDING(table, function, ...)                                        \
  ::quorvel::op::CallBinding(#function, *(table), (table)->function, __VA_ARGS__, \
                             (table)->p_##function)

namespace quorvel {
namespace op {

/*! \brief What messages call the operator of a table. */
inline const char* NameOf(const NativeOpInfo&) { return "_Native"; }
inline const char* NameOf(const NDArrayOpInfo&) { return "_NDArray"; }

template <typename Table, typename Result, typename... Params, typename... Args>
void CallBinding(const char* name, const Table& table, Result (*function)(Params...),
                 Args... args) {
  CHECK(function != nullptr) << "The callback " << name << " is missing in " << NameOf(table);
  if constexpr (std::is_void_v<Result>) {
    function(args...);
  } else {
    CHECK(function(args...)) << "The callback " << name << " has failed in " << NameOf(table);
  }
}

// Questions to a binding. Each function prepares the place for the answer, has `ask` make the call,
// and copies what it finds there.

std::vector<std::string> AskNames(const std::function<void(char**& args)>& ask);

std::vector<int> AskDependencies(const std::function<void(int& num_dep, int*& rdeps)>& ask);

/*! \brief Shapes as a binding reads and answers them. Those that are given are not copied. */
struct ShapeList {
  explicit ShapeList(Shapes* given);

  std::vector<unsigned*> shapes;
  std::vector<int> ndims;
};

/*! \brief The names in an operator of a binding. */
struct Names {
  std::vector<std::string> arguments, outputs, aux_states;
};

void AskShapes(
    const Names& names, Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape,
    const std::function<void(std::vector<unsigned*>& shapes, std::vector<int>& ndims)>& ask);

// Callbacks on the threads of the library. They should have ended before the runtime of their
// language does.

/*! \brief Comes before an operator is made: refuses a device that is no CPU, and arranges for
 *  StopCallbacks at exit. */
void PrepareCallbacks(Context ctx);
/*! \brief Runs a function that calls the binding, and returns what it throws. Fails without running
 *  it once callbacks are stopped, or one has ended its thread. */
std::exception_ptr RunCallback(const std::function<void()>& call);
/*! \brief Has all callbacks on this thread fail for a reason. */
void RefuseCallbacksHere(const char* reason);
/*! \brief Whether this thread is inside RunCallback, for work that the engine waits for. */
bool EngineWaitsForThisThread();
/*! \brief Lets no further callback begin, and gives those that run some time to end. */
void StopCallbacks();

/*! \brief One pass of an asynchronous operator, whose binding queues work on arrays. */
class ArrayPass {
 public:
  /*! \brief Calls the binding with the handles, which it then owns, and their tags. */
  using Callback = std::function<void(std::vector<void*>& ptrs, std::vector<int>& tags)>;

  explicit ArrayPass(const OpContext& ctx) : on_complete_(ctx.async_on_complete) {}

  /*! \brief Appends an array over the memory of each blob; a none array for an empty one. */
  void Add(int tag, const Blobs& blobs);
  /*! \brief The same for results. One that is to be added or dropped goes to an array of zeros: a
   *  binding may not be told the requests, and a pass that fails adds nothing. */
  void AddResults(int tag, const Blobs& blobs, const Requests& req);

  /*! \brief Hands the arrays over, and ends the pass after all that the callback has queued on
   *  them, whether it fails or not. */
  void Run(const Callback& callback) &&;

 private:
  engine::CallbackOnComplete on_complete_;
  /*! \brief They have variables of their own, since the pass holds those of the memory. */
  std::vector<NDArray> arrays_;
  std::vector<int> tags_;
  /*! \brief Results, each with what it is added to in the end. */
  std::vector<std::pair<TBlob, TBlob>> additions_;
};

/*! \brief Notes that a caller has named this address as the table of an operator of that type. */
void RememberTable(const std::string& type, const void* table);
bool IsKnownTable(const std::string& type, const void* table);

/*! \brief The base of properties whose Init asks a binding for their names. Nothing asks again,
 * since a callback that is interrupted answers something else. */
class NamedByBinding : public OperatorProperty {
 public:
  std::vector<std::string> ListArguments() const override { return names_.arguments; }
  std::vector<std::string> ListOutputs() const override { return names_.outputs; }
  std::vector<std::string> ListAuxiliaryStates() const override { return names_.aux_states; }

 protected:
  Names names_;
};

/*! \brief The base of a property `Layer` whose parameter `info` is the address of a table, which
 *  `Param` keeps as `pinfo`. Its operator is an `Op`, made from the parameters. */
template <typename Layer, typename Param, typename Op>
class TableProperty : public NamedByBinding {
 public:
  void Init(const KwArgs& kwargs) override {
    param_.Init(kwargs);
    param_.pinfo = static_cast<decltype(param_.pinfo)>(param_.info);
    CHECK(param_.pinfo != nullptr) << "info of " << TypeString() << " names no table of callbacks";
    // A text may come from anywhere, and whatever lies at its address would be called.
    CHECK(!zorbel::pass::IsParsingLoadedAttrs() || IsKnownTable(TypeString(), param_.info))
        << "info of " << TypeString() << " in a loaded graph is " << param_.info
        << ", which this process has not used as a table of callbacks";
    names_ = {AskNames([&](char**& args) { CALL_BINDING(param_.pinfo, list_arguments, &args); }),
              AskNames([&](char**& args) { CALL_BINDING(param_.pinfo, list_outputs, &args); }),
              {}};
    RememberTable(TypeString(), param_.info);
  }
  std::map<std::string, std::string> GetParams() const override { return param_.__DICT__(); }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    Shapes no_states;
    AskShapes(names_, in_shape, out_shape, &no_states, [&](auto& shapes, auto& ndims) {
      CALL_BINDING(param_.pinfo, infer_shape, shapes.size(), ndims.data(), shapes.data());
    });
    return true;
  }

  OperatorProperty* Copy() const override { return new Layer(static_cast<const Layer&>(*this)); }
  Operator* CreateOperator(Context ctx) const override {
    PrepareCallbacks(ctx);
    return new Op(param_);
  }

 protected:
  Param param_{};
};

}  // namespace op
}  // namespace quorvel
