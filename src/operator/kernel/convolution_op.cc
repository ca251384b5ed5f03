/*
 * Runs convolutions and deconvolutions through one operator class, whose element type is chosen at
 * run time. The sizes describe a convolution in both cases, and a flag tells whether the layer
 * goes through it backwards. Each result is skipped, written or added to as its request says. The
 * factories at the end pick the direction, and that for deconvolutions first checks the workspace.
 */
#include "operator/kernel/convolution_op.h"

#include <vexil/map.h>
#include <vexil/reduce.h>

namespace quorvel {
namespace op {
namespace {

// The bias comes last, so a count of inputs above kBias (2) shows that there is one.
enum Inputs { kData, kWeight, kBias };

/*! \brief The shape of the bias, with as many dimensions as the output. */
TShape BiasShape(const TShape& out) {
  // The other dimensions have to be 1 for broadcasting: an output of (2, 8, 5, 5) gives (1, 8, 1,
  // 1).
  TShape bias(out.ndim());
  bias[1] = out[1];
  return bias;
}

/*! \brief In a deconvolution, the forward pass and the gradient of the data change places. */
template <typename T>
class ConvolutionOp : public Operator {
 public:
  ConvolutionOp(const ConvolutionSizes& sizes, bool transposed)
      : sizes_(sizes), transposed_(transposed) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    const T *const data = in_data[kData].dptr<T>(), *const weight = in_data[kWeight].dptr<T>();
    const T* const bias = in_data.size() > kBias ? in_data[kBias].dptr<T>() : nullptr;
    T* const out = out_data[0].dptr<T>();
    const bool add = req[0] == kAddTo;
    // Convolve adds the bias itself, whereas the transposed path has to do it in a second step.
    if (!transposed_) return Convolve(sizes_, data, weight, bias, add, out, ctx.requested[0]);
    ConvolveDataGradient(sizes_, data, weight, add, out, ctx.requested[0]);
    if (bias == nullptr) return;
    const TShape& shape = out_data[0].shape_;
    // This overwrites even for kAddTo, since `out` is an operand already. With 3 in `out` and a
    // bias of 1 it stores 4; adding would count the 3 twice.
    vexil::Map<vexil::op::plus>(false, shape.Size(), out, out,
                                vexil::Broadcast(bias, BiasShape(shape), shape));
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    const T *const data = in_data[kData].dptr<T>(), *const weight = in_data[kWeight].dptr<T>();
    const T* const grad = out_grad[0].dptr<T>();
    if (req[kData] != kNullOp) {
      const bool add = req[kData] == kAddTo;
      T* const data_grad = in_grad[kData].dptr<T>();
      if (transposed_) {
        // T is spelled out because it can't be deduced from nullptr.
        Convolve<T>(sizes_, grad, weight, nullptr, add, data_grad, ctx.requested[0]);
      } else {
        ConvolveDataGradient(sizes_, grad, weight, add, data_grad, ctx.requested[0]);
      }
    }
    if (req[kWeight] != kNullOp) {
      // The first array belongs to the convolution's output and the second to its data. In a
      // deconvolution the layer's own data is on the output side, hence the swap.
      ConvolveWeightGradient(sizes_, transposed_ ? data : grad, transposed_ ? grad : data,
                             req[kWeight] == kAddTo, in_grad[kWeight].dptr<T>(), ctx.requested[0]);
    }
    if (req.size() > kBias && req[kBias] != kNullOp) {
      const TShape& shape = out_grad[0].shape_;
      // Sums over all dimensions but the channels: for (2, 8, 5, 5), each of 8 sums takes 2 * 5 *
      // 5 = 50 elements.
      vexil::Reduce<vexil::red::sum>(req[kBias] == kAddTo, BiasShape(shape),
                                     in_grad[kBias].dptr<T>(), shape, grad);
    }
  }

 private:
  // With `transposed_`, `channels` counts those of the layer's output and `filters` those of its
  // data.
  const ConvolutionSizes sizes_;
  const bool transposed_;
};

Operator* Make(const ConvolutionSizes& sizes, bool transposed, int dtype) {
  return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
    // The branch is chosen at compile time, so the class is never instantiated for half_t, for
    // which the kernels have no instances.
    if constexpr (std::is_same_v<decltype(type), vexil::half_t>) {
      LOG(FATAL) << "Not implmented!";
    } else {
      return new ConvolutionOp<decltype(type)>(sizes, transposed);
    }
  });
}

}  // namespace

Operator* MakeConvolution(const ConvolutionSizes& sizes, int dtype) {
  return Make(sizes, false, dtype);
}

// One megabyte counts as 2^20 / 4 = 262144 elements, for float64 too.
Operator* MakeDeconvolution(const ConvolutionSizes& sizes, uint64_t workspace, int dtype) {
  // Four bytes count as an element, whatever its type.
  CheckWorkspace(sizes, (workspace << 20) / 4, dtype);
  return Make(sizes, true, dtype);
}

// The comparison is in elements, and dtype only turns the message into bytes. With 3 channels, 9
// taps, 8 filters and 100 positions, (3 * 9 + 8) * 100 = 3500 elements are required.
void CheckWorkspace(const ConvolutionSizes& sizes, uint64_t workspace, int dtype) {
  const uint64_t required_size =
      (sizes.channels * sizes.taps() + sizes.filters) * sizes.positions();
  const size_t element_size = vexil::vexil_sizeof(dtype);
  CHECK_GE(workspace, required_size)
      << "\nMinimum workspace size: " << required_size * element_size << " Bytes\n"
      << "Given: " << workspace * element_size << " Bytes";
}

}  // namespace op
}  // namespace quorvel
