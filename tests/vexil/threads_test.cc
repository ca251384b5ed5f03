/*
 * Checks that results do not depend on the number of threads, down to the last bit. One test
 * prints checksums of maps, reductions, products and softmax; the other starts this same program
 * again with different thread counts, runs just the printing test there and compares the printed
 * lines. The printing test is disabled by its name, so an ordinary run skips it.
 */
#include <gtest/gtest.h>
#include <stdio.h>
#include <vexil/blas.h>
#include <vexil/vexil.h>

#include <array>
#include <filesystem>
#include <string>
#include <vector>

// The library decides on its threads once, so the same computations run in processes of their own.

namespace {

// A shape of fixed rank that offers the ndim and indexing that Reduce works with.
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

// Takes in the raw bytes in order, so a change of one bit or two swapped values will normally
// alter the sum. The arithmetic wraps at 64 bits.
template <typename T>
uint64_t Checksum(const std::vector<T>& values) {
  uint64_t sum = 0;
  for (const T& value : values) {
    const auto* const bytes = reinterpret_cast<const unsigned char*>(&value);
    for (size_t i = 0; i < sizeof(T); ++i) sum = (sum ^ bytes[i]) * 1099511628211u;
  }
  return sum;
}

}  // namespace

TEST(Threads, DISABLED_PrintResults) {
  const Dims shape{{70, 130, 110}};
  const uint32_t size = 70 * 130 * 110;
  std::vector<float> in(size), out(size);
  // The product wraps at 32 bits and scatters the values. The shift leaves 24 bits, which a float
  // holds exactly, so the inputs lie in [0, 1).
  for (uint32_t i = 0; i < size; ++i) in[i] = (i * 2654435761u >> 8) * 0x1p-24f;
  vexil::Map<Tanh>(false, size, out.data(), in.data());
  printf("result %lx\n", Checksum(out));
  // Starts at 1 to leave out the case in which nothing is reduced.
  for (int mask = 1; mask < 8; ++mask) {
    Dims to = shape;
    for (int i = 0; i < 3; ++i) {
      if (mask >> i & 1) to[i] = 1;
    }
    std::vector<float> sums(to[0] * to[1] * to[2]);
    vexil::Reduce<vexil::red::sum, Tanh>(false, to, sums.data(), shape, in.data());
    printf("result %lx\n", Checksum(sums));
  }
  vexil::ParallelGemm(false, true, 700, 1000, 1000, in.data(), 1000, in.data(), 1000, false,
                      out.data(), 1000);
  // Overwrites the first 15 elements of the larger product, so one checksum covers both.
  vexil::ParallelGemm(true, false, 3, 5, 200000, in.data(), 3, in.data(), 5, false, out.data(), 5);
  printf("result %lx\n", Checksum(out));
  // 7000 * 143 is again 1001000, the full length of the arrays.
  const vexil::Tensor<vexil::cpu, 2> rows(out.data(), vexil::Shape2(7000, 143));
  vexil::Softmax(rows, vexil::Tensor<vexil::cpu, 2>(in.data(), rows.shape_));
  printf("result %lx\n", Checksum(out));
}

TEST(Threads, DoNotChangeResults) {
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  std::string expected;
  for (const char* threads : {"1", "2", "7"}) {
    // The variable is set for the child process alone.
    const std::string command = std::string("OMP_NUM_THREADS=") + threads + " " + program +
                                " --gtest_also_run_disabled_tests"
                                " --gtest_filter=Threads.DISABLED_PrintResults";
    FILE* const pipe = popen(command.c_str(), "r");
    std::string results;
    char line[256];
    while (fgets(line, sizeof(line), pipe) != nullptr) {
      // Other output of the test program, such as timings, differs from run to run and is dropped.
      if (std::string(line).rfind("result ", 0) == 0) results += line;
    }
    ASSERT_EQ(pclose(pipe), 0);
    // The run with one thread is the reference for the others.
    if (expected.empty()) expected = results;
    EXPECT_EQ(results, expected) << threads << " threads";
  }
  // If no run printed a result, the comparisons above would all succeed on empty strings.
  EXPECT_NE(expected, "");
}
