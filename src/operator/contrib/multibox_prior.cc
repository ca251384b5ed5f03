#include <algorithm>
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
  explicit MultiBoxPriorOp(const MultiBoxPriorParam& param) : clip_(param.clip) {
    const std::vector<float>& sizes_ = param.sizes.info;
    const std::vector<float>& ratios_ = param.ratios.info;
    CHECK_GT(sizes_.size(), 0U);
    CHECK_GT(ratios_.size(), 0U);
    const auto add = [&](float width, float height) {
      centered_.push_back({-width / 2, -height / 2, width / 2, height / 2});
    };
    // The squares take the place of the first ratio, whatever it is.
    for (float size : sizes_) add(size, size);
    for (size_t i = 1; i < ratios_.size(); ++i) {
      add(sizes_[0] * std::sqrt(ratios_[i]), sizes_[0] / std::sqrt(ratios_[i]));
    }
  }

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const size_t height = in_data[0].shape_[2], width = in_data[0].shape_[3];
    const float step_x = 1.0f / width, step_y = 1.0f / height;
    const auto clipped = [&](float x) { return clip_ ? std::clamp(x, 0.0f, 1.0f) : x; };
    StoredOutput<T> out(out_data[0], req[0]);
    kestro::ParallelForMeasured(height, 1, [&](size_t row, size_t end) {
      T* corners = out.data() + row * width * centered_.size() * 4;
      for (; row < end; ++row) {
        for (size_t column = 0; column < width; ++column) {
          const float x = (column + 0.5) * step_x, y = (row + 0.5) * step_y;
          for (const Box<float>& box : centered_) {
            for (float corner : {x + box.left, y + box.top, x + box.right, y + box.bottom}) {
              *corners++ = clipped(corner);
            }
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
    const int64_t in_height = dshape[2], in_width = dshape[3];
    CHECK_GT(in_height, 0) << "Input height should > 0";
    CHECK_GT(in_width, 0) << "Input width should > 0";
    const std::vector<float>& sizes_ = param_.sizes.info;
    const std::vector<float>& ratios_ = param_.ratios.info;
    // With one empty list there is still a count, and the operator refuses the list.
    if (ratios_.empty()) {
      CHECK_GT(sizes_.size(), 0U);
    }
    const size_t cells = vexil::ToDimension(dshape.ProdShape(2, 4));
    *out_shape = {{1, vexil::ToDimension(cells * (sizes_.size() + ratios_.size() - 1)), 4}};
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
