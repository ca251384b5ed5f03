/*
 * Supplies the defaults that operators and their properties fall back on, and the lookup that
 * makes a property from its registered name. CreateOperatorEx ties the steps together: types are
 * inferred first, then shapes, and a failure of either stops it before CreateOperator is reached.
 */
#include <quorvel/operator.h>

#include <memory>

namespace quorvel {

void Operator::Backward(const OpContext& ctx, const Blobs& out_grad, const Blobs& in_data,
                        const Blobs& out_data, const Requests& req, const Blobs& in_grad,
                        const Blobs& aux_states) {
  LOG(FATAL) << "Backward is not implemented";
}

bool OperatorProperty::InferType(Types* in_type, Types* out_type, Types* aux_type) const {
  CHECK_LE(in_type->size(), ListArguments().size());
  for (const Types* types : {in_type, aux_type}) {
    for (int type : *types) {
      // A type of -1 means not specified; the assignments below replace it with the default and
      // bring a short list to full length.
      CHECK(type == vexil::default_type_flag || type == -1)
          << "Unsupported data type " << type << ", only float32 is supported";
    }
  }
  in_type->assign(ListArguments().size(), vexil::default_type_flag);
  out_type->assign(ListOutputs().size(), vexil::default_type_flag);
  aux_type->assign(ListAuxiliaryStates().size(), vexil::default_type_flag);
  return true;
}

Operator* OperatorProperty::CreateOperatorEx(Context ctx, Shapes* in_shape, Types* in_type) const {
  Types out_type(ListOutputs().size()), aux_type(ListAuxiliaryStates().size());
  Shapes out_shape(out_type.size()), aux_shape(aux_type.size());
  CHECK(InferType(in_type, &out_type, &aux_type));
  CHECK(InferShape(in_shape, &out_shape, &aux_shape));
  return CreateOperator(ctx);
}

std::vector<int> OperatorProperty::DeclareBackwardDependency(
    const std::vector<int>& out_grad, const std::vector<int>& in_data,
    const std::vector<int>& out_data) const {
  // The base class cannot know what a gradient reads, so it keeps everything. A property whose
  // gradient reads less can override this to free memory earlier.
  std::vector<int> all = out_grad;
  all.insert(all.end(), in_data.begin(), in_data.end());
  all.insert(all.end(), out_data.begin(), out_data.end());
  return all;
}

OperatorProperty* OperatorProperty::Create(const char* type_name) {
  const OperatorPropertyReg* entry = kestro::Registry<OperatorPropertyReg>::Get()->Find(type_name);
  if (entry == nullptr) {
    LOG(FATAL) << "Cannot find Operator " << type_name << " in registry";
  }
  // Each call builds a new property, which the caller owns and still has to initialize.
  return entry->body();
}

OperatorPropertyReg& OperatorPropertyReg::check_name() {
  // This property is made only to be asked its name and is freed at once, so TypeString must work
  // before Init.
  const std::string type = std::unique_ptr<OperatorProperty>(body())->TypeString();
  CHECK_EQ(name, type) << "Register Name and TypeString mismatch, name=\"" << name << "\","
                       << " but TypeString=\"" << type << "\"";
  return *this;
}

}  // namespace quorvel
