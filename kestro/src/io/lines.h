/*!
 * \file lines.h
 * \brief Lines as records: a run of other characters with all line ends behind it.
 */
#pragma once

#include <algorithm>

namespace kestro::io {

inline bool IsLineEnd(char c) { return c == '\n' || c == '\r'; }

/*! \brief The start of the next line, behind all line ends that close the one at `begin`. */
inline char* NextLine(char* begin, char* end) {
  char* line_end = std::find_if(begin, end, IsLineEnd);
  return std::find_if_not(line_end, end, IsLineEnd);
}

/*! \brief The start of the last line that begins behind `begin`, or `begin` if none does. */
inline char* LastLine(char* begin, char* end) {
  char* p = end;
  while (p - begin > 1 && !IsLineEnd(p[-1])) --p;
  return p - begin > 1 ? p : begin;
}

}  // namespace kestro::io
