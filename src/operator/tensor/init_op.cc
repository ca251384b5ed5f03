// Operators that make an array out of nothing.
#include "operator/tensor/init_op.h"

#include <vexil/random.h>
#include <vexil/range.h>

#include <cmath>

#include "ndarray/copy.h"
#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;

/*! \brief "FInferShape": the parameter `shape`, or else what the output has already. */
template <typename Param>
bool InitShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  AssignShape(out_attrs, 0, kestro::get<Param>(attrs.parsed).shape);
  return true;
}

/*! \brief "FInferType": the parameter `dtype`, or else what the output has already. */
template <typename Param>
bool InitType(const NodeAttrs& attrs, Types* in_attrs, Types* out_attrs) {
  // A dtype of -1 leaves the choice to the output's type. MakeOnesGradNode in identity.cc relies
  // on this when it sets -1 on its "_ones" node.
  AssignType(out_attrs, 0, kestro::get<Param>(attrs.parsed).dtype);
  return true;
}

// The constant is a template argument, so each fill operator gets a plain function to register,
// while the element type is chosen at run time from the output.
template <int value>
void FillCompute(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                 const Requests& req, const Blobs& outputs) {
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using DType = decltype(type);
    // The request goes along with the value, so Elementwise decides whether to write, add or skip.
    Elementwise<vexil::op::identity, DType>(req[0], outputs[0], DType(value));
  });
}

// Registers an operator without inputs that takes its shape and type from InitOpParam. It ends
// without a semicolon so that further attributes can be chained.
#define REGISTER_FILL(name, value)                                          \
  ZORBEL_REGISTER_OP(name)                                                  \
      .set_num_inputs(0)                                                    \
      .set_attr_parse_fn(ParamParser<InitOpParam>)                          \
      .set_attr<zorbel::FInferShape>("FInferShape", InitShape<InitOpParam>) \
      .set_attr<zorbel::FInferType>("FInferType", InitType<InitOpParam>)    \
      .set_attr<FCompute>("FCompute<cpu>", FillCompute<value>)              \
      .add_arguments(InitOpParam::__MANAGER__()->GetFieldInfo())

// Gradient code in identity.cc refers to "_zeros" and "_ones" by these names, so renaming them
// here breaks it.
REGISTER_FILL("_zeros", 0).describe("fill target with zeros");
REGISTER_FILL("_ones", 1).describe("fill target with ones");

// The parameters of an arithmetic progression from start towards stop, in which each value occurs
// repeat times in a row.
struct RangeParam : kestro::Parameter<RangeParam> {
  // Has no default and so must be given. If it is the only bound, RangeParamParser moves it to
  // stop.
  float start;
  // Optional, so that a missing bound differs from a bound of 0. After RangeParamParser it holds a
  // value, which is why later code calls value() without a test.
  kestro::optional<float> stop;
  float step;
  int repeat;
  std::string ctx;
  int dtype;

  KESTRO_DECLARE_PARAMETER(RangeParam) {
    KESTRO_DECLARE_FIELD(start).describe(
        "Start of interval. The interval includes this value. The default start value is 0.");
    KESTRO_DECLARE_FIELD(stop)
        .set_default(kestro::optional<float>())
        .describe(
            "End of interval. The interval does not include this value, except in some cases "
            "where step is not an integer and floating point round-off affects the length of out.");
    KESTRO_DECLARE_FIELD(step).set_default(1).describe("Spacing between values.");
    KESTRO_DECLARE_FIELD(repeat).set_default(1).describe(
        "The repeating time of all elements. E.g repeat=3, the element a will be repeated three "
        "times --> a, a, a.");
    KESTRO_DECLARE_FIELD(ctx).set_default("").describe(kContextDescription);
    AddTypeNames(KESTRO_DECLARE_FIELD(dtype))
        .set_default(vexil::kFloat32)
        .describe("Target data type.");
  }
};

// Replaces the generic ParamParser because a lone bound changes its meaning: start=5 becomes the
// range from 0 up to 5, and start=-3 with step=-1 runs 0, -1, -2.
void RangeParamParser(NodeAttrs* attrs) {
  RangeParam param;
  param.Init(attrs->dict);
  if (!param.stop) {
    // A single bound is the end of the range.
    param.stop = param.start;
    // Must come after the copy into stop, or the bound given by the caller would be lost.
    param.start = 0;
  }
  attrs->parsed = param;
}

