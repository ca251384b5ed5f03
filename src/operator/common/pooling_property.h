/*!
 * \file pooling_property.h
 * \brief What the layer Pooling and the older Pooling_v1 share: parameters, names and shapes.
 */
#pragma once

#include <vexil/functor.h>

#include <algorithm>
#include <string>

#include "operator/common/elemwise.h"
#include "operator/common/layer.h"
#include "operator/common/window_shape.h"

namespace quorvel {
namespace op {

enum PoolingType { kMaxPooling, kAvgPooling, kSumPooling };
// The two differ in what happens when the stride does not divide the remaining length: kValid
// drops the incomplete last step, kFull counts a position for it.
enum PoolingConvention { kValid, kFull };

// Both variants have the same members, but `cudnn_off` is declared as a parameter only when `v1`
// is false, so it cannot be given by name to the older layer.
template <bool v1>
struct PoolingParam : public kestro::Parameter<PoolingParam<v1>> {
  TShape kernel;
  TShape stride;
  TShape pad;
  int pool_type;
  int pooling_convention;
  bool global_pool;
  bool cudnn_off;
  KESTRO_DECLARE_PARAMETER(PoolingParam) {
    KESTRO_DECLARE_FIELD(global_pool)
        .set_default(false)
        .describe("Ignore kernel size, do global pooling based on current input feature map. ");
    if (!v1) {
      KESTRO_DECLARE_FIELD(cudnn_off).set_default(false).describe(
          "Turn off cudnn pooling and use Quorvel pooling operator. ");
    }
    KESTRO_DECLARE_FIELD(kernel).set_nonzero().describe("pooling kernel size: (y, x) or (d, y, x)");
    KESTRO_DECLARE_FIELD(pool_type)
        .add_enum("max", kMaxPooling)
        .add_enum("avg", kAvgPooling)
        .add_enum("sum", kSumPooling)
        .describe("Pooling type to be applied.");
    KESTRO_DECLARE_FIELD(pooling_convention)
        .set_default(kValid)
        .add_enum("full", kFull)
        .add_enum("valid", kValid)
        .describe("Pooling convention to be applied.");
    // Left empty by default and completed in PoolingProperty::Init once the rank of the kernel is
    // known. Zero is refused because InferShape computes `stride - 1` in unsigned arithmetic,
    // where it would wrap around.
    KESTRO_DECLARE_FIELD(stride).set_default(TShape()).set_nonzero().describe(
        "stride: for pooling (y, x) or (d, y, x)");
    KESTRO_DECLARE_FIELD(pad).set_default(TShape()).describe(
        "pad for pooling: (y, x) or (d, y, x)");
  }
};

using PoolingV1Param = PoolingParam<true>;

/*! \brief Global pooling of images without cells: 0, or the lowest value for a maximum. */
template <typename T>
class EmptyPoolingOp : public Operator {
 public:
  // Average and sum keep the 0 from the member's initializer; a maximum replaces it with the start
  // value of its reduction.
  explicit EmptyPoolingOp(int pool_type) {
    if (pool_type == kMaxPooling) vexil::red::maximum::StartValue(value_);
  }

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    // The product of batch and channel must equal the number of output elements, one result per
    // image and channel. Data of shape (2, 3, 0, 5) needs 6, which the inferred output (2, 3, 1,
    // 1) has.
    CHECK_EQ(in_data[0].shape_.ProdShape(0, 2), out_data[0].Size())
        << "Pooling: output of shape " << out_data[0].shape_ << " for data of shape "
        << in_data[0].shape_;
    Elementwise<vexil::op::identity, T>(req[0], out_data[0], value_);
  }

