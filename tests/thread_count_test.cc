/*
 * Checks that numeric loops and operators give the same bits with any of several thread counts.
 * Two disabled tests compute and print checksums as lines that begin with "result". The enabled
 * test starts this program again for each count, lets only those two run, and compares the lines
 * they print.
 */
#include <gtest/gtest.h>
#include <stdio.h>
#include <vexil/blas.h>
#include <vexil/vexil.h>

#include <array>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "executor/bind.h"

// The library decides on its threads once, so the same computations run in processes of their own.

namespace {

// A shape with no more than an array and ndim, used here for the loops of vexil in place of its
// own shapes.
struct Dims : public std::array<uint32_t, 3> {
  int ndim() const { return 3; }
};
std::ostream& operator<<(std::ostream& os, const Dims& dims) { return os << dims[0]; }

struct Tanh {
  template <typename T>
  static auto Map(T x) {
    return vexil::math::tanh(x);
  }
};

// Takes in the values byte by byte, so a change in the last bit, in the sign of a zero or in the
// order of the values changes the steps of the sum.
template <typename T>
uint64_t Checksum(const std::vector<T>& values) {
  uint64_t sum = 0;
  for (const T& value : values) {
    const auto* const bytes = reinterpret_cast<const unsigned char*>(&value);
    for (size_t i = 0; i < sizeof(T); ++i) sum = (sum ^ bytes[i]) * 1099511628211u;
  }
  return sum;
}

/*! \brief Different fractions, whose sums depend on the order. */
std::vector<double> Fractions(uint32_t size) {
  std::vector<double> values(size);
  // The product wraps at 32 bits and the shift leaves 24 of them, so the values lie in [0, 1) and
  // are exact in float32 too. For i = 1 this is 10368889 / 2^24, about 0.618.
  for (uint32_t i = 0; i < size; ++i) values[i] = (i * 2654435761u >> 8) * 0x1p-24;
  return values;
}

}  // namespace

// The prefix DISABLED_ keeps this test out of normal runs, where its output would be checked by
// nobody.
TEST(Threads, DISABLED_PrintResultsOfLoops) {
  const Dims shape{{70, 130, 110}};
  const uint32_t size = 70 * 130 * 110;
  const std::vector<double> fractions = Fractions(size);
  std::vector<float> in(fractions.begin(), fractions.end()), out(size);
  vexil::Map<Tanh>(false, size, out.data(), in.data());
  printf("result %lx\n", Checksum(out));
  // Each mask names a set of axes to sum over, from one axis to all three. Mask 5 has bits 0 and 2
  // and reduces (70,130,110) to (1,130,1).
  for (int mask = 1; mask < 8; ++mask) {
    Dims to = shape;
    for (int i = 0; i < 3; ++i) {
      if (mask >> i & 1) to[i] = 1;
    }
    std::vector<float> sums(to[0] * to[1] * to[2]);
    vexil::Reduce<vexil::red::sum, Tanh>(false, to, sums.data(), shape, in.data());
    printf("result %lx\n", Checksum(sums));
  }
  // Both factors are read from the same array, which must have at least 1000 * 1000 elements; it
  // has 1001000.
  vexil::ParallelGemm(false, true, 700, 1000, 1000, in.data(), 1000, in.data(), 1000, false,
                      out.data(), 1000);
  // A long inner dimension with a result of only 3 by 5. It overwrites the first 15 elements of
  // the product before, so the checksum covers both.
  vexil::ParallelGemm(true, false, 3, 5, 200000, in.data(), 3, in.data(), 5, false, out.data(), 5);
  printf("result %lx\n", Checksum(out));
  // 7000 * 143 is 1001000, so the rows cover the whole array.
  const vexil::Tensor<vexil::cpu, 2> rows(out.data(), vexil::Shape2(7000, 143));
  vexil::Softmax(rows, vexil::Tensor<vexil::cpu, 2>(in.data(), rows.shape_));
  printf("result %lx\n", Checksum(out));
  std::vector<float> index(3000);
  // Fractions below 1 become indices below 1000, one of the rows of the target. As 3000 indices
  // share 1000 rows, some rows get several additions, whose order matters to the rounding.
  for (size_t i = 0; i < index.size(); ++i) index[i] = 1000 * in[i];
  vexil::AddTakeGrad(vexil::Tensor<vexil::cpu, 2>(out.data(), vexil::Shape2(1000, 64)),
                     vexil::Tensor<vexil::cpu, 1>(index.data(), vexil::Shape1(3000)),
                     vexil::Tensor<vexil::cpu, 2>(in.data(), vexil::Shape2(3000, 64)));
  printf("result %lx\n", Checksum(out));
}

