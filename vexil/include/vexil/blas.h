/*! \file blas.h
 *  \brief Matrix products on the calling thread. Any number of threads may compute theirs at once.
 */
#pragma once

#include <cblas.h>
#include <vexil/base.h>

#include <algorithm>

namespace vexil {

/*!
 * \brief c = a * b, or c += a * b with `add`, for row-major matrices of float or double.
 *
 * `rows` and `columns` are those of c. An operand may be given transposed. Strides are the elements
 * from one row to the next.
 */
template <typename T>
void Gemm(bool transpose_a, bool transpose_b, size_t rows, size_t columns, size_t inner, const T* a,
          size_t a_stride, const T* b, size_t b_stride, bool add, T* c, size_t c_stride) {
  const auto gemm = [&](auto* function) {
    function(CblasRowMajor, transpose_a ? CblasTrans : CblasNoTrans,
             transpose_b ? CblasTrans : CblasNoTrans, rows, columns, inner, 1, a,
             std::max<size_t>(1, a_stride), b, std::max<size_t>(1, b_stride), add, c,
             std::max<size_t>(1, c_stride));
  };
  if constexpr (std::is_same_v<T, float>) {
    gemm(cblas_sgemm);
  } else {
    gemm(cblas_dgemm);
  }
}

}  // namespace vexil
