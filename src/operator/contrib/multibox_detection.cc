/*
 * Turns class probabilities, predicted offsets and anchors into a fixed number of detection
 * records per image. For each anchor the likeliest class beside the background is chosen, weak
 * ones are dropped and the rest are decoded into boxes. Where suppression is on, they are sorted
 * by score before that, so that the weaker of two overlapping boxes loses its class. Images share
 * the anchors but write separate stretches of the output, which lets them run in parallel. The
 * operator relies on the checks of shapes and parameters that the property makes first.
 */
#include <vexil/score.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "operator/contrib/box.h"
#include "operator/contrib/detection_layer.h"
#include "operator/contrib/float_list.h"

namespace quorvel {
namespace op {
namespace {

struct MultiBoxDetectionParam : public kestro::Parameter<MultiBoxDetectionParam> {
  bool clip;
  float threshold;
  int background_id;  // Without effect: the background is always class 0.
  // Suppression happens for values above 0 and up to 1; a value outside that range turns it off.
  float nms_threshold;
  bool force_suppress;
  FloatList variances;
  KESTRO_DECLARE_PARAMETER(MultiBoxDetectionParam) {
    KESTRO_DECLARE_FIELD(clip).set_default(true).describe("Clip out-of-boundary boxes.");
    KESTRO_DECLARE_FIELD(threshold).set_default(0.01f).describe(
        "Threshold to be a positive prediction.");
    KESTRO_DECLARE_FIELD(background_id).set_default(0).describe("Background id.");
    KESTRO_DECLARE_FIELD(nms_threshold)
        .set_default(0.5f)
        .describe("Non-maximum suppression threshold.");
    KESTRO_DECLARE_FIELD(force_suppress)
        .set_default(false)
        .describe("Suppress all detections regardless of class_id.");
    KESTRO_DECLARE_FIELD(variances)
        .set_default({{0.1f, 0.1f, 0.2f, 0.2f}})
        .describe("Variances to be decoded from box regression output.");
  }
};

enum Inputs { kClsProb, kLocPred, kAnchor };
/*! \brief A row of the output. The class is -1 if it is suppressed, and all is if it is unused. */
enum Columns { kClass, kScore, kCorners, kRecordSize = kCorners + 4 };

template <typename T>
class MultiBoxDetectionOp : public DetectionOp<T> {
 public:
  explicit MultiBoxDetectionOp(const MultiBoxDetectionParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    CHECK_EQ(in_data.size(), 3U) << "Input: [cls_prob, loc_pred, anchor]";
    const TShape& shape = in_data[kClsProb].shape_;
    const size_t classes = shape[1], count = shape[2];
    StoredOutput<T> out(out_data[0], req[0]);
    // The second argument shrinks as images get more anchors: 11 for 100 anchors, 1 from 1025 on.
    // InferShape refuses a count of 0, which this division could not take.
    kestro::ParallelFor(shape[0], 1024 / count + 1, [&](size_t image, size_t end) {
      for (; image < end; ++image) {
        Detect(classes, count, in_data[kClsProb].dptr<T>() + image * classes * count,
               in_data[kLocPred].dptr<T>() + image * count * 4, in_data[kAnchor].dptr<T>(),
               out.data() + image * count * kRecordSize);
      }
    });
    out.Commit();
  }

 private:
  /*! \brief Fills the records of one image, which has `count` anchors. */
  void Detect(size_t classes, size_t count, const T* cls_prob, const T* loc_pred, const T* anchors,
              T* records) const {
    // The start lies below 0, so that even a probability of 0 wins a class. NaN never compares as
    // greater; an anchor with nothing else keeps id 0 and is dropped below.
    std::vector<T> scores(count, T(-1));
    std::vector<uint32_t> ids(count, 0);
    // Class 0, the background, is skipped. With equal probabilities the lower class stays, as only
    // a greater one replaces it.
    for (uint32_t id = 1; id < classes; ++id) {
      const T* const probabilities = cls_prob + id * count;
      VEXIL_INDEPENDENT
      for (size_t j = 0; j < count; ++j) {
        const T probability = probabilities[j], best = scores[j];
        ids[j] = probability > best ? id : ids[j];
        scores[j] = probability > best ? probability : best;
      }
    }
    std::vector<vexil::SortElemDescend<T>> found;
    for (size_t j = 0; j < count; ++j) {
      if (ids[j] > 0 && !(scores[j] < param_.threshold)) found.push_back({scores[j], j});
    }
    const bool suppresses = !(param_.nms_threshold <= 0 || param_.nms_threshold > 1);
    // NonMaximumSuppression expects the best box first. Without suppression the records stay in
    // the order of the anchors.
    if (suppresses) std::sort(found.begin(), found.end());

    // The records that may suppress each other.
    std::vector<std::vector<T*>> rivals(suppresses ? classes : 0);
    T* record = records;
    for (const auto& [score, j] : found) {
      // The background is not counted in the output, so class 1 is written as 0.
      record[kClass] = T(ids[j] - 1);
      record[kScore] = score;
      TransformLocations(Box<T>::At(anchors + 4 * j), loc_pred + 4 * j).Store(record + kCorners);
      // The lists keep the order by score. With force_suppress all classes meet in list 0, which
      // is otherwise empty because the ids found start at 1.
      if (suppresses) rivals[param_.force_suppress ? 0 : ids[j]].push_back(record);
      record += kRecordSize;
    }
    std::fill(record, records + count * kRecordSize, T(-1));
    // A record is in one list only, so the lists can be worked on in parallel.
    kestro::ParallelForMeasured(rivals.size(), 1, [&](size_t id, size_t end) {
      for (; id < end; ++id) {
        NonMaximumSuppression<T> suppression(param_.nms_threshold, T(0));
        for (T* rival : rivals[id]) {
          // Only the class is overwritten; score and corners stay readable.
          if (!suppression.Offer(Box<T>::At(rival + kCorners))) rival[kClass] = T(-1);
        }
      }
    });
  }

