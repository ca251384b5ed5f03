/*
 * Reverses the valid part of each sequence in time and leaves the steps after it in place. Forward
 * and Backward share Reverse, which tells for each output step the source step it is read from.
 * That mapping is its own inverse, so applying it to the output gradient gives the gradient of the
 * data.
 */
#include "operator/common/sequence_property.h"
#include "operator/kernel/sequence.h"

namespace quorvel {
namespace op {
namespace {

template <typename T>
class SequenceReverseOp : public Operator {
 public:
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    Reverse(in_data, in_data[0], req[0], out_data[0]);
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    Reverse(in_data, out_grad[0], req[0], in_grad[0]);
    ClearLengthGradient<T>(req, in_grad);
  }

 private:
  /*! \brief The steps behind the end of a sequence stay where they are. */
  static void Reverse(const Blobs& in_data, const TBlob& from, OpReqType req, const TBlob& to) {
    const Sequences<T> source(from);
    // A length of 0 is fine here: no step is below it, so the subtraction further down is not
    // evaluated and the sequence is copied unchanged.
    const std::vector<size_t> lengths = source.Lengths(in_data, 0);
    Sequences<T>(to).Gather(req, [&](size_t step, size_t i) {
      // With five steps and a length of 3, steps 0 to 4 are read from steps 2, 1, 0, 3 and 4.
      return source.Row(step < lengths[i] ? lengths[i] - 1 - step : step, i);
    });
  }
};

class SequenceReverseProp : public SequenceProperty<SequenceReverseProp, SequenceReverseOp> {
 public:
  std::string TypeString() const override { return "SequenceReverse"; }
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
};

REGISTER_SEQUENCE_LAYER("SequenceReverse", SequenceReverseProp)
    .describe(
        "Reverses the elements of each sequence. Takes an n-dimensional tensor of the form [max "
        "sequence length, batchsize, other dims] and returns a tensor of the same shape. This "
        "operator takes an optional input tensor sequence_length of positive ints of dimension "
        "[batchsize] when the sequence_length option is set to true. This allows the operator to "
        "handle variable-length sequences. If sequence_length is false, then each example in the "
        "batch is assumed to have the max sequence length.");

}  // namespace
}  // namespace op
}  // namespace quorvel
