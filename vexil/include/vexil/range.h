/*! \file range.h
 *  \brief Numbers that count, as an operand of element-wise computations. */
#pragma once

#include <vexil/map.h>

namespace vexil {

/*! \brief Stands for an array in Map that holds 0, 1, 2 and so on, each `repeat` times. */
template <typename T>
struct Counter {
  size_t repeat = 1;

  /*! \brief Writes the elements [begin, begin + count). */
  void Read(size_t begin, size_t count, T* out) const {
    size_t number = begin / repeat;
    size_t left = repeat - begin % repeat;
    while (count > 0) {
      const size_t run = std::min(left, count);
      std::fill_n(out, run, static_cast<T>(number++));
      out += run;
      count -= run;
      left = repeat;
    }
  }
};

namespace loop {

template <typename T>
struct Operand<Counter<T>> {
  using type = T;
  static Input Make(const Counter<T>& counter) {
    return {&counter, sizeof(T),
            [](const void* data, size_t begin, size_t count, void* buffer) -> const void* {
              static_cast<const Counter<T>*>(data)->Read(begin, count, static_cast<T*>(buffer));
              return buffer;
            }};
  }
};

}  // namespace loop
}  // namespace vexil
