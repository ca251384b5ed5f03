/*
 * Compares the RecordIO encoding byte by byte and reads it back through a stream reader and a
 * chunk reader. Encode, DecodeStream and DecodeChunk wrap the classes, so that tests can pass
 * whole lists of records around. Damaged inputs are built from the same pieces, and each reader
 * must refuse them with its own message.
 */
#include <kestro/memory_io.h>
#include <kestro/recordio.h>

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "testing.h"

using kestro::InputSplit;
using kestro::MemoryStringStream;
using kestro::RecordIOChunkReader;
using kestro::RecordIOReader;
using kestro::RecordIOWriter;

namespace {

const std::string kMagic = "\x0a\x23\xd7\xce";

// Builds the eight bytes before each piece: the magic word, then a number whose upper three bits
// are a flag and whose lower 29 bits are the length. The flag is 0 for a whole record, and 1, 2
// and 3 for the first, middle and last piece of a cut one.
std::string Head(uint32_t lrec) {
  return kMagic + std::string(reinterpret_cast<const char*>(&lrec), 4);
}

std::string Encode(const std::vector<std::string>& records) {
  std::string bytes;
  MemoryStringStream stream(&bytes);
  RecordIOWriter writer(&stream);
  for (const std::string& record : records) writer.WriteRecord(record);
  return bytes;
}

std::vector<std::string> DecodeStream(std::string bytes) {
  MemoryStringStream stream(&bytes);
  RecordIOReader reader(&stream);
  std::vector<std::string> records;
  for (std::string record; reader.NextRecord(&record);) records.push_back(record);
  return records;
}

std::vector<std::string> DecodeChunk(std::string bytes, unsigned num_parts) {
  std::vector<std::string> records;
  // Reads the parts one after the other, so the joined result equals the input only if no record
  // is lost, repeated or split between parts.
  for (unsigned part = 0; part < num_parts; ++part) {
    RecordIOChunkReader reader({bytes.data(), bytes.size()}, part, num_parts);
    for (InputSplit::Blob blob; reader.NextRecord(&blob);)
      records.emplace_back(blob.dptr, blob.size);
  }
  return records;
}

}  // namespace

TEST(RecordIO, CutsRecordsAtTheMagicWord) {
  // A magic word at a multiple of four bytes is dropped and the record cut there: "ABCD" plus the
  // word becomes a first piece of length 4 and a last piece of length 0. In "A" plus the word it
  // starts at byte 1, so it stays, and the 5 bytes are padded to 8.
  const struct {
    std::string record;
    std::string bytes;
  } cases[] = {
      {"", Head(0)},
      {"\1\2\3\4\5\6", Head(6) + "\1\2\3\4\5\6" + std::string(2, '\0')},
      {"ABCD" + kMagic, Head(1U << 29 | 4) + "ABCD" + Head(3U << 29)},
      {kMagic + kMagic + "x",
       Head(1U << 29) + Head(2U << 29) + Head(3U << 29 | 1) + "x" + std::string(3, '\0')},
      {"A" + kMagic, Head(5) + "A" + kMagic + std::string(3, '\0')},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Encode({c.record}), c.bytes);
    EXPECT_EQ(DecodeStream(c.bytes), std::vector<std::string>{c.record});
    EXPECT_EQ(DecodeChunk(c.bytes, 1), std::vector<std::string>{c.record});
  }
}

TEST(RecordIO, SharesAChunkBetweenReaders) {
  std::mt19937 random(1);
  std::vector<std::string> records;
  for (int i = 0; i < 200; ++i) {
    records.emplace_back(random() % 50, 'r');
    // The first magic word always lies at byte 4 and forces a cut. The second does so only if the
    // random length is a multiple of four.
    if (i % 3 == 0) records.back() = "head" + kMagic + records.back() + kMagic;
  }
  const std::string bytes = Encode(records);
  EXPECT_EQ(DecodeStream(bytes), records);
  // With 1000 parts for 200 records, many readers find nothing and must say so.
  for (unsigned num_parts : {1, 2, 7, 1000}) EXPECT_EQ(DecodeChunk(bytes, num_parts), records);
}

TEST(RecordIO, RefusesDamagedFiles) {
  // The first record takes bytes 0 to 15. The second is cut into pieces at 16 and 28, so the
  // lengths 20, 12 and 28 below end inside a head, inside the data, and before the last piece.
  const std::string file = Encode({"12345678", "A" + std::string(3, 'B') + kMagic + "C"});
  const struct {
    std::string bytes;
    const char* stream_error;
    const char* chunk_error;
  } cases[] = {
      {file.substr(0, 20), "Inavlid RecordIO File", "Invalid RecordIO Format"},
      {file.substr(0, 12), "Invalid RecordIO File upper_align=8", "Invalid RecordIO Format"},
      {file.substr(0, 28), "Invalid RecordIO File", "Invalid RecordIO Format"},
      {"word" + file, "Invalid RecordIO File", nullptr},
      {Head(0x1fffffff) + "12345678", "Invalid RecordIO File upper_align=536870912",
       "Invalid RecordIO Format"},
      {Head(1U << 29) + Head(3U << 29 | (1 << 28)) + "1234",
       "Invalid RecordIO File upper_align=268435456", "Invalid RecordIO Format"},
      {Head(1U << 29) + file, "Invalid RecordIO Format", "Invalid RecordIO Format"},
      {Head(3U << 29) + file, "Invalid RecordIO Format", nullptr},
  };
  for (const auto& c : cases) {
    EXPECT_ERROR(DecodeStream(c.bytes), c.stream_error);
    // Null means that the chunk reader is not tried on this input.
    if (c.chunk_error) {
      EXPECT_ERROR(DecodeChunk(c.bytes, 1), c.chunk_error);
    }
  }
}

TEST(RecordIO, SeeksToARecord) {
  std::string bytes;
  MemoryStringStream stream(&bytes);
  RecordIOWriter writer(&stream);
  writer.WriteRecord("first");
  const size_t second = writer.Tell();
  writer.WriteRecord("second");

  RecordIOReader reader(&stream);
  std::string record;
  reader.Seek(second);
  EXPECT_TRUE(reader.NextRecord(&record));
  EXPECT_EQ(record, "second");
  EXPECT_FALSE(reader.NextRecord(&record));
  reader.Seek(0);
  // Seeking back does not revive a reader that has already met the end.
  EXPECT_FALSE(reader.NextRecord(&record));

  // The length needs a thirtieth bit. It must be refused before any data is read, as the buffer is
  // far shorter.
  EXPECT_ERROR(writer.WriteRecord(record.data(), 1 << 29),
               "RecordIO only accept record less than 2^29 bytes");
}
