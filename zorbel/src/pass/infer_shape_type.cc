#include <kestro/json.h>
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>
#include <zorbel/pass.h>

#include <algorithm>
#include <cstdint>
#include <exception>
#include <locale>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace zorbel {
namespace {

/*! \brief What is inferred: shapes, with the names of the attributes that they come and go by. */
struct Shapes {
  using Value = TShape;
  using InferFunction = FInferShape;
  static constexpr const char* kInferFunction = "FInferShape";
  static constexpr const char* kInputs = "shape_inputs";
  static constexpr const char* kAttrKey = "shape_attr_key";
  static constexpr const char* kResult = "shape";
  static constexpr const char* kNumUnknown = "shape_num_unknown_nodes";

  static Value Unknown() { return TShape(); }
  static bool IsUnknown(const Value& shape) {
    return shape.ndim() == 0 || std::count(shape.begin(), shape.end(), 0) != 0;
  }
  static InferFunction Default() { return nullptr; }
};

/*! \brief All types of a node are the first one that is known, outputs first. */
bool SameType(const NodeAttrs&, std::vector<int>* in_attrs, std::vector<int>* out_attrs) {
  int type = -1;
  for (const std::vector<int>* types : {out_attrs, in_attrs}) {
    for (int known : *types) {
      if (type == -1) type = known;
    }
  }
  if (type == -1) return false;
  for (std::vector<int>* types : {out_attrs, in_attrs})
    std::fill(types->begin(), types->end(), type);
  return true;
}

struct Types {
  using Value = int;
  using InferFunction = FInferType;
  static constexpr const char* kInferFunction = "FInferType";
  static constexpr const char* kInputs = "dtype_inputs";
  static constexpr const char* kAttrKey = "dtype_attr_key";
  static constexpr const char* kResult = "dtype";
  static constexpr const char* kNumUnknown = "dtype_num_unknown_nodes";

  static Value Unknown() { return -1; }
  static bool IsUnknown(Value type) { return type == -1; }
  static InferFunction Default() { return SameType; }
};

/*! \brief Two node entries that have the same shape and type. */
struct Link {
  uint32_t entry;
  uint32_t forward_entry;
};

/*!
 * \brief Links the outputs and inputs of a backward node to the inputs and outputs of its forward
 *  node, which is asked for its gradient to see what they stand for.
 *
 * The kernel of the backward node relies on these links, and the node may have been made by hand.
 * So whatever cannot be linked is an error.
 */
std::vector<Link> LinkBackwardNode(const IndexedGraph& idx, uint32_t nid) {
  static const auto& gradient = Op::GetAttr<FGradient>("FGradient");
  const IndexedGraph::Node& inode = idx[nid];
  const Node& node = *inode.source_node;
  CHECK(!inode.control_deps.empty()) << "BackwardOp need to have control_deps to its forward op";
  const uint32_t fid = inode.control_deps[0];
  const IndexedGraph::Node& fnode = idx[fid];
  const NodePtr& forward = node.control_deps[0];

  std::vector<NodeEntry> out_grads(forward->num_outputs());
  for (uint32_t i = 0; i < out_grads.size(); ++i) out_grads[i].index = i;
  const std::vector<NodeEntry> igrad = gradient[forward->attrs.op](forward, out_grads);
  CHECK_LE(igrad.size(), fnode.inputs.size())
      << "Node \"" << forward->attrs.name << "\" has gradients for inputs that it lacks";

  std::vector<Link> links;
  const Node* igrad_node = nullptr;
  for (size_t i = 0; i < igrad.size(); ++i) {
    CHECK(igrad[i].node != nullptr)
        << "Node \"" << forward->attrs.name << "\" has no gradient for its input " << i;
    if (igrad[i].node->attrs.op != node.attrs.op) continue;
    if (igrad_node == nullptr) igrad_node = igrad[i].node.get();
    CHECK(igrad_node == igrad[i].node.get());
    CHECK_LT(igrad[i].index, node.num_outputs());
    links.push_back({idx.entry_id(nid, igrad[i].index), idx.entry_id(fnode.inputs[i])});
  }
  CHECK(igrad_node != nullptr) << "Node \"" << node.attrs.name << "\" is not the gradient of \""
                               << forward->attrs.name << "\"";
  CHECK_EQ(node.num_outputs(), igrad_node->num_outputs());
  CHECK_EQ(inode.inputs.size(), igrad_node->inputs.size())
      << "Node \"" << node.attrs.name << "\" has other inputs than the gradient of \""
      << forward->attrs.name << "\"";

  for (size_t j = 0; j < inode.inputs.size(); ++j) {
    const NodeEntry& meant = igrad_node->inputs[j];
    const uint32_t entry = idx.entry_id(inode.inputs[j]);
    if (meant.node == nullptr || meant.node == forward) {
      CHECK_LT(meant.index, out_grads.size());
      links.push_back({entry, idx.entry_id(fid, meant.index)});
      continue;
    }
    const std::vector<NodeEntry>& read = forward->inputs;
    const auto it = std::find_if(read.begin(), read.end(), [&](const NodeEntry& input) {
      return input.node == meant.node && input.index == meant.index;
    });
    CHECK(it != read.end()) << "Input " << j << " of the gradient of \"" << forward->attrs.name
                            << "\" is nothing that this node reads or writes";
    links.push_back({entry, idx.entry_id(fnode.inputs[it - read.begin()])});
  }
  return links;
}

/*! \brief Fills in one value for each node entry, from what the operators know. */
template <typename Attr>
class Inference {
 public:
  using Value = typename Attr::Value;

