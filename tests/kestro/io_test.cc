/*
 * Exercises byte streams over memory and local files, together with the standard C++ streams built
 * on them. What is written must come back unchanged, failures must reach the caller as errors, and
 * a file under replacement must keep its old content until Flush. Many tests depend on how the
 * operating system treats descriptors, signals, pipes and links. Those that close or redirect
 * standard streams do so inside ExpectInFork, which keeps the change away from the other tests.
 */
#include <fcntl.h>
#include <kestro/io.h>
#include <kestro/iostream.h>
#include <kestro/memory_io.h>
#include <kestro/recordio.h>
#include <kestro/replace.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <iterator>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "testing.h"

using kestro::MemoryFixedSizeStream;
using kestro::MemoryStringStream;
using kestro::ReplaceFile;
using kestro::SeekStream;
using kestro::Stream;

TEST(Stream, WritesValuesInTheirFormatAndReadsThemBack) {
  std::string bytes;
  MemoryStringStream stream(&bytes);
  const std::vector<uint32_t> numbers = {1, 2};
  const std::vector<std::string> names = {"abc", ""};
  stream.Write(numbers);
  stream.Write(names);
  stream.Write(std::string("x"));
  stream.Write(0.5f);
  // Counts and lengths take eight bytes, lowest byte first. The numbers need 8 + 2 * 4 = 16 bytes,
  // the names 8 + 8 + 3 + 8 = 27, the single string 8 + 1 = 9 and the float 4. The sum has to be
  // given because the literal contains zeros.
  const std::string expected(
      "\2\0\0\0\0\0\0\0\1\0\0\0\2\0\0\0"
      "\2\0\0\0\0\0\0\0\3\0\0\0\0\0\0\0abc\0\0\0\0\0\0\0\0"
      "\1\0\0\0\0\0\0\0x"
      "\0\0\0\x3f",
      16 + 27 + 9 + 4);
  EXPECT_EQ(bytes, expected);

  stream.Seek(0);
  // The targets hold old values, so a read that appended or left a rest behind would be noticed.
  std::vector<uint32_t> numbers_read = {7, 8, 9};
  std::vector<std::string> names_read = {"old"};
  std::string text_read = "longer than one";
  float value_read;
  EXPECT_TRUE(stream.Read(&numbers_read) && stream.Read(&names_read) && stream.Read(&text_read) &&
              stream.Read(&value_read));
  EXPECT_EQ(numbers_read, numbers);
  EXPECT_EQ(names_read, names);
  EXPECT_EQ(text_read, "x");
  EXPECT_EQ(value_read, 0.5f);
  // At the end of the data a read answers false and does not throw.
  EXPECT_FALSE(stream.Read(&value_read));
}

TEST(Stream, TakesNoMemoryOnTheWordOfACount) {
  std::string bytes;
  MemoryStringStream stream(&bytes);
  // One element follows each count. Three are merely too many, 1 << 40 would need 8 TiB, and the
  // largest count overflows when multiplied by the element size. Each time the read must fail
  // without having reserved more than 1 MiB.
  for (uint64_t count : {uint64_t{3}, uint64_t{1} << 40, ~uint64_t{0}}) {
    bytes.clear();
    stream.Seek(0);
    stream.Write(count);
    stream.Write(uint64_t{5});
    stream.Seek(0);
    std::vector<uint64_t> numbers;
    EXPECT_FALSE(stream.Read(&numbers));
    EXPECT_LE(numbers.capacity() * sizeof(uint64_t), size_t{1} << 20);
    // Read as strings, the value 5 becomes the length of the first one, with no bytes left behind
    // it.
    stream.Seek(0);
    std::vector<std::string> strings;
    EXPECT_FALSE(stream.Read(&strings));
  }
  // A long vector comes in several steps.
  const std::vector<uint64_t> numbers(300000, 7);
  // These are 2.4 MB, more than the limit of 1 MiB checked above.
  stream.Seek(0);
  stream.Write(numbers);
  stream.Seek(0);
  std::vector<uint64_t> read;
  EXPECT_TRUE(stream.Read(&read));
  EXPECT_EQ(read, numbers);
  // So does one whose elements are larger than a step.
  std::vector<std::array<uint64_t, 10000>> tables(3), tables_read;
  // One table has 80000 bytes. The mark in the very last element shows that the last table was
  // read to its end.
  tables[2].back() = 7;
  // The longer bytes of the vector before stay behind the new ones. Reading goes by the count, so
  // they do not matter.
  stream.Seek(0);
  stream.Write(tables);
  stream.Seek(0);
  EXPECT_TRUE(stream.Read(&tables_read));
  EXPECT_EQ(tables_read, tables);
}

