#include <quorvel/operator.h>

#include <memory>

#include "testing.h"

namespace quorvel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class PlainOp : public Operator {
 public:
  void Forward(const OpContext&, const std::vector<TBlob>&, const std::vector<OpReqType>&,
               const std::vector<TBlob>&, const std::vector<TBlob>&) override {}
};

/*! \brief Says nothing that it need not say. */
class PlainProp : public OperatorProperty {
 public:
  void Init(const KwArgs&) override {}
  std::map<std::string, std::string> GetParams() const override { return {}; }
  bool InferShape(std::vector<TShape>* in_shape, std::vector<TShape>*,
                  std::vector<TShape>*) const override {
    return in_shape->at(0).ndim() != 0;
  }
  OperatorProperty* Copy() const override { return new PlainProp(); }
  Operator* CreateOperator(Context) const override { return new PlainOp(); }
  std::string TypeString() const override { return "TestPlain"; }
};

TEST(OperatorProperty, ComputesFloat32ByDefault) {
  const PlainProp layer;
  for (const std::vector<int>& given : {std::vector<int>{}, {-1}, {0}}) {
    std::vector<int> in = given, out, aux;
    EXPECT_TRUE(layer.InferType(&in, &out, &aux));
    EXPECT_THAT(in, ElementsAre(0));
    EXPECT_THAT(out, ElementsAre(0));
    EXPECT_THAT(aux, IsEmpty());
  }
  std::vector<int> out, aux, float64 = {1}, two = {0, 0};
  EXPECT_ERROR(layer.InferType(&float64, &out, &aux), "Unsupported data type 1");
  EXPECT_ERROR(layer.InferType(&two, &out, &aux), "(2 vs. 1)");
}

TEST(OperatorProperty, MakesNoOperatorForUnknownShapes) {
  std::vector<TShape> shape = {{2}}, unknown(1);
  std::vector<int> type = {-1};
  const std::unique_ptr<Operator> op(PlainProp().CreateOperatorEx(Context(), &shape, &type));
  EXPECT_ERROR(op->Backward({}, {}, {}, {}, {}, {}, {}), "Backward is not implemented");
  EXPECT_ERROR(PlainProp().CreateOperatorEx(Context(), &unknown, &type),
               "Check failed: InferShape(in_shape, &out_shape, &aux_shape)");
}

TEST(OperatorProperty, MakesALayerOfFloat32WithoutKnowingItsInputs) {
  for (const char* name :
       {"LeakyReLU", "SoftmaxActivation", "L2Normalization", "LinearRegressionOutput",
        "IdentityAttachKLSparseReg", "Correlation", "_contrib_Proposal"}) {
    const std::unique_ptr<OperatorProperty> layer(OperatorProperty::Create(name));
    layer->Init({});
    EXPECT_NE(std::unique_ptr<Operator>(layer->CreateOperator(Context())), nullptr) << name;
    EXPECT_ERROR(layer->CreateOperator(Context{Context::kGPU, 0}), "GPU is not enabled");
  }
}

TEST(OperatorProperty, SelectsWhatBackwardReads) {
  struct Selective : PlainProp {
    std::vector<int> (*select)(int grad, int in, int out);
    std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                               const std::vector<int>& in_data,
                                               const std::vector<int>& out_data) const override {
      return select(out_grad[0], in_data[0], out_data[0]);
    }
  } layer;
  const std::vector<std::string> grad = {"grad"}, in = {"in", "weight"}, out = {"out"};
  EXPECT_THAT(PlainProp().BackwardInputs(grad, in, out),
              ElementsAre("grad", "in", "weight", "out"));
  layer.select = [](int grad, int in, int out) { return std::vector<int>{out, in, in}; };
  EXPECT_THAT(layer.BackwardInputs(grad, in, out), ElementsAre("out", "in", "in"));
  layer.select = [](int grad, int in, int out) { return std::vector<int>{out + 1}; };
  EXPECT_ERROR(layer.BackwardInputs(grad, in, out), "a backward dependency that does not exist");
}

TEST(OperatorPropertyReg, KnowsLayersByTheNameTheyGiveThemselves) {
  OperatorPropertyReg entry;
  entry.name = "TestPlane";
  entry.set_function([]() -> OperatorProperty* { return new PlainProp(); });
  EXPECT_ERROR(entry.check_name(),
               "Register Name and TypeString mismatch, name=\"TestPlane\", but "
               "TypeString=\"TestPlain\"");
  const std::unique_ptr<OperatorProperty> scale(OperatorProperty::Create("TestScale"));
  EXPECT_EQ(scale->TypeString(), "TestScale");
  EXPECT_ERROR(OperatorProperty::Create("TestPlane"), "Cannot find Operator TestPlane in registry");
}

}  // namespace
}  // namespace quorvel
