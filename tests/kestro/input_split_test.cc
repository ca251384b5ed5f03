/*
 * Reads temporary files through input splits and compares what comes back with what was written.
 * The helpers drain a split record by record or chunk by chunk, so a drained split has to be
 * rewound with BeforeFirst or moved with ResetPartition before it can be read again. On this base
 * the tests check how text is cut, how records are shared among parts, how a URI is turned into
 * files, how damage is reported, and how cached, standard and shuffled input behave.
 */
#include <kestro/input_split_shuffle.h>
#include <kestro/io.h>
#include <kestro/recordio.h>

#include <cstdio>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "testing.h"

using kestro::InputSplit;

namespace {

using Strings = std::vector<std::string>;

// Reads from the current position to the end. Each record is copied by pointer and size, so zero
// bytes inside it survive.
Strings Records(InputSplit* split) {
  Strings records;
  for (InputSplit::Blob blob; split->NextRecord(&blob);) records.emplace_back(blob.dptr, blob.size);
  return records;
}

// Joins the raw bytes, so the result does not depend on where one chunk ends. Record heads are
// included, which lets a recordio split be compared with its whole file.
std::string Chunks(InputSplit* split) {
  std::string bytes;
  for (InputSplit::Blob blob; split->NextChunk(&blob);) bytes.append(blob.dptr, blob.size);
  return bytes;
}

/*! \brief The lines of a text split without their line ends. */
Strings Lines(InputSplit* split) {
  Strings lines = Records(split);
  // The length 3 keeps the zero byte in the set. If a line holds nothing but such bytes, the
  // search gives npos, and npos + 1 wraps to 0, which leaves an empty line.
  for (std::string& line : lines) line.resize(line.find_last_not_of({"\r\n\0", 3}) + 1);
  return lines;
}

Strings Lines(const std::string& uri) { return Lines(InputSplit::Create(uri, 0, 1, "text").get()); }

// Writer and stream are local, so both are destroyed before the caller opens the returned path.
std::string WriteRecords(const std::string& path, const Strings& records) {
  const std::unique_ptr<kestro::Stream> stream = kestro::Stream::Create(path, "w");
  kestro::RecordIOWriter writer(stream.get());
  for (const std::string& record : records) writer.WriteRecord(record);
  return path;
}

/*! \brief Records of many lengths, some of which hold the magic word. */
Strings SomeRecords(int count) {
  Strings records;
  for (int i = 0; i < count; ++i) {
    // The lengths vary but stay below 97 letters of padding: record 11 is "11" and 121 % 97 = 24
    // letters.
    records.push_back(std::to_string(i) + std::string(i * i % 97, 'x'));
    // Four letters put the magic word at a multiple of four bytes, where a search for the next
    // record head could take it for one.
    if (i % 5 == 0) records.back() = "abcd\x0a\x23\xd7\xce" + records.back();
  }
  return records;
}

}  // namespace

TEST(InputSplit, CutsTextIntoLines) {
  const TempDir dir;
  const std::string zero(1, '\0');
  // A record keeps the whole run of line ends behind it, with the last byte turned into zero: the
  // three line ends after a become two and a zero. At the end of the data nothing is overwritten,
  // so d keeps its line end.
  const struct {
    std::string text;
    Strings records;
  } cases[] = {
      {"a\n\n\nb", {"a\n\n" + zero, "b"}},
      {"abc\r\nd\n", {"abc\r" + zero, "d\n"}},
      {"\na", {zero, "a"}},
  };
  for (const auto& c : cases) {
    const std::string path = dir.Write("text", c.text);
    EXPECT_EQ(Records(InputSplit::Create(path, 0, 1, "text").get()), c.records);
  }
}

