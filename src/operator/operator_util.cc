// Simple operators. The setters of an entry give the functions of none, one and two arrays a common
// form, so that one array function and one layer serve all three kinds.

#include <quorvel/ndarray.h>
#include <quorvel/operator.h>
#include <quorvel/operator_util.h>

#include <algorithm>
#include <array>
#include <functional>
#include <mutex>

#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {
namespace {

// Converts the one keyword of a scalar operator from text in SimpleOpProp::Init and back to text
// in GetParams.
struct SimpleOpScalarParam : kestro::Parameter<SimpleOpScalarParam> {
  float scalar;
  KESTRO_DECLARE_PARAMETER(SimpleOpScalarParam) {
    KESTRO_DECLARE_FIELD(scalar).describe("scalar value.");
  }
};

/*! \brief What a gradient function is called with; each takes its part of it. */
struct GradientCall {
  OutputGrad out_grad;
  // These are references, so a GradientCall is valid only during the call it is built for and must
  // not be stored.
  const Blobs &in, &out;
  const EnvArguments& env;
  // Points at two blobs, whatever the number of inputs, so that the binary adapters can pass
  // in_grad + 1.
  TBlob* in_grad;
  const Requests& req;
  RunContext ctx;
};

using ShapeFunction = std::function<TShape(const Shapes& in, const EnvArguments& env)>;
using ForwardFunction = std::function<void(const Blobs& in, const EnvArguments& env, TBlob* ret,
                                           OpReqType req, RunContext ctx)>;
using GradientFunction = std::function<void(const GradientCall& call)>;

/*! \brief The common form of a function; empty if that is null. */
template <typename Common, typename Plain, typename Adapter>
Common Adapt(Plain* function, Adapter adapter) {
  // An adapter is a lambda and would make a non-empty function even around a null pointer. The
  // test keeps "not registered" visible to the emptiness checks made later.
  return function == nullptr ? Common() : Common(adapter);
}

/*! \brief Functions by device mask. */
template <typename Function>
using PerDevice = std::array<Function, Context::kGPU + 1>;

/*! \brief The function for a device; empty if there is none. */
template <typename Function>
Function For(const PerDevice<Function>& table, Context ctx) {
  const auto dev_mask = static_cast<size_t>(ctx.dev_mask());
  // A mask beyond the table gives an empty function, like an empty slot, so callers have one case
  // to test.
  return dev_mask < table.size() ? table[dev_mask] : Function();
}

/*! \brief What a gradient function reads besides the gradient of the output. */
enum Reads { kNothingMore, kOutput, kInputs };

/*! \brief The functions for one number of inputs. */
struct Kind {
  // If empty, all inputs must have the same shape and the output takes it too.
  ShapeFunction shape;
  PerDevice<ForwardFunction> forward;
  /*! \brief The first has the least to keep for the backward pass, and is the one that serves. */
  std::map<Reads, PerDevice<GradientFunction>> gradients;
  /*! \brief Whether the first result of a pass may take the memory of the first that it reads. */
  bool forward_inplace = false, backward_inplace = false;
};

/*! \brief All that has been declared. The array function and the layer read it at every use. */
struct Declaration {
  // Functions declared for another number of inputs stay in their own slot and are not used.
  const Kind& kind() const { return kinds[num_inputs]; }

