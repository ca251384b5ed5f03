#include "c_api/c_api_testing.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;

namespace {

/*! \brief An operator that reverses its input, bound to arrays of three elements. */
class ExecutorFunctions : public ::testing::Test {
 protected:
  int Bind(int device_type, int device_id, uint32_t request, QVExecutorHandle* out) {
    const QVNDArrayHandle args[] = {x, nullptr}, grads[] = {grad, nullptr};
    return QVExecutorBind(turn, device_type, device_id, 1, args, grads, &request, 0, nullptr, out);
  }
  Owner Bind(uint32_t request) {
    QVExecutorHandle executor = nullptr;
    EXPECT_OK(Bind(QV_CPU, -1, request, &executor));
    return Owner(executor, {QVExecutorFree});
  }
  static Array Output(const Owner& executor) {
    uint32_t count;
    QVNDArrayHandle* outputs;
    EXPECT_OK(QVExecutorOutputs(executor.get(), &count, &outputs));
    EXPECT_EQ(count, 1);
    return Array(outputs[0]);
  }

  const Symbol turn = Symbol::Make("_test_reverse", "turn", {Symbol::Variable("data")});
  const Array x{{3}, {1, 2, 3}}, grad{{3}, {10, 10, 10}}, head{{3}, {4, 5, 6}};
};

}  // namespace

TEST_F(ExecutorFunctions, RunForwardAndBackward) {
  const QVNDArrayHandle heads[] = {head};
  const Owner executor = Bind(QV_GRAD_ADD);
  const Array output = Output(executor);
  EXPECT_OK(QVExecutorForward(executor.get(), 1));
  EXPECT_THAT(output.values(), ElementsAre(3, 2, 1));
  EXPECT_OK(QVExecutorBackward(executor.get(), 1, heads));
  EXPECT_THAT(grad.values(), ElementsAre(16, 15, 14));
  const float changed[] = {7, 8, 9};
  EXPECT_OK(QVNDArraySyncCopyFromCPU(x, changed, 3));
  EXPECT_OK(QVExecutorForward(executor.get(), 0));
  EXPECT_THAT(output.values(), ElementsAre(9, 8, 7)) << "a handle shows every later run";
  EXPECT_FAILS(QVExecutorBackward(executor.get(), 0, nullptr),
               "head_gradient is required in calling backward.");
  const char* text;
  EXPECT_OK(QVExecutorPrint(executor.get(), &text));
  EXPECT_THAT(text, HasSubstr("Total 11 TempSpace resource requested\n"));
}

TEST_F(ExecutorFunctions, PutAGroupOnItsDevice) {
  EXPECT_OK(QVSymbolSetAttr(turn, "ctx_group", "far"));
  const char* const group = "far";
  const int type = QV_CPU, id = 1;
  const uint32_t request = QV_GRAD_WRITE;
  const QVNDArrayHandle args[] = {x}, grads[] = {grad}, heads[] = {head};
  QVExecutorHandle handle = nullptr;
  EXPECT_OK(QVExecutorBindX(turn, QV_CPU, 0, 1, &group, &type, &id, 1, args, grads, &request, 0,
                            nullptr, &handle));
  const Owner executor(handle, {QVExecutorFree});
  const Array output = Output(executor);
  int output_type, output_id;
  EXPECT_OK(QVNDArrayGetContext(output, &output_type, &output_id));
  EXPECT_EQ(output_id, id);
  EXPECT_OK(QVExecutorForward(handle, 1));
  EXPECT_THAT(output.values(), ElementsAre(3, 2, 1));
  EXPECT_OK(QVExecutorBackward(handle, 1, heads));
  EXPECT_THAT(grad.values(), ElementsAre(6, 5, 4));
}

TEST_F(ExecutorFunctions, ReportEveryValueToAMonitor) {
  std::vector<std::pair<std::string, std::vector<float>>> seen;
  const auto monitor = [](const char* name, QVNDArrayHandle array, void* data) {
    static_cast<decltype(seen)*>(data)->emplace_back(name, Array(array).values());
  };
  const Owner executor = Bind(QV_GRAD_NULL);
  EXPECT_OK(QVExecutorSetMonitorCallback(executor.get(), monitor, &seen));
  EXPECT_OK(QVExecutorForward(executor.get(), 0));
  ASSERT_EQ(seen.size(), 1);
  EXPECT_EQ(seen[0].first, "turn_0");
  EXPECT_THAT(seen[0].second, ElementsAre(3, 2, 1));
  EXPECT_FAILS(QVExecutorSetMonitorCallback(executor.get(), nullptr, nullptr), "invalid callback");
}

TEST_F(ExecutorFunctions, RefuseToBindWhatDoesNotFit) {
  QVExecutorHandle out = nullptr;
  const QVNDArrayHandle args[] = {nullptr};
  EXPECT_FAILS(Bind(QV_GPU, -1, QV_GRAD_WRITE, &out),
               "Please compile with CUDA enabled for cuda features");
  for (uint32_t request : {4u, UINT32_MAX}) {
    EXPECT_FAILS(Bind(QV_CPU, 0, request, &out), "unknown request");
  }
  EXPECT_FAILS(QVExecutorBind(turn, QV_CPU, 0, 0, nullptr, nullptr, nullptr, 0, nullptr, &out),
               "there is no array for the argument");
  EXPECT_FAILS(QVExecutorBind(turn, QV_CPU, 0, 1, args, args, nullptr, 0, nullptr, &out),
               "arg_arrays");
  EXPECT_EQ(out, nullptr);
}
