/*
 * Checks matrix and dot products against numbers worked out by hand, and then uses the plain Gemm
 * as the reference for products that are split over threads or done in batches. In a call to Gemm
 * the two leading flags say which operands are stored transposed, and the flag before the target
 * says whether to add to it or overwrite it. The operands hold small whole numbers, so sums are
 * exact in whatever order they are added, and results can be compared for equality.
 */
#include <gtest/gtest.h>
#include <vexil/blas.h>
#include <vexil/dot.h>

#include <algorithm>
#include <array>
#include <future>
#include <vector>

#include "testing.h"

namespace {

using Matrix = std::vector<double>;

TEST(Gemm, StoresAddsAndTransposes) {
  const Matrix a = {1, 2, 3, 4, 5, 6}, a_transposed = {1, 4, 2, 5, 3, 6};
  const Matrix b = {1, 0, 2, 1, 0, 1}, b_transposed = {1, 2, 0, 0, 1, 1};
  // The tens must vanish in the first product, which stores: its first element is 1*1 + 2*2 + 3*0
  // = 5. The second call adds the same product and so doubles it.
  Matrix c(4, 10);
  vexil::Gemm(false, false, 2, 2, 3, a.data(), 3, b.data(), 2, false, c.data(), 2);
  EXPECT_EQ(c, (Matrix{5, 5, 14, 11}));
  vexil::Gemm(true, true, 2, 2, 3, a_transposed.data(), 2, b_transposed.data(), 3, true, c.data(),
              2);
  EXPECT_EQ(c, (Matrix{10, 10, 28, 22}));
  // With an inner size of 0 there is nothing to add up, but a storing call still has to clear the
  // target.
  vexil::Gemm(false, false, 2, 2, 0, a.data(), 0, b.data(), 2, false, c.data(), 2);
  EXPECT_EQ(c, Matrix(4, 0)) << "a sum of nothing";
}

TEST(ParallelGemm, ComputesEveryBlock) {
  for (const auto& [rows, columns, inner] : std::vector<std::array<size_t, 3>>{
           {1, 3000, 2000}, {700, 300, 90}, {17, 5, 70000}, {10, 5, 200000}}) {
    Matrix a(rows * inner), b(inner * columns), expected(rows * columns, 1);
    for (size_t i = 0; i < a.size(); ++i) a[i] = i * i % 7;
    for (size_t i = 0; i < b.size(); ++i) b[i] = i * i % 11;
    // Both targets start at 1 and are carried over from the plain pass to the transposed one, so a
    // call that stored instead of adding would show.
    Matrix c = expected;
    for (bool transposed : {false, true}) {
      // The stride is the length of a stored row. A transposed left operand is stored as inner x
      // rows, so its stride is rows; likewise the right one is stored as columns x inner.
      const size_t a_stride = transposed ? rows : inner, b_stride = transposed ? inner : columns;
      vexil::Gemm(transposed, transposed, rows, columns, inner, a.data(), a_stride, b.data(),
                  b_stride, true, expected.data(), columns);
      vexil::ParallelGemm(transposed, transposed, rows, columns, inner, a.data(), a_stride,
                          b.data(), b_stride, true, c.data(), columns);
      EXPECT_EQ(c, expected) << rows << ' ' << columns << ' ' << inner << ' ' << transposed;
    }
  }
}

TEST(BatchGemm, MultipliesPairByPair) {
  for (size_t batch : {3, 40}) {
    Matrix a(batch * 6), b(batch * 12), c(batch * 8), expected(c.size());
    for (size_t i = 0; i < a.size(); ++i) a[i] = i % 7;
    for (size_t i = 0; i < b.size(); ++i) b[i] = i % 5;
    // The batch lies densely packed: 6 numbers for a 3x2 left matrix that is used transposed, 12
    // for a 3x4 right one and 8 for a 2x4 product.
    for (size_t i = 0; i < batch; ++i) {
      vexil::Gemm(true, false, 2, 4, 3, &a[i * 6], 2, &b[i * 12], 4, false, &expected[i * 8], 4);
    }
    vexil::BatchGemm(batch, true, false, 2, 4, 3, a.data(), b.data(), false, c.data());
    EXPECT_EQ(c, expected);
  }
}

TEST(Dot, MultipliesTensors) {
  using vexil::cpu, vexil::Shape1, vexil::Shape2, vexil::Shape3, vexil::Tensor;
  std::vector<float> a = {1, 2, 9, 3, 4, 9}, b = {1, 0, 1, 1}, c = {1, 1, 1, 1};
  // The stride of 3 skips the nines, so padded is {1, 2; 3, 4}, while wide reads the same memory
  // with the nines as a third column.
  const Tensor<cpu, 2> padded(a.data(), Shape2(2, 2), 3, nullptr), wide(a.data(), Shape2(2, 3));
  const Tensor<cpu, 2> right(b.data(), Shape2(2, 2)), out(c.data(), Shape2(2, 2));
  using Engine = vexil::expr::DotEngine<vexil::sv::plusto, cpu, 2, 2, 2, false, true, float>;
  // Adds twice the product with the transposed right matrix. The last element is 1 + 2 * (3*1 +
  // 4*1) = 15.
  Engine::Eval(&out, padded, right, 2);
  EXPECT_THAT(c, testing::ElementsAre(3, 7, 7, 15));
  EXPECT_ERROR(Engine::Eval(&out, wide, right, 1), "dot-gemm: matrix shape mismatch");

  // Stores 1*3 + 2*4 + 9*9 = 92 over the 3 that was there.
  vexil::VectorDot(Tensor<cpu, 1>(c.data(), Shape1(1)), wide[0], wide[1]);
  EXPECT_EQ(c[0], 92);
  EXPECT_ERROR(vexil::VectorDot(out[0], wide[0], wide[1]), "expect dst to be scalar");

  const Tensor<cpu, 3> columns(a.data(), Shape3(2, 3, 1)), results(c.data(), Shape3(2, 1, 1));
  // The target becomes 2 * product + 0.5 * old value; the first is 2 * 86 + 0.5 * 92. The
  // workspace pointer is null, so the call may check the size of the workspace but not touch its
  // memory.
  const auto multiply = [&](const Tensor<cpu, 3>& dst, uint32_t room) {
    vexil::BatchGEMM<true, false>(dst, columns, columns, 2.0f, 0.5f,
                                  Tensor<cpu, 1, float*>(nullptr, Shape1(room)));
  };
  multiply(results, 6);
  EXPECT_THAT(c, testing::ElementsAre(2 * 86 + 46, 2 * 106 + 3.5, 7, 15));
  EXPECT_ERROR(multiply(results, 5), "Workspace Size must be bigger than 6");
  EXPECT_ERROR(multiply(columns, 6), "shape mismatchdst: (2,3,1)\nlhs: (2,1,3)\nrhs: (2,3,1)\n");
}

TEST(Gemm, ServesSeveralThreadsAtOnce) {
  constexpr size_t kSize = 40;
  std::vector<std::future<size_t>> wrong;
  for (size_t thread = 1; thread <= 8; ++thread) {
    wrong.push_back(std::async(std::launch::async, [thread] {
      // Each thread fills its left matrix with its own number, so the elements of its product are
      // 40 * thread. Data leaking in from another thread would give a different number.
      const Matrix a(kSize * kSize, thread), b(kSize * kSize, 1);
      size_t wrong = 0;
      for (int i = 0; i < 5000; ++i) {
        Matrix c(kSize * kSize);
        vexil::Gemm(false, false, kSize, kSize, kSize, a.data(), kSize, b.data(), kSize, false,
                    c.data(), kSize);
        wrong += c != Matrix(kSize * kSize, kSize * thread);
      }
      return wrong;
    }));
  }
  for (auto& products : wrong) EXPECT_EQ(products.get(), 0u);
}

}  // namespace
