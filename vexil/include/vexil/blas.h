/*! \file blas.h
 *  \brief Products of plain matrices, on the calling thread or on all. */
#pragma once

#include <cblas.h>
#include <kestro/parallel.h>
#include <vexil/base.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>

namespace vexil {

/*!
 * \brief c = scale * a * b, or c += that with `add`, for row-major matrices of float or double.
 *
 * `rows` and `columns` are those of c. An operand may be given transposed. Strides are the elements
 * from one row to the next. This runs on the calling thread; any number of threads may call it at
 * once.
 */
template <typename T>
void Gemm(bool transpose_a, bool transpose_b, size_t rows, size_t columns, size_t inner, const T* a,
          size_t a_stride, const T* b, size_t b_stride, bool add, T* c, size_t c_stride,
          T scale = 1) {
  const auto integer = [](size_t size) {
    CHECK_LE(size, size_t{std::numeric_limits<int>::max()}) << "a matrix is too large to multiply";
    return static_cast<int>(size);
  };
  const auto stride = [&](size_t size) { return std::max(1, integer(size)); };
  const int m = integer(rows), n = integer(columns), k = integer(inner);
  const int lda = stride(a_stride), ldb = stride(b_stride), ldc = stride(c_stride);
  const auto multiply = [&](auto* gemm, auto* gemv) {
    // Up to here a matrix takes less time row by row: it is not worth rearranging b.
    if (rows <= 3 && inner > 0) {
      for (size_t row = 0; row < rows; ++row) {
        gemv(CblasRowMajor, transpose_b ? CblasNoTrans : CblasTrans, transpose_b ? n : k,
             transpose_b ? k : n, scale, b, ldb, a + row * (transpose_a ? 1 : a_stride),
             transpose_a ? lda : 1, add, c + row * c_stride, 1);
      }
      return;
    }
    if (columns == 1 && inner > 0) {
      gemv(CblasRowMajor, transpose_a ? CblasTrans : CblasNoTrans, transpose_a ? k : m,
           transpose_a ? m : k, scale, a, lda, b, transpose_b ? 1 : ldb, add, c, ldc);
      return;
    }
    gemm(CblasRowMajor, transpose_a ? CblasTrans : CblasNoTrans,
         transpose_b ? CblasTrans : CblasNoTrans, m, n, k, scale, a, lda, b, ldb, add, c, ldc);
  };
  if constexpr (std::is_same_v<T, float>) {
    multiply(cblas_sgemm, cblas_sgemv);
  } else {
    multiply(cblas_dgemm, cblas_dgemv);
  }
}

/*!
 * \brief Gemm on all threads. They compute blocks that depend on the sizes alone, so that the
 * result is the same for any number of them.
 */
template <typename T>
void ParallelGemm(bool transpose_a, bool transpose_b, size_t rows, size_t columns, size_t inner,
                  const T* a, size_t a_stride, const T* b, size_t b_stride, bool add, T* c,
                  size_t c_stride, T scale = 1) {
  if (rows == 0 || columns == 0) return;
  // A block is worth a thread from 2 million multiplications on, about 20 microseconds.
  const double work = double(rows) * columns * inner;
  const double blocks = std::clamp(work / (1 << 21), 1.0, 32.0);
  const double blocks_down = std::clamp(std::sqrt(blocks * rows / columns), 1.0, blocks);
  const auto part = [](size_t size, double parts) {
    return 16 * static_cast<size_t>(std::ceil(size / parts / 16));
  };
  const size_t height = part(rows, blocks_down), width = part(columns, blocks / blocks_down);
  const size_t down = (rows - 1) / height + 1, across = (columns - 1) / width + 1;
  // Where the result is too small for that many blocks, each is a sum of several.
  const size_t sums = std::max<size_t>(1, static_cast<size_t>(blocks) / (down * across));
  const size_t length = (inner + sums - 1) / sums;
  const std::unique_ptr<T[]> partial(sums == 1 ? nullptr : new T[sums * rows * columns]);
  kestro::ParallelFor(down * across * sums, 1, [&](size_t block, size_t end) {
    for (; block < end; ++block) {
      const size_t sum = block / (down * across), begin = std::min(inner, sum * length);
      const size_t row = block / across % down * height, column = block % across * width;
      T* const out = sums == 1 ? c : &partial[sum * rows * columns];
      const size_t out_stride = sums == 1 ? c_stride : columns;
      Gemm(transpose_a, transpose_b, std::min(height, rows - row),
           std::min(width, columns - column), std::min(length, inner - begin),
           a + (transpose_a ? begin * a_stride + row : row * a_stride + begin), a_stride,
           b + (transpose_b ? column * b_stride + begin : begin * b_stride + column), b_stride,
           add && sums == 1, out + row * out_stride + column, out_stride, scale);
    }
  });
  if (sums == 1) return;
  for (size_t row = 0; row < rows; ++row) {
    for (size_t column = 0; column < columns; ++column) {
      T total = add ? c[row * c_stride + column] : 0;
      for (size_t i = 0; i < sums; ++i) total += partial[(i * rows + row) * columns + column];
      c[row * c_stride + column] = total;
    }
  }
}

/*! \brief The products of `batch` pairs of matrices without gaps, on all threads. */
template <typename T>
void BatchGemm(size_t batch, bool transpose_a, bool transpose_b, size_t rows, size_t columns,
               size_t inner, const T* a, const T* b, bool add, T* c, T scale = 1) {
  const size_t a_stride = transpose_a ? rows : inner, b_stride = transpose_b ? inner : columns;
  const auto multiply = [&](auto* gemm, size_t i) {
    gemm(transpose_a, transpose_b, rows, columns, inner, a + i * rows * inner, a_stride,
         b + i * inner * columns, b_stride, add, c + i * rows * columns, columns, scale);
  };
  if (batch < 16) {
    for (size_t i = 0; i < batch; ++i) multiply(ParallelGemm<T>, i);
  } else {
    kestro::ParallelForMeasured(batch, 1, [&](size_t i, size_t end) {
      for (; i < end; ++i) multiply(Gemm<T>, i);
    });
  }
}

}  // namespace vexil
