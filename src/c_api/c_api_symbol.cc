/*
 * Lets C callers build, inspect, save and load symbols and infer the shapes and types of their
 * variables and outputs. Calls that zorbel already offers in C are forwarded and return its
 * status; the others do their work inside Guard. Lists and texts live in thread-local entries, so
 * callers must use them before a later call on that thread rewrites them. Attributes named in
 * kHiddenKeys are stored under the name that HiddenAttr makes, and the attribute calls translate
 * both ways. Inference turns a symbol into a graph, places the known values with KnownInputs, runs
 * a pass and splits the result by role.
 */
#include <kestro/io.h>
#include <kestro/iostream.h>
#include <kestro/replace.h>
#include <quorvel/c_api.h>
#include <zorbel/c_api.h>
#include <zorbel/op.h>
#include <zorbel/pass_functions.h>
#include <zorbel/symbol.h>

#include <algorithm>
#include <iterator>
#include <unordered_map>
#include <unordered_set>

#include "c_api/c_api_common.h"
#include "operator/common/hidden_keys.h"
#include "operator/common/operator_common.h"
#include "zorbel/bridge.h"

using namespace quorvel;
using zorbel::Symbol;

// Operators.

int QVListAllOpNames(uint32_t* out_size, const char*** out_array) {
  return Guard([&] {
    // Runs before the registry is read, so that whatever it registers is listed, too.
    op::RegisterLayers();
    QVAPIThreadLocalEntry::Get<QVListAllOpNames>()->ReturnTexts(
        kestro::Registry<zorbel::Op>::Get()->ListNamesAndAliases(), out_size, out_array);
  });
}

int QVSymbolListAtomicSymbolCreators(uint32_t* out_size, QVOperatorHandle** out_array) {
  // ZBListUniqueOps returns a status of its own, so it runs outside Guard, and only if the
  // registration succeeded.
  const int status = Guard(op::RegisterLayers);
  return status != 0 ? status : ZBListUniqueOps(out_size, out_array);
}

int QVSymbolGetAtomicSymbolName(QVOperatorHandle creator, const char** name) {
  return Guard([&] {
    CHECK_NOTNULL(name);
    *name = Deref<const zorbel::Op>(creator, "creator").name.c_str();
  });
}

int QVSymbolGetAtomicSymbolInfo(QVOperatorHandle creator, const char** name,
                                const char** description, uint32_t* num_args,
                                const char*** arg_names, const char*** arg_type_infos,
                                const char*** arg_descriptions, const char** key_var_num_args,
                                const char** return_type) {
  return Guard([&] {
    // Looked up on the first call and kept as a reference afterwards. An operator without an entry
    // gets an empty text below, not null.
    static const auto& num_inputs_key = zorbel::Op::GetAttr<std::string>("key_var_num_args");
    CHECK_NOTNULL(key_var_num_args);
    const auto& op = Deref<const zorbel::Op>(creator, "creator");
    *key_var_num_args = num_inputs_key.count(&op) ? num_inputs_key[&op].c_str() : "";
    QVAPIThreadLocalEntry::Get<QVSymbolGetAtomicSymbolInfo>()->ReturnInfo(
        op, name, description, num_args, arg_names, arg_type_infos, arg_descriptions);
    if (return_type != nullptr) *return_type = nullptr;
  });
}

// Making symbols.

namespace {

/*! \brief Refuses keys such as "fc1_lr_mult", which once set an attribute of an operator's input.
 */
[[noreturn]] void RefuseInputAttribute(const std::string& key, std::string_view hidden, size_t pos,
                                       const std::string& value) {
  // pos is where hidden begins in key and must be at least 1. For "fc1_lr_mult" it is 4, so
  // substr(0, 3) drops the underscore, and with the value 2 the advice reads Variable(lr_mult=2)
  // and YourSymbolName(fc1=w).
  throw kestro::Error("setting variable attributes with " + key +
                      " is deprecated. please instead use\nw = Variable(" + std::string(hidden) +
                      "=" + value + ")\nsym = YourSymbolName(" + key.substr(0, pos - 1) + "=w)");
}

/*!
 * \brief The key under which a node stores an attribute.
 * \param prefix_is_enough Whether keys that only begin with a hidden one are hidden, too.
 */
std::string StoredKey(const std::string& key, const std::string& value, bool prefix_is_enough) {
  for (std::string_view hidden : kHiddenKeys) {
    // The last match counts. "lr_mult_lr_mult" is found at 8 and, as 8 + 7 is its whole length of
    // 15, it is refused as an input's attribute and not taken for a key with a hidden prefix.
    const size_t pos = key.rfind(hidden);
    if (pos == std::string::npos) continue;
    // With lr_mult as the hidden key, "lr_mult" is translated, "lr_mult_x" only if a prefix is
    // enough, and "fc1_lr_mult" is refused. A key with it in the middle, such as "a_lr_mult_b",
    // goes on to the next hidden key and is stored as it stands if none of them applies.
    if (pos == 0 && (prefix_is_enough || key == hidden)) return HiddenAttr(key);
    if (pos != 0 && pos + hidden.size() == key.size())
      RefuseInputAttribute(key, hidden, pos, value);
  }
  return key;
}

}  // namespace

