/*
 * Checks tensor expressions that rearrange, repeat, pool or index their operand. Evaluate gives an
 * expression memory of its own, assigns the expression to it and returns the elements in row
 * order; the tests compare these with short lists or with plain loops. Many operands count up from
 * 0, so an element of a result names the position it was read from. Other tests write through
 * views, assign an expression to its own operand, or add rows on several threads.
 */
#include <vexil/vexil.h>
#include <zorbel/tuple.h>

#include <cmath>
#include <vector>

#include "testing.h"

using vexil::cpu;
using vexil::Shape1;
using vexil::Shape2;
using vexil::Shape3;
using vexil::Shape4;
using vexil::Tensor;
namespace expr = vexil::expr;
namespace red = vexil::red;

namespace {

using Values = std::vector<float>;

Values Count(size_t size) {
  Values values(size);
  for (size_t i = 0; i < size; ++i) values[i] = i;
  return values;
}

/*! \brief What an expression evaluates to. */
template <typename E, typename DType>
std::vector<DType> Evaluate(const expr::Exp<E, DType>& exp) {
  std::vector<DType> out(exp.self().Extent().Size());
  // The expression supplies its own shape, and the assignment to this temporary tensor runs the
  // loop that fills out.
  Tensor<cpu, E::kDim, DType>(out.data(), exp.self().Extent()) = exp.self();
  return out;
}

}  // namespace

TEST(View, ReordersElements) {
  Values a = Count(24);
  const Tensor<cpu, 2> m(a.data(), Shape2(2, 3));
  const Tensor<cpu, 3> t(a.data(), Shape3(2, 3, 4));
  EXPECT_EQ(Evaluate(expr::transposed(m)), (Values{0, 3, 1, 4, 2, 5}));
  EXPECT_EQ(Evaluate(expr::transposed(m * 2)), (Values{0, 6, 2, 8, 4, 10}));
  // Reverses the last dimension and keeps the order of the rows.
  EXPECT_EQ(Evaluate(expr::mirror(m)), (Values{2, 1, 0, 5, 4, 3}));
  EXPECT_EQ(Evaluate(expr::reshape(expr::transposed(m), Shape1(6))), (Values{0, 3, 1, 4, 2, 5}));
  // Takes the box from a first corner up to an excluded last one: rows 1 and 2, columns 1 and 2 of
  // block 1. Its first element is 1*12 + 1*4 + 1 = 17.
  EXPECT_EQ(Evaluate(expr::slice(t, Shape3(1, 1, 1), Shape3(2, 3, 3))), (Values{17, 18, 21, 22}));
  EXPECT_EQ(Evaluate(expr::slice<1>(expr::slice<2>(t, 2, 3), 1, 2)), (Values{6, 18}));
  // Crops from the middle: one row of 3 starts at row 1, and two columns of 4 start at column 1.
  EXPECT_EQ(Evaluate(expr::crop(t, Shape2(1, 2))), (Values{5, 6, 17, 18}));
  EXPECT_EQ(Evaluate(expr::swapaxis<1, 0>(t)), Evaluate(expr::transpose(t, Shape3(1, 0, 2))));
  EXPECT_EQ(Evaluate(expr::pad(m, 1, 1)),
            (Values{0, 0, 0, 0, 0, 0, 0, 1, 2, 0, 0, 3, 4, 5, 0, 0, 0, 0, 0, 0}));
  EXPECT_ERROR(expr::reshape(m, Shape2(4, 2)), "(6 vs. 8) reshape size must match");
  EXPECT_ERROR(expr::slice<1>(m, 3, 3), "The slice went out of range");
  EXPECT_ERROR(expr::slice<1>(m, 0, 4), "The slice went out of range");
  // Two rows from row 1 on would need a third row.
  EXPECT_ERROR(expr::crop(m, Shape2(2, 2), 1, 0), "CroppingExp: height requirement not met");
}

