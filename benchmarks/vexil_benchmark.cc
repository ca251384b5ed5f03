#include <benchmark/benchmark.h>
#include <vexil/vexil.h>

#include <vector>

// Each benchmark of the library comes with the plain loop that it is measured against.

namespace {

using vexil::cpu;
using vexil::Shape2;
using vexil::Tensor;
namespace op = vexil::op;

struct Tanh {
  template <typename T>
  static auto Map(T x) {
    return vexil::math::tanh(x);
  }
};

std::vector<float>& Array(int k) {
  static std::vector<float> arrays[3];
  if (arrays[k].empty()) arrays[k].assign(1 << 24, 0.5f);
  return arrays[k];
}

template <typename F>
void Plain(benchmark::State& state, F f) {
  const float *a = Array(0).data(), *b = Array(1).data();
  float* out = Array(2).data();
  const int64_t size = state.range(0);
  for (auto _ : state) {
    kestro::ParallelFor(size, 65536, [&](size_t begin, size_t end) {
      VEXIL_INDEPENDENT
      for (size_t i = begin; i < end; ++i) out[i] = f(a[i], b[i]);
    });
    benchmark::ClobberMemory();
  }
}
template <typename F>
void Library(benchmark::State& state, F f) {
  const float *a = Array(0).data(), *b = Array(1).data();
  float* out = Array(2).data();
  for (auto _ : state) f(state.range(0), out, a, b);
}

#define COMPARE(name, plain, library)                                                         \
  BENCHMARK_CAPTURE(Plain, name, [](float a, float b) { return plain; })                      \
      ->Arg(100)                                                                              \
      ->Arg(1 << 14)                                                                          \
      ->Arg(1 << 20)                                                                          \
      ->Arg(1 << 24)                                                                          \
      ->UseRealTime();                                                                        \
  BENCHMARK_CAPTURE(Library, name,                                                            \
                    [](size_t size, float* out, const float* a, const float* b) { library; }) \
      ->Arg(100)                                                                              \
      ->Arg(1 << 14)                                                                          \
      ->Arg(1 << 20)                                                                          \
      ->Arg(1 << 24)                                                                          \
      ->UseRealTime()

COMPARE(Copy, a, vexil::Map<op::identity>(false, size, out, a));
COMPARE(Add, a + b, vexil::Map<op::plus>(false, size, out, a, b));
COMPARE(Scale, a * 2.0f, vexil::Map<op::mul>(false, size, out, a, 2.0f));
COMPARE(Tanh, std::tanh(a), vexil::Map<Tanh>(false, size, out, a));

}  // namespace
