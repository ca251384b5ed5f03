/*!
 * \file number.h
 * \brief The numbers of text files.
 *
 * The functions read a number behind blanks, as far as the characters can continue it, and move the
 * pointer behind it; without any digit it is 0. The text must go on to a line end.
 */
#pragma once

#include <kestro/logging.h>

#include <array>
#include <cstdint>

namespace kestro::data {

namespace number {

inline bool IsDigit(char c) { return static_cast<unsigned char>(c - '0') < 10; }

inline const char* SkipBlanks(const char* p) {
  while (*p == ' ' || *p == '\t' || *p == '\f') ++p;
  return p;
}

constexpr std::array<double, 39> PowersOfTen() {
  std::array<double, 39> powers{1.0};
  for (size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
  return powers;
}

}  // namespace number

/*! \brief A decimal number; an exponent counts as at most 38. */
inline float ReadFloat(const char** pos) {
  using number::IsDigit;
  static constexpr std::array<double, 39> kPowersOfTen = number::PowersOfTen();
  const char* p = number::SkipBlanks(*pos);
  const bool negative = *p == '-';
  if (negative || *p == '+') ++p;

  // Seven digits fit a float exactly, further ones are rounded one by one.
  uint32_t leading = 0;
  for (const char* stop = p + 7; p != stop && IsDigit(*p); ++p) leading = leading * 10 + (*p - '0');
  float value = static_cast<float>(leading);
  for (; IsDigit(*p); ++p) value = value * 10.0f + static_cast<float>(*p - '0');

  // What an exponent scales: 1.05e+02 is 105, a whole number, as programs write labels.
  double exact = value;
  if (*p == '.') {
    uint64_t fraction = 0;
    const char* const begin = ++p;
    for (const char* stop = p + 19; p != stop && IsDigit(*p); ++p) {
      fraction = fraction * 10 + (*p - '0');
    }
    const double part = static_cast<double>(fraction) / kPowersOfTen[p - begin];
    value += static_cast<float>(part);
    exact += part;
    while (IsDigit(*p)) ++p;
  }

  if (*p == 'e' || *p == 'E') {
    ++p;
    const bool divide = *p == '-';
    if (divide || *p == '+') ++p;
    uint32_t exponent = 0;
    for (; IsDigit(*p); ++p) {
      if (exponent < 38) exponent = exponent * 10 + (*p - '0');
    }
    const double scale = kPowersOfTen[exponent < 38 ? exponent : 38];
    value = static_cast<float>(divide ? exact / scale : exact * scale);
  }
  *pos = p;
  return negative ? -value : value;
}

/*! \brief A feature index, which wraps if it does not fit its type. */
template <typename IndexType>
IndexType ReadIndex(const char** pos) {
  const char* p = number::SkipBlanks(*pos);
  CHECK(*p != '-') << "a feature index is negative";
  if (*p == '+') ++p;
  IndexType value = 0;
  for (; number::IsDigit(*p); ++p) value = value * 10 + (*p - '0');
  *pos = p;
  return value;
}

}  // namespace kestro::data
