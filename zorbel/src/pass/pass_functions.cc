/*
 * Runs graph passes through plain function calls. A wrapper stores its arguments as attributes of
 * the graph and then runs the pass by its name with ApplyPass, so the attribute names used here
 * must be those that the pass reads. SaveJSON has no arguments to store and takes a string out of
 * the resulting graph instead. The graph is taken by value and moved along, and the caller goes on
 * with what is returned.
 */
#include <zorbel/pass.h>
#include <zorbel/pass_functions.h>

#include <utility>

namespace zorbel::pass {

Graph Gradient(Graph graph, std::vector<NodeEntry> ys, std::vector<NodeEntry> xs,
               std::vector<NodeEntry> ys_out_grad, AggregateFunction aggregate_fun,
               MirrorFunction mirror_fun, AttrHintFunction attr_hint_fun) {
  graph.SetAttr("grad_ys", std::move(ys));
  graph.SetAttr("grad_xs", std::move(xs));
  graph.SetAttr("grad_ys_out_grad", std::move(ys_out_grad));
  // An empty std::function is not stored, so the attribute is absent rather than present and not
  // callable.
  if (aggregate_fun) graph.SetAttr("grad_aggregate_fun", std::move(aggregate_fun));
  if (mirror_fun) graph.SetAttr("grad_mirror_fun", std::move(mirror_fun));
  if (attr_hint_fun) graph.SetAttr("attr_hint_fun", std::move(attr_hint_fun));
  return ApplyPass(std::move(graph), "Gradient");
}

Graph PlaceDevice(Graph graph, std::string device_group_attr_key,
                  std::unordered_map<std::string, int> device_assign_map,
                  std::string device_copy_op) {
  graph.SetAttr("device_group_attr_key", std::move(device_group_attr_key));
  graph.SetAttr("device_assign_map", std::move(device_assign_map));
  graph.SetAttr("device_copy_op", std::move(device_copy_op));
  return ApplyPass(std::move(graph), "PlaceDevice");
}

Graph InferShape(Graph graph, std::vector<TShape> shape_inputs, std::string shape_attr_key) {
  // With an empty list, an attribute set on the graph earlier stays in force.
  if (!shape_inputs.empty()) graph.SetAttr("shape_inputs", std::move(shape_inputs));
  if (!shape_attr_key.empty()) graph.SetAttr("shape_attr_key", std::move(shape_attr_key));
  return ApplyPass(std::move(graph), "InferShape");
}

Graph InferType(Graph graph, std::vector<int> dtype_inputs, std::string dtype_attr_key) {
  if (!dtype_inputs.empty()) graph.SetAttr("dtype_inputs", std::move(dtype_inputs));
  if (!dtype_attr_key.empty()) graph.SetAttr("dtype_attr_key", std::move(dtype_attr_key));
  return ApplyPass(std::move(graph), "InferType");
}

std::string SaveJSON(Graph graph) {
  // The text must leave by value, because the graph that owns it is a temporary and dies with this
  // statement.
  return ApplyPass(std::move(graph), "SaveJSON").GetAttr<std::string>("json");
}

}  // namespace zorbel::pass
