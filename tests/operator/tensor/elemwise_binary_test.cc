/*
 * Checks arithmetic on operands of equal shape and with a number. Besides the values it covers
 * what integers do when they overflow or are divided by 0, and which operands are refused. Two
 * tests go below or around the tables: one calls kernels directly with padded rows, the other
 * changes the locale of the process.
 */
#include <quorvel/op_attr_types.h>
#include <zorbel/op.h>

#include <clocale>
#include <cstdlib>

#include "operator/check_operators.h"
#include "testing.h"

TEST(ElemwiseBinary, ComputesInEveryType) {
  CheckOperatorsInAllTypes({
      {"elemwise_add", "", {"8 7 6", "2 3 4"}, {"10 10 10"}},
      {"_sub", "", {"8 7 6", "2 3 4"}, {"6 4 2"}},
      {"_mul", "", {"8 7 6", "2 3 4"}, {"16 21 24"}},
      {"_div", "", {"8 6 4", "2 3 4"}, {"4 2 1"}},
  });
}

// Dividing by 0 gives 0, and the lowest integer divided by -1 wraps to itself, since its positive
// counterpart does not fit.
TEST(ElemwiseBinary, WrapsIntegersAndDividesThemByZero) {
  CheckOperators<int32_t>({
      {"elemwise_add", "", {"2147483647", "1"}, {"-2147483648"}},
      {"_div", "", {"6 7 8 -2147483648", "3 0 2 -1"}, {"2 0 4 -2147483648"}},
  });
  CheckOperators<uint8_t>({
      {"_sub", "", {"3", "5"}, {"254"}},
      {"_div", "", {"7 7", "2 0"}, {"3 0"}},
  });
}

TEST(ElemwiseBinary, RefusesOperandsThatDiffer) {
  CheckOperators({
      {"elemwise_add", "", {"(2,3)", "(3,2)"}, Fails("1-th input: expected (2,3), got (3,2)")},
      {"elemwise_add", "", {"(0,3)", "(2,3)"}, Fails("")},
      {"_mul", "", {"float32 1", "float64 1"}, Fails("1-th input: expected 0, got 1")},
  });
}

TEST(ElemwiseBinary, RefusesRowsWithPadding) {
  // The padded rows take 2 * 4 elements, and the copy gets its own 6 behind them.
  float data[14] = {};
  const quorvel::TBlob padded = vexil::Tensor<vexil::cpu, 2>(data, vexil::Shape2(2, 3), 4, nullptr);
  // The dense view covers the same memory without the gaps.
  const quorvel::TBlob dense = padded.reshape({2, 3}), column(data, {2, 1}, 1, 0);
  const struct {
    const char* op;
    quorvel::Blobs inputs;
    quorvel::TBlob output;
  } cases[] = {{"elemwise_add", {dense, padded}, dense},
               {"elemwise_add", {dense, dense}, padded},
               {"broadcast_add", {padded, column}, dense},
               {"_copy", {padded}, quorvel::TBlob(data + 8, {2, 3}, 1, 0)},
               {"sum", {padded}, column}};
  for (const auto& c : cases) {
    zorbel::NodeAttrs attrs;
    attrs.op = zorbel::Op::Get(c.op);
    // Only the sum needs an axis, but all operators are given it.
    attrs.dict["axis"] = "1";
    if (attrs.op->attr_parse_fn) attrs.op->attr_parse_fn(&attrs);
    const auto& compute = zorbel::Op::GetAttr<quorvel::FCompute>("FCompute<cpu>")[attrs.op];
    // Calling the kernel directly lets the padded blobs reach it as they are.
    EXPECT_ERROR(compute(attrs, {}, c.inputs, {quorvel::kWriteTo}, {c.output}),
                 "TBlob.get_reshape: must be contiguous");
  }
}

TEST(ElemwiseBinary, ComputesWithANumber) {
  CheckOperatorsInAllTypes({
      {"_plus_scalar", "scalar=2", {"2 4 6"}, {"4 6 8"}},
      {"_minus_scalar", "scalar=2", {"2 4 6"}, {"0 2 4"}},
      {"_rminus_scalar", "scalar=7", {"2 4 6"}, {"5 3 1"}},
      {"_mul_scalar", "scalar=3", {"2 4 6"}, {"6 12 18"}},
      {"_div_scalar", "scalar=2", {"2 4 6"}, {"1 2 3"}},
      {"_rdiv_scalar", "scalar=12", {"2 4 6"}, {"6 3 2"}},
  });
}

TEST(ElemwiseBinary, ReadsTheNumberAlikeInEveryLocale) {
  const TempDir directory;
  // The locale is built in a temporary directory, as the system may not have one with decimal
  // commas.
  const std::string command = "localedef -i de_DE -f ISO-8859-1 " + directory / "commas";
  if (std::system(command.c_str()) != 0) GTEST_SKIP() << "no locale with decimal commas";
  const Environment environment("LOCPATH", directory / "");
  // The cases are made before the switch, so the operands are not built under the new locale.
  const std::vector<OperatorCase> cases = {{"_mul_scalar", "scalar=0.5", {"4"}, {"2"}}};
  ASSERT_NE(std::setlocale(LC_NUMERIC, "commas"), nullptr);
  // A reader that obeyed the locale would stop at the point in 0.5 and multiply by 0, giving 0
  // instead of 2.
  CheckOperators<float>(cases);
  // The locale belongs to the whole process, so later tests need it set back.
  std::setlocale(LC_NUMERIC, "C");
}
