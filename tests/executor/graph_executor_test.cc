/*
 * Tests the graph executor by what its outputs, gradients and states hold after runs. Small
 * operators registered at the top expose how the executor calls a kernel: how often, in which
 * order, with which flag, and what follows a failure. A typical test builds a symbol, binds it
 * through `Bound`, runs it and compares arrays with values worked out by hand or by finite
 * differences. Runs are asynchronous, so a failure in a kernel shows when an array is read and not
 * when the run is started.
 */
#include <quorvel/executor.h>
#include <stdlib.h>
#include <zorbel/op.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <set>
#include <thread>

#include "executor/bind.h"
#include "operator/common/operator_common.h"
#include "testing.h"

namespace quorvel {
namespace {

using testing::Contains;
using testing::DoubleNear;
using testing::Each;
using testing::ElementsAre;
using testing::Not;
using testing::Pointwise;
using zorbel::Symbol;

constexpr int kFloat32 = vexil::DataType<float>::kFlag;
constexpr int kFloat64 = vexil::DataType<double>::kFlag;

// Operators that show how the executor treats them.

#define REGISTER_TEST_OP(name)                                               \
  ZORBEL_REGISTER_OP(name)                                                   \
      .set_attr<zorbel::FInferShape>("FInferShape", op::ElemwiseShape<1, 1>) \
      .set_attr<zorbel::FInferType>("FInferType", op::ElemwiseType<1, 1>)    \
      .set_attr<zorbel::FGradient>("FGradient", op::ElemwiseGradUseNone{"_copy"})

using quorvel::Blobs;

/*! \brief A kernel that calls `fn(const double* in, double* out, size)` and then stores. */
template <typename F>
FCompute Kernel(F fn) {
  // `fn` gets the context and one input value per call, and its result is stored as a double.
  // Input and output must therefore hold doubles, but may lie in the same memory. The check below
  // turns down kAddTo, where storing would lose the old value, and kNullOp, where nothing may be
  // written.
  return [fn](const zorbel::NodeAttrs&, const OpContext& ctx, const Blobs& in, const Requests& req,
              const Blobs& out) {
    CHECK(req[0] == kWriteTo || req[0] == kWriteInplace) << "the kernel can only store";
    for (size_t i = 0; i < out[0].Size(); ++i) {
      out[0].dptr<double>()[i] = fn(ctx, in[0].dptr<double>()[i]);
    }
  };
}

// Five milliseconds per value keep a result pending while the test goes on queueing work. Like the
// other operators made by the macro, it passes its gradient back unchanged.
REGISTER_TEST_OP("_test_slow")
    .set_attr<FCompute>("FCompute<cpu>", Kernel([](const OpContext&, double x) {
                          std::this_thread::sleep_for(std::chrono::milliseconds(5));
                          return x;
                        }));
REGISTER_TEST_OP("_test_is_train")
    .set_attr<FCompute>("FCompute<cpu>",
                        Kernel([](const OpContext& ctx, double) { return ctx.is_train; }));
// Zero, negative values and NaN fail the check. The exception arises while the node runs, and the
// tests meet it when they read an array that depends on the result.
REGISTER_TEST_OP("_test_positive")
    .set_attr<FCompute>("FCompute<cpu>", Kernel([](const OpContext&, double x) {
                          CHECK_GT(x, 0) << "not positive";
                          return x;
                        }));

// One counter serves `_test_count` and `_test_random` in whichever tests run, so a test can
// compare two results but cannot expect a certain number. It is atomic because nodes may run on
// several workers at once.
double Count(const OpContext&, double) {
  static std::atomic<int> count{0};
  return ++count;
}

REGISTER_TEST_OP("_test_count").set_attr<FCompute>("FCompute<cpu>", Kernel(Count));
/*! \brief Gives other numbers each time, as random operators do. */
REGISTER_TEST_OP("_test_random")
    .set_attr<FResourceRequest>("FResourceRequest",
                                [](const zorbel::NodeAttrs&) {
                                  // This request is what sets the operator apart from
                                  // `_test_count`; the kernel itself does not use the resource.
                                  return std::vector<ResourceRequest>{ResourceRequest::kRandom};
                                })
    .set_attr<FCompute>("FCompute<cpu>", Kernel(Count));
ZORBEL_REGISTER_OP("_test_negated_and_plain")
    .set_num_outputs(2)
    .set_attr<zorbel::FInferShape>("FInferShape", op::ElemwiseShape<1, 2>)
    .set_attr<FCompute>("FCompute<cpu>",
                        [](const zorbel::NodeAttrs&, const OpContext&, const Blobs& in,
                           const Requests& req, const Blobs& out) {
                          // Both requests are checked even if the graph uses one output, so a
                          // request to skip the other would fail here. Just the first value of
                          // each array is written, hence the arrays of one element in the test.
                          for (int i = 0; i < 2; ++i) {
                            CHECK_EQ(req[i], kWriteTo) << "the kernel can only store";
                            *out[i].dptr<double>() = (i == 0 ? -1 : 1) * *in[0].dptr<double>();
                          }
                        });

Symbol Var(const std::string& name) { return Symbol::CreateVariable(name); }

/*! \brief Two outputs in which every value has several uses, one of them eleven. */
Symbol Network() {
  const Symbol x = Var("x"), y = Var("y");
  // The inputs left out here become `scale_weight` and `scale_num_updates`, the names under which
  // `NetworkInputs` supplies them.
  const Symbol hidden =
      Apply("TestScale", {Apply("sin", {x * y}) + x}, "scale", {{"factor", "0.5"}});
  Symbol sum = hidden;
  for (int i = 0; i < 10; ++i) {
    // The summands begin with square(hidden) * y, sin(hidden) * x, square(hidden) * x and
    // sin(hidden) * y. So x, y and `hidden` each collect gradients from several nodes, which the
    // executor has to add up.
    sum = sum + Apply(i % 2 ? "sin" : "square", {hidden}) * (i % 3 ? x : y);
  }
  return Symbol::CreateGroup({sum, Apply("exp", {hidden})});
}

Bound::Arrays NetworkInputs() {
  return {{"x", MakeArray({3, 2}, {0.5, -1, 0.25, 2, -0.75, 1.5})},
          {"y", MakeArray({3, 2}, {1, 0.5, -2, 0.75, 0.25, -0.5})},
          {"scale_weight", MakeArray({1}, {1.5})},
          {"scale_num_updates", MakeArray({1}, {0})}};
}

/*! \brief The gradient of an input by central differences, if those of the outputs are `heads`. */
std::vector<double> Differences(const Bound& bound, const std::string& input,
                                const std::vector<NDArray>& heads) {
  // The error of the method shrinks with the square of the step, 1e-10 here, while rounding, some
  // 1e-16 over 1e-5, stays near 1e-11. In single precision rounding would swamp the 1e-7 that the
  // caller tolerates, so the arrays have to hold doubles.
  constexpr double kStep = 1e-5;
  const std::vector<double> values = Read(bound.inputs.at(input));
  std::vector<double> gradient(values.size());
  for (size_t i = 0; i < values.size(); ++i) {
    for (double step : {kStep, -kStep}) {
      std::vector<double> moved = values;
      moved[i] += step;
      Write(bound.inputs.at(input), moved);
      // No backward pass runs here, so the gradients that the caller wants to compare stay as they
      // are.
      bound.executor->Forward(true);
      for (size_t k = 0; k < heads.size(); ++k) {
        const std::vector<double> output = Read(bound.executor->outputs()[k]),
                                  head = Read(heads[k]);
        // The sign of the step in the divisor turns the sum into a difference. For x * x at 3 with
        // head 1, the terms (3 + h)² / 2h and -(3 - h)² / 2h add up to 6.
        for (size_t j = 0; j < head.size(); ++j) gradient[i] += head[j] * output[j] / (2 * step);
      }
    }
  }
  // Puts the input back for the next one to be examined. The outputs still belong to the last
  // moved value until another forward run.
  Write(bound.inputs.at(input), values);
  return gradient;
}

TEST(GraphExecutor, GradientsAgreeWithCentralDifferences) {
  const std::vector<NDArray> heads = {MakeArray({3, 2}, {1, 2, 0.5, -1, 0.25, 3}),
                                      MakeArray({3, 2}, {-1, 0.5, 2, 1, 1.5, 0.75})};
  const Environment::Variables settings[] = {
      {},
      {{"QUORVEL_EXEC_BULK_EXEC_TRAIN", "0"}, {"QUORVEL_EXEC_BULK_EXEC_INFERENCE", "false"}},
      {{"QUORVEL_EXEC_BULK_EXEC_MAX_NODE_TRAIN", "1"}},
      {{"QUORVEL_EXEC_BULK_EXEC_MAX_NODE_TRAIN", "-1"}, {"QUORVEL_BACKWARD_DO_MIRROR", "1"}},
      {{"QUORVEL_BACKWARD_DO_MIRROR", "1"}, {"ZORBEL_EXEC_MATCH_RANGE", "0"}},
  };
  for (const auto& setting : settings) {
    SCOPED_TRACE(testing::PrintToString(setting));
    // Lives until the end of the iteration, so that both the binding and the runs take place under
    // these settings.
    const Environment environment(setting);
    const Bound first(Network(), NetworkInputs());
    // The second one works in the memory of the first, and adds to what the gradients hold.
    const Bound second(Network(), NetworkInputs(), {kAddTo, first.executor.get()});
    // The first executor runs again after the second has worked in the shared memory. It must
    // compute its intermediate values anew and not count on what it left there.
    for (const Bound* bound : {&first, &second, &first}) {
      bound->executor->Forward(true);
      bound->executor->Backward(heads);
      // `Bound` fills the gradients with 1, and kAddTo keeps that 1 beneath the new gradient. This
      // holds for a single backward pass, so the second executor has just one turn; another would
      // add to the sum.
      const double before = bound == &second ? 1 : 0;
      for (const auto& [name, array] : bound->gradients) {
        std::vector<double> expected = Differences(*bound, name, heads);
        for (double& value : expected) value += before;
        EXPECT_THAT(Read(array), Pointwise(DoubleNear(1e-7), expected)) << name;
      }
      EXPECT_THAT(Read(bound->inputs.at("scale_num_updates")), ElementsAre(Not(0)));
    }
  }
}

TEST(GraphExecutor, SumsSeveralGradientsOfOneNode) {
  const Symbol x = Var("x");
  Symbol sum = x * x;
  for (int i = 1; i < 4; ++i) sum = sum + x * x;
  // Four products make 4x², whose derivative 8x is 8 at 1 and -24 at -3. Each product passes two
  // gradients to x, since x is both of its factors.
  const Bound bound(sum, {{"x", MakeArray({2}, {1, -3})}});
  bound.Train();
  EXPECT_THAT(Read(bound.gradients.at("x")), ElementsAre(8, -24));
}

TEST(GraphExecutor, AddsTheGradientsOfManyConsumers) {
  const struct {
    const char* op;
    Symbol::Dict params = {};
  } consumers[] = {{"sin"},
                   {"exp"},
                   {"square"},
                   {"abs"},
                   {"tanh"},
                   {"negative"},
                   {"BlockGrad"},
                   {"SoftmaxOutput"},
                   {"make_loss"},
                   {"Cast", {{"dtype", "float64"}}},
                   {"TestScale"},
                   {"FullyConnected", {{"num_hidden", "3"}}},
                   {"LRN", {{"nsize", "3"}}},
                   {"L2Normalization"},
                   {"Activation", {{"act_type", "sigmoid"}}},
                   {"SwapAxis", {{"dim2", "1"}}},
                   {"slice", {{"begin", "(0,1)"}, {"end", "(1,3)"}}},
                   {"slice_axis", {{"axis", "1"}, {"begin", "2"}, {"end", "None"}}},
                   {"clip", {{"a_min", "0"}, {"a_max", "1"}}},
                   {"repeat", {{"repeats", "2"}}},
                   {"tile", {{"reps", "(3,)"}}},
                   {"reverse", {{"axis", "1"}}},
                   {"sort", {{"axis", "1"}}},
                   {"topk", {{"axis", "1"}, {"ret_typ", "value"}}},
                   {"argmax", {{"axis", "1"}}},
                   {"transpose"}};
  // The four values lie along axis 1, which the parameters above slice, sort and reverse. The
  // other axes have length one and give the layers the four dimensions of an image batch.
  const Bound::Arrays inputs = {{"x", MakeArray({1, 4, 1, 1}, {0.5, -1, 2, 0.25}, kFloat32)}};
  const Symbol x = Var("x");
  std::vector<Symbol> outputs;
  std::vector<double> expected(4);
  for (const auto& consumer : consumers) {
    // Naming the node after its operator keeps the variables for left-out inputs apart, for
    // example the weights of two layers. They hold 0.5 in both bindings, so the gradients can be
    // compared.
    outputs.push_back(Apply(consumer.op, {x}, consumer.op, consumer.params));
    const Bound alone(outputs.back(), inputs);
    alone.Train();
    const std::vector<double> gradient = Read(alone.gradients.at("x"));
    for (size_t i = 0; i < expected.size(); ++i) expected[i] += gradient[i];
  }
  // All outputs get heads of 1, as they did alone, so the gradient of x must be the sum of the
  // separate ones. The tolerance allows for single precision and another order of adding.
  const Bound all(Symbol::CreateGroup(outputs), inputs);
  all.Train();
  EXPECT_THAT(Read(all.gradients.at("x")), Pointwise(DoubleNear(1e-5), expected));
}

TEST(GraphExecutor, KeepsASummandThatOthersRead) {
  // `a` is the first summand and also the argument of the second. Its memory may not take up the
  // sum before the sine has read the 1 in it; the result is 1 + sin(1).
  const Symbol a = Apply("exp", {Var("x")});
  const Bound bound(Apply("_grad_add", {a, Apply("sin", {a})}), {{"x", MakeArray({1}, {0})}},
                    {kNullOp});
  bound.executor->Forward(false);
  EXPECT_THAT(Read(bound.executor->outputs()[0]), ElementsAre(DoubleNear(1 + std::sin(1), 1e-9)));
}

TEST(GraphExecutor, KeepsASummandThatIsItselfASum) {
  const Symbol x = Var("x");
  // The inner sum is 0 + 1 at x = 0, and the outer one adds it to exp(0) = 1. Gathering the outer
  // sum must not lose what the inner one has gathered.
  const Symbol inner = Apply("_grad_add", {Apply("sin", {x}), Apply("cos", {x})});
  const Bound bound(Apply("_grad_add", {Apply("exp", {x}), inner}), {{"x", MakeArray({1}, {0})}},
                    {kNullOp});
  bound.executor->Forward(false);
  EXPECT_THAT(Read(bound.executor->outputs()[0]), ElementsAre(2));
}

TEST(GraphExecutor, LeavesOutALongSumOfGradientsThatNobodyWants) {
  const Symbol h = Apply("exp", {Var("x")});
  for (const Symbol& last :
       {Apply("make_loss", {h}), Apply("BlockGrad", {Apply("negative", {h})})}) {
    std::vector<Symbol> outputs;
    // `h` has eight consumers: six cosines, the product and `last`. Their gradients would be
    // summed for x alone, and x requests none.
    for (int i = 0; i < 6; ++i) outputs.push_back(Apply("cos", {h}));
    outputs.insert(outputs.end(), {h * Var("w"), last});
    const NDArray x = MakeArray({1}, {0}), head = MakeArray({1}, {3}),
                  gradient = MakeArray({1}, {0});
    // The arguments follow the order in which the graph reaches them, x before w. Both can share
    // one array because they are just read, and the empty gradient is allowed by kNullOp. What
    // remains is the gradient of w, head times h, or 3 * exp(0) = 3.
    const std::unique_ptr<Executor> executor(Executor::Bind(Symbol::CreateGroup(outputs), Context(),
                                                            {}, {x, x}, {NDArray(), gradient},
                                                            {kNullOp, kWriteTo}, {}));
    executor->Forward(true);
    executor->Backward(std::vector<NDArray>(outputs.size(), head));
    EXPECT_THAT(Read(gradient), ElementsAre(3));
  }
}

TEST(GraphExecutor, PassesZerosOnForALabelButLeavesTheCallersArray) {
  // Transposing twice keeps the values but makes the input a computed one, so that a gradient has
  // to flow on through nodes.
  const auto turned = [](const Symbol& x) { return Apply("transpose", {Apply("transpose", {x})}); };
  for (const std::string op : {"LinearRegressionOutput", "SoftmaxOutput", "SVMOutput"}) {
    SCOPED_TRACE(op);
    const Bound::Arrays inputs = {
        {"x", MakeArray({2, 2}, {1, 2, 3, 4}, kFloat32)},
        {"t", MakeArray(op == "SVMOutput" ? TShape{2} : TShape{2, 2}, {1}, kFloat32)}};
    const Bound computed(Apply(op, {turned(Var("x")), turned(Var("t"))}), inputs);
    computed.Train();
    // The layers have no gradient for a label, yet the transpositions behind it need one, so zeros
    // reach `t` and replace the initial 1.
    EXPECT_THAT(Read(computed.gradients.at("t")), Each(0));
    const Bound direct(Apply(op, {Var("x"), Var("t")}), inputs);
    direct.Train();
    // Here the label is the caller's own variable. Its gradient array is left untouched and still
    // holds the 1 from `Bound`, although kWriteTo was requested.
    EXPECT_THAT(Read(direct.gradients.at("t")), Each(1));
  }
}

TEST(GraphExecutor, GivesZeroWhereNoGradientArrives) {
  for (int dtype : {kFloat32, kFloat64}) {
    const Symbol x = Var("x");
    // With x + x two missing gradients meet in one variable; with the exponential function one
    // passes through a node. Zeros must really be written in both cases, since the arrays start at
    // 1.
    for (const Symbol& inner : {x + x, Apply("exp", {x})}) {
      const Bound bound(Apply("BlockGrad", {inner}), {{"x", MakeArray({3}, {1, 2, 3}, dtype)}});
      bound.Train();
      EXPECT_THAT(Read(bound.gradients.at("x")), ElementsAre(0, 0, 0));
    }
  }
}

TEST(GraphExecutor, ComputesWhatIsForcedToMirrorAgainForTheGradient) {
  const Symbol::Dict forced = {{"__force_mirroring__", "1"}};
  // Forced mirroring has the backward pass compute this node again instead of keeping its result,
  // and the counter makes the second computation visible.
  const Symbol count = Apply("_test_count", {Var("x")}, "count", forced);
  const Bound bound(Apply("square", {count}, "square", forced), {{"x", MakeArray({1}, {0})}});
  bound.Train();
  // The output is the square of the first count. If that was 4, the output is 16, the repeated
  // count is 5, and the gradient 2 * 5 = 10 shows that the new value was used.
  const double first = std::sqrt(Read(bound.executor->outputs()[0])[0]);
  EXPECT_THAT(Read(bound.gradients.at("x")), ElementsAre(2 * (first + 1)));
}

TEST(GraphExecutor, DoesNotDrawRandomNumbersAgainForTheGradient) {
  const Environment environment("QUORVEL_BACKWARD_DO_MIRROR", "1");
  const Symbol random = Apply("_test_random", {Var("like")});
  // At x = 0 the derivative of sin(x * random) is cos(0) * random, so the gradient of x equals the
  // numbers used in the backward pass. The second output shows those of the forward pass. Numbers
  // drawn again would be higher, as the counter has moved on.
  const Bound bound(Symbol::CreateGroup({Apply("sin", {Var("x") * random}), random}),
                    {{"x", MakeArray({3}, {0})}, {"like", MakeArray({3}, {0})}});
  bound.Train();
  EXPECT_EQ(Read(bound.gradients.at("x")), Read(bound.executor->outputs()[1]));
}

TEST(GraphExecutor, RefusesArraysThatDoNotFit) {
  const Symbol symbol = Apply("TestScale", {Var("x")}, "scale");
  const TShape shape = {3, 2}, one = {1};
  struct Arrays {
    std::vector<NDArray> args, grads;
    Requests req;
    std::vector<NDArray> states;
  };
  const struct {
    // Damages one aspect of arrays that otherwise fit, so that the expected message can come from
    // that alone.
    void (*spoil)(Arrays* arrays);
    const char* error;
  } cases[] = {
      {[](Arrays* a) { a->args.pop_back(); },
       "there is no array for the argument \"scale_weight\""},
      {[](Arrays* a) { a->states.clear(); },
       "there is no array for the auxiliary state \"scale_num_updates\""},
      {[](Arrays* a) { a->args[0] = NDArray(); }, "the array of input \"x\" is empty"},
      {[](Arrays* a) { a->states[0] = NDArray(); },
       "the array of input \"scale_num_updates\" is empty"},
      {[](Arrays* a) { a->args[1] = a->grads[1] = MakeArray({2}, {1}); },
       "the array of input \"scale_weight\" has shape (2,) instead of (1,)"},
      {[](Arrays* a) { a->states[0] = MakeArray({2}, {1}); },
       "the array of input \"scale_num_updates\" has shape (2,) instead of (1,)"},
      {[](Arrays* a) { a->grads[0] = NDArray(); }, "the gradient of \"x\" is empty"},
      {[](Arrays* a) {
         // Six elements in both shapes, (2, 3) and (3, 2), so comparing sizes would not notice the
         // difference.
         a->grads[0] = MakeArray({2, 3}, {1});
       },
       "the gradient of \"x\" has another shape"},
      {[](Arrays* a) { a->req[1] = static_cast<OpReqType>(4); },
       "unknown request for the gradient of \"scale_weight\""},
      {[](Arrays* a) { a->req.push_back(kWriteTo); }, "an argument that does not exist"},
      {[](Arrays* a) {
         // No groups are given to `Bind`, so an argument on another device is refused and not
         // copied.
         a->args[1] = MakeArray({1}, {1}, kFloat64, Context{Context::kCPU, 1});
       },
       "Input array is in cpu(1) while binding with ctx=cpu(0). All arguments must be in global "
       "context (cpu(0)) unless group2ctx is specified for cross-device graph."},
      {[](Arrays* a) {
         // The argument stays on cpu(0), which leaves the gradient as the one array on the wrong
         // device.
         a->grads[1] = MakeArray({1}, {1}, kFloat64, Context{Context::kCPU, 1});
       },
       "Gradient array is in cpu(1) while binding with ctx=cpu(0)."},
      {[](Arrays* a) { a->grads[1] = a->args[1]; },
       "var duplication happens for op scale_backward, which would write a gradient into an array "
       "that it reads"},
  };
  for (const auto& c : cases) {
    // Made anew for each case, because `spoil` changes them. Arguments and gradients are in the
    // order x, `scale_weight`.
    Arrays arrays = {{MakeArray(shape, {1}), MakeArray(one, {1})},
                     {MakeArray(shape, {1}), MakeArray(one, {1})},
                     {kWriteTo, kWriteTo},
                     {MakeArray(one, {0})}};
    c.spoil(&arrays);
    EXPECT_ERROR(
        Executor::Bind(symbol, Context(), {}, arrays.args, arrays.grads, arrays.req, arrays.states),
        c.error);
  }
}

TEST(GraphExecutor, RefusesShapesThatALayerWouldOverwrite) {
  const Symbol x = Var("x"), mean = Var("mean"), var = Var("var");
  // The third input should hold one value for each of the 3 channels, but the normalization yields
  // the full shape of x, (2, 3, 4, 4).
  const Symbol computed = Apply("InstanceNorm", {x, Var("gamma"), Apply("L2Normalization", {x})});
  EXPECT_ERROR(Bound(computed, {{"x", MakeArray({2, 3, 4, 4}, {1}, kFloat32)}}),
               "does not fit the nodes around it");

  const auto normalized = [&](const std::string& name) {
    // Both layers get the same `mean` and `var` nodes, while gamma and beta are their own. With 8
    // and 2 channels they need states of different lengths, so one layer would write past the
    // states of the other.
    return Apply("BatchNorm", {Var(name), Var(name + "_gamma"), Var(name + "_beta"), mean, var},
                 name, {{"output_mean_var", "1"}});
  };
  const Symbol shared = Symbol::CreateGroup({normalized("wide"), normalized("narrow")});
  // An empty batch has no values to compute, but its 8 channels still conflict with the 2 of the
  // other layer and must be refused too.
  for (uint32_t samples : {2, 0}) {
    EXPECT_ERROR(Bound(shared, {{"wide", MakeArray({samples, 8}, {1}, kFloat32)},
                                {"narrow", MakeArray({2, 2}, {1}, kFloat32)}}),
                 "does not fit the nodes around it");
  }
}

TEST(GraphExecutor, RefusesOperatorsThatCannotRun) {
  const Bound::Arrays inputs = {{"x", MakeArray({1}, {1})}};
  // The operator can infer its shape, so binding gets as far as looking for a kernel.
  ZORBEL_REGISTER_OP("_test_no_kernel")
      .set_attr<zorbel::FInferShape>("FInferShape", op::ElemwiseShape<1, 1>);
  EXPECT_ERROR(Bound(Apply("_test_no_kernel", {Var("x")}), inputs, {kNullOp}),
               "FCompute not registered _test_no_kernel");
}

TEST(GraphExecutor, HasOperatorsStoreWhatNobodyReads) {
  // Selects one output and leaves the other without a reader. The kernel insists on kWriteTo for
  // both, so the executor must provide memory for the unused one as well. An input of 3 gives -3
  // or 3.
  for (size_t output : {0, 1}) {
    const Bound bound(Apply("_test_negated_and_plain", {Var("x")})[output],
                      {{"x", MakeArray({1}, {3})}}, {kNullOp});
    bound.executor->Forward(false);
    EXPECT_THAT(Read(bound.executor->outputs()[0]), ElementsAre(output == 0 ? -3 : 3));
  }
}

TEST(GraphExecutor, TakesMemoryForDelayedArrays) {
  // The third argument delays the allocation, so these arrays have no memory yet when they are
  // bound. The executor has to see to it that they get some before the kernels use them.
  const NDArray x({2}, Context(), true, kFloat64), gradient({2}, Context(), true, kFloat64);
  const std::unique_ptr<Executor> executor(Executor::Bind(
      Apply("square", {Var("x")}), Context(), {}, {x}, {gradient}, {kWriteInplace}, {}));
  Write(x, {3, -1});
  // Squares 3 and -1 to 9 and 1; the gradient is 2x, so 6 and -2. Values written after the binding
  // count, since the executor holds the same array.
  executor->Forward(true);
  executor->Backward({MakeArray({2}, {1})});
  EXPECT_THAT(Read(executor->outputs()[0]), ElementsAre(9, 1));
  EXPECT_THAT(Read(gradient), ElementsAre(6, -2));
}

TEST(GraphExecutor, LetsWhoeverReadsAStateWaitForItsUpdate) {
  // The delay before the layer makes it likely that its update is still pending when the state is
  // read below.
  const Symbol slow = Apply("_test_slow", {Var("x")});
  const Bound bound(Apply("TestScale", {slow}, "scale"),
                    {{"x", MakeArray({1}, {1})},
                     {"scale_weight", MakeArray({1}, {1})},
                     {"scale_num_updates", MakeArray({1}, {0})}});
  for (int i = 1; i < 4; ++i) {
    bound.Train();
    // Each training step adds one to the state. The read has to wait for the write to this array,
    // or it would return the count of the step before.
    EXPECT_THAT(Read(bound.inputs.at("scale_num_updates")), ElementsAre(i));
  }
}

TEST(GraphExecutor, RunsWithTheTrainingFlagThatItWasCalledWith) {
  const Bound bound(Apply("_test_is_train", {Apply("_test_slow", {Var("x")})}),
                    {{"x", MakeArray({1}, {1})}});
  const int flags[] = {1, 0, 0, 1, 0};
  std::vector<NDArray> results;
  for (int is_train : flags) {
    // The slow node is still busy when the next calls arrive. Every run must keep its own flag
    // until its last node has started, and not look up the one set most recently.
    bound.executor->Forward(is_train);
    results.push_back(MakeArray({1}, {-1}));
    // Queues the copy between this run and the next, which overwrites the output. Reading here
    // instead would wait for the run and hide a flag taken from a later call. The initial -1 would
    // reveal a copy that did not happen.
    CopyFromTo(bound.executor->outputs()[0], &results.back());
  }
  for (size_t i = 0; i < results.size(); ++i) EXPECT_THAT(Read(results[i]), ElementsAre(flags[i]));
}

TEST(GraphExecutor, RunsANodeAfterItsControlDependencies) {
  // Without segments, which run in order anyway.
  const Environment environment(Environment::Variables{{"QUORVEL_EXEC_BULK_EXEC_INFERENCE", "0"},
                                                       {"QUORVEL_EXEC_BULK_EXEC_TRAIN", "0"}});
  const Symbol first = Apply("_test_count", {Var("x")});
  Symbol second = Apply("_test_count", {Var("y")});
  // No data flows between the two nodes, so this dependency is the one thing that orders them.
  second.AddControlDeps(first);
  const Bound bound(Symbol::CreateGroup({first, second}),
                    {{"x", MakeArray({1}, {0})}, {"y", MakeArray({1}, {0})}}, {kNullOp});
  // Another worker keeps the first node waiting.
  Engine::Get()->PushSync(
      [](RunContext) { std::this_thread::sleep_for(std::chrono::milliseconds(5)); }, Context(), {},
      {bound.inputs.at("x").var()}, FnProperty::kCPUPrioritized);
  bound.executor->Forward(false);
  EXPECT_LT(Read(bound.executor->outputs()[0])[0], Read(bound.executor->outputs()[1])[0]);
}

TEST(GraphExecutor, RunsOneNodeAtATime) {
  const Bound bound(Apply("square", {Apply("square", {Var("x")})}), {{"x", MakeArray({1}, {3})}});
  int left = 1;
  // `left` starts at 1 to enter the loop, and each call then sets it to the number of steps that
  // remain. Squaring 3 twice gives 81.
  for (int step = 0; left > 0; ++step) bound.executor->PartialForward(true, step, &left);
  EXPECT_THAT(Read(bound.executor->outputs()[0]), ElementsAre(81));
  // The nodes are x and the two squares, so steps 0 to 2 exist and both of these lie outside.
  // `left` must come back as 0 in place of the 5, or a loop like the one above would not end.
  for (int step : {-1, 3}) {
    left = 5;
    bound.executor->PartialForward(true, step, &left);
    EXPECT_EQ(left, 0);
  }
}

TEST(GraphExecutor, ReportsTheOutputsOfEveryNode) {
  const Symbol x = Var("x");
  Symbol sum = Apply("TestScale", {x}, "scale");
  for (int i = 0; i < 9; ++i) sum = sum + Apply("sin", {x}, "sin" + std::to_string(i));
  const Bound bound(sum, {{"x", MakeArray({1}, {0.5})},
                          {"scale_weight", MakeArray({1}, {2})},
                          {"scale_num_updates", MakeArray({1}, {0})}});
  EXPECT_ERROR(bound.executor->SetMonitorCallback(nullptr), "invalid callback");
  std::map<std::string, std::vector<double>> seen;
  // The callback owns the array that it receives and has to delete it, hence the unique pointer.
  // Reading a copy of the values here matters because the executor may use the memory again for
  // later nodes.
  bound.executor->SetMonitorCallback([&](const char* name, void* array) {
    const std::unique_ptr<NDArray> owner(static_cast<NDArray*>(array));
    seen[name] = Read(*owner);
  });
  bound.executor->Forward(true);
  // The layer multiplies the input 0.5 by the weight 2. Outputs of layers are listed by name,
  // those of simple operators by number, and copied inputs are reported as well.
  EXPECT_THAT(seen["scale_output"], ElementsAre(1));
  EXPECT_THAT(seen["scale_data_copy"], ElementsAre(0.5));
  EXPECT_THAT(seen["sin8_0"], ElementsAre(DoubleNear(std::sin(0.5), 1e-9)));
  bound.executor->Backward({MakeArray({1}, {1})});
  // Ten gradients of x are summed by adding each to the first one, not by nodes of their own.
  EXPECT_EQ(seen.count("sum_grad_final_0"), 1u);
  EXPECT_EQ(seen.count("sum_grad_5_0"), 0u);
  // The layer contributes its weight, 2, and each of the nine sines cos(0.5).
  EXPECT_THAT(Read(bound.gradients.at("x")), ElementsAre(DoubleNear(2 + 9 * std::cos(0.5), 1e-9)));
}

TEST(GraphExecutor, NeedsTheGradientsOfItsOutputs) {
  const Bound bound(Apply("square", {Var("x")}), {{"x", MakeArray({1}, {3})}});
  bound.executor->Forward(true);
  // Neither an empty list nor a list with an empty array supplies a gradient for the square, so
  // both must be refused.
  for (const std::vector<NDArray>& heads : {std::vector<NDArray>{}, {NDArray()}}) {
    EXPECT_ERROR(bound.executor->Backward(heads),
                 "Because the last operator is not Loss function, head_gradient is required in "
                 "calling backward.");
  }
}

TEST(GraphExecutor, CopiesBetweenTheDevicesOfGroups) {
  const Context second = {Context::kCPU, 1};
  const auto in_group = [](Symbol symbol) {
    symbol.SetAttrs({{"__ctx_group__", "dev1"}});
    return symbol;
  };
  const Symbol x = Var("x");
  Symbol sum = x;
  for (int i = 0; i < 12; ++i) {
    const Symbol part = Apply("square", {x});
    // Every second square runs on cpu(1), so x has to be copied there and the results back. The
    // gradients make the same trip in reverse.
    sum = sum + (i % 2 ? in_group(part) : part);
  }
  const Bound bound(sum, {{"x", MakeArray({2}, {1, -2}, kFloat32)}},
                    {kWriteTo, nullptr, {{"dev1", second}}});
  bound.Train();
  // The sum is x + 12x², which gives 1 + 12 = 13 and -2 + 48 = 46. Its derivative 1 + 24x is 25
  // and -47.
  EXPECT_THAT(Read(bound.executor->outputs()[0]), ElementsAre(13, 46));
  EXPECT_THAT(Read(bound.gradients.at("x")), ElementsAre(25, -47));

  // These gradients have their shapes from across the boundary.
  for (const auto& [op, factor] : {std::pair("make_loss", -2), std::pair("BlockGrad", 0)}) {
    // Just the negation is on the second device, between two nodes on the first. For `make_loss`
    // the gradient is that of -x², -2x, so -2 and 4; `BlockGrad` makes it 0.
    const Bound loss(Apply(op, {in_group(Apply("negative", {Apply("square", {x})}))}), bound.inputs,
                     {kWriteTo, nullptr, {{"dev1", second}}});
    loss.Train();
    EXPECT_THAT(Read(loss.gradients.at("x")), ElementsAre(factor, -2 * factor));
  }
}

TEST(GraphExecutor, GoesOnAfterAFailedRun) {
  // Sums and layers work in place, on memory that the failure has left without a result.
  const Symbol positive = Apply("_test_positive", {Apply("TestScale", {Var("x")}, "first")});
  const Symbol sum = Apply("TestScale", {positive}, "second") + Var("y");
  // Weights, y and z are left out and hold 0.5, as do the update counts. With x = -1 the first
  // layer yields -0.5, which the check refuses.
  const Bound bound(Apply("square", {sum}) * Var("z"), {{"x", MakeArray({1}, {-1})}});
  const auto expect_no_gradients = [&bound] {
    for (const auto& gradient : bound.gradients) {
      EXPECT_ERROR(Read(gradient.second), "not positive") << gradient.first;
    }
  };
  bound.Train();
  EXPECT_ERROR(Read(bound.executor->outputs()[0]), "not positive");
  expect_no_gradients();
  // The failure marks what depends on it, not the inputs, so x can be read and written again.
  EXPECT_THAT(Read(bound.inputs.at("x")), ElementsAre(-1));
  Write(bound.inputs.at("x"), {3});
  bound.Train();
  // From x = 3 the layers give 1.5 and 0.75, the sum is 1.25, its square 1.5625, and half of that
  // 0.78125. The gradient is 0.5 * 2 * 1.25 * 0.5 * 0.5 = 0.3125.
  EXPECT_THAT(Read(bound.executor->outputs()[0]), ElementsAre(0.78125));
  EXPECT_THAT(Read(bound.gradients.at("x")), ElementsAre(0.3125));
  // The count started at 0.5 and has gone up once, so the failed run did not update the state.
  EXPECT_THAT(Read(bound.inputs.at("first_num_updates")), ElementsAre(1.5));

  // Nor is the backward pass made of what an earlier run has left, even if the failure is known.
  Write(bound.inputs.at("x"), {-1});
  bound.executor->Forward(true);
  // Reading reports the failure before the backward pass is queued. That must not clear it: the
  // gradients have to fail too, and not be computed from the good run before.
  EXPECT_ERROR(Read(bound.executor->outputs()[0]), "not positive");
  bound.executor->Backward({MakeArray({1}, {1})});
  expect_no_gradients();
}

TEST(GraphExecutor, NamesTheNodeThatFails) {
  for (const std::string name : {"layer", ""}) {
    // The error is read from the output of "last", but must name the node that threw. A node
    // without a name goes by its operator.
    const Bound bound(Apply("exp", {Apply("_test_positive", {Var("x")}, name)}, "last"),
                      {{"x", MakeArray({1}, {-1})}}, {kNullOp});
    bound.executor->Forward(false);
    EXPECT_ERROR(Read(bound.executor->outputs()[0]),
                 "Error in operator " + (name.empty() ? "_test_positive" : name) + ": ");
  }
}

TEST(GraphExecutor, TakesNoArgumentForTheResultThatAFailureHeldUp) {
  // The exponential function works in the memory of its argument, right after what fails.
  const auto apply = [](const char* op, const Symbol& input, const char* group) {
    return Apply(op, {input}, "", {{"__ctx_group__", group}});
  };
  const Symbol x = apply("square", Var("x"), "first");
  const Symbol outputs =
      Symbol::CreateGroup({apply("negative", x, "second"),
                           apply("_test_positive", Var("y"), "second"), apply("exp", x, "second")});
  // With device 0 the square and its consumers are on one device; with device 1 its result reaches
  // them by a copy. Both ways must keep the failure apart from old values.
  for (int device : {0, 1}) {
    const Bound bound(
        outputs, {{"x", MakeArray({1}, {2}, kFloat32)}, {"y", MakeArray({1}, {1})}},
        {kWriteTo, nullptr, {{"first", {Context::kCPU, device}}, {"second", Context()}}});
    // A good run first, so that memory holds plausible values which the failed run could wrongly
    // pass off as its own.
    bound.Train();
    Write(bound.inputs.at("y"), {-1});
    bound.executor->Forward(true);
    EXPECT_ERROR(Read(bound.executor->outputs()[2]), "not positive");
    // The gradient of the exponential function is computed from its result. Where that was held
    // up, the memory may still hold the argument, 4 for x = 2, and using it would give a wrong
    // gradient without an error.
    bound.executor->Backward(std::vector<NDArray>(3, MakeArray({1}, {1})));
    EXPECT_ERROR(Read(bound.gradients.at("x")), "not positive");
  }
}

TEST(GraphExecutor, KeepsNoOutputThatTheCallerHasWritten) {
  const Bound bound(Apply("square", {Var("x")}) + Apply("_test_positive", {Var("y")}),
                    {{"x", MakeArray({1}, {3})}});
  // Training loops turn the output into its gradient where it lies.
  NDArray output = bound.executor->outputs()[0];
  const auto train = [&](double y) {
    Write(bound.inputs.at("y"), {y});
    bound.executor->Forward(true);
    if (y < 0) {
      // Takes note of the failure before the output is written again. The write gives the array a
      // value, but the backward pass must still fail.
      EXPECT_ERROR(output.WaitToRead(), "not positive");
    }
    output -= MakeArray({1}, {7});
    bound.executor->Backward({output});
    return Read(bound.gradients.at("x"));
  };
  // The output 9 + 1 becomes the head 3 after subtracting 7, and 2 * 3 * 3 = 18. With y = 2 the
  // head is 4 and the gradient 24, so the failure in between leaves no trace.
  EXPECT_THAT(train(1), ElementsAre(18));
  EXPECT_ERROR(train(-1), "not positive");
  EXPECT_THAT(train(2), ElementsAre(24));
}

TEST(GraphExecutor, HasNoResultBeforeARunHasSucceeded) {
  const Bound first(Apply("_test_positive", {Var("x")}), {{"x", MakeArray({1}, {-1})}});
  // Binds an output that has no result yet as the input of another executor. When the first run
  // fails, the second is skipped, and both its output and a copy of it must report the original
  // error.
  const Bound second(Apply("square", {Var("x")}), {{"x", first.executor->outputs()[0]}});
  first.executor->Forward(true);
  second.executor->Forward(true);
  const NDArray& skipped = second.executor->outputs()[0];
  EXPECT_ERROR(Read(skipped), "not positive");
  EXPECT_ERROR(Read(skipped.Copy(Context())), "not positive");
}

TEST(GraphExecutor, SharesNoMemoryInWhichItsOwnArraysLie) {
  const Symbol x = Var("x");
  const Symbol network = Apply("sin", {Apply("cos", {Apply("TestScale", {x}, "scale")})}) * x;
  const Bound first(Apply("exp", {x}), {{"x", MakeArray({1}, {0})}}, {kNullOp});
  std::vector<double> expected;
  // Two arguments, their gradients and a state. From the second time on, one is an output of
  // `first`.
  for (int shared = 5; shared >= 0; --shared) {
    std::vector<NDArray> arrays;
    for (int i = 0; i < 5; ++i) {
      arrays.push_back(i == shared ? first.executor->outputs()[0] : MakeArray({1}, {0}));
      // Every round starts from 0.5, also in the shared array, which the previous round may have
      // changed. The gradients need this too, since kAddTo adds to them.
      Write(arrays[i], {0.5});
    }
    const std::unique_ptr<Executor> second(
        Executor::Bind(network, Context(), {}, {arrays[0], arrays[1]}, {arrays[2], arrays[3]},
                       {kAddTo, kAddTo}, {arrays[4]}, first.executor.get()));
    second->Forward(true);
    second->Backward({MakeArray({1}, {1})});
    std::vector<double> values;
    for (const NDArray& array : arrays) values.push_back(Read(array)[0]);
    if (shared == 5) expected = values;
    // Exact equality is right here, as the same operations run on the same numbers wherever the
    // arrays lie.
    EXPECT_EQ(values, expected) << shared;
  }
}

TEST(GraphExecutor, LeavesItsMemoryToThoseWhoShareIt) {
  auto first = std::make_unique<Bound>(Network(), NetworkInputs());
  const Bound second(Apply("exp", {Apply("square", {Var("x")})}), {{"x", MakeArray({1}, {1})}},
                     {kNullOp, first->executor.get()});
  // Destroys the executor whose memory the second one borrows, before the second has run. The
  // memory must stay alive for as long as the second uses it; the result is then exp(1 * 1).
  first.reset();
  second.executor->Forward(false);
  EXPECT_THAT(Read(second.executor->outputs()[0]), ElementsAre(DoubleNear(std::exp(1), 1e-9)));
}

}  // namespace
}  // namespace quorvel
