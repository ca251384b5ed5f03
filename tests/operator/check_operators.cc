/*
 * Takes each row of an operator table, runs it through the C interface and turns the first
 * mismatch in a row into a test failure. Text becomes Values, and these become Arrays in the
 * element type under test. CheckCase sends them either to two runs that must fail or to
 * CheckOutputs and then CheckGradients, which read results back as doubles and hand them to
 * Compare. Whatever a check throws is caught in CheckOperatorsIn, which names the case and goes on
 * with the next row. The first type of a table is the reference: results that a row leaves out are
 * computed in it.
 */
#include "operator/check_operators.h"

#include <quorvel/c_api.h>
#include <vexil/base.h>
#include <zorbel/c_api.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <numeric>
#include <set>
#include <sstream>
#include <utility>

#include "testing.h"

namespace {

/*! \brief An element type and how far its values may be off, in parts of 1 + |expected value|. */
struct Type {
  const char* name;
  double tolerance;
  double gradient_tolerance;
};
// In the order of their flags.
constexpr Type kTypes[] = {{"float32", 1e-5, 1e-3},
                           {"float64", 1e-9, 1e-6},
                           {"float16", 1e-2, 2e-2},
                           {"uint8", 0, 0},
                           {"int32", 0, 0}};

// An unknown word gives -1 and no error, which is how the parser of Values tells a type from a
// number.
int TypeFlag(const std::string& name) {
  const auto type =
      std::find_if(std::begin(kTypes), std::end(kTypes), [&](auto& t) { return t.name == name; });
  return type == std::end(kTypes) ? -1 : static_cast<int>(type - kTypes);
}

// Relies on the floating-point flags being the lowest. A type of -1, which stands for the type of
// the run, counts as floating too, and CheckGradients depends on that.
bool IsFloat(int dtype) { return dtype <= QV_FLOAT16; }

// The product starts as size_t{1}, so it is not computed in 32 bits. No dimensions give 1, and a
// dimension of 0 gives 0.
size_t Size(const std::vector<uint32_t>& shape) {
  return std::accumulate(shape.begin(), shape.end(), size_t{1}, std::multiplies<>());
}

// Keeps the shape but not the type: the result has type -1, so whoever makes an Array of it must
// pass the type along.
Values Filled(const Values& like, double value) {
  return Values(like.shape, std::vector<double>(like.data.size(), value));
}

// ---- The C interface, with errors that throw and handles that free themselves ----

void Call(int status) {
  // A failed call becomes an exception with the library's own message, which is the text that
  // CheckFailure searches.
  if (status != 0) throw kestro::Error(QVGetLastError());
}

using Owner = std::unique_ptr<void, int (*)(void*)>;

// Sole owner of one array handle, so it can be moved but not copied. Set is const because it
// changes the elements behind the handle and not the handle; this lets Differences refill an array
// that an executor is already bound to.
class Array {
 public:
  explicit Array(QVNDArrayHandle handle) : handle_(handle, QVNDArrayFree) {}
  /*! \brief An array of the values' own type, or else of the given one. */
  Array(const Values& values, int dtype) : Array(nullptr) {
    QVNDArrayHandle handle;
    Call(QVNDArrayCreateEx(values.shape.data(), values.shape.size(), QV_CPU, 0, 0,
                           values.dtype < 0 ? dtype : values.dtype, &handle));
    // Takes ownership before the copy. The delegated constructor has finished by now, so the
    // handle is freed even if Set throws.
    handle_.reset(handle);
    Set(values.data);
  }