TEST(View, WritesWhatItShows) {
  Values a(12, 0);
  const Tensor<cpu, 2> m(a.data(), Shape2(3, 4));
  // The later lines build on this one: column 3 then gains column 2, and finally row 0 becomes a
  // copy of row 2.
  expr::slice(m, Shape2(1, 1), Shape2(3, 3)) = 7;
  expr::slice<1>(m, 3, 4) += expr::slice<1>(m, 2, 3);
  expr::slice<0>(m, 0, 1) = expr::slice<0>(m, 2, 3);
  EXPECT_EQ(a, (Values{0, 7, 7, 7, 0, 7, 7, 7, 0, 7, 7, 7}));
}

TEST(View, CopiesWhatTheLoopsCompute) {
  Values a = Count(7 * 33 * 5 * 70);
  const Tensor<cpu, 4> t(a.data(), Shape4(7, 33, 5, 70));
  for (uint32_t columns : {1, 2, 3, 4, 5, 69}) {
    const auto begin = Shape4(1, 2, 1, 1), end = Shape4(7, 33, 4, 1 + columns);
    const auto box = expr::slice(t, begin, end);
    // The braces require one type, so a slice, its mirror image and its swapped form are all the
    // same kind of view.
    for (const auto& view : {box, expr::mirror(box), expr::swapaxis<1, 3>(box)}) {
      // Multiplying by 1 keeps the values but makes the view a computation, so the two ways to
      // evaluate it are held against each other.
      EXPECT_EQ(Evaluate(view), Evaluate(view * 1)) << columns;
    }
    // The targets are copies because box goes on reading from a.
    Values copied = a, computed = a;
    expr::slice(Tensor<cpu, 4>(copied.data(), t.shape_), begin, end) += expr::mirror(box);
    expr::slice(Tensor<cpu, 4>(computed.data(), t.shape_), begin, end) += expr::mirror(box) * 1;
    EXPECT_EQ(copied, computed) << columns;
  }
}

TEST(View, Repeats) {
  Values a = Count(6);
  const Tensor<cpu, 1> v(a.data(), Shape1(2)), one(a.data() + 3, Shape1(1));
  const Tensor<cpu, 2> m(a.data(), Shape2(2, 3)), column(a.data(), Shape2(2, 1));
  // The vector runs along the named dimension and is repeated over the others, so each row holds
  // one value.
  EXPECT_EQ(Evaluate(expr::broadcast<0>(v + 1, Shape2(2, 3))), (Values{1, 1, 1, 2, 2, 2}));
  EXPECT_EQ(Evaluate(expr::broadcast<1>(v, Shape3(1, 2, 2))), (Values{0, 0, 1, 1}));
  EXPECT_EQ(Evaluate(expr::broadcast_scalar(one, Shape1(3))), (Values{3, 3, 3}));
  // Inserts a new dimension after the given axis, which here repeats each row. After the last axis
  // of a vector it repeats each element, and axis -1 puts the new dimension first and repeats the
  // whole vector.
  EXPECT_EQ(Evaluate(expr::broadcast_with_axis(m, 0, 2)),
            (Values{0, 1, 2, 0, 1, 2, 3, 4, 5, 3, 4, 5}));
  EXPECT_EQ(Evaluate(expr::broadcast_with_axis(v, 0, 2)), (Values{0, 0, 1, 1}));
  EXPECT_EQ(Evaluate(expr::broadcast_with_axis(v, -1, 2)), (Values{0, 1, 0, 1}));
  // Stretches an existing dimension of size 1 instead of adding one.
  EXPECT_EQ(Evaluate(expr::broadcast_keepdim(column, 1, 2)), (Values{0, 0, 1, 1}));
  EXPECT_ERROR(expr::broadcast<1>(v, Shape2(2, 3)), "broadcast, shape mismatch");
  EXPECT_ERROR(expr::broadcast_with_axis(m, 2, 2), "axis must be between -1 and1, given=2.");
  EXPECT_ERROR(expr::broadcast_keepdim(m, 1, 2), "when keepdim is on, src_shape[1]=3.");
}

