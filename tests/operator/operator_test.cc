/*
 * Checks the base classes of layers: the defaults that a layer inherits, the errors for wrong
 * lists and requests, the choice of what a backward pass reads, and registration by name.
 * PlainProp and PlainOp override little, so that the inherited behaviour shows. Real layers are
 * made by name and checked through tables of cases.
 */
#include <quorvel/operator.h>

#include <memory>

#include "operator/infer_shapes.h"
#include "testing.h"

namespace quorvel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Leaves Backward() to the base class, whose error one of the tests expects.
class PlainOp : public Operator {
 public:
  void Forward(const OpContext&, const Blobs&, const Requests&, const Blobs&,
               const Blobs&) override {}
};

/*! \brief Says nothing that it need not say. */
class PlainProp : public OperatorProperty {
 public:
  void Init(const KwArgs&) override {}
  std::map<std::string, std::string> GetParams() const override { return {}; }
  // A shape without dimensions is unknown, and false reports that inference could not finish.
  bool InferShape(Shapes* in_shape, Shapes*, Shapes*) const override {
    return in_shape->at(0).ndim() != 0;
  }
  OperatorProperty* Copy() const override { return new PlainProp(); }
  Operator* CreateOperator(Context) const override { return new PlainOp(); }
  // Differs on purpose from the "TestPlane" under which a test below enters this layer.
  std::string TypeString() const override { return "TestPlain"; }
};

TEST(OperatorProperty, ComputesFloat32ByDefault) {
  const PlainProp layer;
  // Type 0 is float32 and -1 is unknown. An empty list must grow to one entry for each argument,
  // and unknown entries become 0.
  for (const Types& given : {Types{}, {-1}, {0}}) {
    Types in = given, out, aux;
    EXPECT_TRUE(layer.InferType(&in, &out, &aux));
    EXPECT_THAT(in, ElementsAre(0));
    EXPECT_THAT(out, ElementsAre(0));
    EXPECT_THAT(aux, IsEmpty());
  }
  // Type 1 is float64. The second list is wrong only by its length, two types for one argument.
  Types out, aux, float64 = {1}, two = {0, 0};
  EXPECT_ERROR(layer.InferType(&float64, &out, &aux), "Unsupported data type 1, only float32");
  EXPECT_ERROR(layer.InferType(&two, &out, &aux), "(2 vs. 1)");
}

TEST(OperatorProperty, MakesNoOperatorForUnknownShapes) {
  // The entry of `unknown` has no dimensions, which makes InferShape() return false.
  Shapes shape = {{2}}, unknown(1);
  Types type = {-1};
  const std::unique_ptr<Operator> op(PlainProp().CreateOperatorEx(Context(), &shape, &type));
  EXPECT_ERROR(op->Backward({}, {}, {}, {}, {}, {}, {}), "Backward is not implemented");
  EXPECT_ERROR(PlainProp().CreateOperatorEx(Context(), &unknown, &type), "InferShape");
}

TEST(OperatorProperty, MakesALayerOfFloat32WithoutKnowingItsInputs) {
  for (const char* name :
       {"LeakyReLU", "SoftmaxActivation", "L2Normalization", "LinearRegressionOutput",
        "IdentityAttachKLSparseReg", "Correlation", "_contrib_Proposal"}) {
    const std::unique_ptr<OperatorProperty> layer(OperatorProperty::Create(name));
    layer->Init({});
    // The caller owns the new operator, so it is wrapped at once to be freed.
    EXPECT_NE(std::unique_ptr<Operator>(layer->CreateOperator(Context())), nullptr) << name;
    EXPECT_ERROR(layer->CreateOperator(Context{Context::kGPU, 0}), "GPU is not enabled");
  }
}

// InferShape() is called directly, because the helper InferShapes() would first resize the lists
// to the right lengths.
TEST(OperatorProperty, RefusesListsOfAnotherLength) {
  const struct {
    const char *name, *params;
    size_t inputs;
    const char* error;
  } cases[] = {
      {"LeakyReLU", "act_type=prelu", 1, "Input:[data, gamma]"},
      {"L2Normalization", "", 2, "only accepts data as input"},
      {"ROIPooling", "pooled_size=(1,1) spatial_scale=1", 1, "Input:[data, rois]"},
      {"Pad", "mode=edge pad_width=(0,0,0,0,1,1,1,1)", 2, "Can only be one input"},
      {"SequenceLast", "use_sequence_length=1", 1, "Input:[data, sequence_length]"},
      {"RNN", "mode=lstm state_size=1 num_layers=1", 3, "state, cell_state]"},
      {"SliceChannel", "num_outputs=2", 1, "Size of output shape mismatch!"},
  };
  for (const auto& c : cases) {
    // The single output shape matters for SliceChannel: its one input is right, but two outputs
    // need two shapes.
    Shapes in(c.inputs, {2, 2, 2, 2}), out(1), aux;
    EXPECT_ERROR(MakeLayer(c.name, c.params)->InferShape(&in, &out, &aux), c.error);
  }
}

