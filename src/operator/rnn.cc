// Graphs with recurrent layers can be composed, inferred and saved, but not run on the CPU.
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

enum RNNMode { kRnnRelu, kRnnTanh, kLstm, kGru };

struct RNNParam : public kestro::Parameter<RNNParam> {
  uint32_t state_size;
  uint32_t num_layers;
  bool bidirectional;
  bool state_outputs;
  int mode;
  float p;
  KESTRO_DECLARE_PARAMETER(RNNParam) {
    KESTRO_DECLARE_FIELD(state_size).describe("size of the state for each layer");
    KESTRO_DECLARE_FIELD(num_layers).describe("number of stacked layers");
    KESTRO_DECLARE_FIELD(bidirectional)
        .set_default(false)
        .describe("whether to use bidirectional recurrent layers");
    KESTRO_DECLARE_FIELD(mode)
        .add_enum("rnn_relu", kRnnRelu)
        .add_enum("rnn_tanh", kRnnTanh)
        .add_enum("lstm", kLstm)
        .add_enum("gru", kGru)
        .describe("the type of RNN to compute");
    KESTRO_DECLARE_FIELD(p).set_default(0).set_range(0, 1).describe(
        "Dropout probability, fraction of the input that gets dropped out at training time");
    KESTRO_DECLARE_FIELD(state_outputs)
        .set_default(false)
        .describe("Whether to have the states as symbol outputs.");
  }
};

enum Inputs { kData, kParams, kState, kStateCell };
enum Outputs { kOut, kStateOut, kStateCellOut };

class RNNProp : public LayerProperty<RNNProp, RNNParam> {
 public:
  std::string TypeString() const override { return "RNN"; }
  std::vector<std::string> ListArguments() const override {
    if (is_lstm()) return {"data", "parameters", "state", "state_cell"};
    return {"data", "parameters", "state"};
  }
  std::vector<std::string> ListOutputs() const override {
    if (!param_.state_outputs) return {"output"};
    if (is_lstm()) return {"output", "state", "state_cell"};
    return {"output", "state"};
  }

  void Init(const KwArgs& kwargs) override {
    param_.Init(kwargs);
    CHECK_NE(param_.num_layers, 0U) << "an RNN has at least one layer";
  }

  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), ListArguments().size())
        << (is_lstm() ? "Input:[data, parameters, state, cell_state]"
                      : "Input:[data, parameters, state]");
    const TShape dshape = in_shape->at(kData);
    if (dshape.ndim() == 0) return false;
    CHECK_EQ(dshape.ndim(), 3U)
        << "Input data should be rank-3 tensor of dim [sequence length, batch size, input size]";
    const TShape state = {InAllDirections(param_.num_layers), dshape[1], param_.state_size};
    AssignShape(in_shape, kState, state);
    if (is_lstm()) AssignShape(in_shape, kStateCell, state);
    if (dshape[2] != 0) AssignShape(in_shape, kParams, {NumParameters(dshape[2])});
    out_shape->assign(NumOutputs(), state);
    (*out_shape)[kOut] = {dshape[0], dshape[1], InAllDirections(param_.state_size)};
    return true;
  }

  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    std::vector<int> all = {in_data[kData], in_data[kParams], in_data[kState], out_data[kOut],
                            out_grad[kOut]};
    const auto add_output = [&](int i) { all.insert(all.end(), {out_data[i], out_grad[i]}); };
    if (param_.state_outputs) add_output(kStateOut);
    if (is_lstm()) all.push_back(in_data[kStateCell]);
    if (is_lstm() && param_.state_outputs) add_output(kStateCellOut);
    return all;
  }
  std::vector<ResourceRequest> ForwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }
  std::vector<ResourceRequest> BackwardResource(const Shapes& in_shape) const override {
    return {ResourceRequest::kTempSpace};
  }

  Operator* Make(const Shapes& in_shape, int dtype) const {
    LOG(FATAL) << "RNN is only available for gpu at the moment.";
  }

 private:
  bool is_lstm() const { return param_.mode == kLstm; }
  uint32_t InAllDirections(uint64_t count) const {
    return vexil::ToDimension(param_.bidirectional ? 2 * count : count);
  }

  uint32_t NumParameters(uint32_t input_size) const {
    const uint32_t gates = is_lstm() ? 4 : param_.mode == kGru ? 3 : 1, states = param_.state_size;
    // A gate of a unit weighs the layer's input and its state, and has a bias for each of the two.
    const auto of_layer = [&](uint64_t inputs) -> uint64_t {
      return InAllDirections(TShape{gates, states, vexil::ToDimension(inputs + states + 2)}.Size());
    };
    uint64_t count = of_layer(input_size);
    if (param_.num_layers > 1) count += (param_.num_layers - 1) * of_layer(InAllDirections(states));
    return vexil::ToDimension(count);
  }
};

REGISTER_LAYER("RNN", RNNProp)
    .describe("Apply a recurrent layer to input.")
    .add_argument("data", "Symbol", "Input data to RNN")
    .add_argument("parameters", "Symbol", "Vector of all RNN trainable parameters concatenated")
    .add_argument("state", "Symbol", "initial hidden state of the RNN")
    .add_argument("state_cell", "Symbol", "initial cell state for LSTM networks (only for LSTM)")
    .add_arguments(RNNParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
