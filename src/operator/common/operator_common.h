/*! \file operator_common.h
 *  \brief What operators of every kind share: parameters, inference and gradient nodes. */
#pragma once

#include <kestro/parameter.h>
#include <quorvel/op_attr_types.h>
#include <zorbel/op.h>

#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace quorvel {
namespace op {

// Parameters.

/*! \brief Throws a parameter error again, naming the operator, the node and all its attributes. */
[[noreturn]] void ThrowWithOperator(const kestro::ParamError& error,
                                    const zorbel::NodeAttrs& attrs);

/*! \brief The attribute parser of operators whose parameters are a Param struct. */
template <typename Param>
void ParamParser(zorbel::NodeAttrs* attrs) {
  Param param;
  try {
    param.Init(attrs->dict);
  } catch (const kestro::ParamError& error) {
    ThrowWithOperator(error, *attrs);
  }
  attrs->parsed = std::move(param);
}

/*!
 * \brief The attribute parser of operators of an array and a number: the parameter "scalar" becomes
 *  a double. What follows the number is ignored.
 */
void ParseScalarAttr(zorbel::NodeAttrs* attrs);

/*! \brief Lets a parameter that is a type flag be given as the name of the element type. */
inline kestro::parameter::FieldEntry<int>& AddTypeNames(kestro::parameter::FieldEntry<int>& field) {
  return field.add_enum("float32", vexil::kFloat32)
      .add_enum("float64", vexil::kFloat64)
      .add_enum("float16", vexil::kFloat16)
      .add_enum("uint8", vexil::kUint8)
      .add_enum("int32", vexil::kInt32);
}

// Inference. A shape without dimensions is unknown, and so are a dimension 0 and a type -1.

/*! \brief The error of shape inference; `index` is the input or output that does not fit. */
struct InferShapeError : public kestro::Error {
  int index;
  InferShapeError(const std::string& message, int index) : Error(message), index(index) {}
};

/*! \brief The same for type inference. */
struct InferTypeError : public kestro::Error {
  int index;
  InferTypeError(const std::string& message, int index) : Error(message), index(index) {}
};

/*! \brief Why an operator meets too few inputs, to stand behind other words. */
inline constexpr char kNotComposed[] = ": QVSymbolCompose has not connected the inputs";

/*! \brief Whether any part of the shape is unknown. */
bool shape_is_none(const TShape& shape);
inline bool type_is_none(int type) { return type == -1; }

/*! \brief Fills the unknown parts of `*target` from `source`; false if the two contradict. */
bool shape_assign(TShape* target, const TShape& source);
bool type_assign(int* target, int source);
/*! \brief shape_assign that leaves `*target` as it is if the two contradict. */
bool MergeShape(TShape* target, const TShape& source);

/*! \brief shape_assign to entry `index` of a list; a contradiction is an InferShapeError. */
void AssignShape(Shapes* shapes, size_t index, const TShape& inferred);
/*! \brief type_assign to entry `index` of a list; a contradiction is an InferTypeError. */
void AssignType(Types* types, size_t index, int inferred);

/*! \brief Gives all inputs and outputs one shape; false while it is not fully known. */
bool SameShape(const zorbel::NodeAttrs& attrs, Shapes* in, Shapes* out);
/*! \brief Gives all inputs and outputs one element type; false while it is not known. */
bool SameType(const zorbel::NodeAttrs& attrs, Types* in, Types* out);

/*! \brief "FInferShape" of operators whose inputs and outputs have one shape. */
template <int n_in, int n_out>
bool ElemwiseShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  CHECK_EQ(in_attrs->size(), static_cast<size_t>(n_in))
      << " in operator " << attrs.name << kNotComposed;
  CHECK_EQ(out_attrs->size(), static_cast<size_t>(n_out)) << " in operator " << attrs.name;
  return SameShape(attrs, in_attrs, out_attrs);
}

/*! \brief "FInferType" of operators whose inputs and outputs have one element type. */
template <int n_in, int n_out>
bool ElemwiseType(const zorbel::NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  CHECK_EQ(in_attrs->size(), static_cast<size_t>(n_in))
      << " in operator " << attrs.name << kNotComposed;
  CHECK_EQ(out_attrs->size(), static_cast<size_t>(n_out)) << " in operator " << attrs.name;
  return SameType(attrs, in_attrs, out_attrs);
}

/*! \brief "FListInputNames" of operators whose inputs always have the same names. */
inline zorbel::FListInputNames InputNames(std::initializer_list<const char*> list) {
  return [names = std::vector<std::string>(list.begin(), list.end())](const zorbel::NodeAttrs&) {
    return names;
  };
}
/*! \brief "FListInputNames" of operators of two arrays: lhs and rhs. */
std::vector<std::string> LhsRhsInputNames(const zorbel::NodeAttrs& attrs);

/*! \brief The position of an axis that may be counted from the end. */
int CheckAxis(int axis, int ndim);

/*! \brief Refuses another element type early, in the words that a kernel's view would have. */
void CheckFloat32(int dtype);

/*!
 * \brief Folds what lies before and behind an axis, and moves `*axis` to its place in the result.
 *
 * The result is (before, axis, behind), or with `allow_2d` without one that is 1.
 */
TShape AxisShapeCompact(const TShape& shape, int* axis, bool allow_2d);

// Gradients.

/*!
 * \brief Makes a node of the operator `op_name` that computes gradients for the node `forward`.
 *
 * It is fed with `inputs`, carries `dict` as its attributes, and the entries of its outputs are
 * returned.
 */
std::vector<zorbel::NodeEntry> MakeGradNode(
    const char* op_name, const zorbel::NodePtr& forward, std::vector<zorbel::NodeEntry> inputs,
    const std::unordered_map<std::string, std::string>& dict);

/*! \brief "FGradient": the named operator, fed with the output gradients. */
struct ElemwiseGradUseNone {
  const char* grad_op_name;
  std::vector<zorbel::NodeEntry> operator()(const zorbel::NodePtr& node,
                                            const std::vector<zorbel::NodeEntry>& ograds) const;
};

/*! \brief "FGradient": the named operator, fed with the output gradients and the node's outputs. */
struct ElemwiseGradUseOut {
  const char* grad_op_name;
  std::vector<zorbel::NodeEntry> operator()(const zorbel::NodePtr& node,
                                            const std::vector<zorbel::NodeEntry>& ograds) const;
};

/*! \brief "FGradient": the named operator, fed with the output gradients and the node's inputs. */
struct ElemwiseGradUseIn {
  const char* grad_op_name;
  std::vector<zorbel::NodeEntry> operator()(const zorbel::NodePtr& node,
                                            const std::vector<zorbel::NodeEntry>& ograds) const;
};

/*! \brief "FGradient": zero for every input. */
std::vector<zorbel::NodeEntry> MakeZeroGradNodes(const zorbel::NodePtr& node,
                                                 const std::vector<zorbel::NodeEntry>& ograds);

/*! \brief Registers an operator that computes gradients, in the shapes of its forward node. */
#define REGISTER_BACKWARD(name, compute)                  \
  ZORBEL_REGISTER_OP(name)                                \
      .set_attr<zorbel::TIsBackward>("TIsBackward", true) \
      .set_attr<FCompute>("FCompute<cpu>", compute)

}  // namespace op
}  // namespace quorvel