// Those that cut their work by the number of threads.
TEST(Threads, DISABLED_PrintResultsOfOperators) {
  using namespace quorvel;
  const struct {
    const char* op;
    zorbel::Symbol::Dict params;
    std::map<std::string, TShape> shapes;
  } cases[] = {
      {"Convolution", {{"kernel", "(3,3)"}, {"num_filter", "32"}}, {{"x_data", {2, 16, 40, 40}}}},
      // Its channels don't fit into the cache at once.
      {"Convolution",
       {{"kernel", "(9,3)"}, {"stride", "(2,2)"}, {"num_filter", "4"}},
       {{"x_data", {1, 400, 16, 80}}}},
      {"Convolution",
       {{"kernel", "(2,3,3)"}, {"num_filter", "8"}},
       {{"x_data", {2, 4, 8, 20, 20}}}},
      {"Deconvolution", {{"kernel", "(4,4)"}, {"num_filter", "8"}}, {{"x_data", {2, 16, 20, 20}}}},
      {"BilinearSampler", {}, {{"x_data", {1, 2, 80, 90}}, {"x_grid", {1, 2, 60, 70}}}},
  };
  for (const auto& c : cases) {
    Bound::Arrays inputs;
    for (const auto& [name, shape] : c.shapes)
      inputs[name] = MakeArray(shape, {0}, vexil::kFloat32);
    const Bound bound(Apply(c.op, {}, "x", c.params), inputs);
    // Replaces the zeros given at binding, and fills the weights as well, since bound.inputs holds
    // them too.
    for (const auto& [name, input] : bound.inputs) Write(input, Fractions(input.shape().Size()));
    // Runs in training mode, as Backward follows.
    bound.executor->Forward(true);
    const NDArray& output = bound.executor->outputs()[0];
    bound.executor->Backward(
        {MakeArray(output.shape(), Fractions(output.shape().Size()), vexil::kFloat32)});
    printf("result %s %lx\n", c.op, Checksum(Read(output)));
    for (const auto& [name, gradient] : bound.gradients) {
      printf("result %s %s %lx\n", c.op, name.c_str(), Checksum(Read(gradient)));
    }
  }
}

TEST(Threads, DoNotChangeResults) {
  // The link leads to the running program itself, so this test needs Linux.
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  std::string expected;
  for (const char* threads : {"1", "2", "7"}) {
    // The setting before the program applies only to the new process. The filter matches the two
    // disabled tests but not this one, which would otherwise start itself again without end.
    const std::string command = std::string("OMP_NUM_THREADS=") + threads + " " + program +
                                " --gtest_also_run_disabled_tests"
                                " --gtest_filter=Threads.DISABLED_PrintResults*";
    FILE* const pipe = popen(command.c_str(), "r");
    std::string results;
    char line[256];
    while (fgets(line, sizeof(line), pipe) != nullptr) {
      // The other lines come from the test framework and contain running times, which differ
      // between runs.
      if (std::string(line).rfind("result ", 0) == 0) results += line;
    }
    // A process that crashed or failed a test has a status other than 0, and its lines would not
    // be worth comparing.
    ASSERT_EQ(pclose(pipe), 0);
    // The run with one thread comes first and is the measure for the others.
    if (expected.empty()) expected = results;
    EXPECT_EQ(results, expected) << threads << " threads";
  }
  // If no run printed a result, the comparisons above would all be between empty strings and pass.
  EXPECT_NE(expected, "");
}