  Inference(const IndexedGraph& idx, std::string attr_key, std::vector<Value>* values)
      : idx_(idx),
        attr_key_(std::move(attr_key)),
        values_(*values),
        is_checked_(idx.num_nodes()),
        links_(idx.num_nodes()) {}

  /*! \brief Visits the nodes forth and back as long as that helps; returns what stays unknown. */
  uint64_t Run() {
    const auto num_nodes = static_cast<uint32_t>(idx_.num_nodes());
    uint64_t num_unknown = values_.size();
    for (bool forth = true;; forth = !forth) {
      for (uint32_t i = 0; i < num_nodes; ++i) Visit(forth ? i : num_nodes - 1 - i);
      const uint64_t before = num_unknown;
      num_unknown = std::count_if(values_.begin(), values_.end(), Attr::IsUnknown);
      if (num_unknown == 0 || num_unknown >= before) break;
    }
    for (uint32_t nid = 0; nid < num_nodes; ++nid) Check(nid);
    return num_unknown;
  }

 private:
  void Visit(uint32_t nid) {
    static const auto& is_backward = Op::GetAttr<TIsBackward>("TIsBackward");
    const Node& node = *idx_[nid].source_node;
    if (node.is_variable()) {
      ReadAttr(node, idx_.entry_id(nid, 0));
    } else if (is_backward.get(node.attrs.op, false)) {
      if (links_[nid].empty()) links_[nid] = LinkBackwardNode(idx_, nid);
      for (const Link& link : links_[nid]) {
        if (IsUnknown(link.entry)) values_[link.entry] = values_[link.forward_entry];
      }
    } else if (!IsComplete(nid) && Infer(nid)) {
      for (size_t i = 0; i < inputs_.size(); ++i)
        Store(inputs_[i], idx_.entry_id(idx_[nid].inputs[i]));
      for (size_t i = 0; i < outputs_.size(); ++i) Store(outputs_[i], idx_.entry_id(nid, i));
      is_checked_[nid] = IsComplete(nid);
    }
  }

  void Store(const Value& value, uint32_t entry) {
    if (!IsUnknown(entry) && value != values_[entry]) is_overwritten_ = true;
    values_[entry] = value;
  }

  /*!
   * \brief Fails if the values of a node do not fit together. An operator that did not fill in the
   *  last of them itself has not seen them all: the neighbours of the node did that.
   */
  void Check(uint32_t nid) {
    for (const Link& link : links_[nid]) {
      if (IsUnknown(link.entry) || IsUnknown(link.forward_entry)) continue;
      CHECK_EQ(values_[link.entry], values_[link.forward_entry])
          << "Backward shape inconsistent with the forward shape";
    }
    const Node& node = *idx_[nid].source_node;
    if (node.is_variable() || !links_[nid].empty()) return;
    if (!is_overwritten_ && (is_checked_[nid] || !IsComplete(nid))) return;
    const bool is_complete = IsComplete(nid);
    if (!Infer(nid)) return;
    const auto check = [&](const Value& inferred, uint32_t entry) {
      if (!is_complete && (Attr::IsUnknown(inferred) || IsUnknown(entry))) return;
      CHECK_EQ(inferred, values_[entry])
          << "Error in operator " << node.attrs.name << ": it does not fit the nodes around it";
    };
    for (size_t i = 0; i < inputs_.size(); ++i)
      check(inputs_[i], idx_.entry_id(idx_[nid].inputs[i]));
    for (size_t i = 0; i < outputs_.size(); ++i) check(outputs_[i], idx_.entry_id(nid, i));
  }