 private:
  T value_ = 0;
};

/*! \brief The property of a pooling layer, which adds its name and `Make`. */
template <typename Layer, bool v1>
class PoolingProperty : public LayerProperty<Layer, PoolingParam<v1>> {
 public:
  // Settles the ranks on which the other methods rely: they index stride and pad by the axes of
  // the kernel without checking again.
  void Init(const OperatorProperty::KwArgs& kwargs) override {
    param_.Init(kwargs);
    const uint32_t axes = param_.kernel.ndim();
    // Two axes suit both layers and one axis only the newer; anything else must be three, so a
    // kernel without dimensions fails here too.
    if (axes != 2 && (v1 || axes != 1)) {
      CHECK_EQ(param_.kernel.ndim(), 3U) << axes << "D pooling not supported";
    }
    // Stride and pad may still be empty, so the values 1 and 0 are supplied for them before the
    // ranks are compared.
    CompleteAxes(param_.kernel, 1, &param_.stride);
    CompleteAxes(param_.kernel, 0, &param_.pad);
    CHECK_EQ(param_.stride.ndim(), param_.kernel.ndim())
        << "stride and kernel should have the same length";
    CHECK_EQ(param_.pad.ndim(), param_.kernel.ndim())
        << "pad and kernel should have the same length";
  }

  // Returns false only if the data shape has no dimensions at all. Single unknown sizes are
  // allowed: without global pooling they stay 0 in the output, and the result is still true.
  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    const TShape dshape = in_shape->at(0);
    if (dshape.ndim() == 0) return false;
    CheckDimensions(dshape);
    // Starting from a copy carries batch and channel over, and leaves 0 where a size is unknown.
    TShape oshape = dshape;
    const uint32_t axes = param_.kernel.ndim();
    for (uint32_t i = 0; i < axes; ++i) {
      // Window axis i is dimension i + 2 of the data, behind batch and channel. With three axes
      // the given kernel is checked even for global pooling; with fewer, global pooling skips the
      // check.
      const uint64_t size = dshape[i + 2];
      // A size that is not known yet is neither checked nor used.
      if (size != 0 && (axes == 3 || !param_.global_pool)) CheckWindow(i, size);
      if (param_.global_pool) {
        oshape[i + 2] = 1;
      } else if (size != 0) {
        const uint32_t stride = param_.stride[i];
        // Adding stride - 1 before a division that rounds down makes it round up. For size 6,
        // kernel 3, pad 0 and stride 2, kValid gives 3 / 2 + 1 = 2 positions, while kFull uses
        // size 7 and gives 4 / 2 + 1 = 3.
        const uint64_t rounding = param_.pooling_convention == kFull ? stride - 1 : 0;
        oshape[i + 2] = WindowPositions(size + rounding, param_.pad[i], param_.kernel[i], stride);
      }
    }
    out_shape->assign(1, oshape);
    return true;
  }

  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    // An unknown type is an error here, whereas an unknown shape merely makes InferShape return
    // false.
    if (in_type->at(0) == -1) LOG(FATAL) << "Input type to pooling is not specified.";
    return InferUniformType(*this, in_type, out_type, aux_type);
  }

  // A global window gives one output per image and channel whatever the image size, so a size of 0
  // still has a defined output shape, which EmptyPoolingOp can fill.
  bool AcceptsEmptyInputs() const override { return param_.global_pool; }

 protected:
  using LayerProperty<Layer, PoolingParam<v1>>::param_;

  /*! \brief The parameters for images of some shape, which a global window covers as a whole. */
  PoolingParam<v1> ParamFor(const TShape& dshape) const {
    PoolingParam<v1> param = param_;
    if (param.global_pool) {
      // Needs exactly kernel.ndim() sizes behind batch and channel, which CheckDimensions enforces
      // during shape inference; more would write past the kernel. Data (2, 3, 7, 9) turns a kernel
      // (1, 1) into (7, 9). Only the copy changes, so the property can serve other shapes later.
      std::copy(dshape.begin() + 2, dshape.end(), param.kernel.begin());
      std::fill(param.stride.begin(), param.stride.end(), 1);
    }
    return param;
  }

 private:
  // In effect the data must have two dimensions more than the kernel. This keeps `dshape[i + 2]`
  // in InferShape within range. The first check is the looser one and lists the possible layouts;
  // the switch then demands the exact rank. It needs no default, as Init admits only one to three
  // axes.
  void CheckDimensions(const TShape& dshape) const {
    if (v1) {
      CHECK_GE(dshape.ndim(), 4U) << "Pooling: Input data should be 4D in (batch, channel, y, x) "
                                  << "Or 5D in (batch, channel, d, y, x)";
    } else {
      CHECK_GE(dshape.ndim(), 3U) << "Pooling: Input data should be  3D in (batch, channel, x)"
                                  << " Or 4D in (batch, channel, y, x) "
                                  << " Or 5D in (batch, channel, d, y, x)";
    }
    switch (param_.kernel.ndim()) {
      case 1:
        CHECK_EQ(dshape.ndim(), 3U) << "Pooling: Input data should be 3D in (batch, channel, x)";
        break;
      case 2:
        CHECK_EQ(dshape.ndim(), 4U) << "Pooling: Input data should be 4D in (batch, channel, y, x)";
        break;
      case 3:
        CHECK_EQ(dshape.ndim(), 5U)
            << "Pooling: Input data should be 5D in (batch, channel, d, y, x)";
    }
  }

  /*! \brief Refuses a window that is larger than the padded images. */
  void CheckWindow(uint32_t axis, uint64_t size) const {
    // Computed in 64 bits so that doubling the pad cannot overflow. Size 5 with pad 1 gives 7, so
    // a kernel of 7 passes and 8 fails. InferShape relies on this before it counts positions,
    // because the kernel is subtracted from the padded size.
    const uint64_t kernel = param_.kernel[axis], padded = size + uint64_t{2} * param_.pad[axis];
    // The condition is the same as below; for three axes it fails first and so decides the
    // wording.
    if (param_.kernel.ndim() == 3) CHECK_LE(kernel, padded) << "kernel size exceeds input";
    CHECK(kernel <= padded) << "kernel size (" << kernel << ") exceeds input (" << size
                            << " padded to " << padded << ')';
  }
};

