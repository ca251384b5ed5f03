/*!
 * \file affine_grid.h
 * \brief Sampling grids that are affine images of a regular one.
 *
 * The regular grid, `target`, is a matrix with a column (x, y, 1) for each of its positions. An
 * image has 2 x 3 coefficients, and a grid of two rows: all x, then all y. The coefficients of a
 * batch are one matrix, and so are its grids.
 */
#pragma once

#include <kestro/parallel.h>
#include <vexil/blas.h>

#include <algorithm>

namespace quorvel {
namespace op {

/*! \brief Fills `target`. `coordinate(i, last)` places row or column i of 0 to `last` > 0. */
template <typename T, typename F>
void MakeTargetGrid(size_t height, size_t width, const F& coordinate, T* target) {
  const auto place = [&](size_t i, size_t size) -> T {
    return size == 1 ? -1 : coordinate(i, size - 1);
  };
  const size_t positions = height * width;
  for (size_t x = 0; x < width; ++x) target[x] = place(x, width);
  kestro::ParallelForMeasured(height, 8, [&](size_t y, size_t end) {
    for (; y < end; ++y) {
      T* const row = target + y * width;
      if (y > 0) std::copy_n(target, width, row);
      std::fill_n(row + positions, width, place(y, height));
      std::fill_n(row + 2 * positions, width, T(1));
    }
  });
}

/*! \brief grids = coefficients * target. With an inner size of 3, memory alone sets the pace. */
template <typename T>
void TransformGrid(size_t images, size_t positions, const T* coefficients, const T* target,
                   bool add, T* grids) {
  kestro::ParallelForMeasured(2 * images * positions, 4096, [&](size_t begin, size_t end) {
    for (size_t row = begin / positions; row * positions < end; ++row) {
      const T a = coefficients[3 * row], b = coefficients[3 * row + 1];
      const T c = coefficients[3 * row + 2];
      const size_t first = row * positions;
      T* const out = grids + first;
      const size_t last = std::min(positions, end - first);
      for (size_t i = std::max(begin, first) - first; i < last; ++i) {
        const T value = a * target[i] + b * target[positions + i] + c;
        out[i] = add ? out[i] + value : value;
      }
    }
  });
}

/*! \brief The gradient of the coefficients from that of the grids. */
template <typename T>
void TransformGridBackward(size_t images, size_t positions, const T* grids_grad, const T* target,
                           bool add, T* coefficients_grad) {
  vexil::ParallelGemm(false, true, 2 * images, 3, positions, grids_grad, positions, target,
                      positions, add, coefficients_grad, 3);
}

}  // namespace op
}  // namespace quorvel
