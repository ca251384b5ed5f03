/*
 * Checks how symbols are composed, copied, named, given attributes and printed, using small
 * operators that are registered before the tests run and looked up with the prefix _test_. Make
 * turns such an operator into a symbol and can compose it with inputs; Print gives the text by
 * which a test sees whether a graph has changed. Copying a Symbol shares its nodes, so a change
 * made through one symbol shows in others that reach the same node. Several tests depend on that
 * sharing, and on the order in which their symbols are composed.
 */
#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>
#include <zorbel/symbol.h>

#include <sstream>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "testing.h"

using namespace zorbel;

namespace {

using Names = std::vector<std::string>;
using Kwargs = std::unordered_map<std::string, const Symbol*>;

// Positions matter here: the names are matched to inputs by index, and the hook below knows the
// bias only as index 2.
ZORBEL_REGISTER_OP("_test_layer")
    .set_num_inputs(3)
    .set_attr<FListInputNames>("FListInputNames",
                               [](const NodeAttrs&) {
                                 return Names{"data", "weight", "bias"};
                               })
    .set_attr<FSetInputVarAttrOnCompose>("FSetInputVarAttrOnCompose",
                                         [](const NodeAttrs&, const NodePtr& variable, int index) {
                                           // The hook also runs for a variable that the caller
                                           // passes in, not just for one that Compose creates: y
                                           // gets this attribute when it is given as the bias.
                                           if (index == 2)
                                             variable->attrs.dict["__init__"] = "zero";
                                         });
// The third output is hidden: it is missing from the listed names, and index 2 is already out of
// range for users.
ZORBEL_REGISTER_OP("_test_split")
    .set_num_outputs(3)
    .set_attr<FNumVisibleOutputs>("FNumVisibleOutputs", [](const NodeAttrs&) { return 2; });
// With any number of inputs there are no names to match, so keyword arguments are refused.
ZORBEL_REGISTER_OP("_test_join").set_num_inputs(Op::kAnyNumber);
ZORBEL_REGISTER_OP("_test_pair").set_num_inputs(2);
// The parser sees the whole dictionary, so one bad key also makes a later, harmless change fail.
ZORBEL_REGISTER_OP("_test_picky").set_attr_parse_fn([](NodeAttrs* attrs) {
  CHECK(!attrs->dict.count("odd")) << "refused";
});
/*! \brief Writes to its second input. */
ZORBEL_REGISTER_OP("_test_update")
    .set_num_inputs(2)
    .set_attr<FListInputNames>("FListInputNames",
                               [](const NodeAttrs&) {
                                 // "state" must stay at position 1, the index that FMutateInputs
                                 // gives below.
                                 return Names{"grad", "state"};
                               })
    .set_attr<FListOutputNames>("FListOutputNames", [](const NodeAttrs&) { return Names{"new"}; })
    .set_attr<FMutateInputs>("FMutateInputs",
                             [](const NodeAttrs&) { return std::vector<uint32_t>{1}; });

// The symbol has no inputs and no name yet; it is what Compose expects for a first composition.
Symbol Make(const std::string& op, Symbol::Dict attrs = {}) {
  return Symbol::CreateFunctor(Op::Get("_test_" + op), std::move(attrs));
}

// Inputs are passed by position only. Fewer than the operator takes is fine if it names its
// inputs, as the rest become variables.
Symbol Make(const std::string& op, const std::string& name, const std::vector<Symbol>& inputs) {
  std::vector<const Symbol*> args;
  // The loop variable has to be a reference: the pointers must refer to the caller's elements,
  // which live until Compose is done, and not to copies that end with each round.
  for (const Symbol& input : inputs) args.push_back(&input);
  Symbol symbol = Make(op);
  symbol.Compose(args, {}, name);
  return symbol;
}

std::string Print(const Symbol& symbol) {
  std::ostringstream os;
  symbol.Print(os);
  return os.str();
}

// The test framework builds a new fixture for each test, so writes and attributes that one test
// leaves on x or y don't reach the next. The const covers the Symbol alone; its node can still be
// changed, and some tests do so.
struct SymbolTest : ::testing::Test {
  const Symbol x = Symbol::CreateVariable("x");
  const Symbol y = Symbol::CreateVariable("y");
};

}  // namespace

