/*
 * Tests the record iterators for float and byte images, from file to batch. A test writes a record
 * file, opens a registered iterator on it and compares images, labels and ids with values worked
 * out by hand or by replaying the random generator. Open runs Init, so bad parameters fail there,
 * while a bad record fails at the Next that reaches its batch. Batches are read ahead, which
 * matters for rewinding, freeing and process exit. Write must come before Open.
 */
#include <kestro/shuffle.h>
#include <quorvel/io.h>

#include <chrono>
#include <numeric>
#include <thread>

#include "io/image_testing.h"
#include "ndarray/ndarray_testing.h"
#include "testing.h"

namespace quorvel {
namespace {

using kestro::parameter::KeyValues;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using Iterator = std::unique_ptr<IIterator<DataBatch>>;
using Ids = std::vector<uint64_t>;
using Floats = std::vector<float>;

constexpr char kFloats[] = "ImageRecordIter", kBytes[] = "ImageRecordUInt8Iter";

/*! \brief One row of two pixels; red is 10 and 20, green 30 and 40, blue 50 and 60. */
std::string TwoPixels(int brighter = 0) {
  const cv::Mat image = (cv::Mat_<cv::Vec3b>(1, 2) << cv::Vec3b(50, 30, 10), cv::Vec3b(60, 40, 20));
  return Encode(".png", image + cv::Scalar::all(brighter));
}

/*! \brief Records with the ids from 0 on. */
std::vector<std::string> Records(int count, const std::string& image = TwoPixels()) {
  std::vector<std::string> records;
  for (int id = 0; id < count; ++id) records.push_back(ImageRecord(id, image));
  return records;
}

Ids Count(size_t count) {
  Ids ids(count);
  std::iota(ids.begin(), ids.end(), 0);
  return ids;
}

/*! \brief The ids up to the end; the iterator is then back at the start. */
Ids Pass(const Iterator& iter) {
  Ids ids;
  while (iter->Next()) {
    ids.insert(ids.end(), iter->Value().index.begin(), iter->Value().index.end());
  }
  iter->BeforeFirst();
  return ids;
}

/*! \brief The images (0) or labels (1) of the next batch. */
template <typename T = float>
std::vector<T> NextValues(const Iterator& iter, int field = 0) {
  return iter->Next() ? Read<T>(iter->Value().data[field]) : std::vector<T>();
}

class ImageRecords : public ::testing::Test {
 protected:
  void Write(const std::vector<std::string>& records) { dir_.Write("rec", RecordFile(records)); }

  Iterator Open(const char* name, const KeyValues& more = {}) {
    // Parameters of the test go behind the defaults, and a repeated key takes its last value,
    // which is how cases replace data_shape or batch_size.
    KeyValues kwargs = {{"path_imgrec", dir_ / "rec"},
                        {"data_shape", "(3,1,2)"},
                        {"batch_size", "1"},
                        {"verbose", "0"}};
    kwargs.insert(kwargs.end(), more.begin(), more.end());
    Iterator iter = kestro::Registry<DataIteratorReg>::Get()->Find(name)->body();
    iter->Init(kwargs);
    return iter;
  }

  /*! \brief An iterator with minutes of work in its first chunk. */
  Iterator OpenSlow() {
    // Each image of 2 by 1 pixels grows to 3000 by 1500 and is then rotated, so the work far
    // outlasts the test.
    Write(Records(60000));
    return Open(kFloats, {{"resize", "1500"}, {"inter_method", "4"}, {"rotate", "10"}});
  }

  std::string MeanFile(const std::string& name, const std::vector<NDArray>& arrays) {
    NDArray::Save(kestro::Stream::Create(dir_ / name, "w").get(), arrays, {});
    return dir_ / name;
  }

