/*
 * Works out the targets for training a detector: for each anchor the offsets to its object, a mask
 * for those offsets and a class. The labels of all images are counted first. Then each image is
 * handled on its own: Matching pairs anchors with labels, positives are encoded, and with mining
 * on, some of the other anchors become background. The class written to all anchors at the start
 * is what the untouched ones keep.
 */
#include <vexil/math.h>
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

struct MultiBoxTargetParam : public kestro::Parameter<MultiBoxTargetParam> {
  // With 0 or less, only the anchors that labels claim for themselves are positive.
  float overlap_threshold;
  // Given to all anchors of an image without labels, and with mining to those neither positive nor
  // chosen as negatives.
  float ignore_label;
  float negative_mining_ratio;
  float negative_mining_thresh;
  // Counts only while mining is on, and then even for an image whose labels found no anchor.
  int minimum_negative_samples;
  FloatList variances;
  KESTRO_DECLARE_PARAMETER(MultiBoxTargetParam) {
    KESTRO_DECLARE_FIELD(overlap_threshold)
        .set_default(0.5f)
        .describe("Anchor-GT overlap threshold to be regarded as a possitive match.");
    KESTRO_DECLARE_FIELD(ignore_label).set_default(-1.0f).describe("Label for ignored anchors.");
    KESTRO_DECLARE_FIELD(negative_mining_ratio)
        .set_default(-1.0f)
        .describe("Max negative to positive samples ratio, use -1 to disable mining");
    KESTRO_DECLARE_FIELD(negative_mining_thresh)
        .set_default(0.5f)
        .describe("Threshold used for negative mining.");
    KESTRO_DECLARE_FIELD(minimum_negative_samples)
        .set_default(0)
        .describe("Minimum number of negative samples.");
    KESTRO_DECLARE_FIELD(variances)
        .set_default({{0.1f, 0.1f, 0.2f, 0.2f}})
        .describe("Variances to be encoded in box regression target.");
  }

  bool Mines() const { return negative_mining_ratio > 0; }
};

enum Inputs { kAnchor, kLabel, kClsPred };
enum Outputs { kLocTarget, kLocMask, kClsTarget };

/*! \brief Numbers in a label: the class and the corners. */
constexpr size_t kLabelSize = 5;

/*! \brief The labels of an image before the first row of padding, which must be -1 throughout. */
template <typename T>
size_t CountLabels(const T* label, size_t rows) {
  for (size_t i = 0; i < rows; ++i, label += kLabelSize) {
    if (label[0] != T(-1)) continue;
    for (size_t k = 1; k < kLabelSize; ++k) CHECK_EQ(static_cast<float>(label[k]), -1.0f);
    return i;
  }
  return rows;
}

/*! \brief Which anchors of an image are to find which of its labels. */
template <typename T>
class Matching {
 public:
  // The public vectors are filled here and only read afterwards. BestFreeAnchor is called from
  // this body and relies on positive, row_ and both pointers being set by then.
  Matching(const T* anchors, size_t count, const T* labels, size_t num_labels, float threshold)
      : overlap(count, -1.0f),
        label(count),
        positive(count),
        anchors_(anchors),
        labels_(labels),
        row_(count) {
    std::vector<Wish> wishes;
    for (uint32_t k = 0; k < num_labels; ++k) {
      // This call leaves the label's overlaps in row_, which the loop below reads, so it must come
      // first.
      wishes.push_back(BestFreeAnchor(k));
      VEXIL_INDEPENDENT
      for (size_t j = 0; j < count; ++j) {
        const float now = row_[j], best = overlap[j];
        label[j] = now > best ? k : label[j];
        overlap[j] = now > best ? now : best;
      }
    }
    // First every label gets an anchor of its own, the closest pair first. A label looks again only
    // when the anchor it wished for is gone.
    while (!wishes.empty()) {
      // The order is descending, so the least element is the wish with the largest overlap.
      // Suppose label 0 overlaps two anchors by 0.8 and 0.3, and label 1 by 0.7 and 0.4. Label 0
      // takes the first anchor; label 1 finds it gone, looks again and gets the second, though 0.4
      // is below the default threshold.
      const auto first = std::min_element(wishes.begin(), wishes.end());
      // A label that found no free anchor holds exactly kLeastOverlap, so when the best wish is no
      // better, none of the others has an anchor either.
      if (!(first->value > kLeastOverlap)) break;
      // An old wish is never too small, because free anchors only become fewer. The largest wish
      // whose anchor is still free is thus the best pair left, and the others need no refreshing.
      if (positive[first->index]) {
        *first = BestFreeAnchor(first->label);
        continue;
      }
      positive[first->index] = true;
      // Replaces the label that the anchor overlaps most. The entry in overlap is left as it is,
      // so it may belong to another label.
      label[first->index] = first->label;
      wishes.erase(first);
    }
    if (threshold > 0) {
      // Only adds positives. An anchor claimed above keeps the label that claimed it; the others
      // use the label of their largest overlap.
      for (size_t j = 0; j < count; ++j) positive[j] |= overlap[j] > threshold;
    }
  }

