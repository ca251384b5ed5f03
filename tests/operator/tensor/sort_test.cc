/*
 * Checks topk, sort and argsort, first on small tables with known answers, then on data large
 * enough to reach other ways of computing them. For topk, the expected positions come from
 * std::stable_sort. For sort, the data are built so that the sorted rows are known without
 * sorting. Ties keep their order and NaN comes last in both directions.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "executor/bind.h"
#include "operator/check_operators.h"
#include "testing.h"

namespace quorvel {
namespace {

constexpr char kSix[] = "(2,3) 3 2 6 1 5 4";

TEST(TopK, ReturnsValuesPositionsOrAMask) {
  // By default topk gives the position of the largest element in each row: 2 for 3 2 6 and 1 for 1
  // 5 4. With axis=None the array is taken as one row, so 6 and 5 are at 2 and 4. k=0 takes all
  // elements.
  CheckOperators<float>({
      {"topk", "", {kSix}, {"(2,1) 2 1"}},
      {"topk", "k=2 ret_typ=value", {kSix}, {"(2,2) 6 3 5 4"}},
      {"topk", "k=2 ret_typ=both axis=None", {kSix}, {"6 5", "2 4"}},
      {"topk", "ret_typ=both axis=0 is_ascend=1", {kSix}, {"(1,3) 1 2 4", "(1,3) 1 0 1"}},
      {"topk", "ret_typ=mask axis=0", {kSix}, {"(2,3) 1 0 1 0 1 0"}},
      {"topk", "k=2 ret_typ=mask axis=None", {kSix}, {"(2,3) 0 0 1 0 1 0"}},
      {"topk",
       "k=2 ret_typ=value axis=1",
       {"(2,3,2) 1 9 2 8 3 7 6 10 4 12 5 11"},
       {"(2,2,2) 3 9 2 8 6 12 5 11"}},
      {"topk", "k=0", {"1 3 3 2"}, {"1 2 3 0"}, NoGradient()},
  });
}

TEST(Sort, KeepsTiesInOrderAndNaNLast) {
  // Zero and minus zero are equal, so argsort leaves their positions 0 1 2 in order after the -1
  // at 3.
  CheckOperators<float>({
      {"sort", "", {kSix}, {"(2,3) 2 3 6 1 4 5"}},
      {"sort", "axis=0 is_ascend=0", {kSix}, {"(2,3) 3 5 6 1 2 4"}},
      {"sort", "axis=None", {kSix}, {"1 2 3 4 5 6"}},
      {"argsort", "axis=-2", {kSix}, {"(2,3) 1 0 1 0 1 0"}},
      {"sort", "", {"3 nan 1"}, {"1 3 nan"}, NoGradient()},
      {"sort", "is_ascend=0", {"3 nan -inf"}, {"3 -inf nan"}, NoGradient()},
      {"argsort", "", {"0 -0 0 -1"}, {"3 0 1 2"}, NoGradient()},
  });
}

TEST(TopK, RefusesWhatItCannotOrder) {
  // The message shows the axis after the number of dimensions was added: -3 + 2 = -1.
  CheckOperators<float>({
      {"topk", "k=4", {kSix}, Fails("k must be smaller than 3, get k = 4")},
      {"sort", "axis=-3", {kSix}, Fails("between 0 and 2, found axis=-1")},
      {"argsort", "", {"float64 1"}, Fails("only float32 is supported")},
      {"topk", "", {"(2,0)"}, Fails("")},
  });
}

// Short rows, long ones, a small k and a single row that threads share all go their own ways.
TEST(TopK, AgreesWithAStableSort) {
  const struct {
    uint32_t rows, length, k;
    bool ascend;
  } cases[] = {{3000, 10, 10, true},  {50, 96, 96, false},       {50, 97, 50, true},
               {40, 1000, 1, false},  {9, 5001, 70, true},       {3, 60, 2, false},
               {2, 3000, 300, false}, {1, 200001, 200001, false}};
  // The generator has its default seed, so each run gets the same data.
  std::mt19937 random;
  for (const auto& c : cases) {
    std::vector<double> data(c.rows * c.length), positions;
    // About one value in nine is NaN. The others are among 2001 values, so long rows have many
    // ties. The division is done in float, so the doubles sorted here are exactly the float32
    // values that the operator gets.
    for (double& x : data) x = random() % 9 == 0 ? NAN : (random() % 2001 - 1000.0f) / 7;
    // If there are several rows, the first has NaN everywhere but in its last element, so a single
    // number must pass all of them.
    std::fill_n(data.begin(), c.rows > 1 ? c.length - 1 : 0, NAN);
    for (const double* row = data.data(); positions.size() < c.rows * c.k; row += c.length) {
      std::vector<uint32_t> order(c.length);
      std::iota(order.begin(), order.end(), 0);
      std::stable_sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) {
        // A number goes before b unless b is at least as good. Comparisons with NaN are false, so
        // the negation puts numbers before NaN, while equal values give false both ways and stay
        // in order.
        return !std::isnan(row[a]) && !(c.ascend ? row[a] >= row[b] : row[a] <= row[b]);
      });
      positions.insert(positions.end(), order.begin(), order.begin() + c.k);
    }
    const Bound bound(Apply("topk", {zorbel::Symbol::CreateVariable("x")}, "",
                            {{"k", std::to_string(c.k)}, {"is_ascend", c.ascend ? "1" : "0"}}),
                      {{"x", MakeArray({c.rows, c.length}, data, vexil::kFloat32)}}, {kNullOp});
    bound.executor->Forward(false);
    EXPECT_TRUE(Read(bound.executor->outputs()[0]) == positions) << c.k << " of " << c.length;
  }
}

TEST(Sort, KeepsRowsApartBeyondWhatFloat32Counts) {
  // That makes 17000000 elements, more than 2^24 = 16777216, beyond which float32 no longer holds
  // every integer. A position in the whole array can therefore not be kept in a float32.
  constexpr uint32_t kRows = 1700000;
  std::vector<double> data(kRows * 10), sorted = data;
  for (size_t i = 0; i < data.size(); ++i) {
    // Since 7 and 10 have no common factor, row r holds each of r to r + 9 once, out of order. Row
    // 1 begins with 1 8 5 2. Neighbouring rows share values, but each must be sorted by itself.
    data[i] = i / 10 + i * 7 % 10;
    sorted[i] = i / 10 + i % 10;
  }
  const Bound bound(Apply("sort", {zorbel::Symbol::CreateVariable("x")}, ""),
                    {{"x", MakeArray({kRows, 10}, data, vexil::kFloat32)}}, {kNullOp});
  bound.executor->Forward(false);
  EXPECT_TRUE(Read(bound.executor->outputs()[0]) == sorted);
}

}  // namespace
}  // namespace quorvel