  /*! \brief Lets the operator fill in copies of the values of a node, if it can infer any. */
  bool Infer(uint32_t nid) {
    static const auto& functions = Op::GetAttr<typename Attr::InferFunction>(Attr::kInferFunction);
    static const auto& default_function = *new typename Attr::InferFunction(Attr::Default());
    const IndexedGraph::Node& inode = idx_[nid];
    const NodeAttrs& attrs = inode.source_node->attrs;
    const auto& infer = functions.count(attrs.op) ? functions[attrs.op] : default_function;
    if (!infer) return false;
    inputs_.clear();
    for (const auto& input : inode.inputs) inputs_.push_back(values_[idx_.entry_id(input)]);
    const auto outputs = values_.begin() + idx_.entry_id(nid, 0);
    outputs_.assign(outputs, outputs + inode.source_node->num_outputs());
    try {
      infer(attrs, &inputs_, &outputs_);
    } catch (const std::exception& e) {
      const std::string& name = attrs.name.empty() ? attrs.op->name : attrs.name;
      throw kestro::Error("Error in operator " + name + ": " + e.what());
    }
    return true;
  }

  bool IsComplete(uint32_t nid) const {
    const IndexedGraph::Node& inode = idx_[nid];
    for (const auto& input : inode.inputs) {
      if (IsUnknown(idx_.entry_id(input))) return false;
    }
    for (uint32_t i = 0; i < inode.source_node->num_outputs(); ++i) {
      if (IsUnknown(idx_.entry_id(nid, i))) return false;
    }
    return true;
  }
  bool IsUnknown(uint32_t entry) const { return Attr::IsUnknown(values_[entry]); }

  /*! \brief Reads the value that a variable may have among its attributes. */
  void ReadAttr(const Node& variable, uint32_t out_ent_id) {
    if (attr_key_.empty() || !IsUnknown(out_ent_id)) return;
    const auto it = variable.attrs.dict.find(attr_key_);
    if (it == variable.attrs.dict.end()) return;
    std::istringstream is(it->second);
    is.imbue(std::locale::classic());
    CHECK(is >> values_[out_ent_id]) << "Invalid attribute " << attr_key_ << "=" << it->second
                                     << " of \"" << variable.attrs.name << '"';
  }

  const IndexedGraph& idx_;
  const std::string attr_key_;
  std::vector<Value>& values_;
  /*! \brief Whether the operator of a node has seen all its values. */
  std::vector<bool> is_checked_;
  /*! \brief Whether an operator has replaced a known value, so that others may have seen another.
   */
  bool is_overwritten_ = false;
  /*! \brief For backward nodes; others have none. */
  std::vector<std::vector<Link>> links_;
  // What inference functions get, kept for the next node.
  std::vector<Value> inputs_;
  std::vector<Value> outputs_;
};

template <typename Attr>
Graph InferAttr(Graph ret) {
  using Values = std::vector<typename Attr::Value>;
  const IndexedGraph& idx = ret.indexed_graph();
  Values values(idx.num_node_entries(), Attr::Unknown());
  if (ret.attrs.count(Attr::kResult)) {
    values = ret.MoveCopyAttr<Values>(Attr::kResult);
    CHECK_EQ(values.size(), idx.num_node_entries())
        << "Graph attribute " << Attr::kResult << " must have one value for each node entry";
  }
  if (ret.attrs.count(Attr::kInputs)) {
    const Values given = ret.MoveCopyAttr<Values>(Attr::kInputs);
    CHECK_LE(given.size(), idx.input_nodes().size())
        << "More provided shapes than number of arguments.";
    for (size_t i = 0; i < given.size(); ++i) {
      values[idx.entry_id(idx.input_nodes()[i], 0)] = given[i];
    }
  }
  std::string attr_key;
  if (ret.attrs.count(Attr::kAttrKey)) attr_key = ret.MoveCopyAttr<std::string>(Attr::kAttrKey);

  const uint64_t num_unknown = Inference<Attr>(idx, std::move(attr_key), &values).Run();
  ret.SetAttr(Attr::kResult, std::move(values));
  ret.SetAttr(Attr::kNumUnknown, num_unknown);
  return ret;
}

ZORBEL_REGISTER_PASS("InferShape")
    .describe("Infer the shape of each node entries.")
    .set_function(InferAttr<Shapes>)
    .set_changes_graph(false)
    .provide_graph_attr("shape");

ZORBEL_REGISTER_PASS("InferType")
    .describe("Infer the dtype of each node entries.")
    .set_function(InferAttr<Types>)
    .set_changes_graph(false)
    .provide_graph_attr("dtype");

}  // namespace
}  // namespace zorbel

KESTRO_JSON_ENABLE_ANY("list_shape", std::vector<zorbel::TShape>);
KESTRO_JSON_ENABLE_ANY("list_int", std::vector<int>);
KESTRO_JSON_ENABLE_ANY("size_t", uint64_t);
