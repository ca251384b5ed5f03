/*
 * Checks the path from scores and box offsets to a fixed number of proposed boxes: anchors are
 * placed on cells, moved by their offsets, clipped to the image, ranked by score and thinned by
 * overlap. A proposal row starts with the image index, followed by pixel corners that count as
 * inside the box. The image input holds height, width and scale. Refusals are tested both through
 * the common checks and by a direct call of Forward.
 */
#include "operator/run_layer.h"

namespace {

constexpr const char* kProposal = "_contrib_Proposal";

/*! \brief A case with one anchor for each cell, which just covers it. */
OperatorCase Cells(int rows, const std::string& params, std::vector<Values> inputs,
                   Expected expected) {
  // The single anchor is 0 0 9 9, ten pixels wide for a stride of 10, so cell n of a row covers
  // 10n to 10n+9. The number of rows is fixed by rpn_post_nms_top_n, whatever number of boxes
  // survives.
  return {kProposal,
          "scales=(1,) ratios=(1,) feature_stride=10 rpn_min_size=4 output_score=1 "
          "rpn_post_nms_top_n=" +
              std::to_string(rows) + " " + params,
          inputs, expected, NoGradient()};
}

}  // namespace

// All scores are equal, so the four anchors of the first cell win by order, with scales changing
// faster than ratios. Ratio 0.5 turns the base of 16 by 16 into 23 by 12, and scale 4 makes that
// 92 by 48: the first row, 62 84 153 131.
TEST(Proposal, MakesAnchorsForAllRatiosAndScales) {
  // The corners are moved by 100, so that none is clipped.
  CheckOperators<float>(
      {{kProposal,
        "scales=(4,8) ratios=(0.5,2) iou_loss=1 rpn_post_nms_top_n=4",
        {"(1,8,20,20) 1", "(1,16,20,20) 100", "(1,3) 320 320 1"},
        {"(4,5) 0 62 84 153 131  0 16 60 199 155  0 86 64 129 151  0 64 20 151 195"},
        GradientIs({"(1,8,20,20) 0", "(1,16,20,20) 0", "(1,3) 0"})}});
}

TEST(Proposal, DecodesRanksAndSuppresses) {
  // The first three scores are those of the background and are not used, high as they are. The
  // cells then rank second, third, first.
  const Values scores = "(1,2,1,3) 9 9 9 .2 .7 .5", still = "(1,4,1,3) 0", image = "(1,3) 10 30 1";
  // The second box grows over the first, which it then overlaps by just 0.5.
  const Values grown = "(1,4,1,3) 0 -10 0  0 0 0  0 0 0  0 0 0";
  // In the third case the centre moves to 14.5 + .3*10 = 17.5 and the width doubles to 20, giving
  // 8 to 27, while the bottom at 11 is clipped to 9. With scale 3 the least side is 12, so the box
  // gets score -1 and is pushed out by 6 on each side, beyond the image. A NaN score ranks behind
  // the numbers.
  CheckOperators<float>({
      // Too few boxes repeat.
      Cells(4, "", {scores, still, image},
            {"(4,5) 0 10 0 19 9  0 20 0 29 9  0 0 0 9 9  0 10 0 19 9", "(4,1) .7 .5 .2 .7"}),
      Cells(3, "rpn_pre_nms_top_n=2", {scores, still, image},
            {"(3,5) 0 10 0 19 9  0 20 0 29 9  0 10 0 19 9", "(3,1) .7 .5 .7"}),
      Cells(1, "", {scores, "(1,4,1,3) 0 .3 0  0 .2 0  0 .6931472 0  0 0 0", image},
            {"(1,5) 0 8 2 27 9", "(1,1) .7"}),
      Cells(3, "iou_loss=1 threshold=0.5", {scores, grown, image},
            {"(3,5) 0 0 0 19 9  0 20 0 29 9  0 0 0 9 9", "(3,1) .7 .5 .2"}),
      Cells(3, "iou_loss=1 threshold=0.49", {scores, grown, image},
            {"(3,5) 0 0 0 19 9  0 20 0 29 9  0 0 0 19 9", "(3,1) .7 .5 .7"}),
      // The last cell is padding, and then all boxes are too small for the scale of the image.
      Cells(3, "", {scores, still, "(1,3) 10 29 1"},
            {"(3,5) 0 10 0 19 9  0 0 0 9 9  0 20 0 28 9", "(3,1) .7 .2 -1"}),
      Cells(1, "", {scores, still, "(1,3) 10 30 3"}, {"(1,5) 0 -6 -6 15 15", "(1,1) -1"}),
      Cells(3, "", {"(1,2,1,5) 0 0 0 0 0 nan .1 nan nan .2", "(1,4,1,5) 0", "(1,3) 10 50 1"},
            {"(3,5) 0 40 0 49 9  0 10 0 19 9  0 0 0 9 9", "(3,1) .2 .1 nan"}),
      // Nine anchors alike: the second box to stay comes after all that are ranked at first.
      {kProposal,
       "scales=(1,1,1,1,1,1,1,1,1) ratios=(1,) rpn_post_nms_top_n=2",
       {"(1,18,1,2) 1", "(1,36,1,2) 0", "(1,3) 16 32 1"},
       {"(2,5) 0 0 0 15 15  0 16 0 31 15"},
       NoGradient()},
  });
  // The scores are an output in both runs, but output_score changes whether they are a visible
  // one.
  for (const char* output_score : {"0", "1"}) {
    RunLayer(kProposal, {{"output_score", output_score}},
             {"(1,24,2,2)", "(1,48,2,2)", "(1,3) 32 32 1"})
        .ExpectRequestsObeyed();
  }
}