TEST(View, RepeatsListedAxes) {
  Values a = Count(2);
  const Tensor<cpu, 3> t(a.data(), Shape3(1, 2, 1));
  const auto repeat = [&](zorbel::TShape axes, zorbel::TShape sizes) {
    return Evaluate(expr::broadcast_multi_axes(t, axes, sizes));
  };
  // Stretches the outer and inner dimensions of (1, 2, 1) to 2 each: the inner one doubles the
  // elements, the outer one the whole list.
  EXPECT_EQ(repeat({0, 2}, {2, 2}), (Values{0, 0, 1, 1, 0, 0, 1, 1}));
  EXPECT_ERROR(repeat({0, 2}, {2}), "ndim of axes and sizes must be equal.");
  EXPECT_ERROR(repeat({0, 1, 2, 3}, {1, 1, 1, 1}), "number of axes=4 dimsrc=3");
  EXPECT_ERROR(repeat({3}, {2}), "between 0 and2, given axes[0] = 3.");
  EXPECT_ERROR(repeat({1}, {2}), "must be 1, src_shape[1]=2.");
  EXPECT_ERROR(repeat({2, 0}, {2, 2}), "The given axes must be in increasing order.");
}

TEST(View, ReshapesInPlaceOnlyWithoutGaps) {
  Values a = Count(6);
  EXPECT_EQ(vexil::inplace_reshape(Tensor<cpu, 1>(a.data(), Shape1(6)), Shape2(3, 2))[2][0], 4);
  // Rows of 2 with stride 3 have gaps, and a new shape over the same memory would take these for
  // elements.
  EXPECT_ERROR(
      vexil::inplace_reshape(Tensor<cpu, 2>(a.data(), Shape2(2, 2), 3, nullptr), Shape1(4)),
      "CheckContiguous()");
}

TEST(Range, CountsUpOrDown) {
  EXPECT_EQ(Evaluate(expr::range<float>(5, 0, -2)), (Values{5, 3, 1}));
  // The values 0.5, 2.5 and 4.5 are computed first and then cut to ints, and each appears twice.
  EXPECT_EQ(Evaluate(expr::range<int>(0.5, 5, 2, 2)), (std::vector{0, 0, 2, 2, 4, 4}));
  // With three repeats, element 1026 is 1026 / 3 = 342.
  EXPECT_EQ(Evaluate(expr::range<float>(0, 400, 1, 3))[1026], 342);
  EXPECT_ERROR(expr::range<float>(0, 5, -1), "(start, stop, step)= (0,5,-1)");
  EXPECT_ERROR(expr::range<float>(0, 5, 0), "does not support step=0");
}

TEST(Image, PoolsChannels) {
  Values a = Count(8);
  const Tensor<cpu, 4> images(a.data(), Shape4(2, 4, 1, 1));
  // The doubled first sample is 0, 2, 4, 6. Channel 0 sums channels 0 to 2, as channel 1 does, and
  // gives 6; the window of the last channel is cut off at the end and gives 4 + 6 = 10.
  EXPECT_EQ(Evaluate(expr::chpool<red::sum>(images * 2, 3)),
            (Values{6, 6, 12, 10, 30, 30, 36, 26}));
  EXPECT_ERROR(expr::chpool<red::sum>(images, 2), "local size must be odd");
  EXPECT_ERROR(expr::chpool<red::sum>(images, 5), "must be smaller than nchannels");
}

