/*
 * Tests the data iterators CSVIter and MNISTIter as callers get them, by name from the registry. A
 * test writes small files into a TempDir, builds an iterator with Create and steps through it with
 * Next, Value and BeforeFirst. Where whole passes matter, Rest turns the remaining batches into
 * one string to compare. Further tests cover refused parameters, damaged files, leaving the
 * process while an iterator lives, and the parameters that the registry lists.
 */
#include <quorvel/io.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <sstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "testing.h"

namespace {

using quorvel::DataBatch;
using quorvel::DataIteratorReg;
using quorvel::NDArray;
using KeyValues = kestro::parameter::KeyValues;
using Iterator = std::unique_ptr<quorvel::IIterator<DataBatch>>;

// The name must be registered, as the entry found is dereferenced at once.
const DataIteratorReg& Find(std::string_view name) {
  return *kestro::Registry<DataIteratorReg>::Get()->Find(std::string(name));
}

// Parameters are checked in Init, so a refusal surfaces from this call and not from the first
// Next.
Iterator Create(const std::string& name, const KeyValues& kwargs) {
  Iterator iter = Find(name).body();
  iter->Init(kwargs);
  return iter;
}

// T must be the type of the array's elements, since the memory is read as T without conversion.
// The unary plus promotes uint8_t to int, which prints 44 as a number and not as a character.
template <typename T>
std::string Values(const NDArray& array) {
  std::ostringstream os;
  const T* values = array.data().dptr<T>();
  for (size_t i = 0; i < array.shape().Size(); ++i) os << (i ? " " : "") << +values[i];
  return os.str();
}

/*! \brief The batches up to the end as "data/labels/indices+padding", each followed by "|". */
std::string Rest(const Iterator& iter) {
  // It begins behind the batch read last, so a full pass needs a new or rewound iterator.
  std::ostringstream os;
  while (iter->Next()) {
    const DataBatch& batch = iter->Value();
    os << Values<float>(batch.data[0]) << '/' << Values<float>(batch.data[1]) << '/';
    for (size_t i = 0; i < batch.index.size(); ++i) os << (i ? " " : "") << batch.index[i];
    os << '+' << batch.num_batch_padd << '|';
  }
  return os.str();
}

/*! \brief The rows "0", "1" and so on. */
std::string Rows(int count) {
  std::string text;
  for (int i = 0; i < count; ++i) text += std::to_string(i) + '\n';
  return text;
}

// Writes the highest byte of each number first, as the headers of MNIST files have it: 2051
// becomes the bytes 0 0 8 3, and -1 becomes four bytes of 255.
std::string BigEndian(std::initializer_list<int> numbers) {
  std::string bytes;
  for (int number : numbers) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
  }
  return bytes;
}

}  // namespace

