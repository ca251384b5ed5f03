/*
 * Calls the C interface the way a client in another language would, with handles, arrays and out
 * pointers. A call returns 0 on success and -1 on failure, and ZBGetLastError then gives the
 * message for the calling thread. The tests run from looking up operators, through composing
 * symbols, to graphs with JSON attributes and passes. Symbols and graphs that a call hands out are
 * freed by the test, including those that arrive in a list of input variables, while operator
 * handles are not.
 */
#include <gmock/gmock.h>
#include <kestro/json.h>
#include <zorbel/c_api.h>
#include <zorbel/op.h>

#include <algorithm>
#include <string>
#include <thread>
#include <vector>

namespace {

ZORBEL_REGISTER_OP("_test_c_op")
    .describe("An operator.")
    .set_num_inputs(2)
    .add_argument("lhs", "ndarray-or-symbol", "The first.")
    .add_argument("rhs", "ndarray-or-symbol", "The second.")
    .add_alias("_test_c_alias");
// Has no description or arguments, to show what the interface reports for them. Its parser throws
// an int, which is not a std::exception, so the interface needs a handler for exceptions of any
// type to turn it into a status.
ZORBEL_REGISTER_OP("_test_c_bare").set_attr_parse_fn([](zorbel::NodeAttrs* attrs) {
  if (attrs->dict.count("odd")) throw 1;
});
// Lets an attribute of this type be read and written as a JSON pair of type name and value, such
// as ["list_int", [1, 2]].
KESTRO_JSON_ENABLE_ANY("list_int", std::vector<int>);

ZBOpHandle GetOp(const char* name) {
  ZBOpHandle op = nullptr;
  // EXPECT is used because ASSERT returns without a value and so cannot stand in a function that
  // returns one. On failure the caller gets the null handle.
  EXPECT_EQ(ZBGetOpHandle(name, &op), 0) << ZBGetLastError();
  return op;
}

ZBSymbolHandle Variable(const char* name) {
  ZBSymbolHandle symbol = nullptr;
  EXPECT_EQ(ZBSymbolCreateVariable(name, &symbol), 0) << ZBGetLastError();
  return symbol;
}

// Copies the texts, so the result stays valid whatever later calls do with the array.
std::vector<std::string> List(uint32_t size, const char** texts) { return {texts, texts + size}; }

}  // namespace

TEST(ZBInterface, DescribesOperators) {
  const ZBOpHandle op = GetOp("_test_c_op");
  EXPECT_EQ(GetOp("_test_c_alias"), op);

  uint32_t size = 0;
  const char** names = nullptr;
  ASSERT_EQ(ZBListAllOpNames(&size, &names), 0);
  const std::vector<std::string> all = List(size, names);
  // The list of names holds aliases as well, in sorted order, whereas the list of operators below
  // holds an operator once however many names it has.
  EXPECT_TRUE(std::is_sorted(all.begin(), all.end()));
  EXPECT_TRUE(std::count(all.begin(), all.end(), "_test_c_alias"));
  ZBOpHandle* ops = nullptr;
  ASSERT_EQ(ZBListUniqueOps(&size, &ops), 0);
  EXPECT_EQ(std::count(ops, ops + size, op), 1);

  // `return_type` starts as non-null so that the later check proves the call has written null to
  // it.
  const char *name, *description, *return_type = "";
  const char **args, **types, **descriptions;
  ASSERT_EQ(ZBGetOpInfo(op, &name, &description, &size, &args, &types, &descriptions, &return_type),
            0);
  EXPECT_STREQ(name, "_test_c_op");
  EXPECT_STREQ(description, "An operator.");
  EXPECT_EQ(List(size, args), (std::vector<std::string>{"lhs", "rhs"}));
  EXPECT_STREQ(types[1], "ndarray-or-symbol");
  EXPECT_STREQ(descriptions[1], "The second.");
  EXPECT_EQ(return_type, nullptr);
  // The last out pointer may be null if the caller does not want the return type. With no
  // arguments, the size is 0 and the array is null.
  ASSERT_EQ(ZBGetOpInfo(GetOp("_test_c_bare"), &name, &description, &size, &args, &types,
                        &descriptions, nullptr),
            0);
  EXPECT_EQ(size, 0);
  EXPECT_EQ(args, nullptr);
}

