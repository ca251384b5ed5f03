/*
 * Registers small operators with REGISTER_SIMPLE_OP and checks them by three routes: as layers in
 * tables for CheckOperators, as array functions called through QVFuncInvokeEx, and as registry
 * entries whose flags, argument names and refusals are read. The registrations run while static
 * objects are built, so a test can look an entry up by its name. The kernels share Compute, which
 * turns an element-wise function into a loop that obeys the write request.
 */
#include <quorvel/ndarray.h>
#include <quorvel/operator.h>
#include <quorvel/operator_util.h>

#include <cmath>
#include <functional>

#include "c_api/c_api_testing.h"
#include "operator/check_operators.h"

namespace quorvel::op {
namespace {

using ::testing::ElementsAre;
using Env = EnvArguments;
constexpr int kCpu = Context::kCPU, kGpu = Context::kGPU;

/*! \brief Gives `out` the function of the elements of the blobs, by the request. */
template <typename Function, typename... Blobs>
void Compute(TBlob* out, OpReqType req, Function function, const Blobs&... in) {
  // The element type is chosen at run time from the output, and the inputs are then read as that
  // type without a check. A caller must hand in blobs of one type, with at least as many elements
  // as the output.
  vexil::RealTypeFlagSwitch(out->type_flag_, [&](auto type) {
    using DType = decltype(type);
    // A kNullOp request ends the loop before its first step. Without inputs the function is called
    // with no arguments, as CountResources needs.
    for (size_t i = 0; req != kNullOp && i < out->Size(); ++i) {
      DType& element = out->dptr<DType>()[i];
      // The inputs at an index are read before the element is written, so the output may lie in
      // the memory of an input. The sum is made in double and then cast.
      element = DType(function(double(in.template dptr<DType>()[i])...) +
                      (req == kAddTo ? double(element) : 0.0));
    }
  });
}

void Scale(const TBlob& src, const Env& env, TBlob* ret, OpReqType req, RunContext) {
  Compute(
      ret, req, [&](double x) { return x * env.scalar; }, src);
}
// The derivative of x * scalar is the scalar, so the forward kernel serves again with dy in place
// of x.
void ScaleGrad(const OutputGrad& dy, const Env& env, TBlob* dx, OpReqType req, RunContext ctx) {
  Scale(dy.data, env, dx, req, ctx);
}
void Exp(const TBlob& src, const Env&, TBlob* ret, OpReqType req, RunContext) {
  Compute(
      ret, req, [](double x) { return std::exp(x); }, src);
}
void ExpGrad(const OutputGrad& dy, const OutputValue& y, const Env&, TBlob* dx, OpReqType req,
             RunContext) {
  Compute(dx, req, std::multiplies<>(), dy.data, y.data);
}
// Gets the same gradient as ExpGrad from the input instead of the output, at the price of a second
// exp.
void ExpGradOfInput(const OutputGrad& dy, const Input0& x, const Env&, TBlob* dx, OpReqType req,
                    RunContext) {
  Compute(
      dx, req, [](double g, double x) { return g * std::exp(x); }, dy.data, x.data);
}
void Minus(const TBlob& lhs, const TBlob& rhs, const Env&, TBlob* ret, OpReqType req, RunContext) {
  Compute(ret, req, std::minus<>(), lhs, rhs);
}
void MinusGrad(const OutputGrad& dy, const Env&, TBlob* dlhs, TBlob* drhs, OpReqType lhs_req,
               OpReqType rhs_req, RunContext) {
  // dy is read for the right side before dlhs is written, so a dlhs in the memory of dy cannot
  // disturb drhs.
  Compute(drhs, rhs_req, std::negate<>(), dy.data);
  Compute(
      dlhs, lhs_req, [](double g) { return g; }, dy.data);
}
void Times(const TBlob& lhs, const TBlob& rhs, const Env&, TBlob* ret, OpReqType req, RunContext) {
  Compute(ret, req, std::multiplies<>(), lhs, rhs);
}
// Each gradient is dy times the other operand. Elements are paired by flat index, so the operands
// may differ in shape if their sizes agree.
void TimesGrad(const OutputGrad& dy, const Input0& lhs, const Input1& rhs, const Env&, TBlob* dlhs,
               TBlob* drhs, OpReqType lhs_req, OpReqType rhs_req, RunContext) {
  Compute(dlhs, lhs_req, std::multiplies<>(), dy.data, rhs.data);
  Compute(drhs, rhs_req, std::multiplies<>(), dy.data, lhs.data);
}
void CountResources(const Env& env, TBlob* ret, OpReqType req, RunContext) {
  Compute(ret, req, [&] { return double(env.resource.size()); });
}
// Takes the value of the first keyword, whatever its name. at(0) throws if there is none, and stoi
// throws if the text does not start with a number.
TShape GivenLength(const Env& env) { return {uint32_t(std::stoi(env.kwargs.at(0).second))}; }
TShape Flat(const TShape& lhs, const TShape&, const Env&) { return {uint32_t(lhs.Size())}; }

REGISTER_SIMPLE_OP("_simple_scale")
    .set_enable_scalar(true)
    .set_function(kCpu, Scale, kInplaceUnaryForward)
    .set_gradient(kCpu, ScaleGrad, kInplaceUnaryBackward)
    .describe("Scales.");
// Adds a GPU function to the entry that exists already. The test of the bindings expects
// "Scales.", so this second description must not replace the first.
REGISTER_SIMPLE_OP("_simple_scale").set_function(kGpu, Scale, kInplaceUnaryForward).describe("No.");
REGISTER_SIMPLE_OP("_simple_scalar_first")
    .set_enable_scalar(true, kScalarArgFirst)
    .set_function(kCpu, Scale, kInplaceNone, kImperativeOnly);
REGISTER_SIMPLE_OP("_simple_exp")
    .set_function(kCpu, Exp, kInplaceNone)
    .set_gradient(kCpu, ExpGrad, kInplaceNone);
// The layer goes by _SimpleExp here. That name has to be set before the functions, or
// set_symbol_op_name fails.
REGISTER_SIMPLE_OP("_simple_exp_of_input")
    .set_symbol_op_name("_SimpleExp")
    .set_function(kCpu, Exp, kInplaceNone)
    .set_gradient(kCpu, ExpGradOfInput, kInplaceNone);
REGISTER_SIMPLE_OP("_simple_minus")
    .set_function(kCpu, Minus, kInplaceBinaryLhs)
    .set_gradient(kCpu, MinusGrad, kInplaceBinaryLhs);
REGISTER_SIMPLE_OP("_simple_times")
    .set_shape_function(Flat)
    .set_function(kCpu, Times, kInplaceNone)
    .set_gradient(kCpu, TimesGrad, kInplaceNone);
REGISTER_SIMPLE_OP("_simple_source")
    .set_enable_kwargs(true)
    .set_resource_request({{ResourceRequest::kRandom}, {ResourceRequest::kRandom}})
    .set_shape_function(GivenLength)
    .set_function(kCpu, CountResources);
REGISTER_SIMPLE_OP("_simple_gpu").set_function(kGpu, Exp, kInplaceNone);

QVFunctionHandle Function(const char* name) {
  QVFunctionHandle function = nullptr;
  EXPECT_OK(QVGetFunction(name, &function));
  return function;
}

int Call(const char* name, const std::vector<QVNDArrayHandle>& in, QVNDArrayHandle out,
         const Params& params = {}) {
  // This scalar is passed even to functions that take none; for _simple_scale it means a factor of
  // 3.
  const float scalar = 3;
  return QVFuncInvokeEx(Function(name), in.data(), &scalar, &out, params.size(), params.keys(),
                        params.vals());
}

}  // namespace

TEST(SimpleOp, IsALayerWithEveryKindOfGradient) {
  CheckOperators({
      {"_simple_scale", "scalar=2.5", {"2 4"}, {"5 10"}},
      {"_simple_exp", "", {"0 1"}, {"1 2.718281828459045"}},
      {"_SimpleExp", "", {"0 1"}, {"1 2.718281828459045"}},
      {"_simple_minus", "", {"5 7", "1 2"}, {"4 5"}},
      {"_simple_times", "", {"(1,2) 5 7", "(2,1) 1 2"}, {"5 14"}},
      {"_simple_source", "length=3", {}, {"float32 2 2 2"}},
      {"_simple_scale", "", {"1"}, Fails("Required parameter scalar")},
      {"_simple_exp", "scalar=1", {"1"}, Fails("_simple_exp donot accept any keyword arguments")},
      {"_simple_minus", "", {"1 2", "1 2 3"}, Fails("Provided=(3,), inferred shape=(2,)")},
      {"_simple_minus", "", {"float32 1", "float64 1"}, Fails("Expected 0got 1")},
      {"_simple_gpu", "", {"1"}, Fails("no function for device 1")},
  });
}

TEST(SimpleOp, IsAnArrayFunction) {
  const Array x({2}, {5, 7}), y({2}, {1, 2}), made;
  // The three calls give (5-1, 7-2) = (4,5), then three times that in place, (12,15), then (5-12,
  // 7-15) = (-7,-8). In the last one the output is also the right operand.
  EXPECT_OK(Call("_simple_minus", {x, y}, made));
  EXPECT_OK(Call("_simple_scale", {made}, made));
  EXPECT_OK(Call("_simple_minus", {x, made}, made));
  EXPECT_THAT(made.values(), ElementsAre(-7, -8));
  EXPECT_OK(Call("_simple_source", {}, made, {{"length", "2"}}));
  EXPECT_THAT(made.values(), ElementsAre(2, 2));

  const Array longer({3}, {1, 2, 3}), doubles({2}, std::vector<double>{1, 2}), none;
  // _simple_exp was registered with kInplaceNone, so it refuses the sharing that _simple_scale and
  // _simple_minus accept above.
  EXPECT_FAILS(Call("_simple_exp", {x}, x), "inplace operation is not enabled for operator");
  EXPECT_FAILS(Call("_simple_exp", {x}, y, {{"a", "1"}}), "do not take keyword arguments");
  EXPECT_FAILS(Call("_simple_exp", {x}, longer), "target shape mismatch (3,) vs. (2,)");
  EXPECT_FAILS(Call("_simple_exp", {x}, doubles), "target data type mismatch");
  EXPECT_FAILS(Call("_simple_exp", {none}, y), "an operand is not initialized");
  EXPECT_FAILS(Call("_simple_minus", {x, longer}, y), "operands shape mismatch");
  EXPECT_FAILS(Call("_simple_minus", {x, doubles}, y), "operands type mismatch");
  EXPECT_FAILS(Call("_simple_source", {}, none, {{"length", "2"}}), "needs an output");
  EXPECT_FAILS(Call("_simple_gpu", {x}, y), "Function _simple_gpunot registered for device 1");
}

TEST(SimpleOp, TellsBindingsHowToCallIt) {
  const auto summary = [](const char* name) {
    const auto& reg = *static_cast<const NDArrayFunctionReg*>(Function(name));
    std::string text = std::to_string(reg.call_flags);
    for (const auto& argument : reg.arguments) text += " " + argument.name;
    return text + "; " + reg.description;
  };
  EXPECT_EQ(summary("_simple_scale"), "5 src scalar; Scales.");
  EXPECT_EQ(summary("_simple_scalar_first"), "6 scalar src; ");
  EXPECT_EQ(summary("_simple_minus"), "5 lhs rhs; ");
  EXPECT_EQ(summary("_simple_source"), "0; ");
  EXPECT_ERROR(OperatorProperty::Create("_simple_scalar_first"), "Cannot find Operator");
}

TEST(SimpleOp, RefusesDeclarationsThatContradictEachOther) {
  // This is the live entry that the other tests use too. Each setter has to fail before it changes
  // anything, or the change would stay for the rest of the process.
  SimpleOpRegEntry& scale = SimpleOpRegistry::Get()->__REGISTER_OR_FIND__("_simple_scale");
  EXPECT_ERROR(scale.set_function(kCpu, Exp, kInplaceNone),
               "Device UnaryFunction function _simple_scale already registerd for device 1");
  EXPECT_ERROR(scale.set_gradient(3, ExpGrad, kInplaceNone), "unknown device mask 3");
  EXPECT_ERROR(scale.set_enable_kwargs(true), "Cannot have both kwargs and scalar arguments");
  EXPECT_ERROR(scale.set_enable_scalar(false), "before set_function");
  EXPECT_ERROR(scale.set_symbol_op_name("x"), "need to call set_symbol_op_name xbefore all");
  // The layer can be created without a gradient; the error comes when its backward dependencies
  // are asked for.
  const std::unique_ptr<OperatorProperty> layer(OperatorProperty::Create("_simple_gpu"));
  EXPECT_ERROR(layer->DeclareBackwardDependency({0}, {1}, {2}), "is not decalred");
}

}  // namespace quorvel::op