TEST_F(SymbolTest, GetsVariablesForInputsLeftOut) {
  Symbol layer = Make("layer", {{"num", "4"}});
  // x takes the first position and y the bias by name. Only the weight is left, and it becomes a
  // variable named after the layer, fc1_weight.
  layer.Compose(std::vector<const Symbol*>{&x}, {{"bias", &y}}, "fc1");
  EXPECT_EQ(layer.ListInputNames(Symbol::kAllInputs), (Names{"x", "fc1_weight", "y"}));
  const std::vector<NodePtr> inputs = layer.ListInputs(Symbol::kAllInputs);
  // A variable that Compose creates takes over the attributes of the operator it was made for.
  EXPECT_EQ(inputs[1]->attrs.dict, (Symbol::Dict{{"num", "4"}}));
  // y was passed in, so it doesn't get "num", only what the hook sets.
  EXPECT_EQ(inputs[2]->attrs.dict, (Symbol::Dict{{"__init__", "zero"}}));
  // An empty name adds no prefix, not even the underscore.
  EXPECT_EQ(Make("layer", "", {}).ListInputNames(Symbol::kAllInputs),
            (Names{"data", "weight", "bias"}));
  // x is an input twice but is listed once, at its first place.
  EXPECT_EQ(Make("join", "all", {x, x, y}).ListInputNames(Symbol::kAllInputs), (Names{"x", "y"}));
}

// Every refused composition leaves the symbol as it was, so that a proper one still works.
TEST_F(SymbolTest, SurvivesAFailedComposition) {
  const Symbol two = Make("split");
  const Symbol fresh = Make("layer");
  const Symbol pair = Make("pair");
  const Symbol join = Make("join");
  const Symbol composed = Make("layer", "old", {x});
  const Symbol deep = Make("layer", "deep", {composed});
  // Two separate nodes with the same name, so the keyword "a" can't tell which one is meant.
  const Symbol twins =
      Make("pair", "old", {Symbol::CreateVariable("a"), Symbol::CreateVariable("a")});
  const Symbol update = Make("update", "old", {x});
  // This one is already an input of `user` while it has no inputs itself. Composing it with `user`
  // would therefore close a cycle through two nodes.
  const Symbol used = Make("pair");
  const Symbol user = Make("pair", "user", {used, x});
  // The arguments are plain pointers to the symbols above, which must outlive the table. A
  // null-free entry names the symbol to compose, what it gets and the error.
  const struct {
    const Symbol* symbol;
    std::vector<const Symbol*> args;
    Kwargs kwargs;
    const char* error;
  } cases[] = {
      {&fresh, {&x, &x, &x, &x}, {}, "Incorrect number of arguments, requires 3, provided 4"},
      {&fresh,
       {&x},
       {{"wieght", &y}},
       "Symbol.ComposeKeyword argument name wieght not found.\nCandidate "
       "arguments:\n\t[0]weight\n\t[1]bias\n"},
      {&fresh,
       {&x},
       {{"data", &y}},
       "Symbol.ComposeKeyword argument name data not found.\nCandidate "
       "arguments:\n\t[0]weight\n\t[1]bias\n"},
      {&fresh,
       {&x, &x, &x},
       {{"data", &y}},
       "Symbol.ComposeKeyword argument name data not found.\nCandidate arguments:\n"},
      {&fresh, {&x, &two}, {}, "Argument 1 is a tuple, single value is required"},
      {&fresh, {}, {{"data", &two}}, "Keyword Argument data is a tuple, single value is required"},
      {&fresh, {&x, &fresh}, {}, "A symbol cannot be an input of itself"},
      {&used, {&x, &user}, {}, "A symbol cannot be an input of itself"},
      {&pair, {&x}, {}, "Not enough argument to call operator _test_pair"},
      {&join, {&x}, {{"data", &y}}, "Variable length function do not accept kwargs"},
      {&x, {}, {}, "Variable cannot be composed"},
      {&composed, {&y}, {}, "General composition only support kwargs for now"},
      {&composed,
       {},
       {{"z", &y}},
       "Symbol.ComposeKeyword argument name z not found.\nCandidate "
       "arguments:\n\t[0]x\n\t[1]old_weight\n\t[2]old_bias\n"},
      {&composed, {}, {{"x", &composed}}, "A symbol cannot be an input of itself"},
      {&deep, {}, {{"x", &deep}}, "A symbol cannot be an input of itself"},
      {&composed, {}, {{"x", &deep}}, "A symbol cannot be an input of itself"},
      {&twins, {}, {{"a", &y}}, "Keyword argument name a stands for several variables"},
      {&twins, {}, {{"a", &y}, {"b", &y}}, "Keyword argument name b not found."},
      {&update, {}, {{"x", &y}, {"old_state", &composed}}, "Mutation target can only be Variable"},
  };
  for (const auto& c : cases) {
    // The copy still shares its nodes with the table's symbol, so anything a failed call left
    // behind would also disturb the cases after it.
    Symbol symbol = *c.symbol;
    const std::string before = Print(symbol);
    EXPECT_ERROR(symbol.Compose(c.args, c.kwargs, "new"), c.error);
    EXPECT_EQ(Print(symbol), before);
  }
}