  void Set(const std::vector<double>& data) const {
    vexil::TypeFlagSwitch(Type(), [&](auto type) {
      std::vector<decltype(type)> elements;
      // For integer types the cast drops the fraction, so 1.5 is stored as 1. Expected inputs must
      // therefore pass through an Array as well before they are compared.
      for (double x : data) elements.push_back(static_cast<decltype(type)>(x));
      Call(QVNDArraySyncCopyFromCPU(handle(), elements.data(), elements.size()));
    });
  }
  Values Get() const {
    uint32_t ndim;
    const uint32_t* dims;
    Call(QVNDArrayGetShape(handle(), &ndim, &dims));
    // Copied because dims points to memory that this code does not own.
    const std::vector<uint32_t> shape(dims, dims + ndim);
    return vexil::TypeFlagSwitch(Type(), [&](auto type) {
      std::vector<decltype(type)> elements(Size(shape));
      Call(QVNDArraySyncCopyToCPU(handle(), elements.data(), elements.size()));
      // A double holds every value of the types in kTypes exactly, so reading back adds no error
      // of its own.
      return Values(shape, std::vector<double>(elements.begin(), elements.end()), Type());
    });
  }
  QVNDArrayHandle handle() const { return handle_.get(); }

 private:
  int Type() const {
    int dtype;
    Call(QVNDArrayGetDType(handle(), &dtype));
    return dtype;
  }

  Owner handle_;
};

std::vector<Array> Arrays(const std::vector<Values>& values, int dtype) {
  std::vector<Array> arrays;
  for (const Values& v : values) arrays.emplace_back(v, dtype);
  return arrays;
}

std::vector<Values> Get(const std::vector<Array>& arrays) {
  std::vector<Values> values;
  for (const Array& array : arrays) values.push_back(array.Get());
  return values;
}

// The handles are borrowed: the objects must outlive their use.
template <typename Objects>
std::vector<void*> Handles(const Objects& objects) {
  std::vector<void*> handles;
  for (const auto& object : objects) handles.push_back(object.handle());
  return handles;
}

// The pointers lead into the given strings, which must stay alive and unchanged during the call
// that reads them.
std::vector<const char*> Texts(const std::vector<std::string>& strings) {
  std::vector<const char*> texts;
  for (const std::string& string : strings) texts.push_back(string.c_str());
  return texts;
}

// An operator's handle with its parameters, where keys_[i] belongs to values_[i]. The handle is
// not freed here, so copies are cheap and may share it.
class Operator {
 public:
  Operator(const std::string& name, const std::string& params) {
    uint32_t size;
    const char** names;
    Call(QVListAllOpNames(&size, &names));  // layers are found only after such a call
    Call(ZBGetOpHandle(name.c_str(), &handle_));
    std::istringstream words(params);
    for (std::string word; words >> word;) {
      // Splits at the first equals sign: "kernel=(2,2)" gives the key "kernel" and the value
      // "(2,2)". Words end at white space, so a value cannot contain any.
      const size_t equals = word.find('=');
      keys_.push_back(word.substr(0, equals));
      values_.push_back(word.substr(equals + 1));
    }
  }

  /*! \brief Runs on arrays, and makes the outputs if none are given. */
  void Run(const std::vector<Array>& inputs, std::vector<Array>* outputs) const {
    std::vector<void*> given = Handles(*outputs);
    int count = given.size();
    // A null pointer with a count of 0 asks the library to make the outputs; it then sets both
    // variables. Otherwise the results land in the given arrays.
    QVNDArrayHandle* handles = given.empty() ? nullptr : given.data();
    Call(QVImperativeInvoke(handle_, inputs.size(), Handles(inputs).data(), &count, &handles,
                            keys_.size(), Texts(keys_).data(), Texts(values_).data()));
    // Each returned handle gets an owner here. Given outputs have theirs already, and a second one
    // would free them twice.
    if (given.empty()) *outputs = std::vector<Array>(handles, handles + count);
  }

