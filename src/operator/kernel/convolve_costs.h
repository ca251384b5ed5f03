/*!
 * \file convolve_costs.h
 * \brief The numbers that decide how floats are convolved, and what they were measured by.
 *
 * A cost counts products, each as long as one of a filter that slides in a block. For four images
 * of 64x28x28 and kernels of 3x3, one core with AVX-512 takes so many milliseconds:
 *
 *     filters                      1     8    64   256
 *     results, sliding          0.10  0.20   1.1   4.5
 *     results, unfolded         0.28  0.82   2.8  10.4
 *     gradient, sliding               0.51   1.5   6.3
 *     gradient, unfolded              0.95   2.9  10.6
 *
 * The gradient is that of the weights. To measure either way, let CostOfSliding, or the cost in
 * ConvolveWeightGradient, be 0 or infinite. Other numbers change which way a layer takes, and so
 * the last bits of its results, but nothing else.
 */
#pragma once

#include <cstddef>

namespace quorvel {
namespace op {
namespace direct {

/*! \brief A product of a filter alone, which shares the cells that it loads with no other. */
constexpr double kAlone = 3;
/*! \brief A product of unfolded cells, and unfolding one, which is done once for all filters. */
constexpr double kMultiplying = 1.5, kUnfolding = 32;
/*! \brief For the gradient of the weights: a product that slides, and unfolding a cell. */
constexpr double kSlidingGradient = 1.5, kUnfoldingGradient = 64;
/*! \brief Summing up the lanes of its result takes as long as the products of so many vectors. */
constexpr size_t kSummingUp = 10;
/*!
 * \brief Moving a float, so that the images come last: 0.5 ns. That is 50 products of one core, but
 *  eight cores don't move much faster than one.
 */
constexpr double kMoving = 300;
/*! \brief Floats of the largest arrays that are worth it: those that several caches hold. */
constexpr size_t kMostMoved = 8 << 20;
/*! \brief Floats of a band, beside which weights and results fit into a core's caches. */
constexpr size_t kFirstCache = 4 << 10, kSecondCache = 96 << 10;
/*!
 * \brief Floats of the longest line that slides. Lines are never cut: of a long signal, each thread
 *  would copy all, and the gradient of a weight would add it up in one sum.
 */
constexpr ptrdiff_t kLongestLine = 1 << 18;

}  // namespace direct
}  // namespace op
}  // namespace quorvel
