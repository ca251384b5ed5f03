/*! \file map.h
 *  \brief Loops over plain arrays: one functor for each element, or for each index. */
#pragma once

#include <vexil/strided.h>
#include <vexil/tensor.h>

#include <tuple>

namespace vexil {

namespace loop {

// An operand of Map is an array, a number, or an array read in another order.
template <typename T>
struct Operand {
  using type = T;
  static Input Make(const T& value) { return MakeConstant(value); }
};
template <typename T>
struct Operand<Strided<T>> {
  using type = T;
  static Input Make(const Strided<T>& strided) { return MakeInput(strided); }
};
template <typename T>
struct Operand<T*> {
  using type = std::remove_const_t<T>;
  static Input Make(const T* data) { return MakeInput(data); }
};

}  // namespace loop

/*!
 * \brief out[i] = OP::Map(in[i]...) for the `size` elements of plain arrays; with `add`, out[i] +=.
 *
 * An input is a pointer to an array, which may be `out` itself, or a number. They may differ in
 * type; what the functor returns is converted to the type of `out`.
 */
template <typename OP, typename T, typename... In>
void Map(bool add, size_t size, T* out, In... in) {
  if constexpr (std::is_same_v<OP, op::identity> &&
                std::is_same_v<std::tuple<In...>, std::tuple<Strided<T>>>) {
    if (CopyInTiles(add, out, in...)) return;
    if (!add) {
      return loop::InParallel(size,
                              [&](size_t i, size_t end) { (in.Read(i, end - i, out + i), ...); });
    }
  }
  using Tree = loop::Call<OP, T, loop::Leaf<typename loop::Operand<In>::type>...>;
  const loop::Input inputs[] = {loop::Operand<In>::Make(in)...};
  loop::Run({loop::RunKernel<Tree, T>, loop::MakeOutput(add, out), inputs, Tree::kLeaves}, size);
}

/*!
 * \brief Runs OP::Map(i, args...) for the indices from 0 to count - 1, in any order.
 *
 * For kernels that are not one element after another. Each index writes only what belongs to it.
 */
template <typename OP, typename Device>
struct Kernel {
  template <typename... Args>
  static void Launch(Stream<Device>* stream, int64_t count, Args... args) {
    if (count <= 0) return;
    kestro::ParallelForMeasured(count, 1, [&](size_t begin, size_t end) {
      VEXIL_INDEPENDENT
      for (size_t i = begin; i < end; ++i) OP::Map(i, args...);
    });
  }
};

}  // namespace vexil
