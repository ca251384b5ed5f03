#include "c_api/c_api_testing.h"

TEST(RecordFiles, WriteAndReadRecords) {
  const TempDir dir;
  const std::string path = dir / "records";
  const std::string records[] = {"hello", "", std::string("\0\x0a\x23\xd7\xce", 5)};
  QVRecordIOHandle handle;
  size_t positions[4];
  EXPECT_OK(QVRecordIOWriterCreate(path.c_str(), &handle));
  Owner writer(handle, {QVRecordIOWriterFree});
  for (int i = 0; i < 3; ++i) {
    EXPECT_OK(QVRecordIOWriterTell(handle, &positions[i]));
    EXPECT_OK(QVRecordIOWriterWriteRecord(handle, records[i].data(), records[i].size()));
  }
  EXPECT_EQ(positions[0], 0);
  EXPECT_EQ(positions[1], 16);
  const char* buf;
  size_t size;
  EXPECT_FAILS(QVRecordIOReaderReadRecord(handle, &buf, &size), "opened for writing");
  writer.reset();

  EXPECT_OK(QVRecordIOReaderCreate(path.c_str(), &handle));
  const Owner reader(handle, {QVRecordIOReaderFree});
  for (int i : {0, 1, 2, 1, 2}) {
    if (i == 1) {
      EXPECT_OK(QVRecordIOReaderSeek(handle, positions[1]));
    }
    EXPECT_OK(QVRecordIOReaderReadRecord(handle, &buf, &size));
    ASSERT_NE(buf, nullptr);
    EXPECT_EQ(std::string(buf, size), records[i]);
  }
  EXPECT_OK(QVRecordIOReaderReadRecord(handle, &buf, &size));
  EXPECT_EQ(buf, nullptr);
  EXPECT_OK(QVRecordIOReaderSeek(handle, 0));
  EXPECT_OK(QVRecordIOReaderReadRecord(handle, &buf, &size));
  EXPECT_EQ(buf, nullptr) << "the end stays the end";
  EXPECT_FAILS(QVRecordIOWriterTell(handle, &size), "opened for reading");
}

TEST(RecordFiles, ReportRecordsThatTheDiskDidNotTake) {
  QVRecordIOHandle writer;
  EXPECT_OK(QVRecordIOWriterCreate("/dev/full", &writer));
  EXPECT_OK(QVRecordIOWriterWriteRecord(writer, "hello", 5));
  EXPECT_FAILS(QVRecordIOWriterFree(writer), "the file is incomplete");
}