TEST(MemoryStream, StaysInsideAFixedBlock) {
  char block[10] = "123456789";
  char out[10];
  MemoryFixedSizeStream stream(block, sizeof(block));
  // Reading exactly to the end and writing nothing there are both allowed. One byte more is an
  // error.
  EXPECT_EQ(stream.Read(out, 10), 10U);
  stream.Write(out, 0);
  const char* const text = "the data ends after 10 bytes";
  EXPECT_ERROR(stream.Read(out, 1), text);
  EXPECT_ERROR(stream.Write(out, 1), text);
  // From position 2 the sum 2 + ~0 wraps around to 1, which a plain comparison with the block size
  // of 10 would let pass.
  stream.Seek(2);
  volatile size_t minus_one = ~size_t{0};  // a constant would be refused at compile time
  EXPECT_ERROR(stream.Read(out, minus_one), "no buffer reaches so far");
  // Moving behind the end is accepted, and only the read that follows fails.
  stream.Seek(11);
  EXPECT_ERROR(stream.Read(out, 1), text);
}

TEST(MemoryStream, LengthensAString) {
  std::string bytes;
  MemoryStringStream stream(&bytes);
  stream.Seek(100);
  stream.Write("x", 1);
  // The gap in front of the written byte is filled with zeros.
  EXPECT_EQ(bytes, std::string(100, '\0') + "x");
  char out;
  // At its end this stream returns 0, where the fixed block above reports an error.
  EXPECT_EQ(stream.Read(&out, 1), 0U);
}

TEST(FileStream, OpensPathsAndLocalUris) {
  const TempDir dir;
  const std::string path = dir / "a";
  dir.Write("a", "overwritten");
  const std::unique_ptr<Stream> out = Stream::Create("file://host" + path, "w");
  out->Write("xyz", 3);
  out->Flush();
  EXPECT_EQ(ReadFile(path), "xyz");
  // The temporary stream is destroyed at the end of the statement, so its byte is in the file
  // before the next one is opened.
  for (const char* mode : {"a", "ab"}) Stream::Create(path, mode)->Write("!", 1);
  EXPECT_EQ(ReadFile(path), "xyz!!");
  Stream::Create(path, "wb")->Write("xyz!", 4);
  const std::unique_ptr<SeekStream> in = SeekStream::CreateForRead(path);
  in->Seek(1);
  char c[4];
  // Three bytes are left after offset 1, and a short count is how the end of the file is shown.
  EXPECT_EQ(in->Read(c, 4), 3U);
  EXPECT_EQ(c[0], 'y');
  EXPECT_EQ(in->Tell(), 4U);
  EXPECT_ERROR(in->Seek(~size_t{0}), "not to this place");
}

TEST(FileStream, RefusesWhatItCannotOpen) {
  const TempDir dir;
  const struct {
    std::string uri;
    std::string text;
  } cases[] = {
      {dir / "none", "LocalFileSystem: fail to open \"" + dir / "none\": No such file"},
      {"hdfs://h:9000/x", "Please compile with KESTRO_USE_HDFS=1 to use hdfs"},
      {"s3://bucket", "Please compile with KESTRO_USE_S3=1 to use S3"},
      {"https://host/x", "Please compile with KESTRO_USE_S3=1 to use S3"},
      {"azure://x", "Please compile with KESTRO_USE_AZURE=1 to use Azure"},
      {"ftp://host/x", "unknown filesystem protocol ftp://"},
  };
  for (const auto& c : cases) EXPECT_ERROR(Stream::Create(c.uri, "r"), c.text);
  EXPECT_EQ(Stream::Create(dir / "none", "r", true), nullptr);
  EXPECT_EQ(Stream::Create(dir / "none", "rb", true), nullptr);
  // The last argument turns a missing file into a null pointer, but an unknown mode remains an
  // error.
  EXPECT_ERROR(Stream::Create(dir / "none", "r+", true), "no file is opened with mode r+");
}

