/*!
 * \file shuffle.h
 * \brief The one way in which data is shuffled.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <random>
#include <utility>
#include <vector>

namespace kestro {

/*!
 * \brief Permutes the items at random.
 *  A seed gives the same order everywhere, which the standard library's own shuffle does not
 * promise.
 */
template <typename T>
void Shuffle(std::vector<T>* items, std::mt19937* random) {
  for (size_t i = 1; i < items->size(); ++i) {
    const uint32_t range = static_cast<uint32_t>(i + 1);
    const uint32_t scaling = UINT32_MAX / range;
    uint32_t draw;
    do {
      draw = static_cast<uint32_t>((*random)());
    } while (draw >= range * scaling);
    std::swap((*items)[i], (*items)[draw / scaling]);
  }
}

}  // namespace kestro
