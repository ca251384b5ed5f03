/*! \file expression.h
 *  \brief Arithmetic on tensors, evaluated in one pass when it is assigned. */
#pragma once

#include <vexil/loop.h>
#include <vexil/tensor.h>

namespace vexil {
namespace expr {

// What every expression E offers besides its element type:
//   kDim              its number of dimensions; 0 if it fits every shape, like a number
//   Extent()          its shape; throws if operands do not agree
//   Tree              the computation of an element from the inputs of a loop
//   Bind(next)        writes those inputs to *next and moves it on

/*! \brief A number. */
template <typename DType>
struct ScalarExp : public Exp<ScalarExp<DType>, DType> {
  static constexpr int kDim = 0;
  using Tree = loop::Leaf<DType>;

  DType scalar_;

  explicit ScalarExp(DType scalar) : scalar_(scalar) {}
  void Bind(loop::Input** next) const { *(*next)++ = loop::MakeConstant(scalar_); }
};

/*! \brief A functor applied to each element. */
template <typename OP, typename E, typename DType>
struct UnaryMapExp : public Exp<UnaryMapExp<OP, E, DType>, DType> {
  static constexpr int kDim = E::kDim;
  using Tree = loop::Call<OP, DType, typename E::Tree>;

  E src_;

  explicit UnaryMapExp(const E& src) : src_(src) {}
  auto Extent() const { return src_.Extent(); }
  void Bind(loop::Input** next) const { src_.Bind(next); }
};

/*! \brief Each element converted to another type. */
template <typename DType, typename E>
using TypecastExp = UnaryMapExp<op::identity, E, DType>;

/*! \brief Whether shapes fit each other: they are equal, or neither has elements. */
template <int N>
bool SameExtent(const Shape<N>& a, const Shape<N>& b) {
  return a == b || (a.Size() == 0 && b.Size() == 0);
}

/*! \brief A functor applied to the elements of two operands. */
template <typename OP, typename L, typename R, typename DType>
struct BinaryMapExp : public Exp<BinaryMapExp<OP, L, R, DType>, DType> {
  static_assert(L::kDim == R::kDim || L::kDim == 0 || R::kDim == 0,
                "the operands have different numbers of dimensions");
  static constexpr int kDim = L::kDim == 0 ? R::kDim : L::kDim;
  using Tree = loop::Call<OP, DType, typename L::Tree, typename R::Tree>;

  L lhs_;
  R rhs_;

  BinaryMapExp(const L& lhs, const R& rhs) : lhs_(lhs), rhs_(rhs) {}
  auto Extent() const {
    if constexpr (L::kDim == 0) {
      return rhs_.Extent();
    } else if constexpr (R::kDim == 0) {
      return lhs_.Extent();
    } else {
      const Shape<kDim> shape1 = lhs_.Extent();
      const Shape<kDim> shape2 = rhs_.Extent();
      if (!SameExtent(shape1, shape2)) {
        CHECK_EQ(shape1, shape2) << "BinaryMapExp: Shapes of operands are not the same, Shape1="
                                 << shape1 << ", Shape2=" << shape2;
      }
      return shape1;
    }
  }
  void Bind(loop::Input** next) const {
    lhs_.Bind(next);
    rhs_.Bind(next);
  }
};

/*! \brief Calls body(row, column, count) for the parts of rows that make up a range of elements. */
template <typename F>
void ForEachRow(size_t begin, size_t count, size_t columns, F&& body) {
  size_t row = begin / columns;
  size_t column = begin % columns;
  while (count > 0) {
    const size_t n = std::min(count, columns - column);
    body(row, column, n);
    count -= n;
    column = 0;
    ++row;
  }
}

/*!
 * \brief The base of expressions whose elements depend on their position.
 *
 * Self has ReadRow(row, column, count, out), which computes a part of one row. `out` may be the
 * target itself: where ReadRow writes an element before it has read that of an operand, Self says
 * with NeedsBuffer(target) whether the target is this operand.
 */
template <typename Self, int N, typename DType>
struct MakeTensorExp : public Exp<Self, DType> {
  static constexpr int kDim = N;
  using Tree = loop::Leaf<DType>;

