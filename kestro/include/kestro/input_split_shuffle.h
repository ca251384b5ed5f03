/*!
 * \file input_split_shuffle.h
 * \brief A coarse shuffle of an input that does not have to fit into memory.
 */
#pragma once

#include <kestro/io.h>

#include <cstddef>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace kestro {

/*! \brief Reads the sub-parts of its part in a random order, a new one in every pass. */
class InputSplitShuffle : public InputSplit {
 public:
  /*! \brief Opens an input like InputSplit::Create, its part cut into `num_shuffle_parts`. */
  static std::unique_ptr<InputSplitShuffle> Create(const std::string& uri, unsigned part_index,
                                                   unsigned num_parts, const std::string& type,
                                                   unsigned num_shuffle_parts, int shuffle_seed);

  void HintChunkSize(size_t chunk_size) override { inner_split_->HintChunkSize(chunk_size); }
  size_t GetTotalSize() override { return inner_split_->GetTotalSize(); }
  void BeforeFirst() override;
  bool NextRecord(Blob* out) override;
  bool NextChunk(Blob* out) override;
  void ResetPartition(unsigned part_index, unsigned nsplit) override;

 private:
  InputSplitShuffle() = default;
  bool NextSubPart();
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

}  // namespace kestro