  /*!
   * \brief A symbol of the operator, whose variables are named after their positions.
   *
   * Of the variables at the positions in `copied` it gets copies, in whose memory it may work.
   */
  Owner Symbol(size_t num_inputs, const std::vector<size_t>& copied = {}) const {
    const char *text, **texts, *count_key;
    uint32_t size;
    // Only count_key matters; the other results go to variables that are ignored.
    Call(QVSymbolGetAtomicSymbolInfo(handle_, &text, &text, &size, &texts, &texts, &texts,
                                     &count_key, nullptr));
    Operator op = *this;
    // Operators with any number of inputs name the parameter that holds this number. Concat with
    // two inputs thus gets num_args=2 without the table saying so.
    if (*count_key != '\0') {
      op.keys_.push_back(count_key);
      op.values_.push_back(std::to_string(num_inputs));
    }
    std::vector<Owner> inputs;
    for (size_t i = 0; i < num_inputs; ++i) {
      inputs.push_back(Variable(i));
      if (std::count(copied.begin(), copied.end(), i)) {
        // The variable keeps its name beneath the copy, so Positions still finds it.
        inputs[i] = Operator("_copy", "").Compose(&inputs[i], 1);
      }
    }
    return op.Compose(inputs.data(), inputs.size());
  }
  /*! \brief A sum with a copy of one more variable, to which the operator adds its output. */
  Owner AddingSymbol(size_t num_inputs) const {
    // The added variable is named after the position behind the last input, so its array must be
    // appended to the inputs, as CheckOutputs does.
    Owner summands[] = {Variable(num_inputs), Symbol(num_inputs)};
    summands[0] = Operator("_copy", "").Compose(summands, 1);
    return Operator("_grad_add", "").Compose(summands, 2);
  }

 private:
  // The name is the decimal position, which Positions turns back into a number. This ties the
  // library's lists of names to the columns of a table.
  static Owner Variable(size_t position) {
    QVSymbolHandle variable;
    Call(QVSymbolCreateVariable(std::to_string(position).c_str(), &variable));
    return Owner(variable, QVSymbolFree);
  }
  Owner Compose(const Owner* inputs, size_t num_inputs) const {
    QVSymbolHandle symbol;
    Call(QVSymbolCreateAtomicSymbol(handle_, keys_.size(), Texts(keys_).data(),
                                    Texts(values_).data(), &symbol));
    // Owned before it is composed, so that a failure there does not leak it.
    Owner owner(symbol, QVSymbolFree);
    std::vector<QVSymbolHandle> handles;
    for (size_t i = 0; i < num_inputs; ++i) handles.push_back(inputs[i].get());
    // No names are given for the inputs, so their order decides which is which. Their handles are
    // needed only during this call; the callers free them soon after.
    Call(QVSymbolCompose(symbol, nullptr, num_inputs, nullptr, handles.data()));
    return owner;
  }

  ZBOpHandle handle_;
  std::vector<std::string> keys_, values_;
};

/*! \brief The positions of a symbol's inputs, as QVSymbolListArguments or its like lists them. */
std::vector<size_t> Positions(const Owner& symbol,
                              int (*list)(QVSymbolHandle, uint32_t*, const char***)) {
  uint32_t size;
  const char** names;
  Call(list(symbol.get(), &size, &names));
  std::vector<size_t> positions;
  // The library's order may differ from the table's, and arguments and auxiliary states come in
  // separate lists. Callers therefore look arrays up by these positions.
  for (uint32_t i = 0; i < size; ++i) positions.push_back(std::stoul(names[i]));
  return positions;
}

/*! \brief An operator bound to its inputs, and to gradients that are 1 before the first run. */
class Executor {
 public:
  /*! \brief Binds with a request for the gradient of each input. */
  Executor(const Owner& symbol, const std::vector<Array>& inputs,
           const std::vector<uint32_t>& requests)
      : executor_(nullptr, QVExecutorFree) {
    for (const Array& input : inputs) {
      const Values values = input.Get();
      // Starting from 1 makes the three outcomes distinct: a stored gradient replaces the 1, an
      // added one increases it, and one that was not requested leaves it.
      gradients_.emplace_back(Filled(values, 1), values.dtype);
    }
    std::vector<QVNDArrayHandle> arguments, gradients, states;
    std::vector<uint32_t> argument_requests;
    for (size_t i : Positions(symbol, QVSymbolListArguments)) {
      arguments.push_back(inputs.at(i).handle());
      gradients.push_back(gradients_[i].handle());
      argument_requests.push_back(requests[i]);
    }
    // Auxiliary states are taken from the same inputs but get no gradient, so their entries in
    // gradients_ stay 1.
    for (size_t i : Positions(symbol, QVSymbolListAuxiliaryStates)) {
      states.push_back(inputs.at(i).handle());
    }
    QVExecutorHandle executor;
    Call(QVExecutorBind(symbol.get(), QV_CPU, 0, arguments.size(), arguments.data(),
                        gradients.data(), argument_requests.data(), states.size(), states.data(),
                        &executor));
    // Owned before the outputs are fetched, since that call may throw.
    executor_.reset(executor);
    uint32_t count;
    QVNDArrayHandle* outputs;
    Call(QVExecutorOutputs(executor, &count, &outputs));
    outputs_ = std::vector<Array>(outputs, outputs + count);
  }
  /*!
   * \brief Binds an operator, which may work in place if it gets its inputs, and hands on their
   *        gradients, through copies.
   */
  Executor(const Operator& op, const std::vector<Array>& inputs,
           const std::vector<uint32_t>& requests, bool in_place = false)
      : Executor(op.Symbol(inputs.size(),
                           in_place ? Positions(op.Symbol(inputs.size()), QVSymbolListArguments)
                                    : std::vector<size_t>()),
                 inputs, requests) {}
  explicit Executor(const Operator& op, const std::vector<Array>& inputs, bool in_place = false)
      : Executor(op, inputs, std::vector<uint32_t>(inputs.size(), QV_GRAD_NULL), in_place) {}