  Shape<N> shape_;

  Shape<N> Extent() const { return shape_; }
  void Bind(loop::Input** next) const {
    *(*next)++ = {&this->self(), sizeof(DType),
                  [](const void* data, size_t begin, size_t count, void* buffer) -> const void* {
                    static_cast<const Self*>(data)->Read(begin, count, static_cast<DType*>(buffer));
                    return buffer;
                  }};
  }
  /*! \brief Computes all elements right where they belong, without a buffer in between. */
  void Store(DType* out) const {
    loop::InParallel(shape_.Size(), [&](size_t i, size_t end) {
      for (; i < end; i += loop::kChunk) Read(i, std::min(loop::kChunk, end - i), out + i);
    });
  }
  bool NeedsBuffer(const DType* out) const { return false; }

 private:
  void Read(size_t begin, size_t count, DType* out) const {
    ForEachRow(begin, count, shape_[N - 1], [&](size_t row, size_t column, size_t n) {
      this->self().ReadRow(row, column, n, out);
      out += n;
    });
  }
};

/*! \brief A number, or an expression as it is. */
template <typename DType, typename E>
const E& Operand(const Exp<E, DType>& exp) {
  return exp.self();
}
template <typename DType, typename T, typename = std::enable_if_t<std::is_convertible_v<T, DType>>>
ScalarExp<DType> Operand(const T& value) {
  return ScalarExp<DType>(value);
}

template <typename T>
struct Same {
  using type = T;
};
/*! \brief A parameter that takes its type from the other operand, so that `tensor * 2` works. */
template <typename DType>
using Number = const typename Same<DType>::type&;

/*! \brief Applies a functor with a static `Map` to each element: `out = F<op::square>(in)`. */
template <typename OP, typename E, typename DType>
UnaryMapExp<OP, E, DType> F(const Exp<E, DType>& exp) {
  return UnaryMapExp<OP, E, DType>(exp.self());
}
template <typename OP, typename L, typename R, typename DType>
BinaryMapExp<OP, L, R, DType> F(const Exp<L, DType>& lhs, const Exp<R, DType>& rhs) {
  return {lhs.self(), rhs.self()};
}
template <typename OP, typename L, typename DType>
BinaryMapExp<OP, L, ScalarExp<DType>, DType> F(const Exp<L, DType>& lhs, Number<DType> rhs) {
  return {lhs.self(), ScalarExp<DType>(rhs)};
}
template <typename OP, typename R, typename DType>
BinaryMapExp<OP, ScalarExp<DType>, R, DType> F(Number<DType> lhs, const Exp<R, DType>& rhs) {
  return {ScalarExp<DType>(lhs), rhs.self()};
}

#define VEXIL_DEFINE_OPERATOR(symbol, functor)                               \
  template <typename L, typename R, typename DType>                          \
  auto operator symbol(const Exp<L, DType>& lhs, const Exp<R, DType>& rhs) { \
    return F<functor>(lhs, rhs);                                             \
  }                                                                          \
  template <typename L, typename DType>                                      \
  auto operator symbol(const Exp<L, DType>& lhs, Number<DType> rhs) {        \
    return F<functor>(lhs, rhs);                                             \
  }                                                                          \
  template <typename R, typename DType>                                      \
  auto operator symbol(Number<DType> lhs, const Exp<R, DType>& rhs) {        \
    return F<functor>(lhs, rhs);                                             \
  }
VEXIL_DEFINE_OPERATOR(+, op::plus)
VEXIL_DEFINE_OPERATOR(-, op::minus)
VEXIL_DEFINE_OPERATOR(*, op::mul)
VEXIL_DEFINE_OPERATOR(/, op::div)
#undef VEXIL_DEFINE_OPERATOR

/*! \brief Converts each element to the type To. */
template <typename To, typename E, typename DType>
TypecastExp<To, E> typecast(const Exp<E, DType>& exp) {
  return TypecastExp<To, E>(exp.self());
}

}  // namespace expr

template <typename Device, int N, typename DType>
void Tensor<Device, N, DType>::Bind(loop::Input** next) const {
  if (N == 1 || CheckContiguous()) {
    *(*next)++ = loop::MakeInput(dptr_);
    return;
  }
  *(*next)++ = {this, sizeof(DType),
                [](const void* data, size_t begin, size_t count, void* buffer) -> const void* {
                  const Tensor& self = *static_cast<const Tensor*>(data);
                  DType* out = static_cast<DType*>(buffer);
                  expr::ForEachRow(begin, count, self.shape_[N - 1],
                                   [&](size_t row, size_t column, size_t n) {
                                     std::memcpy(out, &self.At(row, column), n * sizeof(DType));
                                     out += n;
                                   });
                  return buffer;
                }};
}

/*! \brief The output of a loop into a tensor. */
template <typename Saver, int N, typename DType>
loop::Output MakeOutput(const TRValue<Tensor<cpu, N, DType>, cpu, N, DType>& target) {
  const Tensor<cpu, N, DType>& self = target.self();
  if (N == 1 || self.CheckContiguous()) return loop::MakeOutput<Saver>(self.dptr_);
  return {const_cast<Tensor<cpu, N, DType>*>(&self), sizeof(DType),
          [](void* data, size_t begin, size_t count, const void* values) {
            const auto& self = *static_cast<const Tensor<cpu, N, DType>*>(data);
            const DType* value = static_cast<const DType*>(values);
            expr::ForEachRow(begin, count, self.shape_[N - 1],
                             [&](size_t row, size_t column, size_t n) {
                               DType* const out = &self.At(row, column);
                               VEXIL_INDEPENDENT
                               for (size_t i = 0; i < n; ++i) Saver::Apply(out[i], value[i]);
                               value += n;
                             });
          }};
}

namespace expr {

/*! \brief Refuses to assign values of one extent to a target of another. */
template <int N>
void CheckAssignment(const Shape<N>& eshape, const Shape<N>& dshape) {
  CHECK(SameExtent(eshape, dshape))
      << "Assignment: Shape of Tensors are not consistent with target, eshape: " << eshape
      << " dshape:" << dshape;
}

template <int N, typename DType>
struct ViewExp;

template <typename E>
constexpr bool kIsView = false;
template <int N, typename DType>
constexpr bool kIsView<ViewExp<N, DType>> = true;

/*! \brief Whether the elements of an expression lie in memory, with nothing left to compute. */
template <typename E>
constexpr bool kIsStored = kIsView<E>;
template <int N, typename DType>
constexpr bool kIsStored<Tensor<cpu, N, DType>> = true;
template <typename DType>
constexpr bool kIsStored<ScalarExp<DType>> = true;

}  // namespace expr

template <typename Saver, typename Self, int N, typename DType, typename Value>
void MapExp(const TRValue<Self, cpu, N, DType>* target, const Value& value) {
  const auto& exp = expr::Operand<DType>(value);
  using E = std::decay_t<decltype(exp)>;
  static_assert(E::kDim == N || E::kDim == 0,
                "the expression has other dimensions than its target");
  const Shape<N> dshape = target->self().Extent();
  if constexpr (E::kDim != 0) expr::CheckAssignment(exp.Extent(), dshape);
  if constexpr (expr::kIsView<E> || (expr::kIsView<Self> && expr::kIsStored<E>)) {
    CopyView(Saver(), View(target->self()), exp);  // in view.h
  } else {
    loop::Input inputs[E::Tree::kLeaves];
    loop::Input* next = inputs;
    exp.Bind(&next);
    const loop::Output output = MakeOutput<Saver>(*target);
    if constexpr (std::is_base_of_v<expr::MakeTensorExp<E, N, DType>, E>) {
      DType* const out = static_cast<DType*>(output.data);
      if (output.write == nullptr && !exp.NeedsBuffer(out)) return exp.Store(out);
    }
    loop::Run({loop::RunKernel<typename E::Tree, DType>, output, inputs, E::Tree::kLeaves},
              dshape.Size());
  }
}

}  // namespace vexil
