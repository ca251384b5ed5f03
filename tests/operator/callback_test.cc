// The operators whose bodies a binding supplies. All of this also runs with the other two engines.

#include "operator/common/callback.h"

#include <malloc.h>
#include <quorvel/operator.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <sstream>
#include <thread>

#include "c_api/c_api_testing.h"
#include "engine/engine_impl.h"
#include "executor/bind.h"

namespace quorvel {
namespace {

using ::testing::ElementsAre;
using namespace std::chrono_literals;

NDArray& Behind(QVNDArrayHandle handle) { return *static_cast<NDArray*>(handle); }

/*! \brief What a callback is handed. */
struct Pass {
  // In the initializer `tags` is the parameter, which hides the member of the same name.
  Pass(int size, void** handles, int* tags) : tags(tags, tags + size) {
    for (int i = 0; i < size; ++i) arrays.emplace_back(handles[i]);
  }
  // Const, yet it hands out a mutable array: callbacks get a const Pass and still write their
  // results through it.
  NDArray& operator[](size_t i) const { return Behind(arrays[i]); }

  std::vector<Array> arrays;
  // Only CustomPass fills `reqs`. For "_NDArray" it stays empty, which Store takes as a request to
  // write.
  std::vector<int> tags, reqs;
  bool is_train = false;
};

/*! \brief The product of a and b as a binding supplies it, in all three tables. */
struct Binding {
  // Fills all three tables whichever operator is tested. They hold pointers into this object, so
  // it has to stay where it is and outlive every operator made from it.
  explicit Binding(std::string op) : op(std::move(op)) {
    Describe(&native);
    native.forward = native.backward = NativePass;
    native.p_forward = native.p_backward = this;

    Describe(&ndarray);
    ndarray.forward = ndarray.backward = ArraysPass;
    // The state of these passes is the address of the std::function, not the function itself, so a
    // test may assign a new `forward` or `backward` at any time and the next pass runs it.
    ndarray.p_forward = &forward;
    ndarray.p_backward = &backward;
    ndarray.declare_backward_dependency = Declare;
    ndarray.p_declare_backward_dependency = this;

    Describe(&custom);
    custom.list_auxiliary_states = List;
    custom.p_list_auxiliary_states = states;
    custom.declare_backward_dependency = Declare;
    custom.create_operator = Create;
    custom.del = Delete;
    custom.p_declare_backward_dependency = custom.p_create_operator = custom.p_del = this;

    // A creator is registered once per process and gets no state argument, so MakeCustom finds the
    // binding of the running test through `current`.
    current = this;
    static const int registered = QVCustomOpRegister("product", MakeCustom);
    EXPECT_OK(registered);
  }
  // Queued passes still use this object, so they are waited for first. Then every filled table of
  // "Custom" has to be released: an executor or property that outlives its Binding would make this
  // loop spin forever, which is why tests declare them after it.
  ~Binding() {
    QVNDArrayWaitAll();
    while (tables != 0) std::this_thread::yield();  // The last `del` may follow the last result.
  }

  // "Custom" finds its table by the registered name. The other two get the address of theirs,
  // printed as text.
  zorbel::Symbol::Dict Dict() const {
    if (op == "Custom") return {{"op_type", "product"}};
    std::ostringstream address;
    address << (op == "_Native" ? static_cast<const void*>(&native) : &ndarray);
    return {{"info", address.str()}};
  }
  int Invoke(const Array& a, const Array& b, const Array& out) const {
    // Takes a copy of the entry: the dictionary is a temporary that is gone after this line, while
    // the pointers from c_str() are needed in the next.
    const auto [key, value] = *Dict().begin();
    return InvokeInto(op.c_str(), {a, b}, out, {{key.c_str(), value.c_str()}});
  }
  zorbel::Symbol Node() const { return Apply(op, {}, "p", Dict()); }
  Bound Bind(OpReqType req = kWriteTo) const { return Bind(Node(), req); }
  // The inputs are new each time, so a forward pass gives 2 * 5 = 10 and 3 * 7 = 21, and the
  // gradient of a for a head gradient of one is b, that is 5 and 7.
  static Bound Bind(const zorbel::Symbol& node, OpReqType req) {
    const NDArray a = MakeArray({2}, {2, 3}, 0), b = MakeArray({2}, {5, 7}, 0);
    return Bound(node, {{"p_a", a}, {"p_b", b}}, {req});
  }

  // `i` counts the arrays of the pass and `request` the results asked for: the gradient of a is
  // array 3 but request 0. With kNullOp neither branch is taken and the array stays as it was.
  static void Store(const Pass& pass, size_t i, size_t request, const NDArray& value) {
    const int req = pass.reqs.empty() ? int{kWriteTo} : pass.reqs[request];
    if (req == kAddTo) pass[i] += value;
    if (req == kWriteTo) CopyFromTo(value, &pass[i]);
  }
  static bool Multiply(const Pass& pass) {
    Store(pass, 2, 0, pass[0] * pass[1]);
    return true;
  }
  // The gradient of b is left alone.
  static bool Differentiate(const Pass& pass) {
    // Array 3 is the gradient of a. The gradient of the output is always taken from the end,
    // because auxiliary states, if there are any, come before it.
    Store(pass, 3, 0, pass[pass.tags.size() - 1] * pass[1]);
    return true;
  }

