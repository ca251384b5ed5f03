/*! \file image_testing.h
 *  \brief Image files and record files, made on the spot. */
#pragma once

#include <kestro/memory_io.h>
#include <kestro/recordio.h>

#include <opencv2/imgcodecs.hpp>
#include <string>
#include <vector>

#include "io/image_recordio.h"

inline std::string Encode(const char* extension, const cv::Mat& image) {
  std::vector<uint8_t> file;
  cv::imencode(extension, image, file);
  return std::string(file.begin(), file.end());
}

inline cv::Mat Noise(int rows, int columns, int type = CV_8UC3) {
  cv::Mat image(rows, columns, type);
  cv::RNG(1).fill(image, cv::RNG::UNIFORM, 0, 256);
  return image;
}

/*! \brief A record. Without further labels, its label is half of its id. */
inline std::string ImageRecord(uint64_t id, const std::string& image,
                               const std::vector<float>& labels = {}) {
  const quorvel::io::ImageRecordIO::Header header = {uint32_t(labels.size()), id / 2.0f, {id, 0}};
  std::string record(reinterpret_cast<const char*>(&header), sizeof(header));
  for (const float& label : labels) record.append(reinterpret_cast<const char*>(&label), 4);
  return record + image;
}

inline std::string RecordFile(const std::vector<std::string>& records) {
  std::string file;
  kestro::MemoryStringStream stream(&file);
  for (const std::string& record : records) kestro::RecordIOWriter(&stream).WriteRecord(record);
  return file;
}
