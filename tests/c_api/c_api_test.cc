/*
 * Exercises the C interface as a foreign caller would: calls yield a status, and the text of a
 * failure is fetched afterwards from QVGetLastError. EXPECT_OK and EXPECT_FAILS join these two
 * steps, and Array owns the handles of the arrays passed in. The expectations about absent
 * features hold only for a build without the profiler, CUDA run-time compilation and distributed
 * stores.
 */
#include <limits.h>

#include <functional>
#include <thread>

#include "c_api/c_api_testing.h"

using ::testing::ElementsAre;

// C linkage lets the definition be compiled as plain C; the linker does not compare parameter
// types, so both declarations must agree.
extern "C" int ComputeRoots(const float* squares, float* roots, uint32_t size);

TEST(CApi, ServesPlainC) {
  const float squares[] = {0, 1, 4, 9, 16, 25};
  float roots[6];
  EXPECT_OK(ComputeRoots(squares, roots, 6));
  EXPECT_THAT(roots, ElementsAre(0, 1, 2, 3, 4, 5));
}

TEST(CApi, KeepsTheLatestErrorOfEachThread) {
  EXPECT_FAILS(QVRtcFree(), "USE_NVRTC=1");
  // A call that succeeds leaves the earlier message in place, so the text means something only
  // after a status of -1.
  EXPECT_OK(QVNDArrayWaitAll());
  EXPECT_THAT(QVGetLastError(), ::testing::HasSubstr("USE_NVRTC=1"));
  // A new thread starts with an empty message, and its own failure must not replace the one that
  // the main thread reads after the join.
  std::thread([] {
    EXPECT_STREQ(QVGetLastError(), "");
    QVOperatorHandle op;
    EXPECT_FAILS(ZBGetOpHandle("no such operator", &op), "no such operator");
  }).join();
  EXPECT_THAT(QVGetLastError(), ::testing::HasSubstr("USE_NVRTC=1"));
}

TEST(CApi, SaysWhatThisBuildDoesNotHave) {
  QVKVStoreHandle store = nullptr;
  const struct {
    int status;
    std::function<int()> call;
    const char* message;
  } cases[] = {
      {-1, QVSetProfilerConfig, "Need to compile with USE_PROFILER=1 for Quorvel Profiler"},
      {-1, QVSetProfilerState, "Need to compile with USE_PROFILER=1 for Quorvel Profiler"},
      {-1, QVDumpProfile, "Need to compile with USE_PROFILER=1 for Quorvel Profiler"},
      {-1, QVRtcCreate, "Need to compile with USE_CUDA=1 and USE_NVRTC=1 for QVRtc."},
      {-1, QVRtcPush, "Need to compile with USE_CUDA=1 and USE_NVRTC=1 for QVRtc."},
      {-1, QVSymbolGrad, "not implemented"},
      {-1, [&] { return QVKVStoreCreate("Dist_Sync", &store); },
       "compile with USE_DIST_KVSTORE=1 to use dist_sync"},
      {-1, [] { return QVInitPSEnv(0, nullptr, nullptr); },
       "compile with USE_DIST_KVSTORE=1 to init parameter server's environment"},
  };
  for (const auto& c : cases) EXPECT_FAILS(c.call(), c.message);
}

