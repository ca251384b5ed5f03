/*
 * Runs the CSV and LibSVM parsers, and the iterators built on them, over small files in a
 * temporary directory. Rows flattens whatever an iterator yields into one string, so expected
 * results can be written as text. Blocks of rows are the unit that Next delivers, and an error in
 * the content appears there and not in Create. Later tests cover order over a long file, formats
 * added by users, and the cache file named behind "#" in a URI.
 */
#include <kestro/data.h>
#include <kestro/parser_registry.h>

#include <filesystem>
#include <iomanip>
#include <sstream>
#include <string>

#include "testing.h"

using kestro::Parser;
using kestro::RowBlock;
using kestro::RowBlockIter;

namespace {

/*! \brief Rows written as "label*weight index:value ...", each followed by "|". */
template <typename IndexType>
std::string Rows(kestro::DataIter<RowBlock<IndexType>>* iter) {
  // Drains the iterator from where it stands, so a second pass needs BeforeFirst. A weight of 1 is
  // left out, and so are values when the block has none.
  std::ostringstream os;
  while (iter->Next()) {
    const RowBlock<IndexType>& block = iter->Value();
    for (size_t i = 0; i < block.size; ++i) {
      const kestro::Row<IndexType> row = block[i];
      os << row.label;
      if (row.weight != 1) os << '*' << row.weight;
      for (size_t k = 0; k < row.length; ++k) {
        os << ' ' << row.index[k];
        if (row.value) os << ':' << row.value[k];
      }
      os << '|';
    }
  }
  return os.str();
}

}  // namespace

TEST(CSVParser, ReadsOneRowFromEachLine) {
  const TempDir dir;
  // Blank lines give no row, and an empty or unreadable cell counts as 0. A comma at the very end
  // of a line adds no cell, but one followed by a blank does: "5, " gives 5 and 0. With
  // label_column=0 the first cell becomes the label and the others are numbered from 0 again.
  // Exponents are limited, so 1e50 reads as 1e+38, and a byte order mark is skipped at the start
  // of either line.
  const struct {
    const char* text;
    const char* args;
    const char* rows;
  } cases[] = {
      {"1,2,3", "", "0 0:1 1:2 2:3|"},
      {"1,2,3\n4,5,6\n", "?label_column=0&__hidden__=1", "1 0:2 1:3|4 0:5 1:6|"},
      {"\n\r\n1,,3\n\n1,2,\r\na,b\n1 x,2", "", "0 0:1 1:0 2:3|0 0:1 1:2|0 0:0 1:0|0 0:1 1:2|"},
      {"  \n5, \n6", "", "0 0:0|0 0:5 1:0|0 0:6|"},
      {"1.5e3,-2.5,1e-2,7., +4,1e50,1e-4294967297,1-2", "",
       "0 0:1500 1:-2.5 2:0.01 3:7 4:4 5:1e+38 6:1e-38 7:1|"},
      {"\xef\xbb\xbf+5,6\r\n\xef\xbb\xbf+7", "", "0 0:5 1:6|0 0:7|"},
      {"0.2500000000000000000000,123456789,.5", "", "0 0:0.25 1:1.23457e+08 2:0.5|"},
  };
  for (const auto& c : cases) {
    const std::string path = dir.Write("rows.csv", c.text);
    EXPECT_EQ(Rows(Parser<unsigned>::Create(path + c.args, 0, 1, "csv").get()), c.rows);
  }
}

TEST(CSVParser, ReadsWholeNumbersExactlyHoweverTheyAreWritten) {
  const TempDir dir;
  std::ostringstream text;
  // Writes 12345 as 1.234500000000000000e+04, so the parser must combine many digits with an
  // exponent and still hit the integer exactly.
  text << std::scientific << std::setprecision(18);
  for (int i = 0; i < 20000; ++i) text << double(i) << ',';
  const auto parser = Parser<unsigned>::Create(dir.Write("rows", text.str()), 0, 1, "csv");
  ASSERT_TRUE(parser->Next());
  for (int i = 0; i < 20000; ++i) ASSERT_EQ(parser->Value()[0].value[i], i);
}

