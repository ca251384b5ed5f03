/*
 * Completes what a layer's property leaves open before its operator is made: element types, shapes
 * and the check of the device. The type functions fill the caller's vectors in place, and
 * CompleteInputs runs them through the property's virtual methods, types before shapes. Most
 * failures are raised as errors instead of being returned. Two helpers build numbered names and
 * the hook that gives input variables their initial values.
 */
#include "operator/common/layer.h"

namespace quorvel {
namespace op {

// Unknown types are -1. With inputs {0, -1} the second becomes 0, while {0, 1} fails at the
// second. Earlier contents of the output and auxiliary types are overwritten, not compared.
bool InferUniformType(const OperatorProperty& layer, Types* in_type, Types* out_type,
                      Types* aux_type) {
  CHECK_GE(in_type->size(), 1U);
  const int dtype = (*in_type)[0];
  CHECK_NE(dtype, -1) << "First input must have specified type";
  for (size_t i = 0; i < in_type->size(); ++i) {
    if ((*in_type)[i] == -1) (*in_type)[i] = dtype;
    CHECK_EQ((*in_type)[i], dtype) << "This layer requires uniform type. "
                                   << "Expected " << dtype << " v.s. given " << (*in_type)[i]
                                   << " at " << layer.ListArguments()[i];
  }
  out_type->assign(layer.ListOutputs().size(), dtype);
  aux_type->assign(layer.ListAuxiliaryStates().size(), dtype);
  return true;
}

bool InferTypeFromAnyInput(const OperatorProperty& layer, Types* in_type, Types* out_type,
                           Types* aux_type) {
  int dtype = -1;
  for (int type : *in_type) {
    CHECK(type_assign(&dtype, type)) << "Non-uniform data type in " << layer.TypeString();
  }
  if (type_is_none(dtype)) {
    LOG(FATAL) << "Not enough information to infer type in " << layer.TypeString() << ".";
  }
  // Every entry is now known, so the demand of InferUniformType for a typed first input holds even
  // if only a later one was given: {-1, 0} becomes {0, 0}.
  in_type->assign(layer.ListArguments().size(), dtype);
  return InferUniformType(layer, in_type, out_type, aux_type);
}

void CheckLayerDevice(Context ctx) {
  if (ctx.dev_mask() != vexil::cpu::kDevMask) LOG(FATAL) << "GPU is not enabled";
}

// The caller's shapes and types are completed in place, and CreateOperatorEx then hands them to
// Make. Those of outputs and auxiliary states serve only the inference and are dropped.
void CompleteInputs(const OperatorProperty& layer, Context ctx, Shapes* in_shape, Types* in_type) {
  Types out_type(layer.ListOutputs().size(), -1);
  Types aux_type(layer.ListAuxiliaryStates().size(), -1);
  Shapes out_shape(out_type.size()), aux_shape(aux_type.size());
  CHECK(layer.InferType(in_type, &out_type, &aux_type));
  CHECK(layer.InferShape(in_shape, &out_shape, &aux_shape))
      << "cannot tell all shapes from its inputs, where 0 counts as unknown";
  CheckLayerDevice(ctx);
}

std::vector<std::string> NumberedNames(const std::string& stem, int count) {
  // The names and their shapes could take all memory before any input is looked at.
  CHECK_LE(count, 1 << 20) << "an operator cannot have so many inputs or outputs";
  std::vector<std::string> names;
  for (int i = 0; i < count; ++i) names.push_back(stem + std::to_string(i));
  return names;
}

// The returned function owns the map, so it may outlive this call.
zorbel::FSetInputVarAttrOnCompose InitialValues(std::map<int, Initialiser> initialisers) {
  return [initialisers = std::move(initialisers)](const zorbel::NodeAttrs& attrs,
                                                  const zorbel::NodePtr& variable, int index) {
    const auto found = initialisers.find(index);
    if (found == initialisers.end()) return;
    const auto& [name, params] = found->second;
    // An existing "__init__" is kept, since emplace does not overwrite. The parameters go in as
    // raw JSON: name "zero" with "{}" gives ["zero", {}].
    variable->attrs.dict.emplace("__init__", "[\"" + name + "\", " + params + "]");
  };
}

}  // namespace op
}  // namespace quorvel
