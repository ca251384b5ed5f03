/*
 * Tests the C functions that list operators and that build, inspect, change, save and load
 * symbols, as well as the inference of shapes and types. Most graphs come from Network or from
 * Symbol::Make, and Symbol::List runs a listing function given to it and returns its texts as
 * strings. InferredShapes packs shapes into the flat arrays that the C call takes and unpacks the
 * three lists that come back. Refused calls are checked for their message and, in places, for
 * leaving the symbol or the out handle unchanged.
 */
#include <thread>

#include "c_api/c_api_testing.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::UnorderedElementsAre;

/*! \brief Two layers of one operator each; the second keeps a state. */
static Symbol Network() {
  const Symbol data = Symbol::Variable("data");
  const Symbol reversed = Symbol::Make("_test_reverse", "turn", {data});
  // One input is passed, yet the operator also reads a state. Composing adds a variable for it
  // named sum_total, which the tests below find among the auxiliary states and not among the
  // arguments.
  return Symbol::Make("_test_accumulate", "sum", {reversed});
}

// ctest gives each test a process of its own, in which these are the first listings.
TEST(OperatorFunctions, ListAllOperatorsToManyThreadsAtOnce) {
  std::vector<std::string> names[8];
  std::vector<std::thread> threads;
  // A thread writes to its own element of names, so no lock is needed, and the results are
  // compared after all threads have been joined.
  for (auto& mine : names) {
    threads.emplace_back([&mine] {
      uint32_t size;
      const char** texts;
      QVOperatorHandle* creators;
      EXPECT_OK(QVSymbolListAtomicSymbolCreators(&size, &creators));
      EXPECT_OK(QVListAllOpNames(&size, &texts));
      // The texts are copied inside the thread, so nothing that the library gave to it is read
      // after it has ended.
      mine.assign(texts, texts + size);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_THAT(names[0], ::testing::Contains("TestScale")) << "a layer";
  for (const auto& other : names) EXPECT_EQ(other, names[0]);
}

TEST(OperatorFunctions, DescribeAnOperator) {
  const char *name, *description, *key, *return_type;
  const char **arg_names, **arg_types, **arg_descriptions;
  uint32_t count;
  EXPECT_OK(QVSymbolGetAtomicSymbolInfo(FindOperator("_plus"), &name, &description, &count,
                                        &arg_names, &arg_types, &arg_descriptions, &key,
                                        &return_type));
  EXPECT_STREQ(name, "elemwise_add") << "found by an alias";
  EXPECT_STREQ(key, "");
  // Stops the test on a wrong count, since index 1 is read next.
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(arg_names[1], "rhs");
  EXPECT_STREQ(arg_types[1], "ndarray-or-symbol");
  EXPECT_OK(QVSymbolGetAtomicSymbolName(FindOperator("_plus"), &name));
  EXPECT_STREQ(name, "elemwise_add");
}

TEST(SymbolFunctions, ComposeAndListAGraph) {
  const Symbol net = Network();
  const char* name;
  int success;
  EXPECT_THAT(net.List(QVSymbolListArguments), ElementsAre("data"));
  EXPECT_THAT(net.List(QVSymbolListAuxiliaryStates), ElementsAre("sum_total"));
  EXPECT_THAT(net.List(QVSymbolListOutputs), ElementsAre("sum_output0"));
  EXPECT_OK(QVSymbolGetName(net, &name, &success));
  EXPECT_STREQ(name, "sum");

  QVSymbolHandle handles[2];
  // The internals are the outputs of all nodes, with inputs before the nodes that use them. The
  // children are just the direct inputs of sum, and the state is one of them.
  EXPECT_OK(QVSymbolGetInternals(net, &handles[0]));
  EXPECT_OK(QVSymbolGetChildren(net, &handles[1]));
  const Symbol internals(handles[0]), children(handles[1]);
  EXPECT_THAT(internals.List(QVSymbolListOutputs),
              ElementsAre("data", "turn_output", "sum_total", "sum_output0"));
  EXPECT_THAT(children.List(QVSymbolListOutputs), ElementsAre("turn_output", "sum_total"));
  // A symbol with several outputs from different nodes has no single name. That is no error: the
  // call succeeds and reports it through success and a null name.
  EXPECT_OK(QVSymbolGetName(internals, &name, &success));
  EXPECT_EQ(name, nullptr);
  EXPECT_EQ(success, 0);

  EXPECT_OK(QVSymbolCopy(net, &handles[0]));
  const Symbol copy(handles[0]);
  // Renames the copy alone. The print of net below still shows the name sum.
  EXPECT_OK(QVSymbolSetAttr(copy, "name", "other"));
  EXPECT_THAT(copy.List(QVSymbolListOutputs), ElementsAre("other_output0"));
  EXPECT_OK(QVSymbolPrint(net, &name));
  EXPECT_THAT(name, HasSubstr("Op:_test_accumulate, Name=sum\n"));
}

TEST(SymbolFunctions, KeepHiddenAttributesUnderTwoNames) {
  const Symbol data = Symbol::Variable("data");
  // lr_mult is given twice and the first value, 2, is kept. It is listed both as lr_mult and with
  // underscores, whereas lr_multiplier is listed just in the form with underscores.
  const Symbol turn = Symbol::Make("_test_reverse", "turn", {data},
                                   {{"lr_mult", "2"}, {"lr_multiplier", "3"}, {"lr_mult", "4"}});
  EXPECT_OK(QVSymbolSetAttr(data, "wd_mult", "0"));
  // Set afterwards, this key stays as written, unlike the lr_multiplier that was passed when turn
  // was made.
  EXPECT_OK(QVSymbolSetAttr(data, "wd_multiplier", "1"));
  // The key is split into the input fc1 and the attribute lr_mult, and the message uses both parts
  // to show the replacement.
  EXPECT_FAILS(QVSymbolSetAttr(data, "fc1_lr_mult", "0.1"),
               "setting variable attributes with fc1_lr_mult is deprecated. please instead use\n"
               "w = Variable(lr_mult=0.1)\nsym = YourSymbolName(fc1=w)");
  // Attributes come as pairs of key and value, so three attributes give six texts.
  EXPECT_THAT(data.List(QVSymbolListAttrShallow, 2),
              UnorderedElementsAre("__wd_mult__", "0", "wd_mult", "0", "wd_multiplier", "1"));
  // This listing covers the inputs as well and puts the node's name and a $ in front of the key.
  EXPECT_THAT(turn.List(QVSymbolListAttr, 2),
              UnorderedElementsAre("data$__wd_mult__", "0", "data$wd_mult", "0",
                                   "data$wd_multiplier", "1", "turn$__lr_mult__", "2",
                                   "turn$lr_mult", "2", "turn$__lr_multiplier__", "3"));
  // A null value stands for an attribute that data does not have. The call still succeeds then,
  // with success 0 and a null text; EXPECT_STREQ treats two null pointers as equal.
  const struct {
    const char *key, *value;
  } cases[] = {{"wd_mult", "0"},
               {"__wd_mult__", "0"},
               {"wd_multiplier", "1"},
               {"name", "data"},
               {"lr_mult", nullptr}};
  for (const auto& c : cases) {
    const char* value;
    int success;
    EXPECT_OK(QVSymbolGetAttr(data, c.key, &value, &success));
    EXPECT_STREQ(value, c.value);
    EXPECT_EQ(success, c.value != nullptr);
  }
}

TEST(SymbolFunctions, KeepTheInputsAndOutputsOfAnOperator) {
  const Symbol x = Symbol::Variable("x"), y = Symbol::Variable("y");
  // Each change would alter how many connections the node has: add_n would go from 2 inputs to 3,
  // SliceChannel from 2 outputs to 3, and FullyConnected would lose its bias input. The graph is
  // already connected, so they are refused.
  const struct {
    const char* op;
    std::vector<QVSymbolHandle> inputs;
    std::pair<const char*, const char*> made, changed;
  } cases[] = {{"add_n", {x, y}, {"num_args", "2"}, {"num_args", "3"}},
               {"SliceChannel", {x}, {"num_outputs", "2"}, {"num_outputs", "3"}},
               {"FullyConnected", {x}, {"num_hidden", "2"}, {"no_bias", "1"}}};
  for (const auto& c : cases) {
    const Symbol symbol = Symbol::Make(c.op, "node", c.inputs, {c.made});
    // Kept to show that the refused value has not been stored.
    const std::vector<std::string> before = symbol.List(QVSymbolListAttr, 2);
    EXPECT_FAILS(QVSymbolSetAttr(symbol, c.changed.first, c.changed.second),
                 "keeps its numbers of inputs and outputs");
    EXPECT_EQ(symbol.List(QVSymbolListAttr, 2), before);
  }
  const Symbol layer = Symbol::Make("FullyConnected", "fc", {x}, {{"num_hidden", "2"}});
  // Changes the size of the output but not the number of inputs or outputs, so it is allowed.
  EXPECT_OK(QVSymbolSetAttr(layer, "num_hidden", "3"));
  EXPECT_OK(QVSymbolSetAttr(layer, "lr_multiplier", "3")) << "a note that is no parameter";
}

TEST(SymbolFunctions, LoadLayersBeforeAnyAreListed) {
  // The node relu lists one input, data, although act_type prelu also needs a gamma. Loading has
  // to know the operator to add the missing variable relu_gamma, and in a process of its own no
  // earlier listing has prepared that.
  QVSymbolHandle handle = nullptr;
  EXPECT_OK(QVSymbolCreateFromJSON(R"({
    "nodes": [{"op": "null", "name": "data", "inputs": []},
              {"op": "LeakyReLU", "name": "relu", "attr": {"act_type": "prelu"},
               "inputs": [[0, 0]]}],
    "arg_nodes": [0], "heads": [[1, 0]]})",
                                   &handle));
  EXPECT_THAT(Symbol(handle).List(QVSymbolListArguments), ElementsAre("data", "relu_gamma"));
}

TEST(SymbolFunctions, SaveAndLoad) {
  const TempDir dir;
  const std::string path = dir / "net.json";
  const Symbol net = Network();
  // Long enough that buffers in between have to be written more than once.
  EXPECT_OK(QVSymbolSetAttr(net, "__note__", std::string(10000, 'x').c_str()));
  const char* text;
  EXPECT_OK(QVSymbolSaveToJSON(net, &text));
  // Copied because more library calls follow before the last comparison.
  const std::string json = text;
  EXPECT_THAT(json, HasSubstr("\"quorvel_version\": [\"int\", 905]"));
  EXPECT_OK(QVSymbolSaveToFile(net, path.c_str()));
  EXPECT_EQ(ReadFile(path), json);

  QVSymbolHandle handles[2] = {};
  EXPECT_OK(QVSymbolCreateFromJSON(json.c_str(), &handles[0]));
  EXPECT_OK(QVSymbolCreateFromFile(path.c_str(), &handles[1]));
  for (const Symbol& loaded : {Symbol(handles[0]), Symbol(handles[1])}) {
    EXPECT_THAT(loaded.List(QVSymbolListArguments), ElementsAre("data"));
    EXPECT_THAT(loaded.List(QVSymbolListAuxiliaryStates), ElementsAre("sum_total"));
  }
  QVSymbolHandle out = nullptr;
  EXPECT_FAILS(QVSymbolCreateFromJSON("", &out), "Expect '{'");
  EXPECT_FAILS(QVSymbolCreateFromFile((dir / "absent").c_str(), &out),
               "LocalFileSystem: fail to open");
  // A lone 7 is valid JSON but not a symbol. The error has to name the file, which a parser's
  // message alone would not.
  const std::string other = dir.Write("other", "7");
  EXPECT_FAILS(QVSymbolCreateFromFile(other.c_str(), &out), other + ": ");
  EXPECT_FAILS(QVSymbolSaveToFile(net, "/dev/full"), "No space left on device");
  // None of the failed loads above has written a handle.
  EXPECT_EQ(out, nullptr);
}

namespace {

/*! \brief Calls QVSymbolInferShape and keeps what it hands out. */
struct InferredShapes {
  std::vector<Shape> arguments, outputs, states;
  // The -1 is neither of the two answers 0 and 1, so a call that leaves complete unset can be told
  // apart.
  int status, complete = -1;

  InferredShapes(QVSymbolHandle symbol, const std::vector<const char*>& keys,
                 const std::vector<Shape>& known,
                 decltype(QVSymbolInferShape)* infer = QVSymbolInferShape) {
    // Offsets begin with 0 and gain the end of each shape, one entry more than there are shapes.
    // The single shape (2,3) gives offsets {0, 2} and dims {2, 3}; no shapes at all give {0} and
    // an empty dims.
    Shape offsets = {0}, dims;
    for (const Shape& shape : known) {
      dims.insert(dims.end(), shape.begin(), shape.end());
      offsets.push_back(dims.size());
    }
    uint32_t size[3];
    const uint32_t *ndims[3], **data[3];
    // Null in place of the keys means that the shapes belong to the arguments by position. The
    // three groups of results come in the order arguments, outputs, states, which lists below has
    // to follow.
    status = infer(symbol, known.size(), keys.empty() ? nullptr : keys.data(), offsets.data(),
                   dims.data(), &size[0], &ndims[0], &data[0], &size[1], &ndims[1], &data[1],
                   &size[2], &ndims[2], &data[2], &complete);
    // After a failure the sizes and pointers may be unset, so the lists stay empty.
    if (status != 0) return;
    std::vector<Shape>* const lists[] = {&arguments, &outputs, &states};
    for (int i = 0; i < 3; ++i) {
      for (uint32_t j = 0; j < size[i]; ++j)
        lists[i]->emplace_back(data[i][j], data[i][j] + ndims[i][j]);
    }
  }
};

}  // namespace

TEST(SymbolFunctions, InferShapes) {
  const Symbol net = Network();
  // The shape is given once by name and once by position, with the same result. The shape of the
  // state is not given and follows from that of the input.
  for (const std::vector<const char*>& keys : {std::vector<const char*>{"data"}, {}}) {
    const InferredShapes inferred(net, keys, {{2, 3}});
    EXPECT_OK(inferred.status);
    EXPECT_EQ(inferred.complete, 1);
    EXPECT_THAT(inferred.arguments, ElementsAre(Shape{2, 3}));
    EXPECT_THAT(inferred.outputs, ElementsAre(Shape{2, 3}));
    EXPECT_THAT(inferred.states, ElementsAre(Shape{2, 3}));
  }
  const Symbol turn = Symbol::Make("_test_reverse", "turn", {Symbol::Variable("data")});
  // With nothing known the call succeeds, and complete is 0 and the output's shape empty. Callers
  // must therefore look at complete as well as at the status. The partial variant reports 1 for
  // the same input, so there complete does not tell whether the shapes are known.
  const InferredShapes unknown(turn, {}, {});
  EXPECT_OK(unknown.status);
  EXPECT_EQ(unknown.complete, 0);
  EXPECT_THAT(unknown.outputs, ElementsAre(Shape{}));
  EXPECT_EQ(InferredShapes(turn, {}, {}, QVSymbolInferShapePartial).complete, 1);

  // Positions count arguments without states, so a second shape has no place although sum_total
  // exists.
  EXPECT_FAILS(InferredShapes(net, {}, {{2}, {2}}).status,
               "num_args <= read_only_args.size() (2 vs. 1)");
  // The misspelt name is intended. The candidates in the message do include the state.
  EXPECT_FAILS(InferredShapes(net, {"dada"}, {{2}}).status,
               "InferShapeKeyword argument name dada not found.\nCandidate "
               "arguments:\n\t[0]data\n\t[1]sum_total\n");
  QVSymbolHandle open = nullptr;
  // Creates the operator without composing it, so its input is still unconnected.
  EXPECT_OK(QVSymbolCreateAtomicSymbol(FindOperator("_test_reverse"), 0, nullptr, nullptr, &open));
  EXPECT_FAILS(InferredShapes(Symbol(open), {"data"}, {{2}}).status,
               "\tnone: QVSymbolCompose has not connected the inputs");
  uint32_t size;
  const uint32_t offsets[] = {2, 0}, dims[] = {2, 3}, *ndims, **data;
  int complete;
  // Called directly because InferredShapes cannot build offsets that decrease. The three groups of
  // results share the same variables, as a refused call has no results to keep apart.
  EXPECT_FAILS(QVSymbolInferShape(net, 1, nullptr, offsets, dims, &size, &ndims, &data, &size,
                                  &ndims, &data, &size, &ndims, &data, &complete),
               "decrease");
}

TEST(SymbolFunctions, InferTypes) {
  const Symbol net = Network();
  const char* key = "data";
  const int known = QV_FLOAT32;
  uint32_t size[3];
  const int* types[3];
  int complete;
  // One type is given by name. The types of the output and of the state have to follow from it,
  // with one entry in each of the three lists.
  EXPECT_OK(QVSymbolInferType(net, 1, &key, &known, &size[0], &types[0], &size[1], &types[1],
                              &size[2], &types[2], &complete));
  EXPECT_EQ(complete, 1);
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(size[i], 1);
    EXPECT_EQ(types[i][0], QV_FLOAT32);
  }
}
