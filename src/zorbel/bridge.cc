/*
 * Makes layers described by an OperatorProperty, and array functions from a registry of their own,
 * available as operators of the graph. Each layer becomes two operators, one forward and one for
 * its gradient, whose callbacks translate between the graph's flat list of inputs and the layer's
 * arguments and auxiliary states. They read the property from the node's parsed attributes, so
 * ParseLayer has to run on a node before the other callbacks. Array functions need no parsed
 * state; CallArrayFunction reads their scalars from the node's dictionary at each call.
 * RegisterLayers performs both registrations once.
 */
#include "zorbel/bridge.h"

#include <kestro/text.h>
#include <quorvel/ndarray.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <numeric>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;
using zorbel::NodeEntry;
using zorbel::NodePtr;
using zorbel::Op;

/*!
 * \brief The parsed attributes of a layer's node and, shared with it, of its gradient node.
 *
 * The inputs of a layer's node are its arguments and then its auxiliary states. Those of its
 * gradient node are what DeclareBackwardDependency selects and then the auxiliary states; its
 * outputs are the gradients of the arguments.
 */
struct ParsedOpProp {
  // Has to stay the first member: members are initialised in the order of declaration, and the
  // lists below are read through it.
  std::shared_ptr<const OperatorProperty> ptr;
  std::vector<std::string> arguments, aux_states, inputs, outputs;

  // The property must have been initialised, since its lists may depend on its parameters. Once
  // prop is moved from, only ptr may be used.
  explicit ParsedOpProp(std::shared_ptr<const OperatorProperty> prop)
      : ptr(std::move(prop)),
        arguments(ptr->ListArguments()),
        aux_states(ptr->ListAuxiliaryStates()),
        inputs(arguments),
        outputs(ptr->ListOutputs()) {
    inputs.insert(inputs.end(), aux_states.begin(), aux_states.end());
  }
};

const ParsedOpProp& Parsed(const NodeAttrs& attrs) {
  return kestro::get<ParsedOpProp>(attrs.parsed);
}

/*! \brief `count` consecutive numbers. */
template <typename T = int>
std::vector<T> Range(size_t begin, size_t count) {
  std::vector<T> numbers(count);
  std::iota(numbers.begin(), numbers.end(), static_cast<T>(begin));
  return numbers;
}

// The pointers lead into the vector itself, which must outlive them and must not grow meanwhile.
// They let a property hand back an output as an opaque pointer whose target is its number.
std::vector<void*> Addresses(std::vector<int>* numbers) {
  std::vector<void*> addresses;
  for (int& number : *numbers) addresses.push_back(&number);
  return addresses;
}

/*! \brief "FInferShape" and "FInferType". */
template <typename T>
using InferFunction = bool (OperatorProperty::*)(std::vector<T>*, std::vector<T>*,
                                                 std::vector<T>*) const;
// Splits the inputs into arguments and auxiliary states, lets the property infer on these copies
// and joins them again.
template <typename T, InferFunction<T> infer>
bool OpPropInferAttr(const NodeAttrs& attrs, std::vector<T>* iattr, std::vector<T>* oattr) {
  const ParsedOpProp& prop = Parsed(attrs);
  CHECK_EQ(prop.inputs.size(), iattr->size())
      << "op=" << attrs.op->name << ", inputs.size=" << prop.inputs.size()
      << ", iattr.size=" << iattr->size() << ", arg.size=" << prop.arguments.size()
      << (iattr->size() < prop.inputs.size() ? kNotComposed : "");
  const auto aux_begin = iattr->begin() + prop.arguments.size();
  std::vector<T> in_attr(iattr->begin(), aux_begin), aux_attr(aux_begin, iattr->end());
  // The inputs keep their old values here, because only the copies were changed. The outputs were
  // passed directly and may already hold something new.
  if (!((*prop.ptr).*infer)(&in_attr, oattr, &aux_attr)) return false;
  // The property gets whole vectors and can resize them. Longer ones would be copied past the end
  // of iattr below.
  CHECK(in_attr.size() == prop.arguments.size() && oattr->size() == prop.outputs.size() &&
        aux_attr.size() == prop.aux_states.size())
      << attrs.op->name << " infers another number of inputs or outputs than it has";
  // The inner copy returns the position behind the arguments, which is where the auxiliary states
  // begin.
  std::copy(aux_attr.begin(), aux_attr.end(),
            std::copy(in_attr.begin(), in_attr.end(), iattr->begin()));
  return true;
}

