/*
 * Turns a graph node and its arrays into a runner whose function needs nothing but an operator
 * context. Make collects the resources, takes blobs from the arrays and binds a layer's forward
 * step, a layer's backward step or a plain compute function. The forward and backward steps of a
 * layer share one operator object through layers_, so a forward node has to be made before its
 * backward node, by the same factory.
 */
#include "executor/node_runner.h"

#include <zorbel/op.h>

#include <algorithm>
#include <utility>

#include "zorbel/bridge.h"

namespace quorvel {
namespace exec {
namespace {

using Function = std::function<void(const OpContext&)>;

std::vector<TBlob> Blobs(const std::vector<NDArray>& arrays) {
  std::vector<TBlob> blobs;
  for (const NDArray& array : arrays) blobs.push_back(array.data());
  return blobs;
}

/*! \brief Moves the auxiliary states out of the inputs of a layer. */
std::vector<TBlob> TakeStates(const zorbel::Node& node, std::vector<TBlob>* inputs) {
  // These positions count all inputs, so they hold only for a list from which nothing has been
  // taken yet.
  const std::vector<uint32_t> positions = node.mutated_inputs();
  std::vector<TBlob> states, others;
  for (size_t i = 0; i < inputs->size(); ++i) {
    const bool is_state = std::find(positions.begin(), positions.end(), i) != positions.end();
    (is_state ? states : others).push_back((*inputs)[i]);
  }
  *inputs = std::move(others);
  // Both lists keep their order: if position 2 of the inputs a, b, c is mutated, c is returned and
  // a, b remain.
  return states;
}

Function LayerForward(const zorbel::Node& node, std::shared_ptr<Operator> layer,
                      std::vector<TBlob> inputs, std::vector<TBlob> outputs,
                      std::vector<OpReqType> req) {
  std::vector<TBlob> states = TakeStates(node, &inputs);
  // The closure holds copies of the blob lists and a share of the layer, so it stays usable after
  // the factory is gone.
  return [=](const OpContext& ctx) { layer->Forward(ctx, inputs, req, outputs, states); };
}

/*! \brief Gives each blob that the layer reads its place, and leaves the others empty. */
Function LayerBackward(const zorbel::Node& node, std::shared_ptr<Operator> layer,
                       std::vector<TBlob> inputs, std::vector<TBlob> in_grad,
                       std::vector<OpReqType> req) {
  const OperatorProperty& prop = op::OpPropGetOpProperty(node.attrs);
  // The states go first, since the count that is compared with the places below does not include
  // them.
  std::vector<TBlob> states = TakeStates(node, &inputs);
  // Gradients come in for visible outputs only, whereas the output data has room for hidden ones
  // too.
  std::vector<TBlob> out_grad(prop.NumVisibleOutputs()), in_data(prop.ListArguments().size()),
      out_data(prop.NumOutputs());
  CHECK_EQ(in_grad.size(), in_data.size());
  const auto addresses = [](std::vector<TBlob>* blobs) {
    std::vector<TBlob*> result;
    for (TBlob& blob : *blobs) result.push_back(&blob);
    return result;
  };
  // The property picks from these addresses the blobs that its backward step reads, in the order
  // in which the node lists its inputs.
  const std::vector<TBlob*> places =
      prop.BackwardInputs(addresses(&out_grad), addresses(&in_data), addresses(&out_data));
  CHECK_EQ(inputs.size(), places.size());
  // If the places are those of out_grad[0] and in_data[1], the first input goes to the one and the
  // second to the other, and in_data[0] stays empty. The places point into the local lists, so
  // they must be filled before the closure copies these.
  for (size_t i = 0; i < inputs.size(); ++i) *places[i] = inputs[i];
  return [=](const OpContext& ctx) {
    layer->Backward(ctx, out_grad, in_data, out_data, req, in_grad, states);
  };
}

}  // namespace

std::vector<Resource> RunnerFactory::RequestResources(const zorbel::NodeAttrs& attrs, Context ctx) {
  static const auto& resource_request = zorbel::Op::GetAttr<FResourceRequest>("FResourceRequest");
  std::vector<Resource> resources;
  if (!resource_request.count(attrs.op)) return resources;
  for (const ResourceRequest& req : resource_request[attrs.op](attrs)) {
    // Temporary space is requested once per context and then reused. Two nodes of one context that
    // each want it get the same resource, whereas any other kind is requested anew each time. The
    // result keeps one resource per request, in the order of the requests.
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

std::shared_ptr<NodeRunner> RunnerFactory::Make(const zorbel::Node& node, Context ctx,
                                                std::vector<NDArray> in_array,
                                                std::vector<NDArray> out_array,
                                                std::vector<OpReqType> req) {
  static const auto& create_layer = zorbel::Op::GetAttr<FCreateLayerOp>("FCreateLayerOp");
  static const auto& is_layer_backward =
      zorbel::Op::GetAttr<TIsLayerOpBackward>("TIsLayerOpBackward");
  static const auto& fcompute = zorbel::Op::GetAttr<FCompute>("FCompute<cpu>");
  const zorbel::Op* op = node.attrs.op;

  auto runner = std::make_shared<NodeRunner>();
  runner->op_ctx.requested = RequestResources(node.attrs, ctx);
  // The blobs are taken while the arrays are still here; these move into the runner at the end.
  std::vector<TBlob> inputs = Blobs(in_array), outputs = Blobs(out_array);
  if (create_layer.count(op)) {
    std::vector<TShape> shapes;
    std::vector<int> types;
    for (const NDArray& array : in_array) {
      shapes.push_back(array.shape());
      types.push_back(array.dtype());
    }
    // The key is the address of the node, so a backward node finds the layer only if its
    // dependency is this very object.
    std::shared_ptr<Operator>& layer = layers_[&node];
    layer.reset(create_layer[op](node.attrs, ctx, shapes, types));
    runner->exec_type = layer->exec_type();
    runner->fn = LayerForward(node, layer, std::move(inputs), std::move(outputs), std::move(req));
  } else if (is_layer_backward.get(op, false)) {
    // The first control dependency of a backward node is taken to be the forward node of its
    // layer.
    CHECK_GE(node.control_deps.size(), 1U);
    const auto layer = layers_.find(node.control_deps[0].get());
    CHECK(layer != layers_.end()) << "node \"" << node.attrs.name << "\" does not follow its layer";
    runner->exec_type = layer->second->exec_type();
    runner->fn =
        LayerBackward(node, layer->second, std::move(inputs), std::move(outputs), std::move(req));
  } else {
    CHECK(fcompute.count(op)) << "FCompute not registered " << op->name;
    runner->fn = [fn = fcompute[op], attrs = node.attrs, inputs = std::move(inputs),
                  req = std::move(req), outputs = std::move(outputs)](const OpContext& op_ctx) {
      fn(attrs, op_ctx, inputs, req, outputs);
    };
  }
  // The arrays can be moved only now, as their shapes and types were read above to create the
  // layer.
  runner->in_array = std::move(in_array);
  runner->out_array = std::move(out_array);
  return runner;
}

}  // namespace exec
}  // namespace quorvel
