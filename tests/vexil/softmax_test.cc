/*
 * Checks Softmax and the gradient that belongs to it, on rows and on the middle dimension of
 * three-dimensional tensors. Both helpers take their input by value, let the library write the
 * result over it and return it, so the tests also cover a target that is its own operand. Expected
 * values are known numbers or come from plain exponentials and sums.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vexil/softmax.h>

#include <cmath>
#include <vector>

using vexil::cpu;
using vexil::half_t;
using vexil::Shape1;
using vexil::Shape2;
using vexil::Shape3;
using vexil::Tensor;

namespace {

// Splits the scores into rows of equal length; their number must be a multiple of rows.
template <typename T>
std::vector<T> Softmax(std::vector<T> scores, uint32_t rows = 1) {
  const Tensor<cpu, 2, T> tensor(scores.data(), Shape2(rows, scores.size() / rows));
  vexil::Softmax(tensor, tensor);
  return scores;
}

// Handles a single row with one label. A null pointer for ignored means that no label is left out.
std::vector<float> Gradient(std::vector<float> probabilities, float label,
                            const float* ignored = nullptr) {
  const uint32_t classes = probabilities.size();
  const Tensor<cpu, 1> labels(&label, Shape1(1));
  const Tensor<cpu, 2> rows(probabilities.data(), Shape2(1, classes));
  vexil::SoftmaxGrad(rows, rows, labels, ignored);
  return probabilities;
}

}  // namespace

TEST(Softmax, NormalisesRows) {
  const std::vector<float> row = Softmax<float>({1, 2, 3});
  EXPECT_FLOAT_EQ(row[0], 0.09003057f);
  EXPECT_FLOAT_EQ(row[2], 0.66524094f);
  // Adding 1000 to the scores must not change a single bit of the result, though exp(1003) is far
  // beyond a float.
  EXPECT_EQ(Softmax<float>({1001, 1002, 1003}), row) << "large scores do not overflow";
  EXPECT_EQ(Softmax<double>({5, 5, 5, 5}), std::vector<double>(4, 0.25));
  EXPECT_TRUE(std::isnan(Softmax<float>({1, NAN, 2})[0]));
  // The sum of halves stops growing at 2048.
  EXPECT_EQ(Softmax(std::vector<half_t>(3000, 1.0f))[2999], 0x1p-11f);
}

TEST(Softmax, NormalisesRowsOfAnyLength) {
  for (uint32_t classes : {1, 5, 16, 50, 200, 1000}) {
    std::vector<double> scores, expected;
    // The whole division i / classes is the row number. It lifts the rows to different levels, up
    // to 39, so a sum or maximum taken from the wrong row would show.
    for (uint32_t i = 0; i < 40 * classes; ++i) scores.push_back(std::sin(i) + i / classes);
    for (size_t row = 0; row < scores.size(); row += classes) {
      double sum = 0;
      for (uint32_t i = 0; i < classes; ++i) sum += std::exp(scores[row + i]);
      for (uint32_t i = 0; i < classes; ++i) expected.push_back(std::exp(scores[row + i]) / sum);
    }
    EXPECT_THAT(Softmax(scores, 40), testing::Pointwise(testing::DoubleNear(1e-14), expected));
    const std::vector<float> floats(scores.begin(), scores.end());
    EXPECT_THAT(Softmax(floats, 40), testing::Pointwise(testing::FloatNear(1e-6), expected));
  }
}

TEST(Softmax, NormalisesTheMiddleDimension) {
  // The classes lie along the middle dimension, so the columns {1, 1} and {0, 1000} are
  // normalised: the first to halves, the second to 0 and 1.
  std::vector<float> scores = {1, 0, 1, 1000}, out(4);
  const Tensor<cpu, 3> in(scores.data(), Shape3(1, 2, 2)), result(out.data(), Shape3(1, 2, 2));
  vexil::Softmax(result, in);
  EXPECT_EQ(out, (std::vector<float>{0.5, 0, 0.5, 1}));
  // The same four elements in another shape are refused.
  EXPECT_THROW(vexil::Softmax(result, Tensor<cpu, 3>(scores.data(), Shape3(2, 1, 2))),
               kestro::Error);
}

TEST(SoftmaxGrad, TakesOneFromTheLabelledClass) {
  // The gradient is the probabilities less 1 at the labelled class, here 0.25 - 1 = -0.75 for
  // label 2.
  const std::vector<float> p = {0.5, 0.25, 0.25};
  const float minus_one = -1, fraction = 2.2f;
  // Labels are cut to whole numbers before use, so 2.7 means class 2 and -0.5 class 0. Labels that
  // name no class, such as -1, 3 or NaN, leave the probabilities unchanged. The ignored label is
  // cut too: 2.7 and 2.2 both become 2, and the gradient is zero.
  const struct {
    float label;
    const float* ignored;
    std::vector<float> gradient;
  } rows[] = {{2, nullptr, {0.5, 0.25, -0.75}},
              {2.7f, nullptr, {0.5, 0.25, -0.75}},
              {-0.5f, nullptr, {-0.5, 0.25, 0.25}},
              {-1, nullptr, p},
              {3, nullptr, p},
              {NAN, nullptr, p},
              {-1.7f, &minus_one, {0, 0, 0}},
              {2.7f, &fraction, {0, 0, 0}},
              {0, &minus_one, {-0.5, 0.25, 0.25}}};
  for (const auto& row : rows) {
    EXPECT_EQ(Gradient(p, row.label, row.ignored), row.gradient) << row.label;
    // The same line in the second column of the three-dimensional form.
    std::vector<float> wide = {1, p[0], 1, p[1], 1, p[2]}, labels = {0, row.label};
    const Tensor<cpu, 3> tensor(wide.data(), Shape3(1, 3, 2));
    vexil::SoftmaxGrad(tensor, tensor, Tensor<cpu, 2>(labels.data(), Shape2(1, 2)), row.ignored);
    EXPECT_EQ((std::vector<float>{wide[1], wide[3], wide[5]}), row.gradient) << row.label;
  }
}
