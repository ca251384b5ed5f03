/*! \file node.h
 *  \brief The nodes that computation graphs are made of. */
#pragma once

#include <kestro/any.h>

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace zorbel {

class Op;
struct Node;

/*! \brief Nodes are shared by all symbols, graphs and nodes that refer to them. */
using NodePtr = std::shared_ptr<Node>;

/*! \brief One output of a node. */
struct NodeEntry {
  NodePtr node;
  uint32_t index = 0;
  /*! \brief If the node is a variable: after how many writes to it the value is meant. */
  uint32_t version = 0;
};

/*! \brief What a node computes. */
struct NodeAttrs {
  /*! \brief Null for a variable. */
  const Op* op = nullptr;
  std::string name;
  /*! \brief The attributes as text: the operator's parameters and whatever else was given. */
  std::unordered_map<std::string, std::string> dict;
  /*! \brief The parameters as the operator's parser made them from `dict`. */
  kestro::any parsed;
};

/*! \brief What `NodeAttrs::parsed` holds for a variable. */
struct VariableParam {
  /*! \brief How many times the operators composed so far write to the variable. */
  uint32_t version = 0;
};

/*! \brief An operator with its inputs, or a variable, which has no operator and one output. */
struct Node {
  NodeAttrs attrs;
  std::vector<NodeEntry> inputs;
  /*! \brief Nodes that must run before this one although it reads none of their outputs. */
  std::vector<NodePtr> control_deps;

  ~Node();

  static NodePtr Create() { return std::make_shared<Node>(); }

  bool is_variable() const { return attrs.op == nullptr; }
  /*! \brief The number of inputs that the operator takes; Op::kAnyNumber if it takes any. */
  uint32_t num_inputs() const;
  /*! \brief The number of outputs, hidden ones included. */
  uint32_t num_outputs() const;
  /*! \brief The number of outputs that users see; hidden ones come after them. */
  uint32_t num_visible_outputs() const;
  /*! \brief The positions of the inputs that the operator writes to, all of which exist. */
  std::vector<uint32_t> mutated_inputs() const;
};

/*! \brief A new variable of this name. */
NodePtr CreateVariableNode(const std::string& name);
/*! \brief Lets the operator of a node set attributes of the variables that are its inputs. */
void SetInputAttrs(Node* node);

}  // namespace zorbel
