/*
 * Lets C callers write and read record files. A handle stands for one RecordFileContext, made
 * either for writing or for reading, and the later calls go through Writing or Reading, which
 * refuse a handle of the other kind. Records that are read stay in the context's own buffer, and
 * the free call for the handle's kind ends both.
 */
#include <kestro/io.h>
#include <kestro/recordio.h>
#include <quorvel/c_api.h>

#include <memory>

#include "c_api/c_api_common.h"

using namespace quorvel;

namespace {

/*! \brief What a record-file handle stands for: a writer or a reader with its stream. */
struct RecordFileContext {
  // Declared before the writer and the reader, which are built on a bare pointer to it, so that it
  // is destroyed after them.
  std::unique_ptr<kestro::Stream> stream;
  std::unique_ptr<kestro::RecordIOWriter> writer;
  std::unique_ptr<kestro::RecordIOReader> reader;
  /*! \brief The record read last. */
  std::string record;
};

RecordFileContext& Writing(QVRecordIOHandle writer) {
  auto& file = Deref<RecordFileContext>(writer, "writer");
  CHECK(file.writer != nullptr) << "writer is a record file opened for reading";
  return file;
}

RecordFileContext& Reading(QVRecordIOHandle reader) {
  auto& file = Deref<RecordFileContext>(reader, "reader");
  CHECK(file.reader != nullptr) << "reader is a record file opened for writing";
  return file;
}

}  // namespace

int QVRecordIOWriterCreate(const char* uri, QVRecordIOHandle* out) {
  return Guard([&] {
    CHECK_NOTNULL(out);
    auto file = std::make_unique<RecordFileContext>();
    file->stream = kestro::Stream::Create(CHECK_NOTNULL(uri), "w");
    file->writer = std::make_unique<kestro::RecordIOWriter>(file->stream.get());
    *out = file.release();
  });
}

int QVRecordIOWriterFree(QVRecordIOHandle writer) {
  if (writer == nullptr) return 0;
  return Guard([&] {
    // Ownership is taken before flushing, so the context is freed even if Flush throws. A reader's
    // handle is refused before that and stays usable.
    const std::unique_ptr<RecordFileContext> file(&Writing(writer));
    file->stream->Flush();
  });
}

int QVRecordIOWriterWriteRecord(QVRecordIOHandle writer, const char* buf, size_t size) {
  return Guard([&] {
    if (size != 0) CHECK_NOTNULL(buf);
    Writing(writer).writer->WriteRecord(buf, size);
  });
}

int QVRecordIOWriterTell(QVRecordIOHandle writer, size_t* pos) {
  return Guard([&] {
    CHECK_NOTNULL(pos);
    *pos = Writing(writer).writer->Tell();
  });
}

int QVRecordIOReaderCreate(const char* uri, QVRecordIOHandle* out) {
  return Guard([&] {
    CHECK_NOTNULL(out);
    auto file = std::make_unique<RecordFileContext>();
    file->stream = kestro::Stream::Create(CHECK_NOTNULL(uri), "r");
    file->reader = std::make_unique<kestro::RecordIOReader>(file->stream.get());
    *out = file.release();
  });
}

int QVRecordIOReaderFree(QVRecordIOHandle reader) {
  if (reader == nullptr) return 0;
  return Guard([&] { delete &Reading(reader); });
}

int QVRecordIOReaderReadRecord(QVRecordIOHandle reader, const char** buf, size_t* size) {
  return Guard([&] {
    CHECK_NOTNULL(buf);
    CHECK_NOTNULL(size);
    RecordFileContext& file = Reading(reader);
    // The record lasts until the next read or until the handle is freed. When there is no further
    // record, buf is null and the call still succeeds; an empty record also has size 0, but its
    // buf is not null.
    const bool found = file.reader->NextRecord(&file.record);
    *buf = found ? file.record.data() : nullptr;
    *size = found ? file.record.size() : 0;
  });
}

int QVRecordIOReaderSeek(QVRecordIOHandle reader, size_t pos) {
  return Guard([&] { Reading(reader).reader->Seek(pos); });
}
