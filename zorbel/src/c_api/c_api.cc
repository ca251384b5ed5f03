/*
 * Exposes operators, symbols and graphs as plain C functions that pass objects as handles and
 * return an int status. Apart from the two free functions, each body runs inside Guard. A call
 * turns handles into references with Deref, gathers C arrays with SymbolList or TextPairs, and
 * lets Symbol, Graph or ApplyPasses do the work. New objects leave through ReturnObject, while
 * texts made for the caller stay in a ZBAPIThreadLocalEntry that the returned pointers refer to.
 * Symbols and graphs share nodes, so a change made through one handle can show through another.
 */
#include <kestro/json.h>
#include <zorbel/c_api.h>
#include <zorbel/c_api_common.h>
#include <zorbel/graph.h>
#include <zorbel/op.h>
#include <zorbel/pass.h>
#include <zorbel/symbol.h>

#include <locale>
#include <memory>
#include <sstream>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

using namespace zorbel;

namespace {

struct ZBAPIThreadLocalEntry : ReturnEntry, ThreadEntries<ZBAPIThreadLocalEntry> {};

/*! \brief The symbols of a list, which may be null if it is empty. */
std::vector<const Symbol*> SymbolList(uint32_t count, const ZBSymbolHandle* symbols,
                                      const char* name) {
  // The pointers are borrowed from the handles, so the caller's symbols must live as long as the
  // list is used.
  std::vector<const Symbol*> list;
  for (uint32_t i = 0; i < count; ++i) {
    // The array is looked at only once there is an element to read, which is why a null array
    // passes when count is 0.
    list.push_back(&Deref<Symbol>(NotNull(symbols, name)[i], name));
  }
  return list;
}

}  // namespace

// Operators

int ZBGetOpHandle(const char* name, ZBOpHandle* out) {
  // The handle is the registered operator itself, not a copy. Op::Get fails for an unknown name
  // before out is written.
  return Guard([&] { *CHECK_NOTNULL(out) = const_cast<Op*>(Op::Get(CHECK_NOTNULL(name))); });
}

int ZBListUniqueOps(uint32_t* out_size, ZBOpHandle** out_array) {
  return Guard([&] { ReturnRegistry<Op>(out_size, out_array); });
}

int ZBListAllOpNames(uint32_t* out_size, const char*** out_array) {
  return Guard([&] {
    // Aliases are listed too, so one operator can appear under several names.
    ZBAPIThreadLocalEntry::Get<ZBListAllOpNames>()->ReturnTexts(
        kestro::Registry<Op>::Get()->ListNamesAndAliases(), out_size, out_array);
  });
}

int ZBGetOpInfo(ZBOpHandle op, const char** name, const char** description, uint32_t* num_args,
                const char*** arg_names, const char*** arg_type_infos,
                const char*** arg_descriptions, const char** return_type) {
  return Guard([&] {
    ZBAPIThreadLocalEntry::Get<ZBGetOpInfo>()->ReturnInfo(Deref<const Op>(op, "op"), name,
                                                          description, num_args, arg_names,
                                                          arg_type_infos, arg_descriptions);
    if (return_type != nullptr) *return_type = nullptr;
  });
}

// Symbols

int ZBSymbolCreateAtomicSymbol(ZBOpHandle op, uint32_t num_param, const char* const* keys,
                               const char* const* vals, ZBSymbolHandle* out) {
  return Guard([&] {
    const auto params = TextPairs(num_param, keys, vals);
    // Of equal keys the first one stays.
    Symbol::Dict dict(params.begin(), params.end());
    // If the operator has a parser, CreateFunctor runs it at once, so a bad parameter fails here
    // and not at ZBSymbolCompose, which adds the inputs later.
    ReturnObject(Symbol::CreateFunctor(&Deref<const Op>(op, "op"), std::move(dict)), out);
  });
}

int ZBSymbolCreateVariable(const char* name, ZBSymbolHandle* out) {
  return Guard([&] { ReturnObject(Symbol::CreateVariable(CHECK_NOTNULL(name)), out); });
}

int ZBSymbolCreateGroup(uint32_t num_symbols, const ZBSymbolHandle* symbols, ZBSymbolHandle* out) {
  return Guard([&] {
    std::vector<Symbol> group;
    for (const Symbol* symbol : SymbolList(num_symbols, symbols, "symbols")) {
      // What is copied is the list of outputs. The nodes behind it are shared with the given
      // symbols, and a symbol given twice adds its outputs twice.
      group.push_back(*symbol);
    }
    ReturnObject(Symbol::CreateGroup(group), out);
  });
}

