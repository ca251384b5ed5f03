/*!
 * \file input_split_base.h
 * \brief What input splits share: chunks of whole records, and the parts of a list of files.
 */
#pragma once

#include <kestro/io.h>

#include <atomic>
#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "filesys.h"

namespace kestro::io {

/*! \brief A buffer with whole records, of which those from `begin` on are still to be handed out.
 */
struct Chunk {
  char* begin = nullptr;
  char* end = nullptr;
  /*! \brief Has room for one byte more at `end`, where a line may get its terminating 0. */
  std::vector<char> data;
};

/*! \brief A split that reads bytes in order and cuts them at the last record that may be cut off.
 */
class ChunkedSplit : public InputSplit {
 public:
  void HintChunkSize(size_t chunk_size) override;
  bool NextRecord(Blob* out) override;
  bool NextChunk(Blob* out) override;

  /*! \brief Fills a chunk with as many of the next records as fit; false at the end. */
  bool LoadChunk(Chunk* chunk);
  /*! \brief Takes the first record off a chunk; false when the chunk is used up.
   *  Touches nothing but the chunk, so that another thread may load the next one. */
  virtual bool ExtractNextRecord(Blob* out, Chunk* chunk) const = 0;
  /*! \brief Takes all that is left in a chunk. */
  static bool ExtractNextChunk(Blob* out, Chunk* chunk);

 protected:
  /*! \brief Reads up to `size` bytes; fewer only at the end. */
  virtual size_t Read(char* ptr, size_t size) = 0;
  /*! \brief The start of the last record that begins behind `begin`, or `begin` if none does. */
  virtual char* FindLastRecordBegin(char* begin, char* end) const = 0;
  /*! \brief Forgets what was read but not handed out. */
  void DropChunk();

 private:
  /*! \brief Another thread may be loading a chunk when the size is raised. */
  std::atomic<size_t> buffer_size_{0};
  Chunk chunk_;
  /*! \brief The bytes behind the last chunk that begin the next one. */
  std::string leftover_;
};

/*! \brief Part i of n of a list of files, taken as one sequence of bytes. */
class InputSplitBase : public ChunkedSplit {
 public:
  void HintChunkSize(size_t chunk_size) override;
  size_t GetTotalSize() override { return file_offset_.back(); }
  void BeforeFirst() override;
  void ResetPartition(unsigned part_index, unsigned num_parts) override;

 protected:
  /*! \brief The value is the number of bytes of which all starts of records are multiples. */
  enum RecordType : size_t { kLines = 1, kRecordIO = 4 };
  InputSplitBase(const std::string& uri, RecordType type);

  /*! \brief Reads on to the next start of a record, or to the end, and returns how far that was. */
  virtual size_t SeekRecordBegin(Stream* stream) const = 0;

 private:
  size_t Read(char* ptr, size_t size) override;
  size_t FileAt(size_t offset) const;
  size_t NextRecordBegin(size_t offset) const;
  void OpenFile(size_t index);

  std::vector<FileInfo> files_;
  /*! \brief Where each file begins in the sequence, and where the last one ends. */
  std::vector<size_t> file_offset_ = {0};
  RecordType type_;

  /*! \brief The part, and the next byte to read. */
  size_t offset_begin_ = 0;
  size_t offset_end_ = 0;
  size_t offset_curr_ = 0;
  /*! \brief The open file, and its place in the list. */
  std::unique_ptr<SeekStream> stream_;
  size_t file_ptr_ = 0;
  /*! \brief The last byte was not a line end, so that a next file needs one before it. */
  bool in_line_ = false;
};

}  // namespace kestro::io
