/*
 * Splits a record into its header, labels and image, and reads the text list that can supply other
 * labels by image id. Load copies the header but only points at the rest, so the buffer must
 * outlive the view. The list is read whole in the constructor, after which Find looks labels up
 * and changes nothing.
 */
#include "io/image_recordio.h"

#include <kestro/io.h>
#include <kestro/logging.h>
#include <kestro/text.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string_view>

namespace quorvel::io {
namespace {

bool IsSpace(char c) { return c == ' ' || ('\t' <= c && c <= '\r'); }

// A file whose size cannot be read gives the largest value, not 0, so a missing path still goes to
// the split instead of passing for an empty list.
bool IsEmptyFile(const std::string& path) {
  std::error_code no_such_file;
  return std::filesystem::file_size(path, no_such_file) == 0;
}

/*! \brief A line without the line ends and the zero byte that the split leaves behind it. */
std::string LineText(const kestro::InputSplit::Blob& record) {
  std::string line(record.dptr, record.size);
  line.erase(line.find_last_not_of(std::string_view("\r\n\0", 3)) + 1);
  return line;
}

}  // namespace

void ImageRecordIO::Load(const char* buf, size_t size) {
  CHECK_GE(size, sizeof(header)) << "a record ends within its header";
  std::memcpy(&header, buf, sizeof(header));
  content = buf + sizeof(header);
  content_size = size - sizeof(header);
  num_label = header.flag;
  CHECK_GE(content_size, sizeof(float) * num_label)
      << "a record ends within its labels, at index " << header.id[0];
  label = num_label == 0 ? nullptr : content;
  // With 100 bytes and a flag of 3, the header takes 24 and the labels 12, which leaves 64 for the
  // image.
  content += sizeof(float) * num_label;
  content_size -= sizeof(float) * num_label;
}

ImageLabelMap::ImageLabelMap(const std::string& path_imglist, uint32_t label_width, bool silent) {
  // A split refuses a file without bytes, which is a list all the same.
  const auto split =
      IsEmptyFile(path_imglist) ? nullptr : kestro::InputSplit::Create(path_imglist, 0, 1, "text");
  size_t lines = 0;
  for (kestro::InputSplit::Blob record; split && split->NextRecord(&record);) {
    const std::string line = LineText(record);
    if (line.empty()) continue;
    const char* const end = line.c_str() + line.size();
    const char* p = std::find_if_not(kestro::SkipByteOrderMark(line.c_str()), end, IsSpace);
    // An offset, since labels_ may move as it grows: with two labels a line, the third line starts
    // at 4. A repeated id takes the later offset.
    idx2label_[std::strtol(p, nullptr, 10)] = labels_.size();
    for (uint32_t i = 0; i < label_width; ++i) {
      p = std::find_if_not(std::find_if(p, end, IsSpace), end, IsSpace);
      CHECK(p != end) << "Bad ImageList format: " << line;
      labels_.push_back(static_cast<float>(kestro::ParseDouble(p, nullptr)));
    }
    ++lines;
  }
  if (!silent) {
    LOG(INFO) << "Loaded ImageList from " << path_imglist << ' ' << lines << " Image records";
  }
}

const float* ImageLabelMap::Find(uint64_t id) const {
  const auto it = idx2label_.find(id);
  CHECK(it != idx2label_.end()) << "fail to find imagelabel for id " << id;
  return labels_.data() + it->second;
}

}  // namespace quorvel::io
