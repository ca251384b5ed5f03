#include <quorvel/base.h>
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>
#include <zorbel/pass.h>
#include <zorbel/pass_functions.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "operator/common/hidden_keys.h"
#include "zorbel/bridge.h"

namespace quorvel {
namespace {

using zorbel::FListInputNames;
using zorbel::Node;
using zorbel::NodeEntry;
using zorbel::NodePtr;
using zorbel::Op;

std::vector<std::string> InputNames(const Node& node) {
  static const auto& input_names = Op::GetAttr<FListInputNames>("FListInputNames");
  if (!input_names.count(node.attrs.op)) return {};
  return input_names[node.attrs.op](node.attrs);
}

/*! \brief Whether an attribute is, in some older form, a setting instead of a parameter. */
bool IsSetting(const std::string& name) {
  return std::any_of(std::begin(kHiddenKeys), std::end(kHiddenKeys), [&](std::string_view key) {
    const size_t pos = name.rfind(key);
    return pos == 0 || (pos != std::string::npos && pos + key.size() == name.size());
  });
}

/*!
 * \brief Where a setting belongs today.
 *
 * "lr_mult" is now "__lr_mult__". "weight_lr_mult" on an operator's node stood for the "lr_mult" of
 * the variable that is its input "weight". What has no such place becomes "__weight_lr_mult__",
 * which every parser of the node skips.
 */
std::string& PlaceOfSetting(Node* node, const std::string& name) {
  for (std::string_view key : kHiddenKeys) {
    if (name == key) return node->attrs.dict[HiddenAttr(key)];
    const size_t pos = name.rfind(key);
    if (pos == std::string::npos || pos < 2 || pos + key.size() != name.size()) continue;
    const std::vector<std::string> names = InputNames(*node);
    const size_t i = std::find(names.begin(), names.end(), name.substr(0, pos - 1)) - names.begin();
    if (i < std::min(names.size(), node->inputs.size()) && node->inputs[i].node->is_variable()) {
      return node->inputs[i].node->attrs.dict[HiddenAttr(key)];
    }
    break;
  }
  return node->attrs.dict[node->is_variable() ? name : HiddenAttr(name)];
}

/*! \brief Parses a node's parameters, which older versions mixed with settings. */
void ParseAttrs(Node* node) {
  auto& dict = node->attrs.dict;
  std::vector<std::pair<std::string, std::string>> settings;
  for (auto it = dict.begin(); it != dict.end();) {
    if (IsSetting(it->first)) {
      settings.push_back(*it);
      it = dict.erase(it);
    } else {
      ++it;
    }
  }
  zorbel::pass::ParseLoadedAttrs(node);
  for (auto& [name, value] : settings) PlaceOfSetting(node, name) = std::move(value);
}

/*! \brief Before 0.9.0 auxiliary states were not saved. */
void AddMissingInputs(Node* node) {
  if (node->inputs.size() >= node->num_inputs()) return;
  const std::vector<std::string> names = InputNames(*node);
  for (size_t i = node->inputs.size(); i < std::min<size_t>(names.size(), node->num_inputs());
       ++i) {
    const std::string& prefix = node->attrs.name;
    NodePtr variable =
        zorbel::CreateVariableNode(prefix.empty() ? names[i] : prefix + "_" + names[i]);
    variable->attrs.dict = node->attrs.dict;
    node->inputs.push_back({std::move(variable), 0, 0});
  }
}

/*! \brief Before 0.9.5 the axis -1 of these two meant what leaving it out means now. */
void DropDefaultAxis(Node* node) {
  const Op* op = node->attrs.op;
  if (op == nullptr || (op->name != "argmax" && op->name != "argmin")) return;
  const auto axis = node->attrs.dict.find("axis");
  if (axis == node->attrs.dict.end() || axis->second != "-1") return;
  node->attrs.dict.erase(axis);
  op->attr_parse_fn(&node->attrs);
}

struct Upgrade {
  /*! \brief The first version whose graphs do not need it. */
  int version;
  void (*apply)(Node* node);
};
constexpr Upgrade kUpgrades[] = {
    {900, AddMissingInputs},
    {904, zorbel::SetInputAttrs},  // which composing did not do before
    {905, DropDefaultAxis},
};

/*! \brief Refuses what nodes would read beyond their inputs or the outputs of others. */
void CheckEntries(const std::vector<NodePtr>& nodes, const std::vector<NodeEntry>& outputs) {
  const auto check = [](const NodeEntry& entry) {
    CHECK_LT(entry.index, entry.node->num_outputs())
        << "node \"" << entry.node->attrs.name << "\" has no such output";
  };
  for (const NodePtr& node : nodes) {
    std::for_each(node->inputs.begin(), node->inputs.end(), check);
    const uint32_t num_inputs = node->num_inputs();
    // An operator that is alone in its graph has yet to be given its inputs.
    if (num_inputs == Op::kAnyNumber || (nodes.size() == 1 && node->inputs.empty())) continue;
    CHECK_GE(node->inputs.size(), num_inputs)
        << "node \"" << node->attrs.name << "\" lacks inputs of operator " << node->attrs.op->name;
  }
  std::for_each(outputs.begin(), outputs.end(), check);
}

zorbel::Graph LoadLegacyJSONPass(zorbel::Graph src) {
  op::RegisterLayers();
  // The parameters are parsed below, since older versions wrote more than that into them.
  src.SetAttr("load_json_no_parse", true);
  zorbel::Graph graph = zorbel::ApplyPass(std::move(src), "LoadJSON");
  const int version =
      graph.attrs.count("quorvel_version") ? graph.GetAttr<int>("quorvel_version") : 800;
  if (version > kVersion) {
    LOG(INFO) << "Warning: loading symbol saved by Quorvel version " << version
              << " with lower version of Quorvel v" << kVersion
              << ". May cause undefined behavior. "
              << "Please update Quorvel if you encounter any issue";
  } else if (version < kVersion) {
    LOG(INFO) << "Loading symbol saved by previous version v" << version / 10000 << "."
              << version / 100 % 100 << "." << version % 100 << ". Attempting to upgrade...";
  }

  std::vector<NodePtr> nodes;
  zorbel::DFSVisit(graph.outputs, [&](const NodePtr& node) { nodes.push_back(node); });
  for (const NodePtr& node : nodes) ParseAttrs(node.get());
  for (const Upgrade& upgrade : kUpgrades) {
    if (version >= upgrade.version) continue;
    for (const NodePtr& node : nodes) upgrade.apply(node.get());
  }
  CheckEntries(nodes, graph.outputs);
  if (version < kVersion) LOG(INFO) << "Symbol successfully upgraded!";
  return graph;
}

ZORBEL_REGISTER_PASS("LoadLegacyJSON")
    .describe("Return a new Graph, loaded from src.attrs[\"json\"] and upgraded to current version")
    .set_function(LoadLegacyJSONPass)
    .set_changes_graph(true)
    .require_graph_attr("json");

}  // namespace
}  // namespace quorvel