  /*! \brief Returns the outputs. */
  std::vector<Values> Forward(bool is_train) const {
    Call(QVExecutorForward(executor_.get(), is_train));
    return Get(outputs_);
  }
  /*! \brief Returns the gradient of every input. */
  std::vector<Values> Backward(const std::vector<Array>& heads) const {
    // Needs an earlier Forward(true) and one head for each output, in the same order.
    Call(QVExecutorBackward(executor_.get(), heads.size(), Handles(heads).data()));
    return Get(gradients_);
  }

 private:
  Owner executor_;
  // The gradients follow the inputs of the table, including those without a gradient, so that an
  // index means the same in both.
  std::vector<Array> gradients_, outputs_;
};

// ---- The checks, which throw what they find ----

void Compare(const std::string& what, const std::vector<double>& actual,
             const std::vector<double>& expected, double tolerance) {
  std::ostringstream difference;
  // The default of six digits could print two float64 values that differ as if they were equal.
  difference.precision(10);
  if (actual.size() != expected.size()) {
    difference << actual.size() << " instead of " << expected.size() << " elements";
  }
  // Stops at the first difference. A wrong size has already filled the message, so the loop is
  // skipped and cannot read past the shorter vector.
  for (size_t i = 0; i < actual.size() && difference.str().empty(); ++i) {
    const double a = actual[i], b = expected[i];
    const bool same = a == b || (std::isnan(a) && std::isnan(b));
    // For an expected 3 in float32 the limit is 1e-5 * 4 = 4e-5. Infinite values must match
    // exactly: their limit would be infinite and let anything pass.
    const bool near = std::isfinite(b) && std::abs(a - b) <= tolerance * (1 + std::abs(b));
    if (!same && !near) {
      difference << a << " instead of " << b << " at element " << i;
    }
  }
  if (!difference.str().empty()) throw kestro::Error(what + ": " + difference.str());
}

template <typename F>
void CheckFailure(const std::string& how, const std::string& text, F&& run) {
  try {
    run();
  } catch (const kestro::Error& error) {
    // An error with another text is thrown on, so that the report shows what really happened.
    if (std::string(error.what()).find(text) != std::string::npos) return;
    throw;
  }
  throw kestro::Error("no failure " + how);
}

/*! \brief Type and shape, like "float32 (2,3)". */
std::string Form(const Values& values, int dtype) {
  std::ostringstream form;
  form << kTypes[values.dtype < 0 ? dtype : values.dtype].name << " (";
  const char* comma = "";
  // The exchange yields an empty string for the first dimension and a comma for each later one.
  for (uint32_t dimension : values.shape) form << std::exchange(comma, ",") << dimension;
  form << ')';
  return form.str();
}

void CheckOutputs(const OperatorCase& c, int dtype, int exact_dtype) {
  const Operator op(c.op, c.params);
  std::vector<Values> expected = c.expected.values;
  if (expected.empty()) {
    std::vector<Array> outputs;
    op.Run(Arrays(c.inputs, exact_dtype), &outputs);
    expected = Get(outputs);
    // An output in the reference type is marked as following the run: float64 becomes float16 in a
    // float16 run. An output with another type, such as int32 beside a float64 reference, must
    // keep it.
    for (Values& values : expected) values.dtype = values.dtype == exact_dtype ? -1 : values.dtype;
  }
  const std::vector<size_t> updated =
      Positions(op.Symbol(c.inputs.size()), QVSymbolListAuxiliaryStates);

  const auto check = [&](const std::string& how, std::vector<Values> results,
                         const std::vector<Array>& inputs) {
    for (size_t i = 0; i < inputs.size(); ++i) {
      if (std::count(updated.begin(), updated.end(), i)) {
        // Updated inputs are appended behind the outputs, the order in which a row lists them.
        // Results beyond the expected ones are not compared, so a row may leave them out.
        results.push_back(inputs[i].Get());
      } else {
        // The operator must not touch its other inputs. A new array from the table has gone
        // through the same rounding, so the tolerance can be 0.
        Compare("input " + std::to_string(i) + how, inputs[i].Get().data,
                Array(c.inputs[i], dtype).Get().data, 0);
      }
    }
    for (size_t i = 0; i < expected.size(); ++i) {
      const std::string what = "output " + std::to_string(i) + how;
      const Values& result = results.at(i);
      if (Form(result, dtype) != Form(expected[i], dtype)) {
        throw kestro::Error(what + ": " + Form(result, dtype) + " instead of " +
                            Form(expected[i], dtype));
      }
      // The type of the result sets the tolerance, so an int32 output must be exact even in a
      // floating-point run.
      Compare(what, result.data, expected[i].data, kTypes[result.dtype].tolerance);
    }
  };
  std::vector<Array> outputs;
  for (const char* how : {" in a new array", " in a given array"}) {
    // Does nothing in the first round, when there are no outputs yet. In the second it wipes the
    // old results, which would otherwise hide an operator that writes nothing.
    for (const Array& output : outputs) output.Set(Filled(output.Get(), 3).data);
    const std::vector<Array> inputs = Arrays(c.inputs, dtype);
    op.Run(inputs, &outputs);
    check(how, Get(outputs), inputs);
  }
  for (bool in_place : {false, true}) {
    const std::vector<Array> inputs = Arrays(c.inputs, dtype);
    check(in_place ? " of an executor, in place" : " of an executor",
          Executor(op, inputs, in_place).Forward(false), inputs);
  }
  const Values result = outputs.at(0).Get();
  // The sum takes a single output, and it must be of floating point.
  if (outputs.size() > 1 || !IsFloat(result.dtype)) return;
  std::vector<Array> inputs = Arrays(c.inputs, dtype);
  inputs.emplace_back(Filled(result, 1), result.dtype);
  const Executor adding(op.AddingSymbol(c.inputs.size()), inputs,
                        std::vector<uint32_t>(inputs.size(), QV_GRAD_NULL));
  std::vector<double> sums = adding.Forward(false)[0].data;
  // The extra summand is 1 everywhere, so removing it leaves the operator's own output.
  for (double& sum : sums) sum -= 1;
  Compare("output that is added", sums, expected[0].data, kTypes[result.dtype].tolerance);
}

/*!
 * \brief The sums of every 61st element.
 *
 * Gradients are compared in this form, so that arrays of any size need few runs for their central
 * differences. Up to 61 elements stand for themselves.
 */
constexpr size_t kSums = 61;
std::vector<double> Sums(const std::vector<double>& data) {
  std::vector<double> sums(std::min(kSums, data.size()));
  // Of 130 elements, sums[0] gets numbers 0, 61 and 122, and sums[8] only 8 and 69.
  for (size_t i = 0; i < data.size(); ++i) sums[i % kSums] += data[i];
  return sums;
}

/*! \brief Gradients to give to an output. */
Values HeadGradient(const Values& output) {
  // Unequal weights, because equal ones can cancel: the gradient of a softmax would be 0. All are
  // exact in float16, and element 7 starts over with 1.
  constexpr double kHeads[] = {1, 0.5, 0.75, 2, 1.25, 0.25, 1.5};
  Values head = output;
  for (size_t i = 0; i < head.data.size(); ++i) head.data[i] = kHeads[i % std::size(kHeads)];
  return head;
}

/*! \brief The sums of an input's gradient, by central differences of the outputs. */
std::vector<double> Differences(const OperatorCase& c, size_t input, int dtype) {
  const std::vector<Array> inputs = Arrays(c.inputs, dtype);
  const Executor executor(Operator(c.op, c.params), inputs);
  const std::vector<double> elements = inputs[input].Get().data;
  // Powers of two, which add little or no rounding to the inputs. The coarser types need the
  // larger step, as the division by 2 * step magnifies errors in their outputs, here by 256.
  const double step = dtype == QV_FLOAT64 ? 0x1p-17 : 0x1p-9;
  std::vector<double> sums(std::min(kSums, elements.size()));
  for (size_t sum = 0; sum < sums.size(); ++sum) {
    for (double side : {step, -step}) {
      std::vector<double> moved = elements;
      // Moving these elements together gives the sum of their derivatives in two runs. Each run
      // starts from the original elements, so no shift carries over.
      for (size_t i = sum; i < moved.size(); i += kSums) moved[i] += side;
      inputs[input].Set(moved);
      for (const Values& output : executor.Forward(true)) {
        // The negative side also makes the divisor negative, which subtracts the second run. For x
        // * x at 3 with step h this is ((9 + 6h + h * h) - (9 - 6h + h * h)) / 2h = 6.
        sums[sum] += std::inner_product(output.data.begin(), output.data.end(),
                                        HeadGradient(output).data.begin(), 0.0) /
                     (2 * side);
      }
    }
  }
  return sums;
}

void CheckGradients(const OperatorCase& c, int dtype, int exact_dtype) {
  const Operator op(c.op, c.params);
  const bool given = !c.gradients.values.empty();
  // An empty entry means that the input has no gradient to check and that none is requested.
  std::vector<std::optional<std::vector<double>>> expected(c.inputs.size());
  for (size_t i : Positions(op.Symbol(c.inputs.size()), QVSymbolListArguments)) {
    const auto& chosen = c.gradients.inputs;
    if (chosen ? std::count(chosen->begin(), chosen->end(), i) : IsFloat(c.inputs[i].dtype)) {
      // Differences are taken in the reference type even when the run itself is in float16.
      expected[i] = given ? Sums(c.gradients.values[i].data) : Differences(c, i, exact_dtype);
    }
  }
  if (std::none_of(expected.begin(), expected.end(), [](auto& sums) { return bool(sums); })) return;

  // These store their gradients even when asked to add them.
  static const std::set<std::string> kStoring = {"SVMOutput", "Softmax", "SoftmaxOutput"};
  const struct {
    const char* name;
    uint32_t request;
    bool in_place;
  } runs[] = {{"stored", QV_GRAD_WRITE, false},
              {"added", QV_GRAD_ADD, false},
              {"in-place", QV_GRAD_WRITE, true}};
  for (const auto& run : runs) {
    const std::vector<Array> inputs = Arrays(c.inputs, dtype);
    std::vector<uint32_t> requests;
    for (const auto& sums : expected)
      requests.push_back(sums ? run.request : uint32_t{QV_GRAD_NULL});
    const Executor executor(op, inputs, requests, run.in_place);
    std::vector<Array> heads;
    for (const Values& output : executor.Forward(true)) {
      // Computed gradients need the same head weights that Differences used; given ones are
      // defined for heads of 1.
      heads.emplace_back(given ? Filled(output, 1) : HeadGradient(output), output.dtype);
    }
    const std::vector<Values> gradients = executor.Backward(heads);
    const bool stores = run.request == QV_GRAD_WRITE || kStoring.count(c.op);
    for (size_t i = 0; i < gradients.size(); ++i) {
      // Starts from what the array held: 0 if the gradient was stored, else 1 for each element.
      // With 130 elements and an added gradient, sums[0] starts at 3.
      std::vector<double> sums = Sums(Filled(gradients[i], expected[i] && stores ? 0 : 1).data);
      for (size_t k = 0; expected[i] && k < sums.size(); ++k) sums[k] += expected[i]->at(k);
      Compare(std::string(run.name) + " gradient of input " + std::to_string(i),
              Sums(gradients[i].data), sums, kTypes[dtype].gradient_tolerance);
    }
  }
}

void CheckCase(const OperatorCase& c, int dtype, int exact_dtype) {
  if (!c.expected.error) {
    CheckOutputs(c, dtype, exact_dtype);
    if (IsFloat(dtype)) CheckGradients(c, dtype, exact_dtype);
    return;
  }
  CheckFailure("on arrays", *c.expected.error, [&] {
    std::vector<Array> outputs;
    Operator(c.op, c.params).Run(Arrays(c.inputs, dtype), &outputs);
    // Reading the outputs belongs to the attempt, so an error that shows only then counts as well.
    Get(outputs);
  });
  CheckFailure("by an executor", *c.expected.error,
               [&] { Executor(Operator(c.op, c.params), Arrays(c.inputs, dtype)).Forward(false); });
}

}  // namespace

