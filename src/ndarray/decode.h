/*! \file decode.h
 *  \brief The use of OpenCV, and image files in memory: their pixels, and what their headers tell
 *  without decoding. */
#pragma once

#include <cstddef>
#include <cstdint>
#include <opencv2/core.hpp>
#include <optional>
#include <shared_mutex>
#include <string>

namespace quorvel {

/*!
 * \brief Held by whoever uses OpenCV, whose static objects go when the process exits. Fails from
 *  then on.
 */
class OpenCVInUse {
 public:
  OpenCVInUse();

 private:
  std::shared_lock<std::shared_mutex> lock_;
};

/*! \brief The most pixels that OpenCV decodes, and so the most that we make of an image. */
constexpr int64_t kMaxPixels = int64_t{1} << 30;

/*!
 * \brief The pixels of an image file as bytes, colours in the order blue, green, red; an empty
 *  matrix if there are none. Of a JPEG file that is cut, they are what it still has.
 *
 * Of 16-bit samples the high bytes count. A photograph is never turned by its orientation tag.
 * \param flag one of cv::ImreadModes.
 * \param name what a warning calls the image.
 */
cv::Mat DecodeImage(const void* file, size_t size, int flag, const std::string& name = "An image");

struct ImageSize {
  uint32_t height;
  uint32_t width;
};

/*! \brief The size that the header of a JFIF file or a PNG file announces; nothing for others. */
std::optional<ImageSize> AnnouncedSize(const void* file, size_t size);

}  // namespace quorvel
