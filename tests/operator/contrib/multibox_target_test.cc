#include "operator/run_layer.h"

using ::testing::ElementsAreArray;

namespace {

constexpr const char* kTarget = "_contrib_MultiBoxTarget";

struct Classes {
  quorvel::OperatorProperty::KwArgs params;
  Values label;
  std::vector<float> cls_target;
};

void ExpectClasses(const Values& anchors, const Values& cls_pred,
                   const std::vector<Classes>& rows) {
  for (const Classes& row : rows) {
    EXPECT_THAT(RunLayer(kTarget, row.params, {anchors, row.label, cls_pred}).Forward()[2],
                ElementsAreArray(row.cls_target))
        << "row " << &row - rows.data();
  }
}

}  // namespace

TEST(MultiBoxTarget, EncodesTheBoxesOfPositiveAnchors) {
  // The first image has no labels: what follows the padding does not count.
  const std::vector<Values> inputs = {"(1,2,4) 0 0 .5 .25  .5 .5 1 1",
                                      "(2,2,5) -1 -1 -1 -1 -1  0 0 0 1 1"
                                      "        4 .25 0 .5 .5  -1 -1 -1 -1 -1",
                                      "(2,3,2)"};
  CheckOperators<float>({{kTarget,
                          "variances=(0.5,0.25,0.25,0.125) ignore_label=-2",
                          inputs,
                          {"(2,8) 0 0 0 0 0 0 0 0  .5 2 -2.7725887 5.5451774 0 0 0 0",
                           "(2,8) 0 0 0 0 0 0 0 0  1 1 1 1 0 0 0 0", "(2,2) -2 -2 5 0"},
                          GradientIs({"(1,2,4) 0", "(2,2,5) 0", "(2,3,2) 0"})}});
  RunLayer(kTarget, {}, inputs).ExpectRequestsObeyed();
}

TEST(MultiBoxTarget, GivesEachLabelAnAnchorAndThenEachCloseAnchorALabel) {
  ExpectClasses("(1,4,4) 0 0 4 1  0 0 8 1  0 0 3 1  20 0 21 1", "(1,2,4)",
                {
                    // The second anchor overlaps by just the threshold.
                    {{}, "(1,1,5) 0 0 0 4 1", {1, 0, 1, 0}},
                    {{{"overlap_threshold", "0.49"}}, "(1,1,5) 0 0 0 4 1", {1, 1, 1, 0}},
                    {{{"overlap_threshold", "0"}}, "(1,1,5) 0 0 0 4 1", {1, 0, 0, 0}},
                    // The closer label takes the first anchor, the other its next best.
                    {{}, "(1,2,5) 0 0 0 5 1  1 0 0 4 1", {2, 1, 2, 0}},
                    // Of equal labels the first chooses first, and keeps not what the second took.
                    {{}, "(1,2,5) 0 0 0 4 1  1 0 0 4 1", {1, 0, 2, 0}},
                    // Any overlap will do for a label, but there must be one.
                    {{}, "(1,2,5) 0 40 0 41 1  1 20 0 30 1", {0, 0, 0, 2}},
                });
}

TEST(MultiBoxTarget, MinesTheNegativesThatLookMostLikeObjects) {
  // One anchor is positive, one too close to be negative. Of the rest the fourth and fifth lead,
  // by their softmax and not by their raw scores.
  const Values anchors = "(1,6,4) 0 0 4 1  0 0 8 1  9 0 10 1  9 0 10 1  9 0 10 1  9 0 10 1";
  const Values cls_pred = "(1,3,6) 0 0 nan 0 0 9  0 9 0 1 1 8  0 0 0 3 3 7";
  const Values label = "(1,1,5) 0 0 0 4 1", far = "(1,1,5) 0 40 0 41 1";
  const char *const ratio = "negative_mining_ratio", *const least = "minimum_negative_samples";
  ExpectClasses(anchors, cls_pred,
                {
                    {{{ratio, "1.9"}}, label, {1, -1, -1, 0, -1, -1}},
                    {{{ratio, "3"}}, label, {1, -1, -1, 0, 0, 0}},
                    {{{ratio, "1000"}}, label, {1, -1, 0, 0, 0, 0}},
                    {{{ratio, "1e30"}}, label, {1, -1, 0, 0, 0, 0}},
                    {{{ratio, "1"}, {least, "2"}}, label, {1, -1, -1, 0, 0, -1}},
                    {{{ratio, "inf"}, {least, "-1"}}, far, {-1, -1, -1, -1, -1, -1}},
                });
}

TEST(MultiBoxTarget, RefusesInputsThatDoNotFit) {
  const auto row = [](const char* params, const char* label, const char* cls_pred,
                      const char* error) {
    return OperatorCase{kTarget, params, {"(1,3,4)", label, cls_pred}, Fails(error)};
  };
  CheckOperators<float>({
      row("variances=(1,1,1)", "(2,1,5)", "(2,2,3)", "Variance size must be 4"),
      row("", "(2,1,5)", "(1,2,3)", "differ in their batch sizes"),
      row("", "(2,1,5)", "(2,2,4)", "Number of anchors mismatch"),
      row("", "(2,1,6)", "(2,2,3)", "Label should be [batch-num_labels-5] tensor"),
      row("", "(1,1,5) -1 -1 -1 0.7 -1", "(1,2,3)", "(0.7 vs. -1)"),
      row("negative_mining_ratio=3", "(2,1,5)", "(2,1,3)", "a class beside the background"),
      row("negative_mining_ratio=3 negative_mining_thresh=0", "(2,1,5)", "(2,2,3)", "(0 vs. 0)"),
  });
}
