/*
 * Writes records to a stream and reads them back, from a stream or from a chunk in memory. Each
 * part of a record starts with the magic word and a word that holds a flag in the top 3 bits and
 * the length in the lower 29. The writer cuts a record wherever its data holds the magic word at a
 * multiple of 4 and drops that word; both readers put it back between parts. So a chunk can be
 * entered in the middle by looking for the next head.
 */
#include <kestro/logging.h>
#include <kestro/recordio.h>

#include <algorithm>
#include <cstring>

namespace kestro {
namespace {

constexpr uint32_t kMagic = RecordIOWriter::kMagic;
constexpr uint32_t kLengthMask = (1U << 29) - 1;

// Rounds up to a multiple of 4: 5 becomes 8, and 8 stays 8.
size_t AlignUp(size_t size) { return (size + 3) & ~size_t{3}; }

uint32_t Word(const char* p) {
  // Copied, since the caller's buffer need not be aligned for a uint32_t.
  uint32_t word;
  std::memcpy(&word, p, sizeof(word));
  return word;
}

SeekStream* Seekable(Stream* stream) {
  auto* const seekable = dynamic_cast<SeekStream*>(stream);
  CHECK(seekable != nullptr) << "The input stream is not seekable";
  return seekable;
}

}  // namespace

void RecordIOWriter::WriteRecord(const void* buf, size_t size) {
  CHECK(size <= kLengthMask) << "RecordIO only accept record less than 2^29 bytes";
  const char* data = static_cast<const char*>(buf);
  // One write for all parts: the records of several processes stay whole.
  std::string parts;
  // Enough for an uncut record: 8 bytes of head and at most 3 of padding. Each cut adds 4 more.
  parts.reserve(size + 12);
  const auto add_part = [&](uint32_t cflag, size_t begin, size_t end) {
    const uint32_t head[] = {kMagic, cflag << 29 | static_cast<uint32_t>(end - begin)};
    parts.append(reinterpret_cast<const char*>(head), sizeof(head));
    parts.append(data + begin, end - begin);
  };
  size_t begin = 0;
  // With 12 bytes of data and the magic word at 4, this makes a first part of 4 bytes and a last
  // one of 4, 24 bytes with their heads.
  for (size_t i = 0; i + 4 <= size; i += 4) {
    if (Word(data + i) != kMagic) continue;
    add_part(begin == 0 ? RecordIOPart::kFirst : RecordIOPart::kMiddle, begin, i);
    begin = i + 4;
  }
  // `begin` is at least 4 after a cut, even one at offset 0, so 0 means that the record is whole.
  add_part(begin == 0 ? RecordIOPart::kWhole : RecordIOPart::kLast, begin, size);
  // Padding once is enough, since all parts before the last have lengths that are multiples of 4.
  parts.resize(AlignUp(parts.size()));
  stream_->Write(parts.data(), parts.size());
}

size_t RecordIOWriter::Tell() { return Seekable(stream_)->Tell(); }

bool RecordIOReader::NextRecord(std::string* out) {
  if (end_of_stream_) return false;
  for (size_t size = 0;;) {
    uint32_t head[2];
    const size_t nread = stream_->Read(head, sizeof(head));
    if (nread == 0) {
      // The stream may end only between records, not between the parts of one.
      CHECK(size == 0) << "Invalid RecordIO File";
      end_of_stream_ = true;
      out->clear();
      return false;
    }
    CHECK(nread == sizeof(head)) << "Inavlid RecordIO File";
    CHECK(head[0] == kMagic) << "Invalid RecordIO File";
    // `size` is 0 just for the first part: the magic word added after each unfinished part makes
    // it at least 4, even if that part was empty.
    CHECK(RecordIOPart::IsHead(head[1]) == (size == 0)) << "Invalid RecordIO Format";
    const uint32_t length = head[1] & kLengthMask;
    const size_t upper_align = AlignUp(length);
    CHECK(stream_->ReadElements(out, size, upper_align))
        << "Invalid RecordIO File upper_align=" << upper_align;
    size += length;
    // Drops the padding that was read along with the data.
    out->resize(size);
    const uint32_t cflag = head[1] >> 29;
    if (cflag == RecordIOPart::kWhole || cflag == RecordIOPart::kLast) return true;
    out->append(reinterpret_cast<const char*>(&kMagic), sizeof(kMagic));
    size += sizeof(kMagic);
  }
}

void RecordIOReader::Seek(size_t pos) { Seekable(stream_)->Seek(pos); }

// Checks one part, moves `*pos` past its padding and returns a view into the buffer, without a
// copy.
RecordIOPart RecordIOPart::Take(char** pos, char* end, bool head) {
  const size_t left = end - *pos;
  CHECK(left >= 8 && Word(*pos) == kMagic && IsHead(Word(*pos + 4)) == head)
      << "Invalid RecordIO Format";
  const uint32_t lrec = Word(*pos + 4);
  const RecordIOPart part{lrec >> 29, lrec & kLengthMask, *pos + 8};
  // The check above ensures that `left - 8` does not wrap around.
  CHECK(AlignUp(part.size) <= left - 8) << "Invalid RecordIO Format";
  *pos += 8 + AlignUp(part.size);
  return part;
}

char* FindNextRecordIOHead(char* begin, char* end) {
  CHECK(reinterpret_cast<size_t>(begin) % 4 == 0 && reinterpret_cast<size_t>(end) % 4 == 0);
  for (char* p = begin; end - p >= 8; p += 4) {
    if (Word(p) == kMagic && RecordIOPart::IsHead(Word(p + 4))) return p;
  }
  return end;
}

RecordIOChunkReader::RecordIOChunkReader(InputSplit::Blob chunk, unsigned part_index,
                                         unsigned num_parts) {
  // For 100 bytes in 3 parts, 34 is rounded up to 36, so the searches start at 0, 36, 72 and, cut
  // to the size, 100. One part ends where the next begins, so no record is read twice or skipped.
  const size_t step = AlignUp((chunk.size + num_parts - 1) / num_parts);
  const auto bound = [&](size_t part) {
    return FindNextRecordIOHead(chunk.dptr + std::min(step * part, chunk.size),
                                chunk.dptr + chunk.size);
  };
  pbegin_ = bound(part_index);
  pend_ = bound(size_t{part_index} + 1);
}

bool RecordIOChunkReader::NextRecord(InputSplit::Blob* out) {
  if (pbegin_ >= pend_) return false;
  RecordIOPart part = RecordIOPart::Take(&pbegin_, pend_, true);
  // A whole record is handed out where it lies in the chunk. A cut one is joined in
  // `join_buffer_`, which the next cut record overwrites.
  if (part.cflag == RecordIOPart::kWhole) {
    *out = {part.data, part.size};
    return true;
  }
  join_buffer_.assign(part.data, part.size);
  while (part.cflag != RecordIOPart::kLast) {
    part = RecordIOPart::Take(&pbegin_, pend_, false);
    join_buffer_.append(reinterpret_cast<const char*>(&kMagic), sizeof(kMagic));
    join_buffer_.append(part.data, part.size);
  }
  *out = {join_buffer_.data(), join_buffer_.size()};
  return true;
}

}  // namespace kestro
