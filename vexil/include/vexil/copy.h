/*! \file copy.h
 *  \brief Copies between arrays that both have steps of their own, without buffers in between. */
#pragma once

#include <vexil/loop.h>

namespace vexil {

/*! \brief The dimensions of a copy, innermost first, with the steps of its target and source. */
class Route {
 public:
  static constexpr int kMaxDims = 20;
  struct Dim {
    size_t size = 1;
    ptrdiff_t to = 0, from = 0;
  };

  /*! \brief Adds a dimension around those that are there. One that goes on in step is merged. */
  void Add(size_t size, ptrdiff_t to_step, ptrdiff_t from_step) {
    if (size == 1) return;
    count_ *= size;
    if (dims_ > 0) {
      Dim& last = dim_[dims_ - 1];
      const ptrdiff_t length = last.size;
      if (to_step == last.to * length && from_step == last.from * length) {
        last.size *= size;
        return;
      }
    }
    CHECK_LT(dims_, kMaxDims) << "too many dimensions";
    dim_[dims_++] = {size, to_step, from_step};
  }

  /*! \brief Saves each element of the source to its place in the target. */
  template <typename Saver, typename T>
  void Copy(T* to, const T* from) const {
    constexpr size_t kPiece = 4096;  // pieces begin at whole lines of the cache
    kestro::ParallelForMeasured((count_ + kPiece - 1) / kPiece, 2, [&](size_t begin, size_t end) {
      CopyRange<Saver>(to, from, begin * kPiece, std::min(count_, end * kPiece));
    });
  }

 private:
  template <typename Saver, typename T>
  void CopyRange(T* to, const T* from, size_t begin, size_t end) const {
    size_t index[kMaxDims] = {};
    const auto move = [&](int i, ptrdiff_t steps) {
      index[i] += steps;
      to += steps * dim_[i].to;
      from += steps * dim_[i].from;
    };
    for (size_t i = 0, rest = begin; rest > 0; rest /= dim_[i++].size) move(i, rest % dim_[i].size);
    for (size_t left = end - begin;;) {
      // Whole rows up to the end of their plane, or else a part of one.
      const size_t columns = std::min(left, dim_[0].size - index[0]);
      size_t rows = columns < dim_[0].size ? 1 : dim_[1].size - index[1];
      if (rows * columns > left) rows = left / columns;
      CopyRows<Saver>(to, from, rows, columns);
      left -= rows * columns;
      if (left == 0) return;
      move(0, -index[0]);
      move(1, rows);
      for (int i = 1; index[i] == dim_[i].size; ++i) {
        move(i, -index[i]);
        move(i + 1, 1);
      }
    }
  }

  template <ptrdiff_t value>
  using Fixed = std::integral_constant<ptrdiff_t, value>;

  template <typename Saver, typename T>
  void CopyRows(T* to, const T* from, size_t rows, ptrdiff_t columns) const {
    const Dim along = dim_[0], down = dim_[1];
    // What the compiler knows of a row, it turns into vector instructions or unrolls.
    const auto copy = [&](auto length, auto to_step, auto from_step) {
      const ptrdiff_t n = length;
      for (; rows > 0; --rows, to += down.to, from += down.from) {
        VEXIL_INDEPENDENT
        for (ptrdiff_t i = 0; i < n; ++i) Saver::Apply(to[i * to_step], from[i * from_step]);
      }
    };
    if (columns == 2) return copy(Fixed<2>(), along.to, along.from);
    if (columns == 3) return copy(Fixed<3>(), along.to, along.from);
    if (columns == 4) return copy(Fixed<4>(), along.to, along.from);
    if (along.to == 1 && along.from == 1) {
      if constexpr (std::is_same_v<Saver, sv::saveto>) {
        for (; rows > 0; --rows, to += down.to, from += down.from) {
          std::memmove(to, from, columns * sizeof(T));
        }
      } else {
        copy(columns, Fixed<1>(), Fixed<1>());
      }
    } else if (along.to == 1 && along.from == 0) {
      copy(columns, Fixed<1>(), Fixed<0>());
    } else if (along.to == 1 && along.from == -1) {
      copy(columns, Fixed<1>(), Fixed<-1>());
    } else {
      copy(columns, along.to, along.from);
    }
  }

  int dims_ = 0;
  size_t count_ = 1;
  Dim dim_[kMaxDims];
};

}  // namespace vexil