  const std::string op;
  std::function<bool(const Pass&)> forward = Multiply, backward = Differentiate;
  // Gives every input and output the shape of the first input by pointing all entries at the same
  // dimensions.
  std::function<void(int count, int* ndims, unsigned** shapes)> infer = [](int count, int* ndims,
                                                                           unsigned** shapes) {
    std::fill_n(ndims, count, ndims[0]);
    std::fill_n(shapes, count, shapes[0]);
  };
  /*! \brief Of the gradient of the output, b, a and the output, how many backward reads; -1 is no
   *  answer, as from a callback that is interrupted. */
  int num_deps = 4;
  // A list of names ends with a null pointer, so this one is empty until a test sets its first
  // entry. The second entry must stay null.
  const char* states[2] = {};
  std::vector<int> native_tags;
  /*! \brief The tables of "Custom" that have been filled and not yet released. */
  std::atomic<int> tables{0};
  /*! \brief The lock of its language, which `del` and native passes take here. */
  std::recursive_mutex interpreter;
  // The answers of MakeCustom and Create. When one is false, the table concerned counts as not
  // filled, and no `del` may follow for it.
  bool describes = true, creates = true;

  static inline Binding* current;
  static Binding& Of(void* state) { return *static_cast<Binding*>(state); }

  // The tables declare this callback with different return types, and the field it is assigned to
  // selects Result. The state is the list of names itself, so a null state answers with a null
  // list.
  template <typename Result>
  static Result List(char*** names, void* state) {
    *names = static_cast<char**>(state);
    return Result(true);
  }
  template <typename Result>
  static Result Infer(int count, int* ndims, unsigned** shapes, void* state) {
    Of(state).infer(count, ndims, shapes);
    return Result(true);
  }
  static bool Declare(const int* out_grad, const int* in, const int* out, int* count, int** deps,
                      void* state) {
    // The caller reads the list after this function has returned, so it needs static storage. The
    // next call overwrites it.
    static std::vector<int> all;
    // The order makes each prefix useful: 1 declares the gradient of the output only, 2 adds b,
    // which is all that Differentiate reads. With -1 the count is not touched.
    all = {out_grad[0], in[1], in[0], out[0]};
    if (Of(state).num_deps >= 0) *count = Of(state).num_deps;
    *deps = all.data();
    return true;
  }
  static void NativePass(int size, float** data, int* ndims, unsigned** shapes, int* tags,
                         void* state) {
    const std::lock_guard<std::recursive_mutex> lock(Of(state).interpreter);
    Of(state).native_tags.assign(tags, tags + size);
    // Forward gets a, b and the output. Backward gets these three, the gradients of a and b, and
    // as a sixth array the gradient of the output, unless the operator is a loss; then 1 stands in
    // for it.
    const bool is_forward = size == 3;
    for (size_t i = 0; i < TShape(shapes[0], shapes[0] + ndims[0]).Size(); ++i) {
      data[is_forward ? 2 : 3][i] = (is_forward  ? data[0][i]
                                     : size == 6 ? data[5][i]
                                                 : 1) *
                                    data[1][i];
      data[0][i] = -1;  // which must not reach the input
    }
  }
  static bool ArraysPass(int size, void** arrays, int* tags, void* body) {
    return (*static_cast<decltype(forward)*>(body))(Pass(size, arrays, tags));
  }
  // The library passes no length for `reqs`, so the instance fixes it: one output going forward,
  // two gradients going backward.
  template <int num_reqs>
  static bool CustomPass(int size, void** arrays, int* tags, const int* reqs, bool is_train,
                         void* body) {
    Pass pass(size, arrays, tags);
    pass.reqs.assign(reqs, reqs + num_reqs);
    pass.is_train = is_train;
    return (*static_cast<decltype(forward)*>(body))(pass);
  }
  static void Delete(void* state) {
    { const std::lock_guard<std::recursive_mutex> lock(Of(state).interpreter); }
    // Counted down only after the lock has been released. As soon as the count is zero, the
    // destructor on another thread may go on and destroy the mutex.
    --Of(state).tables;
  }
  static bool Create(const char*, int, unsigned**, int*, int*, CustomOpInfo* out, void* state) {
    Binding& self = Of(state);
    *out = {CustomPass<1>, CustomPass<2>, Delete, &self.forward, &self.backward, state};
    // Adds one only if the table is reported as filled, so that `tables` equals the number of
    // `del` calls still due. MakeCustom counts its own table in the same way.
    self.tables += self.creates;
    return self.creates;
  }
  static bool MakeCustom(const char*, int, const char**, const char**, CustomOpPropInfo* out) {
    *out = current->custom;
    current->tables += current->describes;
    return current->describes;
  }

  /*! \brief Fills in what all tables have. */
  template <typename Table>
  void Describe(Table* table) {
    table->infer_shape = Infer;
    table->p_infer_shape = this;
    table->list_arguments = List;
    table->p_list_arguments = arguments;
    table->list_outputs = List;
    table->p_list_outputs = outputs;
  }

