/*
 * Reads image records in chunks and turns them into planes of bytes, labels and indices, with
 * several threads at work on each chunk. Init gives every slice its own augmenters and random
 * numbers and then opens the source. ParseNext splits a chunk among the slices, and ParseRecord
 * decodes, augments and stores one record at a time. A failure is held back so that the records
 * before it are still delivered; the next call throws it, and BeforeFirst clears it.
 */
#include "io/image_parser.h"

#include <kestro/input_split_shuffle.h>
#include <kestro/parallel.h>
#include <kestro/recordio.h>
#include <kestro/text.h>
#include <omp.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <opencv2/imgcodecs.hpp>

#include "ndarray/decode.h"

namespace quorvel::io {
namespace {

/*! \brief How errors begin that an image is to blame for. */
std::string InvalidImage(const ImageRecordIO& rec) {
  return "Invalid image with index " + std::to_string(rec.header.id[0]) + ". ";
}

/*! \brief Stores each channel as a plane of its own, red first. */
void StorePlanes(const cv::Mat& image, const vexil::Tensor<vexil::cpu, 3, uint8_t>& out) {
  // The array below has room for four channels; ParseRecord has checked the number by then.
  const int channels = image.channels();
  cv::Mat planes[4];
  // These are views of the output. As their size and type fit, cv::split writes into them and
  // allocates nothing.
  for (int k = 0; k < channels; ++k) planes[k] = cv::Mat(image.size(), CV_8U, out[k].dptr_);
  // OpenCV has blue first. Swapping the targets sends blue to the third plane and red to the
  // first, without moving a pixel; a fourth channel stays last.
  if (channels >= 3) std::swap(planes[0], planes[2]);
  cv::split(image, planes);
}

}  // namespace

// 16 processors give 7 threads; with 1 or 2 the maximum keeps it at 1.
int MaxDecodeThreads() { return std::max(omp_get_num_procs() / 2 - 1, 1); }

void ImageRecordIOParser::Init(const kestro::parameter::KeyValues& kwargs, uint32_t seed) {
  // The arguments also hold the parameters of the augmenters, which this structure does not know.
  param_.Init(kwargs, kestro::parameter::kIgnoreUnknown);
  CHECK_GE(param_.num_parts, 1) << "the data has at least one part";
  slices_.resize(std::min(param_.preprocess_threads, MaxDecodeThreads()));
  for (size_t t = 0; t < slices_.size(); ++t) {
    for (const std::string& name : kestro::Split(param_.aug_seq, ',')) {
      slices_[t].augmenters.push_back(ImageAugmenter::Create(name));
      slices_[t].augmenters.back()->Init(kwargs);
    }
    // Each slice has a sequence of its own: a seed of 0 gives 111, 222, 333. As the number of
    // slices decides which records share a sequence, another number of threads leads to other
    // augmentations.
    slices_[t].random.seed(seed + 111 * (t + 1));
  }
  if (!param_.path_imglist.empty()) {
    label_map_.emplace(param_.path_imglist, param_.label_width, !param_.verbose);
  }
  CHECK(!param_.path_imgrec.empty())
      << "ImageRecordIOIterator: must specify image_rec (path_imgrec)";
  if (param_.verbose) {
    LOG(INFO) << "ImageRecordIOParser: " << param_.path_imgrec << ", use " << slices_.size()
              << " threads for decoding..";
  }
  OpenSource();
}

// Opens the part of the data that belongs to this reader. With a shuffle_chunk_size, the part is
// divided further, into pieces that are read in random order.
void ImageRecordIOParser::OpenSource() {
  source_ = kestro::InputSplit::Create(param_.path_imgrec, param_.part_index, param_.num_parts,
                                       "recordio");
  const uint64_t megabytes = param_.shuffle_chunk_size;
  if (megabytes == 0) {
    source_->HintChunkSize(8 << 20);
    return;
  }
  if (megabytes > 4096) {
    LOG(INFO) << "Chunk size: " << megabytes
              << " MB which is larger than 4096 MB, please set smaller chunk size";
  } else if (megabytes < 4) {
    LOG(INFO) << "Chunk size: " << megabytes
              << " MB which is less than 4 MB, please set larger chunk size";
  }
  // A tenth more, since parts end with whole records and so differ in size.
  const auto num_shuffle_parts = static_cast<unsigned>(
      std::ceil(source_->GetTotalSize() * 1.1 / (0x1p20 * param_.num_parts * megabytes)));
  // For 1024 MB in 2 parts with chunks of 100 MB the count is 1024 * 1.1 / 200 = 5.6, rounded up
  // to 6. A single piece leaves nothing to shuffle, so the plain source stays.
  if (num_shuffle_parts > 1) {
    source_ =
        kestro::InputSplitShuffle::Create(param_.path_imgrec, param_.part_index, param_.num_parts,
                                          "recordio", num_shuffle_parts, param_.shuffle_chunk_seed);
  }
  // An eighth of the shuffle chunk: 64 << 17 bytes are 8 MB.
  source_->HintChunkSize(megabytes << 17);
}

void ImageRecordIOParser::BeforeFirst() {
  error_ = nullptr;
  source_->BeforeFirst();
}

bool ImageRecordIOParser::ParseNext(std::vector<InstVector>* out,
                                    const std::function<bool()>& unwanted) {
  CHECK(source_ != nullptr);
  // The failure of an earlier chunk. It is not cleared here, so further calls throw it again until
  // BeforeFirst.
  if (error_) std::rethrow_exception(error_);
  kestro::InputSplit::Blob chunk;
  if (!source_->NextChunk(&chunk)) return false;
  // The readers of the slices would skip what lies before the first record.
  CHECK(kestro::FindNextRecordIOHead(chunk.dptr, chunk.dptr + chunk.size) == chunk.dptr)
      << "Invalid RecordIO Format";

  out->resize(slices_.size());
  kestro::ParallelFor(slices_.size(), 1, [&](size_t begin, size_t end) {
    for (size_t t = begin; t < end; ++t) {
      (*out)[t].Clear();
      // Left over from the chunk before, if that one failed.
      slices_[t].error = nullptr;
      try {
        kestro::RecordIOChunkReader reader(chunk, t, slices_.size());
        // Asks before each record, so a slice stops after the record at hand once the result is no
        // longer wanted. The output is then incomplete.
        for (kestro::InputSplit::Blob record; !unwanted() && reader.NextRecord(&record);) {
          ParseRecord(record, &slices_[t], &(*out)[t]);
        }
      } catch (...) {
        slices_[t].error = std::current_exception();
      }
    }
  });
  // Slices follow the order of the records. If slice 1 of 4 fails, slice 0 stays whole, slice 1
  // keeps what it had parsed before the error, and 2 and 3 are emptied. The call still returns
  // true.
  for (size_t t = 0; t < slices_.size(); ++t) {
    if (error_) {
      (*out)[t].Clear();
    } else {
      error_ = slices_[t].error;
    }
  }
  return true;
}

cv::Mat ImageRecordIOParser::Decode(const ImageRecordIO& rec) const {
  const uint32_t channels = param_.data_shape[0];
  if (channels != 1 && channels != 3 && channels != 4) {
    LOG(FATAL) << "Invalid output shape " << param_.data_shape;
  }
  // The first two flags fix the number of channels. IMREAD_UNCHANGED is needed to keep a fourth
  // one, but then the file decides, hence the check below.
  const int flag = channels == 1   ? cv::IMREAD_GRAYSCALE
                   : channels == 3 ? cv::IMREAD_COLOR
                                   : cv::IMREAD_UNCHANGED;
  const cv::Mat res = DecodeImage(rec.content, rec.content_size, flag,
                                  "The image with index " + std::to_string(rec.header.id[0]));
  CHECK(!res.empty()) << InvalidImage(rec) << "It is cut, too large or no image at all";
  if (channels == 4) {
    CHECK_EQ(res.channels(), 4) << InvalidImage(rec) << "Expected 4 channels, got "
                                << res.channels();
  }
  return res;
}

// An image list takes precedence over the labels in the record, and those over the single number
// in its header. The result can point into rec itself, so it must be used while rec lives.
const void* ImageRecordIOParser::FindLabel(const ImageRecordIO& rec) const {
  if (label_map_) return label_map_->Find(rec.header.id[0]);
  if (rec.label != nullptr) {
    CHECK_EQ(param_.label_width, rec.num_label)
        << "rec file provide " << rec.num_label << "-dimensional label but label_width is set to "
        << param_.label_width << ", at index " << rec.header.id[0];
    return rec.label;
  }
  CHECK_EQ(param_.label_width, 1) << "label_width must be 1 unless an imglist is provided or the "
                                     "rec file is packed with multi dimensional label, at index "
                                  << rec.header.id[0];
  return &rec.header.label;
}

void ImageRecordIOParser::ParseRecord(const kestro::InputSplit::Blob& record, Slice* slice,
                                      InstVector* out) const {
  ImageRecordIO rec;
  rec.Load(record.dptr, record.size);
  cv::Mat res = Decode(rec);
  const OpenCVInUse in_use;
  try {
    // Each augmenter gets the result of the one before. Results are valid only until the next
    // call, so the image must be stored before this slice turns to another record.
    for (const auto& augmenter : slice->augmenters) res = augmenter->Process(res, &slice->random);
  } catch (const std::exception& error) {
    throw kestro::Error(InvalidImage(rec) + error.what());
  }
  const uint32_t channels = param_.data_shape[0];
  CHECK_EQ(res.channels(), channels)
      << InvalidImage(rec) << "It has " << res.channels() << " channels after its augmentation";
  // Looked up before anything is pushed, so that a missing or unfit label does not leave data
  // without its label in the output.
  const void* const label = FindLabel(rec);

  StorePlanes(res, out->data.Push(vexil::Shape3(channels, res.rows, res.cols)));
  std::memcpy(out->label.Push(vexil::Shape1(param_.label_width)).dptr_, label,
              sizeof(float) * param_.label_width);
  out->index.push_back(static_cast<uint32_t>(rec.header.id[0]));
}

}  // namespace quorvel::io
