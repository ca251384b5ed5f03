/*! \file strided.h
 *  \brief Arrays read in another order than they lie in memory: broadcast, transposed, sliced. */
#pragma once

#include <vexil/loop.h>

namespace vexil {

/*! \brief Positions in memory along some dimensions, each with a step of its own. */
struct Positions {
  static constexpr int kMaxDims = 16;

  int dims = 0;
  size_t count = 1;
  size_t size[kMaxDims];
  ptrdiff_t step[kMaxDims];

  /*! \brief Adds a dimension around those that are there. One that goes on in step is merged. */
  void Add(size_t new_size, ptrdiff_t new_step) {
    count *= new_size;
    if (new_size == 1) return;
    if (dims > 0 && new_step == step[dims - 1] * static_cast<ptrdiff_t>(size[dims - 1])) {
      size[dims - 1] *= new_size;
      return;
    }
    CHECK_LT(dims, kMaxDims) << "too many dimensions";
    size[dims] = new_size;
    step[dims++] = new_step;
  }
  ptrdiff_t Offset(size_t index) const {
    ptrdiff_t offset = 0;
    for (int i = 0; i < dims; ++i) {
      offset += static_cast<ptrdiff_t>(index % size[i]) * step[i];
      index /= size[i];
    }
    return offset;
  }
};

/*! \brief An array read at given positions. It stands for an array in Map and Reduce. */
template <typename T>
struct Strided {
  const T* data;
  Positions positions;

  /*!
   * \brief Calls body(run, step, n) for elements [begin, begin + count), in the order of the
   *  positions, in runs of n elements that lie `step` apart.
   */
  template <typename F>
  void ForEachRun(size_t begin, size_t count, F&& body) const {
    const Positions& p = positions;
    size_t index[Positions::kMaxDims] = {};
    const T* run = data;
    for (int i = 0; i < p.dims; ++i) {
      index[i] = begin % p.size[i];
      begin /= p.size[i];
      run += static_cast<ptrdiff_t>(index[i]) * p.step[i];
    }
    if (p.dims == 0) {
      if (count > 0) body(run, ptrdiff_t{0}, count);
      return;
    }
    while (count > 0) {
      const size_t n = std::min(count, p.size[0] - index[0]);
      body(run, p.step[0], n);
      count -= n;
      index[0] += n;
      run += static_cast<ptrdiff_t>(n) * p.step[0];
      for (int i = 0; index[i] == p.size[i] && i + 1 < p.dims; ++i) {
        run += p.step[i + 1] - static_cast<ptrdiff_t>(p.size[i]) * p.step[i];
        index[i] = 0;
        ++index[i + 1];
      }
    }
  }
  void Read(size_t begin, size_t count, T* out) const {
    ForEachRun(begin, count, [&](const T* run, ptrdiff_t step, size_t n) {
      if (step == 0) {
        std::fill_n(out, n, *run);
      } else if (step == 1) {
        std::copy_n(run, n, out);
      } else {
        for (size_t i = 0; i < n; ++i) out[i] = run[static_cast<ptrdiff_t>(i) * step];
      }
      out += n;
    });
  }
};

/*!
 * \brief An array of shape `from` repeated to shape `to`: where they differ, `from` has size 1.
 *
 * Both shapes have ndim() and operator[], outermost dimension first, and as many dimensions.
 */
template <typename T, typename From, typename To>
Strided<T> Broadcast(const T* data, const From& from, const To& to) {
  CHECK_EQ(from.ndim(), to.ndim()) << "broadcasting keeps the number of dimensions";
  Strided<T> result{data, {}};
  ptrdiff_t step = 1;
  for (int i = static_cast<int>(to.ndim()) - 1; i >= 0; --i) {
    CHECK(from[i] == to[i] || from[i] == 1) << "cannot broadcast " << from << " to " << to;
    result.positions.Add(to[i], from[i] == to[i] ? step : 0);
    step *= from[i];
  }
  return result;
}

namespace loop {

template <typename T>
Input MakeInput(const Strided<T>& strided) {
  const Positions& positions = strided.positions;
  if (positions.dims == 0 || (positions.dims == 1 && positions.step[0] == 0)) {
    return MakeConstant(*strided.data);
  }
  if (positions.dims == 1 && positions.step[0] == 1) return MakeInput(strided.data);
  return {&strided, sizeof(T),
          [](const void* data, size_t begin, size_t count, void* buffer) -> const void* {
            static_cast<const Strided<T>*>(data)->Read(begin, count, static_cast<T*>(buffer));
            return buffer;
          }};
}

}  // namespace loop
}  // namespace vexil
