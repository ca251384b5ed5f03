// The loops of the library beside plain loops over the same memory. Both cut the work into pieces
// for all threads, so that what differs is the loops themselves.
#include <benchmark/benchmark.h>
#include <vexil/blas.h>
#include <vexil/vexil.h>

#include <functional>
#include <ostream>
#include <string>
#include <vector>

namespace {

using vexil::cpu;
using vexil::Shape2;
using vexil::Tensor;
namespace op = vexil::op;
namespace red = vexil::red;

// Calls the library's own function, while the plain loop beside it calls std::exp, so the two
// sides may differ in the function as well as in the loop.
struct Exp {
  template <typename T>
  static auto Map(T x) {
    return vexil::math::exp(x);
  }
};
struct Tanh {
  template <typename T>
  static auto Map(T x) {
    return vexil::math::tanh(x);
  }
};

// A shape made of a plain vector: ndim, indexing and printing are added or inherited for use with
// Reduce.
struct Dims : public std::vector<uint32_t> {
  using vector::vector;
  int ndim() const { return size(); }
};
std::ostream& operator<<(std::ostream& os, const Dims& dims) {
  return os << dims[0] << 'x' << dims[1];
}

constexpr size_t kLarge = 1 << 24;

/*! \brief One of three large arrays that all benchmarks share. */
float* Array(int i) {
  // Local to the function, so that the arrays exist as soon as the initialiser of registered asks
  // for them, before main. Each is filled once and never resized, which keeps the pointers handed
  // out valid.
  static std::vector<float> arrays[3];
  if (arrays[i].empty()) arrays[i].assign(kLarge, 0.5f);
  return arrays[i].data();
}

void Compare(const std::string& name, const std::function<void()>& plain,
             const std::function<void()>& library) {
  const auto add = [&](const std::string& kind, const std::function<void()>& run) {
    // Captures run by value, because the benchmark is run long after Compare has returned.
    benchmark::RegisterBenchmark((name + kind).c_str(), [run](benchmark::State& state) {
      for (auto _ : state) run();
    })->UseRealTime();
  };
  add("/plain", plain);
  add("/vexil", library);
}

/*! \brief A functor of one or two elements beside the same written out. */
template <typename OP, typename F, typename... In>
void CompareMap(const std::string& name, F f, In... in) {
  // 100 and 65,536 elements fit into one piece of the plain loop, while 2^24 give 128 pieces.
  for (size_t size : {size_t{100}, size_t{1} << 16, kLarge}) {
    // Copies the pointers and the functor, since the closure outlives this call. Array 2 takes the
    // output, so it must not be among the inputs.
    const auto plain = [=] {
      float* const out = Array(2);
      kestro::ParallelFor(size, 1 << 17, [&](size_t begin, size_t end) {
        VEXIL_INDEPENDENT
        for (size_t i = begin; i < end; ++i) out[i] = f(in[i]...);
      });
    };
    Compare(name + "/" + std::to_string(size), plain,
            [=] { vexil::Map<OP>(false, size, Array(2), in...); });
  }
}

void CompareSums(uint32_t rows, uint32_t columns) {
  const Dims shape = {rows, columns};
  const std::string name = std::to_string(rows) + "x" + std::to_string(columns);
  const float* const in = Array(0);
  float* const out = Array(2);
  const auto row_sums = [=] {
    // Aims at about 2^17 elements to a piece: 4096 columns give 32 + 1 = 33 rows. The + 1 keeps
    // the grain above zero for very long rows.
    kestro::ParallelFor(rows, (1 << 17) / columns + 1, [&](size_t row, size_t end) {
      for (; row < end; ++row) {
        const float* const values = in + row * columns;
        // Sixteen separate sums allow vector instructions without asking the compiler to reorder
        // one chain of additions.
        float sums[16] = {};
        size_t i = 0;
        for (; i + 16 <= columns; i += 16) {
          for (size_t k = 0; k < 16; ++k) sums[k] += values[i + k];
        }
        // The rest of a row that does not fill 16: of 100 columns, 96 go through the blocks and 4
        // end up here.
        for (; i < columns; ++i) sums[0] += values[i];
        for (size_t k = 1; k < 16; ++k) sums[0] += sums[k];
        out[row] = sums[0];
      }
    });
  };
  // Rows of different pieces add to the same columns, so each of the 32 parts sums into its own
  // stretch, and these are joined on one thread afterwards.
  const auto column_sums = [=] {
    constexpr size_t kParts = 32;
    std::vector<float> sums(kParts * columns);
    kestro::ParallelFor(kParts, 1, [&](size_t part, size_t end) {
      for (; part < end; ++part) {
        float* const sum = &sums[part * columns];
        // Multiplying before dividing spreads the remainder, and each part begins where the last
        // one ended. Of 167,772 rows, the first part takes 0 to 5241 and the second goes on from
        // 5242.
        for (size_t row = rows * part / kParts; row < rows * (part + 1) / kParts; ++row) {
          VEXIL_INDEPENDENT
          for (size_t i = 0; i < columns; ++i) sum[i] += in[row * columns + i];
        }
      }
    });
    // The output still holds the sums of the previous run and has to be cleared before the parts
    // are added.
    std::fill_n(out, columns, 0.0f);
    for (size_t i = 0; i < sums.size(); ++i) out[i % columns] += sums[i];
  };
  Compare("RowSums/" + name, row_sums, [=] {
    vexil::Reduce<red::sum>(false, Dims{rows, 1}, out, shape, in);
  });
  Compare("ColumnSums/" + name, column_sums, [=] {
    vexil::Reduce<red::sum>(false, Dims{1, columns}, out, shape, in);
  });
}

/*! \brief Square matrices: one call for small ones, 8 x 4 blocks on all threads for large ones. */
void CompareProduct(int size) {
  const float *const a = Array(0), *const b = Array(1);
  float* const c = Array(2);
  // A size of 2048 gives 32 blocks of 256 rows and 512 columns. Sizes from 256 on must be
  // divisible by 8, or some rows would be left out.
  const int down = size < 256 ? 1 : 8, across = size < 256 ? 1 : 4;
  const auto plain = [=] {
    const int height = size / down, width = size / across;
    kestro::ParallelFor(down * across, 1, [&](size_t block, size_t end) {
      for (; block < end; ++block) {
        // Blocks are numbered row by row: block 6 is in row 1 and column 2 of the blocks, so it
        // starts at row 256 and column 1024.
        const size_t row = block / across * height, column = block % across * width;
        // Each block multiplies whole rows of a by whole columns of b, so it is final in one call
        // and no two blocks write to the same place. The factor 0 makes the call overwrite c.
        cblas_sgemm(CblasRowMajor, CblasNoTrans, CblasNoTrans, height, width, size, 1,
                    a + row * size, size, b + column, size, 0, c + row * size + column, size);
      }
    });
  };
  Compare("Product/" + std::to_string(size), plain, [=] {
    vexil::ParallelGemm(false, false, size, size, size, a, size, b, size, false, c, size);
  });
}

// Exists only to run the lambda during static initialisation, so that the benchmarks are
// registered before main looks for them.
const bool registered = [] {
  const float *const a = Array(0), *const b = Array(1);
  CompareMap<op::identity>(
      "Copy", [](float x) { return x; }, a);
  CompareMap<op::plus>(
      "Add", [](float x, float y) { return x + y; }, a, b);
  CompareMap<Exp>(
      "Exp", [](float x) { return std::exp(x); }, a);
  CompareMap<Tanh>(
      "Tanh", [](float x) { return std::tanh(x); }, a);
  // An expression takes the same time in every shape.
  for (uint32_t columns : {1, 100, 4096}) {
    // The division rounds down: 100 columns give 167,772 rows, 16 elements short of the whole
    // array.
    const vexil::Shape<2> shape = Shape2(kLarge / columns, columns);
    const Tensor<cpu, 2> in(Array(0), shape), out(Array(2), shape);
    const auto plain = [=] {
      kestro::ParallelFor(shape.Size(), 1 << 17, [&](size_t begin, size_t end) {
        VEXIL_INDEPENDENT
        for (size_t i = begin; i < end; ++i) out.dptr_[i] = in.dptr_[i] * 2;
      });
    };
    Compare("Scale/" + std::to_string(shape[0]) + "x" + std::to_string(columns), plain,
            [=] { out = in * 2; });
  }
  for (uint32_t columns : {10, 100, 4096, 1 << 16}) CompareSums(kLarge / columns, columns);
  for (int size : {32, 128, 2048}) CompareProduct(size);
  return true;
}();

}  // namespace
