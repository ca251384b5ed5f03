/*!
 * \file draw.h
 * \brief The random numbers of the stages that change images. Which image gets which depends on
 *  every draw before, so a draw is made even where its range is 0.
 */
#pragma once

#include <random>

namespace quorvel::io {

/*! \brief From 0 to 1. */
inline float DrawFraction(std::mt19937* random) {
  return static_cast<float>((*random)()) * 0x1p-32f;
}

/*! \brief From -limit to limit. */
inline float DrawWithin(float limit, std::mt19937* random) {
  return DrawFraction(random) * limit * 2 - limit;
}

/*! \brief From `least` to `most`, both included. */
template <typename T>
T DrawInteger(T least, T most, std::mt19937* random) {
  return std::uniform_int_distribution<T>(least, most)(*random);
}

/*! \brief True half of the time. */
inline bool DrawCoin(std::mt19937* random) {
  const double low = static_cast<double>((*random)());
  const double high = static_cast<double>((*random)());
  return (low + high * 0x1p32) * 0x1p-64 < 0.5;
}

}  // namespace quorvel::io
