/*!
 * \file convolve_parts.h
 * \brief How the passes of a convolution cut their work into tasks, and add up what these yield.
 */
#pragma once

#include <kestro/parallel.h>
#include <vexil/reduce.h>
#include <zorbel/tuple.h>

#include <cstddef>

namespace quorvel {
namespace op {

struct Range {
  size_t begin, end;
  size_t size() const { return end - begin; }
};

/*! \brief So many things, in parts of nearly the same size. */
struct Cut {
  size_t count, parts;

  size_t largest() const { return kestro::DivideUp(count, parts); }
  Range operator[](size_t part) const { return {count * part / parts, count * (part + 1) / parts}; }

  /*! \brief Tasks are numbered by their parts of several cuts: takes off the innermost one. */
  Range TakeFrom(size_t* task) const {
    const size_t part = *task % parts;
    *task /= parts;
    return (*this)[part];
  }
};

/*! \brief result = or += the sum of `parts` arrays that follow each other. */
template <typename T>
void SumParts(bool add, size_t parts, const T* sums, size_t size, T* result) {
  const uint32_t length = vexil::ToDimension(size);
  vexil::Reduce<vexil::red::sum>(add, zorbel::TShape{1, length}, result,
                                 zorbel::TShape{vexil::ToDimension(parts), length}, sums);
}

}  // namespace op
}  // namespace quorvel