TEST(Image, FoldsWhatItUnfolded) {
  const Values image = Count(2 * 2 * 9 * 12);
  const vexil::Shape<4> shape = Shape4(2, 2, 9, 12);
  for (int stride : {1, 2, 3}) {
    for (int dilate : {1, 2, 3}) {
      // Against plain loops: rows are (channel, ky, kx), columns (sample, y, x).
      const int rows = (9 - 2 * dilate - 1) / stride + 1, columns = (12 - dilate - 1) / stride + 1;
      Values patches(2 * 3 * 2 * 2 * rows * columns), folded(image.size(), 0);
      size_t i = 0;
      // The nesting gives the order of the result: the outer three loops select its row, the inner
      // three its column.
      for (int c = 0; c < 2; ++c)
        for (int ky = 0; ky < 3; ++ky)
          for (int kx = 0; kx < 2; ++kx)
            for (int n = 0; n < 2; ++n)
              for (int y = 0; y < rows; ++y)
                for (int x = 0; x < columns; ++x) {
                  const size_t pixel =
                      ((n * 2 + c) * 9 + y * stride + ky * dilate) * 12 + x * stride + kx * dilate;
                  patches[i++] = image[pixel];
                  // Folding adds, so a pixel that lies in several patches comes back multiplied by
                  // their number.
                  folded[pixel] += image[pixel];
                }
      const Tensor<cpu, 4> source(const_cast<float*>(image.data()), shape);
      const auto unpacked = expr::unpack_patch2col(source, 3, 2, stride, stride, dilate, dilate);
      EXPECT_EQ(Evaluate(unpacked), patches) << stride << ' ' << dilate;
      EXPECT_EQ(
          Evaluate(expr::pack_col2patch(unpacked, shape, 3, 2, stride, stride, dilate, dilate)),
          folded)
          << stride << ' ' << dilate;
    }
  }
  const Tensor<cpu, 4> source(const_cast<float*>(image.data()), shape);
  // A height of 3 with dilation 6 spans 13 rows, more than the 9 of the image.
  EXPECT_ERROR(expr::unpack_patch2col(source, 3, 3, 1, 1, 6, 1),
               "UnpackPatchToCol:image shape smaller than patch size");
  // 12 rows are right for 2 channels of 3x2 patches, but the columns do not match the number of
  // patch positions.
  const Tensor<cpu, 2> matrix(const_cast<float*>(image.data()), Shape2(12, 7));
  EXPECT_ERROR(expr::pack_col2patch(matrix, shape, 3, 2, 1, 1, 1, 1),
               "PackColToPatchExp: src.size(1) mismatch");
}

TEST(Image, PoolsAndDistributesGradients) {
  Values a = {1, 5, 2, 0, 3, 5, 1, 7, 0, 0, 9, 9, -1, -2, 9, 8}, grad = {1, 2, 3, 4};
  const Tensor<cpu, 4> image(a.data(), Shape4(1, 1, 4, 4)), g(grad.data(), Shape4(1, 1, 2, 2));
  const auto pooled = expr::pool<red::maximum>(image, Shape2(2, 2), 2, 2, 2, 2);
  EXPECT_EQ(Evaluate(pooled), (Values{5, 7, 0, 9}));
  // Windows 2 high and 3 wide move by 2 down and 1 across. The first sums to 17; the third row of
  // windows would begin below the image and gives 0.
  EXPECT_EQ(Evaluate(expr::pool<red::sum>(image, Shape2(3, 2), 2, 3, 2, 1)),
            (Values{17, 20, 15, 33, 0, 0}));
  // The corner window holds three zeros of the frame and -1 - 1 = -2, so its maximum is 0.
  EXPECT_EQ(
      Evaluate(expr::pool<red::maximum>(expr::pad(image * -1 - 1, 1, 1), Shape2(1, 1), 2, 2, 1, 1)),
      (Values{0}))
      << "the frame takes part";
  // Every element that equals its window's maximum gets the window's gradient.
  EXPECT_EQ(Evaluate(expr::unpool<red::maximum>(image, pooled, g, 2, 2, 2, 2)),
            (Values{0, 1, 0, 0, 0, 1, 0, 2, 3, 3, 4, 4, 0, 0, 4, 0}));
  const auto sums = expr::pool<red::sum>(image, Shape2(2, 2), 3, 3, 1, 1);
  // The windows overlap, and an element gets the sum of the gradients of those that cover it: 1 in
  // the corner, 1 + 3 = 4 below it and 10 in the middle.
  EXPECT_EQ(Evaluate(expr::unpool<red::sum>(image, sums, g, 3, 3, 1, 1)),
            (Values{1, 3, 3, 2, 4, 10, 10, 6, 4, 10, 10, 6, 3, 7, 7, 4}));
  EXPECT_EQ(Evaluate(expr::upsampling_nearest(g, 2)),
            (Values{1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4}));
}