  /*! \brief For each anchor: its largest overlap (-1 for none), and its label if it is positive. */
  std::vector<float> overlap;
  std::vector<uint32_t> label;
  std::vector<uint8_t> positive;

 private:
  static constexpr float kLeastOverlap = 1e-6f;

  /*! \brief A label with an overlap and its anchor. */
  struct Wish : vexil::SortElemDescend<float> {
    uint32_t label;
  };

  /*! \brief Leaves the overlaps of the label with all anchors in `row_`. */
  Wish BestFreeAnchor(uint32_t k) {
    const Box<T> box = Box<T>::At(labels_ + k * kLabelSize + 1);
    float* const row = row_.data();
    const size_t count = row_.size();
    VEXIL_INDEPENDENT
    for (size_t j = 0; j < count; ++j) row[j] = CalculateOverlap(Box<T>::At(anchors_ + 4 * j), box);
    // This stands if no free anchor overlaps by more; its index then means nothing.
    Wish wish = {{kLeastOverlap, 0}, k};
    for (size_t j = 0; j < count; ++j) {
      if (row[j] > wish.value && !positive[j]) wish = {{row[j], j}, k};
    }
    return wish;
  }

  const T *const anchors_, *const labels_;
  std::vector<float> row_;
};

struct Larger {
  template <typename T>
  static T Map(T x, T y) {
    return y > x ? y : x;
  }
};
// With the largest value as the shift, exponents are at most 0 and the results lie between 0 and
// 1, so large predictions do not overflow.
struct ShiftedExp {
  template <typename T>
  static auto Map(T x, T shift) {
    return vexil::math::exp(x - shift);
  }
};

/*! \brief For each anchor, the softmax of the likeliest class that is not the background. */
template <typename T>
std::vector<T> ObjectScores(const T* cls_pred, size_t classes, size_t count) {
  // Begins with row 1, the first class after the background, so at least two classes are needed;
  // Make demands them when mining is on.
  std::vector<T> scores(cls_pred + count, cls_pred + 2 * count), largest(count), sums(count);
  for (size_t c = 2; c < classes; ++c) {
    vexil::Map<Larger>(false, count, scores.data(), scores.data(), cls_pred + c * count);
  }
  // Unlike scores, this takes in the background, row 0. Predictions of 1, 3 and 2 for three
  // classes give a largest value of 3 and a sum of exp(-2) + exp(0) + exp(-1), about 1.503, so the
  // score is 1 / 1.503, about 0.665.
  vexil::Map<Larger>(false, count, largest.data(), cls_pred, scores.data());
  for (size_t c = 0; c < classes; ++c) {
    vexil::Map<ShiftedExp>(true, count, sums.data(), cls_pred + c * count, largest.data());
  }
  vexil::Map<ShiftedExp>(false, count, scores.data(), scores.data(), largest.data());
  vexil::Map<vexil::op::div>(false, count, scores.data(), scores.data(), sums.data());
  return scores;
}