TEST(InputSplit, GivesEachRecordToOnePart) {
  const TempDir dir;
  const Strings records = SomeRecords(300);
  const Strings first(records.begin(), records.begin() + 100);
  const Strings second(records.begin() + 100, records.end());
  const std::string files = WriteRecords(dir / "a", first) + ";" + WriteRecords(dir / "b", second);
  std::string text;
  Strings lines;
  for (int i = 0; i < 300; ++i) {
    // The number keeps each line from being empty. An empty line would be merged into the line
    // ends of the one before, and the count would no longer be 300.
    lines.push_back(std::to_string(i) + std::string(i % 7, 'y'));
    // Odd lines end in two bytes, so a border between parts can also fall inside a line end.
    text += lines.back() + (i % 2 ? "\r\n" : "\n");
  }
  const std::string text_file = dir.Write("text", text);
  // With 1000 parts for 300 records at least 700 parts are empty. Joined in order, the parts must
  // still give each record once.
  for (unsigned num_parts : {1, 2, 3, 10, 1000}) {
    Strings found;
    Strings found_lines;
    const auto rewound = InputSplit::Create(files, 0, num_parts, "recordio");
    const auto line_split = InputSplit::Create(text_file, 0, num_parts, "text");
    for (unsigned part = 0; part < num_parts; ++part) {
      const auto split = InputSplit::Create(files, part, num_parts, "recordio");
      const Strings part_records = Records(split.get());
      found.insert(found.end(), part_records.begin(), part_records.end());
      // One split moves through all parts and must agree with a fresh one. The single record read
      // before BeforeFirst shows that a rewind leads to the start of the part, not of the files.
      // Its result is ignored because the part may be empty.
      rewound->ResetPartition(part, num_parts);
      InputSplit::Blob blob;
      rewound->NextRecord(&blob);
      rewound->BeforeFirst();
      EXPECT_EQ(Records(rewound.get()), part_records);
      line_split->ResetPartition(part, num_parts);
      const Strings part_lines = Lines(line_split.get());
      found_lines.insert(found_lines.end(), part_lines.begin(), part_lines.end());
    }
    EXPECT_EQ(found, records);
    EXPECT_EQ(found_lines, lines);
    // The size covers both files, although the split stands on its last part here.
    EXPECT_EQ(rewound->GetTotalSize(),
              std::filesystem::file_size(dir / "a") + std::filesystem::file_size(dir / "b"));
  }
}

TEST(InputSplit, ReturnsMoreThanItsBufferHolds) {
  const TempDir dir;
  const Strings lines(20, std::string(1 << 20, 'l'));
  std::string text;
  for (const std::string& line : lines) text += line + '\n';
  EXPECT_EQ(Lines(dir.Write("text", text)), lines);

  // The short records on both sides show that a record of 40 MiB costs neither of its neighbours.
  const Strings records = {"short", std::string(40 << 20, 'l'), "end"};
  const std::string path = WriteRecords(dir / "long", records);
  EXPECT_EQ(Records(InputSplit::Create(path, 0, 1, "recordio").get()), records);
}

TEST(InputSplit, FindsFiles) {
  const TempDir dir;
  // Plus signs mean something in a regular expression, so this name shows that the folder in a URI
  // is taken literally.
  std::filesystem::create_directory(dir / "c++");
  Strings parts;
  for (int i = 0; i < 9; ++i) {
    // The files are created in the order 0, 4, 8, 3, 7, 2, 6, 1, 5, so a sorted result cannot come
    // from the order of creation.
    const std::string number = std::to_string(i * 4 % 9);
    dir.Write("c++/part-" + number, number);
    parts.push_back(std::to_string(i));
  }
  // This file is present when the folder is read as a whole, and must add no record.
  dir.Write("c++/empty", "");
  dir.Write("a.b", "exact\n");
  EXPECT_EQ(Lines(dir / "c++/part-.*"), parts);
  dir.Write("c++/other", "other\n");
  // The name "other" sorts before "part-0", so its line comes first.
  parts.insert(parts.begin(), "other");
  EXPECT_EQ(Lines(dir / "c++"), parts);
  EXPECT_EQ(Lines(dir / "c++/part-2;" + dir / "a.b"), (Strings{"2", "exact"}));
  // Names are taken as they are, whatever lies beside them.
  std::filesystem::create_symlink("nowhere", dir / "dangling");
  EXPECT_EQ(Lines(dir / "/a.b"), Strings{"exact"});
  // The last line of a file needs no line end.
  EXPECT_EQ(Lines(dir.Write("x", "3,4") + ";" + dir.Write("y", "5,6")), (Strings{"3,4", "5,6"}));
}

