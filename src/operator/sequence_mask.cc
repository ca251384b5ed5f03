/*
 * Copies the steps inside each sequence and fills the rest with a constant. Both passes go through
 * Mask: Forward feeds it the data and the configured value, Backward the output gradient and zero,
 * since a masked output does not depend on the data. Without a second input each sequence is taken
 * to fill all steps, so nothing is masked.
 */
#include "operator/common/sequence_property.h"
#include "operator/kernel/sequence.h"

namespace quorvel {
namespace op {
namespace {

/*!
 * \brief The first step that a length masks. No length is refused: a negative one counts modulo
 *  2^32, so that -1 masks nothing, and NaN and what lies below all integers count as 0.
 */
uint32_t FirstMasked(double length) {
  // Caps large lengths and infinity before the casts: 2^32 would otherwise wrap to 0 and mask the
  // whole sequence.
  if (length >= UINT32_MAX) return UINT32_MAX;
  // The detour through int64_t lets negative lengths wrap in a defined way, as casting a negative
  // double straight to an unsigned type is undefined. So 2.9 becomes 2 and -2 becomes 4294967294.
  return length > INT64_MIN ? static_cast<int64_t>(length) : 0;
}

template <typename T>
class SequenceMaskOp : public Operator {
 public:
  explicit SequenceMaskOp(float value) : value_(value) {}

  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    Mask(in_data, in_data[0], value_, req[0], out_data[0]);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    Mask(in_data, out_grad[0], T(0), req[0], in_grad[0]);
    ClearLengthGradient<T>(req, in_grad);
  }

 private:
  static void Mask(const Blobs& in_data, const TBlob& from, T value, OpReqType req,
                   const TBlob& to) {
    const Sequences<T> source(from);
    std::vector<size_t> ends(source.count, source.steps);
    if (in_data.size() > 1) {
      std::transform(in_data[1].dptr<T>(), in_data[1].dptr<T>() + source.count, ends.begin(),
                     FirstMasked);
    }
    const auto unmasked = [&](size_t step, size_t i) {
      // An end beyond the last step needs no clamping, for step does not reach it. Of four steps
      // with an end of 2, steps 0 and 1 are copied, while 2 and 3 get a null row and hence the
      // value.
      return step < ends[i] ? source.Row(step, i) : nullptr;
    };
    Sequences<T>(to).Gather(req, unmasked, value);
  }

  const T value_;
};

class SequenceMaskProp : public SequenceProperty<SequenceMaskProp, SequenceMaskOp, true> {
 public:
  std::string TypeString() const override { return "SequenceMask"; }
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
};

REGISTER_SEQUENCE_LAYER("SequenceMask", SequenceMaskProp)
    .describe(
        "Sets all elements outside the sequence to a constant value. Takes an n-dimensional tensor "
        "of the form [max sequence length, batchsize, other dims] and returns a tensor of the same "
        "shape. This operator takes an optional input tensor sequence_length of positive ints of "
        "dimension [batchsize] when the sequence_length option is set to true. This allows the "
        "operator to handle variable-length sequences. If sequence_length is false, then each "
        "example in the batch is assumed to have the max sequence length, and this operator "
        "becomes the identity operator.");

}  // namespace
}  // namespace op
}  // namespace quorvel