/*! \brief "FCreateLayerOp". */
Operator* OpPropCreateLayerOp(const NodeAttrs& attrs, Context ctx, const Shapes& ishape,
                              const Types& itype) {
  const ParsedOpProp& prop = Parsed(attrs);
  CHECK_EQ(ishape.size(), prop.inputs.size());
  CHECK_EQ(itype.size(), prop.inputs.size());
  // CreateOperatorEx takes pointers it may write through, so it gets copies, and only of the
  // arguments.
  Shapes arg_shape(ishape.begin(), ishape.begin() + prop.arguments.size());
  Types arg_type(itype.begin(), itype.begin() + prop.arguments.size());
  try {
    return prop.ptr->CreateOperatorEx(ctx, &arg_shape, &arg_type);
  } catch (const std::exception& error) {
    // Like inference, which is the first to refuse arrays. A direct call has no name for its node.
    const std::string& name = attrs.name.empty() ? attrs.op->name : attrs.name;
    throw kestro::Error("Error in operator " + name + ": " + error.what());
  }
}

/*! \brief "FMutateInputs" of a layer. */
std::vector<uint32_t> OpPropMutateInputs(const NodeAttrs& attrs) {
  const ParsedOpProp& prop = Parsed(attrs);
  // Auxiliary states follow the arguments, so 3 arguments and 2 states give the inputs 3 and 4.
  return Range<uint32_t>(prop.arguments.size(), prop.aux_states.size());
}

/*! \brief "FInplaceOption" of a layer. */
std::vector<std::pair<int, int>> OpPropInplaceOption(const NodeAttrs& attrs) {
  const ParsedOpProp& prop = Parsed(attrs);
  // Each output is represented by its own number. The property returns the address of one, and
  // reading it below tells which output was meant.
  std::vector<int> out_data = Range(0, prop.outputs.size());
  std::vector<std::pair<int, int>> pairs;
  for (const auto& [input, output] :
       prop.ptr->ForwardInplaceOption(Range(0, prop.arguments.size()), Addresses(&out_data))) {
    CHECK(0 <= input && input < static_cast<int>(prop.arguments.size()))
        << attrs.op->name << " reuses the memory of an argument that does not exist";
    pairs.emplace_back(input, *static_cast<int*>(output));
  }
  return pairs;
}

/*! \brief "FMutateInputs" of a layer's gradient operator. */
std::vector<uint32_t> OpBackMutateInputs(const NodeAttrs& attrs) {
  const ParsedOpProp& prop = Parsed(attrs);
  if (prop.aux_states.empty()) return {};
  // Only the length of the selection matters here, so the vectors are filled with zeros and have
  // just the right sizes. The auxiliary states follow it: a selection of 3 inputs and 2 states
  // give 3 and 4.
  const auto dependencies = prop.ptr->BackwardInputs(
      std::vector<int>(prop.ptr->NumVisibleOutputs()), std::vector<int>(prop.arguments.size()),
      std::vector<int>(prop.outputs.size()));
  return Range<uint32_t>(dependencies.size(), prop.aux_states.size());
}

/*! \brief "FInplaceOption" of a layer's gradient operator. */
std::vector<std::pair<int, int>> OpBackInplaceOption(const NodeAttrs& attrs) {
  const ParsedOpProp& prop = Parsed(attrs);
  const size_t num_args = prop.arguments.size();
  const size_t num_grads = prop.ptr->NumVisibleOutputs();
  // The arguments come first, so that the number of each is also that of its gradient.
  std::vector<int> in_data = Range(0, num_args);
  // Every array gets a number of its own, so that it can be found again in the selection. With 2
  // arguments, 1 visible output and 1 output in total, the arguments are 0 and 1, the output
  // gradient 2 and the output 3.
  const std::vector<int> out_grad = Range(num_args, num_grads);
  const std::vector<int> out_data = Range(num_args + num_grads, prop.outputs.size());

  // The position of a number in this list is the index of that array among the gradient node's
  // inputs.
  const std::vector<int> dependencies = prop.ptr->BackwardInputs(out_grad, in_data, out_data);
  std::vector<std::pair<int, int>> pairs;
  for (const auto& [source, gradient] :
       prop.ptr->BackwardInplaceOption(out_grad, in_data, out_data, Addresses(&in_data))) {
    // The search runs from the back, so an array that was selected twice is found at its last
    // position.
    const auto found = std::find(dependencies.rbegin(), dependencies.rend(), source);
    if (found == dependencies.rend()) {
      LOG(FATAL) << "BackwardInplaceOption not consistent with DeclareBackwardDependency";
    }
    // Turns the reverse iterator into an index from the front: in {2, 0, 1} the source 0 is found
    // with a distance of 2 to rend, which gives 1. The gradient points into in_data, whose numbers
    // equal the output numbers of the gradient node.
    pairs.emplace_back(dependencies.rend() - found - 1, *static_cast<int*>(gradient));
  }
  return pairs;
}

