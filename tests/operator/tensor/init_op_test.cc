/*
 * Checks operators that create arrays without inputs: constants, ranges and random samples. Tables
 * compare whole outputs or error texts, and samplers become predictable through equal bounds or a
 * zero scale. The last test also calls the compute function directly, for which it must first
 * parse the attributes and request the resources itself.
 */
#include <quorvel/op_attr_types.h>
#include <zorbel/op.h>

#include "operator/check_operators.h"
#include "testing.h"

TEST(InitOp, FillsWithAConstant) {
  CheckOperators<float>({
      {"_zeros", "shape=(2,3)", {}, {"(2,3) 0"}},
      {"_zeros", "shape=(2,0) dtype=uint8", {}, {"uint8 (2,0)"}},
      {"_ones", "shape=(4,) dtype=int32", {}, {"int32 (4) 1"}},
      {"_ones", "dtype=0", {}, Fails("Invalid Input: '0', valid values")},
  });
}

TEST(InitOp, CountsFromStartToStop) {
  CheckOperators<float>({
      {"_arange", "start=5", {}, {"0 1 2 3 4"}},
      {"_arange", "start=2 stop=5", {}, {"2 3 4"}},
      {"_arange", "start=5 stop=0 step=-2", {}, {"5 3 1"}},
      {"_arange", "start=0 stop=3 repeat=2", {}, {"0 0 1 1 2 2"}},
      {"_arange", "start=0.1 stop=0.3 step=0.1", {}, {"0.1 0.2 0.3"}},
      {"_arange", "start=250 stop=258 dtype=uint8", {}, {"uint8 250 251 252 253 254 255 0 1"}},
      // Whole numbers stay exact above 2^24, fractions are those of single precision.
      {"_arange",
       "start=16777216 stop=16777220 dtype=int32",
       {},
       {"int32 16777216 16777217 16777218 16777219"}},
      {"_arange", "start=0 stop=8 step=0.7 dtype=int32", {}, {"int32 0 0 1 2 2 3 4 4 5 6 7 7"}},
  });
}

// The last range has 2^32 + 512 elements, a count that 32 bits would shorten to 512.
TEST(InitOp, RefusesRangesThatDoNotEnd) {
  CheckOperators<float>({
      {"_arange", "start=5 stop=2", {}, Fails("(start, stop, step) = (5,2,1)")},
      {"_arange", "start=2 stop=5 step=-1", {}, Fails("step)= (2,5,-1)")},
      {"_arange", "start=1 step=0", {}, Fails("does not support step=0")},
      {"_arange", "start=1 repeat=0", {}, Fails("only supports repeat > 0")},
      {"_arange", "start=0 stop=4294967808", {}, Fails("too long")},
  });
}

TEST(InitOp, SamplesByTheRequest) {
  CheckOperators<float>({
      {"uniform", "low=2 high=2 shape=(2,3)", {}, {"(2,3) 2"}},
      {"_sample_normal", "loc=5 scale=0 shape=(4,) dtype=float64", {}, {"float64 (4) 5"}},
      {"normal",
       "dtype=int32",
       {},
       Fails("{'None', 'float16', 'float32', 'float64'}, in operator")},
  });

  using namespace quorvel;
  const zorbel::Op* const op = zorbel::Op::Get("uniform");
  zorbel::NodeAttrs attrs;
  attrs.op = op;
  op->attr_parse_fn(&attrs);
  OpContext ctx;
  for (const ResourceRequest& request :
       zorbel::Op::GetAttr<FResourceRequest>("FResourceRequest")[op](attrs)) {
    ctx.requested.push_back(ResourceManager::Get()->Request(Context(), request));
  }
  const auto& compute = zorbel::Op::GetAttr<FCompute>("FCompute<cpu>")[op];
  std::vector<float> out(100, 10);
  const TBlob blob(out.data(), {100}, vexil::cpu::kDevMask, vexil::kFloat32);
  compute(attrs, ctx, {}, {kNullOp}, {blob});
  EXPECT_THAT(out, testing::Each(10));
  compute(attrs, ctx, {}, {kAddTo}, {blob});
  // A sample just below 1 can round up to 11 when it is added to 10, hence the closed upper bound.
  EXPECT_THAT(out, testing::Each(testing::AllOf(testing::Ge(10), testing::Le(11))));
}