  // Stays empty until it is set or until the first forward function with a symbolic form fills in
  // the name of the entry.
  std::string symbol_name;
  // At most one of the two is true; SetOptions enforces it.
  bool enable_scalar = false, enable_kwargs = false;
  SimpleOpScalarOption scalar_type = kArrayArgFirst;
  std::vector<ResourceRequest> resource_requests;
  /*! \brief That of the first forward function. */
  size_t num_inputs = 0;
  // Indexed by the number of inputs, 0 to 2.
  Kind kinds[3];
};

// The array function.

void CheckOperands(const NDArray& lhs, const NDArray& rhs) {
  // Two CPU arrays may have different device ids, as the contexts are compared only when at least
  // one operand is elsewhere. Operands on two different GPUs are refused.
  if (lhs.ctx().dev_mask() != Context::kCPU || rhs.ctx().dev_mask() != Context::kCPU) {
    CHECK(lhs.ctx() == rhs.ctx()) << "operands context mismatch " << lhs.ctx().dev_type << " "
                                  << lhs.ctx().dev_id << " vs. " << rhs.ctx().dev_type << " "
                                  << rhs.ctx().dev_id;
  }
  CHECK_EQ(lhs.dtype(), rhs.dtype()) << "operands type mismatch";
}

/*! \brief Checks the inputs, and makes the output or checks the one that was given. */
void PrepareOutput(const Kind& kind, const std::vector<NDArray>& in, const EnvArguments& env,
                   NDArray* out) {
  Shapes shapes;
  for (const NDArray& array : in) {
    // This comes before any use of the operand, since its shape, context and type decide those of
    // the output.
    CHECK(!array.is_none()) << "an operand is not initialized";
    shapes.push_back(array.shape());
  }
  if (!kind.shape) {
    CHECK(!in.empty()) << "an operator without inputs needs a shape function";
    // With one input, front and back are the same array and the comparison holds trivially, so one
    // check covers both the unary and the binary case.
    const NDArray &lhs = in.front(), &rhs = in.back();
    CHECK_EQ(lhs.shape(), rhs.shape()) << "operands shape mismatch";
  }
  const TShape dshape = kind.shape ? kind.shape(shapes, env) : shapes[0];
  if (in.empty()) {
    // With no input to copy a context and type from, the caller's array is the only source of
    // them.
    CHECK(!out->is_none()) << "an operator without inputs needs an output";
  } else {
    const NDArray& src = in[0];
    CheckOperands(src, in.back());
    // An empty output is filled in through the pointer, which is how the caller receives the new
    // array. The checks that follow matter for an output that was given.
    if (out->is_none()) *out = NDArray(dshape, src.ctx(), true, src.dtype());
    CHECK(out->ctx() == src.ctx()) << "target context mismatch";
    CHECK(out->dtype() == src.dtype()) << "target data type mismatch";
  }
  CHECK(out->shape() == dshape) << "target shape mismatch " << out->shape() << " vs. " << dshape;
}

// Runs one call of the array function: checks the operands, collects the variables the engine must
// order by, picks the function and pushes the work. The operands and env come by value because
// they move into the closure, which may run after this function has returned.
void PushSimpleOp(const std::string& name, const Declaration& source, std::vector<NDArray> in,
                  EnvArguments env, NDArray* out) {
  const Kind& kind = source.kind();
  PrepareOutput(kind, in, env, out);
  // The closure needs its own handle, as the caller's pointer may no longer be valid when the work
  // runs.
  const NDArray ret = *out;
  std::vector<engine::Var*> read, written = {ret.var()};
  for (const NDArray& array : in) read.push_back(array.var());
  for (const ResourceRequest& request : source.resource_requests) {
    // Resources are appended in the order of the requests, so a function finds its n-th request at
    // env.resource[n].
    env.resource.push_back(ResourceManager::Get()->Request(ret.ctx(), request));
    // Two requests may be granted one resource, and the operation would wait for itself.
    engine::Var* var = env.resource.back().var;
    if (std::find(written.begin(), written.end(), var) == written.end()) written.push_back(var);
  }

  // The device of the output decides. PrepareOutput has made sure that the first input, if there
  // is one, is in the same context.
  ForwardFunction forward = For(kind.forward, ret.ctx());
  if (!forward) {
    if (ret.ctx().dev_mask() == Context::kGPU) LOG(FATAL) << "GPU is not enabled";
    LOG(FATAL) << "Function " << name << "not registered for device " << ret.ctx().dev_mask();
  }
  // Sharing is recognized by the engine variable, and only the first operand counts as in place.
  // The function learns of it through kWriteInplace.
  const bool inplace = !in.empty() && in[0].var() == ret.var();
  if (inplace) {
    CHECK(kind.forward_inplace) << "inplace operation is not enabled for operator " << name;
  }
  if (in.size() == 2 && in[1].var() == ret.var()) {
    LOG(INFO) << " operation " << name
              << " warning, perform inplace operation with right operand, may not be supported";
  }
  Engine::Get()->PushSync(
      [forward = std::move(forward), in = std::move(in), env = std::move(env), ret,
       inplace](RunContext ctx) {
        Blobs blobs;
        // The blobs are fetched here and not before the push, because operations still pending at
        // that time may be the ones that produce the inputs.
        for (const NDArray& array : in) blobs.push_back(array.data());
        // An output made by PrepareOutput may have no memory yet, so this has to come before
        // data().
        ret.CheckAndAlloc();
        TBlob result = ret.data();
        forward(blobs, env, &result, inplace ? kWriteInplace : kWriteTo, std::move(ctx));
      },
      ret.ctx(), read, written);
}

// Registers the array function. The closure keeps a reference to the declaration, so functions and
// resources declared later take effect without registering again; the declaration must therefore
// outlive the registry entry.
void RegisterImperative(const Declaration& source, NDArrayFunctionReg* reg) {
  reg->set_function([&source, name = reg->name](NDArray** inputs, float* scalars, NDArray** outputs,
                                                int num_params, char** keys, char** values) {
    EnvArguments env;
    // The scalars array is read only for operators that declare a scalar, since others are
    // registered with a scalar count of zero.
    if (source.enable_scalar) env.scalar = scalars[0];
    if (!source.enable_kwargs) {
      CHECK_EQ(num_params, 0) << "operator " << name << " do not take keyword arguments";
    }
    for (int i = 0; i < num_params; ++i) env.kwargs.emplace_back(keys[i], values[i]);
    std::vector<NDArray> in;
    for (size_t i = 0; i < source.num_inputs; ++i) in.push_back(*inputs[i]);
    PushSimpleOp(name, source, std::move(in), std::move(env), outputs[0]);
  });
  // The counts are fixed here, which is why num_inputs must be set beforehand and why SetOptions
  // refuses changes afterwards.
  reg->set_counts(source.num_inputs, source.enable_scalar, 1);

  const bool scalar_first = source.enable_scalar && source.scalar_type == kScalarArgFirst;
  if (source.num_inputs != 0) {
    // An empty output is acceptable only when there are inputs from which PrepareOutput can make
    // one.
    reg->set_call_flags(kAcceptEmptyOutput |
                        (scalar_first ? kScalarsBeforeArrays : kArraysBeforeScalars));
  }
  if (source.num_inputs == 1) reg->add_argument("src", "NDArray", "Source input to the function");
  if (source.num_inputs == 2) {
    reg->add_argument("lhs", "NDArray", "Left operand  to the function")
        .add_argument("rhs", "NDArray", "Right operand to the function");
  }
  if (source.enable_scalar) {
    // The documented order follows the call flags: with the scalar first, a binary operator lists
    // scalar, lhs, rhs; otherwise lhs, rhs, scalar.
    reg->arguments.insert(scalar_first ? reg->arguments.begin() : reg->arguments.end(),
                          {"scalar", "float", "float", "scalar input to the function"});
  }
}

// The layer.

class SimpleOperator : public Operator {
 public:
  // An empty backward function is accepted here and reported only when Backward is called, so an
  // operator without a gradient can still run forward.
  SimpleOperator(size_t num_inputs, EnvArguments env, ForwardFunction forward,
                 GradientFunction backward)
      : num_inputs_(num_inputs),
        env_(std::move(env)),
        forward_(std::move(forward)),
        backward_(std::move(backward)) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    // Resources are granted per call, so those from the previous call are replaced. This is why
    // env_ is the one member that is not const.
    if (!ctx.requested.empty()) env_.resource = ctx.requested;
    CHECK_EQ(in_data.size(), num_inputs_);
    CHECK_EQ(out_data.size(), 1);
    // The function takes a pointer to a blob it may change, whereas out_data is const; a copy of
    // the blob still refers to the same memory.
    TBlob out = out_data[0];
    forward_(in_data, env_, &out, req[0], ctx.run_ctx);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    // Must come first: with no inputs the size checks below could pass, and front() of an empty
    // in_grad is undefined.
    if (num_inputs_ == 0) LOG(FATAL) << "no gradient can be done";
    if (!ctx.requested.empty()) env_.resource = ctx.requested;
    CHECK_EQ(out_grad.size(), 1);
    CHECK(in_data.size() == num_inputs_ && in_grad.size() == num_inputs_);
    CHECK_EQ(req.size(), num_inputs_);
    if (!backward_) LOG(FATAL) << "Backward is not supported";
    // With one input both elements are the same blob, and the unary adapters use just the first.
    TBlob results[] = {in_grad.front(), in_grad.back()};
    // The order is that of the fields of GradientCall. All blobs are passed along, but the adapter
    // touches only those that DeclareBackwardDependency asked to keep for its kind of gradient.
    backward_({{out_grad[0]}, in_data, out_data, env_, results, req, ctx.run_ctx});
  }

