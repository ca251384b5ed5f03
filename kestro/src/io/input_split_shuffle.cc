/*
 * Reads one part of an input in shuffled order: the part is cut into sub-parts, and a single inner
 * split is pointed at them one after another. Only the order of the sub-parts is random; within
 * one, records come as the inner split gives them. When it runs dry, reading moves on to the next
 * sub-part, and BeforeFirst draws a new order unless there is just one.
 */
#include <kestro/input_split_shuffle.h>
#include <kestro/logging.h>
#include <kestro/shuffle.h>

#include <numeric>
#include <random>
#include <vector>

namespace kestro {
namespace {

class ShuffledSplit : public InputSplitShuffle {
 public:
  ShuffledSplit(const std::string& uri, unsigned part_index, unsigned num_parts,
                const std::string& type, unsigned num_shuffle_parts, int shuffle_seed)
      : rng_(666 + part_index + num_parts + num_shuffle_parts + shuffle_seed),
        part_index_(part_index),
        num_parts_(num_parts),
        num_shuffle_parts_(num_shuffle_parts),
        shuffle_order_(num_shuffle_parts) {
    CHECK(num_shuffle_parts > 0) << "number of shuffle parts should be greater than zero!";
    std::iota(shuffle_order_.begin(), shuffle_order_.end(), 0);
    // The generator lives on between passes, so equal arguments give the same series of orders.
    Shuffle(&shuffle_order_, &rng_);
    inner_split_ = InputSplit::Create(uri, SubPart(), num_parts * num_shuffle_parts, type);
  }

  void HintChunkSize(size_t chunk_size) override { inner_split_->HintChunkSize(chunk_size); }
  size_t GetTotalSize() override { return inner_split_->GetTotalSize(); }

  void BeforeFirst() override {
    if (num_shuffle_parts_ == 1) {
      inner_split_->BeforeFirst();
      return;
    }
    Shuffle(&shuffle_order_, &rng_);
    ResetPartition(part_index_, num_parts_);
  }

  bool NextRecord(Blob* out) override {
    // A loop, since a sub-part may hold no record at all.
    while (!inner_split_->NextRecord(out)) {
      if (!NextSubPart()) return false;
    }
    return true;
  }

  bool NextChunk(Blob* out) override {
    while (!inner_split_->NextChunk(out)) {
      if (!NextSubPart()) return false;
    }
    return true;
  }

  // Goes back to the start of the current order without shuffling it again.
  void ResetPartition(unsigned part_index, unsigned nsplit) override {
    CHECK(nsplit == num_parts_) << "num_parts is not consistent!";
    part_index_ = part_index;
    order_pos_ = 0;
    inner_split_->ResetPartition(SubPart(), num_parts_ * num_shuffle_parts_);
  }

 private:
  bool NextSubPart() {
    // The position stays on the last sub-part, so that it remains a valid index.
    if (order_pos_ + 1 == num_shuffle_parts_) return false;
    ++order_pos_;
    inner_split_->ResetPartition(SubPart(), num_parts_ * num_shuffle_parts_);
    return true;
  }
  // With 3 sub-parts each, part 1 owns 3 to 5, and an order of 2, 0, 1 reads them as 5, 3, 4.
  unsigned SubPart() const { return part_index_ * num_shuffle_parts_ + shuffle_order_[order_pos_]; }

  std::mt19937 rng_;
  std::unique_ptr<InputSplit> inner_split_;
  unsigned part_index_;
  unsigned num_parts_;
  unsigned num_shuffle_parts_;
  /*! \brief The sub-parts in the order of this pass, and the one that is being read. */
  std::vector<unsigned> shuffle_order_;
  unsigned order_pos_ = 0;
};

}  // namespace

std::unique_ptr<InputSplitShuffle> InputSplitShuffle::Create(
    const std::string& uri, unsigned part_index, unsigned num_parts, const std::string& type,
    unsigned num_shuffle_parts, int shuffle_seed) {
  return std::make_unique<ShuffledSplit>(uri, part_index, num_parts, type, num_shuffle_parts,
                                         shuffle_seed);
}

}  // namespace kestro
