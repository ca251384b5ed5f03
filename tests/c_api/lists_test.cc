#include <functional>
#include <sstream>

#include "c_api/c_api_testing.h"

namespace {

/*! \brief What the functions below are asked about. */
struct Subject {
  int number;
  std::string name;
  Array array;
  Symbol net;
  Owner executor;
  std::string file;

  Subject(int number, std::string name, const Shape& shape, const TempDir& dir)
      : number(number),
        name(std::move(name)),
        array(shape, {1, 2}),
        net(Symbol::Variable(this->name.c_str())),
        file(dir / this->name) {
    const char* const key = this->name.c_str();
    const QVNDArrayHandle arrays[] = {array}, none = nullptr;
    EXPECT_OK(QVNDArraySave(file.c_str(), 1, arrays, &key));
    EXPECT_OK(QVSymbolSetAttr(net, "__shape__", number == 0 ? "(2,)" : "(2,1)"));
    EXPECT_OK(QVSymbolSetAttr(net, "__dtype__", number == 0 ? "0" : "1"));
    net = Symbol::Make("_test_accumulate", key, {net}, {{"__note__", key}});
    QVExecutorHandle handle = nullptr;
    EXPECT_OK(QVExecutorBind(net, QV_CPU, 0, 1, arrays, &none, nullptr, 1, arrays, &handle));
    executor = Owner(handle, {QVExecutorFree});
  }
};

/*! \brief Reads a list that a function has handed out, whose objects it owns. */
using List = std::function<std::string()>;
using ListFunction = std::function<List(const Subject&)>;

/*! \brief Wraps a function of a subject that hands out a count and a list of T. */
template <typename T, typename Function>
ListFunction Lists(Function function, int (*free)(void*) = nullptr) {
  return [=](const Subject& subject) -> List {
    uint32_t size = 0;
    T* list = nullptr;
    EXPECT_OK(function(subject, &size, &list));
    EXPECT_NE(size, 0);
    const auto objects = std::make_shared<std::vector<Owner>>();
    if constexpr (std::is_same_v<T, void*>) {
      for (uint32_t i = 0; i < size; ++i) objects->push_back(Owner(list[i], {free}));
    }
    return [=, objects = objects] {
      std::ostringstream os;
      for (uint32_t i = 0; i < size; ++i) os << list[i] << ' ';
      return os.str();
    };
  };
}

}  // namespace

TEST(CApi, KeepsAListUntilItsFunctionIsCalledAgain) {
  uint32_t n;
  int complete;
  const char *text, **texts;
  const uint32_t *ndims, **dims;
  const int* types;
  const QVOperatorHandle ops[] = {FindOperator("_plus"), FindOperator("Activation")};
  QVFunctionHandle* functions;
  QVDataIterCreator* iters;
  EXPECT_OK(QVListFunctions(&n, &functions));
  EXPECT_OK(QVListDataIters(&n, &iters));

  using S = const Subject&;
  using Text = const char*;
  const ListFunction all[] = {
      Lists<Text>([](S, auto... out) { return QVListAllOpNames(out...); }),
      Lists<Text>([](S, auto... out) { return ZBListAllOpNames(out...); }),
      Lists<Text>([](S s, auto... out) { return QVSymbolListArguments(s.net, out...); }),
      Lists<Text>([](S s, auto... out) { return QVSymbolListAuxiliaryStates(s.net, out...); }),
      Lists<Text>([](S s, auto... out) { return QVSymbolListOutputs(s.net, out...); }),
      Lists<Text>([](S s, auto... out) { return QVSymbolListAttr(s.net, out...); }),
      Lists<Text>([](S s, auto... out) { return QVSymbolListAttrShallow(s.net, out...); }),
      Lists<Text>([](S s, auto... out) { return ZBSymbolListInputNames(s.net, 0, out...); }),
      Lists<Text>([](S s, auto... out) { return ZBSymbolListOutputNames(s.net, out...); }),
      Lists<Text>([](S s, auto... out) { return ZBSymbolListAttrs(s.net, 0, out...); }),
      Lists<Text>([&](S s, auto... out) {
        return QVSymbolGetAtomicSymbolInfo(ops[s.number], &text, &text, out..., &texts, &texts,
                                           &text, nullptr);
      }),
      Lists<Text>([&](S s, auto... out) {
        return ZBGetOpInfo(ops[s.number], &text, &text, out..., &texts, &texts, nullptr);
      }),
      Lists<Text>([&](S s, auto... out) {
        return QVFuncGetInfo(functions[s.number], &text, &text, out..., &texts, &texts, nullptr);
      }),
      Lists<Text>([&](S s, auto... out) {
        return QVDataIterGetIterInfo(iters[s.number], &text, &text, out..., &texts, &texts);
      }),
      Lists<const uint32_t>([&](S s, auto... out) {
        return QVSymbolInferShape(s.net, 0, nullptr, nullptr, nullptr, out..., &dims, &n, &ndims,
                                  &dims, &n, &ndims, &dims, &complete);
      }),
      Lists<const uint32_t>([&](S s, auto... out) {
        return QVSymbolInferShapePartial(s.net, 0, nullptr, nullptr, nullptr, out..., &dims, &n,
                                         &ndims, &dims, &n, &ndims, &dims, &complete);
      }),
      Lists<const int>([&](S s, auto... out) {
        return QVSymbolInferType(s.net, 0, nullptr, nullptr, out..., &n, &types, &n, &types,
                                 &complete);
      }),
      Lists<void*>([](S s, auto... out) { return ZBSymbolListInputVariables(s.net, 0, out...); },
                   QVSymbolFree),
      Lists<void*>([](S s, auto... out) { return QVExecutorOutputs(s.executor.get(), out...); },
                   QVNDArrayFree),
      Lists<void*>(
          [&](S s, auto... out) { return QVNDArrayLoad(s.file.c_str(), out..., &n, &texts); },
          QVNDArrayFree),
      Lists<void*>(
          [&](S s, uint32_t* size, QVNDArrayHandle** list) {
            const QVNDArrayHandle input = s.array;
            return QVImperativeInvoke(FindOperator("_copy"), 1, &input,
                                      reinterpret_cast<int*>(size), list, 0, nullptr, nullptr);
          },
          QVNDArrayFree),
  };
  const TempDir dir;
  const Subject one(0, "one", {2}, dir), other(1, "another", {2, 1}, dir);
  for (const ListFunction& function : all) {
    const List list = function(one);
    const std::string content = list();
    // Its own next result stands beside it.
    function(other);
    EXPECT_EQ(list(), content) << "function " << &function - all;
    for (const ListFunction& called : all) {
      if (&called == &function) continue;
      for (int i = 0; i < 20; ++i) called(other);
      EXPECT_EQ(list(), content) << "function " << &function - all << ", then " << &called - all;
    }
  }
}
