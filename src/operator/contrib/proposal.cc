/*
 * Turns the scores and box deltas of a region proposal network into a fixed number of boxes for
 * one image. ProposalProp settles the shapes and makes a ProposalOp, whose constructor computes
 * the anchors of one cell. Forward has Propose shift these anchors over the map and fill a scratch
 * array with scored boxes, then ranks that array in place and passes the best through suppression.
 * Survivors move to the front of the same array, from which the output rows are copied.
 * CheckScores must pass first, since the later steps rely on at least one box.
 */
#include <vexil/score.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "operator/contrib/box.h"
#include "operator/contrib/detection_layer.h"
#include "operator/contrib/float_list.h"

namespace quorvel {
namespace op {
namespace {

// Settings of the layer. scales and ratios fix the number of anchors, and so the channels of the
// inputs: 4 scales and 3 ratios make 12 anchors, 24 channels of scores and 48 of deltas.
struct ProposalParam : public kestro::Parameter<ProposalParam> {
  // Candidates that suppression may look at, best first. Zero or less means no limit.
  int rpn_pre_nms_top_n;
  int rpn_post_nms_top_n;
  float threshold;
  // Multiplied by the scale in im_info before use: 16 at a scale of 1.5 asks for 24 pixels.
  int rpn_min_size;
  FloatList scales;
  FloatList ratios;
  int feature_stride;
  bool output_score;
  bool iou_loss;
  KESTRO_DECLARE_PARAMETER(ProposalParam) {
    KESTRO_DECLARE_FIELD(rpn_pre_nms_top_n)
        .set_default(6000)
        .describe("Number of top scoring boxes to keep after applying NMS to RPN proposals");
    KESTRO_DECLARE_FIELD(rpn_post_nms_top_n)
        .set_default(300)
        .describe(
            "Overlap threshold used for non-maximumsuppresion(suppress boxes with IoU >= this "
            "threshold");
    KESTRO_DECLARE_FIELD(threshold).set_default(0.7f).describe(
        "NMS value, below which to suppress.");
    KESTRO_DECLARE_FIELD(rpn_min_size)
        .set_default(16)
        .describe("Minimum height or width in proposal");
    KESTRO_DECLARE_FIELD(scales)
        .set_default({{4, 8, 16, 32}})
        .describe("Used to generate anchor windows by enumerating scales");
    KESTRO_DECLARE_FIELD(ratios)
        .set_default({{0.5f, 1, 2}})
        .describe("Used to generate anchor windows by enumerating ratios");
    KESTRO_DECLARE_FIELD(feature_stride)
        .set_default(16)
        .describe(
            "The size of the receptive field each unit in the convolution layer of the rpn,for "
            "example the product of all stride's prior to this layer.");
    KESTRO_DECLARE_FIELD(output_score).set_default(false).describe("Add score to outputs");
    KESTRO_DECLARE_FIELD(iou_loss).set_default(false).describe("Usage of IoU Loss");
  }
};

enum Inputs { kClsProb, kBBoxPred, kImInfo };
enum Outputs { kOut, kScore };
/*! \brief The row of im_info. */
enum ImageInfo { kImageHeight, kImageWidth, kImageScale };

/*! \brief Corners are pixels that belong to the box: this is what it measures beyond them. */
constexpr float kPixel = 1;
/*! \brief The score of boxes that are too small, or whose cell is padding. */
constexpr float kDemoted = -1;

struct Proposal : vexil::SortElemDescend<float> {
  Box<float> box;
};

/*! \brief The anchors of the first cell: for each ratio, all scales. */
std::vector<Box<float>> MakeAnchors(const ProposalParam& param) {
  const float side = param.feature_stride, center = 0.5 * (side - 1);
  std::vector<Box<float>> anchors;
  for (float ratio : param.ratios.info) {
    for (float scale : param.scales.info) {
      // Sides are rounded before the scale is applied, so the sizes of one ratio are multiples of
      // the same base. With a stride of 16, a ratio of 0.5 and a scale of 4: 256 / 0.5 = 512, the
      // root 22.6 rounds to 23, the width is 92 and the height 12 * 4 = 48. The anchor becomes
      // (-38, -16, 53, 31).
      const float width = std::floor(std::sqrt(std::floor(side * side / ratio)) + 0.5f) * scale;
      const float height = std::floor(width / scale * ratio + 0.5f) * scale;
      const float dx = 0.5f * (width - kPixel), dy = 0.5f * (height - kPixel);
      anchors.push_back({center - dx, center - dy, center + dx, center + dy});
    }
  }
  return anchors;
}

/*! \brief Along one axis: moves the centre by a part of the size, and scales by a logarithm. */
void MoveAndScale(float move, float log_scale, float* from, float* to) {
  // Both ends are read before either is written. From 0 to 15 the size is 16 and the centre 7.5; a
  // move of 0.5 and a log_scale of 0 give a centre of 15.5 and the ends 8 and 23.
  const float size = *to - *from + kPixel;
  const float center = move * size + float(*from + 0.5 * (size - 1.0));
  const float new_size = size * std::exp(double{log_scale});
  *from = center - 0.5 * (new_size - 1.0);
  *to = center + 0.5 * (new_size - 1.0);
}

/*! \brief Moves a box by parts of its size, and scales it by logarithms. */
Box<float> BBoxTransformInv(Box<float> box, const float* deltas) {
  MoveAndScale(deltas[0], deltas[2], &box.left, &box.right);
  MoveAndScale(deltas[1], deltas[3], &box.top, &box.bottom);
  return box;
}

/*! \brief Refuses what is not one image with two scores for each anchor of each cell. */
void CheckScores(const ProposalParam& param, const TShape& cls_prob) {
  CHECK_EQ(cls_prob[0], 1U) << "Sorry, multiple images each device is not implemented.";
  const size_t num_anchors = cls_prob[1] / 2;
  CHECK_EQ(num_anchors, param.ratios.info.size() * param.scales.info.size());
  CHECK(num_anchors > 0 && cls_prob.Size() > 0) << "there are no boxes to propose";
}

class ProposalOp : public DetectionOp<float> {
 public:
  explicit ProposalOp(const ProposalParam& param) : param_(param), anchors_(MakeAnchors(param)) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    CheckScores(param_, in_data[kClsProb].shape_);  // CreateOperator has seen no shapes
    const size_t count = anchors_.size() * in_data[kClsProb].shape_.ProdShape(2, 4);
    Proposal* const proposals = ctx.requested[0].get_space<Proposal>(count);
    Propose(in_data, proposals);

