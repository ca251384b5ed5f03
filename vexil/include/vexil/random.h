/*! \file random.h
 *  \brief Random numbers: one sequence for each seed, whatever is drawn from it. */
#pragma once

#include <vexil/math.h>
#include <vexil/tensor.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace vexil {

/*!
 * \brief The 32-bit Mersenne Twister (MT19937), and samples made of its draws.
 *
 * The samples follow each other as the elements lie in the tensor, row after row. One operation at
 * a time may use a generator.
 */
class Random {
  /*! \brief A parameter that takes its type from the tensor. */
  template <typename DType>
  using Number = std::common_type_t<DType>;

 public:
  explicit Random(uint32_t seed) { Seed(seed); }

  /*! \brief Starts the sequence of a seed. */
  void Seed(uint32_t seed) {
    state_[0] = seed;
    for (uint32_t i = 1; i < kStateSize; ++i) {
      state_[i] = 1812433253u * (state_[i - 1] ^ (state_[i - 1] >> 30)) + i;
    }
    used_ = kStateSize;
  }

  /*! \brief Evenly distributed from a to b. */
  template <int N, typename DType>
  void SampleUniform(Tensor<cpu, N, DType>* dst, Number<DType> a = 0, Number<DType> b = 1) {
    ForEachPass(*dst, [&](DType* out, size_t size) { FillUniform(out, size, a, b); });
  }

  /*! \brief Normally distributed; nothing is drawn for a deviation of 0 or below. */
  template <int N, typename DType>
  void SampleGaussian(Tensor<cpu, N, DType>* dst, Number<DType> mu = 0, Number<DType> sigma = 1) {
    ForEachPass(*dst, [&](DType* out, size_t size) {
      if (sigma <= 0) {
        std::fill_n(out, size, mu);
      } else {
        FillGaussian(out, size, mu, sigma);
      }
    });
  }

  /*! \brief Samples from 0 up to, but never, 1. They stay valid until the next call. */
  template <int N>
  Tensor<cpu, N, float> uniform(const Shape<N>& shape) {
    const index_t size = ToDimension(shape.Size());
    // Large enough for most from the start, so that few calls take memory.
    if (buffer_.size(0) < size) buffer_.Resize(Shape1(std::max<index_t>(size, 1000000)));
    FillUniform(buffer_.dptr_, size, 0.0f, 1.0f);
    const float below_one = std::nextafter(1.0f, 0.0f);
    for (size_t i = 0; i < size; ++i) buffer_.dptr_[i] = std::min(buffer_.dptr_[i], below_one);
    return {buffer_.dptr_, shape};
  }

 private:
  static constexpr size_t kStateSize = 624;
  static constexpr size_t kShift = 397;

  /*! \brief Calls fill(first element, size) for each run of elements without gaps. */
  template <int N, typename DType, typename Fill>
  static void ForEachPass(const Tensor<cpu, N, DType>& dst, const Fill& fill) {
    if (dst.CheckContiguous()) {
      fill(dst.dptr_, dst.shape_.Size());
      return;
    }
    const Tensor<cpu, 2, DType> rows = dst.FlatTo2D();
    for (size_t row = 0; row < rows.size(0); ++row) {
      fill(rows.dptr_ + row * rows.stride_, rows.size(1));
    }
  }

  static uint32_t Twist(uint32_t high, uint32_t low, uint32_t shifted) {
    const uint32_t mixed = (high & 0x80000000u) | (low & 0x7fffffffu);
    return shifted ^ (mixed >> 1) ^ (-(low & 1u) & 0x9908b0dfu);
  }

  /*! \brief The next state. In three parts, which the compiler can compute a vector at a time. */
  void Advance() {
    constexpr size_t kRest = kStateSize - kShift;
    for (size_t i = 0; i < kRest; ++i) {
      state_[i] = Twist(state_[i], state_[i + 1], state_[i + kShift]);
    }
    for (size_t i = kRest; i < kStateSize - 1; ++i) {
      state_[i] = Twist(state_[i], state_[i + 1], state_[i - kRest]);
    }
    state_[kStateSize - 1] = Twist(state_[kStateSize - 1], state_[0], state_[kShift - 1]);
    used_ = 0;
  }

  /*! \brief Writes convert(draw) of the next draws. */
  template <typename T, typename Convert>
  void Draw(T* out, size_t size, const Convert& convert) {
    while (size != 0) {
      if (used_ == kStateSize) Advance();
      const size_t count = std::min(size, kStateSize - used_);
      const uint32_t* const state = state_ + used_;
      for (size_t i = 0; i < count; ++i) {
        uint32_t draw = state[i];
        draw ^= draw >> 11;
        draw ^= (draw << 7) & 0x9d2c5680u;
        draw ^= (draw << 15) & 0xefc60000u;
        out[i] = convert(draw ^ (draw >> 18));
      }
      used_ += count;
      out += count;
      size -= count;
    }
  }

  /*! \brief Numbers from 0 to 1: one draw for a float, two for a double. */
  void DrawUnits(float* out, size_t size) {
    Draw(out, size, [](uint32_t draw) { return static_cast<float>(draw) * 0x1p-32f; });
  }
  void DrawUnits(double* out, size_t size) {
    uint32_t draws[2 * kBlock];
    for (size_t begin = 0; begin < size; begin += kBlock) {
      const size_t count = std::min(kBlock, size - begin);
      Draw(draws, 2 * count, [](uint32_t draw) { return draw; });
      for (size_t i = 0; i < count; ++i) {
        out[begin + i] = (draws[2 * i] + draws[2 * i + 1] * 0x1p32) * 0x1p-64;
      }
    }
  }

  template <typename DType>
  void FillUniform(DType* out, size_t size, DType a, DType b) {
    DrawUnits(out, size);
    const DType range = b - a;
    for (size_t i = 0; i < size; ++i) out[i] = a + range * out[i];
  }

  /*! \brief The polar method of Marsaglia. Each pair of draws inside the circle gives two samples;
   *  the second one is dropped if nothing is left to fill. */
  template <typename DType>
  void FillGaussian(DType* out, size_t size, DType mu, DType sigma) {
    DType x[kBlock], y[kBlock], r2[kBlock];
    while (size != 0) {
      // As many pairs as are still needed at least, so that no draw is lost to later samples.
      const size_t pairs = std::min(kBlock, (size + 1) / 2);
      DType units[2 * kBlock];
      DrawUnits(units, 2 * pairs);
      size_t kept = 0;
      for (size_t i = 0; i < pairs; ++i) {
        x[kept] = 2 * units[2 * i] - 1;
        y[kept] = 2 * units[2 * i + 1] - 1;
        r2[kept] = x[kept] * x[kept] + y[kept] * y[kept];
        kept += !(r2[kept] > 1 || r2[kept] == 0);
      }
      for (size_t i = 0; i < kept; ++i) r2[i] = math::sqrt(-2 * math::log(r2[i]) / r2[i]);
      const size_t count = std::min(size, 2 * kept);
      for (size_t i = 0; i < count; ++i) {
        out[i] = mu + (i % 2 == 0 ? y[i / 2] : x[i / 2]) * r2[i / 2] * sigma;
      }
      out += count;
      size -= count;
    }
  }

  static constexpr size_t kBlock = 512;

  uint32_t state_[kStateSize];
  /*! \brief Words of the state that have been drawn. */
  size_t used_;
  TensorContainer<cpu, 1, float> buffer_;
};

}  // namespace vexil