TEST(FileStream, IsNoStandardStreamAndNothingForChildPrograms) {
  const TempDir dir;
  ExpectInFork([&] {
    // The system hands out the lowest free number, so a file opened now would become standard
    // input or standard error unless the stream avoids these numbers.
    close(STDIN_FILENO);
    close(STDERR_FILENO);
    // The child shell counts the descriptors it has inherited and returns the count as its exit
    // status. Only the difference matters, so descriptors that were open before do no harm.
    const auto inherited = [] { return std::system("exit $(ls /proc/self/fd | wc -l)"); };
    const int before = inherited();
    const std::unique_ptr<Stream> streams[] = {
        Stream::Create(dir / "file", "w"), ReplaceFile(dir / "new"),
        Stream::Create(dir / "file", "r"), Stream::Create("stdout", "w")};
    // Had a stream taken number 2, this message would end up in its file, and the files read below
    // would not be empty.
    LOG(INFO) << "Nobody reads this";
    EXPECT_EQ(ReadFile(dir / "file"), "");
    streams[1]->Flush();
    EXPECT_EQ(ReadFile(dir / "new"), "");
    EXPECT_EQ(inherited(), before);
  });
}

TEST(FileStream, IsLeftAloneByForkedProcesses) {
  const TempDir dir;
  std::string text;
  for (int i = 0; i < 100000; ++i) text += std::to_string(i);
  const std::unique_ptr<Stream> in = Stream::Create(dir.Write("text", text), "r");
  std::unique_ptr<Stream> out = Stream::Create(dir / "copy", "w");
  std::string part(1000, ' ');
  while (const size_t size = in->Read(part.data(), part.size())) {
    out->Write(part.data(), size);
    if (part[0] != '0') continue;
    // A forked child shares the file offset with its parent and owns a copy of everything the
    // streams keep in memory. Reading to the end and destroying the output there must neither move
    // the parent's place in the input nor write any bytes a second time.
    ExpectInFork([&] {
      while (in->Read(part.data(), part.size()) != 0) continue;
      out.reset();
    });
  }
  // The parent has neither flushed nor destroyed its output, so each Write must have passed its
  // bytes on at once.
  EXPECT_EQ(ReadFile(dir / "copy"), text) << "something was kept back";
}

TEST(FileStream, HasNoPlaceInAPipe) {
  ExpectInFork([] {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // Descriptor 1 is now the writing end of the pipe, reached by name and by path. A pipe has no
    // position, so Tell has to fail.
    dup2(ends[1], STDOUT_FILENO);
    for (const char* uri : {"stdout", "/dev/fd/1"}) {
      const std::unique_ptr<Stream> out = Stream::Create(uri, "w");
      EXPECT_ERROR(kestro::RecordIOWriter(out.get()).Tell(), "The input stream is not seekable");
    }
  });
}

TEST(FileStream, WritesBehindWhatTheProgramHasPrinted) {
  const TempDir dir;
  ExpectInFork([&] {
    const std::string path = dir.Write("printed", "");
    dup2(open(path.c_str(), O_WRONLY), STDOUT_FILENO);
    const std::unique_ptr<Stream> out = Stream::Create("stdout", "w");
    std::printf("heading\n");
    // Into a file printf only fills its buffer. The stream must empty that buffer first, or the
    // row would stand before the heading.
    out->Write("row\n", 4);
    EXPECT_EQ(ReadFile(path), "heading\nrow\n");
  });
}

TEST(FileStream, GoesOnAfterASignal) {
  struct sigaction action = {};
  action.sa_handler = [](int) {};  // Without SA_RESTART, as interpreters install theirs.
  const struct {
    const char *in, *out;
  } cases[] = {{"stdin", "stdout"}, {"/dev/fd/0", "/dev/fd/1"}};
  for (const auto& c : cases) {
    ExpectInFork([&] {
      int in[2], out[2];
      ASSERT_EQ(pipe(in) + pipe(out), 0);
      dup2(in[0], STDIN_FILENO);
      dup2(out[1], STDOUT_FILENO);
      std::clearerr(stdin);  // Another test may have read it to its end.
      sigaction(SIGUSR1, &action, nullptr);
      // The text of 1 MiB exceeds the default capacity of a pipe, so the Write blocks until the
      // other thread reads.
      std::string text(1 << 20, 'x');
      // The capture calls pthread_self in the thread that creates the lambda, so the signals go to
      // the one that reads and writes, not to the helper.
      std::thread other([&, caller = pthread_self()] {
        const auto interrupt = [&] {
          for (int i = 0; i < 20; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            pthread_kill(caller, SIGUSR1);
          }
        };
        // These signals meet a Read that waits for input. The second round meets a Write stuck at
        // the full pipe, which is drained only afterwards.
        interrupt();
        EXPECT_EQ(write(in[1], "abc", 3), 3);
        interrupt();
        char bytes[4096];
        for (size_t size = 0; size < text.size();) size += read(out[0], bytes, sizeof(bytes));
      });
      EXPECT_EQ(Stream::Create(c.in, "r")->Read(text.data(), 3), 3U);
      Stream::Create(c.out, "w")->Write(text.data(), text.size());
      other.join();
    });
  }
}

