/*! \file tensor.h
 *  \brief Typed views of memory with a fixed number of dimensions, and memory for them. */
#pragma once

#include <kestro/parallel.h>
#include <vexil/functor.h>
#include <vexil/shape.h>

#include <cstdlib>
#include <cstring>

namespace vexil {

/*! \brief The stream of an operation. The CPU has no state to keep in it. */
template <typename Device>
struct Stream {};

namespace loop {
struct Input;
template <typename T>
struct Leaf;
}  // namespace loop

namespace expr {

/*! \brief The base of everything that can stand on the right of an assignment. */
template <typename Self, typename DType>
struct Exp {
  const Self& self() const { return *static_cast<const Self*>(this); }
};

}  // namespace expr

template <typename Self, typename Device, int N, typename DType>
struct TRValue;

/*!
 * \brief Evaluates an expression, or a number, into each element of a tensor or slice.
 *
 * `Saver` is one of vexil::sv. Defined in vexil/expression.h.
 */
template <typename Saver, typename Self, int N, typename DType, typename Value>
void MapExp(const TRValue<Self, cpu, N, DType>* target, const Value& value);

/*! \brief The base of what expressions and numbers can be assigned to. */
template <typename Self, typename Device, int N, typename DType>
struct TRValue : public expr::Exp<Self, DType> {
  template <typename Value>
  void operator=(const Value& value) const {
    MapExp<sv::saveto>(this, value);
  }
  template <typename Value>
  void operator+=(const Value& value) const {
    MapExp<sv::plusto>(this, value);
  }
  template <typename Value>
  void operator-=(const Value& value) const {
    MapExp<sv::minusto>(this, value);
  }
  template <typename Value>
  void operator*=(const Value& value) const {
    MapExp<sv::multo>(this, value);
  }
  template <typename Value>
  void operator/=(const Value& value) const {
    MapExp<sv::divto>(this, value);
  }
};

/*!
 * \brief A view of an N-dimensional array that somebody else owns.
 *
 * Copying a tensor copies the view, not the elements. So does assigning one of its own type to a
 * named tensor, while `a[0] = b[0]` writes elements, as all other assignments do.
 */
template <typename Device, int N, typename DType = default_real_t>
struct Tensor : public TRValue<Tensor<Device, N, DType>, Device, N, DType> {
  DType* dptr_ = nullptr;
  Shape<N> shape_ = {};
  /*! \brief Elements from the start of one row (a run of the last dimension) to the next. */
  index_t stride_ = 0;
  Stream<Device>* stream_ = nullptr;

  static constexpr int kDim = N;
  using Tree = loop::Leaf<DType>;

  Tensor() = default;
  Tensor(DType* dptr, const Shape<N>& shape, Stream<Device>* stream = nullptr)
      : Tensor(dptr, shape, shape[N - 1], stream) {}
  Tensor(DType* dptr, const Shape<N>& shape, index_t stride, Stream<Device>* stream)
      : dptr_(dptr), shape_(shape), stride_(stride), stream_(stream) {}
  Tensor(const Tensor&) = default;
  Tensor& operator=(const Tensor&) & = default;
  void operator=(const Tensor& other) && { MapExp<sv::saveto>(this, other); }
  using TRValue<Tensor, Device, N, DType>::operator=;

  index_t size(int i) const { return shape_[i]; }
  bool CheckContiguous() const { return shape_[N - 1] == stride_; }
  Tensor<Device, 2, DType> FlatTo2D() const { return {dptr_, shape_.FlatTo2D(), stride_, stream_}; }

  /*! \brief The i-th part along the first dimension; an element if there is only one. */
  decltype(auto) operator[](size_t i) const {
    if constexpr (N == 1) {
      return (dptr_[i]);
    } else {
      return Tensor<Device, N - 1, DType>(dptr_ + i * shape_.ProdShape(1, N - 1) * stride_,
                                          shape_.TailShape(), stride_, stream_);
    }
  }

  /*! \brief An element by its row, a run of the last dimension, and its column. */
  DType& At(size_t row, size_t column) const { return dptr_[row * stride_ + column]; }

