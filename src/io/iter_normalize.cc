/*
 * Turns the byte images of the base stage into floats, one per call of Next. Init loads the mean
 * image or, if its file cannot be opened, makes it by a whole pass through Next itself, and then
 * rewinds. Next hands the pixels to SetOutImg, which writes to the offered memory or to out_img_,
 * so the following Next may overwrite the current value.
 */
#include <kestro/replace.h>
#include <vexil/view.h>

#include <algorithm>
#include <chrono>

#include "io/draw.h"
#include "io/stages.h"

namespace quorvel::io {

using vexil::cpu;

/*! \brief So many pixels are worth waking a thread for. */
constexpr size_t kWorthThreads = 1 << 15;

void ImageNormalizeIter::Init(const kestro::parameter::KeyValues& kwargs) {
  param_.Init(kwargs, kestro::parameter::kIgnoreUnknown);
  base_->Init(kwargs);
  random_.seed(static_cast<uint32_t>(param_.seed));
  if (param_.mean_img.empty()) return;
  if (const auto file = kestro::Stream::Create(param_.mean_img, "r", true)) {
    LoadMeanImg(file.get());
  } else {
    CreateMeanImg();
    BeforeFirst();
  }
  mirrored_mean_img_.Resize(mean_img_.shape_);
  mirrored_mean_img_ = vexil::expr::mirror(mean_img_);
  // Set last: during the pass of CreateMeanImg the flag must still be false, or SetOutImg could
  // check against and subtract a mean that is not there yet.
  mean_ready_ = true;
}

bool ImageNormalizeIter::Next() {
  // An offer counts for one call only, even if no image follows. Memory whose shape is not that of
  // the image is passed over for out_img_.
  TBlob out = std::exchange(offered_, TBlob());
  if (!base_->Next()) return false;
  const DataInst& in = base_->Value();
  const auto image = in.data.at(0).get<cpu, 3, uint8_t>();
  if (out.shape_ != in.data[0].shape_) {
    out_img_.Resize(image.shape_);
    out = out_img_;
  }
  SetOutImg(image, out.get<cpu, 3, float>());
  out_ = {in.index, {out, in.data.at(1)}, in.extra_data};
  return true;
}

void ImageNormalizeIter::SetOutImg(Image<uint8_t> image, const Image<float>& out) {
  using vexil::expr::typecast;
  const float contrast = DrawWithin(param_.max_random_contrast, &random_) + 1;
  const float illumination = DrawWithin(param_.max_random_illumination, &random_);
  const bool mirrored = (param_.rand_mirror && DrawCoin(&random_)) || param_.mirror;
  if (mirrored) {
    // Turned as bytes, of which there are most in a vector.
    const size_t size = image.shape_.Size(), width = image.size(2);
    mirrored_pixels_.resize(size);
    // Rows lie one behind the other through all channels: 3 x 2 x 4 bytes are six rows of 4, and a
    // row 1 2 3 4 becomes 4 3 2 1.
    for (size_t row = 0; row < size; row += width) {
      std::reverse_copy(image.dptr_ + row, image.dptr_ + row + width, &mirrored_pixels_[row]);
    }
    image.dptr_ = mirrored_pixels_.data();
  }

  const auto normalized = [&](const auto& pixels, const auto& mean) {
    return ((typecast<float>(pixels) - mean) * contrast + illumination) * param_.scale;
  };
  const float means[] = {param_.mean_r, param_.mean_g, param_.mean_b, param_.mean_a};
  if (means[0] > 0 || means[1] > 0 || means[2] > 0 || means[3] > 0) {
    // One thread alone would not keep up with those that decode.
    const size_t grain = kWorthThreads / image.shape_.ProdShape(1, 3) + 1;
    // The grain counts channels. At 224 x 224 pixels it is 32768 / 50176 + 1 = 1, at 100 x 100 it
    // is 4, more than the three of an RGB image. No channel is written twice, so no lock is
    // needed.
    kestro::ParallelFor(image.size(0), grain, [&](size_t begin, size_t end) {
      for (size_t k = begin; k < end; ++k) out[k] = normalized(image[k], means[k]);
    });
  } else if (mean_ready_) {
    CHECK_EQ(image.shape_, mean_img_.shape_)
        << "BinaryMapExp: Shapes of operands are not the same, Shape1=" << image.shape_
        << ", Shape2=" << mean_img_.shape_ << ". The second is that of the mean image in "
        << param_.mean_img << ", which is made anew if you remove the file";
    // The pixels are already turned, so the mean must be turned too, to meet the same places.
    out = normalized(image, mirrored ? mirrored_mean_img_ : mean_img_);
  } else {
    out = typecast<float>(image) * param_.scale;
  }
}

void ImageNormalizeIter::LoadMeanImg(kestro::Stream* file) {
  if (param_.verbose) LOG(INFO) << "Load mean image from " << param_.mean_img;
  std::vector<NDArray> data;
  std::vector<std::string> names;
  NDArray::Load(file, &data, &names, param_.mean_img);
  CHECK_EQ(data.size(), 1U) << "Invalid mean image file format: " << param_.mean_img;
  CHECK(!data[0].is_none()) << "Invalid mean image file format: " << param_.mean_img;
  data[0].WaitToRead();
  const auto mean = data[0].data().get<cpu, 3, float>();
  mean_img_.Resize(mean.shape_);
  // The tensor points into data, which ends with this function, hence a copy.
  vexil::Copy(mean_img_, mean);
}

void ImageNormalizeIter::CreateMeanImg() {
  if (param_.verbose) {
    LOG(INFO) << "Cannot find " << param_.mean_img
              << ": create mean image, this will take some time...";
  }
  const auto start = std::chrono::steady_clock::now();
  // The first image sets the shape and starts the sum, so count begins at 1. The sum reads
  // out_img_, which Next fills when no memory is offered.
  CHECK(Next()) << "input iterator failed. There is no image for " << param_.mean_img;
  mean_img_.Resize(out_img_.shape_);
  vexil::Copy(mean_img_, out_img_);
  uint64_t count = 1;
  while (Next()) {
    mean_img_ += out_img_;
    if (++count % 10000 == 0 && param_.verbose) {
      const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
      LOG(INFO) << count << " images processed, " << elapsed.count() << " sec elapsed";
    }
  }
  mean_img_ *= 1.0f / static_cast<float>(count);

  const auto file = kestro::ReplaceFile(param_.mean_img);
  NDArray::Save(file.get(), {NDArray(mean_img_, 0)}, {"mean_img"});
  file->Flush();
  if (param_.verbose) LOG(INFO) << "Save mean image to " << param_.mean_img << "..";
}

}  // namespace quorvel::io