  // The entries without an initializer are null and end the lists.
  const char *arguments[3] = {"a", "b"}, *outputs[2] = {"product"};
  // The braces clear all fields, so callbacks that the constructor does not set are null and not
  // garbage.
  NativeOpInfo native{};
  NDArrayOpInfo ndarray{};
  CustomOpPropInfo custom{};
};

class Callbacks : public ::testing::TestWithParam<const char*> {
 protected:
  Binding binding{GetParam()};
  const Array a{{2}, {2, 3}}, b{{2}, {5, 7}}, out{{2}, {0, 0}};
};
// The operators whose callbacks are handed NDArrays, while "_Native" gets bare pointers to floats.
class ArrayCallbacks : public Callbacks {};
// The operators that find their table by an address in the parameter "info".
class TableCallbacks : public Callbacks {};

std::string Name(const ::testing::TestParamInfo<const char*>& info) { return info.param; }
INSTANTIATE_TEST_SUITE_P(, Callbacks, ::testing::Values("_Native", "_NDArray", "Custom"), Name);
INSTANTIATE_TEST_SUITE_P(, ArrayCallbacks, ::testing::Values("_NDArray", "Custom"), Name);
INSTANTIATE_TEST_SUITE_P(, TableCallbacks, ::testing::Values("_Native", "_NDArray"), Name);

/*! \brief Keeps an array busy for a while. */
void Delay(const NDArray& array) {
  // The array is pushed as one that is written, so whatever reads or writes it later queues behind
  // the sleep. The other device id keeps the sleep off the context that the tests compute on.
  Engine::Get()->PushSync([](RunContext) { std::this_thread::sleep_for(30ms); },
                          Context{Context::kCPU, 1}, {}, {array.var()});
}

// This engine runs work within the call that pushes it. Tests in which one callback waits for a
// later one would hang there, so they are skipped.
bool IsNaive() { return engine::IsNaive(*Engine::Get()); }

}  // namespace

TEST_P(Callbacks, ComputeInDirectCalls) {
  // The output is also the first input. Three calls make 2 * 5 * 5 * 5 = 250 and 3 * 7 * 7 * 7 =
  // 1029, and the call into `out` multiplies once more: 1250 and 7203.
  for (int i = 0; i < 3; ++i) EXPECT_OK(binding.Invoke(a, b, a));
  EXPECT_OK(binding.Invoke(a, b, out));
  EXPECT_THAT(Read(Behind(out)), ElementsAre(1250, 7203));
  EXPECT_THAT(Read(Behind(a)), ElementsAre(250, 1029));
}

TEST_P(Callbacks, StoreAndAddGradientsInANetwork) {
  for (OpReqType req : {kWriteTo, kAddTo}) {
    const Bound net = binding.Bind(req);
    for (int i = 0; i < 3; ++i) net.Train();
    EXPECT_THAT(Read(net.executor->outputs()[0]), ElementsAre(10, 21));
    // Gradients start at one here, as that of b shows, which no pass touches. Three additions give
    // 1 + 3 * 5 = 16 and 1 + 3 * 7 = 22.
    EXPECT_THAT(Read(net.gradients.at("p_a")),
                req == kAddTo ? ElementsAre(16, 22) : ElementsAre(5, 7));
    EXPECT_THAT(Read(net.gradients.at("p_b")), ElementsAre(1, 1));
  }
}

TEST_P(Callbacks, RunInAForkedProcess) {
  const Bound net = binding.Bind();
  net.Train();
  EXPECT_OK(binding.Invoke(a, b, out));
  // A fork copies only the thread that calls it, so nothing may be in progress in the others at
  // that moment.
  EXPECT_OK(QVNDArrayWaitAll());
  ExpectInFork([&] {
    EXPECT_OK(binding.Invoke(a, b, a));
    EXPECT_THAT(Read(Behind(a)), ElementsAre(10, 21));
    net.Train();
    EXPECT_THAT(Read(net.gradients.at("p_a")), ElementsAre(5, 7));
  });
}

TEST_P(Callbacks, MayUseTheLibraryWhileTheyInferShapes) {
  // The former function is captured by value. A reference to binding.infer would find this lambda
  // and call itself without end.
  binding.infer = [&, infer = binding.infer](int count, int* ndims, unsigned** shapes) {
    Invoke("_zeros", {}, {{"shape", "(4,4)"}});
    infer(count, ndims, shapes);
  };
  EXPECT_OK(binding.Invoke(a, b, out));
  EXPECT_THAT(Read(Behind(out)), ElementsAre(10, 21));
}

TEST_P(Callbacks, AreNotTrustedWithTheirAnswers) {
  EXPECT_FAILS(binding.Invoke(a, Array({3}, {1, 2, 3}), out), "Provided=(3,), inferred shape=(2,)");
  binding.infer = [](int, int*, unsigned**) {};
  // An empty Array brings no shape of its own, so with a silent infer_shape nothing tells the
  // shape of the output.
  EXPECT_FAILS(binding.Invoke(a, b, Array()), "leaves the shape of output 0 unknown");
  binding.infer = [](int, int* ndims, unsigned**) { ndims[2] = -1; };
  EXPECT_FAILS(binding.Invoke(a, b, out), "infer_shape has answered with a negative count");
  // Claims one dimension for the output but leaves the pointer to its dimensions null.
  binding.infer = [](int, int* ndims, unsigned**) { ndims[2] = 1; };
  EXPECT_FAILS(binding.Invoke(a, b, out), "infer_shape has answered with a null pointer");
  binding.native.p_list_arguments = binding.ndarray.p_list_arguments = nullptr;
  binding.custom.p_list_arguments = nullptr;
  EXPECT_FAILS(binding.Invoke(a, b, out), "Expecting 0 inputs");
  // The argument lists are still null at this point, so this also shows that list_outputs is
  // looked at before the inputs are counted.
  binding.native.list_outputs = nullptr;
  binding.ndarray.list_outputs = binding.custom.list_outputs = nullptr;
  EXPECT_FAILS(binding.Invoke(a, b, out), "list_outputs is missing");
}

TEST_P(Callbacks, AreNotAskedForNamesAgain) {
  const zorbel::Symbol node = binding.Node();
  // Both lists are empty from here on. Binding succeeds only if the names were copied when the
  // node was made.
  binding.arguments[0] = binding.outputs[0] = nullptr;
  const Bound net = Binding::Bind(node, kWriteTo);
  net.Train();
  EXPECT_THAT(Read(net.gradients.at("p_a")), ElementsAre(5, 7));
}

TEST_P(Callbacks, LetTheProcessExitWhileTheyWork) {
  // In this style the child process runs the test binary afresh and does not go on from a fork of
  // a process that already has engine threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_at_work = [&] {
    // Each call takes at least 20 * 100us = 2ms and uses the library meanwhile. With some forty
    // calls queued, plenty are unfinished when the first result is ready and the process exits.
    binding.forward = [](const Pass& pass) {
      for (int i = 0; i < 20; ++i) {
        Invoke("_mul", {pass.arrays[0], pass.arrays[1]});
        std::this_thread::sleep_for(100us);
      }
      return true;
    };
    const Bound idle = binding.Bind(), busy = binding.Bind();
    idle.Train();
    Read(idle.gradients.at("p_a"));
    binding.Invoke(a, b, out);
    for (int i = 0; i < 20; ++i) binding.Invoke(a, b, Array());
    for (int i = 0; i < 20; ++i) busy.executor->Forward(true);
    QVNDArrayWaitToRead(out);
    // std::exit destroys static objects but no local ones, so neither the executors nor the
    // binding are torn down first. The code 7 tells this exit from a crash and from the failure
    // code 1.
    std::exit(7);
  };
  EXPECT_EXIT(exit_at_work(), ::testing::ExitedWithCode(7), "");
}

