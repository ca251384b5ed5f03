/*
 * Reads a CSV file of three rows in batches of two through a data iterator, from finding its
 * creator by name to rewinding it. QVDataIterNext moves to a batch, and the calls for data, label,
 * index and padding describe that current batch, so they must follow it. Owner releases the
 * iterator, and Array the arrays it hands out.
 */
#include <algorithm>

#include "c_api/c_api_testing.h"

using ::testing::ElementsAre;
using ::testing::EndsWith;

TEST(DataIterators, GiveBatchesOfACsvFile) {
  const TempDir dir;
  const std::string data = dir.Write("data.csv", "1,2\n3,4\n5,6\n");
  const std::string label = dir.Write("label.csv", "7\n8\n9\n");
  uint32_t size, num_args;
  QVDataIterCreator *creators, csv = nullptr;
  const char *name, *description, **arg_names, **arg_types, **arg_descriptions;
  EXPECT_OK(QVListDataIters(&size, &creators));
  for (uint32_t i = 0; i < size; ++i) {
    EXPECT_OK(QVDataIterGetIterInfo(creators[i], &name, &description, &num_args, &arg_names,
                                    &arg_types, &arg_descriptions));
    if (name == std::string("CSVIter")) csv = creators[i];
  }

  const auto create = [&](const char* batch_size, QVDataIterHandle* out) {
    const Params params = {{"data_csv", data.c_str()}, {"label_csv", label.c_str()},
                           {"data_shape", "(2,)"},     {"batch_size", batch_size},
                           {"csv_label", "misspelt"},  {"round_batch", "0"}};
    return QVDataIterCreateIter(csv, params.size(), params.keys(), params.vals(), out);
  };
  QVDataIterHandle handle = nullptr;
  // A failed creation leaves the handle null. It runs before the log is captured, so the single
  // line counted below comes from the second call alone.
  EXPECT_FAILS(create("two", &handle), "batch_size");
  EXPECT_EQ(handle, nullptr);
  ::testing::internal::CaptureStderr();
  EXPECT_OK(create("2", &handle));
  const std::string log = ::testing::internal::GetCapturedStderr();
  EXPECT_THAT(log, EndsWith("CSVIter has no parameter \"csv_label\" and ignores it\n"));
  EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 1);
  const Owner iter(handle, {QVDataIterFree});

  QVNDArrayHandle array;
  int pad, more;
  EXPECT_FAILS(QVDataIterGetData(handle, &array), "There is no current batch");
  EXPECT_FAILS(QVDataIterGetPadNum(handle, &pad), "There is no current batch");
  // The second pass repeats the same checks to prove that QVDataIterBeforeFirst returns to the
  // first row.
  for (int pass = 0; pass < 2; ++pass) {
    EXPECT_OK(QVDataIterNext(handle, &more));
    EXPECT_EQ(more, 1);
    EXPECT_OK(QVDataIterGetData(handle, &array));
    EXPECT_THAT(Array(array).values(), ElementsAre(1, 2, 3, 4));
    EXPECT_OK(QVDataIterGetLabel(handle, &array));
    const Array labels(array);
    EXPECT_EQ(labels.shape(), Shape({2}));
    EXPECT_THAT(labels.values(), ElementsAre(7, 8));
    const uint64_t* index;
    uint64_t count;
    EXPECT_OK(QVDataIterGetIndex(handle, &index, &count));
    EXPECT_THAT(std::vector<uint64_t>(index, index + count), ElementsAre(0, 1));
    // The third row is alone in the second batch, so 2 - 1 = 1 place is padding; the call after
    // that finds no row left and sets more to 0.
    EXPECT_OK(QVDataIterNext(handle, &more));
    EXPECT_OK(QVDataIterGetPadNum(handle, &pad));
    EXPECT_EQ(pad, 1);
    EXPECT_OK(QVDataIterNext(handle, &more));
    EXPECT_EQ(more, 0);
    EXPECT_OK(QVDataIterBeforeFirst(handle));
  }
}
