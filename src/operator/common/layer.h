/*! \file layer.h
 *  \brief The base of the layers' properties, which does everything that most layers do alike. */
#pragma once

#include <kestro/parameter.h>
#include <quorvel/operator.h>

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {

/*! \brief Gives all inputs and outputs the element type of the first input, which must be known. */
bool InferUniformType(const OperatorProperty& layer, Types* in_type, Types* out_type,
                      Types* aux_type);

/*! \brief The same where any input may be the one whose type is known. */
bool InferTypeFromAnyInput(const OperatorProperty& layer, Types* in_type, Types* out_type,
                           Types* aux_type);

/*! \brief Refuses a device that is no CPU. */
void CheckLayerDevice(Context ctx);

/*! \brief Infers the types and shapes of a layer about to run, and refuses a device that is no CPU.
 */
void CompleteInputs(const OperatorProperty& layer, Context ctx, Shapes* in_shape, Types* in_type);

/*! \brief Names like arg0, arg1 and so on, for operators with any number of inputs or outputs. */
std::vector<std::string> NumberedNames(const std::string& stem, int count);

/*!
 * \brief The base of a layer `Layer` (its property) whose parameters are a `Param` struct.
 *
 * A layer adds its names, InferShape unless its outputs are as large as its first input, and
 *
 *     Operator* Make(const Shapes& in_shape, int dtype) const;
 *
 * which refuses what the operator cannot compute and makes it, as a rule with
 *
 *     return vexil::RealTypeFlagSwitch(dtype, [&](auto type) -> Operator* {
 *       return new LayerOp<decltype(type)>(param_);
 *     });
 */
template <typename Layer, typename Param>
class LayerProperty : public OperatorProperty {
 public:
  void Init(const KwArgs& kwargs) override { param_.Init(kwargs); }
  std::map<std::string, std::string> GetParams() const override { return param_.__DICT__(); }
  OperatorProperty* Copy() const override { return new Layer(self()); }
  bool InferShape(Shapes* in_shape, Shapes* out_shape, Shapes* aux_shape) const override {
    const TShape& data = in_shape->at(0);
    if (data.ndim() == 0) return false;
    out_shape->assign(this->ListOutputs().size(), data);
    return true;
  }
  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    return InferUniformType(*this, in_type, out_type, aux_type);
  }
  Operator* CreateOperator(Context ctx) const override { LOG(FATAL) << "Not Implemented."; }
  Operator* CreateOperatorEx(Context ctx, Shapes* in_shape, Types* in_type) const override {
    CompleteInputs(*this, ctx, in_shape, in_type);
    return self().Make(*in_shape, in_type->at(0));
  }

 protected:
  const Layer& self() const { return static_cast<const Layer&>(*this); }

  Param param_;
};

// What some layers put around their LayerProperty.

/*! \brief Of a layer that computes float32 alone: inference refuses other types. */
template <typename Property>
class Float32Only : public Property {
 public:
  bool InferType(Types* in_type, Types* out_type, Types* aux_type) const override {
    return OperatorProperty::InferType(in_type, out_type, aux_type);
  }
};

/*! \brief Of such a layer whose `Make` does with unknown shapes, and so needs nothing of its
 * inputs. */
template <typename Property>
class Float32OfAnyShape : public Float32Only<Property> {
 public:
  Operator* CreateOperator(Context ctx) const override {
    CheckLayerDevice(ctx);
    return this->self().Make(Shapes(this->ListArguments().size()), vexil::kFloat32);
  }
};

/*! \brief Of a layer that only moves elements: its gradients follow from those of its outputs. */
template <typename Property>
class MovesElements : public Property {
 public:
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return out_grad;
  }
};

/*! \brief Of a layer whose first output may take the memory of its first input, and whose gradients
 *  may do the same. */
template <typename Property>
class InPlace : public Property {
 public:
  std::vector<std::pair<int, void*>> ForwardInplaceOption(
      const std::vector<int>& in_data, const std::vector<void*>& out_data) const override {
    return {{in_data[0], out_data[0]}};
  }
  std::vector<std::pair<int, void*>> BackwardInplaceOption(
      const std::vector<int>& out_grad, const std::vector<int>& in_data,
      const std::vector<int>& out_data, const std::vector<void*>& in_grad) const override {
    return {{out_grad[0], in_grad[0]}};
  }
};

/*!
 * \brief Of a layer that ends a network. It finds the gradient of the data from its output and a
 *  label.
 */
template <typename Property>
class OutputLayer : public InPlace<Property> {
 public:
  std::vector<std::string> ListArguments() const override { return {"data", "label"}; }
  bool HasGradient(size_t argument) const override { return argument == 0; }
  std::vector<int> DeclareBackwardDependency(const std::vector<int>& out_grad,
                                             const std::vector<int>& in_data,
                                             const std::vector<int>& out_data) const override {
    return {in_data[1], out_data[0]};
  }
  std::vector<std::pair<int, void*>> BackwardInplaceOption(
      const std::vector<int>& out_grad, const std::vector<int>& in_data,
      const std::vector<int>& out_data, const std::vector<void*>& in_grad) const override {
    return {{out_data[0], in_grad[0]}};
  }
};

/*! \brief What a loss divides its gradient by: nothing, the samples, or those that are valid. */
enum LossNormalization { kNormalizeNull, kNormalizeBatch, kNormalizeValid };
inline kestro::parameter::FieldEntry<int>& AddNormalizations(
    kestro::parameter::FieldEntry<int>& field) {
  return field.add_enum("null", kNormalizeNull)
      .add_enum("batch", kNormalizeBatch)
      .add_enum("valid", kNormalizeValid)
      .set_default(kNormalizeNull);
}

/*! \brief What bindings fill a new array with: the name, and its parameters in JSON. */
struct Initialiser {
  Initialiser(const char* name, const char* params = "{}")  // NOLINT(runtime/explicit)
      : name(name), params(params) {}
  std::string name, params;
};

/*!
 * \brief "FSetInputVarAttrOnCompose" of a layer whose inputs start with certain values.
 *
 * The initialisers go by the positions of the inputs. Users may have chosen others.
 */
zorbel::FSetInputVarAttrOnCompose InitialValues(std::map<int, Initialiser> initialisers);

/*! \brief Registers a layer under a name; description and arguments are chained onto it. */
#define REGISTER_LAYER(name, Layer)                                               \
  KESTRO_REGISTER(::quorvel::OperatorPropertyReg, name)                           \
      .set_function([]() -> ::quorvel::OperatorProperty* { return new Layer(); }) \
      .set_result_type("Symbol")                                                  \
      .check_name()

}  // namespace op
}  // namespace quorvel