/*! \brief Lets user 1234 read and write a file, or all new files of a folder. */
bool ShareWithUser(const std::string& path, const char* list_name) {
  // After the first word the list consists of pairs: a word with the kind of entry in its low half
  // and the rights in its high half, then an id, or ~0U where none applies. So 6 << 16 | 2 with
  // 1234 lets that user read and write.
  const uint32_t list[] = {2,   6 << 16 | 1,  ~0U, 6 << 16 | 2, 1234, 4 << 16 | 4,
                           ~0U, 6 << 16 | 16, ~0U, 32,          ~0U};
  // False means that the list was not accepted, for example because the file system has none.
  // Callers go on without it.
  return setxattr(path.c_str(), list_name, list, sizeof(list), 0) == 0;
}

TEST(FileStream, ReplacesAFileOnceTheNewOneIsWhole) {
  namespace fs = std::filesystem;
  const TempDir dir;
  // Not all file systems know of such lists.
  ShareWithUser(dir / "", "system.posix_acl_default");
  const std::string path = dir.Write("file", "old");
  fs::create_hard_link(path, dir / "kept");
  const auto list_size = [&] {
    return getxattr(path.c_str(), "system.posix_acl_access", nullptr, 0);
  };
  // This is -1 where no list exists, and the comparison at the end still holds.
  const ssize_t old_list_size = list_size();
  fs::permissions(path, fs::perms::owner_all);
  // The stream is destroyed without a Flush, so its text must never reach the file.
  ReplaceFile(path)->Write("lost", 4);
  // Two replacements of one file are pending at once. Each keeps its own text, and the one flushed
  // last wins.
  const std::unique_ptr<Stream> first = ReplaceFile(path), second = ReplaceFile(path);
  first->Write("first", 5);
  second->Write("2nd", 3);
  EXPECT_EQ(ReadFile(path), "old");
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  // A limit of zero leaves open descriptors usable but allows no new one, so Flush has to finish
  // without opening anything. The old limit returns before ReadFile needs a descriptor.
  const rlimit no_more = {0, files.rlim_max};
  setrlimit(RLIMIT_NOFILE, &no_more);
  first->Flush();
  setrlimit(RLIMIT_NOFILE, &files);
  EXPECT_EQ(ReadFile(path), "first");
  second->Flush();
  EXPECT_EQ(ReadFile(path), "2nd");
  EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_all);
  EXPECT_EQ(list_size(), old_list_size);
  // The second name still leads to the old content, so a new file took the place of the old one
  // and nothing was overwritten. Only these two names may be left in the folder.
  EXPECT_EQ(ReadFile(dir / "kept"), "old");
  EXPECT_EQ(std::distance(fs::directory_iterator(dir / ""), {}), 2);
}

TEST(FileStream, ReplacesWhatALinkLeadsTo) {
  namespace fs = std::filesystem;
  const TempDir dir;
  const std::string path = dir / "file", link = dir / "link";
  fs::create_directory(dir / "links");
  // The target is relative to the folder of the link, so links/next leads to the file next to
  // links. Resolved against any other folder it would miss.
  fs::create_symlink("../file", dir / "links/next");
  fs::create_symlink("links/next", link);
  std::string old;  // At first there is no file.
  for (const std::string text : {"first", "second"}) {
    const std::unique_ptr<Stream> out = ReplaceFile(link);
    out->Write(text.data(), text.size());
    EXPECT_EQ(ReadFile(path), old);
    out->Flush();
    EXPECT_EQ(ReadFile(path), text);
    old = text;
  }
  // The link survives, as the file it leads to is what was replaced.
  EXPECT_TRUE(fs::is_symlink(link));
}

TEST(FileStream, StaysAsItIsIfOnlyNumbersOfStandardStreamsAreFree) {
  const TempDir dir;
  ExpectInFork([&] {
    const std::string path = dir.Write("file", "old");
    const rlimit few = {20, 20};
    setrlimit(RLIMIT_NOFILE, &few);
    while (dup(STDOUT_FILENO) != -1) continue;
    // After dup has used up all numbers below 20, this makes 0 the only free one. A stream must
    // not take it, so the replacement fails and leaves no temporary file behind.
    close(STDIN_FILENO);
    EXPECT_ERROR(ReplaceFile(path), "Too many open files");
    EXPECT_EQ(ReadFile(path), "old");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir / ""), {}), 1);
  });
}

