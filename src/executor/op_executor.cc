/*
 * Gives an executor whose arrays and requests are already set the function that does its node's
 * work. Attach collects resources, creates the layer if the operator has one, and asks Computes
 * whether there is anything to compute; if not, the function merely stores zeros. Backward nodes
 * rely on what was recorded for their forward nodes in layers_ and empty_nodes_, so nodes must be
 * attached with the forward ones first.
 */
#include "executor/op_executor.h"

#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>

#include "executor/operator_call.h"
#include "zorbel/bridge.h"

namespace quorvel {
namespace exec {
namespace {

using Function = std::function<void(const OpContext&)>;

Function BindFCompute(FCompute fcompute, const zorbel::NodeAttrs& attrs, const Blobs& inputs,
                      const Blobs& outputs, const Requests& req) {
  // Everything is captured by value, so later changes to the executor's arrays or requests do not
  // reach the function.
  return [=](const OpContext& ctx) { fcompute(attrs, ctx, inputs, req, outputs); };
}

Function BindForward(const zorbel::Node& node, std::shared_ptr<Operator> layer, Blobs inputs,
                     const Blobs& outputs, const Requests& req) {
  // This shortens the inputs, so the layer sees its arguments and its states as separate lists.
  Blobs states = TakeStates(node.mutated_inputs(), &inputs);
  return [=](const OpContext& ctx) { layer->Forward(ctx, inputs, req, outputs, states); };
}

/*! \brief Gives each blob that the layer reads its place, and leaves the others empty. */
Function BindBackward(const zorbel::Node& node, std::shared_ptr<Operator> layer, Blobs inputs,
                      const Blobs& in_grad, const Requests& req) {
  const OperatorProperty& prop = op::OpPropGetOpProperty(node.attrs);
  Blobs states = TakeStates(node.mutated_inputs(), &inputs);
  Blobs out_grad(prop.NumVisibleOutputs()), in_data(prop.ListArguments().size()),
      out_data(prop.NumOutputs());
  // There must be a gradient slot for each argument, even for those whose gradient nobody wants.
  CHECK_EQ(in_grad.size(), in_data.size());
  const auto addresses = [](Blobs* blobs) {
    std::vector<TBlob*> result;
    for (TBlob& blob : *blobs) result.push_back(&blob);
    return result;
  };
  const std::vector<TBlob*> places =
      prop.BackwardInputs(addresses(&out_grad), addresses(&in_data), addresses(&out_data));
  CHECK_EQ(inputs.size(), places.size());
  // Filling the local lists has to precede the closure, which copies them; the addresses in places
  // do not refer to those copies.
  for (size_t i = 0; i < inputs.size(); ++i) *places[i] = inputs[i];
  return [=](const OpContext& ctx) {
    layer->Backward(ctx, out_grad, in_data, out_data, req, in_grad, states);
  };
}

}  // namespace

std::vector<Resource> OpExecutorFactory::RequestResources(const zorbel::NodeAttrs& attrs,
                                                          Context ctx) {
  static const auto& resource_request = zorbel::Op::GetAttr<FResourceRequest>("FResourceRequest");
  std::vector<Resource> resources;
  if (!resource_request.count(attrs.op)) return resources;
  for (const ResourceRequest& req : resource_request[attrs.op](attrs)) {
    // The lookup is repeated for each request, so a node that asks twice for temporary space gets
    // the same resource twice, the second time from the map.
    const auto shared = temp_space_.find(ctx);
    if (req.type == ResourceRequest::kTempSpace && shared != temp_space_.end()) {
      resources.push_back(shared->second);
      continue;
    }
    resources.push_back(ResourceManager::Get()->Request(ctx, req));
    if (req.type == ResourceRequest::kTempSpace) temp_space_.emplace(ctx, resources.back());
  }
  return resources;
}

bool OpExecutorFactory::Computes(const zorbel::Node& node, bool in_backward_pass,
                                 const OpExecutor& exec) {
  static const auto& is_backward = zorbel::Op::GetAttr<zorbel::TIsBackward>("TIsBackward");
  const size_t num_visible = node.num_visible_outputs();
  // A node without visible outputs does not count as empty.
  const bool is_empty = num_visible != 0 && AllEmpty(exec.out_array, num_visible);
  // Recorded for every node that passes through here, since a backward node that comes later asks
  // about its forward node.
  if (is_empty) empty_nodes_.insert(&node);
  // The forward node is looked up as the first control dependency. OrderChains appends the
  // dependencies it adds, so it does not displace one that is already there.
  if (is_backward.get(node.attrs.op, false) && !node.control_deps.empty()) {
    // Whatever else of its arrays is empty, the node whose gradients it computes has accepted.
    return !is_empty && empty_nodes_.count(node.control_deps[0].get()) == 0;
  }
  // Any result but kCompute makes the caller store zeros, unless the input is refused first.
  const Work work = WorkFor(node.attrs, exec.in_array, exec.out_array, num_visible);
  // In the backward pass, that input is a gradient.
  if (work == Work::kFromNothing && !in_backward_pass) RefuseEmptyInput(node.attrs, exec.in_array);
  return work == Work::kCompute;
}

void OpExecutorFactory::Attach(const zorbel::Node& node, Context ctx, bool in_backward_pass,
                               OpExecutor* exec) {
  static const auto& create_layer = zorbel::Op::GetAttr<FCreateLayerOp>("FCreateLayerOp");
  static const auto& is_layer_backward =
      zorbel::Op::GetAttr<TIsLayerOpBackward>("TIsLayerOpBackward");
  static const auto& fcompute = zorbel::Op::GetAttr<FCompute>("FCompute<cpu>");
  const zorbel::Op* op = node.attrs.op;

  // An unnamed node goes by the name of its operator.
  exec->name = node.attrs.name.empty() ? op->name : node.attrs.name;
  exec->op_ctx.requested = RequestResources(node.attrs, ctx);
  const Blobs inputs = BlobsOf(exec->in_array), outputs = BlobsOf(exec->out_array);
  // A layer is made even if it is not to run, since it may refuse its inputs.
  std::shared_ptr<Operator> layer;
  if (create_layer.count(op)) {
    Shapes shapes;
    std::vector<int> types;
    for (const NDArray& array : exec->in_array) {
      shapes.push_back(array.shape());
      types.push_back(array.dtype());
    }
    layer.reset(create_layer[op](node.attrs, ctx, shapes, types));
    // The layer is kept even when its node will only store zeros, so that a backward node can
    // still find it.
    layers_[&node] = layer;
  }
  // This comes before the choice of a function, so a node with nothing to compute needs neither a
  // registered function nor a recorded layer. Its exec_type stays as it was, because only the
  // layer branches set it.
  if (!Computes(node, in_backward_pass, *exec)) {
    exec->fn = BindFCompute(StoreZeros, {}, {}, outputs, exec->req);
  } else if (layer != nullptr) {
    exec->exec_type = layer->exec_type();
    exec->fn = BindForward(node, layer, inputs, outputs, exec->req);
  } else if (is_layer_backward.get(op, false)) {
    CHECK_GE(node.control_deps.size(), 1U);
    const auto forward = layers_.find(node.control_deps[0].get());
    CHECK(forward != layers_.end())
        << "node \"" << node.attrs.name << "\" does not follow its layer";
    // Forward and backward functions hold the same layer object, so whatever the layer keeps from
    // its forward step is there for the backward step.
    layer = forward->second;
    exec->exec_type = layer->exec_type();
    exec->fn = BindBackward(node, layer, inputs, outputs, exec->req);
  } else {
    CHECK(fcompute.count(op)) << "FCompute not registered " << op->name;
    exec->fn = BindFCompute(fcompute[op], node.attrs, inputs, outputs, exec->req);
  }
}

}  // namespace exec
}  // namespace quorvel
