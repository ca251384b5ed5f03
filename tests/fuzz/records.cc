/*
 * Reads the input as records from memory, then from a file split in two parts, by record and by
 * chunk. Finally it writes the input as one record and aborts unless both readers return it
 * unchanged.
 */
#include <kestro/io.h>
#include <kestro/memory_io.h>
#include <kestro/recordio.h>

#include <cstdlib>

#include "fuzz/fuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  std::string bytes(reinterpret_cast<const char*>(data), size);
  ReadOrRefuse([&] {
    kestro::MemoryStringStream stream(&bytes);
    kestro::RecordIOReader reader(&stream);
    for (std::string record; reader.NextRecord(&record);) continue;
  });
  const std::string path = InputFile(data, size);
  for (unsigned part = 0; part < 2; ++part) {
    ReadOrRefuse([&] {
      const auto split = kestro::InputSplit::Create(path, part, 2, "recordio");
      for (kestro::InputSplit::Blob blob; split->NextRecord(&blob);) continue;
      // Reading the records has used up this part, so it must be rewound before it is read again
      // in chunks.
      split->BeforeFirst();
      kestro::InputSplit::Blob chunk;
      while (split->NextChunk(&chunk)) {
        kestro::RecordIOChunkReader reader(chunk, part, 2);
        for (kestro::InputSplit::Blob blob; reader.NextRecord(&blob);) continue;
      }
    });
  }

  // Whatever is written as one record comes back as that record.
  std::string file;
  kestro::MemoryStringStream stream(&file);
  kestro::RecordIOWriter(&stream).WriteRecord(bytes);
  // Writing left the position behind the record, so the reader needs it back at 0.
  stream.Seek(0);
  std::string record;
  if (!kestro::RecordIOReader(&stream).NextRecord(&record) || record != bytes) std::abort();
  kestro::InputSplit::Blob blob;
  kestro::RecordIOChunkReader chunk_reader({file.data(), file.size()});
  if (!chunk_reader.NextRecord(&blob) || std::string(blob.dptr, blob.size) != bytes) std::abort();
  return 0;
}
