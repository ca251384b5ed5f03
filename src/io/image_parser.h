/*!
 * \file image_parser.h
 * \brief Decodes and augments the images of a record file, a chunk at a time, on several threads.
 */
#pragma once

#include <kestro/io.h>

#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "io/image_augmenter.h"
#include "io/image_recordio.h"
#include "io/inst_vector.h"

namespace quorvel::io {

struct ImageRecParserParam : kestro::Parameter<ImageRecParserParam> {
  std::string path_imglist;
  std::string path_imgrec;
  std::string aug_seq;
  int label_width;
  TShape data_shape;
  int preprocess_threads;
  bool verbose;
  int num_parts;
  int part_index;
  uint64_t shuffle_chunk_size;
  int shuffle_chunk_seed;
  KESTRO_DECLARE_PARAMETER(ImageRecParserParam) {
    KESTRO_DECLARE_FIELD(path_imglist).set_default("").describe("Path to the image list file");
    KESTRO_DECLARE_FIELD(path_imgrec)
        .set_default("")
        .describe("Filename of the image RecordIO file or a directory path.");
    KESTRO_DECLARE_FIELD(aug_seq)
        .set_default("aug_default")
        .describe(
            "The augmenter names to represent sequence of augmenters to be applied, seperated by "
            "comma. Additional keyword parameters will be seen by these augmenters.");
    KESTRO_DECLARE_FIELD(label_width)
        .set_lower_bound(1)
        .set_default(1)
        .describe("The number of labels per image.");
    KESTRO_DECLARE_FIELD(data_shape)
        .set_ndim(3)
        .set_nonzero()
        .describe("The shape of one output image.");
    KESTRO_DECLARE_FIELD(preprocess_threads)
        .set_lower_bound(1)
        .set_default(4)
        .describe("The number of threads.");
    KESTRO_DECLARE_FIELD(verbose).set_default(true).describe(
        "If or not output verbose information.");
    KESTRO_DECLARE_FIELD(num_parts).set_default(1).describe(
        "Virtual partition data into *n* parts");
    KESTRO_DECLARE_FIELD(part_index)
        .set_default(0)
        .describe("The *i*-th virtual partition will read");
    KESTRO_DECLARE_FIELD(shuffle_chunk_size)
        .set_default(0)
        .describe("The data shuffle buffer size in MB. Only valid if shuffle is true");
    KESTRO_DECLARE_FIELD(shuffle_chunk_seed)
        .set_default(0)
        .describe("The random seed for shuffling");
  }
};

/*! \brief The most threads that decode for one iterator; the other cores are left for training. */
int MaxDecodeThreads();

class ImageRecordIOParser {
 public:
  void Init(const kestro::parameter::KeyValues& kwargs, uint32_t seed);
  void BeforeFirst();
  /*!
   * \brief Parses the next chunk, each slice of it into an entry of `out`; false at the end.
   *
   * A bad record ends the chunk, and the next call throws its error.
   * \param unwanted is asked before each record, on any thread; true ends the chunk as well.
   */
  bool ParseNext(std::vector<InstVector>* out, const std::function<bool()>& unwanted);

 private:
  /*! \brief What one slice of every chunk has to itself, whichever thread comes to parse it. */
  struct Slice {
    std::vector<std::unique_ptr<ImageAugmenter>> augmenters;
    std::mt19937 random;
    std::exception_ptr error;
  };

  void OpenSource();
  cv::Mat Decode(const ImageRecordIO& rec) const;
  /*! \brief The `label_width` floats of a record, wherever they are. */
  const void* FindLabel(const ImageRecordIO& rec) const;
  void ParseRecord(const kestro::InputSplit::Blob& record, Slice* slice, InstVector* out) const;

  ImageRecParserParam param_;
  std::vector<Slice> slices_;
  std::unique_ptr<kestro::InputSplit> source_;
  std::optional<ImageLabelMap> label_map_;
  /*! \brief The error of the first bad record of this pass. */
  std::exception_ptr error_;
};

}  // namespace quorvel::io
