#include <vexil/view.h>

#include <chrono>

#include "io/draw.h"
#include "io/stages.h"

namespace quorvel::io {

using vexil::cpu;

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
  mean_ready_ = true;
}

bool ImageNormalizeIter::Next() {
  if (!base_->Next()) return false;
  const DataInst& in = base_->Value();
  SetOutImg(in.data.at(0).get<cpu, 3, uint8_t>());
  out_ = {in.index, {out_img_, in.data.at(1)}, in.extra_data};
  return true;
}

void ImageNormalizeIter::SetOutImg(const vexil::Tensor<cpu, 3, uint8_t>& image) {
  using namespace vexil::expr;
  const float contrast = DrawWithin(param_.max_random_contrast, &random_) + 1;
  const float illumination = DrawWithin(param_.max_random_illumination, &random_);
  const bool flip = (param_.rand_mirror && DrawCoin(&random_)) || param_.mirror;
  const auto turned = [flip](const auto& tensor) { return flip ? mirror(tensor) : View(tensor); };
  const auto normalized = [&](const auto& pixels, const auto& mean) {
    return ((typecast<float>(pixels) - mean) * contrast + illumination) * param_.scale;
  };

  out_img_.Resize(image.shape_);
  const float means[] = {param_.mean_r, param_.mean_g, param_.mean_b, param_.mean_a};
  if (means[0] > 0 || means[1] > 0 || means[2] > 0 || means[3] > 0) {
    for (size_t k = 0; k < image.size(0); ++k) out_img_[k] = normalized(turned(image[k]), means[k]);
  } else if (mean_ready_) {
    out_img_ = normalized(turned(image), turned(mean_img_));
  } else {
    out_img_ = typecast<float>(turned(image)) * param_.scale;
  }
}

void ImageNormalizeIter::LoadMeanImg(kestro::Stream* file) {
  if (param_.verbose) LOG(INFO) << "Load mean image from " << param_.mean_img;
  std::vector<NDArray> data;
  std::vector<std::string> names;
  NDArray::Load(file, &data, &names);
  CHECK_EQ(data.size(), 1U) << "Invalid mean image file format";
  CHECK(!data[0].is_none()) << "Invalid mean image file format";
  data[0].WaitToRead();
  const auto mean = data[0].data().get<cpu, 3, float>();
  mean_img_.Resize(mean.shape_);
  vexil::Copy(mean_img_, mean);
}

void ImageNormalizeIter::CreateMeanImg() {
  if (param_.verbose) {
    LOG(INFO) << "Cannot find " << param_.mean_img
              << ": create mean image, this will take some time...";
  }
  const auto start = std::chrono::steady_clock::now();
  CHECK(Next()) << "input iterator failed.";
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

  const auto file = kestro::Stream::Create(param_.mean_img, "w");
  NDArray::Save(file.get(), {NDArray(mean_img_, 0)}, {"mean_img"});
  file->Flush();
  if (param_.verbose) LOG(INFO) << "Save mean image to " << param_.mean_img << "..";
}

}  // namespace quorvel::io
