/*
 * Settles what becomes of an operator whose arrays may have no elements, and turns arrays into the
 * blobs that kernels take. WorkFor looks at the inputs and the visible outputs and picks one of
 * three courses: the operator runs, StoreZeros stands in for it, or RefuseEmptyInput stops with an
 * error. The operator attributes behind these decisions are looked up once and kept in static
 * references.
 */
#include "executor/operator_call.h"

#include <zorbel/op.h>
#include <zorbel/op_attr_types.h>

#include <algorithm>
#include <cstring>

#include "zorbel/bridge.h"

namespace quorvel {
namespace exec {
namespace {

bool IsEmpty(const NDArray& array) { return array.shape().Size() == 0; }

// One source is enough: the attribute registered for the operator or the property of its layer.
// Without either, the answer is no.
bool AcceptsEmptyInputs(const zorbel::NodeAttrs& attrs) {
  static const auto& accepts = zorbel::Op::GetAttr<TAcceptsEmptyInputs>("TAcceptsEmptyInputs");
  const OperatorProperty* layer = op::FindOpProperty(attrs);
  return accepts.get(attrs.op, false) || (layer != nullptr && layer->AcceptsEmptyInputs());
}

}  // namespace

std::string InputName(const zorbel::NodeAttrs& attrs, size_t i) {
  static const auto& input_names = zorbel::Op::GetAttr<zorbel::FListInputNames>("FListInputNames");
  if (input_names.count(attrs.op)) {
    const std::vector<std::string> names = input_names[attrs.op](attrs);
    if (i < names.size()) return names[i];
  }
  return "input " + std::to_string(i);
}

Blobs BlobsOf(const std::vector<NDArray>& arrays) {
  Blobs blobs;
  blobs.reserve(arrays.size());
  for (const NDArray& array : arrays) blobs.push_back(array.data());
  return blobs;
}

// Both results keep the order of the inputs, whatever that of the positions: inputs a, b, c, d
// with positions 3, 1 give the states b, d and leave a, c.
Blobs TakeStates(const std::vector<uint32_t>& positions, Blobs* inputs) {
  if (positions.empty()) return {};
  Blobs states, others;
  for (size_t i = 0; i < inputs->size(); ++i) {
    const bool is_state = std::find(positions.begin(), positions.end(), i) != positions.end();
    (is_state ? states : others).push_back((*inputs)[i]);
  }
  *inputs = std::move(others);
  return states;
}

// std::unique drops only neighbours that are equal, hence the sorting first.
void SortUnique(std::vector<engine::Var*>* vars) {
  std::sort(vars->begin(), vars->end());
  vars->erase(std::unique(vars->begin(), vars->end()), vars->end());
}

// True for a count of 0, which is why WorkFor asks about num_visible == 0 separately. The count
// must not exceed the number of arrays.
bool AllEmpty(const std::vector<NDArray>& arrays, size_t count) {
  return std::all_of(arrays.begin(), arrays.begin() + count, IsEmpty);
}

Work WorkFor(const zorbel::NodeAttrs& attrs, const std::vector<NDArray>& inputs,
             const std::vector<NDArray>& outputs, size_t num_visible) {
  // An operator without outputs is there for its effects.
  const bool has_result = num_visible == 0 || !AllEmpty(outputs, num_visible);
  if (has_result && std::none_of(inputs.begin(), inputs.end(), IsEmpty)) return Work::kCompute;
  // Example: an input of shape (0, 3) and an output of shape (3) give kFromNothing here, but
  // kCompute below if the operator accepts empty inputs.
  if (!AcceptsEmptyInputs(attrs)) return has_result ? Work::kFromNothing : Work::kNothing;
  return has_result || !AllEmpty(inputs, inputs.size()) ? Work::kCompute : Work::kNothing;
}

// Needs at least one input without elements, as kFromNothing implies, and names the first.
void RefuseEmptyInput(const zorbel::NodeAttrs& attrs, const std::vector<NDArray>& inputs) {
  static const auto& reason = zorbel::Op::GetAttr<std::string>("TEmptyInputError");
  const size_t i = std::find_if(inputs.begin(), inputs.end(), IsEmpty) - inputs.begin();
  LOG(FATAL) << InputName(attrs, i) << " of operator " << attrs.op->name
             << " has no elements (shape " << inputs.at(i).shape() << "), but an output has"
             << (reason.count(attrs.op) ? ": " + reason[attrs.op] : "");
}

void StoreZeros(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                const Requests& req, const Blobs& outputs) {
  for (size_t i = 0; i < outputs.size(); ++i) {
    const TBlob& out = outputs[i];
    // Adding 0 changes nothing, so kAddTo needs no work. After Work::kNothing, only outputs behind
    // the visible ones can have elements to clear.
    if (req[i] == kNullOp || req[i] == kAddTo || out.Size() == 0) continue;
    std::memset(out.dptr_, 0, out.Size() * vexil::vexil_sizeof(out.type_flag_));
  }
}

}  // namespace exec
}  // namespace quorvel
