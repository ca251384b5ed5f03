/*
 * Runs the detection layer on small hand-computed inputs: class scores, box offsets and anchors go
 * in, and one row of class, score and four corners comes out for each anchor. The tests follow the
 * order of the work: decoding and thresholding first, then suppression among the boxes that
 * remain, then the shapes that are refused. Class numbers in the output leave out the background,
 * and -1 marks a row that is no detection.
 */
#include "operator/run_layer.h"

namespace {

constexpr const char* kDetection = "_contrib_MultiBoxDetection";

}  // namespace

TEST(MultiBoxDetection, DecodesTheBestClassOfEachAnchor) {
  const Values anchors = "(1,2,4) 0 0 .5 .25  .5 .5 1 1";
  // The second image has a tie just at the threshold, and a NaN.
  const Values cls_prob = "(2,3,2) .9 0 .1 .25 0 .75  0 0 .5 nan .5 .25";
  // The second anchor has centre .75 and sides .5. Its offsets give x .75 + 1*.1*.5 = .8, y .75 -
  // 1*.2*.5 = .65 and width .5*exp(2.7725887*.25) = 1, so the box is .3 .4 1.3 .9.
  const Values loc_pred = "(2,8) 0 0 0 0 1 -1 2.7725887 0  2 2 0 -1.3862944 0 0 0 0";
  CheckOperators<float>({
      {kDetection,
       "threshold=0.5 clip=0 variances=(0.1,0.2,0.25,0.5)",
       {cls_prob, loc_pred, anchors},
       {"(2,2,6) 1 .75 .3 .4 1.3 .9  -1 -1 -1 -1 -1 -1  0 .5 .1 .1625 .6 .2875  -1 -1 -1 -1 -1 -1"},
       GradientIs({"(2,3,2) 0", "(2,8) 0", "(1,2,4) 0"})},
      {kDetection,
       "",
       {"(1,2,1) 0 1", "(1,4) 0", "(1,1,4) -1 .5 2 .75"},
       {"(1,1,6) 0 1 0 .5 1 .75"},
       NoGradient()},
      {kDetection, "", {"(1,1,2) 1", "(1,8) 0", anchors}, {"(1,2,6) -1"}, NoGradient()},
  });
  RunLayer(kDetection, {}, {"(2,3,2)", loc_pred, anchors}).ExpectRequestsObeyed();
}

// Sorted by score, the .8 box falls to the .9 box at an overlap of 2/4. The .7 box survives,
// because a suppressed box suppresses nothing and its overlap with the .9 box is only 1/5.
// Suppression changes just the class to -1. A threshold of 0 turns off both sorting and
// suppression, so the rows stay in the order of the anchors.
TEST(MultiBoxDetection, SuppressesFromTheBestDown) {
  // Each box overlaps the next by just 0.5. The last is of another class, and ties with the third.
  const auto row = [](const std::string& params, const char* expected) {
    return OperatorCase{kDetection,
                        "clip=0 " + params,
                        {"(1,3,4) 0 0 0 0  .7 .8 .9 0  0 0 0 .7", "(1,16) 0",
                         "(1,4,4) 2 0 5 1  1 0 4 1  0 0 3 1  0 0 3 1"},
                        {expected},
                        NoGradient()};
  };
  CheckOperators<float>({
      row("", "(1,4,6) 0 .9 0 0 3 1  -1 .8 1 0 4 1  0 .7 2 0 5 1  1 .7 0 0 3 1"),
      row("force_suppress=1", "(1,4,6) 0 .9 0 0 3 1  -1 .8 1 0 4 1  0 .7 2 0 5 1  -1 .7 0 0 3 1"),
      row("nms_threshold=0.51", "(1,4,6) 0 .9 0 0 3 1  0 .8 1 0 4 1  0 .7 2 0 5 1  1 .7 0 0 3 1"),
      row("nms_threshold=0", "(1,4,6) 0 .7 2 0 5 1  0 .8 1 0 4 1  0 .9 0 0 3 1  1 .7 0 0 3 1"),
  });
}

// Two images, two classes and three anchors fit with (2,12) offsets and (1,3,4) anchors; each row
// departs from that in one place.
TEST(MultiBoxDetection, RefusesInputsThatDoNotFit) {
  CheckOperators<float>({
      {kDetection, "variances=(1,1,1)", {"(2,2,3)", "(2,12)", "(1,3,4)"}, Fails("size must be 4")},
      {kDetection, "", {"(2,2,3)", "(2,12)", "(2,3,4)"}, Fails("do not match total elements")},
      {kDetection, "", {"(2,2,3)", "(1,12)", "(1,3,4)"}, Fails("a row for each image")},
      {kDetection, "", {"(2,2,3)", "(2,11)", "(1,3,4)"}, Fails("# anchors mismatch with # loc")},
      {kDetection, "", {"(2,2,3)", "(2,12)", "(1,2,4)"}, Fails("Number of anchors mismatch")},
  });
}