int ZBAddControlDeps(ZBSymbolHandle symbol, ZBSymbolHandle dependency) {
  return Guard([&] {
    Deref<Symbol>(symbol, "symbol").AddControlDeps(Deref<Symbol>(dependency, "dependency"));
  });
}

int ZBSymbolFree(ZBSymbolHandle symbol) {
  // Deleting null does nothing. Nodes that other symbols or graphs still hold outlive the symbol,
  // since NodePtr counts its owners.
  delete static_cast<Symbol*>(symbol);
  return 0;
}

int ZBSymbolCopy(ZBSymbolHandle symbol, ZBSymbolHandle* out) {
  return Guard([&] { ReturnObject(Deref<Symbol>(symbol, "symbol").Copy(), out); });
}

int ZBSymbolPrint(ZBSymbolHandle symbol, const char** out) {
  return Guard([&] {
    std::ostringstream os;
    // The classic locale keeps a global locale from grouping digits, which could turn index 1000
    // into 1,000.
    os.imbue(std::locale::classic());
    Deref<Symbol>(symbol, "symbol").Print(os);
    *CHECK_NOTNULL(out) = ZBAPIThreadLocalEntry::Get()->ReturnText(os.str());
  });
}

int ZBSymbolGetAttr(ZBSymbolHandle symbol, const char* key, const char** out, int* success) {
  return Guard([&] {
    CHECK_NOTNULL(out);
    // GetAttr writes straight into the thread's entry, so the pointer given out stays good after
    // the call. A missing key raises no error: success becomes 0 and out null.
    std::string* value = &ZBAPIThreadLocalEntry::Get<ZBSymbolGetAttr>()->result_string;
    *CHECK_NOTNULL(success) = Deref<Symbol>(symbol, "symbol").GetAttr(CHECK_NOTNULL(key), value);
    *out = *success ? value->c_str() : nullptr;
  });
}

int ZBSymbolSetAttrs(ZBSymbolHandle symbol, uint32_t num_param, const char* const* keys,
                     const char* const* vals) {
  return Guard([&] { Deref<Symbol>(symbol, "symbol").SetAttrs(TextPairs(num_param, keys, vals)); });
}

int ZBSymbolListAttrs(ZBSymbolHandle symbol, int option, uint32_t* out_size,
                      const char*** out_array) {
  return Guard([&] {
    // Keys and values alternate in one flat list, and the size is halved at the end to count
    // pairs: 3 attributes give 6 texts and a size of 3.
    std::vector<std::string> texts;
    for (const auto& [key, value] :
         Deref<Symbol>(symbol, "symbol").ListAttrs(static_cast<Symbol::ListAttrOption>(option))) {
      texts.push_back(key);
      texts.push_back(value);
    }
    ZBAPIThreadLocalEntry::Get<ZBSymbolListAttrs>()->ReturnTexts(texts, out_size, out_array);
    *out_size /= 2;
  });
}

int ZBSymbolListInputVariables(ZBSymbolHandle symbol, int option, uint32_t* out_size,
                               ZBSymbolHandle** out_array) {
  return Guard([&] {
    std::vector<Symbol> variables;
    for (const NodePtr& node :
         Deref<Symbol>(symbol, "symbol").ListInputs(static_cast<Symbol::ListInputOption>(option))) {
      variables.push_back({{{node}}});
    }
    ZBAPIThreadLocalEntry::Get<ZBSymbolListInputVariables>()->ReturnObjects(std::move(variables),
                                                                            out_size, out_array);
  });
}

int ZBSymbolListInputNames(ZBSymbolHandle symbol, int option, uint32_t* out_size,
                           const char*** out_array) {
  return Guard([&] {
    ZBAPIThreadLocalEntry::Get<ZBSymbolListInputNames>()->ReturnTexts(
        Deref<Symbol>(symbol, "symbol")
            .ListInputNames(static_cast<Symbol::ListInputOption>(option)),
        out_size, out_array);
  });
}

int ZBSymbolListOutputNames(ZBSymbolHandle symbol, uint32_t* out_size, const char*** out_array) {
  return Guard([&] {
    ZBAPIThreadLocalEntry::Get<ZBSymbolListOutputNames>()->ReturnTexts(
        Deref<Symbol>(symbol, "symbol").ListOutputNames(), out_size, out_array);
  });
}

