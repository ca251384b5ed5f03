/*!
 * \file operator_util.h
 * \brief Simple operators: plain functions of up to two arrays, declared once and then known both
 * as an array function and as a layer.
 *
 *     REGISTER_SIMPLE_OP("twice")
 *         .set_function(vexil::cpu::kDevMask, Twice, kInplaceUnaryForward)
 *         .set_gradient(vexil::cpu::kDevMask, TwiceGrad, kInplaceUnaryBackward)
 *         .describe("Twice the array.");
 *
 * The first set_function registers the operator and fixes its number of inputs. The name of the
 * layer and the scalar and keyword options come before it; the documentation comes between it and
 * the function of a second device. It is for the functions to obey their requests.
 */
#pragma once

#include <kestro/parameter.h>
#include <kestro/unique_name.h>
#include <quorvel/op_attr_types.h>

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

/*! \brief Declares a simple operator while the library loads, or adds to its declaration. */
#define REGISTER_SIMPLE_OP(name)                                                            \
  [[maybe_unused]] static ::quorvel::op::SimpleOpRegEntry& KESTRO_UNIQUE_NAME(simple_op_) = \
      ::quorvel::op::SimpleOpRegistry::Get()->__REGISTER_OR_FIND__(name)

namespace quorvel {
namespace op {

/*! \brief What the functions of a simple operator get besides arrays. */
struct EnvArguments {
  float scalar = 0;
  std::vector<std::pair<std::string, std::string>> kwargs;
  /*! \brief One for each request of the operator. */
  std::vector<Resource> resource;
};

// What gradients are computed from. The types tell the kinds of gradient functions apart.
struct OutputGrad {
  TBlob data;
};
struct OutputValue {
  TBlob data;
};
struct Input0 {
  TBlob data;
};
struct Input1 {
  TBlob data;
};

using SourceFunction = void (*)(const EnvArguments& env, TBlob* ret, OpReqType req, RunContext ctx);
using UnaryFunction = void (*)(const TBlob& src, const EnvArguments& env, TBlob* ret, OpReqType req,
                               RunContext ctx);
using BinaryFunction = void (*)(const TBlob& lhs, const TBlob& rhs, const EnvArguments& env,
                                TBlob* ret, OpReqType req, RunContext ctx);

using SourceShapeFunction = TShape (*)(const EnvArguments& env);
using UnaryShapeFunction = TShape (*)(const TShape& src, const EnvArguments& env);
using BinaryShapeFunction = TShape (*)(const TShape& lhs, const TShape& rhs,
                                       const EnvArguments& env);

using UnaryGradFunctionT0 = void (*)(const OutputGrad& out_grad, const EnvArguments& env,
                                     TBlob* in_grad, OpReqType req, RunContext ctx);
using UnaryGradFunctionT1 = void (*)(const OutputGrad& out_grad, const OutputValue& out_value,
                                     const EnvArguments& env, TBlob* in_grad, OpReqType req,
                                     RunContext ctx);
using UnaryGradFunctionT2 = void (*)(const OutputGrad& out_grad, const Input0& src,
                                     const EnvArguments& env, TBlob* in_grad, OpReqType req,
                                     RunContext ctx);
using BinaryGradFunctionT0 = void (*)(const OutputGrad& out_grad, const EnvArguments& env,
                                      TBlob* lhs_grad, TBlob* rhs_grad, OpReqType lhs_req,
                                      OpReqType rhs_req, RunContext ctx);
using BinaryGradFunctionT1 = void (*)(const OutputGrad& out_grad, const Input0& lhs,
                                      const Input1& rhs, const EnvArguments& env, TBlob* lhs_grad,
                                      TBlob* rhs_grad, OpReqType lhs_req, OpReqType rhs_req,
                                      RunContext ctx);

/*! \brief Where the scalar stands among the arguments of the array function. */
enum SimpleOpScalarOption { kScalarArgFirst, kArrayArgFirst };

/*! \brief Which memory a function may write its result over. */
enum SimpleOpInplaceOption {
  kInplaceNone,
  /*! \brief The output over the input. */
  kInplaceUnaryForward,
  /*! \brief The gradient of the input over that of the output. */
  kInplaceUnaryBackward,
  /*! \brief The output over lhs, or the gradient of lhs over that of the output. */
  kInplaceBinaryLhs
};

/*! \brief Whether there is a layer beside the array function. */
enum SimpleOpRegOption { kImperativeOnly, kImperativeAndSymbolic };

/*! \brief The declaration of a simple operator. A device is given by its mask. */
class SimpleOpRegEntry {
 public:
  std::string name;

