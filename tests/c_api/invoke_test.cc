#include "c_api/c_api_testing.h"

using ::testing::ElementsAre;

TEST(Invoke, MakesTheOutputsOrWritesIntoGivenOnes) {
  const Array x({2, 2}, {1, 2, 3, 4}), y({2, 2}, {0, 0, 0, 0});
  const std::vector<Array> made = Invoke("_test_reverse", {x});
  ASSERT_EQ(made.size(), 1);
  EXPECT_EQ(made[0].shape(), Shape({2, 2}));
  EXPECT_THAT(made[0].values(), ElementsAre(4, 3, 2, 1));
  EXPECT_OK(InvokeInto("_test_reverse", {made[0]}, y));
  EXPECT_THAT(y.values(), ElementsAre(1, 2, 3, 4));
}

TEST(Invoke, FillsAnOutputWithoutMemory) {
  const Array x({3}, {1, 2, 3}), none;
  EXPECT_OK(InvokeInto("_test_reverse", {x}, none));
  EXPECT_THAT(none.values(), ElementsAre(3, 2, 1));
}

TEST(Invoke, RefusesWhatDoesNotFitAndLeavesTheOutputsAlone) {
  const Array x({3}, {1, 2, 3}), none, output({2}, {7, 8});
  const Array wide({3}, std::vector<double>{1, 2, 3}), empty({0, 3}, {});
  const struct {
    const char* op;
    std::vector<QVNDArrayHandle> inputs;
    const char* message;
  } cases[] = {
      {"_test_accumulate", {x, x}, "0th output has invalid shape. Expecting (3,) got (2,)"},
      {"_test_reverse", {x, x}, "Expecting 1 inputs, got 2 in operator _test_reverse"},
      {"_test_reverse", {nullptr}, "inputs"},
      {"_test_reverse", {none}, "input 0 of operator _test_reverse"},
      {"_test_accumulate", {output, x}, "total has the wrong shape"},
      {"_test_accumulate", {x, wide}, "Error in operator _test_accumulate: "},
  };
  for (const auto& c : cases) {
    EXPECT_FAILS(InvokeInto(c.op, c.inputs, output), c.message);
    EXPECT_THAT(output.values(), ElementsAre(7, 8));
  }
  EXPECT_FAILS(InvokeInto("exp", {empty}, none),
               "exp cannot tell all shapes from its inputs (0,3)");
}

TEST(Invoke, ReadsACopyOfAnInputThatTheOutputOverlaps) {
  const Array x({5}, {1, 2, 3, 4, 5});
  EXPECT_OK(InvokeInto("_test_reverse", {x}, x));
  EXPECT_THAT(x.values(), ElementsAre(5, 4, 3, 2, 1));

  QVNDArrayHandle handles[2];
  EXPECT_OK(QVNDArraySlice(x, 0, 4, &handles[0]));
  EXPECT_OK(QVNDArraySlice(x, 1, 5, &handles[1]));
  const Array front(handles[0]), back(handles[1]);
  EXPECT_OK(InvokeInto("_test_reverse", {front}, back));
  EXPECT_THAT(x.values(), ElementsAre(5, 2, 3, 4, 5));
}

TEST(Invoke, RunsLayersThatFinishLaterAndUpdateTheirState) {
  const Array x({2}, {1, 2}), total({2}, {10, 20});
  const std::vector<Array> first = Invoke("_test_accumulate", {x, total});
  const std::vector<Array> second = Invoke("_test_accumulate", {x, total});
  ASSERT_EQ(first.size(), 1) << "one of the two outputs is hidden";
  EXPECT_THAT(first[0].values(), ElementsAre(11, 22));
  EXPECT_THAT(second[0].values(), ElementsAre(12, 24));
  EXPECT_THAT(total.values(), ElementsAre(12, 24));
}

TEST(Invoke, ReportsAFailedKernelToWhoeverNeedsItsResult) {
  const Array x({2}, {1, 2});
  const std::vector<Array> failed = Invoke("_test_fail", {x});
  const std::vector<Array> after = Invoke("_test_reverse", {failed[0]});
  const std::vector<Array> fine = Invoke("_test_reverse", {x});
  const TempDir dir;
  float values[2];
  size_t size;
  const char* bytes;
  const QVNDArrayHandle saved = after[0];
  const auto expect_failure = [](int status) { EXPECT_FAILS(status, "the kernel has failed"); };
  expect_failure(QVNDArrayWaitToRead(after[0]));
  expect_failure(QVNDArraySyncCopyToCPU(after[0], values, 2));
  expect_failure(QVNDArraySaveRawBytes(after[0], &size, &bytes));
  expect_failure(QVNDArraySave((dir / "saved").c_str(), 1, &saved, nullptr));
  EXPECT_THAT(fine[0].values(), ElementsAre(2, 1));

  // Once it has been reported, the array can be filled again.
  const float two[] = {3, 4};
  EXPECT_OK(QVNDArraySyncCopyFromCPU(after[0], two, 2));
  EXPECT_THAT(after[0].values(), ElementsAre(3, 4));
  EXPECT_FAILS(QVNDArrayWaitToRead(failed[0]), "the kernel has failed");
  EXPECT_OK(QVNDArrayWaitToWrite(failed[0]));
  EXPECT_OK(QVNDArrayWaitToRead(failed[0]));
  EXPECT_OK(QVNDArrayWaitAll());
}

TEST(Invoke, DoesNotTurnAFailureIntoAResultInPlace) {
  const Array x({2}, {1, 2});
  const std::vector<Array> skipped = Invoke("_copy", {Invoke("_test_fail", {x})[0]});
  EXPECT_FAILS(QVNDArrayWaitToRead(skipped[0]), "the kernel has failed");
  EXPECT_OK(InvokeInto("exp", {skipped[0]}, skipped[0]));
  EXPECT_FAILS(QVNDArrayWaitToRead(skipped[0]), "the kernel has failed");
  EXPECT_OK(InvokeInto("_copy", {x}, skipped[0]));
  EXPECT_THAT(skipped[0].values(), ElementsAre(1, 2));
}

TEST(Invoke, ComputesFromASkippedOutputOnlyIfItHasHadAResult) {
  const Array x({2}, {1, 2});
  const std::vector<Array> failed = Invoke("_test_fail", {x}), earlier = Invoke("_copy", {x});
  const std::vector<Array> fresh = Invoke("_copy", {failed[0]});
  EXPECT_OK(InvokeInto("_copy", {failed[0]}, earlier[0]));
  EXPECT_FAILS(QVNDArrayWaitToRead(fresh[0]), "the kernel has failed");
  EXPECT_THAT(Invoke("_copy", {earlier[0]})[0].values(), ElementsAre(1, 2));
  EXPECT_FAILS(QVNDArrayWaitToRead(Invoke("_copy", {fresh[0]})[0]), "the kernel has failed");
}
