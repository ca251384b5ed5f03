// QVImperativeInvoke. Whoever computes operator by operator pays for this function at each step, so
// it looks nothing up by name and leaves the memory of the outputs to the worker.

#include <quorvel/c_api.h>
#include <quorvel/engine.h>
#include <quorvel/op_attr_types.h>
#include <quorvel/operator.h>
#include <quorvel/resource.h>
#include <zorbel/node.h>
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>

#include <algorithm>
#include <memory>
#include <sstream>

#include "c_api/c_api_common.h"
#include "executor/operator_call.h"

namespace quorvel {
namespace {

using exec::BlobsOf;
using exec::InputName;
using zorbel::NodeAttrs;
using zorbel::Op;
using Inferred = QVAPIThreadLocalEntry::Inferred;

/*! \brief What a worker needs to run an operator. */
struct Call {
  NodeAttrs attrs;
  // Set by Push before the outputs are prepared, because new outputs and requested resources are
  // made for this device.
  Context ctx;
  std::vector<NDArray> inputs;
  // May hold arrays that are none until PrepareOutputs replaces them.
  std::vector<NDArray> outputs;
  // Moved into the OpContext when the work runs, so it can be used once.
  std::vector<Resource> requested;
};

// Fills the dictionary from the caller's text pairs and then lets the operator parse it. emplace
// keeps the first value of a repeated key, and for the same reason an input count that the caller
// has spelled out wins over num_inputs. Parsing comes last because it has to see the complete
// dictionary.
void SetOpAttrs(int num_inputs, int num_params, const char* const* keys, const char* const* vals,
                NodeAttrs* attrs) {
  // Being static, the attribute table is looked up by name on the first call alone; the same holds
  // for the other tables below.
  static const auto& num_inputs_key = Op::GetAttr<std::string>("key_var_num_args");
  if (num_params > 0) {
    CHECK_NOTNULL(keys);
    CHECK_NOTNULL(vals);
  }
  for (int i = 0; i < num_params; ++i) {
    attrs->dict.emplace(CHECK_NOTNULL(keys[i]), CHECK_NOTNULL(vals[i]));
  }
  if (num_inputs_key.count(attrs->op)) {
    attrs->dict.emplace(num_inputs_key[attrs->op], std::to_string(num_inputs));
  }
  if (attrs->op->attr_parse_fn) attrs->op->attr_parse_fn(attrs);
}

// Takes the device from the first input, then from the first output if it is not none, then from
// the "ctx" parameter, and else the default. Pinned memory is no place to compute, so an input
// there leads to the default Context().
Context ChooseContext(const Call& call) {
  Context ctx;
  if (!call.inputs.empty()) {
    ctx = call.inputs[0].ctx();
  } else if (!call.outputs.empty() && !call.outputs[0].is_none()) {
    ctx = call.outputs[0].ctx();
  } else if (const auto it = call.attrs.dict.find("ctx"); it != call.attrs.dict.end()) {
    ctx = Context::FromString(it->second);
  }
  return ctx.dev_type == Context::kCPUPinned ? Context() : ctx;
}

/*! \brief The shapes of arrays, for messages. */
std::string ShapesOf(const std::vector<NDArray>& arrays) {
  std::ostringstream os;
  for (const NDArray& array : arrays) os << ' ' << array.shape();
  return os.str();
}

/*! \brief Infers the outputs, makes those that are missing and checks those that are given. */
void PrepareOutputs(Call* call, Inferred* arguments, Inferred* results) {
  static const auto& infershape = Op::GetAttr<zorbel::FInferShape>("FInferShape");
  static const auto& infertype = Op::GetAttr<zorbel::FInferType>("FInferType");
  const NodeAttrs& attrs = call->attrs;
  const Op* op = attrs.op;
  // An exception from an inference function is thrown again with the operator's name in front. A
  // false result is a different matter: it means that something stayed unknown, and the callers
  // below report it.
  const auto infer = [&](const auto& function, auto* in, auto* out) {
    try {
      return function(attrs, in, out);
    } catch (const std::exception& error) {
      throw kestro::Error("Error in operator " + op->name + ": " + error.what());
    }
  };

  Shapes& in_shapes = arguments->shapes;
  Shapes& out_shapes = results->shapes;
  // The lists come from the thread's entry with the values of an earlier call, so they must be
  // emptied before they are filled.
  in_shapes.clear();
  out_shapes.clear();
  for (const NDArray& input : call->inputs) in_shapes.push_back(input.shape());
  for (const NDArray& output : call->outputs) out_shapes.push_back(output.shape());
  CHECK(infershape.count(op)) << "Operator " << op->name << " is missing FInferShape attribute";
  CHECK(infer(infershape[op], &in_shapes, &out_shapes))
      << "Operator " << op->name << " cannot tell all shapes from its inputs"
      << ShapesOf(call->inputs) << ", where 0 counts as unknown";
  CHECK_EQ(out_shapes.size(), call->outputs.size());
  // Inference may write to the input shapes as well. A difference from the real shape means that
  // the array does not fit the operator.
  for (size_t i = 0; i < call->inputs.size(); ++i) {
    CHECK_EQ(call->inputs[i].shape(), in_shapes[i])
        << InputName(attrs, i) << " has the wrong shape for operator " << op->name;
  }

  Types& in_types = arguments->types;
  Types& out_types = results->types;
  in_types.clear();
  out_types.clear();
  for (const NDArray& input : call->inputs) in_types.push_back(input.dtype());
  for (const NDArray& output : call->outputs) out_types.push_back(output.dtype());
  CHECK(infertype.count(op)) << "Operator " << op->name << " is missing FInferType attribute";
  CHECK(infer(infertype[op], &in_types, &out_types))
      << "Operator " << op->name << " cannot tell all element types from its inputs";
  // The loop below uses one index for outputs, shapes and types, so inference must not have
  // changed the number of entries.
  CHECK_EQ(out_types.size(), call->outputs.size());

  for (size_t i = 0; i < call->outputs.size(); ++i) {
    NDArray& output = call->outputs[i];
    if (output.is_none()) {
      // The third argument delays the allocation: the array has its shape and type now, and
      // OutputBlobs provides the memory on the worker.
      output = NDArray(out_shapes[i], call->ctx, true, out_types[i]);
      continue;
    }
    CHECK_EQ(output.shape(), out_shapes[i])
        << i << "th output has invalid shape. Expecting " << out_shapes[i] << " got "
        << output.shape() << " in operator " << op->name;
    CHECK_EQ(output.dtype(), out_types[i])
        << i << "th output has invalid type. Expecting " << out_types[i] << " got "
        << output.dtype() << " in operator " << op->name;
  }
}

/*!
 * \brief Copies inputs that an output would overwrite while they are still read.
 *  Where the operator can work in place, the same memory may be both.
 */
void SeparateFromOutputs(Call* call) {
  static const auto& inplace_option = Op::GetAttr<zorbel::FInplaceOption>("FInplaceOption");
  const Op* op = call->attrs.op;
  // Offsets count elements, so they are scaled to bytes to compare arrays of different types. A
  // float32 array at offset 4 with 8 elements covers bytes 16 up to, but not including, 48.
  const auto begin = [](const NDArray& a) { return a.offset() * vexil::vexil_sizeof(a.dtype()); };
  const auto end = [](const NDArray& a) {
    return (a.offset() + a.shape().Size()) * vexil::vexil_sizeof(a.dtype());
  };
  for (size_t i = 0; i < call->inputs.size(); ++i) {
    for (size_t o = 0; o < call->outputs.size(); ++o) {
      const NDArray& in = call->inputs[i];
      const NDArray& out = call->outputs[o];
      // Arrays can only collide when they share a variable and their byte ranges overlap. Bytes 16
      // to 48 and 48 to 80 merely touch, so nothing is copied.
      if (in.var() != out.var() || begin(in) >= end(out) || begin(out) >= end(in)) continue;
      // Sharing is allowed when both start at the same byte, have the same number of elements and
      // the operator lists this pair of input and output. Against an input at bytes 16 to 48, an
      // output at 32 to 64 fails the first test and forces a copy.
      if (begin(in) == begin(out) && in.shape().Size() == out.shape().Size() &&
          inplace_option.count(op)) {
        const auto pairs = inplace_option[op](call->attrs);
        const std::pair<int, int> pair(static_cast<int>(i), static_cast<int>(o));
        if (std::find(pairs.begin(), pairs.end(), pair) != pairs.end()) continue;
      }
      // The copy has memory of its own and so is clear of the remaining outputs too, which is why
      // the search for this input ends here.
      call->inputs[i] = in.Copy(call->ctx);
      break;
    }
  }
}

std::vector<uint32_t> MutatedInputs(const NodeAttrs& attrs, size_t num_inputs) {
  static const auto& mutate = Op::GetAttr<zorbel::FMutateInputs>("FMutateInputs");
  if (!mutate.count(attrs.op)) return {};
  std::vector<uint32_t> positions = mutate[attrs.op](attrs);
  // The positions later index the inputs without a further check, so one that is out of range must
  // be stopped here.
  for (uint32_t i : positions) CHECK_LT(i, num_inputs) << "in operator " << attrs.op->name;
  return positions;
}

void RequestResources(Call* call) {
  static const auto& resource_request = Op::GetAttr<FResourceRequest>("FResourceRequest");
  if (!resource_request.count(call->attrs.op)) return;
  int ntmp = 0;
  for (const ResourceRequest& request : resource_request[call->attrs.op](call->attrs)) {
    // The temporary space requests are counted along the way, and more than one fails the call
    // before any work is queued.
    if (request.type == ResourceRequest::kTempSpace) ++ntmp;
    call->requested.push_back(ResourceManager::Get()->Request(call->ctx, request));
  }
  CHECK_LE(ntmp, 1) << "Only support 1 temp space request";
}

/*! \brief The variables of a call, as the engine wants them. */
struct Variables {
  // The engine orders calls by these variables: work that writes one has to wait for work that
  // still uses it.
  std::vector<engine::Var*> read, written;