int ZBSymbolGetOutput(ZBSymbolHandle symbol, uint32_t index, ZBSymbolHandle* out) {
  return Guard([&] { ReturnObject(Deref<Symbol>(symbol, "symbol")[index], out); });
}

int ZBSymbolGetInternals(ZBSymbolHandle symbol, ZBSymbolHandle* out) {
  return Guard([&] { ReturnObject(Deref<Symbol>(symbol, "symbol").GetInternals(), out); });
}

int ZBSymbolCompose(ZBSymbolHandle symbol, const char* name, uint32_t num_args,
                    const char* const* keys, const ZBSymbolHandle* args) {
  return Guard([&] {
    std::vector<const Symbol*> positional = SymbolList(num_args, args, "args");
    std::unordered_map<std::string, const Symbol*> keyword;
    // With keys every argument is a keyword argument, without them every one is positional; the
    // two cannot be mixed here. If a key comes twice, the last argument wins.
    if (keys != nullptr) {
      for (uint32_t i = 0; i < num_args; ++i) keyword[CHECK_NOTNULL(keys[i])] = positional[i];
      positional.clear();
    }
    Deref<Symbol>(symbol, "symbol").Compose(positional, keyword, name != nullptr ? name : "");
  });
}

// Graphs

int ZBGraphCreate(ZBSymbolHandle symbol, ZBGraphHandle* out) {
  return Guard([&] {
    Graph graph;
    // The graph gets the same nodes as the symbol, so composing the symbol later can change the
    // graph as well.
    graph.outputs = Deref<Symbol>(symbol, "symbol").outputs;
    ReturnObject(std::move(graph), out);
  });
}

int ZBGraphFree(ZBGraphHandle graph) {
  delete static_cast<Graph*>(graph);
  return 0;
}

int ZBGraphGetSymbol(ZBGraphHandle graph, ZBSymbolHandle* out) {
  return Guard([&] { ReturnObject(Symbol{Deref<Graph>(graph, "graph").outputs}, out); });
}

int ZBGraphSetJSONAttr(ZBGraphHandle graph, const char* key, const char* json) {
  return Guard([&] {
    std::istringstream is(CHECK_NOTNULL(json));
    // The text is parsed before the attribute is touched, so text that fails to parse leaves the
    // old value in place.
    kestro::any value;
    kestro::JSONReader(&is).Read(&value);
    // A new value replaces the old one instead of changing it, since the attributes that
    // ZBGraphApplyPasses copies share their values by pointer.
    Deref<Graph>(graph, "graph").attrs[CHECK_NOTNULL(key)] =
        std::make_shared<kestro::any>(std::move(value));
  });
}

int ZBGraphGetJSONAttr(ZBGraphHandle graph, const char* key, const char** out, int* success) {
  return Guard([&] {
    CHECK_NOTNULL(out);
    CHECK_NOTNULL(success);
    const auto& attrs = Deref<Graph>(graph, "graph").attrs;
    const auto it = attrs.find(CHECK_NOTNULL(key));
    // For a missing key success becomes 0 and out keeps what it held, so success has to be read
    // first.
    if (it != attrs.end()) {
      std::ostringstream os;
      kestro::JSONWriter(&os).Write(*it->second);
      *out = ZBAPIThreadLocalEntry::Get()->ReturnText(os.str());
    }
    *success = it != attrs.end();
  });
}

int ZBGraphSetNodeEntryListAttr_(ZBGraphHandle graph, const char* key, ZBSymbolHandle symbol) {
  return Guard([&] {
    Deref<Graph>(graph, "graph")
        .SetAttr(CHECK_NOTNULL(key), Deref<Symbol>(symbol, "symbol").outputs);
  });
}

int ZBGraphApplyPasses(ZBGraphHandle graph, uint32_t num_pass, const char* const* pass_names,
                       ZBGraphHandle* out) {
  return Guard([&] {
    // With no passes the array of names may be null, and the result is a graph with the same
    // outputs and attributes.
    if (num_pass != 0) CHECK_NOTNULL(pass_names);
    std::vector<std::string> names;
    for (uint32_t i = 0; i < num_pass; ++i) names.push_back(CHECK_NOTNULL(pass_names[i]));
    // Its nodes are numbered anew: they belong to a symbol too, which may have been composed since.
    const Graph& given = Deref<Graph>(graph, "graph");
    Graph source;
    source.outputs = given.outputs;
    source.attrs = given.attrs;
    ReturnObject(ApplyPasses(std::move(source), names), out);
  });
}