int QVSymbolCreateAtomicSymbol(QVOperatorHandle creator, uint32_t num_param,
                               const char* const* keys, const char* const* vals,
                               QVSymbolHandle* out) {
  return Guard([&] {
    Symbol::Dict attrs;
    for (auto& [key, value] : zorbel::TextPairs(num_param, keys, vals)) {
      // A prefix is enough here, unlike in QVSymbolSetAttr. emplace keeps the first value if two
      // pairs end up under the same stored key.
      attrs.emplace(StoredKey(key, value, true), value);
    }
    const auto& op = Deref<const zorbel::Op>(creator, "creator");
    // The new symbol has its operator and attributes but no inputs yet; QVSymbolCompose supplies
    // those.
    ReturnObject(Symbol::CreateFunctor(&op, std::move(attrs)), out);
  });
}

int QVSymbolCreateVariable(const char* name, QVSymbolHandle* out) {
  // Needs no Guard, because the zorbel call returns a status itself. The other plain forwards work
  // the same way.
  return ZBSymbolCreateVariable(name, out);
}

int QVSymbolCreateGroup(uint32_t num_symbols, const QVSymbolHandle* symbols, QVSymbolHandle* out) {
  return ZBSymbolCreateGroup(num_symbols, symbols, out);
}

int QVSymbolCompose(QVSymbolHandle symbol, const char* name, uint32_t num_args,
                    const char* const* keys, const QVSymbolHandle* args) {
  return ZBSymbolCompose(symbol, name, num_args, keys, args);
}

int QVSymbolCopy(QVSymbolHandle symbol, QVSymbolHandle* out) { return ZBSymbolCopy(symbol, out); }

// This frees symbols from zorbel's own calls as well as those made here with ReturnObject, so both
// must be allocated in the way ZBSymbolFree expects.
int QVSymbolFree(QVSymbolHandle symbol) { return ZBSymbolFree(symbol); }

int QVSymbolGetOutput(QVSymbolHandle symbol, uint32_t index, QVSymbolHandle* out) {
  return ZBSymbolGetOutput(symbol, index, out);
}

int QVSymbolGetInternals(QVSymbolHandle symbol, QVSymbolHandle* out) {
  return ZBSymbolGetInternals(symbol, out);
}

int QVSymbolGetChildren(QVSymbolHandle symbol, QVSymbolHandle* out) {
  return Guard([&] { ReturnObject(Deref<Symbol>(symbol, "symbol").GetChildren(), out); });
}

int QVSymbolGrad() {
  return Guard([&] { LOG(FATAL) << "not implemented"; });
}

// Looking at symbols.

int QVSymbolPrint(QVSymbolHandle symbol, const char** out_str) {
  return ZBSymbolPrint(symbol, out_str);
}

int QVSymbolGetName(QVSymbolHandle symbol, const char** out, int* success) {
  // The name is read like any attribute, so success tells whether there is one.
  return ZBSymbolGetAttr(symbol, "name", out, success);
}

int QVSymbolListArguments(QVSymbolHandle symbol, uint32_t* out_size, const char*** out_str_array) {
  // Arguments are the input variables that operators only read; those that operators change are
  // listed by QVSymbolListAuxiliaryStates instead. KnownInputs draws the same line when values
  // come by position.
  return Guard([&] {
    QVAPIThreadLocalEntry::Get<QVSymbolListArguments>()->ReturnTexts(
        Deref<Symbol>(symbol, "symbol").ListInputNames(Symbol::kReadOnlyInputs), out_size,
        out_str_array);
  });
}

int QVSymbolListAuxiliaryStates(QVSymbolHandle symbol, uint32_t* out_size,
                                const char*** out_str_array) {
  return Guard([&] {
    QVAPIThreadLocalEntry::Get<QVSymbolListAuxiliaryStates>()->ReturnTexts(
        Deref<Symbol>(symbol, "symbol").ListInputNames(Symbol::kMutatedInputs), out_size,
        out_str_array);
  });
}

