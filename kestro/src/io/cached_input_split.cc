/*
 * Serves chunks from a ThreadedIter that has one of two producers: LoadAndCache takes them from
 * base_ and copies them to the cache file, LoadCached reads them back. The constructor prefers a
 * cache file that is there already. In both cases base_ cuts the chunks into records, and fo_ is
 * set just as long as the first pass lasts.
 */
#include "cached_input_split.h"

#include <kestro/logging.h>
#include <kestro/replace.h>

#include <cstdint>
#include <utility>

namespace kestro::io {

CachedInputSplit::CachedInputSplit(std::unique_ptr<InputSplitBase> base,
                                   const std::string& cache_file)
    : base_(std::move(base)), cache_file_(cache_file) {
  if (InitCachedIter()) return;
  fo_ = ReplaceFile(cache_file_);
  iter_ = std::make_unique<ThreadedIter<Chunk>>();
  iter_->set_max_capacity(16);
  iter_->Init([this](Chunk** cell) { return LoadAndCache(cell); });
}

CachedInputSplit::~CachedInputSplit() {
  // The producer works with base_ and the files, so the iterator goes before them. The chunk in
  // tmp_chunk_ has been taken out of the iterator and is deleted here.
  iter_.reset();
  delete tmp_chunk_;
}

bool CachedInputSplit::InitCachedIter() {
  std::unique_ptr<SeekStream> cache = SeekStream::CreateForRead(cache_file_, true);
  if (!cache) return false;
  fi_ = std::move(cache);
  iter_ = std::make_unique<ThreadedIter<Chunk>>();
  iter_->Init([this](Chunk** cell) { return LoadCached(cell); }, [this] { fi_->Seek(0); });
  return true;
}

bool CachedInputSplit::LoadAndCache(Chunk** cell) {
  if (!*cell) *cell = new Chunk;
  Chunk* chunk = *cell;
  if (!base_->LoadChunk(chunk)) {
    // The producer flushes before the reader learns of the end, and so before BeforeFirst opens
    // the file for reading.
    fo_->Flush();
    return false;
  }
  const uint64_t size = chunk->end - chunk->begin;
  // The copy is made before the reader gets the chunk, because extracting records changes it in
  // place: line ends become 0 and RecordIO parts are moved together.
  fo_->Write(size);
  fo_->Write(chunk->begin, size);
  return true;
}

bool CachedInputSplit::LoadCached(Chunk** cell) {
  if (!*cell) *cell = new Chunk;
  std::vector<char>& data = (*cell)->data;
  uint64_t size;
  const size_t nread = fi_->Read(&size, sizeof(size));
  // An end between two chunks is the regular one; an end within a size or within the data is an
  // error.
  if (nread == 0) return false;
  CHECK(nread == sizeof(size)) << cache_file_ << " has invalid cache file format";
  CHECK(fi_->ReadElements(&data, 0, size)) << cache_file_ << " has invalid cache file format";
  // The spare byte is for those who write a 0 or a line end behind the chunk. Adding it may move
  // the buffer, so begin and end are set afterwards.
  data.push_back(0);
  (*cell)->begin = data.data();
  (*cell)->end = data.data() + size;
  return true;
}

bool CachedInputSplit::NextCell() {
  if (tmp_chunk_) iter_->Recycle(&tmp_chunk_);
  return iter_->Next(&tmp_chunk_);
}

bool CachedInputSplit::NextRecord(Blob* out) {
  while (!tmp_chunk_ || !base_->ExtractNextRecord(out, tmp_chunk_)) {
    if (!NextCell()) return false;
  }
  return true;
}

bool CachedInputSplit::NextChunk(Blob* out) {
  while (!tmp_chunk_ || !base_->ExtractNextChunk(out, tmp_chunk_)) {
    if (!NextCell()) return false;
  }
  return true;
}

void CachedInputSplit::BeforeFirst() {
  if (fo_) {
    // The rest of the input is read too, so that the cache file is complete.
    while (NextCell()) continue;
    CHECK(InitCachedIter()) << "Failed to initialize CachedIter";
    // The iterator that wrote to fo_ has been replaced by now, so nothing uses it any more.
    fo_.reset();
  } else {
    if (tmp_chunk_) iter_->Recycle(&tmp_chunk_);
    iter_->BeforeFirst();
  }
}

void CachedInputSplit::ResetPartition(unsigned part_index, unsigned num_parts) {
  LOG(FATAL) << "ResetPartition is not supported in CachedInputSplit";
}

}  // namespace kestro::io