// Rejects impossible ranges before computing the length, so RangeCompute can rely on a nonzero
// step that leads from start towards stop.
bool RangeShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const RangeParam& param = kestro::get<RangeParam>(attrs.parsed);
  // With a step of zero the range would never reach stop, and its length would have no finite
  // value.
  CHECK_NE(param.step, 0) << "Range does not support step=0, received " << param.step;
  CHECK(param.repeat > 0) << "Range only supports repeat > 0, received " << param.repeat;
  // The step's sign decides which bound must be larger. Both comparisons are strict, so start
  // equal to stop is an error, not an empty array.
  if (param.step > 0) {
    CHECK(param.start < param.stop.value())
        << "Range does not support (start, stop, step) = "
        << "(" << param.start << "," << param.stop.value() << "," << param.step << ")";
  } else {
    CHECK(param.start > param.stop.value())
        << "Range does not support (start, stop, step)= "
        << "(" << param.start << "," << param.stop.value() << "," << param.step << ")";
  }
  // The output has one dimension, whose length counts the repeats: start=0, stop=5, step=2,
  // repeat=2 stands for 0, 0, 2, 2, 4, 4, which is 6 elements.
  AssignShape(out_attrs, 0,
              TShape({vexil::expr::RangeLength(param.start, param.stop.value(), param.step,
                                               param.repeat)}));
  return true;
}

// Precision is the type in which the values are computed and DType the one in which they are
// stored. They are separate because an int32 output may need either double or float arithmetic.
template <typename Precision, typename DType>
void FillRange(const RangeParam& param, OpReqType req, const TBlob& out) {
  Assign(req, out.get<vexil::cpu, 1, DType>(),
         vexil::expr::range<DType, Precision>(param.start, param.stop.value(), param.step,
                                              param.repeat));
}

void RangeCompute(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                  const Requests& req, const Blobs& outputs) {
  if (req[0] == kNullOp) return;
  const RangeParam& param = kestro::get<RangeParam>(attrs.parsed);
  // The stop does not matter here: it limits the length but enters no element's value.
  const bool whole = std::trunc(param.start) == param.start && std::trunc(param.step) == param.step;
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using DType = decltype(type);
    // Single precision would repeat numbers above 2^24. With fractions it stays for integers: there
    // 10 * 0.7 is 7, while the double nearest to the float 0.7 gives less.
    if (std::is_same_v<DType, double> || (std::is_same_v<DType, int32_t> && whole)) {
      // For whole int32 ranges, double represents each int32 exactly, so 16777217 does not
      // collapse into 16777216.
      FillRange<double, DType>(param, req[0], outputs[0]);
    } else {
      // Also taken by int32 with a fractional start or step, where the product in double would lie
      // just below 7 and be cut to 6.
      FillRange<float, DType>(param, req[0], outputs[0]);
    }
  });
}

// RangeParamParser has to stay the parser, because RangeShape and RangeCompute both read a stop
// that only it guarantees.
ZORBEL_REGISTER_OP("_arange")
    .describe("Return evenly spaced values within a given interval.")
    .set_num_inputs(0)
    .set_attr_parse_fn(RangeParamParser)
    .set_attr<zorbel::FInferShape>("FInferShape", RangeShape)
    .set_attr<zorbel::FInferType>("FInferType", InitType<RangeParam>)
    .set_attr<FCompute>("FCompute<cpu>", RangeCompute)
    .add_arguments(RangeParam::__MANAGER__()->GetFieldInfo());

// Samples.

/*! \brief What the samplers' parameters have in common. */
template <typename Param>
struct SampleParam : kestro::Parameter<Param> {
  TShape shape;
  std::string ctx;
  // An element-type flag, or -1 for "None", which SampleOpType resolves.
  int dtype;

 protected:
  // Called from the derived struct's declaration block, which supplies the manager. The field
  // macros pick that parameter up by its name, so it must stay "manager" although the body never
  // mentions it.
  void DeclareOutput(kestro::parameter::ParamManagerSingleton<Param>* manager) {
    KESTRO_DECLARE_FIELD(shape).set_default(TShape()).describe("The shape of the output");
    KESTRO_DECLARE_FIELD(ctx).set_default("").describe(kContextDescription);
    KESTRO_DECLARE_FIELD(dtype)
        .add_enum("None", -1)
        .add_enum("float32", vexil::kFloat32)
        .add_enum("float64", vexil::kFloat64)
        .add_enum("float16", vexil::kFloat16)
        .set_default(-1)
        .describe(
            "DType of the output. If output given, set to type of output."
            "If output not given and type not defined (dtype=None), set to float32.");
  }
};

// A parameter struct for SampleCompute must offer a const Sample method that fills a flat float
// tensor. This one draws between low and high.
struct SampleUniformParam : SampleParam<SampleUniformParam> {
  float low, high;

  KESTRO_DECLARE_PARAMETER(SampleUniformParam) {
    KESTRO_DECLARE_FIELD(low).set_default(0).describe("The lower bound of distribution");
    KESTRO_DECLARE_FIELD(high).set_default(1).describe("The upper bound of distribution");
    DeclareOutput(manager);
  }
  void Sample(vexil::Random* random, vexil::Tensor<vexil::cpu, 1, float>* out) const {
    random->SampleUniform(out, low, high);
  }
};

// Same contract as SampleUniformParam, but Sample draws from a Gaussian with mean loc and standard
// deviation scale.
struct SampleNormalParam : SampleParam<SampleNormalParam> {
  float loc, scale;

