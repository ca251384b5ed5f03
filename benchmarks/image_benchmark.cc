/*
 * Measures how many images per second the record iterators deliver, beside bare decoding of the
 * same picture. One JPEG is made on first use; it is decoded directly and also written kImages
 * times into a temporary record file that the iterator benchmarks share. Both are fetched before
 * the timed loops, so making them is not measured. An iteration is one pass over kImages images
 * everywhere, which makes the rates comparable.
 */
#include <benchmark/benchmark.h>
#include <kestro/parallel.h>
#include <kestro/recordio.h>
#include <quorvel/io.h>

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include "benchmark_file.h"
#include "io/image_parser.h"

namespace {

constexpr int kImages = 9600;

int Threads() { return std::min(4, quorvel::io::MaxDecodeThreads()); }

/*! \brief 224 x 224 pixels with about as much detail as a photograph. */
const std::vector<uint8_t>& Photograph() {
  static const std::vector<uint8_t> jpeg = [] {
    cv::Mat coarse(40, 40, CV_8UC3), image;
    cv::randu(coarse, 0, 256);
    // Noise of 40 x 40 is enlarged 5.6 times, which gives smooth transitions; noise in every
    // single pixel would make a far larger JPEG.
    cv::resize(coarse, image, {224, 224}, 0, 0, cv::INTER_CUBIC);
    std::vector<uint8_t> file;
    cv::imencode(".jpg", image, file, {cv::IMWRITE_JPEG_QUALITY, 90});
    return file;
  }();
  return jpeg;
}

const std::string& ImageFile() {
  // Being static, the file is written by the first caller only and removed when the program ends.
  static const BenchmarkFile file("quorvel_benchmark_images.rec", [](kestro::Stream* stream) {
    // A record is a header of zero bytes with the JPEG right behind it.
    std::string record(sizeof(quorvel::io::ImageRecordIO::Header), '\0');
    record.append(Photograph().begin(), Photograph().end());
    for (int i = 0; i < kImages; ++i) kestro::RecordIOWriter(stream).WriteRecord(record);
  });
  return file.path();
}

/*! \brief What the iterators are measured against: as many threads that do nothing but decode. */
void BM_ImagesOnlyDecoded(benchmark::State& state) {
  const std::vector<uint8_t>& jpeg = Photograph();
  for (auto _ : state) {
    // The division rounds up, so that chunks of this size number no more than the threads: 2400
    // images for four threads, 3200 for three.
    kestro::ParallelFor(kImages, (kImages - 1) / Threads() + 1, [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) cv::imdecode(jpeg, cv::IMREAD_COLOR);
    });
  }
  state.SetItemsProcessed(state.iterations() * kImages);
}
BENCHMARK(BM_ImagesOnlyDecoded)->UseRealTime()->Unit(benchmark::kMillisecond);

void BM_Images(benchmark::State& state, const char* name, kestro::parameter::KeyValues kwargs) {
  kwargs.insert(kwargs.begin(), {{"path_imgrec", ImageFile()},
                                 {"data_shape", "(3,224,224)"},
                                 {"batch_size", "32"},
                                 {"shuffle", "1"},
                                 {"rand_crop", "1"},
                                 {"verbose", "0"}});
  const auto iter = kestro::Registry<quorvel::DataIteratorReg>::Get()->Find(name)->body();
  iter->Init(kwargs);
  // The first pass takes the memory that all later ones use.
  while (iter->Next()) continue;
  for (auto _ : state) {
    // The pass before has used up the iterator, so each one must rewind first. Without this, Next
    // would have nothing left to deliver. 9600 images fill exactly 300 batches of 32.
    iter->BeforeFirst();
    while (iter->Next()) continue;
  }
  state.SetItemsProcessed(state.iterations() * kImages);
}
BENCHMARK_CAPTURE(BM_Images, bytes, "ImageRecordUInt8Iter", {})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_Images, normalised, "ImageRecordIter",
                  {{"rand_mirror", "1"}, {"mean_r", "124"}, {"mean_g", "117"}, {"mean_b", "104"}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
