/*!
 * \file text.h
 * \brief Small helpers for text: splitting, and numbers that do not depend on the locale.
 */
#pragma once

#include <cstring>
#include <string>
#include <vector>

namespace kestro {

/*!
 * \brief The items of a text, each ended by the delimiter or the end of the text.
 *  Empty items count, except behind a delimiter that ends the text.
 */
std::vector<std::string> Split(const std::string& text, char delimiter);

/*! \brief A line behind the byte order mark with which spreadsheets begin a file. */
inline const char* SkipByteOrderMark(const char* line) {
  return std::strncmp(line, "\xef\xbb\xbf", 3) == 0 ? line + 3 : line;
}

/*!
 * \brief What the standard functions stof, stod, strtof and strtod do, but always with a decimal
 *  point: those follow the locale of the program, which may expect a comma.
 */
float ParseFloat(const std::string& text);
double ParseDouble(const std::string& text);
float ParseFloat(const char* text, char** end);
double ParseDouble(const char* text, char** end);

}  // namespace kestro
