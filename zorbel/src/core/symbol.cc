/*
 * Builds and edits networks of nodes that symbols refer to by lists of outputs. CreateVariable and
 * CreateFunctor make single nodes, and Compose connects them: ComposeNode gives a fresh node its
 * inputs, while ReplaceVariables puts arguments in the place of variables in a connected network.
 * Both change nodes in place, so other symbols that share them see it; operator() works on a copy
 * instead. A write to a variable raises the version in its node, and entries record which version
 * they mean. Compose relies on Rollback to undo a failure, and changes versions last.
 */
#include <kestro/parameter.h>
#include <zorbel/graph.h>
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>
#include <zorbel/symbol.h>

#include <algorithm>
#include <map>
#include <unordered_set>

namespace zorbel {
namespace {

using Args = kestro::array_view<const Symbol*>;
using Kwargs = std::unordered_map<std::string, const Symbol*>;

constexpr char kNamespaceSeparator[] = "$";

/*! \brief A node that has not been composed yet. */
bool IsAtomic(const Node& node) { return node.inputs.empty() && node.control_deps.empty(); }

uint32_t& VariableVersion(Node* variable) {
  // The version lives in the variable's parsed attributes, where CreateVariableNode puts it, so
  // this must not be called for a node with an operator.
  return kestro::get<VariableParam>(variable->attrs.parsed).version;
}

/*! \brief Gives nodes their names and inputs back unless what changes them succeeds. */
class Rollback {
 public:
  Rollback() = default;
  Rollback(const Rollback&) = delete;
  Rollback& operator=(const Rollback&) = delete;
  // Restores whatever is still saved when Compose ends by an exception; after Dismiss that is
  // nothing. Versions are not saved, so they must change last.
  ~Rollback() {
    // A node that was saved twice ends as it was first.
    for (; !states_.empty(); states_.pop_back()) {
      // Going backwards, the state that ReplaceVariables saved under the new name is undone before
      // the one that Compose saved under the old name.
      State& state = states_.back();
      state.node->attrs.name = std::move(state.name);
      state.node->inputs = std::move(state.inputs);
    }
  }
  // The saved pointer also keeps the node alive and counts as one owner, which ComposeNode allows
  // for.
  void Save(const NodePtr& node) { states_.push_back({node, node->attrs.name, node->inputs}); }
  void Dismiss() { states_.clear(); }

