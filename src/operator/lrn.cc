/*
 * Normalizes four-dimensional float images across neighbouring channels: norm = knorm + alpha /
 * nsize * (sum of squares in the window), and output = data * norm^-beta. Forward stores the norm
 * as a hidden second output, and Backward reuses it along with the data. The gradient has one part
 * through the element itself and one through the norms of its neighbours, which is gathered by
 * pooling over the same window.
 */
#include <vexil/image.h>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

struct LRNParam : public kestro::Parameter<LRNParam> {
  float alpha;
  float beta;
  float knorm;
  // Has no default, so it must be given. Make accepts odd values up to the number of channels.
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

BINARY_FUNCTOR(power, vexil::math::pow(x, y));

using vexil::expr::chpool;
using vexil::expr::F;

class LocalResponseNormOp : public Operator {
 public:
  // Folds the division by the window's width into one factor for both passes; alpha 1e-4 and nsize
  // 5 give 2e-5.
  explicit LocalResponseNormOp(const LRNParam& param)
      : param_(param), scale_(param.alpha / param.nsize) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    const auto data = Images(in_data[0]), norm = Images(out_data[1]);
    // The norm is overwritten whatever the request for the output is. If five channels all hold 10
    // and nsize is 5, the middle one gets 500 * 2e-5 + 2 = 2.01 by default.
    norm = chpool<vexil::red::sum>(F<vexil_op::square>(data), param_.nsize) * scale_ + param_.knorm;
    Assign(req[0], Images(out_data[0]), data * F<power>(norm, -param_.beta));
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const auto grad = Images(out_grad[0]), data = Images(in_data[0]), norm = Images(out_data[1]);
    const auto parts = ctx.requested[0].get_space_typed<vexil::cpu, 4, float>(data.shape_, nullptr);
    // What each output passes back through its norm, before the constant factors. The exponent is
    // one lower because this is the derivative of norm^-beta.
    parts = grad * data * F<power>(norm, -param_.beta - 1);
    // An element x enters the norm of each channel whose window covers it, with the derivative 2 *
    // scale_ * x. Windows are symmetric, so those channels are just the ones in the window around
    // x, and pooling the parts sums them. The factor before the sum is -3e-5 for beta 0.75 and
    // scale_ 2e-5.
    Assign(req[0], Images(in_grad[0]),
           grad * F<power>(norm, -param_.beta) +
               -2 * param_.beta * scale_ * chpool<vexil::red::sum>(parts, param_.nsize) * data);
  }

 private:
  // A view of the blob's memory, so assigning to it writes the blob.
  static vexil::Tensor<vexil::cpu, 4> Images(const TBlob& blob) {
    return blob.get<vexil::cpu, 4, float>();
  }

  const LRNParam param_;
  const float scale_;
};

class LocalResponseNormProp : public LayerProperty<LocalResponseNormProp, LRNParam> {
 public:
  std::string TypeString() const override { return "LRN"; }
  std::vector<std::string> ListOutputs() const override { return {"output", "tmp_norm"}; }
  int NumVisibleOutputs() const override { return 1; }

  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {out_grad[0], in_data[0], out_data[1], out_data[0]};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // An odd width centres the window, two channels to either side for nsize 5. The gradient
    // relies on this symmetry.
    CHECK_EQ(param_.nsize % 2, 1U) << "LRN only supports odd values for local_size";
    CheckFloat32(dtype);
    // A window as wide as the number of channels still passes.
    CHECK_GE(in_shape[0].get<4>()[1], param_.nsize)
        << "chpool: local size must be smaller than nchannels";
    return new LocalResponseNormOp(param_);
  }
};

REGISTER_LAYER("LRN", LocalResponseNormProp)
    .describe(
        "Divides each element by a power of the energy of its neighbours: the elements of "
        "``nsize`` channels at the same position.")
    .add_argument("data", "Symbol", "Input data to be normalised, with four dimensions.")
    .add_arguments(LRNParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