TEST_F(SymbolTest, ReplacesVariablesByName) {
  Symbol inner = Make("pair", "inner", {x, y});
  Symbol outer = Make("join", "outer", {inner, x});
  const Symbol z = Symbol::CreateVariable("z");
  // The call form leaves `outer` alone and returns a new symbol. Both replacements happen at once:
  // y becomes x, and this x is not replaced by z in turn, which gives z and x.
  const Symbol composed = outer({}, {{"x", &z}, {"y", &x}}, "renamed");
  EXPECT_EQ(outer.ListInputNames(Symbol::kAllInputs), (Names{"x", "y"}));
  EXPECT_EQ(composed.ListInputNames(Symbol::kAllInputs), (Names{"z", "x"}));
  EXPECT_EQ(composed.ListOutputNames(), Names{"renamed_output"});
  // Compose works in place. It changes the node that `outer` shares with `inner`, so `inner` now
  // reads z as well.
  outer.Compose({}, {{"x", &z}}, "outer");
  EXPECT_EQ(inner.ListInputNames(Symbol::kAllInputs), (Names{"z", "y"}));
}

// The versions depend on the order of these compositions. A plain read records the count of writes
// so far, a written input the count after its own write.
TEST_F(SymbolTest, CountsWritesToVariables) {
  const Symbol state = Symbol::CreateVariable("state");
  const Symbol first = Make("update", "first", {x, state});
  const Symbol read = Make("pair", "read", {state, x});
  // The same variable is read as the gradient at version 1, left by `first`, and then written as
  // the state, which makes it version 2.
  Symbol second = Make("update", "second", {state, state});
  // GetChildren yields one entry for each input, duplicates included, so the versions come in
  // input order.
  const auto versions = [](const Symbol& symbol) {
    std::vector<uint32_t> result;
    for (const NodeEntry& e : symbol.GetChildren().outputs) result.push_back(e.version);
    return result;
  };
  EXPECT_EQ(versions(first), (std::vector<uint32_t>{0, 1}));
  EXPECT_EQ(versions(read), (std::vector<uint32_t>{1, 0}));
  EXPECT_EQ(versions(second), (std::vector<uint32_t>{1, 2}));

  // What some operator writes is a state, even if others only read it.
  const Symbol all = Symbol::CreateGroup({read, first});
  EXPECT_EQ(all.ListInputNames(Symbol::kReadOnlyInputs), Names{"x"});
  EXPECT_EQ(all.ListInputNames(Symbol::kMutatedInputs), Names{"state"});
  // A value that matches none of the options gives an empty list, not an error.
  EXPECT_EQ(all.ListInputNames(static_cast<Symbol::ListInputOption>(3)), Names{});
  // The first internal output is the state, reached first through `read`. Its count is 2 although
  // `second` is not in this group, because the variable's node keeps it.
  EXPECT_EQ(all.GetInternals().outputs[0].version, 2);

  // A composition that fails at one of several writers leaves no write behind.
  Symbol writers = Symbol::CreateGroup({first, second});
  // `read` is the output of an operator and can't be written to, so it can't take the place of the
  // state.
  EXPECT_ERROR(writers.Compose({}, {{"state", &read}}, "new"), "Mutation target");
  EXPECT_EQ(all.GetInternals().outputs[0].version, 2);
  // Without inputs there is none to write to.
  EXPECT_ERROR(Make("update").ListInputs(Symbol::kMutatedInputs), "writes to an input");
}

