/*
 * Serves a pair of files, images and labels, as ready batches of floats, without the separate
 * batching stage. Init checks the headers, loads one part of both files into memory as bytes and
 * fixes the order of the items. Next converts one batch at a time into buffers it uses again, so a
 * batch must be used or copied before the next call. BeforeFirst only moves the cursor back, and
 * every pass gives the same batches.
 */
#include <kestro/io.h>
#include <kestro/shuffle.h>

#include <cstdint>
#include <map>
#include <numeric>
#include <random>

#include "io/stages.h"

namespace quorvel::io {
namespace {

struct MNISTParam : kestro::Parameter<MNISTParam> {
  std::string image, label;
  int batch_size;
  bool shuffle;
  bool flat;
  int seed;
  bool silent;
  int num_parts;
  int part_index;
  KESTRO_DECLARE_PARAMETER(MNISTParam) {
    KESTRO_DECLARE_FIELD(image)
        .set_default("./train-images-idx3-ubyte")
        .describe("Dataset Param: Mnist image path.");
    KESTRO_DECLARE_FIELD(label)
        .set_default("./train-labels-idx1-ubyte")
        .describe("Dataset Param: Mnist label path.");
    KESTRO_DECLARE_FIELD(batch_size)
        .set_lower_bound(1)
        .set_default(128)
        .describe("Batch Param: Batch Size.");
    KESTRO_DECLARE_FIELD(shuffle).set_default(true).describe(
        "Augmentation Param: Whether to shuffle data.");
    KESTRO_DECLARE_FIELD(flat).set_default(false).describe(
        "Augmentation Param: Whether to flat the data into 1D.");
    KESTRO_DECLARE_FIELD(seed).set_default(0).describe("Augmentation Param: Random Seed.");
    KESTRO_DECLARE_FIELD(silent).set_default(false).describe(
        "Auxiliary Param: Whether to print out data info.");
    KESTRO_DECLARE_FIELD(num_parts).set_default(1).describe(
        "partition the data into multiple parts");
    KESTRO_DECLARE_FIELD(part_index).set_default(0).describe("the index of the part will read");
  }
};

/*! \brief A file of numbers with items of bytes behind them. */
class MNISTFile {
 public:
  explicit MNISTFile(const std::string& path)
      : path_(path), stream_(kestro::SeekStream::CreateForRead(path)) {}

  // Puts four bytes together with the highest first: 0, 0, 1, 4 give 260. From 2^31 on the result
  // is negative, which the checks on the sizes in Init turn down.
  int ReadInt() {
    unsigned char bytes[4];
    Check(stream_->Read(bytes, 4) == 4);
    return static_cast<int>(uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3]);
  }

  /*! \brief Items [begin, end) of those that follow, a byte for each element. */
  std::vector<uint8_t> ReadItems(size_t begin, size_t end, size_t item_size) {
    // Items are counted from the current position, so the header must have been read; the seek
    // passes over those of the earlier parts.
    if (begin != 0) stream_->Seek(stream_->Tell() + begin * item_size);
    std::vector<uint8_t> items;
    CHECK(stream_->ReadElements(&items, 0, (end - begin) * item_size))
        << "the mnist file has fewer items than it says: " << path_;
    return items;
  }

  void Check(bool valid) const { CHECK(valid) << "invalid mnist format: " << path_; }

