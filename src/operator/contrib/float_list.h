/*! \file float_list.h
 *  \brief Parameters that are lists of numbers, like (0.5, 1, 2). */
#pragma once

#include <iosfwd>
#include <vector>

namespace quorvel {
namespace op {

/*! \brief Stricter than a tuple: it needs its round brackets, and "( )" is no list. */
struct FloatList {
  std::vector<float> info;
};

std::istream& operator>>(std::istream& is, FloatList& list);
std::ostream& operator<<(std::ostream& os, const FloatList& list);

}  // namespace op
}  // namespace quorvel