TEST_F(SymbolTest, NamesItsOutputs) {
  const Symbol split = Make("split", "s", {x});
  EXPECT_EQ(split.ListOutputNames(), (Names{"s_output0", "s_output1"}));
  EXPECT_EQ(split[1].ListOutputNames(), Names{"s_output1"});
  // Without a node name the output name stands alone, with no leading underscore.
  EXPECT_EQ(Make("pair").ListOutputNames(), Names{"output"});
  EXPECT_EQ(Make("update", "u", {x, y}).ListOutputNames(), Names{"u_new"});
  // The join uses only one output of the split, yet the internals hold both visible ones. Nodes
  // come after their inputs.
  EXPECT_EQ(Make("join", "j", {split[0], y}).GetInternals().ListOutputNames(),
            (Names{"x", "s_output0", "s_output1", "y", "j_output"}));
  EXPECT_ERROR(split[2], "(2 vs. 2) Symbol only accept nonnegative index");
  Symbol hidden = Make("update");
  // Points at a second output, while the operator gives a name for one only.
  hidden.outputs[0].index = 1;
  EXPECT_ERROR(hidden.ListOutputNames(), "does not name all outputs");
}

TEST_F(SymbolTest, HasAttributesOfItsNode) {
  Symbol split = Make("split", "s", {Symbol::CreateVariable("v")});
  // The pairs are applied in order, so the later "k" wins. "name" renames the node and is not
  // stored among its attributes.
  split.SetAttrs({{"k", "1"}, {"k", "2"}, {"name", "renamed"}});
  std::string value = "untouched";
  EXPECT_FALSE(split.GetAttr("other", &value));
  EXPECT_EQ(value, "untouched");
  EXPECT_TRUE(split.GetAttr("k", &value));
  EXPECT_EQ(value, "2");
  EXPECT_TRUE(split.GetAttr("name", &value));
  EXPECT_EQ(value, "renamed");
  // This reaches the variable v through the split's input, and must not touch the split's own "k".
  split.GetChildren().SetAttrs({{"k", "3"}});
  EXPECT_EQ(split.ListAttrs(Symbol::kShallowAttrs), (Symbol::Dict{{"k", "2"}}));
  // Keys are prefixed with the name of their node, here already the new one.
  EXPECT_EQ(split.ListAttrs(Symbol::kRecursiveAttrs),
            (Symbol::Dict{{"v$k", "3"}, {"renamed$k", "2"}}));

  Symbol picky = Make("picky", "p", {x});
  const std::string before = Print(picky);
  // The name comes before the refused key, so a call that stopped halfway would show up as a
  // renamed node.
  EXPECT_ERROR(picky.SetAttrs({{"name", "q"}, {"odd", "1"}}), "refused");
  EXPECT_EQ(Print(picky), before);
  // Writing to the dictionary directly bypasses the parser. From here on each run of it fails.
  picky.outputs[0].node->attrs.dict["odd"] = "1";
  // Succeeds in spite of "odd", because neither a name nor a key of the form __note__ makes the
  // parser run.
  picky.SetAttrs({{"name", "q"}, {"__note__", "1"}});
  // "even" does make it run, and it then finds the "odd" from before.
  EXPECT_ERROR(picky.SetAttrs({{"even", "1"}, {"__note__", "1"}}), "refused");

  Symbol group = Symbol::CreateGroup({split, x});
  EXPECT_FALSE(group.GetAttr("name", &value));
  EXPECT_ERROR(group.SetAttrs({{"k", "4"}}), "only works for non-grouped symbol");
  EXPECT_EQ(split.ListAttrs(Symbol::kShallowAttrs), (Symbol::Dict{{"k", "2"}}));
}

