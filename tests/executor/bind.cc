/*
 * Builds operator nodes, fills arrays and binds both to an executor for the tests. The constructor
 * infers the shapes of missing inputs from those given, makes arrays for them and for the
 * gradients, and hands everything to `Executor::Bind`. The maps of the struct and the executor
 * refer to the same arrays, so a test can write an input and read a gradient or a state between
 * runs.
 */
#include "executor/bind.h"

#include <zorbel/op.h>
#include <zorbel/pass_functions.h>

#include "zorbel/bridge.h"

namespace quorvel {

using zorbel::Symbol;

Symbol Apply(const std::string& op, const std::vector<Symbol>& inputs, const std::string& name,
             const Symbol::Dict& params) {
  // Has to come before the lookup below, so that operators of the legacy kind are registered when
  // `Get` searches for them.
  op::RegisterLegacyOpProp();
  std::vector<const Symbol*> args;
  for (const Symbol& input : inputs) args.push_back(&input);
  Symbol symbol = Symbol::CreateFunctor(zorbel::Op::Get(op), params);
  symbol.Compose(args, {}, name);
  return symbol;
}

Symbol operator+(const Symbol& lhs, const Symbol& rhs) { return Apply("elemwise_add", {lhs, rhs}); }
Symbol operator*(const Symbol& lhs, const Symbol& rhs) { return Apply("_mul", {lhs, rhs}); }

NDArray MakeArray(const TShape& shape, const std::vector<double>& values, int dtype, Context ctx) {
  const NDArray array(shape, ctx, false, dtype);
  Write(array, values.size() == 1 ? std::vector<double>(shape.Size(), values[0]) : values);
  return array;
}

void Write(const NDArray& array, const std::vector<double>& values) {
  vexil::TypeFlagSwitch(array.dtype(), [&](auto type) {
    std::vector<decltype(type)> elements;
    for (double value : values) elements.push_back(static_cast<decltype(type)>(value));
    array.SyncCopyFromCPU(elements.data(), elements.size());
  });
}

std::vector<double> Read(const NDArray& array) {
  // Waits for pending writes and throws if the operation that should have filled the array has
  // failed, which is how the tests see errors of a run.
  return vexil::TypeFlagSwitch(array.dtype(), [&](auto type) {
    std::vector<decltype(type)> elements(array.shape().Size());
    array.SyncCopyToCPU(elements.data(), elements.size());
    return std::vector<double>(elements.begin(), elements.end());
  });
}

Bound::Bound(const Symbol& symbol, Arrays given, const BindOptions& options)
    : inputs(std::move(given)) {
  const std::vector<std::string> names = symbol.ListInputNames(Symbol::kAllInputs);
  Shapes shapes;
  for (const std::string& name : names) {
    // An empty shape stands for one that the inference has to find.
    shapes.push_back(inputs.count(name) ? inputs[name].shape() : TShape());
  }
  zorbel::Graph graph;
  graph.outputs = symbol.outputs;
  graph = zorbel::pass::InferShape(std::move(graph), shapes);
  const auto& inferred = graph.GetAttr<Shapes>("shape");
  for (size_t i = 0; i < names.size(); ++i) {
    if (inputs.count(names[i])) continue;
    const zorbel::IndexedGraph& idx = graph.indexed_graph();
    // The right side is evaluated first, so `begin()` cannot be the empty entry that `inputs[...]`
    // inserts. At least one input must be given, since its type is used for those left out.
    inputs[names[i]] = MakeArray(inferred[idx.entry_id(idx.input_nodes()[i], 0)], {0.5},
                                 inputs.begin()->second.dtype());
  }

  std::vector<NDArray> args, grads, states;
  for (const std::string& name : symbol.ListInputNames(Symbol::kReadOnlyInputs)) {
    const NDArray& arg = args.emplace_back(inputs.at(name));
    grads.push_back(gradients[name] = MakeArray(arg.shape(), {1}, arg.dtype(), arg.ctx()));
  }
  for (const std::string& name : symbol.ListInputNames(Symbol::kMutatedInputs)) {
    states.push_back(inputs.at(name));
  }
  executor.reset(Executor::Bind(symbol, Context(), options.group2ctx, args, grads,
                                Requests(args.size(), options.req), states,
                                options.shared_executor));
}

void Bound::Train() const {
  std::vector<NDArray> heads;
  for (const NDArray& output : executor->outputs()) {
    heads.push_back(MakeArray(output.shape(), {1}, output.dtype(), output.ctx()));
  }
  executor->Forward(true);
  executor->Backward(heads);
}

}  // namespace quorvel
