// Operators that show how the C interface treats the arrays of a call.

#include <quorvel/operator.h>
#include <zorbel/op.h>

#include <algorithm>
#include <thread>

#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;

/*! \brief Reads elements after it has written where they were, if input and output overlap. */
void Reverse(const NodeAttrs&, const OpContext&, const Blobs& inputs, const Requests& req,
             const Blobs& outputs) {
  // Size() counts elements, not bytes, so the bounds hold for the float pointers only because
  // ElemwiseShape gives both arrays the same shape.
  const size_t size = inputs[0].Size();
  const float* in = inputs[0].dptr<float>();
  float* out = outputs[0].dptr<float>();
  // Given {1, 2, 3} and separate arrays it writes {3, 2, 1}. If both are one array, the last step
  // reads in[0] after it has become 3 and leaves {3, 2, 3}. With kAddTo the old element is added
  // to the reversed one.
  for (size_t i = 0; i < size; ++i) out[i] = in[size - 1 - i] + (req[0] == kAddTo ? out[i] : 0);
}

// Reversal is its own transpose, so the backward pass runs the same operator on the head gradient
// and needs neither input nor output.
ZORBEL_REGISTER_OP("_test_reverse")
    .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<1, 1>)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)
    .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"_test_reverse"})
    .set_attr<FCompute>("FCompute<cpu>", Reverse);

// Throws before it touches an output, so the arrays keep what they held.
void Fail(const NodeAttrs&, const OpContext&, const Blobs&, const Requests&, const Blobs&) {
  throw kestro::Error("the kernel has failed");
}

// Shape and type are inferred as for any elementwise operator, so a call fails only once the
// kernel runs.
ZORBEL_REGISTER_OP("_test_fail")
    .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<1, 1>)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)
    .set_attr<FCompute>("FCompute<cpu>", Fail);

// Ignores the request and overwrites the output.
void Widen(const NodeAttrs&, const OpContext&, const Blobs& inputs, const Requests&,
           const Blobs& outputs) {
  const float* in = inputs[0].dptr<float>();
  std::copy(in, in + inputs[0].Size(), outputs[0].dptr<double>());
}

// Input and output differ in element size, so the output cannot share the input's storage.
ZORBEL_REGISTER_OP("_test_widen")
    .set_attr<zorbel::FInferShape>("FInferShape", ElemwiseShape<1, 1>)
    .set_attr<zorbel::FInferType>("FInferType",
                                  [](const NodeAttrs&, std::vector<int>* in,
                                     std::vector<int>* out) {
                                    *in = {vexil::DataType<float>::kFlag};
                                    *out = {vexil::DataType<double>::kFlag};
                                    // Both lists are replaced, whatever types the caller gave, so
                                    // inference never reports a conflict.
                                    return true;
                                  })
    .set_attr<FCompute>("FCompute<cpu>", Widen);

/*! \brief Adds the data to a state on a thread of its own. */
class Accumulate : public Operator {
 public:
  // Returns before the work is done. The detached thread has its own copies of the context and
  // blob lists, but the memory behind the blobs must live until completion is reported.
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests&, const Blobs& out_data,
               const Blobs& aux_states) override {
    std::thread([=] {
      float* total = aux_states.at(0).dptr<float>();
      for (size_t i = 0; i < in_data.at(0).Size(); ++i) {
        // Data {1, 2} on a state of {10, 20} leaves {11, 22} in the state and in each output.
        total[i] += in_data[0].dptr<float>()[i];
        for (const TBlob& output : out_data) output.dptr<float>()[i] = total[i];
      }
      // Comes last, because the arrays may be released or reused once completion is reported.
      ctx.async_on_complete(nullptr);
    }).detach();
  }
  OpExecKind exec_type() const override { return kExecAsync; }
};

/*! \brief Insists on a state in the shape of the data, whatever shape it is given. */
bool AccumulateShape(const NodeAttrs&, Shapes* in, Shapes* out) {
  // Overwrites the state's shape instead of comparing it, so a mismatch goes unreported.
  in->at(1) = in->at(0);
  out->assign(2, in->at(0));
  return true;
}

// The state is the second input and is listed as mutated, since Forward writes it. Of the two
// outputs, callers see only the first.
ZORBEL_REGISTER_OP("_test_accumulate")
    .set_num_inputs(2)
    .set_num_outputs(2)
    .set_attr<zorbel::FNumVisibleOutputs>("FNumVisibleOutputs", [](const NodeAttrs&) { return 1; })
    .set_attr<zorbel::FListInputNames>("FListInputNames",
                                       [](const NodeAttrs&) {
                                         return std::vector<std::string>{"data", "total"};
                                       })
    .set_attr<zorbel::FMutateInputs>("FMutateInputs",
                                     [](const NodeAttrs&) { return std::vector<uint32_t>{1}; })
    .set_attr<zorbel::FInferShape>("FInferShape", AccumulateShape)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<2, 2>)
    .set_attr<FCreateLayerOp>("FCreateLayerOp",
                              [](const NodeAttrs&, Context, const Shapes&,
                                 const std::vector<int>&) { return new Accumulate(); });

}  // namespace
}  // namespace op
}  // namespace quorvel
