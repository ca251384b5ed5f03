#include "executor/gradient_graph.h"

#include <kestro/parameter.h>
#include <quorvel/op_attr_types.h>
#include <zorbel/op.h>
#include <zorbel/pass_functions.h>

#include <algorithm>
#include <string>
#include <unordered_set>
#include <utility>

#include "operator/common/hidden_keys.h"
#include "operator/tensor/init_op.h"

namespace quorvel {
namespace exec {
namespace {

using zorbel::Node;
using zorbel::NodeEntry;
using zorbel::NodePtr;
using zorbel::Op;

NodeEntry MakeNode(const Op* op, std::string name, std::vector<NodeEntry> inputs) {
  NodePtr node = Node::Create();
  node->attrs.op = op;
  node->attrs.name = std::move(name);
  node->inputs = std::move(inputs);
  return {node, 0, 0};
}

/*! \brief A gradient that is to be computed after the sum that it is added to. */
struct ChainLink {
  NodePtr gradient, sum;
};

/*!
 * \brief Sums the gradients that an output of a node has received.
 *
 * A few are summed by one node. Of many, each is added to the sum of those before it, in a chain
 * whose links DetectInplaceAddTo can replace by writing in place.
 */
NodeEntry AggregateGradient(std::vector<NodeEntry>&& v, std::vector<ChainLink>* links) {
  // A negative value sets no bound.
  static const auto inplace_sum_cap =
      static_cast<size_t>(kestro::GetEnv("QUORVEL_EXEC_INPLACE_GRAD_SUM_CAP", 8));
  static const Op* const ewise_plus_op = Op::Get("_grad_add");
  static const Op* const ewise_sum_op = Op::Get("ElementWiseSum");
  static const Op* const identity_op = Op::Get("identity");
  static const Op* const zeros_op = Op::Get("_zeros");

  const auto is_zero = [](const NodeEntry& entry) { return entry.node->attrs.op == zeros_op; };
  v.erase(std::remove_if(v.begin(), v.end(), is_zero), v.end());
  if (v.size() == 1) return v[0];
  if (v.empty()) {
    NodeEntry zeros = MakeNode(zeros_op, "zeros", {});
    zeros_op->attr_parse_fn(&zeros.node->attrs);
    // The type is that of whatever it is the gradient of.
    kestro::get<op::InitOpParam>(zeros.node->attrs.parsed).dtype = -1;
    return zeros;
  }
  if (v.size() < inplace_sum_cap) {
    NodeEntry sum = MakeNode(ewise_sum_op, "sum_grad", std::move(v));
    sum.node->attrs.dict["num_args"] = std::to_string(sum.node->inputs.size());
    ewise_sum_op->attr_parse_fn(&sum.node->attrs);
    return sum;
  }
  NodeEntry sum = v[0];
  std::unordered_set<const Node*> producers = {v[0].node.get()};
  for (size_t i = 1; i < v.size(); ++i) {
    // Each gradient is computed after the sum that it is added to, unless its node has contributed
    // to that sum already.
    if (producers.insert(v[i].node.get()).second) links->push_back({v[i].node, sum.node});
    sum = MakeNode(ewise_plus_op, "sum_grad_" + std::to_string(i), {sum, v[i]});
  }
  return MakeNode(identity_op, "sum_grad_final", {sum});
}

/*!
 * \brief Orders the links of chains by control dependencies.
 *
 * A sum that nobody reads stays out of the graph: nothing might tell its shape.
 */
void OrderChains(const zorbel::Graph& graph, const std::vector<ChainLink>& links) {
  if (links.empty()) return;
  std::vector<const Node*> needed;
  zorbel::DFSVisit(graph.outputs, [&](const NodePtr& node) { needed.push_back(node.get()); });
  std::sort(needed.begin(), needed.end());
  for (const ChainLink& link : links) {
    if (!std::binary_search(needed.begin(), needed.end(), link.sum.get())) continue;
    link.gradient->control_deps.push_back(link.sum);
  }
}

/*! \brief Whether computing a node again would give another result. */
bool IsRandom(const Node& node) {
  static const auto& request = Op::GetAttr<FResourceRequest>("FResourceRequest");
  if (!request.count(node.attrs.op)) return false;
  const std::vector<ResourceRequest> requests = request[node.attrs.op](node.attrs);
  return std::any_of(requests.begin(), requests.end(), [](const ResourceRequest& req) {
    return req.type == ResourceRequest::kRandom;
  });
}

/*! \brief Whether the backward part computes a node again instead of keeping its outputs. */
bool IsMirrored(const Node& node, bool mirror_by_default) {
  // These cost more time than their outputs are worth in memory.
  static const auto& expensive = *new std::unordered_set<std::string>{
      "Convolution", "FullyConnected", "Concat", "SoftmaxOutput", "CuDNNBatchNorm"};
  if (node.is_variable() || node.attrs.op->name == "Dropout" || IsRandom(node)) return false;
  const std::string key = HiddenAttr("force_mirroring");
  const auto text = node.attrs.dict.find(key);
  if (text != node.attrs.dict.end()) {
    bool is_forced = false;
    kestro::parameter::FieldEntry<bool> field;
    field.Locate(key, &is_forced, is_forced);
    field.Set(&is_forced, text->second);
    if (is_forced) return true;
  }
  return mirror_by_default && !expensive.count(node.attrs.op->name);
}

}  // namespace

zorbel::Graph AddGradients(const zorbel::Symbol& symbol, const std::vector<NodePtr>& variables,
                           std::vector<NodePtr>* head_grads) {
  zorbel::Graph graph;
  graph.outputs = symbol.outputs;
  if (variables.empty()) return graph;

  // The operator gives the new variable the shape and type of the output.
  static const Op* const id_like = Op::Get("_identity_with_attr_like_rhs");
  std::vector<NodeEntry> xs, ys_out_grad;
  for (const NodePtr& variable : variables) xs.push_back({variable, 0, 0});
  for (const NodeEntry& output : symbol.outputs) {
    head_grads->push_back(zorbel::CreateVariableNode(""));
    ys_out_grad.push_back(MakeNode(id_like, "_id", {{head_grads->back(), 0, 0}, output}));
  }
  const bool mirror_by_default = kestro::GetEnv("QUORVEL_BACKWARD_DO_MIRROR", 0) != 0;
  std::vector<ChainLink> links;
  const auto aggregate = [&](std::vector<NodeEntry>&& v) {
    return AggregateGradient(std::move(v), &links);
  };
  const zorbel::Graph gradients =
      zorbel::pass::Gradient(graph, symbol.outputs, xs, std::move(ys_out_grad), aggregate,
                             [=](const Node& node) { return IsMirrored(node, mirror_by_default); });
  CHECK_EQ(gradients.outputs.size(), xs.size());
  graph.outputs.insert(graph.outputs.end(), gradients.outputs.begin(), gradients.outputs.end());
  OrderChains(graph, links);
  return graph;
}

}  // namespace exec
}  // namespace quorvel