TEST_P(Callbacks, MayBeHeldForGoodWhenTheProcessExits) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_and_hold = [&] {
    binding.forward = [&](const Pass&) {
      const std::lock_guard<std::recursive_mutex> lock(binding.interpreter);
      return true;
    };
    // Held until the process is gone. A callback on another thread blocks on it, and the exit must
    // not wait for that callback; if the callback runs on this thread, the recursive mutex lets it
    // through.
    binding.interpreter.lock();
    binding.Invoke(a, b, out);
    std::this_thread::sleep_for(50ms);
    std::exit(7);
  };
  EXPECT_EXIT(exit_and_hold(), ::testing::ExitedWithCode(7), "");
}

TEST_P(Callbacks, TellNobodyThatTheProcessExits) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_beside_a_thread = [&] {
    const Bound net = binding.Bind();
    std::atomic<int> calls{0}, passes{0};
    std::thread([&] {
      for (; binding.Invoke(a, b, out) == 0 && QVNDArrayWaitToRead(out) == 0; ++calls) continue;
      // Reached only if a call or a wait has failed. _exit skips the exit handlers, so such a
      // thread ends the process with 1 at once, ahead of the 7 of the main thread.
      _exit(1);
    }).detach();
    std::thread([&] {
      NDArray result = net.executor->outputs()[0];
      while (QVExecutorForward(net.executor.get(), 0) == 0 && QVNDArrayWaitToRead(&result) == 0) {
        ++passes;
      }
      _exit(1);
    }).detach();
    while (calls < 10 || passes < 10) std::this_thread::yield();
    std::exit(7);
  };
  EXPECT_EXIT(exit_beside_a_thread(), ::testing::ExitedWithCode(7), "");
}

TEST_P(Callbacks, TellOthersNoSoonerOnceTheExitingThreadHasBeenTold) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_beside_a_thread = [&] {
    op::StopCallbacks();
    // The refusal may come from the call or only from the wait for its result, so the two statuses
    // are combined.
    EXPECT_NE(binding.Invoke(a, b, out) | QVNDArrayWaitToRead(out), 0);
    std::thread([&] {
      const Array other({2}, {0, 0});
      binding.Invoke(a, b, other);
      // Waits for a result that depends on the callback's result, so an error must not get through
      // by way of another operator either.
      QVNDArrayWaitToRead(Invoke("_mul", {other, other})[0]);
      _exit(1);
    }).detach();
    // Time enough for the other thread to reach _exit(1), were it told of the failure.
    std::this_thread::sleep_for(100ms);
    std::exit(7);
  };
  EXPECT_EXIT(exit_beside_a_thread(), ::testing::ExitedWithCode(7), "");
}

TEST_P(ArrayCallbacks, MayEndTheProcess) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_in_callback = [&] {
    static struct Global {
      QVNDArrayHandle result;
      // Runs during the exit that the callback itself has begun, and waits for the result of that
      // same callback, which can no longer finish. The wait has to return all the same.
      ~Global() { QVNDArrayWaitToRead(result); }
    } global{out};
    binding.forward = [](const Pass&) -> bool { std::exit(7); };
    binding.Invoke(a, b, out);
    // Far longer than the exit should take, so that it is the callback that ends the process and
    // not the end of this lambda.
    std::this_thread::sleep_for(1min);
  };
  EXPECT_EXIT(exit_in_callback(), ::testing::ExitedWithCode(7), "");
}