TEST(Parser, TakesAFormatThatAUserRegisters) {
  // The factory receives the path and the arguments separately. Here "?at=1" becomes
  // "?label_column=1" for the CSV parser, so "1,2" gives label 2 and feature 1.
  kestro::Registry<kestro::ParserFactoryReg<unsigned>>::Get()
      ->__REGISTER_OR_GET__("labelled")
      .set_function([](const std::string& path, const std::map<std::string, std::string>& args,
                       unsigned part, unsigned parts) {
        return Parser<unsigned>::Create(path + "?label_column=" + args.at("at"), part, parts,
                                        "csv");
      });
  const TempDir dir;
  const std::string uri = dir.Write("rows", "1,2") + "?at=1";
  EXPECT_EQ(Rows(Parser<unsigned>::Create(uri, 0, 1, "labelled").get()), "2 0:1|");
}

TEST(LibSVMParser, ReadsOneRowFromEachLineWithNumbers) {
  const TempDir dir;
  // A line without a number gives no row. "1:0.25" at the start is a label with its weight, a
  // colon without a number gives the value 0, and the index 12.5 is cut to 12.
  const struct {
    const char* text;
    const char* rows;
  } cases[] = {
      {"1 3:0.5 10:2", "1 3:0.5 10:2|"},
      {"1 4 9\r\n\r\n0 5\n no thing\n-1", "1 4 9|0 5|-1|"},
      {"1 1\n1:0.25 2\n0 3\n", "1 1|1*0.25 2|0 3|"},
      {"1 +3: \n2 4:1", "1 3:0|2 4:1|"},
      {"1 12.5:1 4294967297:2", "1 12:1 4294967297:2|"},
  };
  for (const auto& c : cases) {
    const std::string path = dir.Write("rows", c.text);
    EXPECT_EQ(Rows(Parser<unsigned long>::Create(path, 0, 1, "auto").get()), c.rows);
  }
  // 4294967297 is 2^32 + 1, of which a 32-bit index keeps 1.
  const auto narrow = Parser<unsigned>::Create(dir.Write("rows", "1 4294967297"), 0, 1, "libsvm");
  EXPECT_EQ(Rows(narrow.get()), "1 1|");
}

TEST(Parser, KeepsTheOrderOfALongFile) {
  const TempDir dir;
  std::string text;
  // Every third line ends in "\r\n" and is followed by an empty line, neither of which may produce
  // a row or disturb the order.
  for (int i = 0; i < 100000; ++i) text += std::to_string(i) + (i % 3 ? ",1\n" : ",1\r\n\n");
  const std::string path = dir.Write("text", text);
  for (const char* type : {"csv", "libsvm"}) {
    const auto parser = Parser<unsigned>::Create(path + "?label_column=0", 0, 1, type);
    EXPECT_TRUE(parser->Next());
    // Goes back after one block has been taken, so the count below must start at label 0 again.
    parser->BeforeFirst();
    float next = 0;
    while (parser->Next()) {
      const RowBlock<unsigned>& block = parser->Value();
      for (size_t i = 0; i < block.size; ++i) ASSERT_EQ(block[i].label, next++);
    }
    EXPECT_EQ(next, 100000);
    EXPECT_FALSE(parser->Next());
    // The remainder accepts any whole number of passes, as the file may have been read more than
    // once because of BeforeFirst.
    EXPECT_EQ(parser->BytesRead() % text.size(), 0U);
  }
}

TEST(Parser, RefusesWhatItCannotRead) {
  const TempDir dir;
  const std::string path = dir.Write("text", "1 2:3\n1 -3:1\n");
  const struct {
    std::string args;
    const char* type;
    const char* error;
  } cases[] = {
      {"", "json", "Unknown data type json"},
      {"?foo=1", "csv",
       "Cannot find argument 'foo', Possible Arguments:\n----------------\nformat"},
      {"?format=libsvm", "csv", "(libsvm vs. csv)"},
  };
  for (const auto& c : cases) {
    EXPECT_ERROR(Parser<unsigned>::Create(path + c.args, 0, 1, c.type), c.error);
  }
  // The CSV format is not available for this index type, so the same name is unknown here.
  EXPECT_ERROR(Parser<unsigned long>::Create(path, 0, 1, "csv"), "Unknown data type csv");
  const auto parser = Parser<unsigned>::Create(path, 0, 1, "libsvm");
  EXPECT_ERROR(parser->Next(), "a feature index is negative");
  // The error is kept: asking again throws it again instead of going on behind the bad line.
  EXPECT_ERROR(parser->Next(), "a feature index is negative");
  const auto mixed = Parser<unsigned>::Create(dir.Write("text", "1 2:3 4"), 0, 1, "libsvm");
  EXPECT_ERROR(mixed->Next(), "some features have no value");
}