  Variables(const Call& call, const std::vector<uint32_t>& mutated_inputs) {
    written.reserve(call.requested.size() + call.outputs.size() + mutated_inputs.size());
    read.reserve(call.inputs.size());
    // A requested resource counts as written, so two calls that were given the same one do not use
    // it at once.
    for (const Resource& resource : call.requested) written.push_back(resource.var);
    for (const NDArray& output : call.outputs) written.push_back(output.var());
    for (uint32_t i : mutated_inputs) written.push_back(call.inputs[i].var());
    for (const NDArray& input : call.inputs) read.push_back(input.var());
    // One variable can arrive here several times, for instance from two outputs that are views of
    // one array, and it must be listed once.
    exec::SortUnique(&written);
  }
};

Blobs OutputBlobs(const std::vector<NDArray>& arrays) {
  // Memory must exist before the blobs are made, as these point at it. This runs on the worker,
  // where delayed outputs get their memory.
  for (const NDArray& array : arrays) array.CheckAndAlloc();
  return BlobsOf(arrays);
}

OpContext MakeOpContext(Call* call, RunContext run_ctx) {
  OpContext ctx;
  ctx.run_ctx = std::move(run_ctx);
  ctx.requested = std::move(call->requested);
  return ctx;
}

void PushFCompute(const FCompute& compute, Call call, const Variables& vars) {
  // Copied beforehand, because the call is moved into the closure in the same expression that
  // passes the device, and the order of evaluation is not fixed.
  const Context exec_ctx = call.ctx;
  Engine::Get()->PushAsync(
      [compute, call = std::move(call)](RunContext run_ctx,
                                        engine::CallbackOnComplete on_complete) mutable {
        // The blobs do not own their memory; the arrays inside the captured call keep it alive
        // while the kernel runs.
        const Blobs inputs = BlobsOf(call.inputs);
        const Blobs outputs = OutputBlobs(call.outputs);
        compute(call.attrs, MakeOpContext(&call, std::move(run_ctx)), inputs,
                Requests(outputs.size(), kWriteTo), outputs);
        on_complete();
      },
      exec_ctx, vars.read, vars.written);
}

void PushOperator(std::unique_ptr<Operator> layer, Call call, std::vector<uint32_t> mutated_inputs,
                  const Variables& vars) {
  const Context exec_ctx = call.ctx;
  Engine::Get()->PushAsync(
      [layer = std::move(layer), call = std::move(call),
       mutated_inputs = std::move(mutated_inputs)](RunContext run_ctx,
                                                   engine::CallbackOnComplete on_complete) mutable {
        Blobs inputs = BlobsOf(call.inputs);
        // The mutated positions count through the full list of inputs, so the list must still be
        // complete when TakeStates receives it.
        const Blobs states = exec::TakeStates(mutated_inputs, &inputs);
        const Blobs outputs = OutputBlobs(call.outputs);
        const Requests req(outputs.size(), kWriteTo);
        OpContext ctx = MakeOpContext(&call, std::move(run_ctx));
        // Completion must be reported once. An asynchronous layer gets the callback in its context
        // and reports for itself, while for any other layer it is called here after Forward has
        // returned.
        const bool is_async = layer->exec_type() == kExecAsync;
        if (is_async) ctx.async_on_complete = on_complete;
        layer->Forward(ctx, inputs, req, outputs, states);
        if (is_async) {
          layer.reset();  // It may have a thread of its own, which others can use by now.
        } else {
          on_complete();
        }
      },
      exec_ctx, vars.read, vars.written);
}

/*!
 * \brief Checks everything that can be checked without running, then queues the work.
 * \return The outputs, whose memory and values the work provides.
 */
std::vector<NDArray> Push(Call call, size_t num_visible_outputs) {
  static const auto& fcpu = Op::GetAttr<FCompute>("FCompute<cpu>");
  static const auto& fgpu = Op::GetAttr<FCompute>("FCompute<gpu>");
  static const auto& createop = Op::GetAttr<FCreateLayerOp>("FCreateLayerOp");
  const Op* op = call.attrs.op;
  for (size_t i = 0; i < call.inputs.size(); ++i) {
    CHECK(!call.inputs[i].is_none())
        << InputName(call.attrs, i) << " of operator " << op->name << " is an array without memory";
  }
  call.ctx = ChooseContext(call);
  // The lists keep their memory from call to call. They are taken away while they are in use, since
  // a binding that is asked for shapes may make calls of its own.
  QVAPIThreadLocalEntry* entry = QVAPIThreadLocalEntry::Get();
  // If a check throws before the lists are put back, the entry is left with moved-from lists. That
  // costs their memory but no correctness, since PrepareOutputs clears them before use.
  Inferred arguments = std::move(entry->arguments), results = std::move(entry->outputs);
  PrepareOutputs(&call, &arguments, &results);
  // A registered kernel for the device is preferred, and a layer is created when there is none.
  const auto& kernels = call.ctx.dev_type == Context::kGPU ? fgpu : fcpu;
  const bool has_kernel = kernels.count(op) != 0;
  CHECK(has_kernel || createop.count(op))
      << "Operator " << op->name << " cannot be run; requires at least one of"
      << " FCompute<xpu>, NDArrayFunction, FCreateOperator be registered";
  std::unique_ptr<Operator> layer;
  if (!has_kernel) {
    // The layer is built from the inferred input shapes and types, so this has to follow
    // PrepareOutputs and precede the return of the lists to the entry.
    layer.reset(createop[op](call.attrs, call.ctx, arguments.shapes, arguments.types));
    // Hidden outputs are left out of this check, so their shapes may stay unknown.
    for (size_t i = 0; i < num_visible_outputs; ++i) {
      CHECK_NE(call.outputs[i].shape().ndim(), 0)
          << "Operator " << op->name << " leaves the shape of output " << i << " unknown";
    }
  }
  entry->arguments = std::move(arguments);
  entry->outputs = std::move(results);
  const exec::Work work = exec::WorkFor(call.attrs, call.inputs, call.outputs, num_visible_outputs);
  if (work == exec::Work::kFromNothing) exec::RefuseEmptyInput(call.attrs, call.inputs);
  std::vector<uint32_t> mutated_inputs = MutatedInputs(call.attrs, call.inputs.size());
  RequestResources(&call);
  // This may replace inputs by copies with other variables, so the variables are collected after
  // it. They also need the requested resources from the step before.
  SeparateFromOutputs(&call);

  const Variables vars(call, mutated_inputs);
  // Taken before the call is moved away. These arrays refer to the same memory as those in the
  // closure, so the caller sees what the worker writes.
  std::vector<NDArray> outputs = call.outputs;
  // The property of a layer ends with this call, and on this thread: a binding may be told of it.
  NodeAttrs layer_attrs;
  // From here on call.attrs is empty for a layer, so the code below uses the saved pointer op;
  // PushOperator reads nothing from the attributes.
  if (!has_kernel) std::swap(layer_attrs, call.attrs);
  if (work == exec::Work::kNothing) {
    // It still takes its turn, and passes failures on.
    PushFCompute(exec::StoreZeros, std::move(call), vars);
  } else if (has_kernel) {
    PushFCompute(kernels[op], std::move(call), vars);
  } else {
    PushOperator(std::move(layer), std::move(call), std::move(mutated_inputs), vars);
  }
  return outputs;
}

}  // namespace
}  // namespace quorvel

