#include "ndarray/decode.h"

#include <kestro/logging.h>
#include <kestro/process.h>

#include <atomic>
#include <climits>
#include <mutex>
#include <opencv2/imgcodecs.hpp>
#include <shared_mutex>
#include <string_view>

namespace quorvel {
namespace {

using namespace std::string_view_literals;

constexpr size_t kNotFound = std::string_view::npos;

/*! \brief Shared by those who use OpenCV. The exit takes it for good. */
std::shared_mutex opencv;
/*! \brief Threads that share a lock in turns, without a break, would keep the exit waiting. */
std::atomic<bool> is_closed{false};
const kestro::AfterFork forget_users([] { new (&opencv) std::shared_mutex; });

struct StaticObjects {
  // OpenCV makes its codecs and what spreads its loops on first use, and what is made first goes
  // last.
  StaticObjects() {
    cv::haveImageWriter(".png");
    cv::getNumThreads();
  }
  ~StaticObjects() {
    kestro::NoteExit();
    is_closed = true;
    opencv.lock();
  }
} static_objects;

bool HasAt(std::string_view file, size_t position, std::string_view bytes) {
  return position <= file.size() && file.substr(position, bytes.size()) == bytes;
}

uint32_t BigEndian(std::string_view file, size_t position, size_t count) {
  uint32_t number = 0;
  for (const char byte : file.substr(position, count)) number = number << 8 | uint8_t(byte);
  return number;
}

/*! \brief The other markers stand alone; FF and 00 are none at all. */
bool StartsSegment(uint8_t marker) {
  return marker >= 0xC0 && marker != 0xFF && (marker < 0xD0 || marker > 0xD9);
}

/*! \brief Where the first segment of a JPEG file with a wanted marker begins. */
size_t FindSegment(std::string_view jpeg, bool (*wanted)(uint8_t marker)) {
  // A segment is the byte FF, its marker and a length that counts its own two bytes. The decoder
  // skips whatever lies between two of them.
  for (size_t i = 2; i + 4 <= jpeg.size();) {
    if (jpeg[i] != '\xFF' || !StartsSegment(jpeg[i + 1])) {
      ++i;
    } else if (wanted(jpeg[i + 1])) {
      return i;
    } else {
      i += 2 + BigEndian(jpeg, i + 2, 2);
    }
  }
  return kNotFound;
}

bool StartsFrame(uint8_t marker) {
  return (marker & 0xF0) == 0xC0 && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
}
bool StartsScan(uint8_t marker) { return marker == 0xDA; }

constexpr char kEndMarker[] = "\xFF\xD9";

/*! \brief Whether a JPEG file ends among or right behind its pixels. */
bool LacksEndMarker(std::string_view file) {
  if (!HasAt(file, 0, "\xFF\xD8")) return false;
  const size_t scan = FindSegment(file, StartsScan);
  return scan != kNotFound && file.substr(scan).rfind(kEndMarker) == kNotFound;
}

cv::Mat HighBytes(const cv::Mat& wide) {
  cv::Mat narrow(wide.size(), CV_8UC(wide.channels()));
  const uint16_t* const samples = wide.ptr<uint16_t>();
  for (size_t i = 0, count = wide.total() * wide.channels(); i < count; ++i) {
    narrow.data[i] = static_cast<uint8_t>(samples[i] >> 8);
  }
  return narrow;
}

}  // namespace

OpenCVInUse::OpenCVInUse() : lock_(opencv, std::defer_lock) {
  if (is_closed || !lock_.try_lock()) throw kestro::ExitError("The process exits");
}

cv::Mat DecodeImage(const void* data, size_t size, int flag, const std::string& name) {
  const OpenCVInUse in_use;
  std::string_view file(static_cast<const char*>(data), size);
  std::string completed;
  if (LacksEndMarker(file)) {
    LOG(WARNING) << name << " lacks its end marker and may be cut";
    // Without it, OpenCV leaves the last rows undecoded.
    file = completed.append(file).append(kEndMarker);
  }
  if (file.empty() || file.size() > INT_MAX) return {};
  cv::Mat image;
  try {
    image = cv::imdecode(
        cv::Mat(1, static_cast<int>(file.size()), CV_8U, const_cast<char*>(file.data())),
        flag | cv::IMREAD_IGNORE_ORIENTATION);
  } catch (const cv::Exception&) {
    return {};
  }
  if (image.depth() == CV_16U) return HighBytes(image);
  return image.depth() == CV_8U ? image : cv::Mat();
}

std::optional<ImageSize> AnnouncedSize(const void* data, size_t size) {
  const std::string_view file(static_cast<const char*>(data), size);
  if (HasAt(file, 0, "\xFF\xD8\xFF\xE0") && HasAt(file, 6, "JFIF\0"sv)) {
    const size_t frame = FindSegment(file, StartsFrame);
    if (frame == kNotFound || frame + 9 > size) return std::nullopt;
    return ImageSize{BigEndian(file, frame + 5, 2), BigEndian(file, frame + 7, 2)};
  }
  if (HasAt(file, 0, "\x89PNG") && size >= 24) {
    return ImageSize{BigEndian(file, 20, 4), BigEndian(file, 16, 4)};
  }
  return std::nullopt;
}

}  // namespace quorvel
