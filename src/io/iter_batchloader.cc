/*
 * Stacks single examples from the stage below into batches of a fixed size. Each Next picks the
 * memory to fill, then pulls examples one slot at a time; the first example fixes the shapes and
 * the buffers. When a pass ends within a batch, the rest is counted as padding, and with
 * round_batch it is filled from the start of the data. The wrapped flag then ends the pass, and
 * BeforeFirst lets the next one go on behind the borrowed examples.
 */
#include <cstring>

#include "io/stages.h"

namespace quorvel::io {

void BatchLoader::Init(const kestro::parameter::KeyValues& kwargs) {
  param_.Init(kwargs, kestro::parameter::kIgnoreUnknown);
  batch_.batch_size = param_.batch_size;
  base_->Init(kwargs);
}

void BatchLoader::BeforeFirst() {
  // With 5 examples in batches of 4, the second batch borrows 0, 1 and 2, so the next pass starts
  // at 3 without a rewind.
  continued_ = std::exchange(batch_.wrapped, false);
  if (!continued_) base_->BeforeFirst();
}

void BatchLoader::ChooseMemory() {
  // An offer holds for one batch; before the first example the shapes are unknown, and it is
  // dropped.
  const TBlob offered = std::exchange(offered_, TBlob());
  if (buffers_.empty()) return;
  TBlob& field = batch_.data[0];
  // Without round_batch, the padding is what the batch before has left in the buffer.
  const bool fits = param_.round_batch && offered.shape_ == field.shape_ &&
                    offered.type_flag_ == field.type_flag_;
  field.dptr_ = fits ? offered.dptr_ : buffers_[0].data();
}

bool BatchLoader::Next() {
  ChooseMemory();
  if (batch_.wrapped) return false;
  const uint32_t size = batch_.batch_size;
  uint32_t slot = 0;
  while (slot < size && AddInstance(slot)) ++slot;
  if (slot == 0 && continued_) {
    // The examples that filled up the last batch were all there are.
    base_->BeforeFirst();
    while (slot < size && AddInstance(slot)) ++slot;
  }
  continued_ = false;
  batch_.num_batch_padd = size - slot;
  if (slot == 0) return false;
  if (slot < size && param_.round_batch) {
    base_->BeforeFirst();
    for (; slot < size; ++slot) {
      CHECK(AddInstance(slot))
          << "number of input must be bigger than batch size, unless round_batch is 0";
    }
    batch_.wrapped = true;
  }
  return true;
}

void BatchLoader::InitData(const DataInst& first) {
  for (const TBlob& field : first.data) {
    std::vector<uint32_t> dimensions = {batch_.batch_size};
    dimensions.insert(dimensions.end(), field.shape_.begin(), field.shape_.end());
    const TShape shape(dimensions.begin(), dimensions.end());
    CHECK_LE(shape.Size(), UINT32_MAX) << "a batch of shape " << shape << " is too large";
    unit_size_.push_back(field.Size());
    buffers_.emplace_back(shape.SizeInBytes(vexil::vexil_sizeof(field.type_flag_)));
    batch_.data.emplace_back(buffers_.back().data(), shape, vexil::cpu::kDevMask, field.type_flag_);
  }
  batch_.inst_index.resize(batch_.batch_size);
}

TBlob BatchLoader::Slot(size_t field, uint32_t slot) const {
  const TBlob& all = batch_.data[field];
  const size_t offset = slot * unit_size_[field] * vexil::vexil_sizeof(all.type_flag_);
  // Drops the batch dimension: slot 2 of (128, 3, 224, 224) floats starts 2 * 150528 * 4 = 1204224
  // bytes in.
  return TBlob(static_cast<char*>(all.dptr_) + offset,
               TShape(all.shape_.begin() + 1, all.shape_.end()), all.dev_mask_, all.type_flag_);
}

bool BatchLoader::AddInstance(uint32_t slot) {
  // The offer comes before Next so that the stage below can write straight into the batch; the
  // pointers are then equal and the copy is skipped.
  if (!buffers_.empty()) base_->OfferMemory(Slot(0, slot));
  if (!base_->Next()) return false;
  const DataInst& d = base_->Value();
  if (buffers_.empty()) InitData(d);
  CHECK_EQ(d.data.size(), buffers_.size()) << "all examples must have the same fields";
  batch_.inst_index[slot] = d.index;
  for (size_t i = 0; i < d.data.size(); ++i) {
    const TBlob target = Slot(i, slot);
    CHECK_EQ(target.shape_, d.data[i].shape_)
        << "all examples must have the same shape, at index " << d.index;
    vexil::TypeFlagSwitch(target.type_flag_, [&](auto type) {
      using DType = decltype(type);
      const auto source = d.data[i].FlatTo1D<vexil::cpu, DType>();
      if (source.dptr_ == target.dptr_) return;
      std::memcpy(target.dptr_, source.dptr_, unit_size_[i] * sizeof(DType));
    });
  }
  return true;
}

}  // namespace quorvel::io