 private:
  const size_t num_inputs_;
  EnvArguments env_;
  const ForwardFunction forward_;
  const GradientFunction backward_;
};

// The symbolic side of a declaration. Init stores the settings of one layer in env_, the inference
// methods complete shapes and types, and CreateOperator copies env_ and the chosen functions into
// a SimpleOperator. What all layers of the operator have in common is read through source_.
class SimpleOpProp : public OperatorProperty {
 public:
  explicit SimpleOpProp(const Declaration& source) : source_(source) {}

  void Init(const KwArgs& kwargs) override {
    if (source_.enable_kwargs) {
      // Keywords are kept as text and handed to the functions unparsed.
      env_.kwargs = kwargs;
    } else if (source_.enable_scalar) {
      SimpleOpScalarParam param;
      param.Init(kwargs);
      env_.scalar = param.scalar;
    } else {
      CHECK_EQ(kwargs.size(), 0) << "Operator " << source_.symbol_name
                                 << " donot accept any keyword arguments";
    }
  }
  std::map<std::string, std::string> GetParams() const override {
    // Also serves operators that take neither kind of argument, for which Init let no keyword
    // through and the result is empty.
    if (!source_.enable_scalar) return {env_.kwargs.begin(), env_.kwargs.end()};
    SimpleOpScalarParam param;
    param.scalar = env_.scalar;
    return param.__DICT__();
  }
  std::vector<std::string> ListArguments() const override {
    if (source_.num_inputs == 0) return {};
    if (source_.num_inputs == 1) return {"data"};
    return {"lhs", "rhs"};
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    constexpr const char* kInputs[] = {"Input:[]", "Input:[data]", "Input:[lhs, rhs]"};
    CHECK_EQ(in_shape->size(), source_.num_inputs) << kInputs[source_.num_inputs];
    Shapes& in = *in_shape;
    const ShapeFunction& shape = source_.kind().shape;
    if (!shape) {
      CHECK(!in.empty()) << "an operator without inputs needs a shape function";
      // Lets the shape flow from right to left: with lhs unknown and rhs (2, 3), lhs becomes (2,
      // 3), and so does the output. For a single input, back() is the same shape and nothing
      // changes.
      if (in[0].ndim() == 0) in[0] = in.back();
      if (in.size() == 2) AssignShape(in_shape, 1, in[0]);
    }
    for (const TShape& input : in) {
      // An unknown input means "not yet" and not an error. Returning here also spares shape
      // functions from having to deal with unknown inputs.
      if (input.ndim() == 0) return false;
    }
    out_shape->assign(1, shape ? shape(in, env_) : in[0]);
    return true;
  }

  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    if (source_.num_inputs == 0) {
      // There is no input to take a type from, so the output is always float32.
      out_type->assign(1, vexil::kFloat32);
      return true;
    }
    CHECK_LE(in_type->size(), ListArguments().size());
    int dtype = -1;
    for (size_t i = 0; i < in_type->size(); ++i) {
      // The first specified type becomes the expected one, and -1 matches anything. The list {-1,
      // 2} leaves dtype at -1 after the first element, sets it to 2 at the second, and both inputs
      // end up as 2.
      if (dtype == -1) dtype = in_type->at(i);
      CHECK(in_type->at(i) == -1 || in_type->at(i) == dtype)
          << "Non-uniform input data type. Expected " << dtype << "got " << in_type->at(i);
    }
    if (dtype == -1) LOG(FATAL) << "At least one input type needs to be specified.";
    // The list may have been shorter than the number of inputs; this brings it to full length.
    in_type->assign(source_.num_inputs, dtype);
    out_type->assign(1, dtype);
    aux_type->clear();
    return true;
  }

  // The copy has its own env_ but refers to the same declaration.
  OperatorProperty* Copy() const override { return new SimpleOpProp(*this); }
  Operator* CreateOperator(Context ctx) const override {
    const Kind& kind = source_.kind();
    ForwardFunction forward = For(kind.forward, ctx);
    CHECK(forward != nullptr) << TypeString() << " has no function for device " << ctx.dev_mask();
    // Only for the first kind of gradient will there be what it reads.
    return new SimpleOperator(
        source_.num_inputs, env_, std::move(forward),
        kind.gradients.empty() ? nullptr : For(kind.gradients.begin()->second, ctx));
  }
  std::string TypeString() const override { return source_.symbol_name; }

  std::vector<ResourceRequest> ForwardResource(const Shapes&) const override {
    return source_.resource_requests;
  }
  // The backward pass requests the same resources as the forward pass, so a gradient function
  // finds them at the same positions in env.resource.
  std::vector<ResourceRequest> BackwardResource(const Shapes&) const override {
    return source_.resource_requests;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    if (source_.num_inputs == 0) {
      // No gradient can be declared for this kind, so the default that keeps everything is used
      // instead of failing below.
      return OperatorProperty::DeclareBackwardDependency(out_grad, in_data, out_data);
    }
    const auto& gradients = source_.kind().gradients;
    if (gradients.empty()) LOG(FATAL) << "Backward of " << TypeString() << " is not decalred";
    // Must be the same choice as in CreateOperator, or the gradient function would read blobs that
    // were not kept.
    const Reads reads = gradients.begin()->first;
    std::vector<int> needed = {out_grad[0]};
    if (reads == kOutput) needed.push_back(out_data[0]);
    // A binary operator with out_grad {5} and in_data {1, 2} gives {5, 1, 2}.
    if (reads == kInputs) needed.insert(needed.end(), in_data.begin(), in_data.end());
    return needed;
  }
  std::vector<std::pair<int, void*>> ForwardInplaceOption(
      const std::vector<int>& in_data, const std::vector<void*>& out_data) const override {
    if (!source_.kind().forward_inplace) return {};
    // Indexing in_data is valid here, because forward_inplace stays false for operators without
    // inputs.
    return {{in_data[0], out_data[0]}};
  }
  std::vector<std::pair<int, void*>> BackwardInplaceOption(
      const std::vector<int>& out_grad, const std::vector<int>& in_data,
      const std::vector<int>& out_data, const std::vector<void*>& in_grad) const override {
    if (!source_.kind().backward_inplace) return {};
    // Only the gradient of the first input may take over this memory; a second one needs its own.
    return {{out_grad[0], in_grad[0]}};
  }

 private:
  // Properties can be created for as long as the registry is used, so the declaration must never
  // move or go away.
  const Declaration& source_;
  EnvArguments env_;
};

