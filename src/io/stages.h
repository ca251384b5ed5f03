/*!
 * \file stages.h
 * \brief The stages that data iterators share, and their parameters.
 */
#pragma once

#include <kestro/optional.h>
#include <kestro/parameter.h>
#include <kestro/threadediter.h>
#include <quorvel/io.h>

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

namespace quorvel::io {

struct BatchParam : kestro::Parameter<BatchParam> {
  uint32_t batch_size;
  bool round_batch;
  KESTRO_DECLARE_PARAMETER(BatchParam) {
    KESTRO_DECLARE_FIELD(batch_size).set_range(1, INT32_MAX).describe("Batch size.");
    KESTRO_DECLARE_FIELD(round_batch)
        .set_default(true)
        .describe("If or not use round robin to handle overflow batch.");
  }
};

struct PrefetcherParam : kestro::Parameter<PrefetcherParam> {
  uint64_t prefetch_buffer;
  kestro::optional<int> dtype;
  KESTRO_DECLARE_PARAMETER(PrefetcherParam) {
    KESTRO_DECLARE_FIELD(prefetch_buffer)
        .set_default(4)
        .describe("Maximal Number of batches to prefetch");
    KESTRO_DECLARE_FIELD(dtype)
        .add_enum("float32", vexil::kFloat32)
        .add_enum("float64", vexil::kFloat64)
        .add_enum("float16", vexil::kFloat16)
        .add_enum("int32", vexil::kInt32)
        .add_enum("uint8", vexil::kUint8)
        .set_default(kestro::optional<int>())
        .describe("Output data type. None means no change");
  }
};

struct ImageNormalizeParam : kestro::Parameter<ImageNormalizeParam> {
  int seed;
  bool mirror;
  bool rand_mirror;
  std::string mean_img;
  float mean_r, mean_g, mean_b, mean_a;
  float scale;
  float max_random_contrast;
  float max_random_illumination;
  bool verbose;
  KESTRO_DECLARE_PARAMETER(ImageNormalizeParam) {
    KESTRO_DECLARE_FIELD(seed).set_default(0).describe("The Random Seed.");
    KESTRO_DECLARE_FIELD(mirror).set_default(false).describe("If or not mirror the image.");
    KESTRO_DECLARE_FIELD(rand_mirror).set_default(false).describe("If or not randomly the image.");
    KESTRO_DECLARE_FIELD(mean_img).set_default("").describe("Filename of the The mean image.");
    KESTRO_DECLARE_FIELD(mean_r).set_default(0.0f).describe(
        "The mean value to be subtracted on the R channel");
    KESTRO_DECLARE_FIELD(mean_g).set_default(0.0f).describe(
        "The mean value to be subtracted on the G channel");
    KESTRO_DECLARE_FIELD(mean_b).set_default(0.0f).describe(
        "The mean value to be subtracted on the B channel");
    KESTRO_DECLARE_FIELD(mean_a).set_default(0.0f).describe(
        "The mean value to be subtracted on the alpha channel");
    KESTRO_DECLARE_FIELD(scale).set_default(1.0f).describe(
        "Multiply the image with a scale value.");
    KESTRO_DECLARE_FIELD(max_random_contrast)
        .set_default(0.0f)
        .describe(
            "Change the contrast with a value randomly chosen from "
            "``[-max_random_contrast, max_random_contrast]``");
    KESTRO_DECLARE_FIELD(max_random_illumination)
        .set_default(0.0f)
        .describe(
            "Change the illumination with a value randomly chosen from "
            "``[-max_random_illumination, max_random_illumination]``");
    KESTRO_DECLARE_FIELD(verbose).set_default(true).describe(
        "If or not output verbose information.");
  }
};

/*! \brief Makes floats of images of bytes: mirrored, less a mean, in another light and scaled. */
class ImageNormalizeIter : public IIterator<DataInst> {
 public:
  explicit ImageNormalizeIter(std::unique_ptr<IIterator<DataInst>> base) : base_(std::move(base)) {}

  /*! \brief Takes a whole pass over the images if the file of their mean is still to be made. */
  void Init(const kestro::parameter::KeyValues& kwargs) override;
  void BeforeFirst() override { base_->BeforeFirst(); }
  bool Next() override;
  const DataInst& Value() const override { return out_; }
  void OfferMemory(const TBlob& blob) override { offered_ = blob; }

