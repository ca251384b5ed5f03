/*!
 * \file cached_input_split.h
 * \brief An input split that reads its source once.
 */
#pragma once

#include <kestro/threadediter.h>

#include <memory>
#include <string>

#include "input_split_base.h"

namespace kestro::io {

/*!
 * \brief Copies its part of the input into a cache file during the first pass, unless the file is
 *  there already, and reads the file from then on.
 *
 * The file holds the chunks one after another, each behind its size as a uint64.
 */
class CachedInputSplit : public InputSplit {
 public:
  CachedInputSplit(std::unique_ptr<InputSplitBase> base, const std::string& cache_file);
  ~CachedInputSplit() override;

  void HintChunkSize(size_t chunk_size) override { base_->HintChunkSize(chunk_size); }
  size_t GetTotalSize() override { return base_->GetTotalSize(); }
  void BeforeFirst() override;
  bool NextRecord(Blob* out) override;
  bool NextChunk(Blob* out) override;
  void ResetPartition(unsigned part_index, unsigned num_parts) override;

 private:
  bool InitCachedIter();
  bool LoadAndCache(Chunk** cell);
  bool LoadCached(Chunk** cell);
  bool NextCell();

  std::unique_ptr<InputSplitBase> base_;
  std::string cache_file_;
  /*! \brief The cache file: written during the first pass, read in later ones. */
  std::unique_ptr<Stream> fo_;
  std::unique_ptr<SeekStream> fi_;
  Chunk* tmp_chunk_ = nullptr;
  std::unique_ptr<ThreadedIter<Chunk>> iter_;
};

}  // namespace kestro::io