TEST_P(TableCallbacks, AreNotTakenFromAnAddressThatOnlyATextNames) {
  // Loads a graph of one node whose "info" is the given text and returns the status of the load,
  // as a saved file would give it.
  const auto load = [&](const char* op, const std::string& info) {
    const std::string json = R"({"nodes": [{"op": ")" + std::string(op) +
                             R"(", "name": "p", "inputs": [], "attr": {"info": ")" + info +
                             R"("}}], "arg_nodes": [], "heads": [[0, 0, 0]],
                             "attrs": {"quorvel_version": ["int", 905]}})";
    QVSymbolHandle symbol = nullptr;
    const int status = QVSymbolCreateFromJSON(json.c_str(), &symbol);
    QVSymbolFree(symbol);
    return status;
  };
  // This call makes the table known. Its address is then accepted from a text, but only for the
  // same operator: the other kind of table at that address is refused.
  EXPECT_OK(binding.Invoke(a, b, out));
  const std::string used = binding.Dict().at("info");
  EXPECT_OK(load(GetParam(), used));
  EXPECT_FAILS(load(GetParam(), "0x10"), "has not used as a table");
  EXPECT_FAILS(load(binding.op == "_Native" ? "_NDArray" : "_Native", used), "has not used");
  EXPECT_FAILS(InvokeInto(GetParam(), {a, b}, out, {{"info", "0"}}), "names no table");
}

TEST_P(TableCallbacks, LeaveAloneWhatIsNotRequested) {
  const std::unique_ptr<OperatorProperty> prop(OperatorProperty::Create(GetParam()));
  prop->Init({*binding.Dict().begin()});
  const std::unique_ptr<Operator> layer(prop->CreateOperator(Context()));
  const NDArray in = MakeArray({2}, {3}, 0), result = MakeArray({2}, {1}, 0);
  Engine::Get()->PushAsync(
      [&](RunContext, engine::CallbackOnComplete on_complete) {
        // Asked before Forward, because an asynchronous layer may complete during it. The main
        // thread can then read the result and destroy the layer while this function is still
        // running.
        const bool is_async = layer->exec_type() == kExecAsync;
        layer->Forward({0, {}, on_complete, {}}, {in.data(), in.data()}, {kNullOp}, {result.data()},
                       {});
        // The engine has to be told exactly once. An asynchronous layer does it itself through the
        // callback in its context.
        if (!is_async) on_complete();
      },
      Context(), {in.var()}, {result.var()});
  EXPECT_THAT(Read(result), ElementsAre(1, 1));
}

TEST(NativeCallbacks, GetNoGradientOfTheOutputOfALoss) {
  Binding binding("_Native");
  zorbel::Symbol::Dict params = binding.Dict();
  params["need_top_grad"] = "false";
  const Bound net(Apply("_Native", {}, "p", params), {{"p_a", MakeArray({2}, {2, 3}, 0)}});
  net.executor->Forward(true);
  net.executor->Backward({});
  // The value of b is not given and is filled in with 0.5, so the gradient is 1 * 0.5. The tags
  // have no 3, the mark of the output's gradient.
  EXPECT_THAT(Read(net.gradients.at("p_a")), ElementsAre(0.5, 0.5));
  EXPECT_THAT(binding.native_tags, ElementsAre(0, 0, 1, 2, 2));
}

TEST_P(ArrayCallbacks, KeepTheirInputsUntilQueuedWorkHasReadThem) {
  NDArray saved = MakeArray({2}, {0}, 0);
  binding.forward = [&](const Pass& pass) {
    // The delay comes before the copy, so that the copy is still waiting when the callback returns
    // and the test overwrites a. The old values 2 and 3 must survive until it has run.
    Delay(saved);
    CopyFromTo(pass[0], &saved);
    return Binding::Multiply(pass);
  };
  EXPECT_OK(binding.Invoke(a, b, out));
  EXPECT_THAT(Read(Behind(out)), ElementsAre(10, 21));
  const float other[] = {8, 9};
  EXPECT_OK(QVNDArraySyncCopyFromCPU(a, other, 2));
  EXPECT_THAT(Read(saved), ElementsAre(2, 3));
}

TEST_P(ArrayCallbacks, FailOnePassAfterItsQueuedWork) {
  const std::pair<std::function<bool(const Pass&)>, const char*> failures[] = {
      {[](const Pass&) { return false; }, "The callback forward has failed"},
      {[](const Pass&) -> bool { throw kestro::Error("thrown"); }, "thrown"},
      {[](const Pass& pass) {
         Engine::Get()->PushSync([](RunContext) { throw kestro::Error("queued"); }, Context(), {},
                                 {pass[2].var()});
         return true;
       },
       "queued"},
      {[](const Pass& pass) {
         const NDArray missing(pass[2].shape(), Context());
         // Here the callback learns of the error itself and then reports success. The output
         // copied from the failed array must carry the error nevertheless.
         Engine::Get()->PushSync([](RunContext) { throw kestro::Error("told"); },
                                 Context{Context::kCPU, 1}, {}, {missing.var()});
         CopyFromTo(missing, &pass[2]);
         EXPECT_ERROR(missing.WaitToRead(), "told");
         return true;
       },
       "told"},
  };
  const Bound net = binding.Bind();
  const NDArray output = net.executor->outputs()[0];
  for (const auto& [fail, text] : failures) {
    // A structured binding cannot be captured by its plain name before C++20, hence the copy under
    // the same name.
    binding.forward = [fail = fail](const Pass& pass) {
      Delay(pass[2]);
      pass[2] = -1;  // which must not come after the next pass
      return fail(pass);
    };
    // Depending on the engine, the error is thrown by the pass itself or when its output is read,
    // so both are in one expression.
    EXPECT_ERROR((net.executor->Forward(false), Read(output)), text);
    EXPECT_FAILS(binding.Invoke(a, b, out) || QVNDArrayWaitToRead(out) ? -1 : 0, text);
    // A failure must not stick: with a working callback the same network and the same output give
    // 10 and 21 again.
    binding.forward = Binding::Multiply;
    net.executor->Forward(false);
    EXPECT_OK(QVNDArrayWaitAll());
    EXPECT_THAT(Read(output), ElementsAre(10, 21));
  }
}