/*! \brief "FGradient" of a layer, whose gradient operator is `backward_op`. */
std::vector<NodeEntry> OpPropGradient(const Op* backward_op, const NodePtr& node,
                                      const std::vector<NodeEntry>& out_grads) {
  const ParsedOpProp& prop = Parsed(node->attrs);
  const size_t num_grads = prop.ptr->NumVisibleOutputs();
  CHECK_EQ(node->inputs.size(), prop.inputs.size()) << " in node " << node->attrs.name;
  // There may be more gradients than visible outputs; only the first num_grads are used.
  CHECK_GE(out_grads.size(), num_grads) << " in node " << node->attrs.name;
  const auto aux_begin = node->inputs.begin() + prop.arguments.size();
  std::vector<NodeEntry> out_data;
  for (uint32_t i = 0; i < prop.outputs.size(); ++i) out_data.push_back({node, i, 0});

  NodePtr backward = zorbel::Node::Create();
  // Copying the attributes also shares the parsed property, so both nodes work with the same one.
  // The operator and the name are replaced afterwards.
  backward->attrs = node->attrs;
  backward->attrs.op = backward_op;
  backward->attrs.name += "_backward";
  // Orders the gradient after the layer even if it reads none of the layer's arrays, as with
  // nearest upsampling, which selects only the output gradient.
  backward->control_deps = {node};
  backward->inputs =
      prop.ptr->BackwardInputs<NodeEntry>({out_grads.begin(), out_grads.begin() + num_grads},
                                          {node->inputs.begin(), aux_begin}, out_data);
  // The states go last, which is where OpBackMutateInputs expects them.
  backward->inputs.insert(backward->inputs.end(), aux_begin, node->inputs.end());

  std::vector<NodeEntry> in_grads;
  for (uint32_t i = 0; i < prop.arguments.size(); ++i) in_grads.push_back({backward, i, 0});
  // The graph wants an entry for each input, but the gradient node has outputs for the arguments
  // only. Resizing keeps those and fills the rest: with 3 arguments and 2 states, entries 3 and 4
  // both refer to the placeholder.
  if (!prop.aux_states.empty()) {
    NodePtr no_gradient = zorbel::Node::Create();
    no_gradient->attrs.op = Op::Get("_NoGradient");
    no_gradient->attrs.name = "NoGradient";
    in_grads.resize(prop.inputs.size(), {no_gradient, 0, 0});
  }
  return in_grads;
}

ZORBEL_REGISTER_OP("_NoGradient")
    .describe("Place holder for variable who cannot perform gradient")
    .set_num_inputs(0)
    .set_num_outputs(1);

/*! \brief The attribute parser of a layer. A node that is parsed already stays as it is. */
void ParseLayer(const std::function<OperatorProperty*()>& make_property, NodeAttrs* attrs) {
  if (!attrs->parsed.empty()) return;
  // Takes ownership at once, so that the property is deleted if Init throws.
  std::shared_ptr<OperatorProperty> prop(make_property());
  try {
    prop->Init({attrs->dict.begin(), attrs->dict.end()});
  } catch (const kestro::ParamError& error) {
    ThrowWithOperator(error, *attrs);
  }
  // Comes after Init because the constructor asks for the argument names, which can depend on
  // parameters such as the num_args of UpSampling.
  attrs->parsed = ParsedOpProp(std::move(prop));
}

}  // namespace