TEST(CApi, RefusesNullPointersByName) {
  const Array x({1}, {1});
  QVNDArrayHandle out;
  int number;
  const struct {
    std::function<int()> call;
    const char* parameter;
  } cases[] = {
      {[&] { return QVExecutorForward(nullptr, 0); }, "executor"},
      {[&] { return QVNDArrayAt(x, 0, nullptr); }, "out"},
      {[&] { return QVNDArrayGetDType(nullptr, &number); }, "array"},
      {[&] { return QVNDArrayCreate(nullptr, 1, 1, 0, 0, &out); }, "shape"},
      {[&] { return QVNDArraySave(nullptr, 0, nullptr, nullptr); }, "fname"},
      {[&] { return QVSymbolCreateFromJSON(nullptr, &out); }, "json"},
      {[&] { return QVSymbolSetAttr(nullptr, "a", "b"); }, "symbol"},
      {[&] { return QVGetFunction(nullptr, &out); }, "name"},
      {[&] { return QVKVStoreCreate(nullptr, &out); }, "type"},
      {[&] { return QVCustomOpRegister("mine", nullptr); }, "creator"},
      {[&] { return QVRecordIOWriterTell(nullptr, nullptr); }, "pos"},
  };
  // QVRecordIOWriterTell gets neither a handle nor a place for its result, and the message must
  // name pos.
  for (const auto& c : cases) EXPECT_FAILS(c.call(), c.parameter);
  // Freeing null must succeed: a moved-from Array or Symbol holds null and still calls its free
  // function in its destructor.
  for (auto free : {QVNDArrayFree, QVSymbolFree, QVExecutorFree, QVDataIterFree, QVKVStoreFree,
                    QVRecordIOWriterFree, QVRecordIOReaderFree}) {
    EXPECT_OK(free(nullptr));
  }
}

TEST(CApi, RepeatsRandomNumbersFromTheSameSeed) {
  const auto draw = [](int seed) {
    EXPECT_OK(QVRandomSeed(seed));
    return Invoke("uniform", {}, {{"shape", "(3,)"}})[0].values();
  };
  // The draw with seed 8 comes in between, so the last line holds only if seed 7 restarts the same
  // sequence.
  const std::vector<float> first = draw(7);
  EXPECT_NE(draw(8), first);
  EXPECT_EQ(draw(7), first);
}

TEST(ArrayFunctionInterface, FindsDescribesAndInvokes) {
  uint32_t num_use, num_scalars, num_mutate;
  int type_mask;
  // absent starts as a non-null pointer, so the check for null below proves that looking up an
  // unknown name succeeds and overwrites it.
  QVFunctionHandle set_value = nullptr, absent = &type_mask;
  EXPECT_OK(QVGetFunction("_set_value", &set_value));
  EXPECT_OK(QVGetFunction("absent", &absent));
  EXPECT_EQ(absent, nullptr);
  uint32_t size;
  QVFunctionHandle* all;
  EXPECT_OK(QVListFunctions(&size, &all));
  EXPECT_THAT(std::vector<QVFunctionHandle>(all, all + size), ::testing::Contains(set_value));
  EXPECT_OK(QVFuncDescribe(set_value, &num_use, &num_scalars, &num_mutate, &type_mask));
  EXPECT_THAT((std::vector<uint32_t>{num_use, num_scalars, num_mutate}), ElementsAre(0, 1, 1));

  const char *name, *description, **arg_names, **arg_types, **arg_descriptions;
  uint32_t num_args;
  EXPECT_OK(QVFuncGetInfo(set_value, &name, &description, &num_args, &arg_names, &arg_types,
                          &arg_descriptions, nullptr));
  EXPECT_STREQ(name, "_set_value");
  ASSERT_EQ(num_args, 1);
  EXPECT_STREQ(arg_names[0], "src");
  EXPECT_STREQ(arg_types[0], "real_t");

  const Array x({2}, {0, 0});
  const QVNDArrayHandle written[] = {x, nullptr};
  const float value = 7;
  EXPECT_OK(QVFuncInvoke(set_value, nullptr, &value, written));
  EXPECT_THAT(x.values(), ElementsAre(7, 7));
  // written + 1 points at the null entry, so the list itself is not null but the one array it
  // should hold is.
  EXPECT_FAILS(QVFuncInvoke(set_value, nullptr, &value, written + 1), "mutate_vars");
  EXPECT_FAILS(QVFuncInvoke(set_value, nullptr, nullptr, written), "scalar_args");
}

TEST(ArrayFunctionInterface, TurnsEveryExceptionIntoAStatus) {
  uint32_t size;
  const char** names;
  EXPECT_OK(QVListAllOpNames(&size, &names));
  const Array x({2}, {1, 2});
  EXPECT_FAILS(InvokeInto("_set_value", {}, x, {{"src", "abc"}}), "src");
  // The text abc fails as a number before anything is written, so x keeps its values.
  EXPECT_THAT(x.values(), ElementsAre(1, 2));
}