  const TempDir dir_;
};

TEST_F(ImageRecords, BecomePlanesWithRedFirst) {
  const auto pixel = [](int type, cv::Scalar value) {
    return Encode(".png", cv::Mat(1, 1, type, value));
  };
  // Data shapes are channels, rows, columns. A shape of one column cuts (2 - 1) / 2 = 0 columns
  // from the left and so keeps the first pixel. Grey is repeated into three planes, and a fourth
  // channel stays last. Of 16-bit values the high byte counts, so 0x1FF becomes 1 and 0x280
  // becomes 2.
  const struct {
    std::string image;
    const char* shape;
    std::vector<uint8_t> planes;
  } cases[] = {
      {TwoPixels(), "(3,1,2)", {10, 20, 30, 40, 50, 60}},
      {TwoPixels(), "(3,1,1)", {10, 30, 50}},
      {pixel(CV_8UC3, {200, 200, 200}), "(1,1,1)", {200}},
      {pixel(CV_8UC1, 9), "(3,1,1)", {9, 9, 9}},
      {pixel(CV_8UC4, {1, 2, 3, 4}), "(4,1,1)", {3, 2, 1, 4}},
      {pixel(CV_16UC4, {0x1FF, 0x280, 0x300, 0xFFFF}), "(4,1,1)", {3, 2, 1, 255}},
  };
  for (const auto& c : cases) {
    Write(Records(1, c.image));
    EXPECT_EQ(NextValues<uint8_t>(Open(kBytes, {{"data_shape", c.shape}})), c.planes);
    EXPECT_EQ(NextValues(Open(kFloats, {{"data_shape", c.shape}})),
              Floats(c.planes.begin(), c.planes.end()));
  }
}

TEST_F(ImageRecords, HaveLabelsInTheHeaderBehindItOrInAList) {
  // Without labels of its own, record 7 has 7 / 2 = 3.5 in the header; the other carries 8 behind
  // it. The batch index shows only the low 32 bits, so 2^32 + 5 appears as 5.
  Write({ImageRecord(7, TwoPixels()), ImageRecord((uint64_t{1} << 32) + 5, TwoPixels(), {8})});
  const Iterator iter = Open(kFloats, {{"batch_size", "2"}});
  EXPECT_THAT(NextValues(iter, 1), ElementsAre(3.5, 8));
  EXPECT_THAT(iter->Value().index, ElementsAre(7, 5));

  // The list has a byte order mark, mixed line ends, an empty line and no final line end. The
  // second line for id 7 replaces the first, and a file name where a label is due reads as 0.
  const std::string list =
      dir_.Write("list", "\xef\xbb\xbf+4294967301\t-1  b.png\r\n\n7 0 0\n 7 0.5 1e1");
  EXPECT_THAT(
      NextValues(Open(kBytes, {{"batch_size", "2"}, {"label_width", "2"}, {"path_imglist", list}}),
                 1),
      ElementsAre(0.5, 10, -1, 0));

  // The label 999 exceeds a byte, so dtype must not reach the labels.
  Write({ImageRecord(0, TwoPixels(), {1, 2, 999})});
  EXPECT_THAT(NextValues(Open(kBytes, {{"label_width", "3"}, {"dtype", "uint8"}}), 1),
              ElementsAre(1, 2, 999));
}

TEST_F(ImageRecords, ComeInOrderOrShuffledAnewInEachPass) {
  Write(Records(50));
  EXPECT_EQ(Pass(Open(kBytes)), Count(50));
  const Iterator iter = Open(kBytes, {{"shuffle", "1"}, {"seed", "3"}});
  // For seed 3 the iterator's generator starts at 114. Each pass shuffles the ids from file order
  // again while the generator runs on, so the passes differ.
  std::mt19937 random(114);
  for (int pass = 0; pass < 2; ++pass) {
    Ids expected = Count(50);
    kestro::Shuffle(&expected, &random);
    EXPECT_EQ(Pass(iter), expected);
  }
}

TEST_F(ImageRecords, ArriveInArraysThatAreUsedAgain) {
  std::vector<std::string> records;
  for (int id = 0; id < 99; ++id) records.push_back(ImageRecord(id, TwoPixels(id)));
  Write(records);
  // With 99 records in batches of 2 the last batch is one record short, yet its pixels must match
  // the ids it states. Record n has the first pixel 10 + n, 30 + n, 50 + n, at most 148, so no
  // value is clipped.
  for (const char* round_batch : {"0", "1"}) {
    for (const char* dtype : {"float32", "int32"}) {
      const Iterator iter = Open(kFloats, {{"data_shape", "(3,1,1)"},
                                           {"batch_size", "2"},
                                           {"round_batch", round_batch},
                                           {"dtype", dtype}});
      while (iter->Next()) {
        const DataBatch& batch = iter->Value();
        NDArray pixels(batch.data[0].shape(), Context());
        CopyFromTo(batch.data[0], &pixels);
        const float a = batch.index[0], b = batch.index[1];
        EXPECT_THAT(Read<float>(pixels),
                    ElementsAre(10 + a, 30 + a, 50 + a, 10 + b, 30 + b, 50 + b));
      }
    }
  }
}

TEST_F(ImageRecords, ComeOnceEachThroughPartsAndShuffledChunks) {
  // The spaces behind each image bring the file to about 96 * 64 KiB = 6 MiB, so that there are
  // chunks to shuffle.
  Write(Records(96, TwoPixels() + std::string(1 << 16, ' ')));
  Ids all;
  for (const char* part : {"0", "1"}) {
    const Ids ids =
        Pass(Open(kBytes, {{"num_parts", "2"}, {"part_index", part}, {"shuffle_chunk_size", "1"}}));
    all.insert(all.end(), ids.begin(), ids.end());
  }
  // The order must differ from that of the file. Once sorted, the ids show that no record is lost
  // or doubled between the parts.
  EXPECT_NE(all, Count(96));
  std::sort(all.begin(), all.end());
  EXPECT_EQ(all, Count(96));
}

TEST_F(ImageRecords, FailAtTheBatchOfTheFirstBadOne) {
  const std::string good = Encode(".png", Noise(20, 20, CV_8UC4));
  const std::string jpeg = Encode(".jpg", Noise(40, 40));
  std::string huge = jpeg;
  // Height and width start five bytes from the frame marker; both become 0xF001 = 61441.
  huge.replace(jpeg.find("\xFF\xC0") + 5, 4, "\xF0\x01\xF0\x01");
  const std::string list = dir_.Write("list", "0 0\n1 0\n2 0\n3 0\n4 0\n5 0\n6 0\n7 0\n8 0\n9 0\n");
  // The header has 24 bytes and three labels 12, so a record cut to 35 bytes lacks the end of the
  // last label. An image of 10 by 40 has as many pixels as one of 20 by 20, so only a comparison
  // of shapes tells them apart.
  const struct {
    std::string record;
    KeyValues kwargs;
    const char* error;
  } cases[] = {
      {std::string(23, '\0'), {}, "(23 vs. 24) a record ends within its header"},
      {ImageRecord(77, "", {1, 2, 3}).substr(0, 35), {}, "ends within its labels, at index 77"},
      {ImageRecord(77, ""), {}, "Invalid image with index 77"},
      {ImageRecord(77, good.substr(0, good.size() / 2)), {{"resize", "8"}}, "index 77. It is cut"},
      {ImageRecord(77, huge), {}, "index 77. It is cut, too large"},
      {ImageRecord(77, jpeg), {{"data_shape", "(4,1,2)"}}, "index 77. Expected 4 channels, got 3"},
      {ImageRecord(77, TwoPixels()), {{"data_shape", "(3,2,2)"}}, "smaller than input shape"},
      {ImageRecord(77, good, {1, 2}),
       {},
       "provide 2-dimensional label but label_width is set to 1, at index 77"},
      {ImageRecord(77, good), {{"path_imglist", list}}, "fail to find imagelabel for id 77"},
      {ImageRecord(77, Encode(".png", Noise(10, 40))),
       {{"aug_seq", ""}},
       "have the same shape, at index 77"},
  };
  for (auto c : cases) {
    // Later slices have good records and another bad one, none of which may show.
    std::vector<std::string> records = Records(30, good);
    // Place 10 opens the third batch of 5, so two batches must pass first. The id 77 shows that
    // messages name the record's id and not its place.
    records[10] = c.record;
    records[29] = ImageRecord(29, good, {1, 2, 3, 4});
    Write(records);
    c.kwargs.push_back({"batch_size", "5"});
    const Iterator iter = Open(kFloats, c.kwargs);
    for (int pass = 0; pass < 2; ++pass) {
      ASSERT_TRUE(iter->Next());
      ASSERT_TRUE(iter->Next());
      EXPECT_THAT(iter->Value().index, ElementsAre(5, 6, 7, 8, 9));
      EXPECT_ERROR(iter->Next(), c.error);
      iter->BeforeFirst();
    }
  }
}

TEST_F(ImageRecords, GoOnBehindAPhotographWithoutItsEnd) {
  const std::string jpeg = Encode(".jpg", Noise(40, 40));
  std::vector<std::string> records = Records(5, jpeg);
  records[3] = ImageRecord(3, jpeg.substr(0, jpeg.size() - 2));
  Write(records);
  for (const char* name : {kBytes, kFloats}) {
    ::testing::internal::CaptureStderr();
    EXPECT_EQ(Pass(Open(name)), Count(5));
    EXPECT_THAT(::testing::internal::GetCapturedStderr(), HasSubstr("index 3 lacks its end"));
  }
}

TEST_F(ImageRecords, FailAtTheFirstBatchIfNoneFits) {
  const std::string file = RecordFile(Records(2, Encode(".png", Noise(2, 2, CV_8UC4))));
  dir_.Write("rec", file);
  // The mean shapes (3,1,2) and (3,2,1) both hold 6 values, so the shapes themselves must be
  // compared and not just the sizes.
  const struct {
    KeyValues kwargs;
    const char* error;
  } cases[] = {
      {{{"data_shape", "(2,1,2)"}}, "Invalid output shape (2,1,2)"},
      {{{"label_width", "2"}}, "multi dimensional label, at index 0"},
      {{{"data_shape", "(4,1,2)"}, {"random_l", "9"}}, "index 0. It has 3 channels after"},
      {{{"data_shape", "(1,1,2)"}, {"random_l", "9"}}, "Invalid image with index 0. OpenCV"},
      {{{"mean_img", MeanFile("mean", {Range({3, 2, 1})})}},
       "not the same, Shape1=(3,1,2), Shape2=(3,2,1). The second is that of the mean image in /"},
      {{{"path_imglist", dir_.Write("empty", "")}}, "fail to find imagelabel for id 0"},
      {{{"path_imgrec", dir_.Write("headless", file.substr(4))}}, "Invalid RecordIO Format"},
  };
  for (const auto& c : cases) EXPECT_ERROR(Open(kFloats, c.kwargs)->Next(), c.error);
}

TEST_F(ImageRecords, RefuseBadParametersAtOnce) {
  Write(Records(1));
  // A label missing at the end of a line must not be taken from the next line, such as the 8 in
  // these lists. A single record leaves the second of two parts empty, so no mean image can be
  // made from it.
  const struct {
    KeyValues kwargs;
    const char* error;
  } cases[] = {
      {{{"path_imgrec", ""}}, "ImageRecordIOIterator: must specify image_rec (path_imgrec)"},
      {{{"aug_seq", "aug_default,blur"}}, "Cannot find image augmenter 'blur'"},
      {{{"max_crop_size", "1"}}, "max_crop_size needs a min_crop_size"},
      {{{"max_rotate_angle", "-1"}, {"rotate", "5"}}, "max_rotate_angle must not be negative"},
      {{{"num_parts", "-1"}}, "the data has at least one part"},
      {{{"path_imglist", dir_.Write("a", "7 0.5 \n8 1 2\n")}, {"label_width", "2"}},
       "Bad ImageList format: 7 0.5"},
      {{{"path_imglist", dir_.Write("b", "7 0.5\r\n8 1 2\n")}, {"label_width", "2"}},
       "Bad ImageList format: 7 0.5"},
      {{{"mean_img", MeanFile("none", {NDArray()})}}, "Invalid mean image file format"},
      {{{"mean_img", MeanFile("two", {Range({1}), Range({1})})}}, "Invalid mean image file format"},
      {{{"mean_img", dir_ / "new"}, {"num_parts", "2"}, {"part_index", "1"}},
       "input iterator failed."},
  };
  for (const auto& c : cases) EXPECT_ERROR(Open(kFloats, c.kwargs), c.error);
}

TEST_F(ImageRecords, AreNormalised) {
  Write(Records(1));
  const std::string mean = MeanFile("mean", {Range({3, 1, 2})});
  // A negative mean_r alone changes nothing. Beside a positive mean_g it counts, as 10 + 5 = 15,
  // and the mean image is then ignored. The mean is subtracted before scaling, as (60 - 1) * 2 =
  // 118, and before mirroring, as 20 - 1 = 19 moves to the front.
  const struct {
    KeyValues kwargs;
    Floats image;
  } cases[] = {
      {{{"scale", "0.5"}, {"mirror", "1"}}, {10, 5, 20, 15, 30, 25}},
      {{{"mean_r", "-5"}, {"max_random_contrast", "1"}}, {10, 20, 30, 40, 50, 60}},
      {{{"mean_r", "-5"}, {"mean_g", "10"}, {"mean_img", mean}}, {15, 25, 20, 30, 50, 60}},
      {{{"mean_b", "1"}, {"mirror", "1"}, {"scale", "2"}}, {40, 20, 80, 60, 118, 98}},
      {{{"mean_img", mean}}, {10, 19, 28, 37, 46, 55}},
      {{{"mean_img", mean}, {"mirror", "1"}}, {19, 10, 37, 28, 55, 46}},
  };
  for (const auto& c : cases) EXPECT_EQ(NextValues(Open(kFloats, c.kwargs)), c.image);
}

TEST_F(ImageRecords, DrawTheirContrastIlluminationAndSide) {
  Write(Records(8));
  const Iterator iter = Open(kFloats, {{"seed", "4"},
                                       {"mean_r", "2"},
                                       {"max_random_contrast", "0.5"},
                                       {"max_random_illumination", "20"},
                                       {"rand_mirror", "1"}});
  std::mt19937 random(4);
  for (int i = 0; i < 8; ++i) {
    // Replays the draws of one record: contrast within 0.5 of 1, illumination from -20 to 20, one
    // draw that does not matter here, then the side, mirrored below 2^31. Draws of 0x40000000
    // throughout would give contrast 0.75, illumination -10 and red 20, so (20 - 2) * 0.75 - 10 =
    // 3.5.
    const double contrast = 0.5 + random() / 0x1p32, illumination = 40 * (random() / 0x1p32) - 20;
    random.discard(1);
    const int red = random() < 0x80000000 ? 20 : 10;
    EXPECT_NEAR(NextValues(iter).at(0), (red - 2) * contrast + illumination, 1e-4);
  }
}

TEST_F(ImageRecords, AreCutAsTheirSeedSays) {
  Write(Records(60));
  const auto pixels = [&](const KeyValues& seed, int rewinds = 1) {
    KeyValues kwargs = {{"data_shape", "(3,1,1)"}, {"rand_crop", "1"}, {"batch_size", "10"}};
    kwargs.insert(kwargs.end(), seed.begin(), seed.end());
    const Iterator iter = Open(kBytes, kwargs);
    std::vector<uint8_t> first_batches;
    for (int pass = 0; pass < 2; ++pass) {
      for (int i = 0; i < rewinds; ++i) {
        iter->BeforeFirst();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // Batches are read ahead.
      }
      const std::vector<uint8_t> batch = NextValues<uint8_t>(iter);
      first_batches.insert(first_batches.end(), batch.begin(), batch.end());
      while (iter->Next()) continue;
    }
    return first_batches;
  };
  EXPECT_EQ(pixels({}), pixels({{"seed", "0"}}));
  EXPECT_NE(pixels({{"seed", "1"}}), pixels({{"seed", "2"}}));
  // Work done ahead and thrown away by an extra rewind must not shift the random cuts.
  EXPECT_EQ(pixels({{"seed", "1"}}), pixels({{"seed", "1"}}, 2));
}

TEST_F(ImageRecords, MakeTheirMeanImageOnce) {
  const KeyValues kwargs = {{"mean_img", dir_ / "mean"}};
  Write({ImageRecord(0, TwoPixels()), ImageRecord(1, TwoPixels(6))});
  // The second image is brighter by 6, so the mean lies 3 above the first.
  EXPECT_EQ(NextValues(Open(kFloats, kwargs)), Floats(6, -3));
  std::vector<NDArray> arrays;
  std::vector<std::string> names;
  NDArray::Load(kestro::Stream::Create(dir_ / "mean", "r").get(), &arrays, &names);
  EXPECT_THAT(names, ElementsAre("mean_img"));

  // The saved mean still lies 3 above the plain pixels, so the result is 10 - 3 = 7; a mean made
  // anew would give 0.
  Write({ImageRecord(0, TwoPixels(10))});
  EXPECT_EQ(NextValues(Open(kFloats, kwargs)), Floats(6, 7));
}

TEST_F(ImageRecords, LeaveNoHalfMeanImage) {
  const KeyValues kwargs = {{"mean_img", dir_ / "mean"}, {"data_shape", "(3,300,400)"}};
  Write(Records(1, Encode(".png", Noise(300, 400))));
  {
    const FullDisk disk;
    EXPECT_ERROR(Open(kFloats, kwargs), "File too large");
  }
  // A partial mean file left behind by the failure would be loaded here and fail.
  EXPECT_TRUE(Open(kFloats, kwargs)->Next());
}

TEST_F(ImageRecords, MayBeFreedOrRewoundInMidWork) {
  Write(Records(2000, Encode(".jpg", Noise(16, 16))));
  // Frees the iterator after 0 to 3 batches of 30, long before the 2000 records end. From two
  // batches on it is also rewound on the way, and with three a batch is read after that.
  for (int batches = 0; batches < 4; ++batches) {
    const Iterator iter = Open(kFloats, {{"batch_size", "30"}, {"shuffle_chunk_size", "1"}});
    for (int i = 0; i < batches; ++i) {
      EXPECT_TRUE(iter->Next());
      if (i == 1) iter->BeforeFirst();
    }
  }
}

using ImageRecordsDeathTest = ImageRecords;

// The iterator is static and released, so nothing destroys it before the exit. The process must
// end with code 0 and print no error while work is still going on.
TEST_F(ImageRecordsDeathTest, LetTheProcessExitInMidChunk) {
  EXPECT_EXIT(
      {
        static const auto* const iter = OpenSlow().release();
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        std::exit(iter == nullptr);
      },
      ::testing::ExitedWithCode(0), "^$");
}

}  // namespace
}  // namespace quorvel
