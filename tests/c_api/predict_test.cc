/*
 * Tests the C interface that runs a stored network on float input, and the list functions that
 * read arrays from a saved file's bytes. Network holds a valid set of arguments for creating a
 * predictor; a test changes some of its fields and then calls Predict, which creates the
 * predictor, sets the input, runs it and reads the output in that order. Saved and Json produce
 * the bytes and the text that these functions take, by way of the array and symbol functions.
 * Owner frees most handles at the end of a scope.
 */
#include <quorvel/c_predict_api.h>

#include "c_api/c_api_testing.h"

using ::testing::ElementsAre;
using ::testing::EndsWith;

namespace {

/*! \brief What a file of these arrays holds. */
std::string Saved(const std::vector<QVNDArrayHandle>& arrays,
                  const std::vector<const char*>& names) {
  const TempDir dir;
  const std::string path = dir / "arrays";
  // Without names the function gets null, which makes a file of unnamed arrays.
  // RefusesWhatDoesNotFit needs such a file.
  EXPECT_OK(QVNDArraySave(path.c_str(), arrays.size(), arrays.data(),
                          names.empty() ? nullptr : names.data()));
  return ReadFile(path);
}

std::string Json(const Symbol& symbol) {
  // Starts as an empty text so that a failed call still returns a valid string; building one from
  // an unset pointer would be undefined.
  const char* json = "";
  EXPECT_OK(QVSymbolSaveToJSON(symbol, &json));
  return json;
}

/*! \brief A network that adds its reversed input to a state, which is its one parameter. */
struct Network {
  // The graph is x, then turn, then sum, which also reads the state sum_total.
  std::string json = Json(Symbol::Make(
      "_test_accumulate", "sum", {Symbol::Make("_test_reverse", "turn", {Symbol::Variable("x")})}));
  // The prefix tells a state (aux:) from an argument (arg:). The state is stored as doubles
  // although input and output are floats, so creating the predictor has to convert it. The second
  // array belongs to nothing in the network and must be ignored.
  std::string params = Saved({Array({2}, std::vector<double>{10, 20}), Array({1}, {0})},
                             {"aux:sum_total", "arg:of another network"});
  int device_type = QV_CPU, device_id = -1;
  std::vector<const char*> inputs = {"x"}, outputs;
  // The shapes of the inputs lie one after another in dims, and input i takes the part from
  // offsets[i] up to offsets[i + 1]. There is thus one offset more than there are inputs; {0, 1}
  // over {2} gives x the shape (2).
  Shape offsets = {0, 1}, dims = {2};

  // Returns the status unchecked, as some tests expect a failure. With no outputs listed, the
  // predictor gives the network's own.
  int Create(QVPredictorHandle* out) const {
    return QVPredCreatePartialOut(json.c_str(), params.data(), params.size(), device_type,
                                  device_id, inputs.size(), inputs.data(), offsets.data(),
                                  dims.data(), outputs.size(), outputs.data(), out);
  }
  /*! \brief What comes out for the input (1,2). */
  std::vector<float> Predict() const {
    QVPredictorHandle handle = nullptr;
    EXPECT_OK(Create(&handle));
    // Frees the predictor on return, after output has received its own copy of the result.
    const Owner predictor(handle, {QVPredFree});
    const float input[] = {1, 2};
    const uint32_t* shape;
    uint32_t ndim;
    EXPECT_OK(QVPredSetInput(handle, "x", input, 2));
    EXPECT_OK(QVPredForward(handle));
    EXPECT_OK(QVPredGetOutputShape(handle, 0, &shape, &ndim));
    // Holds for networks whose output is shaped like x, and as long as dims describes x alone.
    EXPECT_EQ(Shape(shape, shape + ndim), dims);
    std::vector<float> output(2);
    EXPECT_OK(QVPredGetOutput(handle, 0, output.data(), 2));
    return output;
  }
};

}  // namespace

TEST(Predictor, RunsANetwork) {
  Network net;
  // The input (1,2) is reversed to (2,1), and adding the state (10,20) gives (12,21).
  EXPECT_THAT(net.Predict(), ElementsAre(12, 21));
  // Naming an inner node makes its result the output, so the reversed input arrives without the
  // state added.
  net.outputs = {"turn"};
  net.inputs = {"x", "softmax_label"};  // programs pass the shape of a label to all networks
  // The label gets the part from 1 to 1, an empty shape, so dims still describes x alone.
  net.offsets = {0, 1, 1};
  EXPECT_THAT(net.Predict(), ElementsAre(2, 1));
}

TEST(Predictor, FillsEveryVariableThatHasTheNameOfAnInput) {
  Network net;
  // This x is a different variable from the one added to it below, though both have the same name.
  // A single QVPredSetInput has to fill both: (1,2) + (2,1) = (3,3). If one stayed at zero, the
  // sum would be (1,2) or (2,1).
  const Symbol turn = Symbol::Make("_test_reverse", "turn", {Symbol::Variable("x")});
  net.json = Json(Symbol::Make("_plus", "sum", {Symbol::Variable("x"), turn}));
  EXPECT_THAT(net.Predict(), ElementsAre(3, 3));
}

