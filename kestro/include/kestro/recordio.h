/*!
 * \file recordio.h
 * \brief RecordIO: files of binary records that can be read from any offset on.
 *
 * A file is a sequence of parts: the magic word, a word with a flag in its top 3 bits and the
 * length of the payload in the others, the payload, and zeros up to a multiple of 4 bytes. A
 * record is cut wherever it holds the magic word at a multiple of 4 bytes, and the word itself is
 * left out. So an aligned magic word always begins a part, and a reader that starts anywhere finds
 * the next record by looking for it.
 */
#pragma once

#include <kestro/io.h>

#include <cstddef>
#include <cstdint>
#include <string>

namespace kestro {

/*! \brief Appends records to a stream, which it does not own. */
class RecordIOWriter {
 public:
  static constexpr uint32_t kMagic = 0xced7230a;

  explicit RecordIOWriter(Stream* stream) : stream_(stream) {}
  /*! \brief Writes a record of less than 2^29 bytes. */
  void WriteRecord(const void* buf, size_t size);
  void WriteRecord(const std::string& record) { WriteRecord(record.data(), record.size()); }
  /*! \brief The offset at which the next record will start, for RecordIOReader::Seek. */
  size_t Tell();

 private:
  Stream* stream_;
};

/*! \brief Reads records one after another from a stream, which it does not own. */
class RecordIOReader {
 public:
  explicit RecordIOReader(Stream* stream) : stream_(stream) {}
  /*! \brief Reads the next record; false at the end, which stays the end even after Seek. */
  bool NextRecord(std::string* out);
  /*! \brief Moves to the start of a record, as RecordIOWriter::Tell gave it. */
  void Seek(size_t pos);

 private:
  Stream* stream_;
  bool end_of_stream_ = false;
};

/*!
 * \brief Reads share i of n of a chunk from a "recordio" split, so that n threads can work on it.
 *  A record belongs to the share in which it begins.
 */
class RecordIOChunkReader {
 public:
  explicit RecordIOChunkReader(InputSplit::Blob chunk, unsigned part_index = 0,
                               unsigned num_parts = 1);
  /*! \brief The next record, valid until the next call; false at the end of the share. */
  bool NextRecord(InputSplit::Blob* out);

 private:
  char* pbegin_;
  char* pend_;
  std::string join_buffer_;
};

/*! \brief One part of a record in memory. */
struct RecordIOPart {
  enum Flag : uint32_t { kWhole = 0, kFirst = 1, kMiddle = 2, kLast = 3 };

  uint32_t cflag;
  uint32_t size;
  char* data;

  /*!
   * \brief Takes the part at *pos, which must end at or before `end`, and moves *pos behind it.
   * \param head whether it must begin a record or continue one.
   */
  static RecordIOPart Take(char** pos, char* end, bool head);
  /*! \brief Whether the second word of a part says that a record begins there. */
  static bool IsHead(uint32_t lrec) { return lrec >> 29 <= kFirst; }
};

/*! \brief The first record that begins in [begin, end), or end; both are multiples of 4. */
char* FindNextRecordIOHead(char* begin, char* end);

}  // namespace kestro