 private:
  struct State {
    NodePtr node;
    std::string name;
    std::vector<NodeEntry> inputs;
  };
  std::vector<State> states_;
};

/*! \brief Fails if some keyword is not a candidate. */
void KeywordArgumentMismatch(const char* source, const Kwargs& kwargs,
                             const std::vector<std::string>& candidates) {
  const std::unordered_set<std::string> known(candidates.begin(), candidates.end());
  for (const auto& [keyword, symbol] : kwargs) {
    if (known.count(keyword)) continue;
    std::string message = "\nCandidate arguments:\n";
    for (size_t i = 0; i < candidates.size(); ++i) {
      message += "\t[" + std::to_string(i) + "]" + candidates[i] + "\n";
    }
    LOG(FATAL) << source << "Keyword argument name " << keyword << " not found." << message;
  }
}

constexpr char kCycle[] = "A symbol cannot be an input of itself";

/*! \brief Refuses to make a node depend on what depends on it. */
void CheckIsNotBelow(const NodePtr& node, const std::vector<NodeEntry>& entries) {
  // If the walk from the entries meets the node, they already depend on it, and making it depend
  // on them would close a loop.
  DFSVisit(entries, [&](const NodePtr& below) { CHECK(below != node) << kCycle; });
}

void CheckHasNoCycle(const std::vector<NodeEntry>& outputs) {
  std::unordered_set<const Node*> earlier;
  DFSVisit(outputs, [&](const NodePtr& node) {
    // The walk reaches a node after its inputs unless there is a loop, so an input that has not
    // been seen by now is the sign of one.
    for (const NodeEntry& e : node->inputs) CHECK(earlier.count(e.node.get())) << kCycle;
    for (const NodePtr& dependency : node->control_deps)
      CHECK(earlier.count(dependency.get())) << kCycle;
    earlier.insert(node.get());
  });
}

std::vector<uint32_t> MutatedVariables(const Node& node) {
  std::vector<uint32_t> positions = node.mutated_inputs();
  for (uint32_t position : positions) {
    CHECK(node.inputs[position].node->is_variable()) << "Mutation target can only be Variable";
  }
  return positions;
}

/*! \brief Records which values of its variables a node reads, and that it writes to some. */
void UpdateNodeVersion(Node* node) {
  // The check comes before any version changes, since Rollback could not take such a change back.
  const std::vector<uint32_t> mutated = MutatedVariables(*node);
  for (NodeEntry& e : node->inputs) {
    if (e.node->is_variable()) e.version = VariableVersion(e.node.get());
  }
  // The order of the two loops matters. If a node reads a variable at one position and writes it
  // at another, with its version at 0, the reading entry gets 0 and the written one 1. Counting
  // first would make the reader refer to the value that the node is about to write.
  for (uint32_t position : mutated) {
    NodeEntry& e = node->inputs[position];
    e.version = ++VariableVersion(e.node.get());
  }
}

/*! \brief Gives the node of the first output all its inputs: the arguments, and new variables for
 *  what is missing. */
void ComposeNode(const std::vector<NodeEntry>& outputs, const Args& args, const Kwargs& kwargs) {
  static const auto& list_names = Op::GetAttr<FListInputNames>("FListInputNames");
  const NodePtr& node = outputs[0].node;
  const NodeAttrs& attrs = node->attrs;

  const uint32_t num_inputs = node->num_inputs();
  std::vector<std::string> names;
  if (num_inputs == Op::kAnyNumber) {
    CHECK(kwargs.empty()) << "Variable length function do not accept kwargs";
  } else {
    CHECK_LE(args.size(), num_inputs)
        << "Incorrect number of arguments, requires " << num_inputs << ", provided " << args.size();
    if (args.size() < num_inputs) {
      names = list_names.count(attrs.op) ? list_names[attrs.op](attrs)
                                         : std::vector<std::string>{"data"};
      if (names.size() != num_inputs) {
        LOG(FATAL) << "Not enough argument to call operator " << attrs.op->name;
      }
      // Positional arguments take the first names: with data, weight, bias and one argument,
      // weight and bias are left for keywords and new variables. A keyword for data is then
      // unknown and fails.
      names.erase(names.begin(), names.begin() + args.size());
    }
  }

  std::vector<NodeEntry> inputs;
  for (const Symbol* arg : args) inputs.push_back(arg->outputs[0]);
  size_t num_matched = 0;
  for (const std::string& name : names) {
    const auto it = kwargs.find(name);
    if (it != kwargs.end()) {
      inputs.push_back(it->second->outputs[0]);
      ++num_matched;
    } else {
      // A missing weight of a node called fc becomes the variable fc_weight, or just weight if the
      // node has no name. That is why Compose sets the name before it calls this.
      inputs.push_back({CreateVariableNode(attrs.name.empty() ? name : attrs.name + "_" + name)});
      // The node's own attributes are handed on, so those set before composing reach its new
      // variables too.
      inputs.back().node->attrs.dict = attrs.dict;
    }
  }
  if (num_matched != kwargs.size()) KeywordArgumentMismatch("Symbol.Compose", kwargs, names);
  // Only a node that others than this symbol and the rollback hold can be below its inputs. Were
  // every new one searched for, the time to build a network would grow with the square of its size.
  const auto own = std::count_if(outputs.begin(), outputs.end(),
                                 [&](const NodeEntry& e) { return e.node == node; });
  // With 2 visible outputs the symbol holds the node twice and the rollback once, so a use count
  // of 3 skips the walk and 4 makes it.
  if (node.use_count() > own + 1) CheckIsNotBelow(node, inputs);

  node->inputs = std::move(inputs);
  SetInputAttrs(node.get());
  UpdateNodeVersion(node.get());
}

/*! \brief Puts the arguments in the place of the variables that the keywords name. */
void ReplaceVariables(const std::vector<NodeEntry>& outputs, const Kwargs& kwargs,
                      Rollback* rollback) {
  // These pointers keep replaced variables alive, so that the raw addresses in replacements stay
  // valid while the inputs are rewritten.
  std::vector<NodePtr> nodes;
  DFSVisit(outputs, [&](const NodePtr& node) { nodes.push_back(node); });

  std::vector<std::string> names;
  std::unordered_map<const Node*, const NodeEntry*> replacements;
  for (const NodePtr& node : nodes) {
    if (!node->is_variable()) continue;
    names.push_back(node->attrs.name);
    const auto it = kwargs.find(node->attrs.name);
    if (it != kwargs.end()) replacements[node.get()] = &it->second->outputs[0];
  }
  KeywordArgumentMismatch("Symbol.Compose", kwargs, names);
  for (const auto& [keyword, symbol] : kwargs) {
    CHECK_EQ(std::count(names.begin(), names.end(), keyword), 1)
        << "Keyword argument name " << keyword << " stands for several variables";
  }

  std::vector<Node*> changed;
  for (const NodePtr& node : nodes) {
    for (NodeEntry& e : node->inputs) {
      const auto it = replacements.find(e.node.get());
      if (it == replacements.end()) continue;
      // All inputs of a node are handled in one go, so comparing with the last changed node is
      // enough to save it once here.
      if (changed.empty() || changed.back() != node.get()) {
        changed.push_back(node.get());
        rollback->Save(node);
      }
      e = *it->second;
    }
  }
  CheckHasNoCycle(outputs);
  // All of them are checked before the first version changes.
  for (const Node* node : changed) MutatedVariables(*node);
  for (Node* node : changed) UpdateNodeVersion(node);
}

/*! \brief Refuses attributes that would give a node other inputs or outputs once it is saved and
 *  loaded. */
void CheckKeepsCounts(const Node& node, const NodeAttrs& changed) {
  // Parsing starts from the texts alone on a scratch node with parsed emptied, so nothing kept in
  // the node's own parsed value can hide a change of the counts.
  Node loaded;
  loaded.attrs = changed;
  loaded.attrs.parsed = kestro::any();
  try {
    changed.op->attr_parse_fn(&loaded.attrs);
  } catch (const kestro::Error&) {
    return;  // A layer, which is parsed only once, takes any text as a note.
  }
  // A node without inputs may still change how many it needs, since nothing is connected yet. The
  // visible outputs must stay as many in any case, because symbols refer to them by index.
  CHECK((node.inputs.empty() || loaded.num_inputs() == node.num_inputs()) &&
        loaded.num_visible_outputs() == node.num_visible_outputs())
      << "operator " << changed.op->name << " keeps its numbers of inputs and outputs";
}

}  // namespace

Symbol Symbol::CreateVariable(const std::string& name) { return {{{CreateVariableNode(name)}}}; }

Symbol Symbol::CreateFunctor(const Op* op, Dict attrs) {
  const NodePtr node = Node::Create();
  node->attrs.op = op;
  node->attrs.dict = std::move(attrs);
  // The parser must run before the outputs are counted, since their number may depend on the
  // parameters. Hidden outputs get no entry.
  if (op->attr_parse_fn) op->attr_parse_fn(&node->attrs);
  Symbol symbol;
  const uint32_t num_outputs = node->num_visible_outputs();
  for (uint32_t i = 0; i < num_outputs; ++i) symbol.outputs.push_back({node, i});
  return symbol;
}

Symbol Symbol::CreateGroup(const std::vector<Symbol>& symbols) {
  Symbol group;
  for (const Symbol& symbol : symbols) {
    group.outputs.insert(group.outputs.end(), symbol.outputs.begin(), symbol.outputs.end());
  }
  return group;
}

Symbol Symbol::operator[](size_t index) const {
  CHECK_LT(index, outputs.size()) << "Symbol only accept nonnegative index";
  return {{outputs[index]}};
}

Symbol Symbol::GetInternals() const {
  Symbol internals;
  DFSVisit(outputs, [&](const NodePtr& node) {
    if (node->is_variable()) {
      // A variable's entry carries its present version, so the symbol means the value after the
      // writes recorded so far.
      internals.outputs.push_back({node, 0, VariableVersion(node.get())});
    } else {
      const uint32_t num_outputs = node->num_visible_outputs();
      for (uint32_t i = 0; i < num_outputs; ++i) internals.outputs.push_back({node, i});
    }
  });
  return internals;
}

Symbol Symbol::GetChildren() const {
  Symbol children;
  std::unordered_set<const Node*> seen;
  for (const NodeEntry& e : outputs) {
    // A node with several outputs in the list counts once, so its inputs are not repeated. Control
    // dependencies are left out.
    if (!seen.insert(e.node.get()).second) continue;
    const std::vector<NodeEntry>& inputs = e.node->inputs;
    children.outputs.insert(children.outputs.end(), inputs.begin(), inputs.end());
  }
  return children;
}

Symbol Symbol::Copy() const {
  std::unordered_map<const Node*, NodePtr> copies;
  const auto copy_of = [&](const NodeEntry& e) {
    // This depends on the walk reaching inputs first; at() would throw for a node that has no copy
    // yet.
    return NodeEntry{copies.at(e.node.get()), e.index, e.version};
  };
  DFSVisit(outputs, [&](const NodePtr& node) {
    const NodePtr copy = Node::Create();
    copy->attrs = node->attrs;
    for (const NodeEntry& e : node->inputs) copy->inputs.push_back(copy_of(e));
    for (const NodePtr& d : node->control_deps) copy->control_deps.push_back(copies.at(d.get()));
    copies.emplace(node.get(), copy);
  });
  Symbol symbol;
  for (const NodeEntry& e : outputs) symbol.outputs.push_back(copy_of(e));
  return symbol;
}

std::vector<NodePtr> Symbol::ListInputs(ListInputOption option) const {
  std::vector<NodePtr> variables;
  std::unordered_set<const Node*> mutated;
  DFSVisit(outputs, [&](const NodePtr& node) {
    if (node->is_variable()) variables.push_back(node);
    if (option == kAllInputs) return;
    for (uint32_t position : node->mutated_inputs()) {
      mutated.insert(node->inputs[position].node.get());
    }
  });
  if (option == kAllInputs) return variables;
  std::vector<NodePtr> selected;
  // Selection waits for the end of the walk, since a node that writes to a variable is visited
  // after the variable.
  for (const NodePtr& node : variables) {
    if (option == (mutated.count(node.get()) ? kMutatedInputs : kReadOnlyInputs)) {
      selected.push_back(node);
    }
  }
  return selected;
}

std::vector<std::string> Symbol::ListInputNames(ListInputOption option) const {
  std::vector<std::string> names;
  for (const NodePtr& node : ListInputs(option)) names.push_back(node->attrs.name);
  return names;
}

std::vector<std::string> Symbol::ListOutputNames() const {
  static const auto& list_names = Op::GetAttr<FListOutputNames>("FListOutputNames");
  std::vector<std::string> result;
  for (const NodeEntry& e : outputs) {
    const NodeAttrs& attrs = e.node->attrs;
    if (e.node->is_variable()) {
      result.push_back(attrs.name);
      continue;
    }
    // Without names from the operator, a node fc with one output gives fc_output, and one with
    // more gives fc_output0, fc_output1 and so on.
    std::string name = "output";
    if (list_names.count(attrs.op)) {
      const std::vector<std::string> names = list_names[attrs.op](attrs);
      CHECK_LT(e.index, names.size())
          << "operator " << attrs.op->name << " does not name all outputs";
      name = names[e.index];
    } else if (e.node->num_outputs() != 1) {
      name += std::to_string(e.index);
    }
    result.push_back(attrs.name.empty() ? name : attrs.name + "_" + name);
  }
  return result;
}

bool Symbol::GetAttr(const std::string& key, std::string* value) const {
  if (outputs.empty()) return false;
  const NodePtr& node = outputs[0].node;
  // Attributes belong to one node, so a group over several nodes has no answer. Several outputs of
  // the same node are fine.
  for (const NodeEntry& e : outputs) {
    if (e.node != node) return false;
  }
  if (key == "name") {
    *value = node->attrs.name;
    return true;
  }
  const auto it = node->attrs.dict.find(key);
  if (it == node->attrs.dict.end()) return false;
  *value = it->second;
  return true;
}

void Symbol::SetAttrs(const std::vector<std::pair<std::string, std::string>>& attrs) {
  CHECK(!outputs.empty()) << "Symbol.SetAttrs needs a symbol with outputs";
  Node* node = outputs[0].node.get();
  for (const NodeEntry& e : outputs) {
    CHECK(node == e.node.get()) << "Symbol.SetAttrs only works for non-grouped symbol";
  }
  // What the parser refuses leaves no trace.
  NodeAttrs changed = node->attrs;
  bool has_parameters = false;
  // Of equal keys the last one stays here. The name and hidden keys do not call for parsing.
  for (const auto& [key, value] : attrs) {
    (key == "name" ? changed.name : changed.dict[key]) = value;
    has_parameters |= key != "name" && !kestro::parameter::IsHidden(key);
  }
  if (has_parameters && !node->is_variable() && changed.op->attr_parse_fn) {
    changed.op->attr_parse_fn(&changed);
    CheckKeepsCounts(*node, changed);
  }
  node->attrs = std::move(changed);
}

Symbol::Dict Symbol::ListAttrs(ListAttrOption option) const {
  if (option != kRecursiveAttrs) return outputs.empty() ? Dict() : outputs[0].node->attrs.dict;
  Dict result;
  for (auto& [node, key, value] : ListAttrsRecursive()) {
    // The key lr of node fc becomes fc$lr. Nodes with the same name share such keys, and the one
    // visited last wins.
    result[node + kNamespaceSeparator + key] = std::move(value);
  }
  return result;
}

std::vector<std::tuple<std::string, std::string, std::string>> Symbol::ListAttrsRecursive() const {
  std::vector<std::tuple<std::string, std::string, std::string>> result;
  DFSVisit(outputs, [&](const NodePtr& node) {
    for (const auto& [key, value] : node->attrs.dict) {
      result.emplace_back(node->attrs.name, key, value);
    }
  });
  return result;
}

void Symbol::AddControlDeps(const Symbol& source) {
  CHECK_EQ(outputs.size(), 1U) << "AddControlDeps only works for nongrouped symbol";
  const NodePtr& node = outputs[0].node;
  // All sources are checked before the first is added, so a refusal leaves the node as it was.
  // Each output adds its node, so a source with 2 outputs of one node adds it twice.
  CheckIsNotBelow(node, source.outputs);
  for (const NodeEntry& e : source.outputs) node->control_deps.push_back(e.node);
}

void Symbol::Compose(const Args& args, const Kwargs& kwargs, const std::string& name) {
  CHECK(!outputs.empty()) << "A symbol without outputs cannot be composed";
  CHECK(!outputs[0].node->is_variable()) << "Variable cannot be composed";
  for (size_t i = 0; i < args.size(); ++i) {
    CHECK_EQ(args[i]->outputs.size(), 1U)
        << "Argument " << i << " is a tuple, single value is required";
  }
  for (const auto& [keyword, symbol] : kwargs) {
    CHECK_EQ(symbol->outputs.size(), 1U)
        << "Keyword Argument " << keyword << " is a tuple, single value is required";
  }
  const NodePtr& node = outputs[0].node;
  Rollback rollback;
  rollback.Save(node);
  node->attrs.name = name;
  // Inputs or control dependencies send the node down the second path, which takes keywords for
  // variables and no positional arguments.
  if (IsAtomic(*node)) {
    ComposeNode(outputs, args, kwargs);
  } else {
    CHECK(args.empty()) << "General composition only support kwargs for now";
    ReplaceVariables(outputs, kwargs, &rollback);
  }
  // This is reached on success alone; without it the destructor would undo the composition.
  rollback.Dismiss();
}

Symbol Symbol::operator()(const Args& args, const Kwargs& kwargs, const std::string& name) const {
  // The nodes of this symbol are copied but those of the arguments are shared, so the versions of
  // their variables can still rise.
  Symbol composed = Copy();
  composed.Compose(args, kwargs, name);
  return composed;
}

void Symbol::Print(std::ostream& os) const {
  if (outputs.size() == 1 && IsAtomic(*outputs[0].node)) {
    const Node& node = *outputs[0].node;
    if (node.is_variable()) {
      os << "Variable:" << node.attrs.name << '\n';
    } else {
      os << "AtomicFunctor  Op:" << node.attrs.op->name << '\n';
    }
    return;
  }
  os << "Symbol Outputs:\n";
  for (size_t i = 0; i < outputs.size(); ++i) {
    const NodeEntry& e = outputs[i];
    os << "\toutput[" << i << "]=" << e.node->attrs.name << '(' << e.index << ")\n";
  }
  DFSVisit(outputs, [&](const NodePtr& node) {
    if (node->is_variable()) {
      os << "Variable:" << node->attrs.name << '\n';
      return;
    }
    os << "--------------------\n"
       << "Op:" << node->attrs.op->name << ", Name=" << node->attrs.name << "\nInputs:\n";
    for (size_t i = 0; i < node->inputs.size(); ++i) {
      const NodeEntry& e = node->inputs[i];
      os << "\targ[" << i << "]=" << e.node->attrs.name << '(' << e.index << ')';
      if (e.node->is_variable()) os << " version=" << e.version;
      os << '\n';
    }
    if (!node->attrs.dict.empty()) {
      os << "Attrs:\n";
      // Copying into a map sorts the keys, so equal attributes print alike.
      const std::map<std::string, std::string> sorted(node->attrs.dict.begin(),
                                                      node->attrs.dict.end());
      for (const auto& [key, value] : sorted) os << '\t' << key << '=' << value << '\n';
    }
    if (!node->control_deps.empty()) {
      os << "Control deps:\n";
      for (size_t i = 0; i < node->control_deps.size(); ++i) {
        os << "\tcdep[" << i << "]=" << node->control_deps[i]->attrs.name << '\n';
      }
    }
  });
}

}  // namespace zorbel
