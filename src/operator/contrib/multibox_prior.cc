/*
 * Lays anchor boxes over an image, the same set around the centre of each cell of a feature map.
 * The constructor works out that set once around (0, 0), and Forward shifts it to each cell, going
 * by rows, then columns, then the boxes of the set. Coordinates are fractions of the width and
 * height, and the values of the input are not read. The number of boxes in the set must agree with
 * the output shape that InferShape gives.
 */
#include <cmath>
#include <vector>

#include "operator/contrib/box.h"
#include "operator/contrib/detection_layer.h"
#include "operator/contrib/float_list.h"

namespace quorvel {
namespace op {
namespace {

struct MultiBoxPriorParam : public kestro::Parameter<MultiBoxPriorParam> {
  FloatList sizes;
  FloatList ratios;
  bool clip;
  KESTRO_DECLARE_PARAMETER(MultiBoxPriorParam) {
    KESTRO_DECLARE_FIELD(sizes).set_default({{1}}).describe(
        "List of sizes of generated MultiBoxPriores.");
    KESTRO_DECLARE_FIELD(ratios).set_default({{1}}).describe(
        "List of aspect ratios of generated MultiBoxPriores.");
    KESTRO_DECLARE_FIELD(clip).set_default(false).describe(
        "Whether to clip out-of-boundary boxes.");
  }
};

template <typename T>
class MultiBoxPriorOp : public DetectionOp<T> {
 public:
  // Sizes (0.5, 0.25) with ratios (1, 2) give three boxes: squares of 0.5 and 0.25, and one about
  // 0.707 wide and 0.354 high. InferShape counts the same way, as the two lengths together less
  // one.
  explicit MultiBoxPriorOp(const MultiBoxPriorParam& param) : clip_(param.clip) {
    const std::vector<float>&sizes = param.sizes.info, &ratios = param.ratios.info;
    CHECK(!sizes.empty()) << "there are no sizes";
    CHECK(!ratios.empty()) << "there are no ratios";
    const auto add = [&](float width, float height) {
      centered_.push_back({-width / 2, -height / 2, width / 2, height / 2});
    };
    // The squares take the place of the first ratio, whatever it is.
    for (float size : sizes) add(size, size);
    for (size_t i = 1; i < ratios.size(); ++i) {
      // The square roots make width over height equal the ratio and keep the area of the first
      // square.
      add(sizes[0] * std::sqrt(ratios[i]), sizes[0] / std::sqrt(ratios[i]));
    }
  }

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const size_t height = in_data[0].shape_[2], width = in_data[0].shape_[3];
    const float step_x = 1.0f / width, step_y = 1.0f / height;
    StoredOutput<T> out(out_data[0], req[0]);
    kestro::ParallelForMeasured(height, 1, [&](size_t row, size_t end) {
      // A block of rows finds its own start, so blocks can be written in any order.
      T* corners = out.data() + row * width * centered_.size() * 4;
      for (; row < end; ++row) {
        for (size_t column = 0; column < width; ++column) {
          // The added 0.5 picks the middle of the cell: in a row of 4 the first centre is at
          // 0.125.
          const float x = (column + 0.5) * step_x, y = (row + 0.5) * step_y;
          for (const Box<float>& centered : centered_) {
            Box<float> box = centered + Box<float>{x, y, x, y};
            if (clip_) box = box.Clipped(1, 1);
            box.Store(corners);
            corners += 4;
          }
        }
      }
    });
    out.Commit();
  }

 private:
  const bool clip_;
  /*! \brief The anchors of a cell whose centre is (0, 0). */
  std::vector<Box<float>> centered_;
};

class MultiBoxPriorProp
    : public MultiBoxProperty<MultiBoxPriorProp, MultiBoxPriorParam, MultiBoxPriorOp> {
 public:
  std::string TypeString() const override { return "_contrib_MultiBoxPrior"; }
  /*! \brief Only the height and the width of the data matter. */
  bool AcceptsEmptyInputs() const override { return true; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 1U) << "Inputs: [data]" << in_shape->size();
    const TShape& dshape = (*in_shape)[0];
    CHECK_GE(dshape.ndim(), 4U) << "Input data should be 4D: batch-channel-y-x";
    CHECK_GT(dshape[2], 0U) << "Input height should > 0";
    CHECK_GT(dshape[3], 0U) << "Input width should > 0";
    // With one empty list there is still a count, and the operator refuses the list.
    const size_t lengths = param_.sizes.info.size() + param_.ratios.info.size();
    // A sum of 0 would wrap round when 1 is taken off below.
    CHECK_GT(lengths, 0U) << "there are no sizes";
    // A map of 2 by 3 has 6 cells; with three boxes for each, the output holds 18.
    const size_t cells = vexil::ToDimension(dshape.ProdShape(2, 4));
    *out_shape = {{1, vexil::ToDimension(cells * (lengths - 1)), 4}};
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const { return CreateOp(dtype); }
};

REGISTER_LAYER("_contrib_MultiBoxPrior", MultiBoxPriorProp)
    .describe("Generate prior(anchor) boxes from data, sizes and ratios.")
    .add_argument("data", "Symbol", "Input data.")
    .add_arguments(MultiBoxPriorParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
