/*
 * Tests writing and reading files of records, including a file that hits a size limit and a file
 * written by two processes at once. A handle is opened either for writing or for reading and
 * refuses the functions of the other kind. The writer is closed before the same file is read
 * through a reader, and positions from QVRecordIOWriterTell serve later as targets for seeking.
 */
#include <filesystem>
#include <thread>

#include "c_api/c_api_testing.h"

TEST(RecordFiles, WriteAndReadRecords) {
  const TempDir dir;
  const std::string path = dir / "records";
  // The length 5 is needed because the third text begins with a zero byte, at which a plain C
  // string would end.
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
  // Closes the file before the reader opens it.
  writer.reset();

  EXPECT_OK(QVRecordIOReaderCreate(path.c_str(), &handle));
  const Owner reader(handle, {QVRecordIOReaderFree});
  // Seeking before record 1 does nothing new the first time; the second time it goes back after
  // record 2 has been read.
  for (int i : {0, 1, 2, 1, 2}) {
    if (i == 1) {
      EXPECT_OK(QVRecordIOReaderSeek(handle, positions[1]));
    }
    EXPECT_OK(QVRecordIOReaderReadRecord(handle, &buf, &size));
    // Null marks the end of the file, so the empty record 1 must come as a pointer that is not
    // null with size 0.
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

TEST(RecordFiles, TakeNothingBehindARecordThatDidNotFit) {
  const TempDir dir;
  // One record of 716,800 bytes fits below 1 << 20, but two do not.
  const std::string path = dir / "records", record(700 << 10, 'x');
  QVRecordIOHandle writer;
  EXPECT_OK(QVRecordIOWriterCreate(path.c_str(), &writer));
  const auto write = [&] {
    return QVRecordIOWriterWriteRecord(writer, record.data(), record.size());
  };
  {
    const FullDisk disk;
    EXPECT_OK(write());
    EXPECT_FAILS(write(), "File too large");
  }
  // The limit has gone with the block above, yet the writer still refuses, because another record
  // would land behind a broken one.
  EXPECT_FAILS(write(), "File too large");
  // Closing reports the loss too, so its status matters and the handle is freed by hand.
  EXPECT_FAILS(QVRecordIOWriterFree(writer), "the file is incomplete");
  EXPECT_EQ(std::filesystem::file_size(path), 1 << 20);
}

TEST(RecordFiles, KeepTheRecordsOfSeveralProcessesWhole) {
  const TempDir dir;
  const std::string path = dir / "records", record = "some" + std::string("\x0a\x23\xd7\xce", 4);
  QVRecordIOHandle handle;
  EXPECT_OK(QVRecordIOWriterCreate(path.c_str(), &handle));
  const Owner writer(handle, {QVRecordIOWriterFree});
  const auto write = [&] {
    for (int i = 0; i < 5000; ++i) {
      EXPECT_OK(QVRecordIOWriterWriteRecord(handle, record.data(), record.size()));
    }
  };
  // Both processes write through the same open file, 5000 records each.
  std::thread other([&] { ExpectInFork(write); });
  write();
  other.join();
  // Without the child's records the size below would not be reached.
  if (IsSkipped()) return;
  const std::string file = ReadFile(path);
  EXPECT_EQ(file.size(), 200000U);
  // At 20 bytes a record, 2 * 5000 records make 200,000 bytes. Mixed writes would leave a piece
  // that differs from the first.
  for (size_t i = 0; i < file.size(); i += 20) ASSERT_EQ(file.substr(i, 20), file.substr(0, 20));
}
