/*!
 * \file view.h
 * \brief Tensors under another shape: sliced, transposed, mirrored, repeated, reshaped.
 *
 * A view reads the memory of its operand, or of a copy if the operand is computed. Assigning to a
 * view of a tensor writes the tensor.
 */
#pragma once

#include <vexil/copy.h>
#include <vexil/expression.h>
#include <vexil/strided.h>

#include <memory>

namespace vexil {
namespace expr {

/*! \brief The elements of a tensor, or some of them, with a step of their own along each dimension.
 */
template <int N, typename DType>
struct ViewExp : public TRValue<ViewExp<N, DType>, cpu, N, DType> {
  static constexpr int kDim = N;
  using Tree = loop::Leaf<DType>;

  DType* dptr_ = nullptr;
  Shape<N> shape_ = {};
  ptrdiff_t step_[N] = {};
  /*! \brief Holds a computed operand. */
  std::shared_ptr<DType[]> owned_;

  ViewExp() = default;
  explicit ViewExp(const Tensor<cpu, N, DType>& tensor)
      : dptr_(tensor.dptr_), shape_(tensor.shape_) {
    step_[N - 1] = 1;
    for (int i = N - 2; i >= 0; --i) {
      step_[i] = i == N - 2 ? tensor.stride_ : step_[i + 1] * static_cast<ptrdiff_t>(shape_[i + 1]);
    }
  }
  /*! \brief A view of no elements yet, of which the first is `first`. */
  ViewExp(DType* first, const std::shared_ptr<DType[]>& owned) : dptr_(first), owned_(owned) {}
  ViewExp(const ViewExp&) = default;
  using TRValue<ViewExp, cpu, N, DType>::operator=;
  ViewExp& operator=(const ViewExp&) & = default;
  void operator=(const ViewExp& other) && { MapExp<sv::saveto>(this, other); }

  const DType& operator[](size_t i) const {
    static_assert(N == 1, "only a vector is read element by element");
    return dptr_[static_cast<ptrdiff_t>(i) * step_[0]];
  }

  Shape<N> Extent() const { return shape_; }
  void Bind(loop::Input** next) const { *(*next)++ = loop::MakeInput(Elements()); }

  /*! \brief The first element of a row, a run of the last dimension. */
  const DType* Row(size_t row) const {
    const DType* first = dptr_;
    for (int i = N - 2; i > 0; --i) {
      first += static_cast<ptrdiff_t>(row % shape_[i]) * step_[i];
      row /= shape_[i];
    }
    return N == 1 ? first : first + static_cast<ptrdiff_t>(row) * step_[0];
  }
  /*! \brief The positions of the elements; they stay with the view until it is asked again. */
  const Strided<DType>& Elements() const {
    elements_ = {dptr_, {}};
    for (int i = N - 1; i >= 0; --i) elements_.positions.Add(shape_[i], step_[i]);
    return elements_;
  }

