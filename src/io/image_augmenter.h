/*!
 * \file image_augmenter.h
 * \brief Augmenters, which make a training image of a decoded one, and their registry.
 */
#pragma once

#include <kestro/parameter.h>
#include <kestro/registry.h>

#include <functional>
#include <memory>
#include <opencv2/core.hpp>
#include <random>
#include <string>
#include <vector>

namespace quorvel::io {

/*! \brief One step on the way of an image. One thread at a time may use it. */
class ImageAugmenter {
 public:
  /*! \brief A new augmenter of the kind that is registered under this name. */
  static std::unique_ptr<ImageAugmenter> Create(const std::string& name);
  virtual ~ImageAugmenter() = default;

  /*! \brief Called once, with the parameters of all stages of the iterator. */
  virtual void Init(const kestro::parameter::KeyValues& kwargs) = 0;
  /*!
   * \brief Makes an image of bytes from another one, whose pixels it may overwrite and share.
   *  The result is valid until the next call.
   */
  virtual cv::Mat Process(const cv::Mat& src, std::mt19937* random) = 0;
};

struct ImageAugmenterReg
    : kestro::FunctionRegEntryBase<ImageAugmenterReg,
                                   std::function<std::unique_ptr<ImageAugmenter>()>> {};

/*! \brief The documentation of the parameters of "aug_default". */
std::vector<kestro::ParamFieldInfo> ListDefaultAugParams();

}  // namespace quorvel::io
