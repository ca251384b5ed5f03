/*
 * Turns lines of a label and index:value pairs into sparse rows, registered as "libsvm" for two
 * index types. ParsePair reads the label with its weight as well as each feature with its value,
 * and its count of numbers tells ParseBlock which optional parts came and when the line is over.
 */
#include <kestro/parser_registry.h>

#include "../io/lines.h"
#include "number.h"
#include "text_parser.h"

namespace kestro::data {
namespace {

bool IsNumeral(char c) {
  return number::IsDigit(c) || c == '+' || c == '-' || c == '.' || c == 'e' || c == 'E';
}

const char* SkipToNumeral(const char* p) {
  while (!IsNumeral(*p) && !io::IsLineEnd(*p)) ++p;
  return p;
}

/*! \brief Reads a number and skips the rest of its run of numeral characters. */
template <typename T>
T ReadToken(const char** pos) {
  // Skipping the run makes 3.5 read as index 3 without leaving .5 behind as another feature. It
  // also moves past characters that ReadIndex does not consume, so that the loop over the features
  // gets on.
  T value;
  if constexpr (std::is_same_v<T, float>) {
    value = ReadFloat(pos);
  } else {
    value = ReadIndex<T>(pos);
  }
  while (IsNumeral(**pos)) ++*pos;
  return value;
}

/*! \brief Reads "first" or "first:second" from a line; returns how many of the two came. */
template <typename First>
int ParsePair(const char** pos, First* first, float* second) {
  const char*& p = *pos;
  p = SkipToNumeral(p);
  if (io::IsLineEnd(*p)) return 0;
  *first = ReadToken<First>(&p);
  while (*p == ' ' || *p == '\t') ++p;
  if (*p != ':') return 1;
  p = SkipToNumeral(p + 1);
  *second = ReadToken<float>(&p);
  return 2;
}

/*! \brief One sparse row a line: "label:weight index:value ...", weight and values optional. */
template <typename IndexType>
class LibSVMParser : public TextParserBase<IndexType> {
 public:
  using TextParserBase<IndexType>::TextParserBase;

 private:
  void ParseBlock(const char* begin, const char* end,
                  RowBlockContainer<IndexType>* out) const override {
    const char* p = begin;
    for (;;) {
      while (p != end && io::IsLineEnd(*p)) ++p;
      if (p == end) break;
      float label, weight, value;
      const int count = ParsePair(&p, &label, &weight);
      // No numeral came: the line makes no row.
      if (count == 0) continue;
      if (count == 2) {
        // Rows before the first weighted one get 1. With two labels stored and weight 0.5 here,
        // the weights become 1, 1, 0.5, which is right only while this row's label is not added
        // yet.
        out->weight.resize(out->label.size(), 1.0f);
        out->weight.push_back(weight);
      }
      out->label.push_back(label);
      IndexType index;
      while (const int found = ParsePair(&p, &index, &value)) {
        out->index.push_back(index);
        // GetBlock accepts values for all features or for none.
        if (found == 2) out->value.push_back(value);
      }
      out->offset.push_back(out->index.size());
    }
    // Rows behind the last weighted one get 1 too.
    if (!out->weight.empty()) out->weight.resize(out->label.size(), 1.0f);
  }
};

template <typename IndexType>
std::unique_ptr<Parser<IndexType>> CreateLibSVMParser(
    const std::string& path, const std::map<std::string, std::string>& args, unsigned part_index,
    unsigned num_parts) {
  return std::make_unique<ThreadedParser<IndexType>>(std::make_unique<LibSVMParser<IndexType>>(
      InputSplit::Create(path, part_index, num_parts, "text")));
}

KESTRO_REGISTER(ParserFactoryReg<unsigned int>, "libsvm")
    .set_function(CreateLibSVMParser<unsigned int>);
KESTRO_REGISTER(ParserFactoryReg<unsigned long>, "libsvm")
    .set_function(CreateLibSVMParser<unsigned long>);

}  // namespace
}  // namespace kestro::data
