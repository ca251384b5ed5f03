/*
 * Picks the final valid step of each sequence in a batch and, on the way back, sends the gradient
 * to that step alone. The property drops the time axis from the shape and refuses data without
 * steps before an operator is made. Forward and Backward derive the lengths from the same inputs,
 * so the gradient lands on the row that was read.
 */
#include "operator/common/sequence_property.h"
#include "operator/kernel/sequence.h"

namespace quorvel {
namespace op {
namespace {

template <typename T>
class SequenceLastOp : public Operator {
 public:
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    if (req[0] == kNullOp) return;
    const Sequences<T> data(in_data[0]);
    const std::vector<size_t> lengths = data.Lengths(in_data, 1);
    const Sequences<T> out = Sequences<T>::OneStep(out_data[0]);
    // The indexes are unsigned, so this needs every length to be at least 1. Lengths of 3 and 1
    // select step 2 of sequence 0 and step 0 of sequence 1.
    const auto last = [&](size_t, size_t i) { return data.Row(lengths[i] - 1, i); };
    if (in_data.size() == 1) {
      out.Gather(req[0], last);
    } else {
      out.Sum(req[0], last);
    }
  }

  void Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                const Blobs& aux_states) override {
    if (req[0] != kNullOp) {
      const Sequences<T> grad = Sequences<T>::OneStep(out_grad[0]), data_grad(in_grad[0]);
      const std::vector<size_t> lengths = data_grad.Lengths(in_data, 1);
      data_grad.Sum(req[0], [&](size_t step, size_t i) {
        // With a length of 3 just step 2 receives the gradient; the other steps yield a null row,
        // as they had no part in the output.
        return step + 1 == lengths[i] ? grad.Row(0, i) : nullptr;
      });
    }
    // Stands outside the condition because it has to run even when the data itself needs no
    // gradient.
    ClearLengthGradient<T>(req, in_grad);
  }
};

class SequenceLastProp : public SequenceProperty<SequenceLastProp, SequenceLastOp> {
 public:
  std::string TypeString() const override { return "SequenceLast"; }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    SequenceProperty::InferShape(in_shape, out_shape, aux_shape);
    const TShape& data = in_shape->at(0);
    // Data of shape (5, 2, 7) gives an output of shape (2, 7).
    out_shape->assign(1, TShape(data.begin() + 1, data.end()));
    return true;
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    CHECK_NE(in_shape[0][0], 0U) << "sequences without time steps have no last one";
    return SequenceProperty::Make(in_shape, dtype);
  }
};

REGISTER_SEQUENCE_LAYER("SequenceLast", SequenceLastProp)
    .describe(
        "Takes the last element of a sequence. Takes an n-dimensional tensor of the form [max "
        "sequence length, batchsize, other dims] and returns a (n-1)-dimensional tensor of the "
        "form [batchsize, other dims]. This operator takes an optional input tensor "
        "sequence_length of positive ints of dimension [batchsize] when the sequence_length option "
        "is set to true. This allows the operator to handle variable-length sequences. If "
        "sequence_length is false, then each example in the batch is assumed to have the max "
        "sequence length.");

}  // namespace
}  // namespace op
}  // namespace quorvel