// With round_batch, 3 rows in batches of 2 end with "2 0": row 0 is borrowed from the next pass,
// which therefore starts at row 1, and the padding stays 0. Without it, the last batch counts 1 as
// padding, and its spare place still shows the 1 of the batch before, or 0 if there was none. If
// the rows are fewer than the batch size, they repeat, and the repeated ones do count as padding.
TEST(CSVIter, FillsItsLastBatchFromTheStartOrWithNothing) {
  const TempDir dir;
  const struct {
    int rows;
    const char* batch_size;
    const char* round_batch;
    const char* passes[3];
    int rewinds = 1;
  } cases[] = {
      {4, "2", "1", {"0 1/0 0/0 1+0|2 3/0 0/2 3+0|", "0 1/0 0/0 1+0|2 3/0 0/2 3+0|"}},
      {3,
       "2",
       "1",
       {"0 1/0 0/0 1+0|2 0/0 0/2 0+1|", "1 2/0 0/1 2+0|", "0 1/0 0/0 1+0|2 0/0 0/2 0+1|"}},
      {3, "2", "1", {"0 1/0 0/0 1+0|2 0/0 0/2 0+1|", "0 1/0 0/0 1+0|2 0/0 0/2 0+1|"}, 2},
      {3, "2", "0", {"0 1/0 0/0 1+0|2 1/0 0/2 1+1|", "0 1/0 0/0 1+0|2 1/0 0/2 1+1|"}},
      {2, "4", "1", {"0 1 0 1/0 0 0 0/0 1 0 1+2|", "0 1 0 1/0 0 0 0/0 1 0 1+2|"}},
      {2, "3", "0", {"0 1 0/0 0 0/0 1 0+1|", "0 1 0/0 0 0/0 1 0+1|"}},
  };
  for (const auto& c : cases) {
    const Iterator iter = Create("CSVIter", {{"data_csv", dir.Write("rows", Rows(c.rows))},
                                             {"data_shape", "(1,)"},
                                             {"batch_size", c.batch_size},
                                             {"round_batch", c.round_batch}});
    for (const char* pass : c.passes) {
      // Cases with fewer than three passes leave null pointers at the end of the array.
      if (!pass) break;
      EXPECT_EQ(Rest(iter), pass) << c.rows << " rows, batches of " << c.batch_size;
      // The end must hold when asked again, without disturbing where the next pass starts.
      EXPECT_FALSE(iter->Next());
      // A second rewind in a row gives up the pass that was to start behind the borrowed rows, so
      // 3 rows begin at row 0 again and not at row 1.
      for (int i = 0; i < c.rewinds; ++i) iter->BeforeFirst();
    }
  }
}

// 10 rows in batches of 4 end with rows 8 and 9 and the borrowed 0 and 1. If rows borrowed while
// reading ahead counted as seen, the next pass would start at row 2. Only a last batch that the
// caller has received may move the start.
TEST(CSVIter, StartsAgainWithTheFirstRowInMidPass) {
  const TempDir dir;
  const Iterator iter = Create(
      "CSVIter",
      {{"data_csv", dir.Write("rows", Rows(10))}, {"data_shape", "(1,)"}, {"batch_size", "4"}});
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(iter->Next());
    EXPECT_EQ(Values<float>(iter->Value().data[0]), "0 1 2 3");
    // By now the last batch has been filled up with the first rows, which nobody has seen there.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    iter->BeforeFirst();
  }
}

TEST(CSVIter, PairsDataWithLabelsInTheirShapes) {
  const TempDir dir;
  dir.Write("data", "1,2,3,4\n5,6,7,8\n");
  dir.Write("labels", "1.5,2\n3,300\n5,6\n");
  // The later data_csv wins, so the missing file does no harm, and an unknown parameter is passed
  // over.
  const Iterator iter = Create("CSVIter", {{"data_csv", "no such file"},
                                           {"data_csv", dir / "data"},
                                           {"data_shape", "(2,2)"},
                                           {"label_csv", dir / "labels"},
                                           {"label_shape", "(2,)"},
                                           {"batch_size", "2"},
                                           {"dtype", "uint8"},
                                           {"prefetch_buffer", "0"},
                                           {"unknown", "ignored"}});
  EXPECT_ERROR(iter->Value(), "There is no current batch");
  ASSERT_TRUE(iter->Next());
  const DataBatch& batch = iter->Value();
  EXPECT_EQ(batch.data[0].shape(), (quorvel::TShape{2, 2, 2}));
  EXPECT_EQ(Values<uint8_t>(batch.data[0]), "1 2 3 4 5 6 7 8");
  EXPECT_EQ(batch.data[1].shape(), (quorvel::TShape{2, 2}));
  // Conversion to uint8 drops the fraction of 1.5 and takes 300 modulo 256, which is 44.
  EXPECT_EQ(Values<uint8_t>(batch.data[1]), "1 2 3 44");
  // The third row of labels has no data beside it and makes neither a batch nor an error.
  EXPECT_FALSE(iter->Next());
}