TEST(ZBInterface, BuildsSymbols) {
  // The same key twice shows which one counts: creating the symbol keeps the first value, "1",
  // while ZBSymbolSetAttrs further down keeps the last, "2".
  const char* keys[] = {"a", "a"};
  const char* vals[] = {"1", "2"};
  ZBSymbolHandle sum = nullptr;
  ASSERT_EQ(ZBSymbolCreateAtomicSymbol(GetOp("_test_c_op"), 2, keys, vals, &sum), 0);
  const char* value = "";
  int success = -1;
  ASSERT_EQ(ZBSymbolGetAttr(sum, "a", &value, &success), 0);
  EXPECT_STREQ(value, "1");
  // A missing attribute is not an error: the status is still 0, and `success` tells that nothing
  // was found.
  ASSERT_EQ(ZBSymbolGetAttr(sum, "b", &value, &success), 0);
  EXPECT_EQ(value, nullptr);
  EXPECT_EQ(success, 0);

  ZBSymbolHandle args[] = {Variable("x"), Variable("y")};
  // Without keys the arguments are matched by position, so x becomes lhs and y becomes rhs.
  ASSERT_EQ(ZBSymbolCompose(sum, "sum", 2, nullptr, args), 0) << ZBGetLastError();
  // Composing again replaces variables by name. Both keys are "y", with x and then y as values;
  // had the first counted, x would have taken the place of y.
  const char* variables[] = {"y", "y"};
  ASSERT_EQ(ZBSymbolCompose(sum, nullptr, 2, variables, args), 0) << "the later y counts";
  uint32_t size = 0;
  const char** names = nullptr;
  ASSERT_EQ(ZBSymbolListInputNames(sum, ZB_ALL_INPUTS, &size, &names), 0);
  EXPECT_EQ(List(size, names), (std::vector<std::string>{"x", "y"}));
  ASSERT_EQ(ZBSymbolListInputNames(sum, ZB_MUTATED_INPUTS, &size, &names), 0);
  EXPECT_EQ(size, 0);
  EXPECT_EQ(names, nullptr);
  // The size counts pairs, so one attribute fills two places of the array, key and then value.
  ASSERT_EQ(ZBSymbolListAttrs(sum, ZB_SHALLOW_ATTRS, &size, &names), 0);
  EXPECT_EQ(size, 1);
  EXPECT_EQ(List(2, names), (std::vector<std::string>{"a", "1"}));
  ASSERT_EQ(ZBSymbolSetAttrs(sum, 2, keys, vals), 0);
  ASSERT_EQ(ZBSymbolGetAttr(sum, "a", &value, &success), 0);
  EXPECT_STREQ(value, "2") << "the later a counts";

  ZBSymbolHandle* inputs = nullptr;
  // The handles in the list belong to the caller and are freed below along with the others.
  ASSERT_EQ(ZBSymbolListInputVariables(sum, ZB_ALL_INPUTS, &size, &inputs), 0);
  ASSERT_EQ(size, 2);
  ASSERT_EQ(ZBSymbolPrint(inputs[1], &value), 0);
  EXPECT_STREQ(value, "Variable:y\n");

  // Makes `sum` wait for x, as the printed cdep[0] shows. The opposite order is then refused.
  ASSERT_EQ(ZBAddControlDeps(sum, args[0]), 0);
  EXPECT_EQ(ZBAddControlDeps(args[0], sum), -1) << "each would wait for the other";
  ASSERT_EQ(ZBSymbolPrint(sum, &value), 0);
  EXPECT_THAT(value, ::testing::EndsWith("Control deps:\n\tcdep[0]=x\n"));
  for (ZBSymbolHandle symbol : {sum, args[0], args[1], inputs[0], inputs[1]}) ZBSymbolFree(symbol);
  EXPECT_EQ(ZBSymbolFree(nullptr), 0);
}

TEST(ZBInterface, TurnsEveryErrorIntoAStatus) {
  // The last error is kept per thread, so a new thread has none, whatever failed on this one
  // before.
  std::thread([] { EXPECT_STREQ(ZBGetLastError(), ""); }).join();
  // The status is an argument, so the tested call has finished before the body reads its message.
  const auto expect_error = [](int status, const std::string& text) {
    EXPECT_EQ(status, -1);
    EXPECT_NE(std::string(ZBGetLastError()).find(text), std::string::npos) << ZBGetLastError();
  };
  ZBSymbolHandle symbol = nullptr;
  ZBOpHandle op = nullptr;
  // With a count of 2 the null key is reached and reported. With a count of 1 it is not, and "odd"
  // makes the parser throw.
  const char* keys[] = {"odd", nullptr};
  const char* vals[] = {"1", "2"};
  expect_error(ZBGetOpHandle("_test_nobody", &op), "Operator _test_nobody is not registered");
  expect_error(ZBGetOpHandle(nullptr, &op), "name");
  expect_error(ZBGetOpHandle("_test_c_op", nullptr), "out");
  expect_error(ZBSymbolCopy(nullptr, &symbol), "symbol");
  // The array pointer is valid here, but its one element is still a null handle.
  expect_error(ZBSymbolCreateGroup(1, &symbol, &symbol), "symbols");
  expect_error(ZBSymbolCreateAtomicSymbol(GetOp("_test_c_bare"), 2, keys, vals, &symbol), "keys");
  expect_error(ZBSymbolCreateAtomicSymbol(GetOp("_test_c_bare"), 1, keys, vals, &symbol),
               "unknown type");
  // The failed calls have left their out pointer alone.
  EXPECT_EQ(symbol, nullptr);

  // A count of 0 allows a null array and gives an empty group, a valid symbol with which the next
  // call gets as far as checking `out`.
  ASSERT_EQ(ZBSymbolCreateGroup(0, nullptr, &symbol), 0);
  expect_error(ZBSymbolCopy(symbol, nullptr), "out");
  ASSERT_EQ(ZBSymbolFree(symbol), 0);
  ASSERT_EQ(ZBSymbolCreateVariable("x", &symbol), 0);
  EXPECT_NE(std::string(ZBGetLastError()), "") << "success does not clear the last error";
  std::thread([] { EXPECT_STREQ(ZBGetLastError(), ""); }).join();
  ZBAPISetLastError("mine");
  EXPECT_STREQ(ZBGetLastError(), "mine");
  ZBSymbolFree(symbol);
}