TEST_P(ArrayCallbacks, AddNothingInAPassThatFails) {
  const Bound net = binding.Bind(kAddTo);
  for (bool fails : {false, true, false}) {
    // Differentiate runs first, so the failing pass has already added 5 and 7 to the array it was
    // handed. Only the passes that succeed may count: 1 + 2 * 5 = 11 and 1 + 2 * 7 = 15.
    binding.backward = [fails](const Pass& pass) { return Binding::Differentiate(pass) && !fails; };
    const auto train = [&] { return net.Train(), Read(net.gradients.at("p_a")); };
    if (fails) {
      EXPECT_ERROR(train(), "The callback backward has failed");
    } else {
      train();
    }
  }
  EXPECT_THAT(Read(net.gradients.at("p_a")), ElementsAre(11, 15));
}

TEST_P(ArrayCallbacks, GetNoMemoryForWhatTheyHaveNotDeclared) {
  binding.num_deps = 1;
  std::vector<int> tags, types;
  binding.backward = [&](const Pass& pass) {
    tags = pass.tags;
    for (size_t i = 0; i < tags.size(); ++i) types.push_back(pass[i].dtype());
    return true;
  };
  binding.Bind().Train();
  // The network is a temporary and its pass may still be running; `tags` and `types` may be read
  // only after this wait.
  EXPECT_OK(QVNDArrayWaitAll());
  EXPECT_THAT(tags, ElementsAre(0, 0, 1, 2, 2, 3));
  // Only the gradient of the output was declared, so a, b and the output arrive as arrays without
  // a type. The gradients to be filled always have one.
  EXPECT_THAT(types, ElementsAre(-1, -1, -1, 0, 0, 0));
  binding.num_deps = -1;
  EXPECT_ERROR(binding.Bind(), "declare_backward_dependency has answered with a negative count");
}

TEST_P(ArrayCallbacks, CannotWaitForThemselves) {
  binding.forward = [](const Pass& pass) {
    // The callback belongs to the work being waited for, so the wait has to fail and not hang.
    // With the naive engine nothing is queued, and it succeeds.
    EXPECT_EQ(QVNDArrayWaitAll(), IsNaive() ? 0 : -1);
    return Binding::Multiply(pass);
  };
  EXPECT_OK(binding.Invoke(a, b, out));
  EXPECT_THAT(Read(Behind(out)), ElementsAre(10, 21));
}

TEST(CustomCallbacks, MayWaitForWhatAnotherThreadComputes) {
  Binding binding("Custom");
  binding.forward = [](const Pass& pass) {
    std::thread([&] { Write(pass[2], Read(pass[0] * pass[1])); }).join();
    return true;
  };
  const Bound net = binding.Bind();
  net.executor->Forward(false);
  EXPECT_THAT(Read(net.executor->outputs()[0]), ElementsAre(10, 21));
}

TEST(CustomCallbacks, MayWaitWhileTheBackwardPassBegins) {
  Binding binding("Custom");
  // Backward declares only the output's gradient and b. Without a dependency on the output it can
  // begin while the forward callback is still asleep or waiting.
  binding.num_deps = 2;
  binding.forward = [](const Pass& pass) {
    std::this_thread::sleep_for(5ms);
    Write(pass[2], Read(pass[0] * pass[1]));
    return true;
  };
  const Bound net = binding.Bind(kAddTo);
  for (int i = 0; i < 3; ++i) net.Train();
  EXPECT_THAT(Read(net.gradients.at("p_a")), ElementsAre(16, 22));
  EXPECT_THAT(Read(net.executor->outputs()[0]), ElementsAre(10, 21));
}

TEST(CustomCallbacks, UpdateStatesAndAreToldOfTraining) {
  Binding binding("Custom");
  binding.states[0] = "count";
  std::vector<std::vector<int>> tags;
  binding.forward = binding.backward = [&](const Pass& pass) {
    tags.push_back(pass.tags);
    // The state is array 3 of the 4 going forward and array 5 of the 7 going backward. It starts
    // at 0.5 and gets 1 from the plain forward pass and 10 from each half of Train: 21.5.
    pass[pass.tags.size() == 4 ? 3 : 5] += pass.is_train ? 10 : 1;
    return true;
  };
  const Bound net = binding.Bind();
  net.executor->Forward(false);
  net.Train();
  EXPECT_THAT(Read(net.inputs.at("p_count")), ElementsAre(21.5, 21.5));
  EXPECT_THAT(tags.front(), ElementsAre(0, 0, 1, 4));
  EXPECT_THAT(tags.back(), ElementsAre(0, 0, 1, 2, 2, 4, 3));

  const NDArray a = MakeArray({2}, {1}, 0), count = MakeArray({2}, {0});
  EXPECT_ERROR(Bound(binding.Node(), {{"p_a", a}, {"p_count", count}}), "Unsupported data type 1");
}