// Registers the layer. Each call of the registered function makes a new property, which still has
// to go through Init.
void RegisterSymbolic(const Declaration& source, OperatorPropertyReg* reg) {
  reg->set_function([&source]() -> OperatorProperty* { return new SimpleOpProp(source); });
  if (source.num_inputs == 0) return;
  reg->add_argument(source.num_inputs == 1 ? "src" : "lhs", "Symbol",
                    "Left symbolic input to the function");
  if (source.num_inputs == 2) {
    reg->add_argument("rhs", "Symbol", "Right symbolic input to the function");
  }
}

// The declaration.

class SimpleOpRegEntryImpl final : public SimpleOpRegEntry {
 public:
  SimpleOpRegEntry& set_symbol_op_name(const char* symbol_name) override {
    const Lock lock(mutex_);
    // The name is the key in the operator registry, so once the layer is registered only the same
    // name is accepted.
    CHECK(op_reg_ == nullptr || symbol_name == source_.symbol_name)
        << " operator " << name << " need to call set_symbol_op_name " << symbol_name
        << "before all other calls";
    source_.symbol_name = symbol_name;
    return *this;
  }
  SimpleOpRegEntry& set_enable_scalar(bool enable_scalar, SimpleOpScalarOption type) override {
    // SetOptions does not lock, so it is called with the mutex held and the current values can be
    // read as its arguments.
    const Lock lock(mutex_);
    return SetOptions(enable_scalar, type, source_.enable_kwargs);
  }
  SimpleOpRegEntry& set_enable_kwargs(bool enable_kwargs) override {
    const Lock lock(mutex_);
    return SetOptions(source_.enable_scalar, source_.scalar_type, enable_kwargs);
  }
  SimpleOpRegEntry& set_resource_request(const std::vector<ResourceRequest>& reqs) override {
    const Lock lock(mutex_);
    source_.resource_requests = reqs;
    return *this;
  }
  SimpleOpRegEntry& set_resource_request(ResourceRequest req) override {
    // Takes no lock, because the overload it calls does and std::mutex is not recursive. The
    // setters built on SetShape, SetForward and SetGradient follow the same rule.
    return set_resource_request(std::vector<ResourceRequest>{req});
  }

