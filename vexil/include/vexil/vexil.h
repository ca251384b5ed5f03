/*!
 * \file vexil.h
 * \brief Tensors, and the loops in which every kernel is written.
 *
 * A computation on elements is a functor: a type with a static `Map`. It may return `auto`; what it
 * returns is converted to the element type of the result (NaN becomes -2^31 in an int32, for
 * example).
 *
 *     struct Sigmoid {
 *       template <typename T>
 *       static auto Map(T x) { return 1 / (1 + vexil::math::exp(-vexil::Real<T>(x))); }
 *     };
 *
 * `vexil::math` has the elementary functions in a form of which loops compute whole vectors. They
 * take any element type and answer in `Real<T>`: double for double and int32, float for the others.
 *
 * Pointers to arrays of any length, one functor, store or add:
 *
 *     vexil::Map<Sigmoid>(add, size, out, in);           // out[i] = or += Sigmoid::Map(in[i])
 *     vexil::Map<vexil::op::plus>(false, size, out, in, 2.0f);   // numbers stand for arrays
 *
 * Shapes that differ. `large` and `small` have ndim(), operator[] and operator<<; `small` has as
 * many dimensions, and size 1 where it is repeated or summed:
 *
 *     vexil::Map<vexil::op::mul>(false, size, out, vexil::Broadcast(lhs, small, large), rhs);
 *     vexil::Reduce<vexil::red::sum>(add, small, out, large, in);
 *     vexil::Reduce<vexil::red::sum, Product>(add, small, lhs_grad, large, out_grad, rhs);
 *
 * Tensors, in the syntax of arithmetic. Nothing is computed before the assignment, which makes one
 * pass over the elements without intermediate arrays:
 *
 *     using namespace vexil::expr;
 *     vexil::Tensor<vexil::cpu, 2, float> out(data, vexil::Shape2(rows, columns));
 *     out = F<Sigmoid>(a) * b + 1;
 *     out += typecast<float>(c);
 *     vexil::MapReduceKeepLowest<vexil::sv::saveto, vexil::red::sum>(&column_sums, a * b);
 *
 * Tensors can be sliced, transposed, repeated and so on in between (view.h), images padded, cut
 * into patches and pooled (image.h), rows looked up (index.h):
 *
 *     slice<1>(out, 0, 3) = transpose(a, axes) + broadcast<1>(bias, shape);
 *
 * `out = a` with two named tensors of one type makes `out` another name for `a`;
 * `vexil::Copy(out, a)` copies elements. A result may overwrite one of its operands, element for
 * element.
 *
 * What is not one element after another runs through the kernel launcher, index by index:
 *
 *     struct Gather {
 *       static void Map(size_t i, float* out, const float* in, const int* index) { ... }
 *     };
 *     vexil::Kernel<Gather, vexil::cpu>::Launch(stream, count, out, in, index);
 *
 * Which to take? Both run in the same loops, equally fast. An operator that serves any number of
 * dimensions takes Map and Reduce. One whose arrays have a fixed number of them, and that slices,
 * pads or rearranges, takes expressions. Only what neither can say gets a loop of its own. A source
 * includes the headers that it uses, not this one.
 *
 * Matrix products are in blas.h, on tensors in dot.h; random numbers in random.h.
 *
 * A run-time element type becomes a template argument with `vexil::TypeFlagSwitch`.
 *
 * All of this uses as many threads as the work is worth, gives the same bits for any number of
 * them, and may be called from any thread.
 */
#pragma once

#include <vexil/dot.h>
#include <vexil/expression.h>
#include <vexil/image.h>
#include <vexil/index.h>
#include <vexil/map.h>
#include <vexil/math.h>
#include <vexil/random.h>
#include <vexil/range.h>
#include <vexil/reduce.h>
#include <vexil/score.h>
#include <vexil/softmax.h>
#include <vexil/view.h>