const OperatorProperty& OpPropGetOpProperty(const NodeAttrs& attrs) { return *Parsed(attrs).ptr; }

// Returns null for a node whose parsed attributes are not those of a layer. The gradient node of a
// layer has them too, so it yields the same property. The pointer is not owning and lasts only as
// long as some node shares the property.
const OperatorProperty* FindOpProperty(const NodeAttrs& attrs) {
  return attrs.parsed.type() == typeid(ParsedOpProp) ? Parsed(attrs).ptr.get() : nullptr;
}

void RegisterLegacyOpProp() {
  auto* registry = kestro::Registry<Op>::Get();
  for (const OperatorPropertyReg* reg : kestro::Registry<OperatorPropertyReg>::Get()->List()) {
    // The operator may exist already, with some attributes set elsewhere, as UpSampling does for
    // its initial value. These are then completed here.
    Op& op = registry->__REGISTER_OR_GET__(reg->name);
    // A parser marks an operator as fully defined, so its definition is kept and no gradient
    // operator is added for it.
    if (op.attr_parse_fn) continue;
    const auto parser = [make_property = reg->body](NodeAttrs* attrs) {
      ParseLayer(make_property, attrs);
    };
    op.add_arguments(reg->arguments)
        .describe(reg->description)
        .set_attr_parse_fn(parser)
        .set_num_inputs(
            [](const NodeAttrs& attrs) -> uint32_t { return Parsed(attrs).inputs.size(); })
        .set_num_outputs(
            [](const NodeAttrs& attrs) -> uint32_t { return Parsed(attrs).outputs.size(); })
        .set_attr<zorbel::FListInputNames>(
            "FListInputNames", [](const NodeAttrs& attrs) { return Parsed(attrs).inputs; })
        .set_attr<zorbel::FListOutputNames>(
            "FListOutputNames", [](const NodeAttrs& attrs) { return Parsed(attrs).outputs; })
        .set_attr<zorbel::FNumVisibleOutputs>(
            "FNumVisibleOutputs",
            [](const NodeAttrs& attrs) { return Parsed(attrs).ptr->NumVisibleOutputs(); })
        .set_attr<zorbel::FInferShape>("FInferShape",
                                       OpPropInferAttr<TShape, &OperatorProperty::InferShape>)
        .set_attr<zorbel::FInferType>("FInferType",
                                      OpPropInferAttr<int, &OperatorProperty::InferType>)
        .set_attr<zorbel::FMutateInputs>("FMutateInputs", OpPropMutateInputs)
        .set_attr<zorbel::FInplaceOption>("FInplaceOption", OpPropInplaceOption)
        .set_attr<FResourceRequest>(
            "FResourceRequest",
            [](const NodeAttrs& attrs) { return Parsed(attrs).ptr->ForwardResource({}); })
        .set_attr<FCreateLayerOp>("FCreateLayerOp", OpPropCreateLayerOp);
    // Set only for layers with a variable number of inputs, so that the presence of the attribute
    // tells them apart.
    if (!reg->key_var_num_args.empty()) {
      op.set_attr<std::string>("key_var_num_args", reg->key_var_num_args);
    }

    Op& backward_op = registry->__REGISTER__("_backward_" + reg->name);
    // The address of the gradient operator is bound into the callback, so the registry's entry has
    // to stay where it is.
    op.set_attr<zorbel::FGradient>(
        "FGradient",
        std::bind(OpPropGradient, &backward_op, std::placeholders::_1, std::placeholders::_2));
    // Nodes made by OpPropGradient are parsed already, and the parser leaves them alone. The
    // number of inputs is open because it depends on the property's selection, while there is one
    // output for each argument.
    backward_op.set_attr_parse_fn(parser)
        .set_num_inputs(Op::kAnyNumber)
        .set_num_outputs(
            [](const NodeAttrs& attrs) -> uint32_t { return Parsed(attrs).arguments.size(); })
        .set_attr<zorbel::FListOutputNames>(
            "FListOutputNames", [](const NodeAttrs& attrs) { return Parsed(attrs).arguments; })
        .set_attr<zorbel::FMutateInputs>("FMutateInputs", OpBackMutateInputs)
        .set_attr<zorbel::FInplaceOption>("FInplaceOption", OpBackInplaceOption)
        .set_attr<FResourceRequest>(
            "FResourceRequest",
            [](const NodeAttrs& attrs) { return Parsed(attrs).ptr->BackwardResource({}); })
        .set_attr<TIsLayerOpBackward>("TIsLayerOpBackward", true)
        .set_attr<zorbel::TIsBackward>("TIsBackward", true);
  }
}

