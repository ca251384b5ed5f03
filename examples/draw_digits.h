/*! \file draw_digits.h
 *  \brief Draws digits as if by hand, to train on when there are no others. */
#pragma once

#include <string>

/*!
 * \brief Writes images of 28 x 28 pixels and their labels as a pair of MNIST files.
 *
 * Each digit is shifted, slanted, scaled, thickened and covered with noise at random.
 */
void DrawDigits(int count, unsigned seed, const std::string& images, const std::string& labels);
