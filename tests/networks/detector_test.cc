// A detector with one layer of anchors learns to find red and green boxes in noise.

#include "networks/trainer.h"

namespace {

constexpr uint32_t kBatch = 16, kSide = 32, kMostBoxes = 2;
constexpr int kAnchorsPerPlace = 2, kClasses = 2, kSteps = 250;

/*! \brief Corners as shares of the image's side. */
struct Box {
  float kind, left, top, right, bottom;
  float Area() const { return std::max(right - left, 0.0f) * std::max(bottom - top, 0.0f); }
};

/*! \brief The area that two boxes share, as a part of that which they cover. */
float Overlap(const Box& a, const Box& b) {
  const Box both = {0, std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                    std::min(a.bottom, b.bottom)};
  return both.Area() / (a.Area() + b.Area() - both.Area());
}

/*! \brief What training and detection have in common. */
struct Body {
  static Symbol Features() {
    Symbol x = Relu(Convolve("first", Symbol::Variable("image"), 8, "(2,2)"));
    x = Relu(Convolve("second", x, 16, "(2,2)"));
    return Relu(Convolve("third", x, 16));
  }
  /*! \brief Predicts `count` numbers for each anchor, in the order of the anchors. */
  Symbol Head(const char* name, int count) const {
    const Symbol planes = Convolve(name, features, kAnchorsPerPlace * count);
    return Apply("Flatten", {Apply("transpose", {planes}, {{"axes", "(0,2,3,1)"}})});
  }
  Symbol Scores() const {
    const Symbol rows = Apply("Reshape", {Head("scores", 1 + kClasses)}, {{"shape", "(0,-1,3)"}});
    return Apply("transpose", {rows}, {{"axes", "(0,2,1)"}});
  }

  const Symbol features = Features();
  const Symbol anchors = Apply("_contrib_MultiBoxPrior", {features}, {{"sizes", "(0.27,0.38)"}});
  const Symbol scores = Scores();  // (image, class, anchor), where class 0 is the background
  const Symbol offsets = Head("offsets", 4);
};

Symbol Losses(const Body& body) {
  const Symbol targets =
      Apply("_contrib_MultiBoxTarget", {body.anchors, Symbol::Variable("boxes"), body.scores},
            {{"negative_mining_ratio", "3"}});
  const Symbol offsets = Output(targets, 0), matched = Output(targets, 1),
               kinds = Output(targets, 2);
  const Symbol what =
      Apply("SoftmaxOutput", {body.scores, kinds},
            {{"multi_output", "True"}, {"use_ignore", "True"}, {"normalization", "valid"}});
  const Symbol errors = Apply("_mul", {matched, Apply("_minus", {body.offsets, offsets})});
  const Symbol where = Apply("MakeLoss", {Apply("smooth_l1", {errors}, {{"scalar", "1"}})},
                             {{"normalization", "valid"}});
  const QVSymbolHandle losses[] = {what, where};
  QVSymbolHandle group = nullptr;
  EXPECT_OK(QVSymbolCreateGroup(2, losses, &group));
  return Symbol(group);
}

/*! \brief For each anchor of each image a class, which is -1 for nothing, a score and corners. */
Symbol Detections(const Body& body) {
  const Symbol chances = Apply("SoftmaxActivation", {body.scores}, {{"mode", "channel"}});
  return Apply("_contrib_MultiBoxDetection", {chances, body.offsets, body.anchors},
               {{"threshold", "0.5"}, {"nms_threshold", "0.3"}});
}

class Detector : public Networks {
 protected:
  /*! \brief Images and, for each, `kMostBoxes` rows of a Box or of -1. */
  struct Batch {
    Floats images, rows;
    std::vector<std::vector<Box>> boxes;
  };

  /*! \brief One or two boxes in each image, which light the plane of their class. */
  Batch DrawBatch(uint32_t size) {
    Batch batch = {Floats(size * 3 * kSide * kSide), {}, std::vector<std::vector<Box>>(size)};
    for (float& pixel : batch.images) pixel = Draw(-20, 20) / 100.0f;
    for (uint32_t i = 0; i < size; ++i) {
      for (uint32_t attempt = 0; attempt < kMostBoxes; ++attempt) {
        const int kind = Draw(0, kClasses - 1), width = Draw(8, 13), height = Draw(8, 13);
        const int left = Draw(0, kSide - width), top = Draw(0, kSide - height);
        const float side = kSide;
        const Box box = {1.0f * kind, left / side, top / side, (left + width) / side,
                         (top + height) / side};
        if (attempt > 0 && Overlap(box, batch.boxes[i][0]) > 0) continue;
        batch.boxes[i].push_back(box);
        batch.rows.insert(batch.rows.end(), {box.kind, box.left, box.top, box.right, box.bottom});
        float* plane = &batch.images[(i * 3 + kind) * kSide * kSide];
        for (int y = top; y < top + height; ++y) {
          for (int x = left; x < left + width; ++x) plane[y * kSide + x] += 1;
        }
      }
      batch.rows.resize((i + 1) * kMostBoxes * 5, -1);
    }
    return batch;
  }
};

}  // namespace

TEST_F(Detector, LearnsToFindDrawnBoxes) {
  const Body body;
  const Network net(Losses(body),
                    {{"image", {kBatch, 3, kSide, kSide}}, {"boxes", {kBatch, kMostBoxes, 5}}});
  net.Initialize(random_);
  Adam adam(0.01, kSteps);
  for (int step = 0; step < kSteps && !HasFailure(); ++step) {
    const Batch batch = DrawBatch(kBatch);
    Fill(net.inputs.at("image"), batch.images);
    Fill(net.inputs.at("boxes"), batch.rows);
    net.FindGradients();
    adam.Update(net.weights, net.gradients);
  }

  constexpr uint32_t kImages = 100;
  const Network detector(Detections(body), {{"image", {kImages, 3, kSide, kSide}}}, 0, &net);
  const Batch exam = DrawBatch(kImages);
  Fill(detector.inputs.at("image"), exam.images);
  const Floats rows = detector.Predict();
  const size_t per_image = rows.size() / kImages;
  double drawn = 0, reported = 0, found = 0;
  for (uint32_t i = 0; i < kImages; ++i) {
    std::vector<Box> reports;
    for (size_t j = 0; j < per_image; j += 6) {
      const float* row = &rows[i * per_image + j];
      if (row[0] >= 0) reports.push_back({row[0], row[2], row[3], row[4], row[5]});
    }
    drawn += exam.boxes[i].size();
    reported += reports.size();
    for (const Box& box : exam.boxes[i]) {
      // Few anchors fit a box so closely before their offsets have moved them.
      found += std::any_of(reports.begin(), reports.end(), [&](const Box& report) {
        return report.kind == box.kind && Overlap(report, box) > 0.7;
      });
    }
  }
  EXPECT_GT(found / drawn, 0.8);
  EXPECT_GT(found / reported, 0.8);
}
