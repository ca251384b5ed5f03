/*
 * Eight threads call the C interface together, each with its own executor, symbol and arrays,
 * while all read one shared array and add into one total. Each checks its own results in every
 * round, and the total is checked after the join.
 */
#include <thread>

#include "c_api/c_api_testing.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// What the thread sanitizer sees here is the evidence; the values only show that all of it ran.
TEST(CApi, ServesEightThreadsAtOnce) {
  uint32_t size;
  const char** names;
  EXPECT_OK(QVListAllOpNames(&size, &names));
  const Array shared({3}, {1, 2, 3}), total({3}, {0, 0, 0});
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 8; ++thread) {
    // The number is copied because the loop goes on counting while the thread runs.
    threads.emplace_back([&, thread] {
      const float own = 10.0f * thread;
      const Array x({3}, {own, own, own}), grad({3}, {0, 0, 0});
      const std::string absent = "operator " + std::to_string(thread);
      const Symbol turn = Symbol::Make("_test_reverse", "turn", {Symbol::Variable("x")});
      const QVNDArrayHandle args[] = {x}, grads[] = {grad}, heads[] = {shared};
      const uint32_t requests[] = {QV_GRAD_WRITE};
      QVExecutorHandle executor;
      EXPECT_OK(QVExecutorBind(turn, QV_CPU, 0, 1, args, grads, requests, 0, nullptr, &executor));
      for (int i = 0; i < 20; ++i) {
        const std::vector<Array> sum = Invoke("elemwise_add", {x, shared});
        EXPECT_THAT(Invoke("_test_reverse", {sum[0]})[0].values(),
                    ElementsAre(own + 3, own + 2, own + 1));
        EXPECT_OK(InvokeInto("elemwise_add", {total, shared}, total));

        EXPECT_OK(QVExecutorForward(executor, 1));
        EXPECT_OK(QVExecutorBackward(executor, 1, heads));
        EXPECT_THAT(grad.values(), ElementsAre(3, 2, 1));

        const char* json;
        QVSymbolHandle loaded;
        QVOperatorHandle op;
        EXPECT_OK(QVSymbolSaveToJSON(turn, &json));
        EXPECT_OK(QVSymbolCreateFromJSON(json, &loaded));
        EXPECT_THAT(Symbol(loaded).List(QVSymbolListOutputs), ElementsAre("turn_output"));
        // Each thread asks for a name of its own, so a message left by another thread would not
        // match.
        EXPECT_FAILS(ZBGetOpHandle(absent.c_str(), &op), absent);
      }
      EXPECT_OK(QVExecutorFree(executor));
    });
  }
  for (std::thread& thread : threads) thread.join();
  // 8 threads add {1, 2, 3} 20 times each, which makes 160 times each element. A lost update would
  // give less.
  EXPECT_THAT(total.values(), ElementsAre(160, 320, 480));
}