  SimpleOpRegEntry& set_shape_function(SourceShapeFunction f) override {
    // The adapter drops the empty list of inputs, which the function does not take.
    return SetShape(0, Adapt<ShapeFunction>(f, [f](auto&, auto& env) { return f(env); }));
  }
  SimpleOpRegEntry& set_shape_function(UnaryShapeFunction f) override {
    return SetShape(1, Adapt<ShapeFunction>(f, [f](auto& in, auto& env) { return f(in[0], env); }));
  }
  SimpleOpRegEntry& set_shape_function(BinaryShapeFunction f) override {
    const auto shape = [f](auto& in, auto& env) { return f(in[0], in[1], env); };
    return SetShape(2, Adapt<ShapeFunction>(f, shape));
  }

  SimpleOpRegEntry& set_function(int dev_mask, SourceFunction f,
                                 SimpleOpRegOption option) override {
    // The rest is env, ret, req and ctx, which all three kinds of forward function take in this
    // order after their inputs.
    const auto forward = [f](auto&, auto&&... rest) { f(rest...); };
    return SetForward(0, "SourceFunction", dev_mask, Adapt<ForwardFunction>(f, forward), false,
                      option);
  }
  SimpleOpRegEntry& set_function(int dev_mask, UnaryFunction f, SimpleOpInplaceOption inplace,
                                 SimpleOpRegOption option) override {
    const auto forward = [f](auto& in, auto&&... rest) { f(in[0], rest...); };
    return SetForward(1, "UnaryFunction", dev_mask, Adapt<ForwardFunction>(f, forward),
                      inplace == kInplaceUnaryForward, option);
  }
  SimpleOpRegEntry& set_function(int dev_mask, BinaryFunction f, SimpleOpInplaceOption inplace,
                                 SimpleOpRegOption option) override {
    const auto forward = [f](auto& in, auto&&... rest) { f(in[0], in[1], rest...); };
    return SetForward(2, "BinaryFunction", dev_mask, Adapt<ForwardFunction>(f, forward),
                      inplace == kInplaceBinaryLhs, option);
  }