  KESTRO_DECLARE_PARAMETER(SampleNormalParam) {
    KESTRO_DECLARE_FIELD(loc).set_default(0).describe("Mean of the distribution.");
    KESTRO_DECLARE_FIELD(scale).set_default(1).describe("Standard deviation of the distribution.");
    DeclareOutput(manager);
  }
  void Sample(vexil::Random* random, vexil::Tensor<vexil::cpu, 1, float>* out) const {
    random->SampleGaussian(out, loc, scale);
  }
};

// Settles the type from the output and the parameter together. With neither known it is float32,
// and with one known it is that one. With both known they must agree: a float64 output with
// dtype=float16 fails.
template <typename Param>
bool SampleOpType(const NodeAttrs& attrs, Types* in_type, Types* out_type) {
  const int requested = kestro::get<Param>(attrs.parsed).dtype;
  // A reference, so the assignment below stores the inferred type in out_type.
  int& dtype = out_type->at(0);
  if (dtype == -1) dtype = requested == -1 ? vexil::kFloat32 : requested;
  CHECK(requested == -1 || requested == dtype)
      << "Output type does not match requested type: " << dtype << " vs " << requested;
  // The parameter admits only these three types besides "None", so this check catches an output
  // whose type was set elsewhere, such as an integer one.
  CHECK(dtype == vexil::kFloat32 || dtype == vexil::kFloat64 || dtype == vexil::kFloat16)
      << "Output type must be float16, float32, or float64: dtype is " << dtype << " vs "
      << vexil::kFloat16 << " or " << vexil::kFloat32 << " or " << vexil::kFloat64;
  return true;
}

// The order is a contract with SampleCompute, which takes the random generator from requested[0]
// and the scratch space from requested[1].
std::vector<ResourceRequest> SampleResource(const NodeAttrs& attrs) {
  return {ResourceRequest::kRandom, ResourceRequest::kTempSpace};
}

/*! \brief Draws in single precision, whatever the type and the request of the output are. */
template <typename Param>
void SampleCompute(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                   const Requests& req, const Blobs& outputs) {
  const TBlob& out = outputs[0];
  // True when the old content may be overwritten. With kAddTo it is still needed, so the samples
  // must not be drawn over it.
  const bool store = req[0] == kWriteTo || req[0] == kWriteInplace;
  // The generator writes floats, so only a float32 output that may be overwritten can serve as its
  // buffer. Other cases go through scratch space of the same number of elements.
  const bool in_place = store && out.type_flag_ == vexil::kFloat32;
  vexil::Tensor<vexil::cpu, 1, float> samples =
      in_place ? out.FlatTo1D<vexil::cpu, float>()
               : ctx.requested[1].get_space_typed<vexil::cpu, 1, float>(
                     vexil::Shape1(vexil::ToDimension(out.Size())), ctx.get_stream<vexil::cpu>());
  // Runs for kNullOp too: the samples then go to scratch space and are dropped.
  kestro::get<Param>(attrs.parsed).Sample(ctx.requested[0].get_random(), &samples);
  // CopyBlob converts to the output's type, so a float64 output holds values of single precision.
  // As kNullOp is excluded, !store asks for the samples to be added.
  if (!in_place && req[0] != kNullOp) CopyBlob(samples, !store, out);
}

// The samplers share all their functions and differ only in Param, which supplies the fields and
// the Sample method. A new distribution needs a struct derived from SampleParam and one use of
// this macro.
#define REGISTER_SAMPLER(name, Param)                                  \
  ZORBEL_REGISTER_OP(name)                                             \
      .set_num_inputs(0)                                               \
      .set_attr_parse_fn(ParamParser<Param>)                           \
      .set_attr<zorbel::FInferShape>("FInferShape", InitShape<Param>)  \
      .set_attr<zorbel::FInferType>("FInferType", SampleOpType<Param>) \
      .set_attr<FResourceRequest>("FResourceRequest", SampleResource)  \
      .set_attr<FCompute>("FCompute<cpu>", SampleCompute<Param>)       \
      .add_arguments(Param::__MANAGER__()->GetFieldInfo())

REGISTER_SAMPLER("uniform", SampleUniformParam)
    .add_alias("_sample_uniform")
    .describe(R"(Draw samples from a uniform distribution.

Samples are uniformly distributed over the half-open interval [low, high)
(includes low, but excludes high)::

  uniform(low=0, high=1, shape=(2,2)) = [[0.5488135, 0.5928446], [0.7151894, 0.8442657]]
)" DEFINED_HERE);

REGISTER_SAMPLER("normal", SampleNormalParam)
    .add_alias("_sample_normal")
    .describe(R"(Draw random samples from a normal (Gaussian) distribution.

Examples::

  normal(loc=0, scale=1, shape=(2,2)) = [[-0.6776515, 0.0362948], [0.1007395, -0.4902442]]
)" DEFINED_HERE);

}  // namespace
}  // namespace op
}  // namespace quorvel