 private:
  mutable Strided<DType> elements_;
};

/*! \brief An operand as a view: a tensor or a view itself, anything else after evaluation. */
template <int N, typename DType>
ViewExp<N, DType> View(const Tensor<cpu, N, DType>& tensor) {
  return ViewExp<N, DType>(tensor);
}
template <int N, typename DType>
ViewExp<N, DType> View(const ViewExp<N, DType>& view) {
  return view;
}
template <typename E, typename DType>
ViewExp<E::kDim, DType> View(const Exp<E, DType>& exp) {
  const Shape<E::kDim> shape = exp.self().Extent();
  std::shared_ptr<DType[]> memory(new DType[shape.Size()]);
  const Tensor<cpu, E::kDim, DType> tensor(memory.get(), shape);
  tensor = exp.self();
  ViewExp<E::kDim, DType> view(tensor);
  view.owned_ = std::move(memory);
  return view;
}

/*! \brief Assigns a view, a tensor or a number to a view of its shape, from memory to memory. */
template <typename Saver, int N, typename DType>
void CopyView(Saver, const ViewExp<N, DType>& to, const ViewExp<N, DType>& from) {
  constexpr bool add = std::is_same_v<Saver, sv::plusto>;
  if constexpr (add || std::is_same_v<Saver, sv::saveto>) {
    const Positions& target = to.Elements().positions;
    const bool contiguous = target.dims == 1 && target.step[0] == 1;
    if (contiguous && CopyInTiles(add, to.dptr_, from.Elements())) return;
  }
  Route route;
  for (int i = N - 1; i >= 0; --i) route.Add(to.shape_[i], to.step_[i], from.step_[i]);
  route.Copy<Saver>(to.dptr_, from.dptr_);
}
template <typename Saver, int N, typename DType>
void CopyView(Saver saver, const ViewExp<N, DType>& to, const Tensor<cpu, N, DType>& from) {
  CopyView(saver, to, View(from));
}
template <typename Saver, int N, typename DType>
void CopyView(Saver saver, const ViewExp<N, DType>& to, ScalarExp<DType> number) {
  ViewExp<N, DType> everywhere(&number.scalar_, nullptr);
  everywhere.shape_ = to.shape_;
  CopyView(saver, to, everywhere);
}

/*! \brief A tensor with its dimensions in another order: axis i is axis axes[i] of the operand. */
template <typename E, typename DType>
auto transpose(const Exp<E, DType>& exp, const Shape<E::kDim>& axes) {
  const auto source = View(exp.self());
  auto result = source;
  for (int i = 0; i < E::kDim; ++i) {
    result.shape_[i] = source.shape_[axes[i]];
    result.step_[i] = source.step_[axes[i]];
  }
  return result;
}
template <typename E, typename DType>
auto transposed(const Exp<E, DType>& exp) {
  return transpose(exp, Shape2(1, 0));
}
/*! \brief Exchanges two dimensions. */
template <int a1, int a2, typename E, typename DType>
auto swapaxis(const Exp<E, DType>& exp) {
  auto result = View(exp.self());
  std::swap(result.shape_[a1], result.shape_[a2]);
  std::swap(result.step_[a1], result.step_[a2]);
  return result;
}

/*! \brief The elements from `begin` up to, not including, `end` along each dimension. */
template <typename E, typename DType>
auto slice(const Exp<E, DType>& exp, const Shape<E::kDim>& begin, const Shape<E::kDim>& end) {
  auto result = View(exp.self());
  for (int i = 0; i < E::kDim; ++i) {
    CHECK(begin[i] <= end[i] && end[i] <= result.shape_[i]) << "The slice went out of range";
    result.dptr_ += static_cast<ptrdiff_t>(begin[i]) * result.step_[i];
    result.shape_[i] = end[i] - begin[i];
  }
  return result;
}
/*! \brief The elements from `begin` up to, not including, `end` along one dimension. */
template <int dimslice, typename E, typename DType>
auto slice(const Exp<E, DType>& exp, index_t begin, index_t end) {
  auto result = View(exp.self());
  index_t& size = result.shape_[dimslice];
  CHECK(begin < size && begin <= end && end <= size) << "The slice went out of range";
  result.dptr_ += static_cast<ptrdiff_t>(begin) * result.step_[dimslice];
  size = end - begin;
  return result;
}

/*! \brief The same elements from the last column to the first. */
template <typename E, typename DType>
auto mirror(const Exp<E, DType>& exp) {
  auto result = View(exp.self());
  constexpr int last = E::kDim - 1;
  if (result.shape_[last] > 0) result.dptr_ += (result.shape_[last] - 1) * result.step_[last];
  result.step_[last] = -result.step_[last];
  return result;
}

/*! \brief A part of each image, which the last two dimensions are, from a given row and column. */
template <typename E, typename DType>
auto crop(const Exp<E, DType>& exp, const Shape<2>& cshape, index_t start_height,
          index_t start_width) {
  auto result = View(exp.self());
  constexpr int height = E::kDim - 2, width = E::kDim - 1;
  CHECK_GE(result.shape_[height], uint64_t{cshape[0]} + start_height)
      << "CroppingExp: height requirement not met";
  CHECK_GE(result.shape_[width], uint64_t{cshape[1]} + start_width)
      << "CroppingExp: width requirement not met";
  result.dptr_ += static_cast<ptrdiff_t>(start_height) * result.step_[height] +
                  static_cast<ptrdiff_t>(start_width) * result.step_[width];
  result.shape_[height] = cshape[0];
  result.shape_[width] = cshape[1];
  return result;
}
/*! \brief The middle of each image. */
template <typename E, typename DType>
auto crop(const Exp<E, DType>& exp, const Shape<2>& cshape) {
  const Shape<E::kDim> shape = exp.self().Extent();
  const index_t height = shape[E::kDim - 2], width = shape[E::kDim - 1];
  CHECK_GE(height, cshape[0]) << "CroppingExp: height requirement not met";
  CHECK_GE(width, cshape[1]) << "CroppingExp: width requirement not met";
  return crop(exp, cshape, (height - cshape[0]) / 2, (width - cshape[1]) / 2);
}

/*! \brief One-dimensional values along dimension `dimcast` of a shape, repeated along the others.
 */
template <int dimcast, typename E, typename DType, int N>
ViewExp<N, DType> broadcast(const Exp<E, DType>& src, const Shape<N>& shape) {
  static_assert(E::kDim == 1, "the source has one dimension");
  const auto source = View(src.self());
  CHECK_EQ(source.shape_[0], shape[dimcast]) << "broadcast, shape mismatch";
  ViewExp<N, DType> result(source.dptr_, source.owned_);
  result.shape_ = shape;
  result.step_[dimcast] = source.step_[0];
  return result;
}
/*! \brief One value everywhere. */
template <typename E, typename DType, int N>
ViewExp<N, DType> broadcast_scalar(const Exp<E, DType>& src, const Shape<N>& shape) {
  static_assert(E::kDim == 1, "the source has one dimension");
  const auto source = View(src.self());
  CHECK_EQ(source.shape_[0], 1U) << "broadcast_scalar, source need to be scalar expression";
  ViewExp<N, DType> result(source.dptr_, source.owned_);
  result.shape_ = shape;
  return result;
}
/*!
 * \brief Repeats the dimensions that have size 1 up to a target shape.
 *
 * The target has ndim() and operator[], as the shapes of operators do.
 */
template <typename E, typename DType, typename Target>
auto broadcast_to(const Exp<E, DType>& src, const Target& target_shape) {
  auto result = View(src.self());
  const Shape<E::kDim> src_shape = result.shape_;
  CHECK_EQ(target_shape.ndim(), E::kDim);
  for (int i = 0; i < E::kDim; ++i) {
    if (src_shape[i] == target_shape[i]) continue;
    CHECK_EQ(src_shape[i], 1U) << "broadcasting axis must have size 1, received shape=" << src_shape
                               << " target_shape=" << target_shape;
    result.shape_[i] = target_shape[i];
    result.step_[i] = 0;
  }
  return result;
}
/*! \brief Repeats dimensions of size 1: `axes` lists them in order, `sizes` how often. */
template <typename E, typename DType, typename List>
auto broadcast_multi_axes(const Exp<E, DType>& src, const List& axes, const List& sizes) {
  constexpr size_t dimsrc = E::kDim;
  const size_t count = axes.ndim();
  CHECK(axes.ndim() == sizes.ndim()) << "ndim of axes and sizes must be equal.";
  CHECK(count <= dimsrc) << "Number of broadcasting axes must be smaller thanthe source ndim, "
                         << "number of axes=" << count << " dimsrc=" << dimsrc;
  auto result = View(src.self());
  for (size_t i = 0; i < count; ++i) {
    CHECK(dimsrc > axes[i])
        << "broadcast axis (keepdim) out of bound, all axes must be between 0 and" << dimsrc - 1
        << ", given axes[" << i << "] = " << axes[i] << ".";
    index_t& size = result.shape_[axes[i]];
    CHECK_EQ(size, 1U) << "Size of the dimension of the broadcasting axis must be 1, src_shape["
                       << axes[i] << "]=" << size << ".";
    CHECK(i + 1 == count || axes[i] < axes[i + 1]) << "The given axes must be in increasing order.";
    size = sizes[i];
    result.step_[axes[i]] = 0;
  }
  return result;
}
/*! \brief Repeats everything `size` times along a new dimension after `axis`; -1 puts it first. */
template <typename E, typename DType>
auto broadcast_with_axis(const Exp<E, DType>& src, int axis, index_t size) {
  constexpr int dimsrc = E::kDim;
  CHECK(dimsrc > axis && axis >= -1)
      << "broadcast axis (no keepdim) out of bound, axis must be between -1 and" << dimsrc - 1
      << ", given=" << axis << ".";
  const auto source = View(src.self());
  ViewExp<dimsrc + 1, DType> result(source.dptr_, source.owned_);
  for (int i = 0; i <= dimsrc; ++i) {
    if (i == axis + 1) {
      result.shape_[i] = size;
    } else {
      result.shape_[i] = source.shape_[i - (i > axis)];
      result.step_[i] = source.step_[i - (i > axis)];
    }
  }
  return result;
}
/*! \brief Repeats everything `size` times along a dimension that has size 1. */
template <typename E, typename DType>
auto broadcast_keepdim(const Exp<E, DType>& src, int axis, index_t size) {
  constexpr int dimdst = E::kDim;
  CHECK(dimdst > axis && axis >= 0)
      << "broadcast axis (keepdim) out of bound, axis must be between 0 and" << dimdst - 1
      << ", given=" << axis << ".";
  auto result = View(src.self());
  const Shape<dimdst> src_shape = result.shape_;
  CHECK_EQ(src_shape[axis], 1) << "Size of the dimension of the broadcasting axis must be 1 when "
                               << "keepdim is on, src_shape[" << axis << "]=" << src_shape[axis]
                               << ".";
  result.shape_[axis] = size;
  result.step_[axis] = 0;
  return result;
}

/*! \brief The same elements, row by row, in another shape. */
template <typename E, int N, typename DType>
struct ReshapeExp : public Exp<ReshapeExp<E, N, DType>, DType> {
  static constexpr int kDim = N;
  using Tree = typename E::Tree;