TEST(CSVIter, RefusesParametersThatFitNoBatch) {
  const TempDir dir;
  const std::string rows = dir.Write("rows", Rows(10));
  // The -1 shows up as 4294967295 because the parameter is unsigned. The label file "null" is
  // looked for as a file, since only the upper-case default NULL stands for no labels.
  const struct {
    KeyValues kwargs;
    const char* error;
  } cases[] = {
      {{{"batch_size", "0"}}, "value 0 for Parameter batch_size exceed bound [1,2147483647]"},
      {{{"batch_size", "-1"}}, "value 4294967295 for Parameter batch_size exceed bound"},
      {{}, "Required parameter batch_size of int (non-negative) is not presented"},
      {{{"batch_size", "1"}, {"data_shape", "()"}}, "the shape () has no elements"},
      {{{"batch_size", "1"}, {"label_csv", rows}, {"label_shape", "()"}}, "has no elements"},
      {{{"batch_size", "1"}, {"label_csv", "null"}},
       "LocalFileSystem.GetPathInfo null Error:No such file"},
  };
  for (const auto& c : cases) {
    KeyValues kwargs = {{"data_csv", rows}, {"data_shape", "(1,)"}};
    // The case's parameters go last so that they can override the defaults, as data_shape "()"
    // does with "(1,)".
    kwargs.insert(kwargs.end(), c.kwargs.begin(), c.kwargs.end());
    EXPECT_ERROR(Create("CSVIter", kwargs), c.error);
  }
}

TEST(CSVIter, ReportsABadRowBehindTheBatchesBefore) {
  const TempDir dir;
  // In the first case rows 1 to 4 fill two good batches, and the fifth has two columns where one
  // is expected. In the second, 5 labels suffice for two batches and run out in the third. The
  // other two cases fail before the first batch.
  const struct {
    std::string data;
    std::string labels;
    const char* data_shape;
    const char* batch_size;
    int good_batches;
    const char* error;
  } cases[] = {
      {"0\n1\n2\n3\n4,5\n", Rows(9), "(1,)", "2", 2,
       "The data size in CSV do not match size of shape: specified shape=(1,), the csv "
       "row-length=2 in row 5 of "},
      {Rows(9), Rows(5), "(1,)", "2", 2,
       "Data CSV's row is smaller than the number of rows in label_csv: label_csv ends after 5 "
       "rows"},
      {Rows(3), Rows(3), "(1,)", "8", 0, "number of input must be bigger than batch size"},
      {"0,1,2\n", "0\n", "(3,)", "2147483647", 0, "a batch of shape (2147483647,3) is too large"},
  };
  for (const auto& c : cases) {
    const Iterator iter = Create("CSVIter", {{"data_csv", dir.Write("data", c.data)},
                                             {"label_csv", dir.Write("labels", c.labels)},
                                             {"data_shape", c.data_shape},
                                             {"batch_size", c.batch_size}});
    // The error must stay until the rewind and not turn into an end of the data. After the rewind,
    // the same good batches come before the same error.
    for (int pass = 0; pass < 2; ++pass) {
      for (int i = 0; i < c.good_batches; ++i) EXPECT_TRUE(iter->Next());
      EXPECT_ERROR(iter->Next(), c.error);
      EXPECT_ERROR(iter->Next(), c.error);
      iter->BeforeFirst();
    }
  }
}

TEST(CSVIter, FailsToStartAgainUntilItsFilesAreThere) {
  const TempDir dir;
  // The data consists of two files, joined by a semicolon, and only the first is moved away.
  const std::string first = dir.Write("first", "0\n"), moved = dir / "moved";
  const Iterator iter = Create("CSVIter", {{"data_csv", first + ';' + dir.Write("second", "1\n")},
                                           {"data_shape", "(1,)"},
                                           {"batch_size", "1"}});
  const std::string all = Rest(iter);
  std::filesystem::rename(first, moved);
  // The second attempt shows that a failed rewind is not taken for done: it has to fail again
  // while the file is missing.
  for (int i = 0; i < 2; ++i) EXPECT_ERROR(iter->BeforeFirst(), "fail to open");
  std::filesystem::rename(moved, first);
  // Once the file is back, the same iterator must recover and repeat the full pass.
  iter->BeforeFirst();
  EXPECT_EQ(Rest(iter), all);
}

