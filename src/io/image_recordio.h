/*!
 * \file image_recordio.h
 * \brief What a record of an image file holds, and the list that may give its images other labels.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

namespace quorvel::io {

/*! \brief A view of one record: a header, `flag` labels, and an image file. */
struct ImageRecordIO {
  struct Header {
    /*! \brief The number of labels behind the header. */
    uint32_t flag;
    /*! \brief The label, if none follow. */
    float label;
    /*! \brief The first is the id of the image, the second is free for the writer's own use. */
    uint64_t id[2];
  };
  static_assert(sizeof(Header) == 24);

  Header header;
  /*! \brief The labels behind the header, or null. They are floats that may be out of alignment. */
  const char* label;
  uint32_t num_label;
  const char* content;
  size_t content_size;

  void Load(const char* buf, size_t size);
};

/*! \brief An image list: a text with a line for each image, of its id, its labels and anything. */
class ImageLabelMap {
 public:
  ImageLabelMap(const std::string& path_imglist, uint32_t label_width, bool silent);

  /*! \brief The `label_width` labels in the last line with this id; fails if there is none. */
  const float* Find(uint64_t id) const;

 private:
  std::vector<float> labels_;
  /*! \brief Where the labels of an id begin. */
  std::unordered_map<uint64_t, size_t> idx2label_;
};

}  // namespace quorvel::io
