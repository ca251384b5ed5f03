/*
 * Writes a graph as JSON text and builds it back. SaveJSON numbers the nodes in a depth-first walk
 * and fills a JSONGraph, in which links are positions in the node list. LoadJSON reads a
 * JSONGraph, lets CheckLinks refuse bad positions and cycles, and then turns positions into
 * pointers, parses operator attributes and checks output indices. Parsing goes through
 * pass::ParseLoadedAttrs, which marks the current thread while it runs, so that code called from
 * it can ask pass::IsParsingLoadedAttrs.
 */
#include <kestro/json.h>
#include <zorbel/op.h>
#include <zorbel/pass.h>
#include <zorbel/pass_functions.h>

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <numeric>
#include <sstream>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace zorbel {
namespace {

using Dict = std::unordered_map<std::string, std::string>;

/*! \brief A node of a JSON graph. Other nodes are named by their positions in the graph's list. */
struct JSONNode {
  /*! \brief One output of a node, as [node_id, index, version]. */
  struct Entry {
    uint32_t node_id = 0;
    uint32_t index = 0;
    uint32_t version = 0;

    void Save(kestro::JSONWriter* writer) const {
      writer->BeginArray(false);
      for (uint32_t number : {node_id, index, version}) writer->WriteArrayElement(number);
      writer->EndArray();
    }
    void Load(kestro::JSONReader* reader) {
      std::vector<uint32_t> numbers;
      reader->Read(&numbers);
      // The version may be missing and then stays 0: [4, 1] is output 1 of node 4 at version 0.
      CHECK(numbers.size() == 2 || numbers.size() == 3)
          << "invalid json format, an input or output has " << numbers.size()
          << " numbers: error at" << reader->line_info();
      node_id = numbers[0];
      index = numbers[1];
      if (numbers.size() == 3) version = numbers[2];
    }
  };

  NodePtr node;
  std::vector<Entry> inputs;
  std::vector<uint32_t> control_deps;

  void Save(kestro::JSONWriter* writer) const {
    const NodeAttrs& attrs = node->attrs;
    writer->BeginObject(true);
    writer->WriteObjectKeyValue("op", attrs.op != nullptr ? attrs.op->name : std::string("null"));
    writer->WriteObjectKeyValue("name", attrs.name);
    if (!attrs.dict.empty()) {
      // A hash map has no fixed order; sorting the keys keeps that out of the text.
      const std::map<std::string, std::string> sorted(attrs.dict.begin(), attrs.dict.end());
      writer->WriteObjectKeyValue("attr", sorted);
    }
    writer->WriteObjectKeyValue("inputs", inputs);
    if (!control_deps.empty()) writer->WriteObjectKeyValue("control_deps", control_deps);
    writer->EndObject();
  }

  void Load(kestro::JSONReader* reader) {
    node = Node::Create();
    std::string op_type;
    Dict param;
    int backward_source_id = 0;
    kestro::JSONObjectReadHelper helper;
    helper.DeclareField("op", &op_type);
    helper.DeclareField("name", &node->attrs.name);
    helper.DeclareField("inputs", &inputs);
    helper.DeclareOptionalField("attr", &node->attrs.dict);
    helper.DeclareOptionalField("control_deps", &control_deps);
    // Older versions wrote these two.
    helper.DeclareOptionalField("param", &param);
    // Declared so that the field is accepted; its value is not used.
    helper.DeclareOptionalField("backward_source_id", &backward_source_id);
    helper.ReadAllFields(reader);
    // insert does not overwrite, so a key in "attr" wins over the same key in "param".
    node->attrs.dict.insert(param.begin(), param.end());
    if (op_type == "null") {
      node->attrs.parsed = VariableParam();
      return;
    }
    try {
      node->attrs.op = Op::Get(op_type);
    } catch (const kestro::Error& e) {
      throw kestro::Error("Failed loading Op " + node->attrs.name + " of type " + op_type + ": " +
                          e.what());
    }
  }
};

struct JSONGraph {
  std::vector<JSONNode> nodes;
  std::vector<uint32_t> arg_nodes;
  // Running total of outputs, one longer than the node list: nodes with 1, 2 and 1 outputs give 0,
  // 1, 3, 4. LoadJSON accepts it but does not use it.
  std::vector<uint32_t> node_row_ptr;
  std::vector<JSONNode::Entry> heads;
  std::unordered_map<std::string, std::shared_ptr<kestro::any>> attrs;