  // As an expression: its extent, and the array that a loop reads.
  Shape<N> Extent() const { return shape_; }
  void Bind(loop::Input** next) const;
};

namespace packet {

/*! \brief Memory for `lines` lines that all start on a 16-byte boundary; release it with free. */
inline void* AlignedMallocPitch(size_t* pitch, size_t line_bytes, size_t lines) {
  *pitch = (line_bytes + 15) & ~size_t{15};
  void* block = nullptr;
  const int ret = posix_memalign(&block, 16, *pitch * lines);
  CHECK_EQ(ret, 0) << "AlignedMallocPitch failed";
  if (block == nullptr) LOG(FATAL) << "AlignedMallocPitch failed";
  return block;
}

}  // namespace packet

/*! \brief Gives a tensor whose shape is set a block of its own, with padded rows if asked for. */
template <int N, typename DType>
void AllocTensorSpace(Tensor<cpu, N, DType>* tensor, bool pad) {
  const size_t rows = tensor->shape_.ProdShape(0, N - 1);
  const index_t columns = tensor->shape_[N - 1];
  size_t pitch;
  void* block = pad ? packet::AlignedMallocPitch(&pitch, columns * sizeof(DType), rows)
                    : packet::AlignedMallocPitch(&pitch, rows * columns * sizeof(DType), 1);
  tensor->stride_ = pad ? ToDimension(pitch / sizeof(DType)) : columns;
  tensor->dptr_ = static_cast<DType*>(block);
}

/*! \brief Releases what AllocTensorSpace gave. */
template <int N, typename DType>
void FreeTensorSpace(Tensor<cpu, N, DType>* tensor) {
  std::free(tensor->dptr_);
  tensor->dptr_ = nullptr;
}

/*! \brief A tensor that owns its memory. Its block only grows. */
template <typename Device, int N, typename DType = default_real_t>
class TensorContainer : public Tensor<Device, N, DType> {
 public:
  explicit TensorContainer(bool pad = true) : pad_(pad) {}
  TensorContainer(const TensorContainer&) = delete;
  TensorContainer& operator=(const TensorContainer&) = delete;
  using Tensor<Device, N, DType>::operator=;
  ~TensorContainer() { FreeTensorSpace(&data_); }

  /*! \brief Takes a new shape. What the elements hold afterwards is undefined. */
  void Resize(const Shape<N>& shape) {
    const Shape<2> flat = shape.FlatTo2D();
    if (data_.stride_ < flat[1] || data_.shape_[0] < flat[0]) {
      FreeTensorSpace(&data_);
      this->dptr_ = nullptr;
      this->shape_ = {};
      this->stride_ = 0;
      data_ = Tensor<Device, 2, DType>();
      Tensor<Device, 2, DType> block(nullptr, flat);
      AllocTensorSpace(&block, pad_);
      data_ = block;
      this->dptr_ = data_.dptr_;
    }
    this->shape_ = shape;
    this->stride_ = pad_ ? data_.stride_ : flat[1];
  }

 private:
  bool pad_;
  /*! \brief The whole block. */
  Tensor<Device, 2, DType> data_;
};

/*! \brief Copies the elements of a tensor into another one of the same shape and type. */
template <int N, typename DType>
void Copy(const Tensor<cpu, N, DType>& _dst, const Tensor<cpu, N, DType>& _src,
          Stream<cpu>* = nullptr) {
  CHECK_EQ(_dst.shape_, _src.shape_)
      << "Copy:shape mismatch:" << _dst.shape_ << " vs " << _src.shape_;
  constexpr size_t kGrain = 65536 / sizeof(DType);
  if (_dst.CheckContiguous() && _src.CheckContiguous()) {
    kestro::ParallelForMeasured(_dst.shape_.Size(), kGrain, [&](size_t begin, size_t end) {
      std::memcpy(_dst.dptr_ + begin, _src.dptr_ + begin, (end - begin) * sizeof(DType));
    });
    return;
  }
  const size_t columns = _dst.shape_[N - 1];
  kestro::ParallelForMeasured(
      _dst.shape_.ProdShape(0, N - 1), kGrain / (columns + 1) + 1, [&](size_t begin, size_t end) {
        for (size_t row = begin; row < end; ++row) {
          std::memcpy(_dst.dptr_ + row * _dst.stride_, _src.dptr_ + row * _src.stride_,
                      columns * sizeof(DType));
        }
      });
}

}  // namespace vexil