namespace {

// Turns a failed conversion into a parameter error that names the key and the text.
float ReadScalar(const std::string& key, const std::string& text) {
  try {
    return kestro::ParseFloat(text);
  } catch (const std::logic_error&) {  // no number, or one that is out of range
    throw kestro::ParamError("Invalid Parameter format for " + key + " expect float but value='" +
                             text + "'");
  }
}

/*! \brief "FNDArrayFunction": calls an array function with the node's attributes. */
void CallArrayFunction(const NDArrayFunctionReg* reg, const NodeAttrs& attrs,
                       const std::vector<NDArray>& inputs, std::vector<NDArray>* outputs) {
  CHECK_EQ(inputs.size(), reg->num_use_vars);
  CHECK_EQ(outputs->size(), reg->num_mutate_vars);
  // A copy, because the scalars are taken out of it; what remains is passed on as text.
  std::unordered_map<std::string, std::string> dict = attrs.dict;
  std::vector<float> scalars;
  for (uint32_t i = 0; i < reg->num_scalars; ++i) {
    // The registered arguments list the arrays first and the scalars after them: with 2 arrays,
    // scalar 0 is argument 2. RegisterLegacyNDFunc checks that the list is long enough.
    const std::string& key = reg->arguments[reg->num_use_vars + i].name;
    const auto s = dict.find(key);
    CHECK(s != dict.end()) << "Missing scalar param " << key;
    scalars.push_back(ReadScalar(key, s->second));
    dict.erase(s);
  }
  // These point into dict, which must not change from here until the call has returned.
  std::vector<char*> keys, values;
  for (auto& [key, value] : dict) {
    keys.push_back(const_cast<char*>(key.data()));
    values.push_back(value.data());
    // This one gets its image as a mere address, and the length as its last scalar.
    if (reg->name == "_imdecode") {
      CHECK_LE(scalars.back(), value.size()) << "the image has fewer bytes than \"size\" says";
    }
  }
  std::vector<NDArray*> in, out;
  // The function's signature takes pointers to mutable arrays for its inputs as well, hence the
  // cast.
  for (const NDArray& array : inputs) in.push_back(const_cast<NDArray*>(&array));
  for (NDArray& array : *outputs) out.push_back(&array);
  reg->body(in.data(), scalars.data(), out.data(), static_cast<int>(keys.size()), keys.data(),
            values.data());
}

}  // namespace

void RegisterLegacyNDFunc() {
  for (const NDArrayFunctionReg* reg : kestro::Registry<NDArrayFunctionReg>::Get()->List()) {
    // CallArrayFunction looks for the names of scalars behind those of the arrays, which does not
    // hold for these functions.
    if (reg->call_flags & kScalarsBeforeArrays) continue;
    Op& op = kestro::Registry<Op>::Get()->__REGISTER_OR_GET__(reg->name);
    // An operator that has a parser, such as a layer of the same name, keeps its definition.
    if (op.attr_parse_fn) continue;
    CHECK_LE(reg->num_scalars + reg->num_use_vars, reg->arguments.size()) << reg->name;
    // The parser set here does nothing, as scalars are read at each call, but its presence marks
    // the operator as defined for the test above.
    op.add_arguments(reg->arguments)
        .describe(reg->description)
        .set_num_inputs(reg->num_use_vars)
        .set_num_outputs(reg->num_mutate_vars)
        .set_attr_parse_fn([](NodeAttrs* attrs) {})
        .set_attr<FNDArrayFunction>("FNDArrayFunction",
                                    std::bind(CallArrayFunction, reg, std::placeholders::_1,
                                              std::placeholders::_2, std::placeholders::_3));
  }
}

void RegisterLayers() {
  // A static local is initialised once, even if several threads arrive together, and the others
  // wait until it is done. Layers go first, so that they win over array functions of the same
  // name.
  [[maybe_unused]] static const bool done = (RegisterLegacyOpProp(), RegisterLegacyNDFunc(), true);
}

}  // namespace op
}  // namespace quorvel
