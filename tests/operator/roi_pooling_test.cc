/*
 * Checks the maxima and gradients of ROIPooling, its refusal of regions on images outside the
 * batch, and what such a failure does to later work. A region is five numbers: the image, then the
 * corners x1, y1, x2, y2. The last two tests go through the C API, where calls succeed at first
 * and the error shows up on waiting.
 */
#include "c_api/c_api_testing.h"
#include "operator/check_operators.h"
#include "operator/run_layer.h"

using ::testing::ElementsAre;

TEST(ROIPooling, TakesMaximaOfTheBinsOfRegions) {
  const Values image = "(1,1,4,4) 0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15";
  // Corners are scaled and inclusive. In the second row, region 0 0 2 4 at 0.5 covers columns 0-1
  // and rows 0-2. Two bins of 1.5 rows widen to rows 0-1 and 1-2, with maxima 5 and 9. The other
  // region covers rows 3 and 4; row 4 is not in the image, so its bin gives 0.
  CheckOperators({
      {"ROIPooling",
       "pooled_size=(2,2) spatial_scale=1",
       {image, "(1,5) 0 0 0 3 3"},
       {"(1,1,2,2) 5 7 13 15"},
       GradientOf({0})},
      // Neighbouring bins share a row; the second region reaches out of the image.
      {"ROIPooling",
       "pooled_size=(2,1) spatial_scale=0.5",
       {image, "(2,5) 0 0 0 2 4 0 4 6 12 8"},
       {"(2,1,2,1) 5 9 15 0"},
       GradientIs({"(1,1,4,4) 0 0 0 0 0 1 0 0 0 1 0 0 0 0 0 1", "(2,5) 0"})},
      {"ROIPooling",
       "pooled_size=(3,2) spatial_scale=0.25",
       {"(3,4,6,7)", "(4,5) 0 0 0 24 20 2 4 4 16 8 2 -8 9 40 13 1 0 4 0 4"},
       {},
       GradientOf({0})},
  });
  // Corners of 1e30 fit no integer type, so they must be held to the image before they become
  // indices.
  CheckOperators<double, float>({{"ROIPooling",
                                  "pooled_size=(1,1) spatial_scale=1",
                                  {image, "(1,5) 0 0 0 1e30 1e30"},
                                  {"(1,1,1,1) 15"}}});
  RunLayer("ROIPooling", {{"pooled_size", "(2,2)"}, {"spatial_scale", "1"}},
           {image, "(1,5) 0 0 0 3 3"})
      .ExpectRequestsObeyed();
}

TEST(ROIPooling, RefusesRegionsOfOtherImages) {
  const auto row = [](const char* rois, const char* error) {
    return OperatorCase{
        "ROIPooling", "pooled_size=(1,1) spatial_scale=1", {"(2,1,2,2)", rois}, Fails(error)};
  };
  // The index has to be 0 or 1 here. A nan compares false with both bounds, so the check must not
  // let it slip through.
  CheckOperators({row("(1,5) 2 0 0 1 1", "on image 2 of a batch of 2"),
                  row("(1,5) -1 0 0 1 1", "on image -1"), row("(1,5) nan 0 0 1 1", "on image nan"),
                  row("(1,5) 1e9 0 0 1 1", "of a batch of 2"),
                  row("(1,4) 0 0 0 1", "bbox should be a 2D tensor of shape [batch, 5]")});
}

namespace {

const Params kParams = {{"pooled_size", "(1,1)"}, {"spatial_scale", "1"}};
constexpr const char* kError = "a region lies on image";

}  // namespace

TEST(ROIPooling, ReportsABadRegionToWhoeverNeedsItsResult) {
  const Array data({1, 1, 1, 2}, {3, 4}), region({1, 5}, {0, 0, 0, 1, 0}),
      bad_region({1, 5}, {1, 0, 0, 1, 0});
  // The batch has one image, so index 1 is bad. The two calls after it use the failed result, the
  // second of them in place.
  const std::vector<Array> failed = Invoke("ROIPooling", {data, bad_region}, kParams);
  const std::vector<Array> after = Invoke("negative", {failed[0]});
  EXPECT_OK(InvokeInto("negative", {failed[0]}, failed[0]));
  const std::vector<Array> fine = Invoke("ROIPooling", {data, region}, kParams);
  // Waiting for everything reports the error once, and the next such wait succeeds. The arrays
  // keep it: reading them still fails until a good result is written into them.
  EXPECT_FAILS(QVNDArrayWaitAll(), kError);
  EXPECT_OK(QVNDArrayWaitAll());
  EXPECT_FAILS(QVNDArrayWaitToRead(after[0]), kError);
  EXPECT_FAILS(QVNDArrayWaitToRead(failed[0]), kError);
  EXPECT_THAT(fine[0].values(), ElementsAre(4));
  EXPECT_OK(InvokeInto("negative", {fine[0]}, failed[0]));
  EXPECT_THAT(failed[0].values(), ElementsAre(-4));
}

TEST(ROIPooling, KeepsTheWeightsWhenABatchFails) {
  const Symbol pool = Symbol::Make("ROIPooling", "pool",
                                   {Symbol::Variable("data"), Symbol::Variable("rois")}, kParams);
  const Symbol net = Symbol::Make("FullyConnected", "fc", {pool, Symbol::Variable("weight")},
                                  {{"num_hidden", "1"}, {"no_bias", "1"}});
  const Array data({2, 1, 1, 1}, {3, 4}), rois({1, 5}, std::vector<float>(5)), weight({1, 1}, {1});
  const Array grad({1, 1}, {0}), head({1, 1}, {1});
  const QVNDArrayHandle args[] = {data, rois, weight}, grads[] = {nullptr, nullptr, grad};
  const uint32_t requests[] = {QV_GRAD_NULL, QV_GRAD_NULL, QV_GRAD_WRITE};
  QVExecutorHandle handle = nullptr;
  EXPECT_OK(QVExecutorBind(net, QV_CPU, 0, 3, args, grads, requests, 0, nullptr, &handle));
  const Owner executor(handle, {QVExecutorFree});
  const auto train = [&](float image) {
    const float region[] = {image, 0, 0, 0, 0};
    const QVNDArrayHandle heads[] = {head};
    EXPECT_OK(QVNDArraySyncCopyFromCPU(rois, region, 5));
    EXPECT_OK(QVExecutorForward(handle, 1));
    EXPECT_OK(QVExecutorBackward(handle, 1, heads));
    EXPECT_OK(InvokeInto("sgd_update", {weight, grad}, weight, {{"lr", "1"}}));
    // The result is returned rather than expected, since the step with a bad region has to fail at
    // this point.
    return QVNDArrayWaitToRead(weight);
  };
  EXPECT_OK(train(0));
  // Image 2 is outside the batch of 2. The failed step must leave the weight at 1-3 = -2, so that
  // the next good step gives -2-4 = -6.
  EXPECT_FAILS(train(2), kError);
  EXPECT_OK(train(1));
  EXPECT_THAT(weight.values(), ElementsAre(1 - 3 - 4));
}
