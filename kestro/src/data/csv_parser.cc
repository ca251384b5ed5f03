/*
 * Turns comma-separated lines into dense rows and registers the parser under "csv".
 * CreateCSVParser opens one part of the input, and ParseBlock appends the rows of a stretch of
 * text to a container, where the features of a row are numbered from 0.
 */
#include <kestro/parameter.h>
#include <kestro/parser_registry.h>
#include <kestro/text.h>

#include <numeric>

#include "../io/lines.h"
#include "number.h"
#include "text_parser.h"

namespace kestro::data {
namespace {

struct CSVParserParam : Parameter<CSVParserParam> {
  std::string format;
  // Columns count from 0, so the default of -1 matches none: every field is a value and the label
  // stays 0.
  int label_column;
  KESTRO_DECLARE_PARAMETER(CSVParserParam) {
    KESTRO_DECLARE_FIELD(format).set_default("csv").describe("File format.");
    KESTRO_DECLARE_FIELD(label_column)
        .set_default(-1)
        .describe("Column index that will put into label.");
  }
};

/*! \brief One dense row a line: numbers separated by commas. What is no number counts as 0. */
class CSVParser : public TextParserBase<unsigned int> {
 public:
  CSVParser(std::unique_ptr<InputSplit> split, const std::map<std::string, std::string>& args)
      : TextParserBase(std::move(split)) {
    param_.Init(args);
    CHECK_EQ(param_.format, "csv");
  }

 private:
  void ParseBlock(const char* begin, const char* end,
                  RowBlockContainer<unsigned int>* out) const override {
    const char* p = begin;
    for (;;) {
      while (p != end && io::IsLineEnd(*p)) ++p;
      if (p == end) return;
      p = SkipByteOrderMark(p);
      float label = 0.0f;
      for (int column = 0;; ++column) {
        // An empty field reads as 0 without moving the pointer, so 1,,3 gives 1, 0 and 3.
        const float value = ReadFloat(&p);
        if (column == param_.label_column) {
          label = value;
        } else {
          out->value.push_back(value);
        }
        while (*p != ',' && !io::IsLineEnd(*p)) ++p;
        // A comma at the end of the line adds no field.
        if (*p != ',' || io::IsLineEnd(*++p)) break;
      }
      out->label.push_back(label);
      const size_t row_begin = out->index.size();
      out->index.resize(out->value.size());
      std::iota(out->index.begin() + row_begin, out->index.end(), 0);
      out->offset.push_back(out->index.size());
    }
  }

  CSVParserParam param_;
};

std::unique_ptr<Parser<unsigned int>> CreateCSVParser(
    const std::string& path, const std::map<std::string, std::string>& args, unsigned part_index,
    unsigned num_parts) {
  return std::make_unique<CSVParser>(InputSplit::Create(path, part_index, num_parts, "text"), args);
}

KESTRO_REGISTER(ParserFactoryReg<unsigned int>, "csv").set_function(CreateCSVParser);

}  // namespace
}  // namespace kestro::data