  /*! \brief Gives the layer another name than the array function. */
  virtual SimpleOpRegEntry& set_symbol_op_name(const char* symbol_name) = 0;
  /*! \brief An operator takes one scalar, or any keyword arguments, or neither. */
  virtual SimpleOpRegEntry& set_enable_scalar(bool enable_scalar,
                                              SimpleOpScalarOption type = kArrayArgFirst) = 0;
  virtual SimpleOpRegEntry& set_enable_kwargs(bool enable_kwargs) = 0;
  /*! \brief Replaces the resources that the functions need. */
  virtual SimpleOpRegEntry& set_resource_request(const std::vector<ResourceRequest>& reqs) = 0;
  virtual SimpleOpRegEntry& set_resource_request(ResourceRequest req) = 0;

  /*! \brief Without one, the inputs and the output have one shape. */
  virtual SimpleOpRegEntry& set_shape_function(SourceShapeFunction fshape) = 0;
  virtual SimpleOpRegEntry& set_shape_function(UnaryShapeFunction fshape) = 0;
  virtual SimpleOpRegEntry& set_shape_function(BinaryShapeFunction fshape) = 0;

  virtual SimpleOpRegEntry& set_function(int dev_mask, SourceFunction fsource,
                                         SimpleOpRegOption option = kImperativeAndSymbolic) = 0;
  virtual SimpleOpRegEntry& set_function(int dev_mask, UnaryFunction funary,
                                         SimpleOpInplaceOption inplace,
                                         SimpleOpRegOption option = kImperativeAndSymbolic) = 0;
  virtual SimpleOpRegEntry& set_function(int dev_mask, BinaryFunction fbinary,
                                         SimpleOpInplaceOption inplace,
                                         SimpleOpRegOption option = kImperativeAndSymbolic) = 0;

  /*! \brief Of several kinds, the first in this order serves. */
  virtual SimpleOpRegEntry& set_gradient(int dev_mask, UnaryGradFunctionT0 fgrad,
                                         SimpleOpInplaceOption inplace) = 0;
  virtual SimpleOpRegEntry& set_gradient(int dev_mask, UnaryGradFunctionT1 fgrad,
                                         SimpleOpInplaceOption inplace) = 0;
  virtual SimpleOpRegEntry& set_gradient(int dev_mask, UnaryGradFunctionT2 fgrad,
                                         SimpleOpInplaceOption inplace) = 0;
  virtual SimpleOpRegEntry& set_gradient(int dev_mask, BinaryGradFunctionT0 fgrad,
                                         SimpleOpInplaceOption inplace) = 0;
  virtual SimpleOpRegEntry& set_gradient(int dev_mask, BinaryGradFunctionT1 fgrad,
                                         SimpleOpInplaceOption inplace) = 0;

  /*! \brief These two count only while there is one function, so that the declarations for several
   *  devices may be alike. */
  virtual SimpleOpRegEntry& describe(const std::string& description) = 0;
  virtual SimpleOpRegEntry& add_arguments(const std::vector<kestro::ParamFieldInfo>& args) = 0;

  virtual ~SimpleOpRegEntry() = default;
};

/*! \brief The declarations by name. Like all registries it is filled while the library loads. */
class SimpleOpRegistry {
 public:
  static SimpleOpRegistry* Get();
  /*! \brief The entry of a name, made if there is none. */
  SimpleOpRegEntry& __REGISTER_OR_FIND__(const char* name);

 private:
  SimpleOpRegistry() = default;

  std::map<std::string, std::unique_ptr<SimpleOpRegEntry>> fmap_;
};

}  // namespace op
}  // namespace quorvel