 private:
  template <typename DType>
  using Image = vexil::Tensor<vexil::cpu, 3, DType>;
  using OwnImage = vexil::TensorContainer<vexil::cpu, 3, float>;

  void SetOutImg(Image<uint8_t> image, const Image<float>& out);
  void LoadMeanImg(kestro::Stream* file);
  void CreateMeanImg();

  std::unique_ptr<IIterator<DataInst>> base_;
  ImageNormalizeParam param_;
  std::mt19937 random_;
  DataInst out_;
  TBlob offered_;
  /*! \brief For when no memory is offered. */
  OwnImage out_img_{false};
  std::vector<uint8_t> mirrored_pixels_;
  OwnImage mean_img_{false};
  OwnImage mirrored_mean_img_{false};
  bool mean_ready_ = false;
};

/*! \brief A batch before it becomes arrays; the memory belongs to the stage that made it. */
struct TBlobBatch {
  uint32_t batch_size = 0;
  /*! \brief How many examples at the end only fill the batch up. */
  uint32_t num_batch_padd = 0;
  /*! \brief These were taken from the start of the data, where the next pass will leave them out.
   */
  bool wrapped = false;
  /*! \brief The number of each example, or nothing. */
  std::vector<uint32_t> inst_index;
  Blobs data;
};

/*! \brief Packs single examples into batches. */
class BatchLoader : public IIterator<TBlobBatch> {
 public:
  explicit BatchLoader(std::unique_ptr<IIterator<DataInst>> base) : base_(std::move(base)) {}

  void Init(const kestro::parameter::KeyValues& kwargs) override;
  /*!
   * \brief Starts a new pass. If the last batch was filled up from the start of the data, the pass
   *  goes on behind those examples; a second call goes back to the first one.
   */
  void BeforeFirst() override;
  bool Next() override;
  const TBlobBatch& Value() const override { return batch_; }
  void OfferMemory(const TBlob& blob) override { offered_ = blob; }

 private:
  void InitData(const DataInst& first);
  /*! \brief Lays the first field of the next batch into the offered memory, or into its buffer. */
  void ChooseMemory();
  TBlob Slot(size_t field, uint32_t slot) const;
  /*! \brief Puts the next example into a slot; false if there is none. */
  bool AddInstance(uint32_t slot);

  std::unique_ptr<IIterator<DataInst>> base_;
  BatchParam param_;
  TBlobBatch batch_;
  TBlob offered_;
  /*! \brief Of each field: its elements in one example, and the memory of a whole batch. */
  std::vector<size_t> unit_size_;
  std::vector<std::vector<char>> buffers_;
  /*! \brief The pass began behind examples of the last one, and has not given a batch yet. */
  bool continued_ = false;
};

/*! \brief Makes arrays of batches, on a thread of its own and ahead of their use. */
class PrefetcherIter : public IIterator<DataBatch> {
 public:
  /*! \param converts_labels Whether `dtype` is for labels, too. That of pixels may be too small. */
  explicit PrefetcherIter(std::unique_ptr<IIterator<TBlobBatch>> loader,
                          bool converts_labels = false)
      : loader_(std::move(loader)), converts_labels_(converts_labels) {}
  ~PrefetcherIter() override;

  void Init(const kestro::parameter::KeyValues& kwargs) override;
  /*! \brief Starts a new pass, unless this one is whole and still untouched: a rewind would drop
   *  what was read ahead, and the random numbers with it. */
  void BeforeFirst() override;
  bool Next() override;
  /*! \brief The current batch. Its arrays are filled anew only after `prefetch_buffer` more calls
   *  of Next, and not before the engine has done all work on them. */
  const DataBatch& Value() const override;

 private:
  bool Fill(DataBatch** cell);
  void Reset();

  std::unique_ptr<IIterator<TBlobBatch>> loader_;
  bool converts_labels_;
  PrefetcherParam param_;
  /*! \brief Whether this pass leaves no example out and is still to begin. */
  bool is_new_ = true;
  DataBatch* current_ = nullptr;
  /*! \brief The batches that the caller may still be using, the oldest first. */
  std::deque<DataBatch*> held_batches_;
  /*! \brief Batches of this pass: made, and given to the caller. */
  size_t filled_ = 0;
  size_t taken_ = 0;
  kestro::ThreadedIter<DataBatch> producer_;
};

}  // namespace quorvel::io
