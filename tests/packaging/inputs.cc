// Reads inputs as the data iterators do, with all that the installed headers offer to C++.
// Usage: inputs FOLDER
#include <kestro/data.h>
#include <kestro/input_split_shuffle.h>
#include <kestro/io.h>

#include <cstdio>
#include <string>
#include <vector>

namespace {

// Throws instead of ending the process, so that the handler of main prints the text and returns 1.
void Expect(bool holds, const char* what) {
  if (!holds) throw kestro::Error(std::string("not so: ") + what);
}

// Expects the file to hold the two rows that main writes, and reads them once with the parser and
// once with the row iterator.
template <typename Index>
void ReadRows(const std::string& path) {
  const auto parser = kestro::Parser<Index>::Create(path, 0, 1, "libsvm");
  Expect(parser->Next() && parser->Value()[1].index[0] == 7, "the second row has a feature 7");
  const auto rows = kestro::RowBlockIter<Index>::Create(path, 0, 1, "libsvm");
  // There are 8 columns because the highest feature index is 7 and counting starts at 0.
  Expect(rows->NumCol() == 8 && rows->Next() && rows->Value().size == 2, "there are two rows");
  try {
    rows->Value()[2];
    // This error is caught just below as well, but its message then fails the comparison there, so
    // it still reaches main.
    Expect(false, "there is no third row");
  } catch (const kestro::Error& error) {
    Expect(error.what() == std::string("Check failed: rowid < size"), "the library says so");
  }
}

}  // namespace

// The handler belongs to the function as a whole, so it also receives errors from ReadRows. The
// folder must be given as the first argument and must exist.
int main(int, char** argv) try {
  const std::string path = argv[1] + std::string("/file");
  const std::vector<std::string> names = {"a", "b"};
  const std::vector<float> numbers = {1, 2};
  const auto out = kestro::Stream::Create(path, "w");
  out->Write(names);
  out->Write(numbers);
  // The stream is still open when the file is read below, so what it holds back must be written
  // out first.
  out->Flush();
  const auto in = kestro::SeekStream::CreateForRead(path);
  std::vector<std::string> names_read;
  std::vector<float> numbers_read;
  // The values carry no names and have to be read in the order in which they were written.
  Expect(in->Read(&names_read) && in->Read(&numbers_read), "the values come back");
  Expect(names_read == names && numbers_read == numbers, "the values are the same");

  const std::string text = "0 3:1 4:1\n1 7:2\n";
  kestro::Stream::Create(path, "w")->Write(text.data(), text.size());
  // The text has 16 bytes, and its middle lies within the first line, which takes 10. Part 1 of 2
  // must still begin with a whole line, the second.
  const auto split = kestro::InputSplit::Create(path, 1, 2, "text");
  const auto shuffled = kestro::InputSplitShuffle::Create(path, 1, 2, "text", 1, 0);
  // The cast gives both elements of the list the same type, without which the type of the list
  // cannot be deduced.
  for (kestro::InputSplit* part : {split.get(), static_cast<kestro::InputSplit*>(shuffled.get())}) {
    part->HintChunkSize(1 << 20);
    kestro::InputSplit::Blob line;
    Expect(part->NextRecord(&line) && line.dptr[0] == '1', "the second part is the second line");
  }
  ReadRows<unsigned int>(path);
  ReadRows<unsigned long>(path);
  try {
    kestro::Stream::Create(path + ".none", "r");
    Expect(false, "there is no such file");
  } catch (const kestro::Error& error) {
    Expect(std::string(error.what()).find("fail to open") != std::string::npos,
           "the library says so");
  }
} catch (const kestro::Error& error) {
  std::puts(error.what());
  return 1;
}