template <typename T>
class MultiBoxTargetOp : public DetectionOp<T> {
 public:
  explicit MultiBoxTargetOp(const MultiBoxTargetParam& param) : param_(param) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const size_t images = in_data[kLabel].shape_[0], rows = in_data[kLabel].shape_[1];
    const size_t classes = in_data[kClsPred].shape_[1], count = in_data[kAnchor].shape_[1];
    const T* const anchors = in_data[kAnchor].dptr<T>();
    const auto labels = [&](size_t i) { return in_data[kLabel].dptr<T>() + i * rows * kLabelSize; };
    std::vector<size_t> num_labels;
    // Counting comes before any output is touched, so malformed padding is refused early.
    for (size_t i = 0; i < images; ++i) num_labels.push_back(CountLabels(labels(i), rows));

    StoredOutput<T> outputs[] = {{out_data[kLocTarget], req[kLocTarget]},
                                 {out_data[kLocMask], req[kLocMask]},
                                 {out_data[kClsTarget], req[kClsTarget]}};
    kestro::ParallelFor(images, 1024 / count + 1, [&](size_t i, size_t end) {
      for (; i < end; ++i) {
        T* const loc_target = outputs[kLocTarget].data() + i * count * 4;
        T* const loc_mask = outputs[kLocMask].data() + i * count * 4;
        T* const cls_target = outputs[kClsTarget].data() + i * count;
        // Without mining, the anchors of an image with labels start as background. With it they
        // start as ignored, and MineNegatives picks the background.
        const bool ignores = num_labels[i] == 0 || param_.Mines();
        std::fill_n(loc_target, count * 4, T(0));
        std::fill_n(loc_mask, count * 4, T(0));
        std::fill_n(cls_target, count, T(ignores ? param_.ignore_label : 0));
        if (num_labels[i] == 0) continue;

        const Matching<T> matching(anchors, count, labels(i), num_labels[i],
                                   param_.overlap_threshold);
        for (size_t j = 0; j < count; ++j) {
          if (!matching.positive[j]) continue;
          const T* const label = labels(i) + matching.label[j] * kLabelSize;
          cls_target[j] = label[0] + T(1);  // 0 is the background
          std::fill_n(loc_mask + 4 * j, 4, T(1));
          Encode(Box<float>::At(anchors + 4 * j), Box<float>::At(label + 1), loc_target + 4 * j);
        }
        if (param_.Mines()) {
          const T* const cls_pred = in_data[kClsPred].dptr<T>() + i * classes * count;
          // Runs after the positives are written and changes only anchors that are not positive.
          MineNegatives(matching, ObjectScores(cls_pred, classes, count), cls_target);
        }
      }
    });
    for (StoredOutput<T>& output : outputs) output.Commit();
  }

 private:
  /*! \brief How an anchor must be moved and scaled to become a box. */
  void Encode(Box<float> anchor, Box<float> box, T* target) const {
    const std::vector<float>& variances = param_.variances.info;
    // With equal variances this is the inverse of TransformLocations in multibox_detection.cc. An
    // anchor of width 0.2 centred at 0.3 and a box centred at 0.32 differ by 0.02; divided by the
    // width that is 0.1, and divided by a variance of 0.1 the target is 1.
    target[0] = (box.center_x() - anchor.center_x()) / anchor.width() / variances[0];
    target[1] = (box.center_y() - anchor.center_y()) / anchor.height() / variances[1];
    target[2] = std::log(box.width() / anchor.width()) / variances[2];
    target[3] = std::log(box.height() / anchor.height()) / variances[3];
  }

  /*! \brief Makes background of the anchors far from any label that look most like objects. */
  void MineNegatives(const Matching<T>& matching, const std::vector<T>& scores,
                     T* cls_target) const {
    std::vector<vexil::SortElemDescend<float>> candidates;
    candidates.reserve(scores.size());
    size_t num_positive = 0;
    for (size_t j = 0; j < scores.size(); ++j) {
      if (matching.positive[j]) {
        ++num_positive;
      } else if (0 <= matching.overlap[j] && matching.overlap[j] < param_.negative_mining_thresh) {
        candidates.push_back({float(scores[j]), j});
      }
    }
    // In this order NaN, of an infinite ratio without positives, gives way to the minimum.
    const double wanted = std::max<double>(std::max(param_.minimum_negative_samples, 0),
                                           num_positive * param_.negative_mining_ratio);
    // Five positives at a ratio of 0.5 want 2.5 negatives, which is cut to 2. Taking the minimum
    // in floating point, before the conversion, also bounds an infinite product.
    const size_t num_negative = std::min<double>(wanted, candidates.size());
    // Only which candidates come first matters, not their order, so a full sort is not needed.
    std::nth_element(candidates.begin(), candidates.begin() + num_negative, candidates.end());
    for (size_t i = 0; i < num_negative; ++i) cls_target[candidates[i].index] = T(0);
  }

  const MultiBoxTargetParam param_;
};

