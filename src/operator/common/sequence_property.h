/*! \file sequence_property.h
 *  \brief What the descriptions of the layers for batches of sequences share. */
#pragma once

#include "operator/common/layer.h"

namespace quorvel {
namespace op {

// `value` is a member in both variants, but it can be given, and gets its default, only with
// `has_value`; otherwise Make does not read it.
template <bool has_value>
struct SequenceParam : public kestro::Parameter<SequenceParam<has_value>> {
  bool use_sequence_length;
  float value;
  KESTRO_DECLARE_PARAMETER(SequenceParam) {
    KESTRO_DECLARE_FIELD(use_sequence_length)
        .set_default(false)
        .describe(
            "If set to true, this layer takes in extra input sequence_length to specify variable "
            "length sequence");
    if (has_value) {
      KESTRO_DECLARE_FIELD(value).set_default(0).describe("The value to be used as a mask.");
    }
  }
};

/*! \brief The property of a layer whose operator is an Op<element type>. It adds its name. */
template <typename Layer, template <typename> class Op, bool has_value = false>
class SequenceProperty : public LayerProperty<Layer, SequenceParam<has_value>> {
 public:
  using Param = SequenceParam<has_value>;

  // The order is relied on below: index 0 is the data and index 1, present only with
  // `use_sequence_length`, holds the lengths.
  std::vector<std::string> ListArguments() const override {
    if (this->param_.use_sequence_length) return {"data", "sequence_length"};
    return {"data"};
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), ListArguments().size()) << "Input:[data, sequence_length]";
    const TShape& dshape = in_shape->at(0);
    // A data shape that is still unknown has rank 0 and fails here, instead of returning false to
    // be tried again.
    CHECK_GT(dshape.ndim(), 2U) << "The data array must be of rank 3 or greater.";
    // Dimension 1 of the data is the batch: data (10, 4, 8) makes the lengths (4), and given
    // lengths of (5) raise an InferShapeError. `dshape` refers into the same list but stays valid,
    // as only entry 1 is changed.
    if (this->param_.use_sequence_length) AssignShape(in_shape, 1, {dshape[1]});
    out_shape->assign(1, dshape);
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    // Backward gets the output gradient and the lengths, but neither the data nor the output, so
    // an operator used here must not read those in its backward pass.
    if (this->param_.use_sequence_length) return {out_grad[0], in_data[1]};
    return out_grad;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    // Inference has taken a batch without sequences for one of unknown size.
    if (this->param_.use_sequence_length) {
      // For data (10, 0, 8) and lengths (5), AssignShape saw the 0 as unknown and accepted the
      // pair; here 5 is compared with 0 and refused.
      CHECK_EQ(in_shape[1][0], in_shape[0][1])
          << "sequence_length should hold one length for each sequence";
    }
    // The argument `type` serves only to name the element type. The explicit return type gives
    // every instantiation the same result type, though each creates a different Op. Nothing here
    // keeps the new object, so it belongs to the caller.
    return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
      // The branch not taken is not instantiated, so an Op needs only the constructor that matches
      // `has_value`.
      if constexpr (has_value) {
        return new Op<decltype(type)>(this->param_.value);
      } else {
        return new Op<decltype(type)>();
      }
    });
  }
};

/*! \brief Registers such a layer with its arguments. */
#define REGISTER_SEQUENCE_LAYER(name, Layer)                                                     \
  REGISTER_LAYER(name, Layer)                                                                    \
      .add_argument(                                                                             \
          "data", "Symbol",                                                                      \
          "n-dimensional input tensor of the form [max sequence length, batchsize, other dims]") \
      .add_argument("sequence_length", "Symbol", "vector of sequence lengths of size batchsize") \
      .add_arguments(Layer::Param::__MANAGER__()->GetFieldInfo())

}  // namespace op
}  // namespace quorvel