  SimpleOpRegEntry& set_gradient(int dev_mask, UnaryGradFunctionT0 f,
                                 SimpleOpInplaceOption inplace) override {
    // Ignores the inputs and the output, which need not have been kept. The same holds for
    // whatever the other adapters do not touch: each must agree with the Reads value given to
    // SetGradient.
    const auto gradient = Adapt<GradientFunction>(
        f, [f](auto& c) { f(c.out_grad, c.env, c.in_grad, c.req[0], c.ctx); });
    return SetGradient(1, kNothingMore, "UnaryGradFunctionT0", dev_mask, gradient, inplace);
  }
  SimpleOpRegEntry& set_gradient(int dev_mask, UnaryGradFunctionT1 f,
                                 SimpleOpInplaceOption inplace) override {
    const auto gradient = Adapt<GradientFunction>(
        f, [f](auto& c) { f(c.out_grad, {c.out[0]}, c.env, c.in_grad, c.req[0], c.ctx); });
    return SetGradient(1, kOutput, "UnaryGradFunctionT1", dev_mask, gradient, inplace);
  }
  SimpleOpRegEntry& set_gradient(int dev_mask, UnaryGradFunctionT2 f,
                                 SimpleOpInplaceOption inplace) override {
    const auto gradient = Adapt<GradientFunction>(
        f, [f](auto& c) { f(c.out_grad, {c.in[0]}, c.env, c.in_grad, c.req[0], c.ctx); });
    return SetGradient(1, kInputs, "UnaryGradFunctionT2", dev_mask, gradient, inplace);
  }
  SimpleOpRegEntry& set_gradient(int dev_mask, BinaryGradFunctionT0 f,
                                 SimpleOpInplaceOption inplace) override {
    const auto gradient = Adapt<GradientFunction>(f, [f](auto& c) {
      f(c.out_grad, c.env, c.in_grad, c.in_grad + 1, c.req[0], c.req[1], c.ctx);
    });
    return SetGradient(2, kNothingMore, "BinaryGradFunctionT0", dev_mask, gradient, inplace);
  }
  SimpleOpRegEntry& set_gradient(int dev_mask, BinaryGradFunctionT1 f,
                                 SimpleOpInplaceOption inplace) override {
    const auto gradient = Adapt<GradientFunction>(f, [f](auto& c) {
      f(c.out_grad, {c.in[0]}, {c.in[1]}, c.env, c.in_grad, c.in_grad + 1, c.req[0], c.req[1],
        c.ctx);
    });
    return SetGradient(2, kInputs, "BinaryGradFunctionT1", dev_mask, gradient, inplace);
  }

