/*
 * Checks functions found by name in the registry, then the arithmetic, clipping, sampling and
 * summing that NDArray offers directly. Call looks a function up, passes it operands, scalars and
 * an output, and returns that output. The arrays are small enough to follow by hand: Range fills
 * them with 0, 1, 2 and so on, MakeArray with given values, and Read copies them back. Several
 * tests use one array as both operand and output, where the order of reads and writes shows in the
 * result.
 */
#include "ndarray/ndarray_testing.h"
#include "testing.h"

namespace quorvel {
namespace {

using testing::ElementsAre;

/*! \brief Calls a registered function and returns what it makes of an output. */
NDArray Call(const char* name, std::vector<NDArray> inputs, std::vector<float> scalars = {},
             NDArray out = NDArray()) {
  const NDArrayFunctionReg* function = kestro::Registry<NDArrayFunctionReg>::Get()->Find(name);
  EXPECT_EQ(inputs.size(), function->num_use_vars);
  EXPECT_EQ(scalars.size(), function->num_scalars);
  std::vector<NDArray*> in;
  for (NDArray& input : inputs) in.push_back(&input);
  NDArray* outputs[] = {&out};
  // A function may make an output that was passed in empty. If it fails, the output has to be as
  // empty as before, and the error goes on to the caller, where EXPECT_ERROR looks for it.
  const bool was_none = out.is_none();
  try {
    function->body(in.data(), scalars.data(), outputs, 0, nullptr, nullptr);
  } catch (const kestro::Error&) {
    EXPECT_EQ(out.is_none(), was_none) << name << " made an output that has no result";
    throw;
  }
  return out;
}

TEST(NDArrayFunction, ComputesOnTheElementsOfRows) {
  const NDArray matrix = Range({2, 3});
  // Positions are cut to whole numbers, so 1.9 picks column 1 of row 0 and 2.0 picks column 2 of
  // row 1.
  const NDArray index = MakeArray({2}, {1.9f, 2.0f});
  const NDArray outside = MakeArray({2}, {-4.0f, 9.0f});
  EXPECT_THAT(Read(Call("choose_element_0index", {matrix, index})), ElementsAre(1, 5));
  // Choosing moves a position outside the row to its nearest end: -4 to column 0 and 9 to column
  // 2. Filling, below, leaves such rows as they are.
  EXPECT_THAT(Read(Call("choose_element_0index", {matrix, outside})), ElementsAre(0, 5));
  const NDArray values = MakeArray({2}, {-1.0f, -2.0f});
  EXPECT_THAT(Read(Call("fill_element_0index", {matrix, values, index})),
              ElementsAre(0, -1, 2, 3, 4, -2));
  EXPECT_THAT(Read(Call("fill_element_0index", {matrix, values, outside})),
              ElementsAre(0, 1, 2, 3, 4, 5));
  // The matrix is operand and output at once, so its old elements have to give way to zeros as
  // well as ones.
  EXPECT_THAT(Read(Call("_onehot_encode", {index, matrix}, {}, matrix)),
              ElementsAre(0, 1, 0, 0, 0, 1));
}

TEST(NDArrayFunction, ReadsOperandsBeforeItOverwritesThem) {
  const NDArray filled = Range({2, 2}), chosen = Range({2, 2});
  // Row 0, which is (0, 1), supplies the values. Its element 1 is overwritten with 0 first; were
  // the value for row 1 read only then, it would be 0 instead of 1.
  Call("fill_element_0index", {filled, filled.At(0), MakeArray({2}, {1.0f, 0.0f})}, {}, filled);
  EXPECT_THAT(Read(filled), ElementsAre(0, 0, 1, 3));
  // The chosen elements 1 and 2 go into row 1, where the 2 comes from. Writing the 1 before
  // reading that element would give 1 twice.
  Call("choose_element_0index", {chosen, MakeArray({2}, {1.0f, 0.0f})}, {}, chosen.At(1));
  EXPECT_THAT(Read(chosen), ElementsAre(0, 1, 1, 2));
}

TEST(NDArrayFunction, BroadcastsOneAxis) {
  const NDArray source = MakeArray({2, 1, 2}, {1.0f, 2.0f, 3.0f, 4.0f});
  // The scalars are the axis and its new size, which is cut from 2.9 to 2.
  const NDArray result = Call("_broadcast", {source}, {1, 2.9f});
  EXPECT_EQ(result.shape(), TShape({2, 2, 2}));
  EXPECT_THAT(Read(result), ElementsAre(1, 2, 1, 2, 3, 4, 3, 4));
}

TEST(NDArrayFunction, RefusesWrongOperandsBeforeItPushesAnything) {
  const NDArray matrix = Range({2, 3}), row = Range({1, 3}), index = Range({2});
  const NDArray wide = Range<double>({2, 3});
  // In the two cases that give `row` as the output, a size of 1 asks for the shape it already has,
  // so only the shared memory is wrong; a size of 2 fails on the shape.
  const struct {
    const char* function;
    std::vector<NDArray> inputs;
    std::vector<float> scalars;
    NDArray out;
    const char* error;
  } cases[] = {
      {"choose_element_0index", {matrix, Range({3})}, {}, {}, "index and matrix shape mismatch"},
      {"choose_element_0index", {wide, index}, {}, {}, "only support float32 as input/output"},
      {"choose_element_0index", {Range({2, 0}), index}, {}, {}, "no element to choose from"},
      {"choose_element_0index", {NDArray(), index}, {}, {}, "an operand is not initialized"},
      {"fill_element_0index", {wide, index, index}, {}, {}, "Expected: 1 v.s. given 0"},
      {"_onehot_encode", {matrix, matrix}, {}, {}, "OneHotEncode only support 1d index."},
      {"_onehot_encode", {index, wide}, {}, {}, "one_hot_encode only support float32"},
      {"_broadcast", {row}, {2, 3}, {}, "Broadcast dimension out of bound."},
      {"_broadcast", {row}, {1, 4}, {}, "Cannot broadcast a dimension that is not 1."},
      {"_broadcast", {row}, {0, -2}, {}, "negative size"},
      {"_broadcast", {row}, {0, 1}, row, "into its own memory"},
      {"_broadcast", {row}, {0, 2}, row, "invalid target shape: (1,3) should be: (2,3)"},
      {"_broadcast", {Range<double>({1, 3})}, {0, 2}, {}, "Expected: 1 v.s. given 0"},
      {"_set_value", {}, {1}, {}, "Set value target must not be empty"},
  };
  for (const auto& c : cases) {
    EXPECT_ERROR(Call(c.function, c.inputs, c.scalars, c.out), c.error) << c.function;
  }
}

TEST(NDArrayArithmetic, WorksInTheTypeOfTheArrays) {
  const NDArray a = MakeArray<int32_t>({3}, {7, -8, INT32_MIN});
  const NDArray b = MakeArray<int32_t>({3}, {2, 0, -1});
  // Division by zero gives 0, and INT32_MIN / -1, whose true result does not fit, gives INT32_MIN
  // again.
  EXPECT_THAT(Read<int32_t>(a / b), ElementsAre(3, 0, INT32_MIN));
  // The scalar becomes an integer first: 7 * 2 - 2 = 12. Doubling INT32_MIN wraps to 0, and 0 - -1
  // = 1.
  EXPECT_THAT(Read<int32_t>(a * 2.9f - b), ElementsAre(12, -16, 1));
  NDArray c = a.Copy(Context());
  c += c;
  c -= 1;
  EXPECT_THAT(Read<int32_t>(c), ElementsAre(13, -17, -1));
  c = 5;
  EXPECT_THAT(Read<int32_t>(c), ElementsAre(5, 5, 5));
  EXPECT_ERROR(a + Range({3}), "Only support input/output with the same data type");
  // Both have three elements, but the shapes themselves have to agree.
  EXPECT_ERROR(a + Range<int32_t>({3, 1}), "operands shape mismatch");
}

TEST(NDArrayArithmetic, Clips) {
  NDArray out;
  // The lower bound 1.9 is cut to 1 for integers, so 0 becomes 1 and not 2.
  ClipOp(Range<int32_t>({5}), 1.9f, 3, &out);
  EXPECT_THAT(Read<int32_t>(out), ElementsAre(1, 1, 2, 3, 3));
  ClipOp(out, 9, 2, &out);
  EXPECT_THAT(Read<int32_t>(out), testing::Each(2)) << "the upper bound has the last word";
  EXPECT_ERROR(ClipOp(Range({5}), 0, 1, &out), "with the same data type");
}

TEST(NDArraySamples, FollowTheSeed) {
  NDArray single = Range({2}), wide = Range<double>({2}), whole = Range<int32_t>({2});
  RandomSeed(0);
  // This has to be the first draw after the seed: 0.5488135 of the way from 10 to 20.
  SampleUniform(10, 20, &single);
  // With a deviation of 0 each sample is the mean, whatever is drawn.
  SampleGaussian(7, 0, &wide);
  EXPECT_FLOAT_EQ(Read(single)[0], 15.488135f);
  EXPECT_THAT(Read<double>(wide), ElementsAre(7, 7));
  EXPECT_ERROR(SampleUniform(0, 1, &whole), "Random only support float32 and float64");
}

TEST(ElementwiseSum, ReadsItsOutputAmongTheSources) {
  NDArray out = Range({2});
  // The second element is 1 + 1 + 20 + 1 + 1 = 24. A partial sum stored in `out` too early would
  // be counted again by the sources that follow.
  ElementwiseSum({Range({2}), out, MakeArray({2}, {10.0f, 20.0f}), out, out}, &out);
  EXPECT_THAT(Read(out), ElementsAre(10, 24));
  EXPECT_ERROR(ElementwiseSum({}, &out), "there is nothing to sum");
  EXPECT_ERROR(ElementwiseSum({Range({3})}, &out), "operands shape mismatch");
}

}  // namespace
}  // namespace quorvel