int QVSymbolListOutputs(QVSymbolHandle symbol, uint32_t* out_size, const char*** out_str_array) {
  return Guard([&] {
    QVAPIThreadLocalEntry::Get<QVSymbolListOutputs>()->ReturnTexts(
        Deref<Symbol>(symbol, "symbol").ListOutputNames(), out_size, out_str_array);
  });
}

// Attributes.

int QVSymbolSetAttr(QVSymbolHandle symbol, const char* key, const char* value) {
  return Guard([&] {
    CHECK_NOTNULL(key);
    CHECK_NOTNULL(value);
    // Only an exact hidden key is translated here: with lr_mult hidden, "lr_mult_x" is stored as
    // given.
    Deref<Symbol>(symbol, "symbol").SetAttrs({{StoredKey(key, value, false), value}});
  });
}

int QVSymbolGetAttr(QVSymbolHandle symbol, const char* key, const char** out, int* success) {
  return Guard([&] {
    CHECK_NOTNULL(key);
    CHECK_NOTNULL(out);
    CHECK_NOTNULL(success);
    const Symbol& s = Deref<Symbol>(symbol, "symbol");
    // The entry is tagged with this function, and the text in it lasts until the next
    // QVSymbolGetAttr on this thread.
    std::string& value = QVAPIThreadLocalEntry::Get<QVSymbolGetAttr>()->result_string;
    const bool is_hidden =
        std::find(std::begin(kHiddenKeys), std::end(kHiddenKeys), key) != std::end(kHiddenKeys);
    // The plain name wins, and the translated one is tried only for an exact hidden key. A missing
    // attribute is no error: the call succeeds with a null out and success 0.
    const bool found = s.GetAttr(key, &value) || (is_hidden && s.GetAttr(HiddenAttr(key), &value));
    *out = found ? value.c_str() : nullptr;
    *success = found ? 1 : 0;
  });
}

namespace {

/*! \brief Lists an attribute, and a hidden one under its plain name as well. */
void ListAttr(const std::string& owner, const std::string& key, const std::string& value,
              std::vector<std::string>* texts) {
  texts->insert(texts->end(), {owner + key, value});
  for (std::string_view hidden : kHiddenKeys) {
    // With the owner "fc1$" and the stored form of lr_mult, the pair is added a second time as
    // "fc1$lr_mult", so callers also find the name under which they set it.
    if (key == HiddenAttr(hidden))
      texts->insert(texts->end(), {owner + std::string(hidden), value});
  }
}

}  // namespace

int QVSymbolListAttr(QVSymbolHandle symbol, uint32_t* out_size, const char*** out) {
  return Guard([&] {
    std::vector<std::string> texts;
    for (const auto& [node, key, value] : Deref<Symbol>(symbol, "symbol").ListAttrsRecursive()) {
      ListAttr(node + "$", key, value, &texts);
    }
    // texts alternates names and values, so three pairs are returned as six texts, and halving the
    // size afterwards makes it count pairs. Pair i is then out[2 * i] and out[2 * i + 1].
    // QVSymbolListAttrShallow returns its pairs in the same way.
    QVAPIThreadLocalEntry::Get<QVSymbolListAttr>()->ReturnTexts(texts, out_size, out);
    *out_size /= 2;
  });
}

int QVSymbolListAttrShallow(QVSymbolHandle symbol, uint32_t* out_size, const char*** out) {
  return Guard([&] {
    std::vector<std::string> texts;
    for (const auto& [key, value] :
         Deref<Symbol>(symbol, "symbol").ListAttrs(Symbol::kShallowAttrs)) {
      // The listed attributes are not told apart by node, so no owner goes in front of the key.
      ListAttr("", key, value, &texts);
    }
    QVAPIThreadLocalEntry::Get<QVSymbolListAttrShallow>()->ReturnTexts(texts, out_size, out);
    *out_size /= 2;
  });
}

// Saving and loading.

int QVSymbolSaveToJSON(QVSymbolHandle symbol, const char** out_json) {
  return Guard([&] {
    CHECK_NOTNULL(out_json);
    *out_json = QVAPIThreadLocalEntry::Get()->ReturnText(
        zorbel::pass::SaveJSON(Symbol2Graph(Deref<Symbol>(symbol, "symbol"))));
  });
}

int QVSymbolSaveToFile(QVSymbolHandle symbol, const char* fname) {
  return Guard([&] {
    // The whole text is made before the file is opened, so a symbol that cannot be serialized
    // leaves an existing file alone.
    const std::string json = zorbel::pass::SaveJSON(Symbol2Graph(Deref<Symbol>(symbol, "symbol")));
    const auto stream = kestro::ReplaceFile(CHECK_NOTNULL(fname));
    stream->Write(json.data(), json.size());
    stream->Flush();
  });
}