TEST(Operator, RefusesAGradientInPlaceOfWhatItStillReads) {
  const struct {
    const char *name, *params;
    Shapes in;
    const char* error;
  } cases[] = {
      {"FullyConnected", "num_hidden=1 no_bias=1", {{1, 1}, {1, 1}}, "cannot write weight inplace"},
      {"ROIPooling",
       "pooled_size=(1,1) spatial_scale=1",
       {{1, 1, 1, 1}, {1, 5}},
       "doesn't support kWriteInplace"},
  };
  // Each case is copied, since CreateOperatorEx() takes pointers to shapes that it may change.
  for (auto c : cases) {
    Types types = {0, 0};
    const std::unique_ptr<Operator> op(
        MakeLayer(c.name, c.params)->CreateOperatorEx({}, &c.in, &types));
    // These blobs have no data, so the request must be refused before any element is touched.
    const Blobs blobs(2);
    // The second request is the one at fault: it belongs to the weight of FullyConnected and to
    // the regions of ROIPooling.
    EXPECT_ERROR(op->Backward({}, blobs, blobs, blobs, {kWriteTo, kWriteInplace}, blobs, {}),
                 c.error);
  }
}

TEST(OperatorProperty, SelectsWhatBackwardReads) {
  struct Selective : PlainProp {
    // Has no value at first, so it must be set before BackwardInputs() calls the override below.
    std::vector<int> (*select)(int grad, int in, int out);
    std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                               const std::vector<int>& in_data,
                                               const std::vector<int>& out_data) const override {
      // The arguments are numbers that stand for blobs. BackwardInputs() turns the returned
      // numbers back into names.
      return select(out_grad[0], in_data[0], out_data[0]);
    }
  } layer;
  const std::vector<std::string> grad = {"grad"}, in = {"in", "weight"}, out = {"out"};
  // By default everything is read: gradients, then inputs, then outputs.
  EXPECT_THAT(PlainProp().BackwardInputs(grad, in, out),
              ElementsAre("grad", "in", "weight", "out"));
  layer.select = [](int grad, int in, int out) { return std::vector<int>{out, in, in}; };
  // Order and repetitions are kept as the layer gives them.
  EXPECT_THAT(layer.BackwardInputs(grad, in, out), ElementsAre("out", "in", "in"));
  // Outputs are numbered last, so one past the only output is no blob.
  layer.select = [](int grad, int in, int out) { return std::vector<int>{out + 1}; };
  EXPECT_ERROR(layer.BackwardInputs(grad, in, out), "a backward dependency that does not exist");
}

/*! \brief Saved graphs hold these lists, so they stay as they are. */
TEST(OperatorProperty, KeepsWhatSavedGradientsRead) {
  // The order counts as well as the names: BatchNorm reads two outputs before its inputs, and LRN
  // reads out1 before out0.
  const struct {
    const char *name, *params;
    std::vector<std::string> read;
  } cases[] = {
      {"BatchNorm", "", {"grad0", "out1", "out2", "in0", "in1"}},
      {"BilinearSampler", "", {"grad0", "in0", "out1", "in1"}},
      {"LRN", "nsize=1", {"grad0", "in0", "out1", "out0"}},
      {"LeakyReLU", "act_type=prelu", {"grad0", "out0", "in0", "in1"}},
      {"LeakyReLU", "act_type=rrelu", {"grad0", "out1", "out0"}},
      {"SoftmaxOutput", "out_grad=1", {"in1", "out0", "grad0"}},
  };
  for (const auto& c : cases) {
    // Three names each are enough for every case; a layer picks from them by position.
    const std::vector<std::string> grad = {"grad0"}, in = {"in0", "in1", "in2"},
                                   out = {"out0", "out1", "out2"};
    EXPECT_EQ(MakeLayer(c.name, c.params)->BackwardInputs(grad, in, out), c.read) << c.name;
  }
}

TEST(OperatorPropertyReg, KnowsLayersByTheNameTheyGiveThemselves) {
  OperatorPropertyReg entry;
  entry.name = "TestPlane";
  // check_name() can learn the TypeString only from a layer that this function makes.
  entry.set_function([]() -> OperatorProperty* { return new PlainProp(); });
  EXPECT_ERROR(entry.check_name(),
               "Register Name and TypeString mismatch, name=\"TestPlane\", but "
               "TypeString=\"TestPlain\"");
  const std::unique_ptr<OperatorProperty> scale(OperatorProperty::Create("TestScale"));
  EXPECT_EQ(scale->TypeString(), "TestScale");
  // The entry above is a local object and was not added to the registry, so its name is not found
  // there.
  EXPECT_ERROR(OperatorProperty::Create("TestPlane"), "Cannot find Operator TestPlane in registry");
}

}  // namespace
}  // namespace quorvel
