// Forked processes. All of this also runs with the other two engines.
#include <quorvel/ndarray.h>

#include <atomic>
#include <future>
#include <thread>

#include "c_api/c_api_testing.h"
#include "engine/engine_impl.h"

using ::testing::ElementsAre;

namespace {

QVDataIterHandle OpenRows(const std::string& path) {
  uint32_t size;
  QVDataIterCreator* creators;
  EXPECT_OK(QVListDataIters(&size, &creators));
  const char* name = "";
  uint32_t num_args;
  const char **arg_names, **arg_types, **arg_descriptions, *description;
  while (std::string(name) != "CSVIter") {
    EXPECT_OK(QVDataIterGetIterInfo(*creators++, &name, &description, &num_args, &arg_names,
                                    &arg_types, &arg_descriptions));
  }
  const Params params = {{"data_csv", path.c_str()}, {"data_shape", "(1,)"}, {"batch_size", "2"}};
  QVDataIterHandle iter = nullptr;
  EXPECT_OK(QVDataIterCreateIter(creators[-1], params.size(), params.keys(), params.vals(), &iter));
  return iter;
}

}  // namespace

TEST(ForkedProcess, ComputesWhateverTheThreadsOfItsParentWereDoing) {
  const TempDir dir;
  const std::string rows = dir.Write("rows", "1\n2\n");
  const Array x({2}, {1, 2});
  std::atomic<bool> done{false};
  std::vector<std::thread> others;
  for (int i = 0; i < 3; ++i) {
    others.emplace_back([&] {
      while (!done) {
        const Array large({1 << 16}, std::vector<float>(1 << 16, 1));
        Invoke("elemwise_add", {Invoke("exp", {large})[0], large})[0].values();
        Invoke("square", {x})[0].values();
        QVDataIterFree(OpenRows(rows));
      }
    });
  }
  const auto compute = [&] {
    EXPECT_THAT(Invoke("square", {x})[0].values(), ElementsAre(1, 4));
    int more = 0;
    const Owner iter(OpenRows(rows), {QVDataIterFree});
    EXPECT_OK(QVDataIterNext(iter.get(), &more));
    EXPECT_EQ(more, 1);
    EXPECT_OK(QVNDArrayWaitAll());
  };
  for (int round = 0; round < 10; ++round) {
    ExpectInFork([&] {
      compute();
      if (round == 0) ExpectInFork(compute);
    });
  }
  done = true;
  for (std::thread& thread : others) thread.join();
}

TEST(ForkedProcess, IsToldWhatCannotGoOn) {
  const TempDir dir;
  const Owner iter(OpenRows(dir.Write("rows", "1\n2\n")), {QVDataIterFree});
  const Array x({2}, {1, 2}), y({2}, {0, 0}), z({2}, {0, 0});
  quorvel::Engine* const engine = quorvel::Engine::Get();
  const bool computes_at_once = quorvel::engine::IsNaive(*engine);
  std::promise<void> forked;
  if (!computes_at_once) {
    engine->PushSync([&](quorvel::RunContext) { forked.get_future().wait(); }, {}, {},
                     {static_cast<quorvel::NDArray*>(QVNDArrayHandle(x))->var()});
  }
  EXPECT_OK(InvokeInto("square", {x}, y));
  EXPECT_OK(InvokeInto("square", {y}, z));
  ExpectInFork([&] {
    int more;
    EXPECT_FAILS(QVDataIterNext(iter.get(), &more), "was made before this process was forked");
    if (computes_at_once) return;
    EXPECT_OK(QVNDArrayWaitAll());
    for (const Array* array : {&x, &y}) {
      EXPECT_FAILS(QVNDArrayWaitToRead(*array), "still to be computed when the process forked");
    }
    EXPECT_OK(InvokeInto("_ones", {}, x, {{"shape", "(2,)"}}));
    EXPECT_OK(InvokeInto("square", {x}, y));
    EXPECT_OK(InvokeInto("square", {y}, z));
    EXPECT_THAT(z.values(), ElementsAre(1, 1));
  });
  forked.set_value();
  EXPECT_THAT(y.values(), ElementsAre(1, 4));
}
