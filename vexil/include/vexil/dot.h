/*! \file dot.h
 *  \brief The products of blas.h on tensors, whose shapes are checked. */
#pragma once

#include <vexil/blas.h>
#include <vexil/reduce.h>

#include <sstream>

namespace vexil {
namespace expr {

/*! \brief The shape of matrices, which the last two dimensions are, as they enter a product. */
template <int N>
Shape<N> FactorShape(Shape<N> shape, bool transposed) {
  if (transposed) std::swap(shape[N - 2], shape[N - 1]);
  return shape;
}

/*! \brief The product of two matrices, stored (sv::saveto) or added (sv::plusto). */
template <typename Saver, typename Device, int ddim, int ldim, int rdim, bool transpose_left,
          bool transpose_right, typename DType>
struct DotEngine {
  static_assert(std::is_same_v<Saver, sv::saveto> || std::is_same_v<Saver, sv::plusto>);
  static_assert(ddim == 2 && ldim == 2 && rdim == 2, "only matrices are multiplied");
  using Matrix = Tensor<Device, 2, DType>;

  static void Eval(const Matrix* dst, const Matrix& lhs, const Matrix& rhs, DType scale) {
    const Shape<2> sleft = FactorShape(lhs.shape_, transpose_left);
    const Shape<2> sright = FactorShape(rhs.shape_, transpose_right);
    CHECK(dst->size(0) == sleft[0] && dst->size(1) == sright[1] && sleft[1] == sright[0])
        << "dot-gemm: matrix shape mismatch";
    if constexpr (std::is_same_v<DType, half_t>) {
      LOG(FATAL) << "Not implmented!";
    } else {
      ParallelGemm(transpose_left, transpose_right, sleft[0], sright[1], sleft[1], lhs.dptr_,
                   lhs.stride_, rhs.dptr_, rhs.stride_, std::is_same_v<Saver, sv::plusto>,
                   dst->dptr_, dst->stride_, scale);
    }
  }
};

}  // namespace expr

/*! \brief Stores the inner product of two vectors in the one element of `dst`. */
template <typename DType>
void VectorDot(const Tensor<cpu, 1, DType>& dst, const Tensor<cpu, 1, DType>& lhs,
               const Tensor<cpu, 1, DType>& rhs) {
  CHECK_EQ(lhs.size(0), rhs.size(0)) << "VectorDot: Shape mismatch";
  CHECK_EQ(dst.size(0), 1U) << "VectorDot: expect dst to be scalar";
  if constexpr (std::is_same_v<DType, half_t>) {
    LOG(FATAL) << "Not implmented!";
  } else {
    Reduce<red::sum, op::mul>(false, dst.shape_, dst.dptr_, lhs.shape_, lhs.dptr_, rhs.dptr_);
  }
}

/*!
 * \brief dst[i] = alpha * lhs[i] * rhs[i] + beta * dst[i], for tensors without gaps.
 *
 * The workspace has room for three pointers to each item. The CPU has no use for it.
 */
template <bool transpose_left, bool transpose_right, typename Device, typename DType>
void BatchGEMM(const Tensor<Device, 3, DType>& dst, const Tensor<Device, 3, DType>& lhs,
               const Tensor<Device, 3, DType>& rhs, DType alpha, DType beta,
               const Tensor<Device, 1, DType*>& workspace) {
  const size_t batch_size = dst.size(0);
  const Shape<3> sleft = expr::FactorShape(lhs.shape_, transpose_left);
  const Shape<3> sright = expr::FactorShape(rhs.shape_, transpose_right);
  CHECK(dst.CheckContiguous());
  CHECK(lhs.CheckContiguous());
  CHECK(rhs.CheckContiguous());
  const auto shapes = [&] {
    std::ostringstream text;
    text << "dst: " << dst.shape_ << "\nlhs: " << sleft << "\nrhs: " << sright << '\n';
    return text.str();
  };
  CHECK(sleft[0] == batch_size && sright[0] == batch_size)
      << "BatchGEMM: batchsize must be equal." << shapes();
  CHECK(dst.size(1) == sleft[1] && dst.size(2) == sright[2] && sleft[2] == sright[1])
      << "BatchGEMM: matrix shape mismatch" << shapes();
  CHECK(workspace.size(0) >= 3 * batch_size)
      << "Workspace Size must be bigger than " << 3 * batch_size;
  if (beta != 0 && beta != 1) dst *= beta;
  BatchGemm(batch_size, transpose_left, transpose_right, sleft[1], sright[2], sleft[2], lhs.dptr_,
            rhs.dptr_, beta != 0, dst.dptr_, alpha);
}

}  // namespace vexil