  SimpleOpRegEntry& describe(const std::string& description) override {
    return Document([&](auto* reg) { reg->describe(description); });
  }
  SimpleOpRegEntry& add_arguments(const std::vector<kestro::ParamFieldInfo>& args) override {
    return Document([&](auto* reg) { reg->add_arguments(args); });
  }

 private:
  using Lock = std::lock_guard<std::mutex>;

  // The caller must hold the mutex. Both checks come before the assignments, so a refused change
  // leaves the declaration as it was.
  SimpleOpRegEntry& SetOptions(bool enable_scalar, SimpleOpScalarOption type, bool enable_kwargs) {
    CHECK(!enable_kwargs || !enable_scalar) << "Cannot have both kwargs and scalar arguments";
    // Callers of the array function have been told what to pass.
    const bool same = enable_scalar == source_.enable_scalar &&
                      enable_kwargs == source_.enable_kwargs &&
                      (!enable_scalar || type == source_.scalar_type);
    CHECK(reg_counter_ == 0 || same)
        << "operator " << name
        << " must choose its scalar or keyword arguments before set_function";
    source_.enable_scalar = enable_scalar;
    source_.scalar_type = type;
    source_.enable_kwargs = enable_kwargs;
    return *this;
  }

  SimpleOpRegEntry& SetShape(size_t num_inputs, ShapeFunction shape) {
    // An empty function may be set too; it brings back the rule that all shapes are equal.
    const Lock lock(mutex_);
    source_.kinds[num_inputs].shape = std::move(shape);
    return *this;
  }

  // Has to be called before a table is indexed, as operator[] of std::array does not check its
  // range.
  void CheckDevice(int dev_mask) const {
    CHECK(dev_mask == Context::kCPU || dev_mask == Context::kGPU)
        << "operator " << name << " names the unknown device mask " << dev_mask;
  }

  template <typename Function>
  void SetFunction(PerDevice<Function>* table, int dev_mask, Function function, const char* type) {
    // One function per device and kind: a second would silently replace the first, so it is fatal.
    if ((*table)[dev_mask]) {
      LOG(FATAL) << "Device " << type << " function " << name << " already registerd for device "
                 << dev_mask;
    }
    (*table)[dev_mask] = std::move(function);
  }