TEST(ZBInterface, PassesAttributesOfGraphsAsJson) {
  const ZBSymbolHandle x = Variable("x");
  ZBGraphHandle graph = nullptr;
  ZBGraphHandle copy = nullptr;
  ASSERT_EQ(ZBGraphCreate(x, &graph), 0);
  // For a missing attribute the call returns 0 and leaves this pointer as it was, so a caller must
  // look at `success`.
  const char* json = "untouched";
  int success = -1;
  ASSERT_EQ(ZBGraphGetJSONAttr(graph, "key", &json, &success), 0);
  EXPECT_STREQ(json, "untouched");
  EXPECT_EQ(success, 0);

  // Spacing in the input is free; what is read back below has the writer's own spacing.
  ASSERT_EQ(ZBGraphSetJSONAttr(graph, "key", R"( ["list_int",[1, 2]])"), 0) << ZBGetLastError();
  // Applying no passes gives a second graph with the same attributes.
  ASSERT_EQ(ZBGraphApplyPasses(graph, 0, nullptr, &copy), 0);
  // Cut off in the middle, without a value, with an unknown type name, and with no text. None of
  // them disturbs the value set before.
  for (const char* malformed : {R"(["list_int", [1, 2)", R"(["list_int"])", R"(["?", 1])", ""}) {
    EXPECT_EQ(ZBGraphSetJSONAttr(graph, "key", malformed), -1) << malformed;
  }
  ASSERT_EQ(ZBGraphGetJSONAttr(graph, "key", &json, &success), 0);
  EXPECT_STREQ(json, R"(["list_int", [1, 2]])");
  EXPECT_EQ(success, 1);

  // Replaces the value with a list of node entries, which cannot be written as JSON here, so the
  // getter fails instead of reporting a missing attribute.
  ASSERT_EQ(ZBGraphSetNodeEntryListAttr_(graph, "key", x), 0);
  EXPECT_EQ(ZBGraphGetJSONAttr(graph, "key", &json, &success), -1);
  ZBGraphFree(graph);
  // The copy still has the old value after the original was changed and freed, so it depends on
  // neither.
  ASSERT_EQ(ZBGraphGetJSONAttr(copy, "key", &json, &success), 0);
  EXPECT_STREQ(json, R"(["list_int", [1, 2]])");

  ZBSymbolHandle outputs = nullptr;
  ASSERT_EQ(ZBGraphGetSymbol(copy, &outputs), 0);
  ASSERT_EQ(ZBSymbolPrint(outputs, &json), 0);
  EXPECT_STREQ(json, "Variable:x\n");
  ZBGraphFree(copy);
  ZBSymbolFree(outputs);
  ZBSymbolFree(x);
}

TEST(ZBInterface, AppliesPassesToASymbolThatWasComposedAgain) {
  const ZBSymbolHandle x = Variable("x"), y = Variable("y");
  ZBSymbolHandle sum, inner;
  const ZBSymbolHandle args[] = {x, y};
  for (ZBSymbolHandle* symbol : {&sum, &inner}) {
    ASSERT_EQ(ZBSymbolCreateAtomicSymbol(GetOp("_test_c_op"), 0, nullptr, nullptr, symbol), 0);
    ASSERT_EQ(ZBSymbolCompose(*symbol, "", 2, nullptr, args), 0);
  }
  const char *pass = "InferType", *key = "x", *json;
  ZBGraphHandle graphs[3];
  // This graph shares its nodes with `sum`, so composing `sum` again below also changes the graph.
  // At this point it has three nodes: x, y and `sum`.
  ASSERT_EQ(ZBGraphCreate(sum, &graphs[0]), 0);
  ASSERT_EQ(ZBGraphApplyPasses(graphs[0], 1, &pass, &graphs[1]), 0);
  // Puts `inner` in the place of x, which gives sum(inner(x, y), y) with four nodes. The shape
  // pass must count them afresh after the type pass saw three, and as no shape is given, all 4 are
  // unknown.
  ASSERT_EQ(ZBSymbolCompose(sum, "", 1, &key, &inner), 0);
  pass = "InferShape";
  ASSERT_EQ(ZBGraphApplyPasses(graphs[1], 1, &pass, &graphs[2]), 0);
  int success;
  ASSERT_EQ(ZBGraphGetJSONAttr(graphs[2], "shape_num_unknown_nodes", &json, &success), 0);
  EXPECT_STREQ(json, R"(["size_t", 4])") << "the graph has one node more now";
  for (ZBGraphHandle graph : graphs) ZBGraphFree(graph);
  for (ZBSymbolHandle symbol : {x, y, sum, inner}) ZBSymbolFree(symbol);
}
