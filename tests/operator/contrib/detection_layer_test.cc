/*
 * Runs the MultiBox operators in float64 and float16 and expects what RunLayer returns for the
 * same inputs. Each operator is created directly for its element type, its shapes are inferred,
 * and its output memory is allocated from them before it runs.
 */
#include "operator/contrib/detection_layer.h"

#include <memory>

#include "operator/run_layer.h"

using namespace quorvel;

namespace {

struct Case {
  const char* name;
  OperatorProperty::KwArgs params;
  std::vector<Values> inputs;
};

/*! \brief Expects the operator for T to compute what the one for float32 does. */
template <typename T>
void ExpectLikeFloat32(const Case& row, double tolerance) {
  const std::unique_ptr<OperatorProperty> layer(OperatorProperty::Create(row.name));
  layer->Init(row.params);
  const int dtype = vexil::DataType<T>::kFlag;
  // A list never moves its elements, so the blobs' pointers stay valid while more memory is added.
  std::list<std::vector<T>> memory;
  Shapes in_shape, out_shape, aux_shape;
  Blobs inputs, outputs;
  for (const Values& input : row.inputs) {
    in_shape.emplace_back(input.shape.begin(), input.shape.end());
    T* const data = memory.emplace_back(input.data.begin(), input.data.end()).data();
    inputs.emplace_back(data, in_shape.back(), vexil::cpu::kDevMask, dtype);
  }
  layer->InferShape(&in_shape, &out_shape, &aux_shape);
  for (const TShape& shape : out_shape) {
    outputs.emplace_back(memory.emplace_back(shape.Size()).data(), shape, vexil::cpu::kDevMask,
                         dtype);
  }
  // CreateOp takes the element type, which the general CreateOperator does not support here. The
  // operator lives until the end of this statement, long enough for the run.
  std::unique_ptr<Operator>(dynamic_cast<op::MultiBoxFactory&>(*layer).CreateOp(dtype))
      ->Forward({}, inputs, std::vector(outputs.size(), kWriteTo), outputs, {});

  const RunLayer::Arrays expected = RunLayer(row.name, row.params, row.inputs).Forward();
  for (size_t i = 0; i < outputs.size(); ++i) {
    const T* const data = outputs[i].dptr<T>();
    EXPECT_THAT(std::vector<float>(data, data + outputs[i].Size()),
                ::testing::Pointwise(::testing::FloatNear(tolerance), expected[i]))
        << row.name << ", type " << dtype << ", output " << i;
  }
}

}  // namespace

TEST(MultiBox, HasOperatorsForAllFloatingTypes) {
  // Coordinates and scores are multiples of 1/16, which half_t holds exactly. Differences thus
  // come from the computation and not from the inputs.
  const Values anchors = "(1,4,4) 0 0 .5 .5  0 0 .5 .625  .5 .5 1 1  .5 0 1 .5";
  const Values classes = "(1,3,4) 0 0 0 0  .5 .75 0 .25  0 0 .875 0";
  for (const Case& row : std::vector<Case>{
           {"_contrib_MultiBoxPrior", {{"ratios", "(1,2)"}, {"clip", "1"}}, {"(1,1,2,3)"}},
           {"_contrib_MultiBoxTarget",
            {{"negative_mining_ratio", "0.5"}},
            {anchors, "(1,2,5) 1 0 0 .5 .5625  -1 -1 -1 -1 -1", classes}},
           {"_contrib_MultiBoxDetection", {}, {classes, "(1,16) .25", anchors}},
       }) {
    ExpectLikeFloat32<double>(row, 1e-6);
    // Near 1 the values of half_t are about 0.001 apart, so a few roundings already need this
    // wider tolerance.
    ExpectLikeFloat32<vexil::half_t>(row, 3e-3);
    const std::unique_ptr<OperatorProperty> layer(OperatorProperty::Create(row.name));
    // Without an element type these layers must refuse to make an operator.
    EXPECT_ERROR(layer->CreateOperator({}), "Not implemented");
  }
}
