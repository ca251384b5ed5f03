/*
 * Reads lists of numbers in round brackets from a stream and writes them in the same notation.
 */
#include "operator/contrib/float_list.h"

#include <istream>
#include <ostream>
#include <utility>

namespace quorvel {
namespace op {

std::istream& operator>>(std::istream& is, FloatList& list) {
  const auto take = [&](char expected) { return is.peek() == expected && is.ignore(); };
  const auto take_next = [&](char expected) { return is >> std::ws && take(expected); };
  std::vector<float> values;
  if (!take_next('(')) is.setstate(std::ios::failbit);
  bool closed = take(')');
  for (float value; !closed && is >> value;) {
    values.push_back(value);
    // A comma may come before the closing bracket, so "(1,)" and "(1)" are both read; two values
    // without one between them fail.
    const bool comma = take_next(',');
    closed = take_next(')');
    if (!comma && !closed) is.setstate(std::ios::failbit);
  }
  // A list that does not close leaves the old value untouched.
  if (closed) list.info = std::move(values);
  return is;
}

std::ostream& operator<<(std::ostream& os, const FloatList& list) {
  os << '(';
  const char* comma = "";
  for (float value : list.info) os << std::exchange(comma, ",") << value;
  return os << (list.info.size() == 1 ? ",)" : ")");
}

}  // namespace op
}  // namespace quorvel
