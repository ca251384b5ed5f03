// Where operators of two operands cut, wrap and overflow, and their gradients too, to the last bit.
#include <quorvel/op_attr_types.h>
#include <zorbel/node.h>
#include <zorbel/op.h>

#include <cmath>
#include <iomanip>

#include "operator/check_operators.h"
#include "testing.h"

namespace {

using namespace quorvel;

/*! \brief The inputs of a gradient are the output's gradient and the operands. */
struct Case {
  // The text is given to all operators as the attribute "scalar", also to those that take no
  // number.
  const char* op;
  const char* scalar;
  std::vector<Values> inputs, outputs;
};

// Runs the registered CPU kernel directly and compares without tolerance, so an expected NaN could
// not match.
template <typename T>
void CheckExactly(const std::vector<Case>& cases) {
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases.data() << ", " << c.op);
    zorbel::NodeAttrs attrs;
    attrs.op = zorbel::Op::Get(c.op);
    attrs.dict["scalar"] = c.scalar;
    if (attrs.op->attr_parse_fn) attrs.op->attr_parse_fn(&attrs);
    // Moving an inner vector as this one grows keeps its elements in place, so the pointers in the
    // blobs stay valid.
    std::vector<std::vector<T>> arrays;
    const auto blob = [&](const Values& values, std::vector<T> elements) {
      return TBlob(arrays.emplace_back(std::move(elements)).data(),
                   TShape(values.shape.begin(), values.shape.end()), vexil::cpu::kDevMask,
                   vexil::DataType<T>::kFlag);
    };
    Blobs inputs, outputs;
    // Outputs are made first, so that arrays[k] below belongs to output k. They begin as 77 to
    // show elements that the kernel leaves unwritten.
    for (const Values& v : c.outputs) outputs.push_back(blob(v, std::vector<T>(v.data.size(), 77)));
    for (const Values& v : c.inputs) inputs.push_back(blob(v, {v.data.begin(), v.data.end()}));
    zorbel::Op::GetAttr<FCompute>("FCompute<cpu>")[attrs.op](
        attrs, {}, inputs, Requests(outputs.size(), kWriteTo), outputs);
    for (size_t k = 0; k < outputs.size(); ++k) {
      for (size_t i = 0; i < arrays[k].size(); ++i) {
        const double actual = arrays[k][i], expected = c.outputs[k].data[i];
        // The sign is compared too because -0 == 0.
        ASSERT_TRUE(actual == expected && std::signbit(actual) == std::signbit(expected))
            << "output " << k << " has " << std::setprecision(17) << actual << " at " << i;
      }
    }
  }
}

TEST(BinaryArithmetic, CutsHalfPrecisionAfterEveryStep) {
  // Half precision has steps of 1/1024 above 1. Adding one and a half steps to 1 gives one step,
  // since the rest is cut off and not rounded. Squares overflow early: 256 * 256 is already
  // infinite, which makes a quotient by it 0. Sums are cut at each addition as well, so adding
  // 3000 ones stops at 2048, where 2049 cannot be held.
  CheckExactly<vexil::half_t>({
      {"_plus_scalar", "0.00146484375", {"1"}, {"1.0009765625"}},
      {"_rdiv_scalar", "3", {"5"}, {"0.599609375"}},
      {"_backward_rdiv_scalar", "1", {"1 1", "3 256"}, {"-0.111083984375 -0"}},
      {"_power", "", {"3 256", "0.5 2"}, {"1.7314453125 inf"}},
      {"_hypot", "", {"1 300", "2 0"}, {"2.234375 inf"}},
      {"_backward_hypot",
       "",
       {"1 1", "0.5 256", "0.25 1"},
       {"0.89404296875 0", "0.447021484375 0"}},
      {"_backward_broadcast_hypot",
       "",
       {"(10) 1", "3", "(10) 4"},
       {"5.98828125", "(10) 0.7998046875"}},
      {"_backward_broadcast_power",
       "",
       {"(4) 1.0009765625", "2", "(4) 1"},
       {"4", "(4) 1.38671875"}},
      {"_backward_broadcast_sub", "", {"(3,2,1000) 1"}, {"(3,1,1000) 2", "(2,1) -2048"}},
  });
}