TEST(DataIterDeathTest, LetsTheProcessExitBesideALiveIterator) {
  const TempDir dir;
  dir.Write("rows", Rows(100000));
  // release() keeps the destructor from running, so the process exits while the iterator may still
  // be reading ahead in its 100000 rows. The exit must neither hang nor crash.
  EXPECT_EXIT(
      {
        Create("CSVIter", {{"data_csv", dir / "rows"}, {"data_shape", "(1,)"}, {"batch_size", "1"}})
            .release()
            ->Next();
        std::exit(0);
      },
      ::testing::ExitedWithCode(0), "");
}

TEST(MNISTIter, GivesWholeBatchesOfItsPart) {
  const TempDir dir;
  const int count = 61;
  std::string images = BigEndian({2051, count, 1, 2});
  std::string labels = BigEndian({2049, count});
  for (int i = 0; i < count; ++i) {
    // The first pixel repeats the label, so each image can be matched to its label after
    // shuffling. The second is constant and checks the scale: 255 / 256 is 0.99609375.
    images += {static_cast<char>(i), static_cast<char>(255)};
    labels += static_cast<char>(i);
  }
  KeyValues kwargs = {{"image", dir.Write("images", images)},
                      {"label", dir.Write("labels", labels)},
                      {"batch_size", "1"},
                      {"num_parts", "7"},
                      {"silent", "1"}};
  // 61 images do not divide evenly by 7, yet with batches of 1 the parts together must give all
  // 61. Read in order, unshuffled parts also yield the labels in order, which shuffled ones must
  // not.
  for (const char* shuffle : {"0", "1"}) {
    std::vector<float> found;
    for (int part = 0; part < 7; ++part) {
      KeyValues part_kwargs = kwargs;
      part_kwargs.push_back({"part_index", std::to_string(part)});
      part_kwargs.push_back({"shuffle", shuffle});
      const Iterator iter = Create("MNISTIter", part_kwargs);
      while (iter->Next()) {
        const float* image = iter->Value().data[0].data().dptr<float>();
        found.push_back(*iter->Value().data[1].data().dptr<float>());
        EXPECT_EQ(image[0], found.back() / 256);
        EXPECT_EQ(image[1], 0.99609375f);
      }
    }
    EXPECT_EQ(std::is_sorted(found.begin(), found.end()), shuffle == std::string("0"));
    std::sort(found.begin(), found.end());
    ASSERT_EQ(found.size(), 61U);
    EXPECT_EQ(found.front(), 0);
    EXPECT_EQ(found.back(), 60);
  }
  // What is left over when the batches do not fit is never given.
  for (const char* flat : {"0", "1"}) {
    // Of two batch sizes the first counts here, unlike the repeated data_csv of CSVIter. So 61
    // images make one batch of 40, and the other 21 are left over; with batches of 5 the second
    // Next would succeed.
    const Iterator iter =
        Create("MNISTIter",
               {kwargs[0], kwargs[1], {"batch_size", "40"}, {"batch_size", "5"}, {"flat", flat}});
    EXPECT_TRUE(iter->Next());
    EXPECT_FALSE(iter->Next());
    iter->BeforeFirst();
    EXPECT_TRUE(iter->Next());
    EXPECT_EQ(iter->Value().data[0].shape(),
              *flat == '1' ? quorvel::TShape({40, 2}) : quorvel::TShape({40, 1, 1, 2}));
    EXPECT_EQ(iter->Value().data[1].shape(), quorvel::TShape({40, 1}));
    // The expected indices are 40 zeros, so they do not tell the images apart.
    EXPECT_EQ(iter->Value().index, std::vector<uint64_t>(40));
    EXPECT_FALSE(iter->Next());
  }
}