TEST(Predictor, GivesFloatsWhateverTypeTheNetworkEndsIn) {
  Network net;
  net.json = Json(Symbol::Make("_test_widen", "wide", {Symbol::Variable("x")}));
  EXPECT_THAT(net.Predict(), ElementsAre(1, 2));
}

TEST(Predictor, StartsWithZerosForArgumentsWithoutParameter) {
  Network net;
  const Symbol x = Symbol::Variable("x"), bias = Symbol::Variable("bias"),
               label = Symbol::Variable("softmax_label");
  // The parameters have neither bias nor softmax_label. Both count as zeros, so the sum is x
  // itself, but the warning names bias alone.
  net.json = Json(Symbol::Make("add_n", "sum", {x, bias, label}, {{"num_args", "3"}}));
  // Capturing has to begin before Predict, because the warning is written while the predictor is
  // made. EndsWith leaves room for whatever the log puts in front.
  testing::internal::CaptureStderr();
  EXPECT_THAT(net.Predict(), ElementsAre(1, 2));
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              EndsWith("starts with zeros for what its parameters lack: \"arg:bias\"\n"));
}

TEST(Predictor, WarnsOfParametersThatShareAName) {
  Network net;
  // The two candidates give different sums, which shows the one taken: (2,1) + (10,20) is (12,21),
  // while the first array would give (3,3).
  net.params = Saved({Array({2}, {1, 2}), Array({2}, std::vector<double>{10, 20})},
                     {"aux:sum_total", "aux:sum_total"});
  testing::internal::CaptureStderr();
  EXPECT_THAT(net.Predict(), ElementsAre(12, 21));
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              EndsWith("Of several parameters \"aux:sum_total\", a predictor takes the last\n"));
}

TEST(Predictor, RunsStepByStep) {
  QVPredictorHandle handle;
  // The temporary Network is gone after this line, so the predictor must not depend on its text
  // and bytes any longer.
  ASSERT_EQ(Network().Create(&handle), 0);
  const Owner predictor(handle, {QVPredFree});
  const float input[] = {1, 2};
  EXPECT_OK(QVPredSetInput(handle, "x", input, 2));
  int steps = 0;
  // Steps are numbered from 0, and the call reports how many are left. Starting left at 1 lets the
  // loop begin; it ends after the step that reports 0.
  for (int left = 1; left != 0; ++steps) EXPECT_OK(QVPredPartialForward(handle, steps, &left));
  EXPECT_EQ(steps, 4) << "two variables and two operators";
  float output[2];
  EXPECT_OK(QVPredGetOutput(handle, 0, output, 2));
  EXPECT_THAT(output, ElementsAre(12, 21));
}

TEST(Predictor, ServesProcessesThatAreForkedAsSoonAsItIsMade) {
  Network net;
  // The state has a million elements, and nothing waits between making the predictor and forking.
  // The child must still find the state complete: 2 + 10 = 12 throughout, with reversing making no
  // difference to equal elements.
  const uint32_t size = 1 << 20;
  net.dims = {size};
  net.params = Saved({Array({size}, std::vector<float>(size, 10))}, {"aux:sum_total"});
  QVPredictorHandle handle;
  ASSERT_EQ(net.Create(&handle), 0);
  ExpectInFork([&] {
    const std::vector<float> input(size, 2);
    std::vector<float> output(size);
    EXPECT_OK(QVPredSetInput(handle, "x", input.data(), size));
    EXPECT_OK(QVPredForward(handle));
    EXPECT_OK(QVPredGetOutput(handle, 0, output.data(), size));
    EXPECT_EQ(output, std::vector<float>(size, 12));
    // The child frees its own copy of the predictor, and the parent frees the original below.
    EXPECT_OK(QVPredFree(handle));
  });
  EXPECT_OK(QVPredFree(handle));
}