  E src_;
  Shape<N> shape_;

  ReshapeExp(const E& src, const Shape<N>& shape) : src_(src), shape_(shape) {}
  Shape<N> Extent() const { return shape_; }
  void Bind(loop::Input** next) const { src_.Bind(next); }
};
template <typename E, typename DType, int N>
ReshapeExp<E, N, DType> reshape(const Exp<E, DType>& exp, const Shape<N>& shape) {
  const Shape<E::kDim> ishape = exp.self().Extent();
  CHECK_EQ(ishape.Size(), shape.Size()) << "reshape size must match";
  return {exp.self(), shape};
}
template <int from, int N, typename DType>
ViewExp<N, DType> View(const ReshapeExp<Tensor<cpu, from, DType>, N, DType>& exp) {
  if (exp.src_.CheckContiguous()) return View(Tensor<cpu, N, DType>(exp.src_.dptr_, exp.shape_));
  return View<ReshapeExp<Tensor<cpu, from, DType>, N, DType>, DType>(exp);
}

}  // namespace expr

/*! \brief The memory of a tensor without gaps as a tensor of another shape. */
template <int from, int N, typename DType>
Tensor<cpu, N, DType> inplace_reshape(const Tensor<cpu, from, DType>& src, const Shape<N>& shape) {
  CHECK(src.CheckContiguous());
  return {src.dptr_, shape, src.stream_};
}

/*! \brief The output of a loop into a view. */
template <typename Saver, int N, typename DType>
loop::Output MakeOutput(const TRValue<expr::ViewExp<N, DType>, cpu, N, DType>& target) {
  const Strided<DType>& elements = target.self().Elements();
  if (elements.positions.dims == 1 && elements.positions.step[0] == 1) {
    return loop::MakeOutput<Saver>(target.self().dptr_);
  }
  return {const_cast<Strided<DType>*>(&elements), sizeof(DType),
          [](void* data, size_t begin, size_t count, const void* values) {
            const DType* value = static_cast<const DType*>(values);
            static_cast<const Strided<DType>*>(data)->ForEachRun(
                begin, count, [&](const DType* run, ptrdiff_t step, size_t n) {
                  DType* const out = const_cast<DType*>(run);
                  if (step == 1) {
                    VEXIL_INDEPENDENT
                    for (size_t i = 0; i < n; ++i) Saver::Apply(out[i], value[i]);
                  } else {
                    for (size_t i = 0; i < n; ++i) {
                      Saver::Apply(out[static_cast<ptrdiff_t>(i) * step], value[i]);
                    }
                  }
                  value += n;
                });
          }};
}

}  // namespace vexil