/*! \brief The description of either layer. */
inline std::string PoolingDescription(bool v1) {
  // The leading std::string makes each + a string concatenation, since two literals cannot be
  // added. The 1-D part is left out for the older layer, whose Init refuses a kernel with one
  // axis.
  return std::string("Perform pooling on the input.\n\n") +
         (v1 ? "" : R"(The shapes for 1-D pooling are
- **data**: *(batch_size, channel, width)*,
- **out**: *(batch_size, num_filter, out_width)*.

)") + R"(The shapes for 2-D pooling is

- **data**: *(batch_size, channel, height, width)*
- **out**: *(batch_size, num_filter, out_height, out_width)*, with::

    out_height = f(height, kernel[0], pad[0], stride[0])
    out_width = f(width, kernel[1], pad[1], stride[1])

The defintion of *f* depends on ``pooling_convention``, which has two options:

- **valid** (default)::

    f(x, k, p, s) = floor(x+2*p-k)/s+1

- **full**::

    f(x, k, p, s) = ceil(x+2*p-k)/s+1

But ``global_pool`` is set to be true, then do a global pooling, namely reset
``kernel=(height, width)``.

Three pooling options are supported by ``pool_type``:

- **avg**: average pooling
- **max**: max pooling
- **sum**: sum pooling

1-D pooling is special case of 2-D pooling with *)" +
         (v1 ? "weight" : "width") + R"(=1* and
*kernel[1]=1*.

For 3-D pooling, an additional *depth* dimension is added before
*height*. Namely the input data will have shape *(batch_size, channel, depth,
height, width)*.

)";
}

/*! \brief Registers a pooling layer with its description and arguments. */
#define REGISTER_POOLING(name, Layer, v1)                                               \
  REGISTER_LAYER(name, Layer)                                                           \
      .describe(PoolingDescription(v1) + DEFINED_HERE)                                  \
      .add_argument("data", "ndarray-or-symbol", "Input data to the pooling operator.") \
      .add_arguments(PoolingParam<v1>::__MANAGER__()->GetFieldInfo())

}  // namespace op
}  // namespace quorvel