using namespace quorvel;

// Runs one operator on given inputs. If *outputs is null, new arrays are returned and *num_outputs
// is set; otherwise the results go to the arrays behind the given handles. Except for operators
// with an FNDArrayFunction, the function returns once the work is queued, so the values may come
// later.
int QVImperativeInvoke(QVOperatorHandle op, int num_inputs, const QVNDArrayHandle* inputs,
                       int* num_outputs, QVNDArrayHandle** outputs, int num_params,
                       const char* const* param_keys, const char* const* param_vals) {
  return Guard([&] {
    static const auto& ndfunc = Op::GetAttr<FNDArrayFunction>("FNDArrayFunction");
    CHECK_NOTNULL(num_outputs);
    CHECK_NOTNULL(outputs);
    zorbel::Node node;
    node.attrs.op = &Deref<const Op>(op, "op");
    // The parameters are parsed before the node is asked for its numbers of inputs and outputs,
    // since these can depend on them.
    SetOpAttrs(num_inputs, num_params, param_keys, param_vals, &node.attrs);
    const int expected = static_cast<int>(node.num_inputs());
    CHECK_EQ(num_inputs, expected) << "Expecting " << expected << " inputs, got " << num_inputs
                                   << " in operator " << node.attrs.op->name;
    const int num_all_outputs = static_cast<int>(node.num_outputs());
    const int num_visible_outputs = static_cast<int>(node.num_visible_outputs());
    CHECK_LE(num_visible_outputs, num_all_outputs);

    Call call;
    call.inputs = CopyArrays(inputs, num_inputs, "inputs");
    const QVNDArrayHandle* given = *outputs;
    if (given == nullptr) {
      *num_outputs = num_visible_outputs;
    } else {
      // For an operator with three outputs of which one is visible, a caller may pass one handle
      // or three. With three, the other two must not be null either, because they are assigned at
      // the end.
      CHECK(*num_outputs == num_all_outputs || *num_outputs == num_visible_outputs)
          << "Expecting " << num_all_outputs << " (all) or " << num_visible_outputs
          << " (visible only) outputs, got " << *num_outputs << " in operator "
          << node.attrs.op->name;
      call.outputs = CopyArrays(given, num_visible_outputs, "outputs");
      for (int i = num_visible_outputs; i < *num_outputs; ++i) NotNull(given[i], "outputs");
    }
    // Hidden outputs are always made anew.
    call.outputs.resize(num_all_outputs);
    call.attrs = std::move(node.attrs);

    // Such a function does its work directly on the arrays, without the inference, the checks and
    // the queueing of Push.
    if (ndfunc.count(call.attrs.op)) {
      ndfunc[call.attrs.op](call.attrs, call.inputs, &call.outputs);
    } else {
      call.outputs = Push(std::move(call), num_visible_outputs);
    }

    if (given == nullptr) {
      call.outputs.resize(num_visible_outputs);
      // The count is dropped, as *num_outputs was already set to the same number above.
      uint32_t count;
      QVAPIThreadLocalEntry::Get<QVImperativeInvoke>()->ReturnObjects(std::move(call.outputs),
                                                                      &count, outputs);
      return;
    }
    for (int i = 0; i < *num_outputs; ++i) {
      auto& target = *static_cast<NDArray*>(given[i]);
      // A given array that was none has no memory to keep and takes over the new one. The same
      // happens to the handles of hidden outputs, whose results were made apart from them.
      NDArray& output = call.outputs[i];
      // An array that has kept its memory stays untouched, since other threads may be reading it.
      const bool kept = !target.is_none() && !output.is_none() && target.var() == output.var();
      if (!kept) target = std::move(output);
    }
  });
}