TEST(FileStream, IsWholeForReadersWhileSeveralThreadsReplaceIt) {
  const TempDir dir;
  const std::string path = dir.Write("file", "x"), text(10000, 'x');
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&] {
      for (int i = 0; i < 500; ++i) {
        const std::unique_ptr<Stream> out = ReplaceFile(path);
        out->Write(text.data(), text.size());
        out->Flush();
        // Each version has 10000 bytes, and this thread has just put one in place. Any other size
        // would mean that a reader met a file only partly written.
        ASSERT_EQ(ReadFile(path).size(), text.size());
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(FileStream, WritesWhereItIsWhatItCannotReplace) {
  const TempDir dir;
  const std::string private_file = dir.Write("private", "old"), output = dir / "output",
                    pipe = dir / "pipe";
  std::vector<std::string> paths = {output, pipe};
  const int opened = open(dir.Write("opened", "old").c_str(), O_WRONLY);
  std::filesystem::create_symlink("/dev/fd/" + std::to_string(opened), output);
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // New files in this folder are open to others now.
  if (ShareWithUser(dir / "", "system.posix_acl_default")) paths.push_back(private_file);
  // With the list on the folder, a new file there would be open to user 1234. The private file
  // must therefore be written in place, like the pipe and the open descriptor.
  for (const std::string& path : paths) {
    // The reader is opened before the write. If the file were replaced, it would still see "old",
    // and a pipe needs a reader before it can be opened for writing. Without O_NONBLOCK this call
    // would itself wait for a writer.
    const int reader = open(path.c_str(), O_RDONLY | O_NONBLOCK);
    const std::unique_ptr<Stream> out = ReplaceFile(path);
    out->Write("new", 3);
    out->Flush();
    char text[4] = {};
    EXPECT_EQ(read(reader, text, sizeof(text)), 3) << path;
    EXPECT_STREQ(text, "new");
    close(reader);
  }
  close(opened);
}

TEST(FileStream, ReportsLostData) {
  // Looking up a time zone that does not exist can change errno. The messages below must still
  // name the error of the failed write.
  const Environment variable("TZ", ":/no/such/zone");
  const std::unique_ptr<Stream> full = Stream::Create("/dev/full", "w");
  EXPECT_ERROR(full->Write("x", 1), "incomplete: No space left on device (/dev/full)");
  // Flush fails as well, so a caller who missed the first error still learns that data is lost.
  EXPECT_ERROR(full->Flush(), "the file is incomplete: No space left on device (/dev/full)");
  // A directory can be opened for reading, and the error appears only with the first read.
  const std::unique_ptr<Stream> directory = Stream::Create("/tmp", "r");
  char c;
  EXPECT_ERROR(directory->Read(&c, 1), "Is a directory (/tmp)");
}

TEST(IOStream, CarriesTextThroughBuffersOfAnySize) {
  // Sizes 1 and 3 are shorter than the words, so the buffer runs full or empty in the middle of
  // them.
  for (size_t size : {1, 3, 1024}) {
    std::string first, second;
    MemoryStringStream a(&first), b(&second);
    {
      kestro::ostream out(&a, size);
      // As a signed char, \xff equals the end-of-file value, so these bytes show whether the
      // buffers convert characters properly.
      out << 12 << " \xff\xff\xff\xff " << 0.5;
      out.set_stream(&b);
      // The text is 2 + 6 + 3 = 11 bytes long. All of it must go to the first stream although the
      // change to the second comes without a flush.
      EXPECT_EQ(out.bytes_written(), 11u);
      out << "next";
    }
    EXPECT_EQ(first, "12 \xff\xff\xff\xff 0.5");
    a.Seek(0);
    b.Seek(0);
    kestro::istream in(&a, size);
    int number;
    std::string word;
    in >> number >> word;
    EXPECT_EQ(number, 12);
    EXPECT_EQ(word, "\xff\xff\xff\xff");
    // The text 0.5 is still unread in the first stream. Whatever the buffer holds of it must be
    // dropped, or the next word would be wrong.
    in.set_stream(&b);
    in >> word;
    EXPECT_EQ(word, "next");
    EXPECT_TRUE(in.eof());
  }
}

TEST(IOStream, PassesFailuresOn) {
  char byte;
  MemoryFixedSizeStream small(&byte, 1);
  kestro::ostream out(&small);
  // Standard streams normally catch such an exception and only set a flag, which a caller can
  // overlook. Here the error itself has to come through.
  EXPECT_THROW(out << "too long" << std::flush, kestro::Error);
  const std::unique_ptr<Stream> directory = Stream::Create("/tmp", "r");
  kestro::istream in(directory.get());
  EXPECT_ERROR(in >> byte, "Is a directory (/tmp)");
}