// A control dependency has to run first, so neither the symbol itself nor one computed from it
// will do. In the group, x alone would be allowed, but `outer` spoils it; the printed graph shows
// that x was not added either.
TEST_F(SymbolTest, RefusesToRunAfterWhatNeedsIt) {
  Symbol inner = Make("pair", "inner", {x, y});
  const Symbol outer = Make("pair", "outer", {inner, y});
  const std::string before = Print(outer);
  for (const Symbol& later : {inner, outer, Symbol::CreateGroup({x, outer})}) {
    EXPECT_ERROR(inner.AddControlDeps(later), "A symbol cannot be an input of itself");
  }
  EXPECT_EQ(Print(outer), before);
}

// Queries on an empty group answer "nothing", while calls that would change a node are errors.
TEST_F(SymbolTest, WithoutOutputsHasNothing) {
  Symbol nothing = Symbol::CreateGroup({});
  std::string value;
  EXPECT_FALSE(nothing.GetAttr("name", &value));
  EXPECT_TRUE(nothing.ListAttrs(Symbol::kShallowAttrs).empty());
  EXPECT_ERROR(nothing.SetAttrs({{"k", "1"}}), "outputs");
  EXPECT_ERROR(nothing.Compose({}, {}, ""), "outputs");
  EXPECT_EQ(Print(nothing), "Symbol Outputs:\n");
}

TEST_F(SymbolTest, CopiesTheWholeGraph) {
  const Symbol shared = Make("pair", "shared", {x, y});
  // Using one node twice shows whether the copy keeps it as one node or splits it in two.
  Symbol top = Make("join", "top", {shared, shared});
  top.AddControlDeps(y);
  const Symbol copy = top.Copy();
  EXPECT_EQ(Print(copy), Print(top));
  const std::vector<NodeEntry>& inputs = copy.outputs[0].node->inputs;
  EXPECT_EQ(inputs[0].node, inputs[1].node);
  // y is reached both as an input and as a control dependency, and both must lead to the same
  // copy.
  EXPECT_EQ(inputs[0].node->inputs[1].node, copy.outputs[0].node->control_deps[0]);
  inputs[0].node->attrs.name = "changed";
  EXPECT_EQ(shared.outputs[0].node->attrs.name, "shared");
}

TEST_F(SymbolTest, IsPrintedForPeople) {
  Symbol sum = Make("pair", "sum", {x, Make("split", "s", {y})[1]});
  // Set in the order b, a, but printed sorted by key.
  sum.SetAttrs({{"b", "2"}, {"a", "1"}});
  sum.AddControlDeps(y);
  EXPECT_EQ(Print(x), "Variable:x\n");
  EXPECT_EQ(Print(Make("pair")), "AtomicFunctor  Op:_test_pair\n");
  // Inputs appear before the nodes that use them. A version is printed only for variable inputs,
  // so s(1), an operator's second output, has none.
  EXPECT_EQ(Print(sum), R"(Symbol Outputs:
	output[0]=sum(0)
Variable:x
Variable:y
--------------------
Op:_test_split, Name=s
Inputs:
	arg[0]=y(0) version=0
--------------------
Op:_test_pair, Name=sum
Inputs:
	arg[0]=x(0) version=0
	arg[1]=s(1)
Attrs:
	a=1
	b=2
Control deps:
	cdep[0]=y
)");
}
