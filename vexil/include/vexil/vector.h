/*! \file vector.h
 *  \brief As many floats as a register holds, for kernels that compilers don't find by themselves.
 */
#pragma once

#ifdef __FMA__
#include <immintrin.h>
#endif

#include <cstddef>
#include <cstring>
#include <utility>

namespace vexil {
namespace vector {

#if defined(__AVX512F__) && defined(__FMA__)
constexpr size_t kLanes = 16, kRegisters = 32;
#elif defined(__FMA__)
constexpr size_t kLanes = 8, kRegisters = 16;
#else
constexpr size_t kLanes = 4, kRegisters = 16;
#endif

typedef float Floats __attribute__((vector_size(kLanes * sizeof(float))));

inline Floats Load(const float* from) {
  Floats values;
  std::memcpy(&values, from, sizeof(values));
  return values;
}
inline void Store(float* to, Floats values) { std::memcpy(to, &values, sizeof(values)); }
inline Floats Repeat(float value) { return value - Floats{}; }

// LoadFirst and StoreFirst touch only the memory of `count` lanes, up to all; the others read as 0.
// MultiplyAdd rounds once where the processor can, as the BLAS does.

#if defined(__AVX512F__) && defined(__FMA__)
inline Floats LoadFirst(const float* from, size_t count) {
  return _mm512_maskz_loadu_ps((1U << count) - 1, from);
}
inline void StoreFirst(float* to, Floats values, size_t count) {
  _mm512_mask_storeu_ps(to, (1U << count) - 1, values);
}
inline Floats MultiplyAdd(Floats a, Floats b, Floats c) { return _mm512_fmadd_ps(a, b, c); }
#else
inline Floats LoadFirst(const float* from, size_t count) {
  Floats values = {};
  std::memcpy(&values, from, count * sizeof(float));
  return values;
}
inline void StoreFirst(float* to, Floats values, size_t count) {
  std::memcpy(to, &values, count * sizeof(float));
}
inline Floats MultiplyAdd(Floats a, Floats b, Floats c) {
#ifdef __FMA__
  return _mm256_fmadd_ps(a, b, c);
#else
  return a * b + c;
#endif
}
#endif

/*! \brief The same values, which the compiler does not load anew for each use. */
inline Floats InRegister(Floats values) {
#ifdef __FMA__
  asm("" : "+v"(values));
#endif
  return values;
}

/*! \brief The sum of all lanes: each step adds the upper half of what is left to the lower one. */
template <size_t half, size_t... i>
float Sum(Floats values, std::index_sequence<i...> lanes) {
  values += __builtin_shufflevector(values, values, (i ^ half)...);
  if constexpr (half == 1) {
    return values[0];
  } else {
    return Sum<half / 2>(values, lanes);
  }
}
inline float Sum(Floats values) {
  return Sum<kLanes / 2>(values, std::make_index_sequence<kLanes>());
}

}  // namespace vector
}  // namespace vexil
