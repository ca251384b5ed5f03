/*
 * Checks the anchor boxes that are laid over the cells of a feature map, as corners relative to
 * the image. Only the height and width of the data matter, not its elements, batch or channels.
 * The first test compares computed boxes, and the second calls shape inference alone, so that huge
 * maps need no memory.
 */
#include "operator/run_layer.h"

namespace {

constexpr const char* kPrior = "_contrib_MultiBoxPrior";

}  // namespace

TEST(MultiBoxPrior, LaysAnchorsOverTheCells) {
  CheckOperators<float>({
      {kPrior, "", {"(8,3,1,1,2)"}, {"(1,1,4) 0 0 1 1"}, GradientIs({"(8,3,1,1,2) 0"})},
      {kPrior,
       "sizes=(0.5,)",
       {"(1,1,2,2)"},
       {"(1,4,4) 0 0 .5 .5  .5 0 1 .5  0 .5 .5 1  .5 .5 1 1"}},
      // The first ratio is not read, and the others go with the first size.
      {kPrior,
       "sizes=(0.2,0.6) ratios=(9,4)",
       {"(1,1,1,2)"},
       {"(1,6,4) .15 .4 .35 .6  -.05 .2 .55 .8  .05 .45 .45 .55"
        "        .65 .4 .85 .6  .45 .2 1.05 .8  .55 .45 .95 .55"}},
      {kPrior, "sizes=(0.6,) clip=1", {"(1,1,1,2)"}, {"(1,2,4) 0 .2 .55 .8  .45 .2 1 .8"}},
      {kPrior, "", {"(1,2,2)"}, Fails("Input data should be 4D")},
      {kPrior, "sizes=() ratios=(1,2)", {"(1,1,2,2)"}, Fails("there are no sizes")},
      {kPrior, "sizes=(1,2) ratios=()", {"(1,1,2,2)"}, Fails("there are no ratios")},
  });
  RunLayer(kPrior, {{"clip", "1"}}, {"(1,1,2,3)"}).ExpectRequestsObeyed();
}

TEST(MultiBoxPrior, InfersNoCountThatADimensionCannotHold) {
  const auto infer = [](const char* list, quorvel::TShape data) {
    const std::unique_ptr<quorvel::OperatorProperty> layer(
        quorvel::OperatorProperty::Create(kPrior));
    layer->Init({{"sizes", list}, {"ratios", list}});
    quorvel::Shapes in = {data}, out, aux;
    layer->InferShape(&in, &out, &aux);
  };
  EXPECT_ERROR(infer("()", {1, 1, 2, 2}), "there are no sizes");
  // 65536*32768 cells with three anchors each make 6442450944, more than 32 bits hold.
  EXPECT_ERROR(infer("(1,2)", {1, 1, 65536, 32768}), "too many");
  EXPECT_ERROR(infer("(1,)", {1, 1, 0, 2}), "Input height should > 0");
}