TEST(InputSplit, RefusesWhatItCannotRead) {
  const TempDir dir;
  // Six bytes are fine as text but not a multiple of 4, which recordio demands.
  const std::string text = dir.Write("text", "123456");
  // Each case asks for one of two parts, so part 2 is the first invalid number. The csv case names
  // a file system that would fail as well, which shows that the type is checked first.
  const struct {
    std::string uri;
    unsigned part;
    const char* type;
    std::string error;
  } cases[] = {
      {text, 2, "text", "invalid input parameter"},
      {"hdfs://h/x", 0, "csv", "unknown input split type csv"},
      {"hdfs://h/x", 0, "text", "Please compile with KESTRO_USE_HDFS=1 to use hdfs"},
      {text, 0, "recordio", "file do not align by 4 bytes: " + text},
      {dir / "none", 0, "text",
       "Cannot find any files that matches the URI patternz " + dir / "none"},
      {dir / "a(", 0, "text", " bad regex " + dir / "a("},
      {"a#b#c", 0, "text", "only one `#` is allowed"},
      {"a?x=1?y=2", 0, "text", "a URI is a path with at most one `?`"},
      {"#c", 0, "text", "a URI is a path"},
      {"a?x=1&&y=2", 0, "text", "Invalid uri argument format for key in arg 2"},
      {"a?x=", 0, "text", "Invalid uri argument format for value in arg 1"},
  };
  for (const auto& c : cases) EXPECT_ERROR(InputSplit::Create(c.uri, c.part, 2, c.type), c.error);
}

TEST(InputSplit, RefusesDamagedRecords) {
  const TempDir dir;
  const std::string magic = "\x0a\x23\xd7\xce";
  // A head is the magic word and a little-endian word with the kind of part in its top three bits
  // and the payload size in the others. Here that is kind 1, a first part, with 4 bytes. In the
  // same way \x70 as the top byte gives kind 3, a last part, and a size of 0x10000000, which is
  // 256 MB.
  const std::string first = magic + std::string("\4\0\0\x20", 4) + "abcd";
  for (const std::string& bytes : {
           magic,                                          // half a head
           magic + std::string("\x64\0\0\0", 4),           // a payload behind the end
           magic + std::string("\0\0\0\x40", 4),           // a middle part first
           first,                                          // no last part
           first + magic + std::string("\0\0\0\0", 4),     // the next record instead of it
           first + magic + std::string("\0\0\0\x70", 4),   // a last part of 256 MB
           first + "word" + std::string("\0\0\0\x60", 4),  // something else than a part
       }) {
    // Opening must succeed, as the damage comes to light only when records are read.
    const auto split = InputSplit::Create(dir.Write("bad", bytes), 0, 1, "recordio");
    EXPECT_ERROR(Records(split.get()), "Invalid RecordIO Format");
  }
  // Of these 16 bytes the second part starts at byte 8. The search for a head finds the magic word
  // at byte 12 with no length behind it, so Create itself fails.
  EXPECT_ERROR(InputSplit::Create(dir.Write("bad", first + magic), 1, 2, "recordio"),
               "invalid record io format");
}

TEST(CachedInputSplit, ReadsItsSourceOnce) {
  const TempDir dir;
  const Strings records = SomeRecords(100);
  const std::string path = WriteRecords(dir / "source", records);
  // The bytes are kept here because the source file is overwritten later.
  const std::string source = ReadFile(path), uri = path + "#" + dir / "cache";
  // A pass that is given up leaves no cache file that others could take for complete.
  InputSplit::Create(uri, 0, 1, "recordio");
  {
    // The first pass stops after one record. The rewind must start again from the first record,
    // and the full pass after it completes the cache for the next split.
    const auto split = InputSplit::Create(uri, 0, 1, "recordio");
    InputSplit::Blob blob;
    EXPECT_TRUE(split->NextRecord(&blob));
    split->BeforeFirst();
    EXPECT_EQ(Records(split.get()), records);
    EXPECT_ERROR(split->ResetPartition(0, 1),
                 "ResetPartition is not supported in CachedInputSplit");
  }
  // From here on the old records can come only from the cache.
  WriteRecords(path, {"changed"});
  const auto split = InputSplit::Create(uri, 0, 1, "recordio");
  for (int pass = 0; pass < 2; ++pass) {
    EXPECT_EQ(Records(split.get()), records);
    split->BeforeFirst();
  }
  EXPECT_EQ(Chunks(split.get()), source);
  for (const auto& file : std::filesystem::directory_iterator(dir / "")) {
    EXPECT_NE(file.path().extension(), ".tmp");
  }
}