TEST(BinaryArithmetic, KeepsTheLowBitsOfBytes) {
  // Results are taken modulo 256: 3 to the 6th is 729, which leaves 217, and the scalar 300
  // becomes 44 before it is compared. A square of 16 becomes 0, and dividing by 0 gives 0. For the
  // gradient of division, 7 / 4 and 5 / 4 are cut to 1 before the factor 3, so the sum is -6,
  // stored as 250.
  CheckExactly<uint8_t>({
      {"_plus_scalar", "-1", {"0 5"}, {"255 4"}},
      {"_rminus_scalar", "3", {"5"}, {"254"}},
      {"_backward_rdiv_scalar", "200", {"3 1 1", "2 16 0"}, {"106 0 0"}},
      {"_power", "", {"3 2 255 0", "6 8 255 0"}, {"217 0 0 1"}},
      {"_maximum_scalar", "300", {"200 10"}, {"200 44"}},
      {"_hypot", "", {"200 255", "200 255"}, {"26 104"}},
      {"smooth_l1", "16", {"5"}, {"0"}},
      {"_backward_broadcast_sub", "", {"200 100"}, {"200 100", "212"}},
      {"_backward_broadcast_div", "", {"3 3", "7 5", "2"}, {"0 0", "250"}},
      {"_backward_broadcast_hypot", "", {"(40) 7", "3", "(40) 0"}, {"24", "(40) 0"}},
  });
}

TEST(BinaryArithmetic, ComputesFunctionsOfIntegersInDoublePrecision) {
  // The scalar is cut to an integer first, so 0.5 becomes 0 and the quotient is 0. The operands
  // near 65535 show that squares do not wrap in 32 bits: 65535 squared would become -131071, and
  // the gradient 5 instead of 0. 16777217 is the first integer that a float cannot hold.
  CheckExactly<int32_t>({
      {"_mul_scalar", "2.7", {"3"}, {"6"}},
      {"_div_scalar", "0.5", {"3"}, {"0"}},
      {"broadcast_div",
       "",
       {"(2,1) 7 -2147483648", "-2 0 -1"},
       {"(2,3) -3 0 -7 1073741824 0 -2147483648"}},
      {"_backward_broadcast_div", "", {"5 5", "131071 7", "65535"}, {"0 0", "0"}},
      {"_backward_rdiv_scalar", "131071", {"5 5 1", "65535 65536 -100"}, {"0 0 -13"}},
      {"_power",
       "",
       {"16777217 3 2 -1 2", "1 19 -1 -1 31"},
       {"16777217 1162261467 0 -1 -2147483648"}},
      {"_power_scalar", "2", {"46340 46341"}, {"2147395600 -2147483648"}},
      {"_backward_power", "", {"1 1 1", "2 2 0", "3 -1 2"}, {"12 0 0", "5 0 0"}},
      {"_hypot", "", {"50000", "0"}, {"50000"}},
      {"_backward_hypot_scalar", "0", {"1 3", "50000 -5"}, {"1 -3"}},
      {"smooth_l1", "1", {"3 1 -3"}, {"2 0 2"}},
      {"_backward_smooth_l1", "1", {"2 2 2", "3 0 -3"}, {"2 0 -2"}},
  });
}

TEST(BinaryArithmetic, KeepsTheSignsOfZeros) {
  // On a tie the maximum is the right operand, which shows in the sign of its zero. A sum that
  // starts with 0 turns -0 into 0, while one that starts with its first element keeps -0. Without
  // repetition nothing is summed, so subtraction just negates 0 to -0.
  CheckExactly<float>({
      {"_power", "", {"-0 -0 -0 -inf", "3 2 -1 0.5"}, {"-0 0 -inf inf"}},
      {"_maximum", "", {"0 -0", "-0 0"}, {"-0 0"}},
      {"_backward_broadcast_mul", "", {"-0 -0", "1 1", "1"}, {"-0 -0", "-0"}},
      // Only the sums of addition and subtraction begin with 0.
      {"_backward_broadcast_add", "", {"-0 -0"}, {"0 0", "0"}},
      {"_backward_broadcast_sub", "", {"0 0"}, {"0 0", "0"}},
      {"_backward_broadcast_sub", "", {"0 0"}, {"0 0", "-0 -0"}},
  });
}

}  // namespace