TEST(CustomCallbacks, ReleaseOnlyTheTablesThatWereFilled) {
  Binding binding("Custom");
  const Array x({1}, {1});
  binding.describes = false;
  EXPECT_FAILS(binding.Invoke(x, x, x), "there can be no product with these parameters");
  binding.describes = true;
  binding.creates = false;
  EXPECT_FAILS(binding.Invoke(x, x, x), "create_operator has failed in Custom operator product");
  // Resets the count while checking it, so that after a failure the destructor of the binding does
  // not wait for releases that never come.
  ASSERT_EQ(binding.tables.exchange(0), 0);

  binding.creates = true;
  std::unique_ptr<OperatorProperty> prop(OperatorProperty::Create("Custom"));
  prop->Init({{"op_type", "product"}});
  Shapes shapes(2, TShape{1});
  Types types(2);
  EXPECT_ERROR(prop->CreateOperatorEx({Context::kGPU, 0}, &shapes, &types), "GPU is not enabled");
  // The copy is made before the old property is deleted. One table left means that the old one was
  // released and that the refused operator left none behind.
  prop.reset(prop->Copy());
  EXPECT_EQ(binding.tables, 1);
}

TEST(CustomCallbacks, MayBeFreedUnderTheLockOfTheirLanguage) {
  Binding binding("Custom");
  Bound net = binding.Bind();
  net.Train();
  EXPECT_OK(QVNDArrayWaitAll());
  // Freeing the operator calls `del`, which takes this lock as well, so the thread that frees must
  // not wait for another that does. Declared last, the lock is released before the binding waits
  // for its tables.
  const std::lock_guard<std::recursive_mutex> lock(binding.interpreter);
  net.executor.reset();
}

TEST(CustomCallbacks, EndWithTheFirstThatEndsItsThread) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizer takes the unwinding of a thread for a null pointer";
#endif
  if (IsNaive()) GTEST_SKIP();
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_meanwhile = [] {
    Binding binding("Custom");
    static std::atomic<bool> ended{false};
    binding.custom.del = [](void*) {
      if (!ended.exchange(true)) pthread_exit(nullptr);
    };
    // The operator does not run, and the engine frees it.
    const Array empty({0, 3}, {}), x({1}, {3}), out({1}, {0});
    // `del` ends whichever thread it runs on, so the call is made from a thread that can be
    // spared.
    std::thread([&] { binding.Invoke(empty, empty, Array()); }).detach();
    while (!ended) std::this_thread::yield();
    while (QVNDArrayWaitToRead(out) == 0) binding.Invoke(x, x, out);
    std::exit(7);
  };
  EXPECT_EXIT(exit_meanwhile(), ::testing::ExitedWithCode(7), "");
}

TEST(CustomCallbacks, DrawDifferentNumbersAtTheSameTime) {
  if (IsNaive()) GTEST_SKIP();
  Binding binding("Custom");
  std::atomic<int> begun{0};
  binding.forward = [&](const Pass& pass) {
    // Neither callback goes on before both have begun, so they draw at the same time and on
    // different threads. Equal results would mean that the two share a random state.
    for (++begun; begun < 2;) std::this_thread::sleep_for(100us);
    return InvokeInto("uniform", {}, pass.arrays[2], {{"shape", "(2,)"}}) == 0;
  };
  const Array other({2}, {0, 0}), x({2}, {0, 0}), out({2}, {0, 0});
  EXPECT_OK(binding.Invoke(x, x, out));
  EXPECT_OK(binding.Invoke(x, x, other));
  EXPECT_NE(Read(Behind(out)), Read(Behind(other)));
}

TEST(CustomCallbacks, DoNotTakeAThreadEach) {
  if (IsNaive()) GTEST_SKIP();
  // Static, because the destructors of thread-local objects may run after this test has returned.
  static std::atomic<int> begun{0}, ended{0};
  struct Thread {
    Thread() { ++begun; }
    ~Thread() { ++ended; }
  };
  Binding binding("Custom");
  std::atomic<bool> all_queued{false};
  // No callback returns before all 500 are queued, so the library cannot get by with few threads
  // merely because calls end quickly.
  binding.forward = [&](const Pass&) {
    thread_local const Thread thread;
    while (!all_queued) std::this_thread::sleep_for(100us);
    return true;
  };
  const Array x({1}, {1});
  for (int i = 0; i < 500; ++i) EXPECT_OK(binding.Invoke(x, x, Array()));
  all_queued = true;
  EXPECT_OK(QVNDArrayWaitAll());
  ASSERT_LT(begun, 100);
  while (begun - ended > 1) std::this_thread::yield();
  // One stays, whose random numbers go on after a pause.
  for (int before = 0; std::exchange(before, begun) != begun;) {
    // The loop ends with the first round that starts no new thread, which shows that the remaining
    // one outlives a pause of this length and is used again.
    std::this_thread::sleep_for(1100ms);
    EXPECT_OK(binding.Invoke(x, x, Array()));
    EXPECT_OK(QVNDArrayWaitAll());
  }
}

