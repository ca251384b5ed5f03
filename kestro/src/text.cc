/*
 * Splits text and parses floating-point numbers independently of the process's locale.
 */
#include <kestro/text.h>

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <cstdlib>
#include <stdexcept>

namespace kestro {
namespace {

locale_t CLocale() {
  // Made on first use and kept, so that parsing does not create a locale each time.
  static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
  return locale;
}

template <typename T>
T ToNumber(const std::string& text, T (*convert)(const char*, char**), const char* name) {
  char* end = nullptr;
  // A successful conversion does not reset errno, so an old ERANGE would look like a new one.
  errno = 0;
  const T value = convert(text.c_str(), &end);
  if (end == text.c_str()) throw std::invalid_argument(name);
  if (errno == ERANGE) throw std::out_of_range(name);
  return value;
}

}  // namespace

// An empty item between delimiters is kept, one at the end is not: "a,,b," gives "a", "" and "b".
// Empty text gives no items.
std::vector<std::string> Split(const std::string& text, char delimiter) {
  std::vector<std::string> items;
  for (size_t begin = 0; begin < text.size();) {
    const size_t end = std::min(text.find(delimiter, begin), text.size());
    items.push_back(text.substr(begin, end - begin));
    begin = end + 1;
  }
  return items;
}

float ParseFloat(const char* text, char** end) { return strtof_l(text, end, CLocale()); }
double ParseDouble(const char* text, char** end) { return strtod_l(text, end, CLocale()); }
float ParseFloat(const std::string& text) { return ToNumber<float>(text, &ParseFloat, "stof"); }
double ParseDouble(const std::string& text) { return ToNumber<double>(text, &ParseDouble, "stod"); }

}  // namespace kestro
