/*
 * Treats the files of a URI as one sequence of bytes and serves one part of it in chunks of whole
 * records. ResetPartition moves both ends of the part to record starts, and BeforeFirst goes to
 * the first of them. LoadChunk then fills a buffer through Read, cuts it at the start of its last
 * record and keeps the rest in leftover_ for the next call. NextRecord and NextChunk load a new
 * chunk once the current one is used up.
 */
#include "input_split_base.h"

#include <kestro/logging.h>
#include <kestro/text.h>

#include <algorithm>
#include <cstring>
#include <regex>

#include "lines.h"

namespace kestro::io {
namespace {

constexpr size_t kBufferSize = size_t{16} << 20;
// Buffers are multiples of this, since the words of RecordIO must not be cut. As many bytes are
// kept free behind them.
constexpr size_t kWord = 8;

std::vector<FileInfo> FindFiles(const std::string& uri) {
  std::vector<FileInfo> files;
  const auto add_files = [&](std::vector<FileInfo> found) {
    // Readers of several parts must agree on an order, and each system has its own.
    std::sort(found.begin(), found.end(),
              [](const FileInfo& a, const FileInfo& b) { return a.path.name < b.path.name; });
    // Directories within a directory are not searched. Empty files are left out, so each file has
    // a starting offset of its own.
    for (const FileInfo& file : found) {
      if (file.type == kFile && file.size != 0) files.push_back(file);
    }
  };
  for (const std::string& piece : Split(uri, ';')) {
    const URI path(piece);
    FileSystem* file_system = FileSystem::GetInstance(path);
    const size_t name_begin = path.name.rfind('/') + 1;
    // A path that exists is taken literally, even if it could be read as a pattern. Without a
    // slash, rfind gives npos and name_begin wraps to 0; such a name, or one that ends in a slash,
    // is no pattern, and GetPathInfo reports it if it is missing.
    if (file_system->Exists(path) || name_begin == 0 || name_begin == path.name.size()) {
      const FileInfo info = file_system->GetPathInfo(path);
      add_files(info.type == kDirectory ? file_system->ListDirectory(path) : std::vector{info});
      continue;
    }
    std::regex pattern;
    try {
      pattern = path.name.substr(name_begin);
    } catch (const std::regex_error& e) {
      LOG(FATAL) << e.what() << " bad regex " << path.name;
    }
    URI directory = path;
    // "/data/part.*" is looked up in "/data". For "/part.*" the length would be 0, so at least the
    // slash of the root is kept.
    directory.name.resize(std::max<size_t>(name_begin - 1, 1));
    std::vector<FileInfo> found = file_system->ListDirectory(directory);
    found.erase(std::remove_if(found.begin(), found.end(),
                               [&](const FileInfo& file) {
                                 const std::string& name = file.path.name;
                                 return !std::regex_match(name.substr(name.rfind('/') + 1),
                                                          pattern);
                               }),
                found.end());
    add_files(found);
  }
  return files;
}

}  // namespace

void ChunkedSplit::HintChunkSize(size_t chunk_size) {
  // A hint can only enlarge the buffer, and it is rounded down: 1000003 becomes 1000000.
  buffer_size_ = std::max<size_t>(buffer_size_, chunk_size / kWord * kWord);
}

bool ChunkedSplit::LoadChunk(Chunk* chunk) {
  std::vector<char>& data = chunk->data;
  data.resize(std::max<size_t>(data.size(), buffer_size_ + kWord));
  for (;; data.resize(2 * data.size())) {
    const size_t size = (data.size() - kWord) / kWord * kWord;
    // Leftover bytes that fill the buffer leave no room for new ones, so it has to grow first.
    if (leftover_.size() >= size) continue;
    char* begin = data.data();
    std::memcpy(begin, leftover_.data(), leftover_.size());
    char* end = begin + leftover_.size();
    end += Read(end, size - leftover_.size());
    leftover_.clear();
    if (end == begin) return false;
    // A full buffer may cut its last record, which is therefore left for the next chunk. A buffer
    // that is not full has met the end of the part, and its last record is whole.
    if (end == begin + size) {
      char* last_record = FindLastRecordBegin(begin, end);
      leftover_.assign(last_record, end);
      end = last_record;
      // One record fills the buffer. With 40 bytes of data, 32 are usable and all go to leftover_;
      // the next round has 80 bytes, of which 72 are usable, and reads up to 40 more behind the
      // 32.
      if (end == begin) continue;
    }
    chunk->begin = begin;
    chunk->end = end;
    return true;
  }
}

bool ChunkedSplit::NextRecord(Blob* out) {
  while (!ExtractNextRecord(out, &chunk_)) {
    if (!LoadChunk(&chunk_)) return false;
  }
  return true;
}

bool ChunkedSplit::NextChunk(Blob* out) {
  while (!ExtractNextChunk(out, &chunk_)) {
    if (!LoadChunk(&chunk_)) return false;
  }
  return true;
}

bool ChunkedSplit::ExtractNextChunk(Blob* out, Chunk* chunk) {
  if (chunk->begin == chunk->end) return false;
  *out = {chunk->begin, static_cast<size_t>(chunk->end - chunk->begin)};
  chunk->begin = chunk->end;
  return true;
}

void ChunkedSplit::DropChunk() {
  // Two equal pointers make an empty chunk, so the next call loads a new one.
  chunk_.begin = chunk_.end = nullptr;
  leftover_.clear();
}

InputSplitBase::InputSplitBase(const std::string& uri, RecordType type)
    : files_(FindFiles(uri)), type_(type) {
  CHECK(!files_.empty()) << "Cannot find any files that matches the URI patternz " << uri;
  // The value of the record type is also the number of bytes to which its records are aligned.
  const size_t align_bytes = type;
  for (size_t i = 0; i < files_.size(); ++i) {
    CHECK(files_[i].size % align_bytes == 0)
        << "file do not align by " << align_bytes << " bytes: " << files_[i].path.str();
    // Files of 10 and 20 bytes give the offsets 0, 10 and 30: entry i is where file i begins, and
    // the last one is the total.
    file_offset_.push_back(file_offset_.back() + files_[i].size);
  }
  InputSplitBase::HintChunkSize(kBufferSize);
}

void InputSplitBase::HintChunkSize(size_t chunk_size) {
  // No chunk needs more room than the whole input.
  ChunkedSplit::HintChunkSize(std::min(chunk_size, GetTotalSize() + kWord));
}

void InputSplitBase::ResetPartition(unsigned part_index, unsigned num_parts) {
  const size_t total = GetTotalSize();
  // For 100 bytes, 3 parts and an alignment of 4, the share of 34 is rounded up to 36. The parts
  // then start their search at 0, 36 and 72, and the last end is capped at 100.
  const size_t step = ((total + num_parts - 1) / num_parts + type_ - 1) / type_ * type_;
  // The end of one part and the beginning of the next come from the same search, so no record is
  // lost or read twice. A part may turn out empty if a long record covers it.
  offset_begin_ = NextRecordBegin(std::min(step * part_index, total));
  offset_end_ = NextRecordBegin(std::min(step * (size_t{part_index} + 1), total));
  BeforeFirst();
}

void InputSplitBase::BeforeFirst() {
  DropChunk();
  in_line_ = false;
  offset_curr_ = offset_begin_;
  // An empty part opens no file, and Read returns 0 for it at once.
  if (offset_begin_ >= offset_end_) return;
  OpenFile(FileAt(offset_begin_));
  stream_->Seek(offset_begin_ - file_offset_[file_ptr_]);
}

// Returns fewer bytes than asked for only at the end of the part, which LoadChunk relies on.
size_t InputSplitBase::Read(char* ptr, size_t size) {
  size_t nread = 0;
  while (nread < size && offset_curr_ < offset_end_) {
    const size_t n = stream_->Read(ptr + nread, std::min(size - nread, offset_end_ - offset_curr_));
    if (n != 0) {
      nread += n;
      offset_curr_ += n;
      in_line_ = !IsLineEnd(ptr[nread - 1]);
      continue;
    }
    const size_t file_end = file_offset_[file_ptr_ + 1];
    // The file gave no more bytes, so the position must be its end as computed from the sizes;
    // otherwise the file has changed its length since.
    if (offset_curr_ != file_end) {
      LOG(ERROR) << "curr=" << offset_curr_ << ",begin=" << offset_begin_ << ",end=" << offset_end_
                 << ",fileptr=" << file_ptr_ << ",fileoffset=" << file_end;
      for (size_t i = 0; i < file_ptr_; ++i)
        LOG(ERROR) << "offset[" << i << "]=" << file_offset_[i];
      LOG(FATAL) << "file offset not calculated correctly";
    }
    OpenFile(file_ptr_ + 1);
    // Without this, files "ab" and "cd" would give one line "abcd". The added line end is in no
    // file, so offset_curr_ does not count it. in_line_ is a member because the end of a file may
    // be noticed in a later call than its last byte.
    if (type_ == kLines && in_line_) {
      ptr[nread++] = '\n';
      in_line_ = false;
    }
  }
  return nread;
}

/*! \brief The file that holds a byte of the sequence. */
size_t InputSplitBase::FileAt(size_t offset) const {
  return std::upper_bound(file_offset_.begin(), file_offset_.end(), offset) - file_offset_.begin() -
         1;
}

/*! \brief The first start of a record from `offset` on; a file always begins with one. */
size_t InputSplitBase::NextRecordBegin(size_t offset) const {
  const size_t file = FileAt(offset);
  // This also covers the total size, for which FileAt gives an index behind the last file, so that
  // no file is opened for it.
  if (offset == file_offset_[file]) return offset;
  const auto stream = SeekStream::CreateForRead(files_[file].path.str());
  stream->Seek(offset - file_offset_[file]);
  return offset + SeekRecordBegin(stream.get());
}

void InputSplitBase::OpenFile(size_t index) {
  // A file that is already open keeps its position, which BeforeFirst then sets; a newly opened
  // one starts at its beginning, as Read needs it.
  if (!stream_ || index != file_ptr_) {
    stream_ = SeekStream::CreateForRead(files_[index].path.str());
  }
  file_ptr_ = index;
}

}  // namespace kestro::io
