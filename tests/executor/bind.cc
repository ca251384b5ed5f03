#include "bind.h"

#include <zorbel/op.h>

#include "operator/bridge.h"

namespace quorvel {

using zorbel::Symbol;

Symbol Apply(const std::string& op, const std::vector<Symbol>& inputs, const std::string& name,
             const Symbol::Dict& params) {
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
  return vexil::TypeFlagSwitch(array.dtype(), [&](auto type) {
    std::vector<decltype(type)> elements(array.shape().Size());
    array.SyncCopyToCPU(elements.data(), elements.size());
    return std::vector<double>(elements.begin(), elements.end());
  });
}

Bound::Bound(const Symbol& symbol, Arrays given, const BindOptions& options)
    : inputs(std::move(given)) {
  std::vector<NDArray> args, grads, states;
  for (const std::string& name : symbol.ListInputNames(Symbol::kReadOnlyInputs)) {
    const NDArray& arg = args.emplace_back(inputs.at(name));
    grads.push_back(gradients[name] = MakeArray(arg.shape(), {1}, arg.dtype(), arg.ctx()));
  }
  for (const std::string& name : symbol.ListInputNames(Symbol::kMutatedInputs)) {
    states.push_back(inputs.at(name));
  }
  executor.reset(Executor::Bind(symbol, Context(), options.group2ctx, args, grads,
                                std::vector<OpReqType>(args.size(), options.req), states,
                                options.shared_executor));
}

}  // namespace quorvel
