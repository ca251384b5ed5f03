/*! \file symbol.h
 *  \brief Symbols, by which users build computation graphs and look at them. */
#pragma once

#include <kestro/array_view.h>
#include <zorbel/node.h>

#include <cstddef>
#include <ostream>
#include <string>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

namespace zorbel {

/*!
 * \brief Some outputs of nodes, and with them the graph that computes these.
 *
 * The nodes are shared: a copy of a symbol, and whatever symbol is made from it, sees the changes
 * of the others. Copy() makes nodes of its own.
 */
class Symbol {
 public:
  /*! \brief Which variables to list. */
  enum ListInputOption {
    kAllInputs = 0,
    /*! \brief Those that no operator writes to: the arguments. */
    kReadOnlyInputs = 1,
    /*! \brief Those that some operator writes to: the auxiliary states. */
    kMutatedInputs = 2
  };
  /*! \brief Whose attributes to list. */
  enum ListAttrOption {
    /*! \brief Those of all nodes, the keys preceded by the node's name and "$". */
    kRecursiveAttrs = 0,
    /*! \brief Those of the first output's node. */
    kShallowAttrs = 1
  };
  using Dict = std::unordered_map<std::string, std::string>;

  std::vector<NodeEntry> outputs;

  static Symbol CreateVariable(const std::string& name);
  /*! \brief A node of an operator, without name and inputs until it is composed. */
  static Symbol CreateFunctor(const Op* op, Dict attrs);
  /*! \brief The outputs of several symbols. */
  static Symbol CreateGroup(const std::vector<Symbol>& symbols);

  /*! \brief The symbol of one output. */
  Symbol operator[](size_t index) const;
  /*! \brief The visible outputs of all nodes. */
  Symbol GetInternals() const;
  /*! \brief The inputs of the nodes that the outputs belong to. */
  Symbol GetChildren() const;
  /*! \brief The same graph with nodes of its own. */
  Symbol Copy() const;

  std::vector<NodePtr> ListInputs(ListInputOption option) const;
  std::vector<std::string> ListInputNames(ListInputOption option) const;
  std::vector<std::string> ListOutputNames() const;

  /*!
   * \brief Looks up an attribute of the node that all outputs belong to; "name" is its name.
   * \return Whether there is one, and such a node.
   */
  bool GetAttr(const std::string& key, std::string* value) const;
  /*! \brief Sets attributes of the node that all outputs belong to. They are parsed again, unless
   *  all are notes such as "__ctx_group__". */
  void SetAttrs(const std::vector<std::pair<std::string, std::string>>& attrs);
  Dict ListAttrs(ListAttrOption option) const;
  /*! \brief Name of the node, key and value of every attribute of every node. */
  std::vector<std::tuple<std::string, std::string, std::string>> ListAttrsRecursive() const;

  /*! \brief Makes the node of this symbol run after those of another one. */
  void AddControlDeps(const Symbol& source);

  /*!
   * \brief Gives the symbol its name and its inputs.
   *
   * An operator without inputs takes the arguments by position, by name, or first some by position
   * and then others by name. Inputs that are left out become new variables, called after the
   * symbol and the input: "fc1_weight". In a symbol that has inputs, the arguments take the place
   * of the variables that their keywords name.
   *
   * All symbols that share the nodes see the change. After an error, nothing has changed.
   */
  void Compose(const kestro::array_view<const Symbol*>& args,
               const std::unordered_map<std::string, const Symbol*>& kwargs,
               const std::string& name);
  /*! \brief A copy of the symbol, composed. */
  Symbol operator()(const kestro::array_view<const Symbol*>& args,
                    const std::unordered_map<std::string, const Symbol*>& kwargs,
                    const std::string& name) const;

  /*! \brief Writes the graph for people to read. */
  void Print(std::ostream& os) const;
};

}  // namespace zorbel