    const size_t pre_nms_top_n =
        param_.rpn_pre_nms_top_n > 0 ? std::min<size_t>(param_.rpn_pre_nms_top_n, count) : count;
    const size_t rows = param_.rpn_post_nms_top_n;
    // An overlap of just the threshold does not suppress here.
    NonMaximumSuppression<float> suppression(
        std::nextafter(param_.threshold, std::numeric_limits<float>::infinity()), kPixel);
    // Kept boxes are written over the front of the array. kept_count cannot pass i, so this
    // touches entries that were offered already, and the sorting below starts at i and leaves them
    // alone.
    size_t kept_count = 0;
    // As a rule the best few fill the output, so more are put in order only when they are needed.
    for (size_t i = 0, sorted = 0; i < pre_nms_top_n && kept_count < rows; ++i) {
      // The sorted part ends here, so the best of the rest are moved up and put in order. With 300
      // rows and a limit of 6000, sorted grows to 1200, 4800 and 6000. nth_element looks through
      // to count, because a good box may lie anywhere beyond the limit.
      if (i == sorted) {
        sorted = std::min(pre_nms_top_n, 4 * std::max(sorted, rows));
        std::nth_element(proposals + i, proposals + sorted, proposals + count);
        std::sort(proposals + i, proposals + sorted);
      }
      if (suppression.Offer(proposals[i].box)) proposals[kept_count++] = proposals[i];
    }

    StoredOutput<float> out(out_data[kOut], req[kOut]);
    // Without output_score the score is a hidden output, and its own request is not consulted.
    StoredOutput<float> score(out_data[kScore], param_.output_score ? req[kScore] : kWriteTo);
    for (size_t row = 0; row < rows; ++row) {
      // Too few survivors are repeated in turn: 2 boxes fill 5 rows as 0, 1, 0, 1, 0. With 0 rows
      // the loop is skipped, and with it the division by a kept_count of 0.
      const Proposal& proposal = proposals[row % kept_count];
      out.data()[5 * row] = 0;  // the image
      proposal.box.Store(out.data() + 5 * row + 1);
      score.data()[row] = proposal.value;
    }
    out.Commit();
    score.Commit();
  }

