/*
 * Draws random handwritten-looking digits and stores them as a pair of MNIST files. For each image
 * a digit is chosen, its pen strokes are distorted, and each pixel is shaded by its distance to
 * the nearest stroke, with noise on top. Images and labels are written in step, so that entry i of
 * one file belongs to entry i of the other. All random numbers come from one generator, which
 * makes their order part of the result for a given seed.
 */
#include "draw_digits.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <fstream>
#include <random>
#include <stdexcept>
#include <vector>

namespace {

constexpr int kSize = 28;

struct Point {
  double x, y;
};
using Stroke = std::vector<Point>;

/*! \brief How the pen moves on a sheet of 10 x 10, from the upper left corner. */
const std::vector<Stroke> kDigits[10] = {
    {{{5, 0}, {8, 2}, {8.5, 5}, {8, 8}, {5, 10}, {2, 8}, {1.5, 5}, {2, 2}, {5, 0}}},
    {{{3, 2.5}, {5.5, 0}, {5.5, 10}}},
    {{{2, 2.5}, {3.5, 0.5}, {6.5, 0.5}, {8, 2.5}, {7, 5}, {2, 10}, {8.5, 10}}},
    {{{2, 1}, {5, 0}, {7.5, 1.5}, {7, 4}, {4.5, 4.8}, {7.5, 6}, {8, 8.5}, {5, 10}, {2, 9}}},
    {{{6, 0}, {1.5, 6.5}, {8.5, 6.5}}, {{6.5, 3.5}, {6.5, 10}}},
    {{{8, 0}, {3, 0}, {2.5, 4.5}, {5.5, 4}, {8, 6}, {7.5, 9}, {4.5, 10}, {2, 9}}},
    {{{7, 0.5}, {3.5, 3}, {2, 7}, {3.5, 9.8}, {6.5, 9.8}, {8, 7.5}, {6.5, 5.3}, {2.4, 6.6}}},
    {{{1.5, 0.5}, {8.5, 0.5}, {4.5, 10}}},
    {{{5, 4.7},
      {2.5, 3},
      {3, 0.8},
      {5, 0},
      {7, 0.8},
      {7.5, 3},
      {5, 4.7},
      {2, 7},
      {2.5, 9.2},
      {5, 10},
      {7.5, 9.2},
      {8, 7},
      {5, 4.7}}},
    {{{7.8, 3},
      {6.5, 5},
      {3.5, 5},
      {2, 3},
      {3, 0.8},
      {5.5, 0},
      {7.5, 1.2},
      {7.8, 3},
      {7, 7},
      {5.5, 10}}},
};

double DistanceToLine(Point p, Point a, Point b) {
  const double dx = b.x - a.x, dy = b.y - a.y;
  const double along = ((p.x - a.x) * dx + (p.y - a.y) * dy) / (dx * dx + dy * dy + 1e-9);
  const double t = std::min(1.0, std::max(0.0, along));
  return std::hypot(p.x - a.x - t * dx, p.y - a.y - t * dy);
}

void Draw(int digit, std::mt19937* random, uint8_t* pixels) {
  const auto between = [random](double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(*random);
  };
  const double width = between(1.0, 2.1), height = between(1.3, 2.2), slant = between(-0.5, 0.7);
  // The middle of the image is at 14; the digit is moved from there by up to 4 pixels across and 3
  // down or up.
  const double left = between(-4, 4) + kSize / 2, top = between(-3, 3) + kSize / 2;
  const double pen = between(0.5, 1.9);
  // A copy, because the points are moved below and kDigits has to stay as it is.
  std::vector<Stroke> strokes = kDigits[digit];
  for (Stroke& stroke : strokes) {
    for (Point& p : stroke) {
      // Subtracting 5 puts the middle of the sheet at the origin, so that scaling and slanting
      // leave the digit centred. Each point is also shifted a little on its own.
      const double x = p.x - 5 + between(-1, 1), y = p.y - 5 + between(-1, 1);
      // The slant moves points sideways in proportion to their height. As y is negative in the
      // upper half, a positive slant leans the top to the right.
      p = {left + width * (x - slant * y), top + height * y};
    }
  }
  for (int i = 0; i < kSize * kSize; ++i) {
    // Measures from the middle of the pixel, hence the 0.5.
    const Point p = {i % kSize + 0.5, i / kSize + 0.5};
    double distance = kSize;
    for (const Stroke& stroke : strokes) {
      for (size_t k = 1; k < stroke.size(); ++k) {
        distance = std::min(distance, DistanceToLine(p, stroke[k - 1], stroke[k]));
      }
    }
    // Full ink up to pen - 0.5, none from pen + 0.5 on, and a linear fade between them that
    // smooths the edges. With a pen of 1, a distance of 1 gives half the ink, 127.5.
    const double ink = 255 * std::min(1.0, std::max(0.0, pen + 0.5 - distance));
    // The noise also covers the background. The limit of 255 must come before the cast, since a
    // double that does not fit into a byte has no defined conversion.
    pixels[i] = static_cast<uint8_t>(std::min(255.0, ink + between(0, 100)));
  }
}

/*! \brief Opens an MNIST file and writes its head: numbers with the highest byte first. */
std::ofstream Begin(const std::string& path, const std::vector<uint32_t>& head) {
  std::ofstream file(path, std::ios::binary);
  for (uint32_t number : head) {
    // Shifting by 24, 16, 8 and 0 makes the order independent of the machine: 28 is written as the
    // bytes 0, 0, 0, 28.
    for (int shift = 24; shift >= 0; shift -= 8) file.put(static_cast<char>(number >> shift));
  }
  return file;
}

}  // namespace

void DrawDigits(int count, unsigned seed, const std::string& images, const std::string& labels) {
  std::mt19937 random(seed);
  std::ofstream image_file = Begin(images, {2051, static_cast<uint32_t>(count), kSize, kSize});
  std::ofstream label_file = Begin(labels, {2049, static_cast<uint32_t>(count)});
  for (int i = 0; i < count; ++i) {
    const int digit = static_cast<int>(random() % 10);
    uint8_t pixels[kSize * kSize];
    Draw(digit, &random, pixels);
    image_file.write(reinterpret_cast<const char*>(pixels), sizeof(pixels));
    label_file.put(static_cast<char>(digit));
  }
  // A stream keeps its error state, so this one check after flushing also catches files that could
  // not be opened and earlier writes that failed.
  if (!image_file.flush() || !label_file.flush())
    throw std::runtime_error("cannot write " + images);
}