TEST(RowBlockIter, GivesTheRowsAgainAndAgain) {
  const TempDir dir;
  const std::string path = dir.Write("text", "1 9:1\n0 3:2\n1 0:4\n");
  const std::string rows = "1 9:1|0 3:2|1 0:4|";
  // The three rounds read without a cache, then write the cache, then read from it.
  for (const std::string& uri : {path, path + "#" + dir / "cache", path + "#" + dir / "cache"}) {
    const auto iter = RowBlockIter<unsigned>::Create(uri, 0, 1, "libsvm");
    // The largest index is 9, and columns count from 0.
    EXPECT_EQ(iter->NumCol(), 10U);
    for (int pass = 0; pass < 2; ++pass) {
      EXPECT_EQ(Rows(iter.get()), rows);
      iter->BeforeFirst();
    }
    // The cache serves the last iterator without its source.
    if (std::filesystem::exists(dir / "cache")) dir.Write("text", "changed");
  }
  const std::string nothing = dir.Write("text", " ");
  // Without any rows the count depends on the iterator: 1 without a cache and 0 with one.
  EXPECT_EQ(RowBlockIter<unsigned>::Create(nothing, 0, 1, "libsvm")->NumCol(), 1U);
  const auto empty = RowBlockIter<unsigned>::Create(nothing + "#" + dir / "c", 1, 2, "libsvm");
  EXPECT_EQ(empty->NumCol(), 0U);
  EXPECT_FALSE(empty->Next());
  // The number of parts and the part are added to the name, so the parts do not share one cache
  // file.
  EXPECT_TRUE(std::filesystem::exists(dir / "c.split2.part1"));
}

TEST(RowBlockIter, RefusesADamagedCache) {
  const TempDir dir;
  const std::string uri = dir.Write("text", "1:2 3:0.5\n1:2 4:1\n") + "#" + dir / "cache";
  RowBlockIter<unsigned>::Create(uri, 0, 1, "libsvm");
  const std::string page = ReadFile(dir / "cache");
  // The first 32 bytes are a count of 8 bytes and three offsets of 8. Labels and weights follow
  // with 16 bytes each, a count and two values of 4 bytes. Two more arrays of that size and the
  // largest index of 4 bytes make 100.
  ASSERT_EQ(page.size(), 32U + 16 + 16 + 16 + 16 + 4);
  // The first three cases only shorten the page, as byte 0, the low byte of the offset count, is 3
  // already.
  const struct {
    size_t size;
    size_t changed;
    char byte;
  } cases[] = {
      {12, 0, 3},    // cut off in the offsets
      {46, 0, 3},    // cut off in the labels
      {98, 0, 3},    // cut off in the largest index
      {100, 7, 1},   // far more offsets than bytes
      {100, 6, 4},   // more than a file can hold
      {100, 8, 1},   // the first row begins later
      {100, 16, 9},  // an offset behind the next one
      {100, 48, 1},  // one weight for two rows
  };
  for (const auto& c : cases) {
    std::string damaged = page.substr(0, c.size);
    damaged[c.changed] = c.byte;
    // An intact page goes first, so the first Next succeeds and the error must come from the
    // second page.
    dir.Write("cache", page + damaged);
    const auto iter = RowBlockIter<unsigned>::Create(uri, 0, 1, "libsvm");
    EXPECT_TRUE(iter->Next());
    EXPECT_ERROR(iter->Next(), "Bad RowBlock format") << c.size << ' ' << c.changed;
  }
}
