/*
 * Fill copies the loader's batches into arrays on the producer's thread, while the caller takes
 * them with Next. A taken batch stays in held_batches_ until it is old enough, then goes back to
 * the producer, and Fill reuses its arrays.
 */
#include <algorithm>

#include "io/stages.h"
#include "ndarray/copy.h"

namespace quorvel::io {

PrefetcherIter::~PrefetcherIter() {
  for (DataBatch* batch : held_batches_) delete batch;
  delete current_;
}

void PrefetcherIter::Init(const kestro::parameter::KeyValues& kwargs) {
  param_.Init(kwargs, kestro::parameter::kIgnoreUnknown);
  loader_->Init(kwargs);
  producer_.set_max_capacity(16);
  producer_.Init([this](DataBatch** cell) { return Fill(cell); }, [this] { Reset(); });
}

bool PrefetcherIter::Fill(DataBatch** cell) {
  if (*cell) loader_->OfferMemory((*cell)->data.at(0).data());
  if (!loader_->Next()) return false;
  ++filled_;
  const TBlobBatch& batch = loader_->Value();
  if (!*cell) {
    *cell = new DataBatch;
    (*cell)->index.resize(batch.batch_size);
    for (const TBlob& blob : batch.data) {
      // The list is still empty at the first field, so dtype applies to that one, and to the
      // others only with converts_labels_.
      const bool converts = param_.dtype && ((*cell)->data.empty() || converts_labels_);
      const int dtype = converts ? *param_.dtype : blob.type_flag_;
      (*cell)->data.emplace_back(blob.shape_, Context(), false, dtype);
    }
  }
  DataBatch& out = **cell;
  CHECK_EQ(batch.data.size(), out.data.size());
  for (size_t i = 0; i < batch.data.size(); ++i) {
    CHECK_EQ(batch.data[i].shape_, out.data[i].shape());
    CopyBlob(batch.data[i], false, out.data[i].data());
  }
  out.num_batch_padd = batch.num_batch_padd;
  std::copy(batch.inst_index.begin(), batch.inst_index.end(), out.index.begin());
  return true;
}

void PrefetcherIter::Reset() {
  // The new pass leaves out the examples that filled up the last batch, unless nobody got them.
  const bool wrapped = loader_->Value().wrapped, is_whole = !wrapped || taken_ < filled_;
  filled_ = taken_ = 0;
  loader_->BeforeFirst();
  // With 10 examples in batches of 4, the last batch borrows 2. If the caller took it, the next
  // pass begins at the third example; if it was only read ahead, the second rewind leads back to
  // the first.
  if (wrapped && is_whole) loader_->BeforeFirst();
  is_new_ = is_whole;
}

void PrefetcherIter::BeforeFirst() {
  if (!is_new_) producer_.BeforeFirst();
}

bool PrefetcherIter::Next() {
  is_new_ = false;
  if (current_) held_batches_.push_back(std::exchange(current_, nullptr));
  // With a prefetch_buffer of 4, the batch from call 1 goes back in call 5.
  if (held_batches_.size() >= std::max<uint64_t>(param_.prefetch_buffer, 1)) {
    // Fill writes to these arrays without the engine, so pending work on them must end first.
    for (const NDArray& array : held_batches_.front()->data) array.WaitToWrite();
    producer_.Recycle(&held_batches_.front());
    held_batches_.pop_front();
  }
  if (!producer_.Next(&current_)) return false;
  ++taken_;
  return true;
}

const DataBatch& PrefetcherIter::Value() const {
  CHECK(current_ != nullptr) << "There is no current batch: Next was not called or found the end.";
  return *current_;
}

}  // namespace quorvel::io
