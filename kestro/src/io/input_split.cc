/*
 * Defines how lines and RecordIO records are found in a buffer, and creates the split that suits a
 * URI. The base classes read and buffer the data; the classes here tell them where the last record
 * of a buffer begins, where the next one starts after an arbitrary offset, and how to take a
 * record out of a chunk. Create sets the part on a splitter and wraps it in a CachedInputSplit if
 * the URI names a cache file.
 */
#include <kestro/io.h>
#include <kestro/logging.h>
#include <kestro/recordio.h>
#include <sys/stat.h>

#include <cstdio>
#include <cstring>

#include "cached_input_split.h"
#include "input_split_base.h"
#include "lines.h"
#include "uri_spec.h"

namespace kestro {
namespace io {
namespace {

bool ExtractLine(InputSplit::Blob* out, Chunk* chunk) {
  if (chunk->begin == chunk->end) return false;
  char* next = NextLine(chunk->begin, chunk->end);
  *out = {chunk->begin, static_cast<size_t>(next - chunk->begin)};
  chunk->begin = next;
  return true;
}

class LineSplitter : public InputSplitBase {
 public:
  explicit LineSplitter(const std::string& uri) : InputSplitBase(uri, kLines) {}

  // From a chunk "ab\ncd" the first record is "ab" with a 0 in place of its line end, which its
  // size of 3 includes. The 0 of the last record, whose size is 2, goes into the spare byte behind
  // the chunk.
  bool ExtractNextRecord(Blob* out, Chunk* chunk) const override {
    if (!ExtractLine(out, chunk)) return false;
    // The last line of a chunk may lack a line end that could become the terminating 0.
    char* next = chunk->begin;
    *(next == chunk->end ? next : next - 1) = '\0';
    return true;
  }

 protected:
  // From the "c" of "cd\n\nef" the distance is 4, which leads to the "e". A line that begins right
  // at the starting place is skipped as well: it belongs to the part before, whose end is found by
  // the same search.
  size_t SeekRecordBegin(Stream* stream) const override {
    size_t distance = 0;
    char c = 0;
    while (!IsLineEnd(c) && stream->Read(&c, 1) != 0) ++distance;
    while (stream->Read(&c, 1) != 0 && IsLineEnd(c)) ++distance;
    return distance;
  }

  char* FindLastRecordBegin(char* begin, char* end) const override { return LastLine(begin, end); }
};

class RecordIOSplitter : public InputSplitBase {
 public:
  explicit RecordIOSplitter(const std::string& uri) : InputSplitBase(uri, kRecordIO) {}

  bool ExtractNextRecord(Blob* out, Chunk* chunk) const override {
    if (chunk->begin == chunk->end) return false;
    RecordIOPart part = RecordIOPart::Take(&chunk->begin, chunk->end, true);
    *out = {part.data, part.size};
    if (part.cflag == RecordIOPart::kWhole) return true;
    // The parts are joined where they are; each magic word takes the place of a part's head.
    while (part.cflag != RecordIOPart::kLast) {
      part = RecordIOPart::Take(&chunk->begin, chunk->end, false);
      std::memcpy(out->dptr + out->size, &RecordIOWriter::kMagic, sizeof(RecordIOWriter::kMagic));
      out->size += sizeof(RecordIOWriter::kMagic);
      // The regions may overlap, hence memmove. The write position stays behind the data still to
      // be read, as a head takes 8 bytes and the magic word that replaces it 4.
      std::memmove(out->dptr + out->size, part.data, part.size);
      out->size += part.size;
    }
    return true;
  }

 protected:
  size_t SeekRecordBegin(Stream* fi) const override {
    size_t distance = 0;
    for (uint32_t word, lrec; fi->Read(&word); distance += sizeof(word)) {
      // Words are counted until a magic word is followed by the head of a record's first part. The
      // magic word of a later part is passed over together with its second word, so a part of the
      // input does not start in mid-record.
      if (word != RecordIOWriter::kMagic) continue;
      CHECK(fi->Read(&lrec, sizeof(lrec)) != 0) << "invalid record io format";
      if (RecordIOPart::IsHead(lrec)) return distance;
      distance += sizeof(lrec);
    }
    return distance;
  }

  char* FindLastRecordBegin(char* begin, char* end) const override {
    // A head needs two words, so the search starts 8 bytes before the end. If it finds none behind
    // begin, it returns begin, which tells LoadChunk that the buffer is too small for one record.
    for (char* p = end - 8; p > begin; p -= 4) {
      uint32_t head[2];
      std::memcpy(head, p, sizeof(head));
      if (head[0] == RecordIOWriter::kMagic && RecordIOPart::IsHead(head[1])) return p;
    }
    return begin;
  }
};

/*! \brief The lines of standard input, which cannot be shared out and may not be rewindable. */
class StandardInputSplit : public ChunkedSplit {
 public:
  StandardInputSplit() { HintChunkSize(256 << 10); }

  size_t GetTotalSize() override {
    struct stat status;
    CHECK(fstat(fileno(stdin), &status) == 0);
    // This is the length of the input only where a regular file is redirected to it.
    return status.st_size;
  }
  void BeforeFirst() override {
    // A pipe cannot be rewound. Its chunk is then kept, because dropping it would lose lines that
    // cannot be read again.
    if (std::fseek(stdin, 0, SEEK_SET) == 0) DropChunk();
  }
  void ResetPartition(unsigned part_index, unsigned num_parts) override {
    CHECK(part_index == 0 && num_parts == 1) << "standard input has one part";
    BeforeFirst();
  }

  bool ExtractNextRecord(Blob* out, Chunk* chunk) const override { return ExtractLine(out, chunk); }

 protected:
  size_t Read(char* ptr, size_t size) override { return stream_->Read(ptr, size); }
  char* FindLastRecordBegin(char* begin, char* end) const override { return LastLine(begin, end); }

 private:
  std::unique_ptr<Stream> stream_ = Stream::Create("stdin", "r");
};

}  // namespace
}  // namespace io

std::unique_ptr<InputSplit> InputSplit::Create(const std::string& uri, unsigned part,
                                               unsigned nsplit, const std::string& type) {
  const io::URISpec spec(uri, part, nsplit);
  // Standard input is read as lines whatever the type, and part and nsplit are not looked at.
  if (spec.uri == "stdin") return std::make_unique<io::StandardInputSplit>();
  // This also rules out an nsplit of 0, by which ResetPartition would divide.
  CHECK_LT(part, nsplit) << "invalid input parameter for InputSplit::Create";
  std::unique_ptr<io::InputSplitBase> split;
  if (type == "text") {
    split = std::make_unique<io::LineSplitter>(spec.uri);
  } else if (type == "recordio") {
    split = std::make_unique<io::RecordIOSplitter>(spec.uri);
  } else {
    LOG(FATAL) << "unknown input split type " << type;
  }
  // The part has to be set before the split is wrapped: CachedInputSplit may start to load in its
  // constructor, and it refuses a later change.
  split->ResetPartition(part, nsplit);
  if (spec.cache_file.empty()) return split;
  return std::make_unique<io::CachedInputSplit>(std::move(split), spec.cache_file);
}

}  // namespace kestro