  void Save(kestro::JSONWriter* writer) const {
    writer->BeginObject(true);
    writer->WriteObjectKeyValue("nodes", NodeList{nodes});
    writer->WriteObjectKeyValue("arg_nodes", arg_nodes);
    writer->WriteObjectKeyValue("node_row_ptr", node_row_ptr);
    writer->WriteObjectKeyValue("heads", heads);
    if (!attrs.empty()) writer->WriteObjectKeyValue("attrs", attrs);
    writer->EndObject();
  }

  void Load(kestro::JSONReader* reader) {
    kestro::JSONObjectReadHelper helper;
    helper.DeclareField("nodes", &nodes);
    helper.DeclareField("arg_nodes", &arg_nodes);
    helper.DeclareField("heads", &heads);
    helper.DeclareOptionalField("node_row_ptr", &node_row_ptr);
    helper.DeclareOptionalField("attrs", &attrs);
    helper.ReadAllFields(reader);
  }

 private:
  /*! \brief Unlike other lists, that of the nodes never stands on one line. */
  struct NodeList {
    const std::vector<JSONNode>& nodes;

    void Save(kestro::JSONWriter* writer) const {
      writer->BeginArray(true);
      for (const JSONNode& node : nodes) writer->WriteArrayElement(node);
      writer->EndArray();
    }
  };
};

Graph SaveJSON(Graph src) {
  JSONGraph jgraph;
  jgraph.attrs = src.attrs;
  jgraph.node_row_ptr.push_back(0);
  std::unordered_map<const Node*, uint32_t> node2index;
  const auto to_json = [&](const NodeEntry& entry) {
    return JSONNode::Entry{node2index.at(entry.node.get()), entry.index, entry.version};
  };
  // Inputs and control dependencies are visited before the node itself, so node2index.at finds
  // them.
  DFSVisit(src.outputs, [&](const NodePtr& node) {
    const auto nid = static_cast<uint32_t>(jgraph.nodes.size());
    node2index.emplace(node.get(), nid);
    if (node->is_variable()) jgraph.arg_nodes.push_back(nid);
    JSONNode jnode;
    jnode.node = node;
    for (const NodeEntry& input : node->inputs) jnode.inputs.push_back(to_json(input));
    for (const NodePtr& dependency : node->control_deps) {
      jnode.control_deps.push_back(node2index.at(dependency.get()));
    }
    jgraph.node_row_ptr.push_back(jgraph.node_row_ptr.back() + node->num_outputs());
    jgraph.nodes.push_back(std::move(jnode));
  });
  for (const NodeEntry& output : src.outputs) jgraph.heads.push_back(to_json(output));

  std::ostringstream os;
  kestro::JSONWriter(&os).Write(jgraph);
  // The result has no nodes and no other attributes; those are inside the text.
  Graph ret;
  ret.SetAttr("json", os.str());
  return ret;
}

/*! \brief Refuses nodes that do not exist, and nodes that depend on themselves. */
void CheckLinks(const JSONGraph& jgraph) {
  const std::vector<JSONNode>& nodes = jgraph.nodes;
  const auto check = [&](uint32_t node_id) {
    CHECK_LT(node_id, nodes.size()) << "invalid json format, there is no node " << node_id;
  };
  // Positions are checked first because the walk below uses them as indices.
  for (const JSONNode& jnode : nodes) {
    for (const JSONNode::Entry& input : jnode.inputs) check(input.node_id);
    for (uint32_t node_id : jnode.control_deps) check(node_id);
  }
  for (const JSONNode::Entry& head : jgraph.heads) check(head.node_id);
  for (uint32_t node_id : jgraph.arg_nodes) check(node_id);

  // Without a cycle, the walk leaves every node after those that it depends on.
  const auto in_degree = [&](uint32_t nid) {
    return nodes[nid].inputs.size() + nodes[nid].control_deps.size();
  };
  const auto get_input = [&](uint32_t nid, size_t i) {
    const std::vector<JSONNode::Entry>& inputs = nodes[nid].inputs;
    return i < inputs.size() ? inputs[i].node_id : nodes[nid].control_deps[i - inputs.size()];
  };
  // The walk starts from all nodes, so that a cycle out of reach of the heads is found too.
  std::vector<uint32_t> all(nodes.size());
  std::iota(all.begin(), all.end(), 0);
  std::vector<uint32_t> position(nodes.size());
  uint32_t num_left = 0;
  PostOrderDFSVisit(
      all, [&](uint32_t nid) { position[nid] = num_left++; }, [](uint32_t nid) { return nid; },
      in_degree, get_input);
  for (uint32_t nid : all) {
    for (size_t i = 0; i < in_degree(nid); ++i) {
      // In a cycle, some node is left no later than one that it depends on. If nodes 0 and 1 read
      // each other, the walk from 0 leaves 1 first: node 1 has position 0 but its input has
      // position 1, and the check fails. A node that reads itself fails as well, since no position
      // is below itself.
      CHECK_LT(position[get_input(nid, i)], position[nid])
          << "invalid json format, node \"" << nodes[nid].node->attrs.name
          << "\" depends on its own output";
    }
  }
}

Graph LoadJSON(Graph src) {
  CHECK(src.attrs.count("json")) << "Load JSON require json to be presented.";
  std::istringstream is(src.GetAttr<std::string>("json"));
  const bool no_parse =
      src.attrs.count("load_json_no_parse") && src.GetAttr<bool>("load_json_no_parse");
  kestro::JSONReader reader(&is);
  JSONGraph jgraph;
  jgraph.Load(&reader);
  // Must come before the links are made, since the code below uses the positions as indices
  // without a test of its own.
  CheckLinks(jgraph);

  const auto to_entry = [&](const JSONNode::Entry& entry) {
    return NodeEntry{jgraph.nodes[entry.node_id].node, entry.index, entry.version};
  };
  // The nodes all exist by now, so one may refer to another that stands later in the list.
  for (const JSONNode& jnode : jgraph.nodes) {
    Node& node = *jnode.node;
    for (const JSONNode::Entry& input : jnode.inputs) node.inputs.push_back(to_entry(input));
    for (uint32_t nid : jnode.control_deps) node.control_deps.push_back(jgraph.nodes[nid].node);
    if (!no_parse) pass::ParseLoadedAttrs(&node);
  }
  for (uint32_t nid : jgraph.arg_nodes) {
    CHECK(jgraph.nodes[nid].node->is_variable())
        << "invalid json format, node " << nid << " is no variable";
  }

  Graph ret;
  // Attributes come from the text alone, not from src.
  ret.attrs = std::move(jgraph.attrs);
  for (const JSONNode::Entry& head : jgraph.heads) ret.outputs.push_back(to_entry(head));
  // Unparsed nodes may not know their number of outputs, so the indices stay unchecked.
  if (no_parse) return ret;

  // How many outputs a node has may depend on its parameters.
  const auto check_index = [](const NodeEntry& entry) {
    CHECK_LT(entry.index, entry.node->num_outputs())
        << "invalid json format, node \"" << entry.node->attrs.name << "\" has no such output";
  };
  // This needs a loop of its own: an input may stand later in the list than its reader, and it
  // must be parsed before num_outputs is asked.
  for (const JSONNode& jnode : jgraph.nodes) {
    std::for_each(jnode.node->inputs.begin(), jnode.node->inputs.end(), check_index);
  }
  std::for_each(ret.outputs.begin(), ret.outputs.end(), check_index);
  return ret;
}

ZORBEL_REGISTER_PASS("LoadJSON")
    .describe("Return a new Graph, loaded from src.attrs[\"json\"]")
    .set_function(LoadJSON)
    .set_changes_graph(true)
    .require_graph_attr("json");

ZORBEL_REGISTER_PASS("SaveJSON")
    .describe("Return a new empty Graph. Save graph to ret.attrs[\"json\"]")
    .set_function(SaveJSON)
    .set_changes_graph(true)
    .provide_graph_attr("json");

// A counter rather than a flag, so that calls can nest: if a parser itself loads a graph, the
// count goes from 1 to 2 and back to 1, and the outer call is still marked. Each thread has its
// own, so attributes parsed on another thread at the same time are not affected.
thread_local int loaded_nodes_in_parsing = 0;

}  // namespace

void pass::ParseLoadedAttrs(Node* node) {
  // is_variable is asked first because a variable has no operator to look into.
  if (node->is_variable() || !node->attrs.op->attr_parse_fn) return;
  // The destructor takes the mark away even if the parser throws.
  struct Parsing {
    Parsing() { ++loaded_nodes_in_parsing; }
    ~Parsing() { --loaded_nodes_in_parsing; }
  } parsing;
  node->attrs.op->attr_parse_fn(&node->attrs);
}

bool pass::IsParsingLoadedAttrs() { return loaded_nodes_in_parsing != 0; }

}  // namespace zorbel

// Attributes are saved along with their graph, so the types they hold are made known to JSON here:
// "device_group_attr_key" is a string, and "device" and "storage_id" are lists of int.
KESTRO_JSON_ENABLE_ANY("str", std::string);
KESTRO_JSON_ENABLE_ANY("list_int", std::vector<int>);