TEST(MNISTIter, RefusesDamagedFiles) {
  const TempDir dir;
  // The cases run from a header that is cut short, through negative sizes and unequal counts, to
  // missing content. The sizes 2^30, 2^15 and 2^15 multiply to 2^60, which would be 0 in 32 bits
  // and so must be reckoned in more. In the last case the label file is long enough to be read as
  // the four numbers of an image header, yet the mix-up must be named.
  const struct {
    std::string images;
    std::string labels;
    const char* error;
  } cases[] = {
      {BigEndian({2051, 1}), BigEndian({2049, 1}) + "1", "invalid mnist format"},
      {BigEndian({2051, -1, 1, 1}) + "1", BigEndian({2049, -1}) + "1", "invalid mnist format"},
      {BigEndian({2051, 1, 1, -1}) + "1", BigEndian({2049, 1}) + "1", "invalid mnist format"},
      {BigEndian({2051, 1, 1, 1}) + "1", BigEndian({2049, 2}) + "12",
       "there must be as many labels as images"},
      {BigEndian({2051, 2, 1, 1}) + "1", BigEndian({2049, 2}) + "12",
       "has fewer items than it says"},
      {BigEndian({2051, 2, 1, 1}) + "12", BigEndian({2049, 2}) + "1",
       "has fewer items than it says"},
      {BigEndian({2051, 1 << 30, 1 << 15, 1 << 15}) + "1", BigEndian({2049, 1 << 30}) + "1",
       "has fewer items than it says"},
      {BigEndian({2049, 8, 0x05000401}) + "1234", BigEndian({2051, 8, 28, 28}),
       "image names a file of labels, and label a file of images"},
  };
  for (const auto& c : cases) {
    // Damage is reported on creation, whereas CSVIter reports a bad row only when Next reaches it.
    EXPECT_ERROR(Create("MNISTIter", {{"image", dir.Write("images", c.images)},
                                      {"label", dir.Write("labels", c.labels)}}),
                 c.error);
  }
  dir.Write("images", BigEndian({2051, 1, 1, 1}) + "1");
  dir.Write("labels", BigEndian({2049, 1}) + "1");
  // Parts count from 0, so with a single part the index 1 is the first one out of range.
  EXPECT_ERROR(Create("MNISTIter",
                      {{"image", dir / "images"}, {"label", dir / "labels"}, {"part_index", "1"}}),
               "(1 vs. 1)");
}

TEST(DataIteratorReg, ListsTheIteratorsWithTheirParameters) {
  std::vector<std::string> names;
  for (const DataIteratorReg* entry : kestro::Registry<DataIteratorReg>::Get()->List()) {
    names.push_back(entry->name);
  }
  EXPECT_TRUE(std::is_sorted(names.begin(), names.end())) << "the order is that of the sources";
  const DataIteratorReg& csv = Find("CSVIter");
  std::string arguments;
  for (const kestro::ParamFieldInfo& argument : csv.arguments) {
    arguments += argument.name + ": " + argument.type_info_str + '\n';
  }
  // The names, types, defaults and order of the parameters are all compared, so a change to any of
  // them has to be repeated here.
  EXPECT_EQ(arguments,
            "data_csv: string, required\n"
            "data_shape: Shape(tuple), required\n"
            "label_csv: string, optional, default='NULL'\n"
            "label_shape: Shape(tuple), optional, default=(1,)\n"
            "batch_size: int (non-negative), required\n"
            "round_batch: boolean, optional, default=True\n"
            "prefetch_buffer: long (non-negative), optional, default=4\n"
            "dtype: {None, 'float16', 'float32', 'float64', 'int32', 'uint8'},optional, "
            "default='None'\n");
  // The text stops before the line number, so that moving code within the source does not break
  // the test.
  EXPECT_THAT(csv.description, ::testing::HasSubstr("\n\n\n\nDefined in src/io/iter_csv.cc:L"));
}