TEST(CachedInputSplit, BearsTwoWritersOfOneCache) {
  const TempDir dir;
  const Strings records = SomeRecords(100);
  const std::string uri = WriteRecords(dir / "source", records) + "#" + dir / "cache";
  const auto open = [&] { return InputSplit::Create(uri, 0, 1, "recordio"); };
  // Both are opened before either has made a pass, so neither finds a finished cache and each
  // writes its own. The split opened last must read a whole one.
  const auto first = open(), second = open();
  for (InputSplit* split : {first.get(), second.get()}) {
    EXPECT_EQ(Records(split), records);
    split->BeforeFirst();
  }
  EXPECT_EQ(Records(open().get()), records);
}

TEST(CachedInputSplit, RefusesADamagedCache) {
  const TempDir dir;
  const std::string uri = dir.Write("source", "a\n") + "#" + dir / "cache";
  // In the cache a size of eight bytes precedes each chunk, here 2 for the line. The first cache
  // ends after one byte of the next size, and the second announces far more bytes than it holds.
  // In both the intact first record is returned before the error.
  for (const std::string& cache : {std::string("\2\0\0\0\0\0\0\0a\n\1", 11),
                                   std::string("\2\0\0\0\0\0\0\0a\n\0\0\0\0\0\0\0\x7f", 18)}) {
    dir.Write("cache", cache);
    const auto split = InputSplit::Create(uri, 0, 1, "text");
    InputSplit::Blob blob;
    EXPECT_TRUE(split->NextRecord(&blob));
    EXPECT_ERROR(split->NextRecord(&blob), dir / "cache has invalid cache file format");
  }
}

TEST(StandardInput, IsReadAsLinesAndRewound) {
  const TempDir dir;
  std::string text = "a\r\n\r\nb\n" + std::string(300000, 'l') + "\n";
  for (int i = 0; i < 50000; ++i) text += "3,4\n";
  // This redirects stdin for the rest of the process, so tests that run later find it changed.
  ASSERT_TRUE(std::freopen(dir.Write("in", text).c_str(), "r", stdin));
  // Although part 1 of 3 and recordio are asked for, the whole input comes back as lines.
  const auto split = InputSplit::Create("stdin#cache", 1, 3, "recordio");
  for (int pass = 0; pass < 2; ++pass) {
    InputSplit::Blob blob;
    EXPECT_TRUE(split->NextRecord(&blob));
    // Unlike in the splits of text files above, the last line end is not turned into zero.
    EXPECT_EQ(std::string(blob.dptr, blob.size), "a\r\n\r\n");
    split->BeforeFirst();
  }
  EXPECT_EQ(Chunks(split.get()), text);
  EXPECT_EQ(split->GetTotalSize(), text.size());
  EXPECT_ERROR(split->ResetPartition(1, 2), "standard input has one part");
}

TEST(InputSplitShuffle, ReadsItsSubPartsInASeededOrder) {
  const TempDir dir;
  const std::string path = WriteRecords(dir / "r", {"0", "1", "2", "3", "4", "5", "6", "7"});
  // Each record takes 12 bytes, 8 for the head and 4 for the padded payload, so eight sub-parts of
  // the 96 bytes hold one record each and the result shows their order. It depends on the seed 7,
  // the last argument.
  const auto split = kestro::InputSplitShuffle::Create(path, 0, 1, "recordio", 8, 7);
  EXPECT_EQ(Records(split.get()), (Strings{"1", "7", "2", "0", "4", "3", "6", "5"}));
  split->BeforeFirst();
  // A rewind shuffles anew instead of repeating the first order.
  EXPECT_EQ(Records(split.get()), (Strings{"7", "4", "0", "5", "2", "1", "6", "3"}));
  EXPECT_ERROR(split->ResetPartition(0, 2), "num_parts is not consistent!");

  // With a single sub-part there is nothing to shuffle, so the second half comes in file order.
  const auto plain = kestro::InputSplitShuffle::Create(path, 1, 2, "recordio", 1, 7);
  EXPECT_EQ(Records(plain.get()), (Strings{"4", "5", "6", "7"}));
}