 private:
  std::string path_;
  std::unique_ptr<kestro::SeekStream> stream_;
};

/*! \brief Keeps the files in memory and makes numbers of their bytes batch by batch. */
class MNISTIter : public IIterator<TBlobBatch> {
 public:
  void Init(const kestro::parameter::KeyValues& kwargs) override {
    // Of a key that is given twice, the first value counts.
    const std::map<std::string, std::string> first_values(kwargs.begin(), kwargs.end());
    MNISTParam param;
    param.Init(first_values, kestro::parameter::kIgnoreUnknown);

    MNISTFile images(param.image), labels(param.label);
    // These say what a file holds, but any others are taken too.
    const int image_kind = images.ReadInt(), label_kind = labels.ReadInt();
    CHECK(image_kind != 2049 || label_kind != 2051)
        << "image names a file of labels, and label a file of images";
    // The declarators are evaluated from left to right, so their order must match that of the
    // numbers in the file.
    const int count = images.ReadInt(), rows = images.ReadInt(), columns = images.ReadInt();
    // For positive sides the product cannot overflow in 64 bits: 65536 * 65536 is 4294967296, one
    // above UINT32_MAX, and is refused below instead of turning into 0.
    const uint64_t image_size = static_cast<uint64_t>(rows) * columns;
    images.Check(count >= 0 && rows > 0 && columns > 0 && image_size <= UINT32_MAX);
    image_size_ = static_cast<uint32_t>(image_size);
    CHECK_EQ(labels.ReadInt(), count) << "there must be as many labels as images";

    CHECK_GE(param.part_index, 0);
    CHECK_GT(param.num_parts, 0);
    CHECK_GT(param.num_parts, param.part_index);
    // Of 10 items in 3 parts, each is 3.33 long, and the parts are [0, 3), [3, 6) and [6, 10). A
    // part ends by the formula with which the next begins, so they meet without overlap; the last
    // ends at count, whatever the rounding.
    const double part_size = static_cast<double>(count) / param.num_parts;
    const auto begin = static_cast<size_t>(part_size * param.part_index);
    const auto end = param.part_index + 1 == param.num_parts
                         ? static_cast<size_t>(count)
                         : static_cast<size_t>(part_size * (param.part_index + 1));
    pixels_ = images.ReadItems(begin, end, image_size_);
    labels_ = labels.ReadItems(begin, end, 1);

    // Numbers within the part, since only its items are in memory.
    order_.resize(end - begin);
    std::iota(order_.begin(), order_.end(), 0);
    // The shuffle happens once, with a generator of its own, so the same seed gives the same
    // order.
    if (param.shuffle) {
      std::mt19937 random(param.seed);
      kestro::Shuffle(&order_, &random);
    }

    const auto dimension = [](int size) { return static_cast<uint32_t>(size); };
    batch_.batch_size = dimension(param.batch_size);
    // For images of 28 by 28 and a batch of 128, flat gives (128, 784), and otherwise it is (128,
    // 1, 28, 28).
    image_shape_ = param.flat ? TShape{batch_.batch_size, image_size_}
                              : TShape{batch_.batch_size, 1, dimension(rows), dimension(columns)};
    if (!param.silent) {
      LOG(INFO) << "MNISTIter: load " << order_.size() << " images, shuffle=" << param.shuffle
                << ", shape=" << image_shape_;
    }
  }

  void BeforeFirst() override { cursor_ = 0; }

  bool Next() override {
    const size_t size = batch_.batch_size;
    // cursor_ never passes the end, so the difference cannot wrap. A rest smaller than a batch is
    // left out: 10 items in batches of 4 make 2 batches, and the last 2 in the order are not
    // given.
    if (size > order_.size() - cursor_) return false;
    // The buffers are made once, at the first batch; the blobs keep their addresses, so neither
    // vector may be resized later.
    if (batch_.data.empty()) {
      image_batch_.resize(size * image_size_);
      label_batch_.resize(size);
      const auto blob = [](std::vector<float>* data, const TShape& shape) {
        return TBlob(data->data(), shape, vexil::cpu::kDevMask, vexil::kFloat32);
      };
      batch_.data = {blob(&image_batch_, image_shape_),
                     blob(&label_batch_, TShape{batch_.batch_size, 1})};
    }
    for (size_t i = 0; i < size; ++i) {
      const size_t item = order_[cursor_ + i];
      const uint8_t* image = pixels_.data() + item * image_size_;
      float* target = image_batch_.data() + i * image_size_;
      // Maps a byte into [0, 1): 0 stays 0, and 255 becomes 0.99609375.
      for (size_t k = 0; k < image_size_; ++k) target[k] = image[k] * (1.0f / 256);
      label_batch_[i] = labels_[item];
    }
    cursor_ += size;
    return true;
  }

  const TBlobBatch& Value() const override { return batch_; }

 private:
  std::vector<uint8_t> pixels_;
  std::vector<uint8_t> labels_;
  uint32_t image_size_;
  /*! \brief The order in which the items are given, and the place of the next one in it. */
  std::vector<uint32_t> order_;
  size_t cursor_ = 0;

  TShape image_shape_;
  std::vector<float> image_batch_;
  std::vector<float> label_batch_;
  TBlobBatch batch_;
};

KESTRO_REGISTER(DataIteratorReg, "MNISTIter")
    .describe(
        "Iterating on the MNIST dataset.\n\n"
        "One can download the dataset from "
        "https://storage.googleapis.com/cvdf-datasets/mnist/\n\n" DEFINED_HERE)
    .add_arguments(MNISTParam::__MANAGER__()->GetFieldInfo())
    .add_arguments(PrefetcherParam::__MANAGER__()->GetFieldInfo())
    .set_function([] { return std::make_unique<PrefetcherIter>(std::make_unique<MNISTIter>()); });

}  // namespace
}  // namespace quorvel::io