TEST(CustomCallbacks, FailWhereNoThreadCanBeStarted) {
  if (IsNaive()) GTEST_SKIP();
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto call_without_threads = [] {
    Binding binding("Custom");
    const Array x({1}, {3});
    std::atomic<bool> begun{false};
    binding.forward = [&](const Pass&) -> bool {
      if (!begun) {
        pthread_attr_t huge;
        pthread_getattr_default_np(&huge);
        // A default stack of 2^46 bytes, or 64 TiB, cannot be mapped, so from here on the creation
        // of threads with default attributes fails in the whole process.
        pthread_attr_setstacksize(&huge, size_t{1} << 46);
        pthread_setattr_default_np(&huge);
        begun = true;
        std::this_thread::sleep_for(300ms);  // The next call waits for this thread.
        return true;
      }
      // Each of these calls takes a thread, as long as there is one, and waits for the next.
      const Array y({1}, {0});
      // The nested call needs a thread while this one is occupied. The innermost call gets none,
      // and its error is printed for the parent to match before the process ends with 1.
      const bool has_failed = binding.Invoke(x, x, y) != 0 || QVNDArrayWaitToRead(y) != 0;
      std::fputs(QVGetLastError(), stderr);
      std::_Exit(has_failed);
    };
    binding.Invoke(x, x, Array());
    while (!begun) std::this_thread::yield();
    binding.Invoke(x, x, Array());
    QVNDArrayWaitAll();
  };
  EXPECT_EXIT(call_without_threads(), ::testing::ExitedWithCode(1),
              "No thread can be started for this callback");
}

TEST(CustomCallbacks, MayWaitForAnyNumberOfOthers) {
  if (IsNaive()) GTEST_SKIP();
  constexpr int kWaiting = 35;
  Binding binding("Custom");
  std::atomic<int> begun{0};
  const Array zero({1}, {0}), x({1}, {3}), last({1}, {0});
  binding.forward = [&](const Pass& pass) {
    // A first input of zero marks the callbacks that wait; the others just multiply. All 35 wait
    // at once, and each needs yet another callback to finish, so a fixed limit on threads would
    // block them for good.
    if (Read(pass[0])[0] != 0) return Binding::Multiply(pass);
    for (++begun; begun < kWaiting;) std::this_thread::sleep_for(100us);
    return binding.Invoke(x, x, pass.arrays[2]) == 0 && QVNDArrayWaitToRead(last) == 0;
  };
  for (int i = 0; i < kWaiting; ++i) EXPECT_OK(binding.Invoke(zero, x, Array()));
  EXPECT_OK(binding.Invoke(x, x, last));
  EXPECT_OK(QVNDArrayWaitAll());
  EXPECT_THAT(Read(Behind(last)), ElementsAre(9));
}

TEST(CustomCallbacks, MayOutlastThePatienceOfTheExit) {
  if (IsNaive()) GTEST_SKIP();
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_at_work = [] {
    mallopt(M_PERTURB, 0xa5);  // so that a use of freed memory shows
    Binding binding("Custom");
    std::atomic<bool> begun{false};
    // Never returns and keeps using the library, so the exit has to give up waiting while the
    // callback still calls into it. The engine's memory must remain usable for that long.
    binding.forward = [&](const Pass& pass) -> bool {
      while (true) {
        InvokeInto("clip", {pass.arrays[0]}, pass.arrays[2], {{"a_min", "0"}, {"a_max", "1"}});
        QVNDArrayWaitToRead(pass.arrays[2]);
        begun = true;
      }
    };
    const Bound net = binding.Bind();
    net.executor->Forward(false);
    while (!begun) std::this_thread::yield();
    std::exit(7);
  };
  EXPECT_EXIT(exit_at_work(), ::testing::ExitedWithCode(7), "");
}

TEST(CustomCallbacks, ComeFromTheLatestCreatorOfTheirType) {
  // Static, so that `second` can use it without a capture; a lambda with captures would not
  // convert to a function pointer.
  static std::string seen;
  // Reports success without filling the table, which has to be noticed as a missing callback and
  // not called.
  const auto first = [](const char*, int, const char**, const char**, CustomOpPropInfo*) {
    return true;
  };
  const auto second = [](const char* type, int count, const char** keys, const char** values,
                         CustomOpPropInfo*) {
    seen = type;
    for (int i = 0; i < count; ++i) seen += std::string(" ") + keys[i] + "=" + values[i];
    return false;
  };
  const Array out;
  EXPECT_FAILS(InvokeInto("Custom", {}, out), "Custom operator type missing");
  EXPECT_FAILS(InvokeInto("Custom", {}, out, {{"op_type", "x"}}), "find custom operator type x");
  EXPECT_OK(QVCustomOpRegister("twice", first));
  EXPECT_FAILS(InvokeInto("Custom", {}, out, {{"op_type", "twice"}}), "list_arguments is missing");
  EXPECT_OK(QVCustomOpRegister("twice", second));
  EXPECT_FAILS(InvokeInto("Custom", {}, out, {{"op_type", "twice"}, {"k", "v"}}),
               "there can be no twice with these parameters");
  EXPECT_EQ(seen, "twice k=v");
}

TEST(CustomCallbacks, DoNotBeginAfterShutdown) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto shut_down = [] {
    Binding binding("Custom");
    std::atomic<int> begun{0}, ended{0};
    binding.forward = [&](const Pass&) {
      ++begun;
      std::this_thread::sleep_for(20ms);
      // The new count is never zero and so also serves as the answer for success.
      return ++ended;
    };
    const Bound net = binding.Bind();
    for (int i = 0; i < 3; ++i) net.executor->Forward(false);
    while (begun == 0) std::this_thread::yield();
    QVNotifyShutdown();
    const int ended_then = ended;
    QVNDArrayWaitAll();
    // The counts agree only if the shutdown has waited for the callback in progress and none of
    // the queued ones has begun since.
    std::exit(begun == ended_then ? 7 : 1);
  };
  EXPECT_EXIT(shut_down(), ::testing::ExitedWithCode(7), "");
}

}  // namespace quorvel
