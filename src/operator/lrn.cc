#include <algorithm>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct LRNParam : public kestro::Parameter<LRNParam> {
  float alpha;
  float beta;
  float knorm;
  uint32_t nsize;
  KESTRO_DECLARE_PARAMETER(LRNParam) {
    KESTRO_DECLARE_FIELD(alpha).set_default(1e-4f).describe(
        "value of the alpha variance scaling parameter in the normalization formula");
    KESTRO_DECLARE_FIELD(beta).set_default(0.75f).describe(
        "value of the beta power parameter in the normalization formula");
    KESTRO_DECLARE_FIELD(knorm).set_default(2.0f).describe(
        "value of the k parameter in normalization formula");
    KESTRO_DECLARE_FIELD(nsize).describe("normalization window width in elements.");
  }
};

struct TimesPower {
  static float Map(float x, float base, float exponent) {
    return x * vexil::math::pow(base, exponent);
  }
};
struct ProductTimesPower {
  static float Map(float x, float y, float base, float exponent) {
    return x * y * vexil::math::pow(base, exponent);
  }
};
struct LRNGrad {
  static float Map(float grad, float norm, float exponent, float window, float factor, float x) {
    return grad * vexil::math::pow(norm, exponent) + factor * window * x;
  }
};

/*!
 * \brief Sums F of the elements in the window of each channel, which has `size` channels.
 *
 * It begins size/2 channels before its own: later at the first channels, where that isn't possible,
 * so that it has its full size there. At the last channels it is cut.
 */
template <typename F>
void SumWindows(const TShape& shape, size_t size, const float* in, float* out) {
  const size_t channels = shape[1], plane = shape.ProdShape(2, 4);
  kestro::ParallelForMeasured(shape[0] * channels, 1, [&](size_t row, size_t end) {
    for (; row < end; ++row) {
      const size_t channel = row % channels;
      const size_t first = channel - std::min(channel, size / 2);
      const size_t last = std::min(first + size, channels);
      float* const sums = out + row * plane;
      std::fill_n(sums, plane, 0.0f);
      for (size_t c = first; c < last; ++c) {
        const float* const values = in + (row - channel + c) * plane;
        VEXIL_INDEPENDENT
        for (size_t i = 0; i < plane; ++i) sums[i] += F::Map(values[i]);
      }
    }
  });
}

class LRNOp : public Operator {
 public:
  explicit LRNOp(const LRNParam& param) : param_(param), scale_(param.alpha / param.nsize) {}

  void Forward(const OpContext& ctx, const std::vector<TBlob>& in_data,
               const std::vector<OpReqType>& req, const std::vector<TBlob>& out_data,
               const std::vector<TBlob>& aux_states) override {
    const TBlob& norm = out_data[1];
    SumWindows<Square>(norm.shape_, param_.nsize, in_data[0].dptr<float>(), norm.dptr<float>());
    Elementwise<ScaleAndShift, float>(kWriteTo, norm, norm, scale_, param_.knorm);
    Elementwise<TimesPower, float>(req[0], out_data[0], in_data[0], norm, -param_.beta);
  }

  void Backward(const OpContext& ctx, const std::vector<TBlob>& out_grad,
                const std::vector<TBlob>& in_data, const std::vector<TBlob>& out_data,
                const std::vector<OpReqType>& req, const std::vector<TBlob>& in_grad,
                const std::vector<TBlob>& aux_states) override {
    const TShape& shape = in_grad[0].shape_;
    const size_t size = shape.Size();
    float* const parts = ctx.requested[0].get_space<float>(2 * size);
    float* const windows = parts + size;
    vexil::Map<ProductTimesPower>(false, size, parts, out_grad[0].dptr<float>(),
                                  in_data[0].dptr<float>(), out_data[1].dptr<float>(),
                                  -param_.beta - 1);
    SumWindows<vexil::op::identity>(shape, param_.nsize, parts, windows);
    Elementwise<LRNGrad, float>(req[0], in_grad[0], out_grad[0], out_data[1], -param_.beta,
                                TBlob(windows, shape, vexil::cpu::kDevMask, vexil::kFloat32),
                                -2 * param_.beta * scale_, in_data[0]);
  }

 private:
  const LRNParam param_;
  const float scale_;
};

class LRNProp : public LayerProperty<LRNProp, LRNParam> {
 public:
  std::string TypeString() const override { return "LRN"; }
  std::vector<std::string> ListOutputs() const override { return {"output", "tmp_norm"}; }
  int NumVisibleOutputs() const override { return 1; }

  std::vector<ResourceRequest> BackwardResource(
      const std::vector<TShape>& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[0], in_data[0], out_data[1]};
  }

  Operator* Make(const std::vector<TShape>& in_shape, int dtype) const {
    CHECK_EQ(param_.nsize % 2, 1U) << "LRN only supports odd values for local_size";
    CHECK_EQ(dtype, vexil::kFloat32) << "LRN: data type do not match specified type.";
    CHECK_GE(in_shape[0].get<4>()[1], param_.nsize)
        << "chpool: local size must be smaller than nchannels";
    return new LRNOp(param_);
  }
};

REGISTER_LAYER("LRN", LRNProp)
    .describe(
        "Divides each element by a power of the energy of its neighbours: the elements of "
        "``nsize`` channels at the same position.")
    .add_argument("data", "Symbol", "Input data to be normalised, with four dimensions.")
    .add_arguments(LRNParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