TEST(Image, MayOverwriteItsOperand) {
  const Values before = {1, 4, 3, 2};
  Values a, largest = {4}, grad = {7};
  const auto check = [&](const auto& make) {
    a = before;
    const Tensor<cpu, 4> image(a.data(), Shape4(1, 1, 2, 2));
    // The expected result is written to separate memory first. The assignment then overwrites
    // elements that the expression may still need for later ones.
    const Values expected = Evaluate(make(image));
    image = make(image);
    EXPECT_EQ(a, expected);
  };
  const Tensor<cpu, 4> pooled(largest.data(), Shape4(1, 1, 1, 1)), g(grad.data(), pooled.shape_);
  check([&](auto x) { return expr::unpool<red::maximum>(x, pooled, g, 2, 2, 2, 2); });
  check([](auto x) { return expr::pool<red::sum>(x, Shape2(2, 2), 1, 1, 1, 1); });
  check([](auto x) { return expr::pad(x, 0, 0); });
}

TEST(Index, TakesRowsAndAddsThemBack) {
  // Indices are cut to whole numbers, so 2.9 names row 2.
  Values a = Count(6), index = {2, 0, 2.9f}, bad = {1, 3}, sums(6, 0);
  const Tensor<cpu, 2> m(a.data(), Shape2(3, 2)), s(sums.data(), Shape2(3, 2));
  const Tensor<cpu, 1> i(index.data(), Shape1(3)), b(bad.data(), Shape1(2));
  EXPECT_EQ(Evaluate(expr::take(i, m)), (Values{4, 5, 0, 1, 4, 5}));
  // Row k of m is added to the row of s that index k names. Rows 0 and 2 both go to row 2, which
  // becomes {0 + 4, 1 + 5}.
  vexil::AddTakeGrad(s, i, m);
  EXPECT_EQ(sums, (Values{2, 3, 0, 0, 4, 6}));
  EXPECT_ERROR(expr::take(b, m), "index 3 is outside an array of 3 rows");
  EXPECT_ERROR(vexil::AddTakeGrad(s, b, m), "index 3 is outside an array of 3 rows");
  EXPECT_EQ(sums[2], 0) << "nothing is added before all indices are known to be good";
}

TEST(Index, NamesOneElementOfEachRow) {
  Values a = Count(6), index = {1.7f, 0x1p31f};
  const Tensor<cpu, 2> m(a.data(), Shape2(2, 3));
  const Tensor<cpu, 1> i(index.data(), Shape1(2)), three(a.data(), Shape1(3));
  // A column beyond the last, here 2^31, sets no element and leaves its row zero. Filling skips
  // such a row as well, while choosing takes its last column.
  EXPECT_EQ(Evaluate(expr::one_hot_encode(i, 3)), (Values{0, 1, 0, 0, 0, 0}));
  EXPECT_EQ(Evaluate(expr::mat_fill_row_element(m, i * -1, i)), (Values{0, -1.7f, 2, 3, 4, 5}));
  EXPECT_EQ(Evaluate(expr::mat_choose_row_element(m, i)), (Values{1, 5}));
  // The wide matrix is an expression and is not stored. Its row r consists of index[r] throughout,
  // so choosing from it must return the index vector.
  const auto wide = expr::broadcast<0>(i, Shape2(2, (1U << 31) + 8));
  EXPECT_EQ(Evaluate(expr::mat_choose_row_element(wide, i)), index) << "more columns than an int";
  EXPECT_ERROR(expr::mat_choose_row_element(m, three), "index length and number of rows");
  EXPECT_ERROR(expr::mat_fill_row_element(m, three, i), "val length and number of rows");
}