TEST(Predictor, RefusesWhatDoesNotFit) {
  const struct {
    // A plain function pointer is enough because the lambdas capture nothing. Each change is
    // applied to a fresh valid Network, so the message comes from that one change.
    void (*change)(Network* net);
    const char* message;
  } cases[] = {
      {[](Network* net) { net->json = "{"; }, "Error at Line 0"},
      {[](Network* net) { net->outputs = {"x"}; }, "didn't find node name: x_output"},
      {[](Network* net) { net->params.clear(); }, "the data ends after 0 bytes"},
      {[](Network* net) { net->params[0] = 0; }, "Invalid NDArray file format"},
      {[](Network* net) {
         net->params = Saved({Array({2}, {1, 2})}, {});
       },
       "Invalid param file format: its arrays have no names"},
      {[](Network* net) {
         net->params = Saved({Array({3}, {1, 2, 3})}, {"aux:sum_total"});
       },
       "operands shape mismatchfrom.shape = (3,) to.shape=(2,) for aux:sum_total"},
      {[](Network* net) {
         // Without its prefix the name does not match. A missing state is an error, unlike a
         // missing argument, which starts with zeros.
         net->params = Saved({Array({2}, {1, 2})}, {"sum_total"});
       },
       "the parameters lack \"aux:sum_total\""},
      {[](Network* net) { net->inputs = {"y"}; },
       "get the shapes of \"x\", and there is no input \"y\""},
      {[](Network* net) { net->inputs = {}; },
       "The shape information of is not enough to get the shapes of \"x\""},
      {[](Network* net) {
         // Decreasing offsets would give x a shape of negative length.
         net->offsets = {1, 0};
       },
       "decrease"},
      {[](Network* net) { net->device_type = QV_GPU; },
       "Please compile with CUDA enabled for cuda features"},
  };
  for (const auto& c : cases) {
    Network net;
    c.change(&net);
    QVPredictorHandle out = nullptr;
    EXPECT_FAILS(net.Create(&out), c.message);
    EXPECT_EQ(out, nullptr);
  }

  QVPredictorHandle handle;
  ASSERT_EQ(Network().Create(&handle), 0);
  const Owner predictor(handle, {QVPredFree});
  float values[3];
  const uint32_t* shape;
  uint32_t ndim;
  EXPECT_FAILS(QVPredSetInput(handle, "sum_total", values, 2), "cannot find input key sum_total");
  EXPECT_FAILS(QVPredSetInput(handle, "x", values, 3), "Memory size do not match");
  // The network has one output, so 1 is the first index out of range.
  EXPECT_FAILS(QVPredGetOutputShape(handle, 1, &shape, &ndim), "Index exceed number of outputs");
  EXPECT_FAILS(QVPredGetOutput(handle, 1, values, 2), "Output index out of range");
  EXPECT_FAILS(QVPredGetOutput(handle, 0, values, 3), "Memory size do not match");
  // The number of bytes is signed here, so -1 has to be refused before it can turn into a huge
  // unsigned size.
  EXPECT_FAILS(
      QVPredCreate(Network().json.c_str(), values, -1, 1, 0, 0, nullptr, nullptr, nullptr, &handle),
      "the number of bytes is negative");
}

TEST(Predictor, ReportsAKernelThatFailed) {
  Network net;
  net.json = Json(Symbol::Make("_test_fail", "bad", {Symbol::Variable("x")}));
  QVPredictorHandle handle;
  ASSERT_EQ(net.Create(&handle), 0);
  const Owner predictor(handle, {QVPredFree});
  float output[2] = {1, 2};
  EXPECT_OK(QVPredSetInput(handle, "x", output, 2));
  // Running succeeds even though the kernel fails. The error appears in the call that needs the
  // result, so callers must check the status of QVPredGetOutput too.
  EXPECT_OK(QVPredForward(handle));
  EXPECT_FAILS(QVPredGetOutput(handle, 0, output, 2), "the kernel has failed");
}

TEST(ArrayList, HandsOutArraysOfEveryTypeAsFloats) {
  const std::string bytes =
      Saved({Array({1, 2}, std::vector<float>{1, 2}), Array({1}, std::vector<double>{3}),
             Array({1}, std::vector<vexil::half::half_t>{vexil::half::half_t(4)}),
             Array({2}, std::vector<uint8_t>{5, 6}), Array({1}, std::vector<int>{7}), Array()},
            {"a", "b", "c", "d", "e", "f"});
  QVNDListHandle handle = nullptr;
  uint32_t length;
  EXPECT_OK(QVNDListCreate(bytes.data(), bytes.size(), &handle, &length));
  const Owner list(handle, {QVNDListFree});
  const struct {
    const char* key;
    Shape shape;
    std::vector<float> values;
  } expected[] = {{"a", {1, 2}, {1, 2}}, {"b", {1}, {3}}, {"c", {1}, {4}},
                  {"d", {2}, {5, 6}},    {"e", {1}, {7}}, {"f", {}, {}}};
  ASSERT_EQ(length, 6);
  const char* key;
  const float* data;
  const uint32_t* shape;
  uint32_t ndim;
  // The key, data and shape are compared before the next call replaces the pointers.
  for (uint32_t i = 0; i < length; ++i) {
    EXPECT_OK(QVNDListGet(handle, i, &key, &data, &shape, &ndim));
    EXPECT_STREQ(key, expected[i].key);
    EXPECT_EQ(Shape(shape, shape + ndim), expected[i].shape);
    // For the empty array "f" the range has no elements, so its data pointer is not read.
    EXPECT_EQ(std::vector<float>(data, data + expected[i].values.size()), expected[i].values);
  }
  EXPECT_FAILS(QVNDListGet(handle, length, &key, &data, &shape, &ndim), "Index out of range");
  EXPECT_FAILS(QVNDListCreate(bytes.data(), -1, &handle, &length), "negative");
  // The list is cut off after 30 bytes, and the error states how far the data went.
  EXPECT_FAILS(QVNDListCreate(bytes.data(), 30, &handle, &length), "the data ends after 30 bytes");
}