class MultiBoxTargetProp
    : public MultiBoxProperty<MultiBoxTargetProp, MultiBoxTargetParam, MultiBoxTargetOp> {
 public:
  std::string TypeString() const override { return "_contrib_MultiBoxTarget"; }
  std::vector<std::string> ListArguments() const override {
    return {"anchor", "label", "cls_pred"};
  }
  std::vector<std::string> ListOutputs() const override {
    return {"loc_target", "loc_mask", "cls_target"};
  }
  /*! \brief Only mining needs classes. */
  bool AcceptsEmptyInputs() const override { return true; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 3U) << "Input: [anchor, label, clsPred]";
    const TShape &ashape = (*in_shape)[kAnchor], &lshape = (*in_shape)[kLabel];
    const TShape& pshape = (*in_shape)[kClsPred];
    CHECK_EQ(ashape.ndim(), 3U) << "Anchor should be batch shared N*4 tensor";
    // A 0 here is a size not known yet; inference then stops at the test of the whole shape below.
    if (ashape[0] != 0) {
      CHECK_EQ(ashape[0], 1U) << "Anchors are shared across batches, first dim=1";
    }
    CHECK_GT(ashape[1], 0U) << "Number boxes should > 0";
    if (shape_is_none(ashape)) return false;
    CHECK_EQ(ashape[2], 4U) << "Box dimension should be 4: [xmin-ymin-xmax-ymax]";
    CHECK_EQ(lshape.ndim(), 3U) << "Label should be [batch-num_labels-5] tensor";
    CHECK_GT(lshape[1], 0U) << "Padded label should > 0";
    if (lshape[2] == 0) return false;
    CHECK_EQ(lshape[2], kLabelSize) << "Label should be [batch-num_labels-5] tensor";
    CHECK_EQ(pshape.ndim(), 3U) << "Prediction: [nbatch-num_classes-num_anchors]";
    if (pshape[2] == 0) return false;
    CHECK_EQ(pshape[2], ashape[1]) << "Number of anchors mismatch";
    const TShape corners = {lshape[0], vexil::ToDimension(ashape.Size())};
    *out_shape = {corners, corners, {lshape[0], ashape[1]}};
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // Backward reads none of these arrays, as it writes nothing but zeros.
    return {};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    const TShape &lshape = in_shape[kLabel], &pshape = in_shape[kClsPred];
    CHECK_EQ(param_.variances.info.size(), 4U) << "Variance size must be 4";
    // InferShape does not compare these, and images are addressed by number in both.
    CHECK_EQ(pshape[0], lshape[0]) << "cls_pred and label differ in their batch sizes";
    if (param_.Mines()) {
      CHECK_GE(pshape[1], 2U) << "negative mining needs a class beside the background";
      // Candidates need an overlap of at least 0 and below this value, so with 0 or less none
      // could be chosen.
      CHECK_GT(param_.negative_mining_thresh, 0);
    }
    return CreateOp(dtype);
  }
};

REGISTER_LAYER("_contrib_MultiBoxTarget", MultiBoxTargetProp)
    .describe("Compute Multibox training targets")
    .add_argument("anchor", "Symbol", "Generated anchor boxes.")
    .add_argument("label", "Symbol", "Object detection labels.")
    .add_argument("cls_pred", "Symbol", "Class predictions.")
    .add_arguments(MultiBoxTargetParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