TEST(Index, AddsRowsInTheirOrderOnAllThreads) {
  for (const auto shape : {Shape2(1000, 3), Shape2(37, 70), Shape2(2, 300)}) {
    const uint32_t count = 25000, columns = shape[1];
    Values index(count), rows(count * columns), sums(shape.Size()), expected = sums;
    // Many rows share a target, so threads must not add to the same one at the same time.
    for (size_t i = 0; i < count; ++i) index[i] = i * i % 1009 % shape[0];
    for (size_t i = 0; i < rows.size(); ++i) {
      // Fractions make a float sum depend on the order of its terms, so equality demands that rows
      // are added in ascending order.
      rows[i] = 1.0f / (1 + i % 997);
      expected[index[i / columns] * columns + i % columns] += rows[i];
    }
    vexil::AddTakeGrad(Tensor<cpu, 2>(sums.data(), shape),
                       Tensor<cpu, 1>(index.data(), Shape1(count)),
                       Tensor<cpu, 2>(rows.data(), Shape2(count, columns)));
    EXPECT_EQ(sums, expected) << shape;
  }
}

TEST(Index, FindsTheFirstExtremeOfLongRows) {
  // Row i is NaN before column i, and has its largest value there and in every seventh after it.
  constexpr uint32_t kSize = 300;
  Values a(kSize * (kSize + 1), NAN), expected = Count(kSize);
  for (size_t i = 0; i < kSize; ++i) {
    // From column i on the values run -1, -2 and so on to -7 and then start over. The maximum
    // recurs, and its first place, i, is expected.
    for (size_t k = i; k < kSize; ++k) a[i * kSize + k] = -1.0f - (k - i) % 7;
  }
  // The extra last row is NaN throughout and yields position 0.
  expected.push_back(0);
  const Tensor<cpu, 2> m(a.data(), Shape2(kSize + 1, kSize));
  EXPECT_EQ(Evaluate(expr::reduce_with_axis<red::maximum, true>(m, 1)), expected);
  // Turning the matrix and its signs around asks for the same positions down the columns.
  EXPECT_EQ(Evaluate(expr::reduce_with_axis<red::minimum, true>(expr::transposed(m) * -1, 0)),
            expected);
}

TEST(Index, TransposesFlatIndices) {
  Values index = {5, 23};
  const Tensor<cpu, 1> i(index.data(), Shape1(2));
  // Index 5 in shape (2, 3, 4) is (0, 1, 1), which becomes 1*3 + 1 = 4 in shape (2, 4, 3). The
  // last element, 23, remains the last.
  EXPECT_EQ(Evaluate(expr::transpose_indices(i, Shape3(2, 3, 4), Shape3(0, 2, 1))),
            (Values{4, 23}));
  // The axes (0, 0, 1) name one axis twice and are refused.
  EXPECT_ERROR(expr::transpose_indices(i, Shape3(2, 3, 4), Shape3(0, 0, 1)),
               "All elements of axes must be between 0 and 3, find axes=(0,0,1)");
}

TEST(Index, FindsExtremes) {
  Values a = {3, 1, 1, 2, NAN, NAN, NAN, NAN};
  const Tensor<cpu, 2> m(a.data(), Shape2(2, 4));
  // The minimum 1 occurs twice and the first position counts; a row of NaN gives 0.
  EXPECT_EQ(Evaluate(expr::reduce_with_axis<red::minimum, true>(m, 1)), (Values{1, 0}));
  EXPECT_EQ(Evaluate(expr::reduce_keepdim<red::maximum, true>(expr::transposed(m), 0)),
            (Values{0, 0}));
  // With false the reduction yields the value and not its position: 2 * (3 + 1 + 1 + 2) = 14.
  EXPECT_EQ(Evaluate(expr::reduce_with_axis<red::sum, false>(expr::slice<0>(m, 0, 1) * 2, 1)),
            (Values{14}));
}