int QVSymbolCreateFromJSON(const char* json, QVSymbolHandle* out) {
  return Guard([&] { ReturnObject(LoadSymbol(CHECK_NOTNULL(json)), out); });
}

int QVSymbolCreateFromFile(const char* fname, QVSymbolHandle* out) {
  return Guard([&] {
    const auto stream = kestro::Stream::Create(CHECK_NOTNULL(fname), "r");
    kestro::istream text(stream.get());
    // Errors in the content gain the file's name here. A failure to open the file arises before
    // the try and passes on unchanged.
    try {
      ReturnObject(LoadSymbol(std::string(std::istreambuf_iterator<char>(text), {})), out);
    } catch (const kestro::Error& error) {
      throw kestro::Error(fname + (": " + std::string(error.what())));
    }
  });
}

// Shapes and types.

namespace {

/*! \brief Places what the caller knows on the variables of a graph, by name or by position. */
template <typename T, typename GetValue>
std::vector<T> KnownInputs(const zorbel::Graph& graph, const char* source, uint32_t num_args,
                           const char* const* keys, T unknown, GetValue get_value) {
  const zorbel::IndexedGraph& idx = graph.indexed_graph();
  const std::vector<uint32_t>& inputs = idx.input_nodes();
  std::vector<T> values(inputs.size(), unknown);
  // Without keys the values belong to the read-only inputs in order, and mutated ones are skipped.
  // If input 2 of four is mutated, read_only_args is {0, 1, 3}, so the third value goes to input 3
  // and input 2 stays unknown. Fewer values than arguments are fine; more fail the check.
  if (keys == nullptr) {
    std::vector<uint32_t> read_only_args;
    for (uint32_t i = 0; i < inputs.size(); ++i) {
      if (idx.mutated_input_nodes().count(inputs[i]) == 0) read_only_args.push_back(i);
    }
    CHECK_LE(num_args, read_only_args.size());
    for (uint32_t i = 0; i < num_args; ++i) values[read_only_args[i]] = get_value(i);
    return values;
  }
  std::unordered_map<std::string, T> known;
  // A key that is given twice keeps its last value.
  for (uint32_t i = 0; i < num_args; ++i) known[CHECK_NOTNULL(keys[i])] = get_value(i);
  std::unordered_set<std::string> names;
  std::string candidates = "\nCandidate arguments:\n";
  for (uint32_t i = 0; i < inputs.size(); ++i) {
    const std::string& name = idx[inputs[i]].source_node->attrs.name;
    const auto it = known.find(name);
    // The lookup is made for each variable, so several variables of one name all get the value.
    // Unlike a position, a name may also be that of an auxiliary state.
    if (it != known.end()) values[i] = it->second;
    names.insert(name);
    candidates += "\t[" + std::to_string(i) + "]" + name + "\n";
  }
  if (inputs.empty()) candidates += std::string("\tnone") + op::kNotComposed + "\n";
  // This has to wait until names is complete. A key that matches no variable fails the whole call,
  // so a misspelt name is reported with the candidates instead of leaving its variable silently
  // unknown.
  for (const auto& [name, value] : known) {
    CHECK(names.count(name)) << source << "Keyword argument name " << name << " not found."
                             << candidates;
  }
  return values;
}

/*! \brief Infers all shapes. Returns whether every one is known. */
bool InferShapes(QVSymbolHandle sym, uint32_t num_args, const char* const* keys,
                 const uint32_t* arg_ind_ptr, const uint32_t* arg_shape_data,
                 QVAPIThreadLocalEntry* entry) {
  zorbel::Graph graph = Symbol2Graph(Deref<Symbol>(sym, "sym"));
  if (num_args != 0) CHECK_NOTNULL(arg_ind_ptr);
  const auto shape = [&](uint32_t i) { return ShapeAt(i, arg_ind_ptr, arg_shape_data); };
  Shapes known = KnownInputs(graph, "InferShape", num_args, keys, TShape(), shape);
  // The pass takes over the graph and returns it with the results attached, so it must be assigned
  // back before the attributes below are read.
  graph = zorbel::pass::InferShape(std::move(graph), std::move(known), "__shape__");
  // The shapes go into the entry and not into locals, because they have to outlive this call for
  // the pointers that the caller receives.
  SplitByRole(graph, graph.GetAttr<Shapes>("shape"), &entry->arguments.shapes,
              &entry->outputs.shapes, &entry->auxiliary_states.shapes);
  return graph.GetAttr<size_t>("shape_num_unknown_nodes") == 0;
}

}  // namespace

