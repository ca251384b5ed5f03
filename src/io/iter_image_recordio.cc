// The iterators over image record files.
#include <kestro/shuffle.h>

#include "io/image_parser.h"
#include "io/stages.h"

namespace quorvel::io {
namespace {

struct ImageRecordParam : kestro::Parameter<ImageRecordParam> {
  bool shuffle;
  int seed;
  bool verbose;
  KESTRO_DECLARE_PARAMETER(ImageRecordParam) {
    KESTRO_DECLARE_FIELD(shuffle).set_default(false).describe("If or not randomly shuffle data.");
    KESTRO_DECLARE_FIELD(seed).set_default(0).describe("The random seed.");
    KESTRO_DECLARE_FIELD(verbose).set_default(true).describe(
        "If or not output verbose information.");
  }
};

/*! \brief Images of bytes with their labels, one by one, from chunks that are parsed ahead. */
class ImageRecordIter : public IIterator<DataInst> {
 public:
  // The chunk in hand was given out by the prefetcher and not recycled, so it is freed here.
  ~ImageRecordIter() override { delete chunk_; }

  void Init(const kestro::parameter::KeyValues& kwargs) override {
    param_.Init(kwargs, kestro::parameter::kIgnoreUnknown);
    // Unsigned, so that a negative seed and the sum below wrap instead of overflowing.
    const uint32_t seed = param_.seed;
    record_parser_.Init(kwargs, seed);
    rng_.seed(seed + 111);
    prefetch_.set_max_capacity(4);
    prefetch_.Init(
        [this](Chunk** cell) {
          // An empty cell gets a new chunk; a recycled one comes back with its blocks, which can
          // be filled again.
          if (!*cell) *cell = new Chunk;
          // A chunk may take long, and whoever frees the iterator waits.
          return record_parser_.ParseNext(*cell, [this] { return prefetch_.Stopping(); });
        },
        [this] { record_parser_.BeforeFirst(); });
  }

  void BeforeFirst() override {
    prefetch_.BeforeFirst();
    // An empty order makes the following Next fetch a chunk, which also gives back the one still
    // held.
    order_.clear();
    cursor_ = 0;
  }

  bool Next() override {
    // A loop, since a chunk may hold no examples.
    while (cursor_ == order_.size()) {
      if (!NextChunk()) return false;
    }
    const auto [slice, position] = order_[cursor_++];
    // A view into the chunk, not a copy. The chunk goes back only when an example beyond its last
    // is asked for, so the value holds until the next call.
    value_ = (*chunk_)[slice][position];
    return true;
  }

  const DataInst& Value() const override { return value_; }

 private:
  using Chunk = std::vector<InstVector>;

  bool NextChunk() {
    if (chunk_) prefetch_.Recycle(&chunk_);
    if (!prefetch_.Next(&chunk_)) return false;
    order_.clear();
    cursor_ = 0;
    for (uint32_t slice = 0; slice < chunk_->size(); ++slice) {
      for (uint32_t i = 0; i < (*chunk_)[slice].Size(); ++i) order_.emplace_back(slice, i);
    }
    // Two slices with 2 and 1 images give the pairs (0, 0), (0, 1) and (1, 0). Shuffling moves
    // these pairs, not the images, and only within the chunk. The generator is not seeded again
    // for a new pass, so it goes on from where it was.
    if (param_.shuffle) kestro::Shuffle(&order_, &rng_);
    return true;
  }

  ImageRecordParam param_;
  std::mt19937 rng_;
  DataInst value_;
  Chunk* chunk_ = nullptr;
  /*! \brief The examples of the chunk, by slice and position, and which of them comes next. */
  std::vector<std::pair<uint32_t, uint32_t>> order_;
  size_t cursor_ = 0;
  ImageRecordIOParser record_parser_;
  // Declared last and so destroyed first, while record_parser_, which its callbacks use, still
  // exists.
  kestro::ThreadedIter<Chunk> prefetch_;
};

std::vector<kestro::ParamFieldInfo> SharedArguments() {
  std::vector<kestro::ParamFieldInfo> all;
  for (const auto& group :
       {ImageRecParserParam::__MANAGER__()->GetFieldInfo(),
        ImageRecordParam::__MANAGER__()->GetFieldInfo(), BatchParam::__MANAGER__()->GetFieldInfo(),
        PrefetcherParam::__MANAGER__()->GetFieldInfo(), ListDefaultAugParams()}) {
    all.insert(all.end(), group.begin(), group.end());
  }
  return all;
}

KESTRO_REGISTER(DataIteratorReg, "ImageRecordIter")
    .describe(R"(Iterating on image RecordIO files

Read images batches from RecordIO files with a rich of data augmentation
options.

One can use ``tools/tarnpack`` to pack individual image files into RecordIO
files.

)" DEFINED_HERE)
    .add_arguments(SharedArguments())
    .add_arguments(ImageNormalizeParam::__MANAGER__()->GetFieldInfo())
    .set_function([] {
      // Normalizing comes before batching, so it works on single examples.
      return std::make_unique<PrefetcherIter>(std::make_unique<BatchLoader>(
          std::make_unique<ImageNormalizeIter>(std::make_unique<ImageRecordIter>())));
    });

KESTRO_REGISTER(DataIteratorReg, "ImageRecordUInt8Iter")
    .describe("Create iterator for dataset packed in recordio.")
    .add_arguments(SharedArguments())
    .set_function([] {
      // Without the normalizing stage the bytes reach BatchLoader as they are, and the batch takes
      // its type from them.
      return std::make_unique<PrefetcherIter>(
          std::make_unique<BatchLoader>(std::make_unique<ImageRecordIter>()));
    });

}  // namespace
}  // namespace quorvel::io