 private:
  /*! \brief Makes a proposal of each anchor of each cell. */
  void Propose(const Blobs& in_data, Proposal* proposals) const {
    const int64_t height = in_data[kClsProb].shape_[2], width = in_data[kClsProb].shape_[3];
    const size_t cells = height * width;
    const float* const image = in_data[kImInfo].dptr<float>();
    // The map may be larger than the image.
    const int real_height = vexil::Cast<int>(image[kImageHeight] / param_.feature_stride);
    // Cells from here on are padding: an image width of 592 at a stride of 16 gives 37, so columns
    // 37 and up are demoted.
    const int real_width = vexil::Cast<int>(image[kImageWidth] / param_.feature_stride);
    CHECK_GE(height, real_height) << height << " " << real_height << "\n";
    CHECK_GE(width, real_width) << width << " " << real_width << "\n";
    const float min_size = param_.rpn_min_size * image[kImageScale];
    // The probabilities of the background come first.
    const float* const scores = in_data[kClsProb].dptr<float>() + anchors_.size() * cells;
    const float* const deltas = in_data[kBBoxPred].dptr<float>();
    kestro::ParallelForMeasured(cells, 16, [&](size_t cell, size_t end) {
      for (; cell < end; ++cell) {
        const int64_t row = cell / width, column = cell % width;
        const float x = column * param_.feature_stride, y = row * param_.feature_stride;
        const bool is_padding = row >= real_height || column >= real_width;
        for (size_t a = 0; a < anchors_.size(); ++a) {
          // Channels are planes of `cells` values, four planes for an anchor. With 6 cells, anchor
          // 1 and cell 2, the deltas lie at 26, 32, 38 and 44.
          const float* const delta = deltas + 4 * a * cells + cell;
          const float d[] = {delta[0], delta[cells], delta[2 * cells], delta[3 * cells]};
          Box<float> box = anchors_[a] + Box<float>{x, y, x, y};
          box = param_.iou_loss ? box + Box<float>::At(d) : BBoxTransformInv(box, d);
          box = box.Clipped(image[kImageWidth] - kPixel, image[kImageHeight] - kPixel);
          float score = is_padding ? kDemoted : scores[a * cells + cell];
          if (box.width() + kPixel < min_size || box.height() + kPixel < min_size) {
            // The size is tested after clipping, which can shrink a box below the minimum. The
            // enlarged box may reach outside the image: at a minimum of 16, one from 0 to 3
            // becomes -8 to 11. It stays in the array and can still fill rows when better boxes
            // run out.
            const float margin = min_size / 2;
            box = box + Box<float>{-margin, -margin, margin, margin};
            score = kDemoted;
          }
          // The index depends on cell and anchor alone, so threads write to separate entries,
          // however the cells are divided among them.
          const size_t index = cell * anchors_.size() + a;
          proposals[index] = {{score, index}, box};
        }
      }
    });
  }

  const ProposalParam param_;
  const std::vector<Box<float>> anchors_;
};

class ProposalProp : public Float32OfAnyShape<LayerProperty<ProposalProp, ProposalParam>> {
 public:
  std::string TypeString() const override { return "_contrib_Proposal"; }
  std::vector<std::string> ListArguments() const override {
    return {"cls_prob", "bbox_pred", "im_info"};
  }
  std::vector<std::string> ListOutputs() const override { return {"output", "score"}; }
  int NumVisibleOutputs() const override { return param_.output_score ? 2 : 1; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 3U) << "Input:[cls_prob, bbox_pred, im_info]";
    const TShape& dshape = (*in_shape)[kClsProb];
    if (dshape.ndim() == 0) return false;
    CHECK_GE(dshape.ndim(), 4U) << "cls_prob should be 4D: batch-channel-y-x";
    // A negative number would turn into a huge dimension when converted to uint32_t below.
    CHECK_GE(param_.rpn_post_nms_top_n, 0);
    const uint32_t deltas = vexil::ToDimension(2 * size_t{dshape[1]});
    AssignShape(in_shape, kBBoxPred, {dshape[0], deltas, dshape[2], dshape[3]});
    AssignShape(in_shape, kImInfo, {dshape[0], 3});
    const uint32_t rows = param_.rpn_post_nms_top_n;
    *out_shape = {{rows, 5}, {rows, 1}};
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {};
  }
  std::vector<ResourceRequest> ForwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // The shape may still be unknown at this point; Forward repeats the check with the real one.
    if (in_shape[kClsProb].ndim() != 0) CheckScores(param_, in_shape[kClsProb]);
    CHECK_GE(param_.feature_stride, 1);
    return new ProposalOp(param_);
  }
};

REGISTER_LAYER("_contrib_Proposal", ProposalProp)
    .describe("Generate region proposals via RPN")
    .add_argument("cls_score", "Symbol", "Score of how likely proposal is object.")
    .add_argument("bbox_pred", "Symbol", "BBox Predicted deltas from anchors for proposals")
    .add_argument("im_info", "Symbol", "Image size and scale.")
    .add_arguments(ProposalParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