int QVSymbolInferShape(QVSymbolHandle sym, uint32_t num_args, const char* const* keys,
                       const uint32_t* arg_ind_ptr, const uint32_t* arg_shape_data,
                       uint32_t* in_shape_size, const uint32_t** in_shape_ndim,
                       const uint32_t*** in_shape_data, uint32_t* out_shape_size,
                       const uint32_t** out_shape_ndim, const uint32_t*** out_shape_data,
                       uint32_t* aux_shape_size, const uint32_t** aux_shape_ndim,
                       const uint32_t*** aux_shape_data, int* complete) {
  return Guard([&] {
    auto* entry = QVAPIThreadLocalEntry::Get<QVSymbolInferShape>();
    // An incomplete result is not a failure: the call succeeds, hands out the shapes as far as
    // they were found and sets complete to 0.
    const bool all_known = InferShapes(sym, num_args, keys, arg_ind_ptr, arg_shape_data, entry);
    entry->arguments.ReturnShapes(in_shape_size, in_shape_ndim, in_shape_data);
    entry->outputs.ReturnShapes(out_shape_size, out_shape_ndim, out_shape_data);
    entry->auxiliary_states.ReturnShapes(aux_shape_size, aux_shape_ndim, aux_shape_data);
    *CHECK_NOTNULL(complete) = all_known ? 1 : 0;
  });
}

int QVSymbolInferShapePartial(QVSymbolHandle sym, uint32_t num_args, const char* const* keys,
                              const uint32_t* arg_ind_ptr, const uint32_t* arg_shape_data,
                              uint32_t* in_shape_size, const uint32_t** in_shape_ndim,
                              const uint32_t*** in_shape_data, uint32_t* out_shape_size,
                              const uint32_t** out_shape_ndim, const uint32_t*** out_shape_data,
                              uint32_t* aux_shape_size, const uint32_t** aux_shape_ndim,
                              const uint32_t*** aux_shape_data, int* complete) {
  return Guard([&] {
    *CHECK_NOTNULL(complete) = 1;
    auto* entry = QVAPIThreadLocalEntry::Get<QVSymbolInferShapePartial>();
    // The answer is dropped and complete stays 1 as set above, so the caller has to look at the
    // shapes themselves to see which are unknown. The entry has its own tag, which keeps these
    // lists apart from those of QVSymbolInferShape.
    InferShapes(sym, num_args, keys, arg_ind_ptr, arg_shape_data, entry);
    entry->arguments.ReturnShapes(in_shape_size, in_shape_ndim, in_shape_data);
    entry->outputs.ReturnShapes(out_shape_size, out_shape_ndim, out_shape_data);
    entry->auxiliary_states.ReturnShapes(aux_shape_size, aux_shape_ndim, aux_shape_data);
  });
}

int QVSymbolInferType(QVSymbolHandle sym, uint32_t num_args, const char* const* keys,
                      const int* arg_type_data, uint32_t* in_type_size, const int** in_type_data,
                      uint32_t* out_type_size, const int** out_type_data, uint32_t* aux_type_size,
                      const int** aux_type_data, int* complete) {
  return Guard([&] {
    zorbel::Graph graph = Symbol2Graph(Deref<Symbol>(sym, "sym"));
    if (num_args != 0) CHECK_NOTNULL(arg_type_data);
    // Called only for i below num_args, so a null arg_type_data is never read when num_args is 0.
    const auto type = [&](uint32_t i) { return arg_type_data[i]; };
    // -1 stands for an unknown type, as the empty TShape does in InferShapes.
    std::vector<int> known = KnownInputs(graph, "InferType", num_args, keys, -1, type);
    graph = zorbel::pass::InferType(std::move(graph), std::move(known), "__dtype__");

    auto* entry = QVAPIThreadLocalEntry::Get<QVSymbolInferType>();
    // As with shapes, the lists are stored in the entry first, and the pointers returned below
    // lead to them.
    SplitByRole(graph, graph.GetAttr<std::vector<int>>("dtype"), &entry->arguments.types,
                &entry->outputs.types, &entry->auxiliary_states.types);
    entry->arguments.ReturnTypes(in_type_size, in_type_data);
    entry->outputs.ReturnTypes(out_type_size, out_type_data);
    entry->auxiliary_states.ReturnTypes(aux_type_size, aux_type_data);
    *CHECK_NOTNULL(complete) = graph.GetAttr<size_t>("dtype_num_unknown_nodes") == 0 ? 1 : 0;
  });
}