  /*! \brief Moves and scales an anchor as predicted. */
  Box<T> TransformLocations(Box<T> anchor, const T* prediction) const {
    // An anchor from 0.2 to 0.4 has width 0.2 and centre 0.3. With variance 0.1, a first
    // prediction of 1 moves the centre by 0.1 * 0.2 to 0.32. A third prediction of 0 keeps the
    // width, as exp(0) is 1, so the box runs from 0.22 to 0.42.
    const auto offset = [&](int i) { return T(prediction[i] * param_.variances.info[i]); };
    const T x = offset(0) * anchor.width() + anchor.center_x();
    const T y = offset(1) * anchor.height() + anchor.center_y();
    const T half_width = std::exp(double(offset(2))) * anchor.width() / 2;
    const T half_height = std::exp(double(offset(3))) * anchor.height() / 2;
    const auto clipped = [&](T v) { return param_.clip ? std::max(T(0), std::min(T(1), v)) : v; };
    return {clipped(x - half_width), clipped(y - half_height), clipped(x + half_width),
            clipped(y + half_height)};
  }

  const MultiBoxDetectionParam param_;
};

class MultiBoxDetectionProp
    : public MultiBoxProperty<MultiBoxDetectionProp, MultiBoxDetectionParam, MultiBoxDetectionOp> {
 public:
  std::string TypeString() const override { return "_contrib_MultiBoxDetection"; }
  std::vector<std::string> ListArguments() const override {
    return {"cls_prob", "loc_pred", "anchor"};
  }
  /*! \brief Without classes nothing is detected. */
  bool AcceptsEmptyInputs() const override { return true; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 3U) << "Inputs: [cls_prob, loc_pred, anchor]";
    const TShape &cshape = (*in_shape)[kClsProb], &lshape = (*in_shape)[kLocPred];
    const TShape& ashape = (*in_shape)[kAnchor];
    CHECK_EQ(cshape.ndim(), 3U) << "Provided: " << cshape;
    CHECK_EQ(lshape.ndim(), 2U) << "Provided: " << lshape;
    CHECK_EQ(ashape.ndim(), 3U) << "Provided: " << ashape;
    // A size of 0 is one not known yet, so inference waits. A count of 0 anchors goes on to the
    // checks instead and fails there.
    if (ashape[1] > 0 && (cshape[2] == 0 || lshape[1] == 0 || ashape[2] == 0)) return false;
    CHECK_EQ(cshape[2], ashape[1]) << "Number of anchors mismatch";
    // In 64 bits the product cannot wrap round.
    CHECK_EQ(uint64_t{cshape[2]} * 4, lshape[1]) << "# anchors mismatch with # loc";
    CHECK_GT(ashape[1], 0U) << "Number of anchors must > 0";
    CHECK_EQ(ashape[2], 4U);
    *out_shape = {{cshape[0], ashape[1], kRecordSize}};
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    const std::vector<float>& variances = param_.variances.info;
    CHECK_EQ(variances.size(), 4U) << "Variance size must be 4";
    CHECK_EQ(in_shape[kAnchor][0], 1U)
        << "TBlob.get_with_shape: new and old shape do not match total elements";
    // Spare rows are allowed and go unread.
    CHECK_GE(in_shape[kLocPred][0], in_shape[kClsProb][0]) << "loc_pred needs a row for each image";
    return CreateOp(dtype);
  }
};

REGISTER_LAYER("_contrib_MultiBoxDetection", MultiBoxDetectionProp)
    .describe("Convert multibox detection predictions.")
    .add_argument("cls_prob", "Symbol", "Class probabilities.")
    .add_argument("loc_pred", "Symbol", "Location regression predictions.")
    .add_argument("anchors", "Symbol", "Multibox prior anchor boxes")
    .add_arguments(MultiBoxDetectionParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
