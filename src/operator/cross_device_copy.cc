/*
 * Copies one input to one output of the same shape, or adds it there if the request is kAddTo, and
 * reports an execution kind of its own for this. The property takes no parameters and keeps no
 * state, so a new object serves as its copy.
 */
#include <quorvel/operator.h>

#include "ndarray/copy.h"
#include "operator/common/layer.h"

namespace quorvel {
namespace op {
namespace {

class CrossDeviceCopyOp : public Operator {
 public:
  void Forward(const OpContext& ctx, const Blobs& in_data, const Requests& req,
               const Blobs& out_data, const Blobs& aux_states) override {
    CopyBlob(in_data[0], req[0] == kAddTo, out_data[0]);
  }
  OpExecKind exec_type() const override { return kExecCrossDeviceCopy; }
};

class CrossDeviceCopyProp : public OperatorProperty {
 public:
  void Init(const KwArgs& kwargs) override {}
  std::map<std::string, std::string> GetParams() const override { return {}; }
  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    CHECK_EQ(in_shape->size(), 1U) << "Input:[data]";
    // In both directions: a gradient of ones or zeros has its shape from its reader.
    out_shape->resize(1);
    AssignShape(out_shape, 0, in_shape->at(0));
    *in_shape = *out_shape;
    // Both shapes are equal by now, so one test is enough: false means that neither side has a
    // known shape yet.
    return in_shape->at(0).ndim() != 0;
  }
  OperatorProperty* Copy() const override { return new CrossDeviceCopyProp(); }
  Operator* CreateOperator(Context ctx) const override { return new CrossDeviceCopyOp(); }
  std::string TypeString() const override { return "_CrossDeviceCopy"; }
};

REGISTER_LAYER("_CrossDeviceCopy", CrossDeviceCopyProp)
    .describe("Special op to copy data cross device");

}  // namespace
}  // namespace op
}  // namespace quorvel