  // Stores a forward function, and on the first call also registers the operator. That call fixes
  // the number of inputs, the name and whether there is a layer; the option of later calls is not
  // read.
  SimpleOpRegEntry& SetForward(size_t num_inputs, const char* type, int dev_mask,
                               ForwardFunction forward, bool inplace, SimpleOpRegOption option) {
    const Lock lock(mutex_);
    CheckDevice(dev_mask);
    Kind& kind = source_.kinds[num_inputs];
    SetFunction(&kind.forward, dev_mask, std::move(forward), type);
    // The flag belongs to the number of inputs and not to a device, so the latest call decides for
    // both devices.
    kind.forward_inplace = inplace;
    // Later functions need no registration, because what was registered reads the tables through a
    // reference to source_.
    if (++reg_counter_ != 1) return *this;

    // RegisterImperative and RegisterSymbolic both read this, so it is set before them.
    source_.num_inputs = num_inputs;
    ndarray_reg_ = &kestro::Registry<NDArrayFunctionReg>::Get()->__REGISTER__(name);
    RegisterImperative(source_, ndarray_reg_);
    if (option == kImperativeAndSymbolic) {
      // Must be settled before registering, as it is the key of the layer and what TypeString
      // returns.
      if (source_.symbol_name.empty()) source_.symbol_name = name;
      op_reg_ = &kestro::Registry<OperatorPropertyReg>::Get()->__REGISTER__(source_.symbol_name);
      RegisterSymbolic(source_, op_reg_);
    }
    return *this;
  }

  SimpleOpRegEntry& SetGradient(size_t num_inputs, Reads reads, const char* type, int dev_mask,
                                const GradientFunction& gradient, SimpleOpInplaceOption inplace) {
    const Lock lock(mutex_);
    CheckDevice(dev_mask);
    Kind& kind = source_.kinds[num_inputs];
    // The test also protects the map: indexing it creates an entry, and an entry without functions
    // could come first and be chosen over a real gradient.
    if (gradient) SetFunction(&kind.gradients[reads], dev_mask, gradient, type);
    kind.backward_inplace =
        inplace == (num_inputs == 1 ? kInplaceUnaryBackward : kInplaceBinaryLhs);
    return *this;
  }

  template <typename Change>
  SimpleOpRegEntry& Document(const Change& change) {
    const Lock lock(mutex_);
    // Texts are taken only while there is exactly one forward function. Before it there is nothing
    // to describe, and after a second one, such as that for another device, repeated descriptions
    // are ignored.
    if (reg_counter_ != 1) return *this;
    if (ndarray_reg_ != nullptr) change(ndarray_reg_);
    if (op_reg_ != nullptr) change(op_reg_);
    return *this;
  }

  // Guards the members below while setters run.
  std::mutex mutex_;
  // Registered closures and properties refer to this object, so the entry has to stay at its
  // address.
  Declaration source_;
  /*! \brief How many forward functions there are. */
  int reg_counter_ = 0;
  NDArrayFunctionReg* ndarray_reg_ = nullptr;
  // Remains null for an operator that was registered without a layer.
  OperatorPropertyReg* op_reg_ = nullptr;
};

}  // namespace

SimpleOpRegistry* SimpleOpRegistry::Get() {
  static auto* const registry = new SimpleOpRegistry;  // It lasts as long as what it registers.
  return registry;
}

SimpleOpRegEntry& SimpleOpRegistry::__REGISTER_OR_FIND__(const char* name) {
  // Indexing creates an empty pointer for a new name, which the next lines fill. A known name
  // returns the existing entry, so functions for different devices can be added from separate
  // places.
  std::unique_ptr<SimpleOpRegEntry>& entry = fmap_[name];
  if (entry == nullptr) {
    entry = std::make_unique<SimpleOpRegEntryImpl>();
    entry->name = name;
  }
  return *entry;
}

}  // namespace op
}  // namespace quorvel
