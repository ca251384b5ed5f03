/*! \file half.h
 *  \brief The 16-bit floating-point type `half_t`. */
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>
#include <ostream>
#include <type_traits>

namespace vexil {
namespace half {

/*!
 * \brief The half-precision bits of a float, truncated toward zero.
 *
 * Finite magnitudes above 65504 become infinite. Free of branches, so that loops over it vectorise.
 */
inline uint16_t FloatToHalfBits(float value) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof(bits));
  const uint32_t magnitude = bits & 0x7FFFFFFFu;
  // The exponent biases of the two types are 127 and 15. Finite magnitudes above 65504 rise to
  // infinity, and a NaN keeps its upper ten fraction bits or, if they are zero, gets a 1.
  const uint32_t infinity = 0x3FC00u + (magnitude > 0x7F800000u ? 1u : 0u);
  const uint32_t large = std::max(magnitude >> 13, infinity) - (224u << 10);
  const uint32_t normal = (magnitude >> 13) - (112u << 10);
  // Magnitudes below 2^-14 are multiples of 2^-24. Larger ones must not overflow this conversion.
  const bool is_small = magnitude < 0x38800000u;
  float small;
  const uint32_t small_bits = is_small ? magnitude : 0u;
  std::memcpy(&small, &small_bits, sizeof(small));
  const uint32_t subnormal = static_cast<uint32_t>(static_cast<int32_t>(small * 0x1p24f));
  const uint32_t rest = magnitude > 0x477FE000u ? large : normal;
  return static_cast<uint16_t>((bits >> 16 & 0x8000u) | (is_small ? subnormal : rest));
}

/*! \brief The float with the value of the given half-precision bits; always exact. */
inline float HalfBitsToFloat(uint16_t half) {
  const uint32_t magnitude = half & 0x7FFFu;
  const float small = static_cast<float>(static_cast<int32_t>(magnitude)) * 0x1p-24f;
  uint32_t subnormal;
  std::memcpy(&subnormal, &small, sizeof(subnormal));
  const uint32_t bias = magnitude >= 0x7C00u ? 224u << 23 : 112u << 23;
  const uint32_t bits =
      (half & 0x8000u) << 16 | (magnitude < 0x400u ? subnormal : (magnitude << 13) + bias);
  float value;
  std::memcpy(&value, &bits, sizeof(value));
  return value;
}

/*!
 * \brief An IEEE 754 binary16 number.
 *
 * Arithmetic between two of them runs in float and narrows after every operation. Mixed with
 * another type it behaves like a float.
 */
struct half_t {
  uint16_t half_;

  half_t() = default;
  template <typename T, typename = std::enable_if_t<std::is_arithmetic_v<T>>>
  half_t(T value)
      : half_(FloatToHalfBits(static_cast<float>(value))) {}  // NOLINT(runtime/explicit)
  operator float() const { return HalfBitsToFloat(half_); }

  static half_t FromBits(uint16_t bits) {
    half_t result;
    result.half_ = bits;
    return result;
  }

  half_t operator+() const { return *this; }
  half_t operator-() const { return FromBits(half_ ^ 0x8000u); }
  half_t& operator+=(half_t other) { return *this = float(*this) + float(other); }
  half_t& operator-=(half_t other) { return *this = float(*this) - float(other); }
  half_t& operator*=(half_t other) { return *this = float(*this) * float(other); }
  half_t& operator/=(half_t other) { return *this = float(*this) / float(other); }
};

// Templates, so that a half_t beside another number does not drag that one to half precision.
template <typename T>
using EnableIfHalf = std::enable_if_t<std::is_same_v<T, half_t>, half_t>;
template <typename T>
EnableIfHalf<T> operator+(T a, T b) {
  return float(a) + float(b);
}
template <typename T>
EnableIfHalf<T> operator-(T a, T b) {
  return float(a) - float(b);
}
template <typename T>
EnableIfHalf<T> operator*(T a, T b) {
  return float(a) * float(b);
}
template <typename T>
EnableIfHalf<T> operator/(T a, T b) {
  return float(a) / float(b);
}

inline std::ostream& operator<<(std::ostream& os, half_t value) { return os << float(value); }

}  // namespace half

using half::half_t;

}  // namespace vexil

namespace std {

template <>
class numeric_limits<vexil::half_t> : public numeric_limits<float> {
 public:
  static vexil::half_t min() { return vexil::half_t::FromBits(0x0400); }
  static vexil::half_t max() { return vexil::half_t::FromBits(0x7BFF); }
  static vexil::half_t lowest() { return vexil::half_t::FromBits(0xFBFF); }
  static vexil::half_t epsilon() { return vexil::half_t::FromBits(0x1400); }
  static vexil::half_t infinity() { return vexil::half_t::FromBits(0x7C00); }
  static vexil::half_t quiet_NaN() { return vexil::half_t::FromBits(0x7E00); }
};

}  // namespace std
