#include <kestro/input_split_shuffle.h>
#include <kestro/logging.h>
#include <kestro/shuffle.h>

#include <numeric>

namespace kestro {

std::unique_ptr<InputSplitShuffle> InputSplitShuffle::Create(
    const std::string& uri, unsigned part_index, unsigned num_parts, const std::string& type,
    unsigned num_shuffle_parts, int shuffle_seed) {
  CHECK(num_shuffle_parts > 0) << "number of shuffle parts should be greater than zero!";
  std::unique_ptr<InputSplitShuffle> split(new InputSplitShuffle);
  split->part_index_ = part_index;
  split->num_parts_ = num_parts;
  split->num_shuffle_parts_ = num_shuffle_parts;
  split->shuffle_order_.resize(num_shuffle_parts);
  std::iota(split->shuffle_order_.begin(), split->shuffle_order_.end(), 0);
  split->rng_.seed(666 + part_index + num_parts + num_shuffle_parts + shuffle_seed);
  Shuffle(&split->shuffle_order_, &split->rng_);
  split->inner_split_ =
      InputSplit::Create(uri, split->SubPart(), num_parts * num_shuffle_parts, type);
  return split;
}

bool InputSplitShuffle::NextRecord(Blob* out) {
  while (!inner_split_->NextRecord(out)) {
    if (!NextSubPart()) return false;
  }
  return true;
}

bool InputSplitShuffle::NextChunk(Blob* out) {
  while (!inner_split_->NextChunk(out)) {
    if (!NextSubPart()) return false;
  }
  return true;
}

bool InputSplitShuffle::NextSubPart() {
  if (order_pos_ + 1 == num_shuffle_parts_) return false;
  ++order_pos_;
  inner_split_->ResetPartition(SubPart(), num_parts_ * num_shuffle_parts_);
  return true;
}

void InputSplitShuffle::BeforeFirst() {
  if (num_shuffle_parts_ == 1) {
    inner_split_->BeforeFirst();
    return;
  }
  Shuffle(&shuffle_order_, &rng_);
  ResetPartition(part_index_, num_parts_);
}

void InputSplitShuffle::ResetPartition(unsigned part_index, unsigned nsplit) {
  CHECK(nsplit == num_parts_) << "num_parts is not consistent!";
  part_index_ = part_index;
  order_pos_ = 0;
  inner_split_->ResetPartition(SubPart(), num_parts_ * num_shuffle_parts_);
}

}  // namespace kestro
