/*
 * Does the work that operators share before they run: reading attributes, merging partly known
 * shapes and types, and adding gradient nodes to the graph. Inference rests on shape_assign and
 * type_assign, which fill gaps and report a contradiction by returning false; AssignShape,
 * AssignType and ElemwiseAttr turn that false into an error that tells which entry did not fit.
 * The gradient functors collect inputs in a fixed order and leave the building to MakeGradNode,
 * which also runs the gradient operator's attribute parser. Nothing is remembered between calls.
 */
#include "operator/common/operator_common.h"

#include <kestro/text.h>

#include <sstream>
#include <stdexcept>

namespace quorvel {
namespace op {

// `attrs.op` is dereferenced for its name, so the operator must be set before any parser that may
// end here is run.
void ThrowWithOperator(const kestro::ParamError& error, const zorbel::NodeAttrs& attrs) {
  std::ostringstream os;
  os << error.what() << ", in operator " << attrs.op->name << "(name=\"" << attrs.name << "\"";
  for (const auto& [key, value] : attrs.dict) os << ", " << key << "=\"" << value << "\"";
  os << ")";
  throw kestro::ParamError(os.str());
}

void ParseScalarAttr(zorbel::NodeAttrs* attrs) {
  const auto scalar = attrs->dict.find("scalar");
  const std::string text = scalar == attrs->dict.end() ? "" : scalar->second;
  try {
    // `parsed` is assigned only once the number has been read, so a failure leaves its earlier
    // content.
    attrs->parsed = kestro::ParseDouble(text);
  } catch (const std::logic_error&) {  // no number, or one that is out of range
    ThrowWithOperator(kestro::ParamError("Invalid Parameter format for scalar expect float but "
                                         "value='" +
                                         text + "'"),
                      *attrs);
  }
}

bool shape_is_none(const TShape& shape) {
  for (uint32_t dimension : shape) {
    if (dimension == 0) return true;
  }
  return shape.ndim() == 0;
}

// Works axis by axis: (2, 0) filled from (0, 3) becomes (2, 3). A contradiction found late leaves
// earlier axes filled: (0, 3) against (2, 4) returns false with the target at (2, 3). Use
// MergeShape where that matters.
bool shape_assign(TShape* target, const TShape& source) {
  if (target->ndim() == 0) {
    *target = source;
    return true;
  }
  // Different ranks contradict each other unless the source is wholly unknown, which adds nothing
  // and is no conflict.
  if (target->ndim() != source.ndim()) return source.ndim() == 0;
  for (size_t i = 0; i < source.ndim(); ++i) {
    if ((*target)[i] == 0) {
      (*target)[i] = source[i];
    } else if (source[i] != 0 && source[i] != (*target)[i]) {
      return false;
    }
  }
  return true;
}

// An unknown source fits any target, and two unknowns fit each other and stay unknown.
bool type_assign(int* target, int source) {
  if (*target == -1) *target = source;
  return source == -1 || source == *target;
}

bool MergeShape(TShape* target, const TShape& source) {
  // The merge runs on a copy because shape_assign may change its target before it fails.
  TShape merged = *target;
  if (!shape_assign(&merged, source)) return false;
  *target = merged;
  return true;
}

// The entry is updated in place, and `index` is not checked against the length of the list.
void AssignShape(Shapes* shapes, size_t index, const TShape& inferred) {
  if (shape_assign(&(*shapes)[index], inferred)) return;
  std::ostringstream os;
  os << "Shape inconsistent, Provided=" << (*shapes)[index] << ","
     << " inferred shape=" << inferred;
  throw InferShapeError(os.str(), static_cast<int>(index));
}

void AssignType(Types* types, size_t index, int inferred) {
  if (type_assign(&(*types)[index], inferred)) return;
  std::ostringstream os;
  os << "Type inconsistent, Provided=" << (*types)[index] << ", inferred type=" << inferred;
  throw InferTypeError(os.str(), static_cast<int>(index));
}

namespace {

/*! \brief Merges all inputs and outputs into one value and writes it back to each of them. */
template <typename T, typename Assign>
T ElemwiseAttr(const zorbel::NodeAttrs& attrs, std::vector<T>* in, std::vector<T>* out, T dattr,
               Assign assign) {
  const std::pair<std::vector<T>*, const char*> lists[] = {{in, "input"}, {out, "output"}};
  for (const auto& [vec, name] : lists) {
    for (size_t i = 0; i < vec->size(); ++i) {
      CHECK(assign(&dattr, (*vec)[i]))
          << "Incompatible attr in node " << attrs.name << " at " << i << "-th " << name << ": "
          << "expected " << dattr << ", got " << (*vec)[i];
    }
  }
  // Writing back waits until every entry has been merged, since a later one may supply what an
  // earlier one lacks: input (2, 0) and output (0, 3) both end as (2, 3). A failed check above
  // therefore leaves both lists unchanged. A value that is still partly unknown is written back as
  // well.
  for (const auto& [vec, name] : lists) {
    for (T& value : *vec) value = dattr;
  }
  return dattr;
}

}  // namespace

bool SameShape(const zorbel::NodeAttrs& attrs, Shapes* in, Shapes* out) {
  // The merge starts from a shape without dimensions, so the first entry is taken over whole.
  return !shape_is_none(ElemwiseAttr(attrs, in, out, TShape(), shape_assign));
}

bool SameType(const zorbel::NodeAttrs& attrs, Types* in, Types* out) {
  return !type_is_none(ElemwiseAttr(attrs, in, out, -1, type_assign));
}

std::vector<std::string> LhsRhsInputNames(const zorbel::NodeAttrs& attrs) { return {"lhs", "rhs"}; }

void CheckFloat32(int dtype) {
  CHECK_EQ(dtype, vexil::kFloat32)
      << "TBlob.get_with_shape: data type do not match specified type.Expected: " << dtype
      << " v.s. given " << vexil::kFloat32 << ", only float32 is supported, not type " << dtype;
}

// Accepts -ndim to ndim - 1. With ndim 4, axis -1 gives (-1 + 4) % 4 = 3 and axis 2 gives 6 % 4 =
// 2. No axis passes for ndim 0, so the modulo is not reached with a zero divisor.
int CheckAxis(int axis, int ndim) {
  CHECK(axis < ndim && axis >= -ndim) << "axis " << axis << " exceeds input dimension of " << ndim;
  return (axis + ndim) % ndim;
}

// `*axis` must already be a valid position that is not negative, as CheckAxis returns it. Shape
// (2, 3, 4, 5) with axis 1 becomes (2, 3, 20), and the axis stays 1.
TShape AxisShapeCompact(const TShape& shape, int* axis, bool allow_2d) {
  const size_t position = *axis;
  size_t before = 1, behind = 1;
  for (size_t i = 0; i < position; ++i) before *= shape[i];
  for (size_t i = position + 1; i < shape.ndim(); ++i) behind *= shape[i];
  const uint32_t length = shape[position];
  *axis = 1;
  // This case comes first, so a single dimension (7) becomes (1, 7) with axis 1. In the next case
  // nothing lies before the axis, so it moves to 0: (5, 2, 3) with axis 0 becomes (5, 6).
  if (allow_2d && behind == 1) return TShape({vexil::ToDimension(before), length});
  if (allow_2d && before == 1) {
    *axis = 0;
    return TShape({length, vexil::ToDimension(behind)});
  }
  return TShape({vexil::ToDimension(before), length, vexil::ToDimension(behind)});
}

std::vector<zorbel::NodeEntry> MakeGradNode(
    const char* op_name, const zorbel::NodePtr& forward, std::vector<zorbel::NodeEntry> inputs,
    const std::unordered_map<std::string, std::string>& dict) {
  zorbel::NodePtr node = zorbel::Node::Create();
  node->attrs.op = zorbel::Op::Get(op_name);
  node->attrs.name = forward->attrs.name + "_backward";
  node->attrs.dict = dict;
  // The parser reads `dict`, and its errors name the operator and the node, so all three are set
  // before this call.
  if (node->attrs.op->attr_parse_fn) node->attrs.op->attr_parse_fn(&node->attrs);
  node->control_deps = {forward};
  node->inputs = std::move(inputs);
  std::vector<zorbel::NodeEntry> outputs;
  for (uint32_t i = 0; i < node->num_outputs(); ++i) outputs.push_back({node, i, 0});
  return outputs;
}

std::vector<zorbel::NodeEntry> ElemwiseGradUseNone::operator()(
    const zorbel::NodePtr& node, const std::vector<zorbel::NodeEntry>& ograds) const {
  return MakeGradNode(grad_op_name, node, ograds, node->attrs.dict);
}

std::vector<zorbel::NodeEntry> ElemwiseGradUseOut::operator()(
    const zorbel::NodePtr& node, const std::vector<zorbel::NodeEntry>& ograds) const {
  // The output gradients come first and the forward outputs follow; the gradient operator must
  // read its inputs in this order.
  std::vector<zorbel::NodeEntry> heads = ograds;
  for (uint32_t i = 0; i < node->num_outputs(); ++i) heads.push_back({node, i, 0});
  return MakeGradNode(grad_op_name, node, std::move(heads), node->attrs.dict);
}

std::vector<zorbel::NodeEntry> ElemwiseGradUseIn::operator()(
    const zorbel::NodePtr& node, const std::vector<zorbel::NodeEntry>& ograds) const {
  std::vector<zorbel::NodeEntry> heads = ograds;
  // For two inputs and one output the gradient operator receives (output gradient, input 0, input
  // 1).
  heads.insert(heads.end(), node->inputs.begin(), node->inputs.end());
  return MakeGradNode(grad_op_name, node, std::move(heads), node->attrs.dict);
}

std::vector<zorbel::NodeEntry> MakeZeroGradNodes(const zorbel::NodePtr& node,
                                                 const std::vector<zorbel::NodeEntry>& ograds) {
  std::vector<zorbel::NodeEntry> zeros;
  for (size_t i = 0; i < node->inputs.size(); ++i) {
    // The node gets no inputs and an empty dictionary, so neither `ograds` nor the forward
    // parameters reach it.
    zeros.push_back(MakeGradNode("_zeros", node, {}, {})[0]);
    // MakeGradNode gives each of these nodes the same name, so several are told apart by input:
    // "fc" yields "fc_in0_backward" and "fc_in1_backward". A single one stays "fc_backward".
    if (node->inputs.size() > 1) {
      zeros[i].node->attrs.name = node->attrs.name + "_in" + std::to_string(i) + "_backward";
    }
  }
  return zeros;
}

}  // namespace op
}  // namespace quorvel
