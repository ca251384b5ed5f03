/*
 * Checks the lookup of rows by take and Embedding, and the rows that one_hot makes from indices.
 * Lookups refuse an index outside the table, whereas one_hot accepts it and marks no column.
 */
#include "operator/check_operators.h"
#include "testing.h"

namespace {

constexpr char kTable[] = "(3,2) 1 2 3 4 5 6";
constexpr char kSizes[] = "input_dim=3 output_dim=2";

}  // namespace

TEST(Take, LooksUpRows) {
  // The output has the shape of the indices followed by that of a row, so (2,2) indices into (3,2)
  // give (2,2,2). Embedding has the indices first and the table second, which is why its gradient
  // is asked of input 1.
  CheckOperatorsInAllTypes({
      {"take", "", {kTable, "(2,2) 0 1 1 2"}, {"(2,2,2) 1 2 3 4 3 4 5 6"}, GradientOf({0})},
      {"take", "", {"(2,1,2) 1 2 3 4", "1"}, {"(1,1,2) 3 4"}, GradientOf({0})},
      {"Embedding", kSizes, {"(1,3) 2 0 2", kTable}, {"(1,3,2) 5 6 1 2 5 6"}, GradientOf({1})},
  });
  // Indices are cut towards zero: 2.9 names row 2 and -0.5 names row 0.
  CheckOperators({{"take", "", {kTable, "2.9 -0.5"}, {"(2,2) 5 6 1 2"}, GradientOf({0})}});
  // Row 200 fits into uint8 but would be -56 as a signed byte, so the index must be read as
  // unsigned.
  Values table("(300,1) 0");
  table.data[200] = 7;
  CheckOperators<uint8_t>({{"take", "", {table, "200"}, {"(1,1) 7"}}});
}

TEST(Take, RefusesWhatNamesNoRow) {
  // 4294967297 is 2^32 + 1, which would name row 1 if it were cut to 32 bits. A float could not
  // hold it exactly, but a double does.
  CheckOperators<double>({
      {"take", "", {kTable, "0 3"}, Fails("take: index 3 is outside an array of 3 rows")},
      {"take", "", {kTable, "4294967297"}, Fails("index 4294967297 is outside")},
      {"take", "", {kTable, "nan"}, Fails("index nan is outside")},
      {"Embedding", kSizes, {"-1", kTable}, Fails("Embedding: index -1 is outside an array of 3")},
      {"Embedding", kSizes, {"0", "(3,3)"}, Fails("Provided=(3,3), inferred shape=(3,2)")},
      {"take", "", {"1 2", "0"}, Fails("at least 2. 1 dimensional input is given instead")},
      {"take", "", {kTable, "int32 0"}, Fails("uniform type. Expected 4 v.s. given 1")},
      {"take", "axis=1", {kTable, "0"}, Fails("Axis other than 0 currently not supported.")},
      {"take", "mode=clip", {kTable, "0"}, Fails("Mode other than raise currently not supported.")},
  });
}

TEST(OneHot, MarksTheNamedColumns) {
  // The indices 3 and -1 lie outside three columns, so their rows hold only the off value. In
  // uint8, 300 becomes 44 and -1 becomes 255.
  CheckOperators<float>({
      {"one_hot", "depth=3", {"int32 1 3 -1 2"}, {"(4,3) 0 1 0 0 0 0 0 0 0 0 0 1"}},
      {"one_hot",
       "depth=2 on_value=300 off_value=-1 dtype=uint8",
       {"int32 (2,1) 1 0"},
       {"uint8 (2,1,2) 255 44 44 255"}},
      {"one_hot", "depth=2 off_value=0.1 dtype=float64", {"int32 0"}, {"float64 (1,2) 1 0.1"}},
      {"one_hot", "depth=0", {"int32 0"}, {"(1,0)"}},
      {"one_hot", "depth=-1", {"int32 0"}, Fails("depth, must be a non-negative integer")},
      {"one_hot", "depth=2", {"0"}, Fails("Type inconsistent, Provided=0, inferred type=4")},
  });
}