Values::Values(const char* text) {
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    if (TypeFlag(word) >= 0) {
      dtype = TypeFlag(word);
    } else if (word[0] == '(') {
      std::istringstream dimensions(word.substr(1));
      uint32_t dimension;
      // Reads a number and the character behind it: "2,3)" gives 2 with the comma and 3 with the
      // bracket. A shape must be written without spaces.
      for (char end; dimensions >> dimension >> end;) shape.push_back(dimension);
    } else {
      data.push_back(std::stod(word));
    }
  }
  if (shape.empty()) shape = {static_cast<uint32_t>(data.size())};
  const size_t size = Size(shape);
  if (data.size() == 1) data.resize(size, data[0]);
  if (data.empty()) {
    // Odd multiples of 1/512, which every floating-point type holds. Up to 1024 of them differ.
    static size_t arrays = 0;
    const size_t start = 131 * arrays++;
    for (size_t i = 0; i < size; ++i) {
      // 377 is odd and so shares no factor with 1024: k takes all 1024 values before one repeats.
      // The changing start gives successive arrays different elements.
      const size_t k = (start + 377 * i) % 1024;
      // Even k is positive and odd k negative: 0 gives 257/512, 1 gives -257/512 and 1023 gives
      // -1279/512.
      data.push_back((k % 2 == 0 ? 1 : -1) * (257.0 + k / 2 * 2) / 512);
    }
  }
  CHECK_EQ(data.size(), size) << "in the values \"" << text << '"';
}

// Two values stand for inputs 0 and 1; further inputs count as having no gradient.
Gradients GradientIs(std::vector<Values> values) {
  Gradients gradients = GradientOf(std::vector<size_t>(values.size()));
  std::iota(gradients.inputs->begin(), gradients.inputs->end(), 0);
  gradients.values = values;
  return gradients;
}

// Needs at least one type, as the first is the reference.
void CheckOperatorsIn(const std::vector<int>& dtypes, const std::vector<OperatorCase>& cases) {
  for (const OperatorCase& c : cases) {
    for (int dtype : dtypes) {
      try {
        CheckCase(c, dtype, dtypes[0]);
      } catch (const std::exception& error) {
        ADD_FAILURE() << "case " << &c - cases.data() << ", " << c.op << '(' << c.params << ") in "
                      << kTypes[dtype].name << ": " << error.what();
        // Skips the remaining types of this case, which would mostly repeat the same message.
        break;
      }
    }
  }
}
