// How a symbol is bound: everything that an executor prepares so that its runs need not.
#include <kestro/parameter.h>
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>
#include <zorbel/pass.h>
#include <zorbel/pass_functions.h>
#include <zorbel/plan_memory.h>

#include <algorithm>
#include <limits>
#include <numeric>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "executor/gradient_graph.h"
#include "executor/graph_executor.h"
#include "executor/inplace_addto.h"
#include "executor/operator_call.h"
#include "operator/common/hidden_keys.h"
#include "zorbel/bridge.h"

namespace quorvel {

Executor* Executor::Bind(zorbel::Symbol symbol, const Context& default_ctx,
                         const std::map<std::string, Context>& group2ctx,
                         const std::vector<NDArray>& in_args, const std::vector<NDArray>& arg_grads,
                         const Requests& grad_reqs, const std::vector<NDArray>& aux_states,
                         Executor* shared_executor) {
  // The cast is unchecked: a shared executor must be null or a GraphExecutor. The caller owns the
  // result.
  return new exec::GraphExecutor(symbol, default_ctx, group2ctx, in_args, arg_grads, grad_reqs,
                                 aux_states, static_cast<exec::GraphExecutor*>(shared_executor));
}

namespace exec {
namespace {

using zorbel::Graph;
using zorbel::IndexedGraph;
using zorbel::NodePtr;
using zorbel::Op;
using zorbel::Symbol;

/*! \brief The caller's arrays, in the order of the symbol's inputs. */
std::vector<NDArray> InputArrays(const Symbol& symbol, const std::vector<NDArray>& in_args,
                                 const std::vector<NDArray>& aux_states) {
  // Merges two lists with a cursor for each, which works because the states come in the same
  // relative order as among all inputs. With inputs x, w, m, where m is a state, the result is
  // in_args[0], in_args[1], aux_states[0]. Arrays left over in either list are ignored.
  const std::vector<NodePtr> states = symbol.ListInputs(Symbol::kMutatedInputs);
  std::vector<NDArray> arrays;
  size_t arg_top = 0, aux_top = 0;
  for (const NodePtr& input : symbol.ListInputs(Symbol::kAllInputs)) {
    if (aux_top < states.size() && states[aux_top] == input) {
      CHECK_LT(aux_top, aux_states.size())
          << "there is no array for the auxiliary state \"" << input->attrs.name << "\"";
      arrays.push_back(aux_states[aux_top++]);
    } else {
      CHECK_LT(arg_top, in_args.size())
          << "there is no array for the argument \"" << input->attrs.name << "\"";
      arrays.push_back(in_args[arg_top++]);
    }
    CHECK(!arrays.back().is_none())
        << "the array of input \"" << input->attrs.name << "\" is empty";
  }
  return arrays;
}

/*! \brief The gradients that the caller asks for. */
struct Gradients {
  /*! \brief The arguments that they belong to, and the element types of these. */
  std::vector<NodePtr> arguments;
  // Types are those of the arguments, and InferEntries uses them as the types of the gradient
  // entries.
  std::vector<int> dtypes;
  /*! \brief Where they go. */
  std::vector<std::pair<OpReqType, NDArray>> targets;
};

// The requests drive the loop, so arguments beyond the end of a shorter grad_reqs get no gradient.
// The index into in_args has no check of its own: InputArrays must have run before, as it makes
// sure that there is an array for each argument.
Gradients ListGradients(const Symbol& symbol, const std::vector<NDArray>& in_args,
                        const std::vector<NDArray>& arg_grads, const Requests& grad_reqs) {
  const std::vector<NodePtr> arguments = symbol.ListInputs(Symbol::kReadOnlyInputs);
  Gradients gradients;
  for (size_t i = 0; i < grad_reqs.size(); ++i) {
    if (grad_reqs[i] == kNullOp) continue;
    CHECK_LT(i, arguments.size()) << "a gradient is requested for an argument that does not exist";
    const std::string& name = arguments[i]->attrs.name;
    CHECK_LE(grad_reqs[i], kAddTo) << "unknown request for the gradient of \"" << name << "\"";
    CHECK(i < arg_grads.size() && !arg_grads[i].is_none())
        << "the array for the gradient of \"" << name << "\" is empty";
    CHECK_EQ(arg_grads[i].shape(), in_args[i].shape())
        << "the array for the gradient of \"" << name << "\" has another shape than the argument";
    // The three lists grow together, so position i in each means the same gradient. It is not the
    // argument's position: if only arguments 0 and 2 have a request, argument 2 is at position 1.
    // The extra outputs of the graph are matched to the targets by this position too.
    gradients.arguments.push_back(arguments[i]);
    gradients.dtypes.push_back(in_args[i].dtype());
    // To kernels, "in place" is a promise about memory that a caller cannot make.
    gradients.targets.emplace_back(grad_reqs[i] == kWriteInplace ? kWriteTo : grad_reqs[i],
                                   arg_grads[i]);
  }
  return gradients;
}

/*! \brief Checks that a graph without device groups has all its arrays on one device. */
void CheckContexts(const Context& default_ctx, const std::vector<NDArray>& in_args,
                   const Gradients& gradients) {
  // Needed because the constructor then gives default_ctx to all nodes without another look at the
  // arrays, so an array elsewhere would reach kernels of the wrong device.
  const auto check = [&](const NDArray& array, const char* name, const char* all) {
    CHECK(array.ctx() == default_ctx)
        << name << " array is in " << array.ctx() << " while binding with ctx=" << default_ctx
        << ". All " << all << " must be in global context (" << default_ctx
        << ") unless group2ctx is specified for cross-device graph.";
  };
  for (const NDArray& array : in_args) {
    // There may be more arrays than arguments.
    if (!array.is_none()) check(array, "Input", "arguments");
  }
  for (const auto& target : gradients.targets) check(target.second, "Gradient", "gradients");
}

/*!
 * \brief Gives each node a device: that of its group, of its array or of its neighbours.
 *
 * Where a value goes from one device to another, the graph gets a node that copies it.
 */
std::vector<Context> AssignContext(const std::map<std::string, Context>& group2ctx,
                                   const std::vector<NDArray>& inputs, const Gradients& gradients,
                                   size_t num_outputs, Graph* graph) {
  std::vector<Context> devices;
  // Turns a context into a small number, its position in devices, and adds it when first seen.
  // With groups on cpu(0) and gpu(0), these become 0 and 1, and an input on gpu(0) gets 1 again.
  // devices turns the numbers back into contexts at the end.
  const auto number_of = [&](const Context& ctx) {
    const auto found = std::find(devices.begin(), devices.end(), ctx);
    const int number = static_cast<int>(found - devices.begin());
    if (found == devices.end()) devices.push_back(ctx);
    return number;
  };
  std::unordered_map<std::string, int> group2device;
  for (const auto& [group, ctx] : group2ctx) group2device[group] = number_of(ctx);

  const IndexedGraph& idx = graph->indexed_graph();
  // -1 marks a node whose device is still open. Inputs and gradients are pinned to where the
  // caller's arrays are, and PlaceDevice settles the rest.
  std::vector<int> device(idx.num_nodes(), -1);
  for (size_t i = 0; i < inputs.size(); ++i) {
    device[idx.input_nodes()[i]] = number_of(inputs[i].ctx());
  }
  for (size_t i = 0; i < gradients.targets.size(); ++i) {
    // Gradient i is output num_outputs + i of the graph, since the symbol's own outputs come
    // first. The rest of the binding relies on this order as well.
    const uint32_t nid = idx.output_entries()[num_outputs + i].node_id;
    const int devid = number_of(gradients.targets[i].second.ctx());
    // One node may give several gradients, or be an input that already has a device. It runs in
    // one place, so all the arrays involved must agree.
    if (device[nid] != -1) {
      CHECK_EQ(device[nid], devid) << "device of same output not equal to each other";
    }
    device[nid] = devid;
  }
  graph->SetAttr("device", std::move(device));
  *graph = zorbel::pass::PlaceDevice(std::move(*graph), HiddenAttr("ctx_group"),
                                     std::move(group2device), "_CrossDeviceCopy");
  // Read back from the graph that the pass returns, as inserted copy nodes change the number of
  // nodes and their ids. The result is indexed by the new ids; idx and the vector built above
  // belong to the graph before the pass and must not be used with them.
  std::vector<Context> node_ctx;
  for (int number : graph->GetAttr<std::vector<int>>("device")) node_ctx.push_back(devices[number]);
  return node_ctx;
}

Shapes ShapesOf(const std::vector<NDArray>& arrays) {
  Shapes shapes;
  for (const NDArray& array : arrays) shapes.push_back(array.shape());
  return shapes;
}

/*! \brief Refuses arrays whose shapes operators have overwritten instead of refusing them. */
void CheckShapes(const Symbol& symbol, const std::vector<NDArray>& inputs) {
  Graph graph;
  // Infers over the symbol alone, without gradients. The pass gets a copy of the shapes, so that
  // what it makes of them can be compared with the arrays, which still have their own.
  graph.outputs = symbol.outputs;
  graph = zorbel::pass::InferShape(std::move(graph), ShapesOf(inputs), "__shape__");
  const IndexedGraph& idx = graph.indexed_graph();
  const auto& inferred = graph.GetAttr<Shapes>("shape");
  for (size_t i = 0; i < inputs.size(); ++i) {
    const uint32_t nid = idx.input_nodes()[i];
    const TShape& shape = inferred[idx.entry_id(nid, 0)];
    // Zero dimensions mean that the shape is unknown, which is no contradiction. Otherwise the
    // match must be exact: an array of shape (2, 3) is refused where inference arrives at (3, 2),
    // even though both have six elements.
    CHECK(shape.ndim() == 0 || shape == inputs[i].shape())
        << "the array of input \"" << idx[nid].source_node->attrs.name << "\" has shape "
        << inputs[i].shape() << " instead of " << shape;
  }
}

/*! \brief Infers the shape and type of every entry from the caller's arrays. */
void InferEntries(const std::vector<NDArray>& inputs, const Gradients& gradients,
                  size_t num_outputs, Graph* graph) {
  // Nothing tells the shape and type of a gradient that is 0 but the argument.
  const IndexedGraph& idx = graph->indexed_graph();
  // An empty shape and the type -1 stand for "unknown". The entries of the gradients are filled in
  // before the passes run, so that inference starts from them and works out the others.
  Shapes shapes(idx.num_node_entries());
  std::vector<int> types(idx.num_node_entries(), -1);
  for (size_t i = 0; i < gradients.targets.size(); ++i) {
    const uint32_t eid = idx.entry_id(idx.output_entries()[num_outputs + i]);
    shapes[eid] = gradients.targets[i].second.shape();
    types[eid] = gradients.dtypes[i];
  }
  graph->SetAttr("shape", std::move(shapes));
  graph->SetAttr("dtype", std::move(types));
  std::vector<int> input_types;
  for (const NDArray& array : inputs) input_types.push_back(array.dtype());
  *graph = zorbel::pass::InferShape(std::move(*graph), ShapesOf(inputs), "__shape__");
  *graph = zorbel::pass::InferType(std::move(*graph), std::move(input_types), "__dtype__");
}

/*! \brief Plans which outputs of nodes share memory; the gradients have the caller's. */
MemoryPlan PlanMemory(size_t num_outputs, Graph* graph) {
  const IndexedGraph& idx = graph->indexed_graph();
  // Entries of gradients are marked as external, so that the planner assigns them no block of its
  // own. They get the caller's arrays later, in the constructor.
  std::vector<int> storage(idx.num_node_entries(), zorbel::kUnassignedStorage);
  for (size_t i = num_outputs; i < idx.output_entries().size(); ++i) {
    storage[idx.entry_id(idx.output_entries()[i])] = zorbel::kExternalStorage;
  }
  graph->SetAttr("storage", std::move(storage));
  *graph = zorbel::ApplyPass(std::move(*graph), "PlanMemory");
  MemoryPlan plan;
  plan.storage_id = graph->MoveCopyAttr<std::vector<int>>("storage_id");
  plan.inplace_index = graph->MoveCopyAttr<std::vector<int>>("storage_inplace_index");
  // Comes after both lists are in the plan, since it is handed the plan as a whole. ListRequests
  // lets its is_addto marks go before the in-place ones.
  DetectInplaceAddTo(graph->indexed_graph(), &plan);
  return plan;
}

/*!
 * \brief Makes an array for each variable that brings in the gradient of an output.
 * \return The arrays by output; none where the graph does not need the gradient.
 */
std::vector<NDArray> MakeHeadGradients(const Graph& graph, const std::vector<NodePtr>& head_grads,
                                       const std::vector<Context>& node_ctx,
                                       std::vector<NDArray>* data_entry) {
  const IndexedGraph& idx = graph.indexed_graph();
  const auto& shapes = graph.GetAttr<Shapes>("shape");
  const auto& types = graph.GetAttr<std::vector<int>>("dtype");
  // Starts with an empty array for each output. A slot is filled only if the variable of that
  // output is among the inputs of the graph, which is found by comparing node pointers and not
  // names.
  std::vector<NDArray> arrays(head_grads.size());
  for (uint32_t nid : idx.input_nodes()) {
    const auto is_node = [&](const NodePtr& node) { return node.get() == idx[nid].source_node; };
    const auto found = std::find_if(head_grads.begin(), head_grads.end(), is_node);
    if (found == head_grads.end()) continue;
    const uint32_t eid = idx.entry_id(nid, 0);
    const size_t output = found - head_grads.begin();
    // An array cannot be made without both, and this variable has no array from the caller that
    // could supply them.
    CHECK(shapes[eid].ndim() != 0U && types[eid] != -1)
        << "the shape or type of output " << output << " is not known";
    // Both places refer to the same array, so whatever is put into arrays[output] is what the
    // backward nodes read. Having an array already also keeps InitDataEntryMemory from giving this
    // entry a part of a block.
    arrays[output] = (*data_entry)[eid] =
        NDArray(shapes[eid], node_ctx[nid], types[eid], engine::OldValue::kNever);
  }
  return arrays;
}

/*! \brief The memory that a block must offer. */
struct BlockSize {
  // Stays at its default until an entry with a size above zero, or an empty one before it, sets
  // it.
  Context ctx;
  size_t bytes = 0;
};

/*!
 * \brief Makes blocks of memory, or takes them from a pool where it has one that is large enough.
 *
 * The pool keeps what it lends, and gets the new blocks. It lends none in which an entry lies
 * already, since an output of one executor may be an argument of another.
 */
std::vector<NDArray> MakeBlocks(const std::vector<BlockSize>& sizes,
                                const std::vector<NDArray>& entries, std::vector<NDArray>* pool) {
  // Sorted by size in bytes, so that lower_bound leads to the smallest block that is large enough.
  // Without a pool it stays empty and every block is new.
  std::multimap<size_t, NDArray> candidates;
  if (pool != nullptr) {
    std::unordered_set<engine::Var*> taken;
    for (const NDArray& entry : entries) {
      // Blocks are recognized by their engine variable, which an array lying in a block shares
      // with it.
      if (!entry.is_none()) taken.insert(entry.var());
    }
    for (const NDArray& block : *pool) {
      if (taken.count(block.var()) != 0) continue;
      candidates.emplace(block.shape().SizeInBytes(vexil::vexil_sizeof(block.dtype())), block);
    }
  }
  // Large requests choose first. If the pool has one block of 400 bytes and the requests are 100
  // and 400, the larger one takes it and 100 bytes are new. The other way round, the small request
  // would occupy it and 400 bytes would be new.
  std::vector<size_t> largest_first(sizes.size());
  std::iota(largest_first.begin(), largest_first.end(), 0);
  std::stable_sort(largest_first.begin(), largest_first.end(),
                   [&](size_t a, size_t b) { return sizes[a].bytes > sizes[b].bytes; });
  std::vector<NDArray> blocks(sizes.size());
  for (size_t i : largest_first) {
    const auto& [ctx, bytes] = sizes[i];
    // Goes up from the smallest sufficient size to the first block on the right device. Blocks of
    // other devices are passed over but stay available to later requests.
    const auto found =
        std::find_if(candidates.lower_bound(bytes), candidates.end(),
                     [&, ctx = ctx](const auto& block) { return block.second.ctx() == ctx; });
    if (found != candidates.end()) {
      blocks[i] = found->second;
      // A block serves one storage id per binding. The planner keeps ids apart whose contents may
      // be needed at the same time, so lending a block twice would let one overwrite the other.
      candidates.erase(found);
      continue;
    }
    // Rounds up to whole words of 4 bytes: 10 bytes give 2 + 1 = 3 words, and 12 bytes give
    // exactly 3. The check keeps the count within the 32 bits that it is cast to below.
    const size_t nword = bytes / 4 + (bytes % 4 != 0);
    CHECK(nword <= std::numeric_limits<uint32_t>::max());
    blocks[i] = NDArray(TShape{static_cast<uint32_t>(nword)}, ctx, vexil::kFloat32,
                        engine::OldValue::kNever);
    if (pool != nullptr) pool->push_back(blocks[i]);
  }
  return blocks;
}

/*! \brief Gives every entry that has no array yet its part of a block, and returns the blocks. */
std::vector<NDArray> InitDataEntryMemory(const Graph& graph, const MemoryPlan& plan,
                                         const std::vector<Context>& node_ctx,
                                         std::vector<NDArray>* shared_pool,
                                         std::vector<NDArray>* data_entry) {
  const IndexedGraph& idx = graph.indexed_graph();
  const auto& shapes = graph.GetAttr<Shapes>("shape");
  const auto& types = graph.GetAttr<std::vector<int>>("dtype");
  // Two passes are needed: the first finds how large each block must be over all its entries, and
  // only then can the second cut the entries out of the blocks.
  std::vector<BlockSize> sizes;
  for (uint32_t nid = 0; nid < idx.num_nodes(); ++nid) {
    for (uint32_t i = 0; i < idx[nid].source_node->num_outputs(); ++i) {
      const uint32_t eid = idx.entry_id(nid, i);
      // Entries with arrays are those of the caller and the head gradients. They must be in place
      // before this call, and their storage ids are not looked at, as these may be negative.
      if (!(*data_entry)[eid].is_none()) continue;
      const size_t bytes = shapes[eid].SizeInBytes(vexil::vexil_sizeof(types[eid]));
      const int storage_id = plan.storage_id[eid];
      CHECK(storage_id >= 0) << "Do not support runtime shape op yet";
      // Ids may turn up in any order, so the list grows to the highest one seen so far.
      if (sizes.size() <= static_cast<size_t>(storage_id)) sizes.resize(storage_id + 1);
      BlockSize& size = sizes[storage_id];
      // The first entry that is not empty settles the device. This relies on the plan not sharing
      // one storage id between devices.
      if (size.bytes == 0) size.ctx = node_ctx[nid];
      // The block must hold its largest entry: entries of 40, 100 and 60 bytes with the same id
      // need 100 bytes.
      size.bytes = std::max(size.bytes, bytes);
    }
  }
  std::vector<NDArray> blocks = MakeBlocks(sizes, *data_entry, shared_pool);
  for (size_t eid = 0; eid < data_entry->size(); ++eid) {
    NDArray& entry = (*data_entry)[eid];
    // Entries with the same storage id lie in the same block and share its variable, which is how
    // the engine keeps operations in order that reuse memory.
    if (entry.is_none()) entry = blocks[plan.storage_id[eid]].AsArray(shapes[eid], types[eid]);
  }
  return blocks;
}

/*! \brief What each node is to do with each of its outputs. */
Requests ListRequests(const IndexedGraph& idx, const MemoryPlan& plan, const Gradients& gradients,
                      size_t num_outputs) {
  static const auto& is_backward = Op::GetAttr<zorbel::TIsBackward>("TIsBackward");
  // Plain writing is the default; the loop below replaces it where the plan says more. The order
  // of the tests matters, as an entry marked for adding must not be treated as in place, which
  // would drop what is already there.
  Requests req(idx.num_node_entries(), kWriteTo);
  for (uint32_t nid = 0; nid < idx.num_nodes(); ++nid) {
    const zorbel::Node& node = *idx[nid].source_node;
    for (uint32_t i = 0; i < node.num_outputs(); ++i) {
      const uint32_t eid = idx.entry_id(nid, i);
      if (plan.is_addto[eid]) {
        req[eid] = kAddTo;
      } else if (plan.inplace_index[eid] >= 0) {
        req[eid] = kWriteInplace;
      } else if (plan.inplace_index[eid] == zorbel::kNeverRead &&
                 is_backward.get(node.attrs.op, false)) {
        // Only operators that compute gradients are ready to leave one out.
        req[eid] = kNullOp;
      }
    }
  }
  // Comes after the loop because the caller's request overrides what the plan gave the entry.
  // Where an old-style layer says that it has no gradient for an output, nothing is requested of
  // it.
  for (size_t i = 0; i < gradients.targets.size(); ++i) {
    const IndexedGraph::NodeEntry& entry = idx.output_entries()[num_outputs + i];
    const OperatorProperty* layer = op::FindOpProperty(idx[entry.node_id].source_node->attrs);
    const bool is_left_alone = layer != nullptr && !layer->HasGradient(entry.index);
    req[idx.entry_id(entry)] = is_left_alone ? kNullOp : gradients.targets[i].first;
  }
  return req;
}

/*! \brief An operation that runs nodes one after the other. An asynchronous one must be alone. */
engine::Opr* NewOpr(std::vector<std::shared_ptr<OpExecutor>> execs,
                    const std::vector<engine::Var*>& read, const std::vector<engine::Var*>& write) {
  // The function shares ownership of the executors, so they live at least as long as the
  // operation. It looks at the type of the first one alone, so execs must not be empty, and
  // InitOpSegs must keep asynchronous nodes out of longer segments.
  return Engine::Get()->NewOperator(
      [execs = std::move(execs)](RunContext run_ctx, engine::CallbackOnComplete on_complete) {
        // An operator that finishes later reports it itself.
        const bool is_async = execs[0]->exec_type == kExecAsync;
        // Must be set before Run, since the operator may finish and report while Run is still
        // going.
        if (is_async) execs[0]->op_ctx.async_on_complete = on_complete;
        for (const std::shared_ptr<OpExecutor>& exec : execs) exec->Run(run_ctx);
        if (!is_async) on_complete();
      },
      read, write);
}

}  // namespace

GraphExecutor::GraphExecutor(const Symbol& symbol, const Context& default_ctx,
                             const std::map<std::string, Context>& group2ctx,
                             const std::vector<NDArray>& in_args,
                             const std::vector<NDArray>& arg_grads, const Requests& grad_reqs,
                             const std::vector<NDArray>& aux_states,
                             GraphExecutor* shared_executor) {
  // The order of the checks counts: ListGradients indexes in_args without a check of its own, and
  // relies on this call having refused a list that is too short.
  const std::vector<NDArray> inputs = InputArrays(symbol, in_args, aux_states);
  CheckShapes(symbol, inputs);
  const Gradients gradients = ListGradients(symbol, in_args, arg_grads, grad_reqs);
  const size_t num_outputs = symbol.outputs.size();
  std::vector<NodePtr> head_grads;
  // Appends one output for each entry of gradients.arguments, in that order, and lists the
  // variables that bring in the gradients of the outputs. Without requested gradients, the outputs
  // are those of the symbol.
  graph_ = AddGradients(symbol, gradients.arguments, &head_grads);
  std::vector<Context> node_ctx;
  if (group2ctx.empty()) {
    CheckContexts(default_ctx, in_args, gradients);
    node_ctx.assign(graph_.indexed_graph().num_nodes(), default_ctx);
  } else {
    node_ctx = AssignContext(group2ctx, inputs, gradients, num_outputs, &graph_);
  }
  InferEntries(inputs, gradients, num_outputs, &graph_);
  // Needs the shapes and types that InferEntries leaves in the graph, as the planner works with
  // the sizes of entries.
  const MemoryPlan plan = PlanMemory(num_outputs, &graph_);

  // From here on the graph does not change, and neither does the array of any entry.
  const IndexedGraph& idx = graph_.indexed_graph();
  // All entries start without an array. Inputs, requested gradients and head gradients are filled
  // in first; InitDataEntryMemory then gives memory to whatever is still empty, so it has to come
  // last.
  std::vector<NDArray> data_entry(idx.num_node_entries());
  for (size_t i = 0; i < inputs.size(); ++i) {
    data_entry[idx.entry_id(idx.input_nodes()[i], 0)] = inputs[i];
  }
  for (size_t i = 0; i < gradients.targets.size(); ++i) {
    // The node that computes the gradient writes straight into the caller's array, without a copy
    // afterwards.
    data_entry[idx.entry_id(idx.output_entries()[num_outputs + i])] = gradients.targets[i].second;
  }
  head_grad_arrays_ = MakeHeadGradients(graph_, head_grads, node_ctx, &data_entry);
  // Holds the blocks of this executor, which a later one may borrow. With a shared executor,
  // blocks come from its pool where possible, and new ones are added to that pool too.
  data_pool_ = InitDataEntryMemory(
      graph_, plan, node_ctx, shared_executor == nullptr ? nullptr : &shared_executor->data_pool_,
      &data_entry);
  for (size_t i = 0; i < num_outputs; ++i) {
    const IndexedGraph::NodeEntry& output = idx.output_entries()[i];
    output_arrays_.push_back(data_entry[idx.entry_id(output)]);
    // One past the last node that gives an output: with outputs from nodes 4 and 7 it becomes 8.
    // Nodes from there on count as the backward pass, which relies on the graph listing them after
    // the forward ones.
    forward_node_count_ = std::max<size_t>(forward_node_count_, output.node_id + 1);
  }

  const Requests requests = ListRequests(idx, plan, gradients, num_outputs);
  OpExecutorFactory factory;
  op_nodes_.resize(idx.num_nodes());
  for (uint32_t nid = 0; nid < idx.num_nodes(); ++nid) {
    const zorbel::Node& node = *idx[nid].source_node;
    // These nodes keep a null exec, which is how the code below recognizes that there is nothing
    // to run.
    if (node.is_variable() || plan.is_skipped[nid]) continue;
    OpNode& opnode = op_nodes_[nid];
    opnode.ctx = node_ctx[nid];
    opnode.exec = std::make_shared<OpExecutor>();
    OpExecutor& exec = *opnode.exec;
    for (const auto& input : idx[nid].inputs) {
      exec.in_array.push_back(data_entry[idx.entry_id(input)]);
    }
    for (uint32_t i = 0; i < node.num_outputs(); ++i) {
      const uint32_t eid = idx.entry_id(nid, i);
      exec.out_array.push_back(data_entry[eid]);
      exec.req.push_back(requests[eid]);
    }
    const bool in_backward_pass = nid >= forward_node_count_;
    exec.op_ctx.is_train = opnode.is_train = in_backward_pass;
    // Has to come before ListVariables, which reads the resources requested in op_ctx. NewOpr
    // comes last, as it takes the finished lists of variables.
    factory.Attach(node, opnode.ctx, in_backward_pass, &exec);
    ListVariables(nid);
    opnode.cached_opr.reset(NewOpr({opnode.exec}, opnode.read_vars, opnode.write_vars));
  }
  InitOpSegs();
}

void GraphExecutor::ListVariables(uint32_t nid) {
  const IndexedGraph& idx = graph_.indexed_graph();
  const zorbel::Node& node = *idx[nid].source_node;
  const OpExecutor& exec = *op_nodes_[nid].exec;
  std::vector<engine::Var*>&read = op_nodes_[nid].read_vars, &write = op_nodes_[nid].write_vars;
  // Fills read in the order of the inputs, so that read[i] is the variable of input i when the
  // next line looks up the mutated ones. Nothing may be pushed to read before that.
  for (const NDArray& array : exec.in_array) read.push_back(array.var());
  for (uint32_t i : node.mutated_inputs()) write.push_back(read[i]);
  // Resources count as written, so two operations that use the same one do not overlap.
  for (const Resource& resource : exec.op_ctx.requested) write.push_back(resource.var);
  for (size_t i = 0; i < exec.out_array.size(); ++i) {
    engine::Var* const var = exec.out_array[i].var();
    const auto lies_there = [var](const NDArray& input) { return input.var() == var; };
    // An output may share memory with an input only if the plan made it in place. This happens,
    // for instance, if the caller passes one array both as an argument and as its gradient, and
    // the node reads the argument.
    if (exec.req[i] != kWriteInplace &&
        std::any_of(exec.in_array.begin(), exec.in_array.end(), lies_there)) {
      LOG(FATAL) << "var duplication happens for op " << node.attrs.name
                 << ", which would write a gradient into an array that it reads";
    }
    write.push_back(var);
    // Adding needs the old content, so the node also depends on whoever wrote it last.
    if (exec.req[i] == kAddTo) read.push_back(var);
  }
  // Outputs in the same block bring in the same variable twice. The binary search below needs the
  // sorted order as well.
  SortUnique(&write);
  // What a node depends on ends first, even if the node reads none of its outputs.
  for (uint32_t dependency : idx[nid].control_deps) {
    // Dependencies have lower ids, so their executors exist by now, unless there is nothing to
    // run. Reading the variable of the first output makes the engine wait for the other node; if
    // this node writes that variable, it waits anyway.
    const OpExecutor* const other = op_nodes_[dependency].exec.get();
    if (other == nullptr || other->out_array.empty()) continue;
    engine::Var* const var = other->out_array[0].var();
    if (!std::binary_search(write.begin(), write.end(), var)) read.push_back(var);
  }
}

void GraphExecutor::InitOpSegs() {
  const IndexedGraph& idx = graph_.indexed_graph();
  segments_.resize(idx.num_nodes());
  // With no node behind the last output there is no backward pass, so no gradient was asked for.
  const bool is_inference = forward_node_count_ == idx.num_nodes() &&
                            kestro::GetEnv("QUORVEL_EXEC_BULK_EXEC_INFERENCE", true);
  if (!is_inference && kestro::GetEnv("QUORVEL_EXEC_BULK_EXEC_TRAIN", 1) == 0) return;
  // A negative value sets no bound.
  const auto bound = static_cast<size_t>(
      is_inference ? -1 : kestro::GetEnv("QUORVEL_EXEC_BULK_EXEC_MAX_NODE_TRAIN", 15));
  std::vector<bool> gives_gradient(idx.num_nodes());
  // The outputs behind those of the symbol are the gradients.
  for (size_t i = output_arrays_.size(); i < idx.output_entries().size(); ++i) {
    gives_gradient[idx.output_entries()[i].node_id] = true;
  }

  size_t begin = 0;
  bool goes_on = false;
  for (size_t n = 0; n < op_nodes_.size(); ++n) {
    // A segment waits for all that it reads. In training, each argument may be updated just now.
    const bool is_argument = n < forward_node_count_ && idx[n].source_node->is_variable();
    // Forward and backward nodes never share a segment, so that each pass can run by itself.
    if (n == forward_node_count_ || (is_argument && !is_inference)) goes_on = false;
    const OpNode& opnode = op_nodes_[n];
    if (opnode.exec == nullptr) continue;
    const bool is_sync = opnode.exec->exec_type == kExecSync;
    // The distance counts node numbers, including nodes with nothing to run. With a bound of 15
    // and a segment from node 0, node 15 still joins (15 - 0 is not above 15) and node 16 starts
    // the next. An asynchronous node starts its own segment, and goes_on ends that at once.
    if (!goes_on || !is_sync || n - begin > bound || opnode.ctx != op_nodes_[begin].ctx) begin = n;
    segments_[begin].node_end = n + 1;
    // Whoever waits for a gradient gets it as soon as it is there.
    goes_on = is_sync && !gives_gradient[n];
  }
  for (size_t n = 0; n < segments_.size(); ++n) {
    // A segment of a single node needs no operation of its own, as the node has cached_opr
    // already.
    if (segments_[n].node_end > n + 1) CreateCachedSegOpr(n);
  }
}

void GraphExecutor::CreateCachedSegOpr(size_t begin) {
  Segment& segment = segments_[begin];
  std::vector<std::shared_ptr<OpExecutor>> execs;
  std::vector<engine::Var*> read;
  std::unordered_set<engine::Var*> written;
  // Goes in order, so that written holds what the earlier nodes have produced. If A writes v and B
  // reads v and w, B adds only w to the reads. A variable that is read first and written later
  // ends up in both lists.
  for (size_t n = begin; n < segment.node_end; ++n) {
    const OpNode& opnode = op_nodes_[n];
    if (opnode.exec == nullptr) continue;
    execs.push_back(opnode.exec);
    // What the segment has written itself by then, it does not need from others.
    for (engine::Var* var : opnode.read_vars) {
      if (written.count(var) == 0) read.push_back(var);
    }
    written.insert(opnode.write_vars.begin(), opnode.write_vars.end());
  }
  // Taking the writes from a set leaves each variable in the list once, however many nodes write
  // it.
  segment.opr.reset(NewOpr(std::move(execs), read, {written.begin(), written.end()}));
}

}  // namespace exec
}  // namespace quorvel