// An image may need fewer cells than the map has, as with padding, but not more: a height of 20
// needs two rows of cells here.
TEST(Proposal, RefusesInputsThatDoNotFit) {
  const Values image = "(1,3) 10 10 1";
  CheckOperators<float>({
      Cells(1, "", {"(2,2,1,1)", "(2,4,1,1)", "(2,3)"}, Fails("multiple images")),
      Cells(1, "", {"(1,4,1,1)", "(1,8,1,1)", image}, Fails("(2 vs. 1)")),
      Cells(1, "", {"(1,2,0,1)", "(1,4,0,1)", image}, Fails("no boxes to propose")),
      Cells(1, "", {"(1,2,1)", "(1,4,1)", image}, Fails("cls_prob should be 4D")),
      Cells(1, "", {"(1,2,1,1)", "(1,4,1,2)", image}, Fails("Shape inconsistent")),
      Cells(1, "", {"(1,2,1,1)", "(1,4,1,1)", "(1,3) 20 10 1"}, Fails("(1 vs. 2) 1 2")),
      Cells(-1, "", {"(1,2,1,1)", "(1,4,1,1)", image}, Fails("(-1 vs. 0)")),
      {kProposal, "feature_stride=0", {"(1,24,1,1)", "(1,48,1,1)", image}, Fails("(0 vs. 1)")},
  });
}

// Without shapes there is nothing to check when the operator is made, so Forward has to. Two
// channels hold the scores of one anchor where the default parameters ask for twelve, and one blob
// is enough to find that out.
TEST(Proposal, RefusesThemInItsPassIfItWasMadeWithoutShapes) {
  const std::unique_ptr<quorvel::OperatorProperty> layer(
      quorvel::OperatorProperty::Create(kProposal));
  layer->Init({});
  const std::unique_ptr<quorvel::Operator> op(layer->CreateOperator({}));
  float scores[2] = {};
  const quorvel::TBlob cls_prob(scores, {1, 2, 1, 1}, vexil::cpu::kDevMask, vexil::kFloat32);
  EXPECT_ERROR(op->Forward({}, {cls_prob}, {}, {}, {}), "(1 vs. 12)");
}
