/*! \file tensor_blob.h
 *  \brief TBlob, the untyped view of memory that every kernel receives. */
#pragma once

#include <kestro/logging.h>
#include <vexil/tensor.h>
#include <zorbel/tuple.h>

#include <cstdint>
#include <vector>

namespace quorvel {

using zorbel::TShape;
using Shapes = std::vector<TShape>;

/*!
 * \brief Where an array's elements lie, how they are laid out and what they are; owns nothing.
 *
 * Kernels turn it into a typed vexil::Tensor through the accessors below, each of which first
 * checks that the element type (and the device) asked for is the one that the blob records.
 */
class TBlob {
 public:
  void* dptr_ = nullptr;
  TShape shape_;
  /*! \brief Elements from one row of the last dimension to the next. */
  uint32_t stride_ = 1;
  int dev_mask_ = vexil::cpu::kDevMask;
  int type_flag_ = vexil::default_type_flag;

  TBlob() = default;
  TBlob(void* dptr, const TShape& shape, int dev_mask, int type_flag)
      : dptr_(dptr),
        shape_(shape),
        stride_(LastDimension(shape)),
        dev_mask_(dev_mask),
        type_flag_(type_flag) {}
  template <typename Device, int dim, typename DType>
  TBlob(const vexil::Tensor<Device, dim, DType>& source)  // NOLINT: a tensor is a blob
      : dptr_(source.dptr_),
        shape_(source.shape_),
        stride_(source.stride_),
        dev_mask_(Device::kDevMask),
        type_flag_(vexil::DataType<DType>::kFlag) {}

  size_t Size() const { return shape_.Size(); }
  int ndim() const { return shape_.ndim(); }
  bool CheckContiguous() const { return LastDimension(shape_) == stride_; }

  /*! \brief The same memory under another shape with as many elements. */
  TBlob reshape(const TShape& shape) const {
    CHECK_EQ(shape_.Size(), shape.Size())
        << "Shape size mismatch " << shape_.Size() << " v.s. " << shape.Size();
    return TBlob(dptr_, shape, dev_mask_, type_flag_);
  }

  template <typename DType>
  DType* dptr() const {
    CHECK(vexil::DataType<DType>::kFlag == type_flag_)
        << "TBlob.dptr(): data type do not match specified type.";
    return static_cast<DType*>(dptr_);
  }

  /*! \brief The elements of a contiguous blob, for kernels that need no tensor. */
  template <typename Device, typename DType>
  DType* Typed() const {
    DType* const data = FirstRow<Device, DType>();
    CHECK(CheckContiguous()) << "TBlob.get_reshape: must be contiguous";
    return data;
  }

  /*! \brief A tensor of the blob's own shape and stride. */
  template <typename Device, int dim, typename DType>
  vexil::Tensor<Device, dim, DType> get(vexil::Stream<Device>* stream = nullptr) const {
    return {FirstRow<Device, DType>(), shape_.get<dim>(), stride_, stream};
  }

  /*! \brief A tensor of another shape with as many elements, for contiguous blobs. */
  template <typename Device, int dim, typename DType>
  vexil::Tensor<Device, dim, DType> get_with_shape(const vexil::Shape<dim>& shape,
                                                   vexil::Stream<Device>* stream = nullptr) const {
    DType* const data = Typed<Device, DType>();
    CHECK_EQ(shape_.Size(), shape.Size())
        << "TBlob.get_with_shape: new and old shape do not match total elements";
    return {data, shape, shape[dim - 1], stream};
  }

  /*! \brief All elements in one row. */
  template <typename Device, typename DType>
  vexil::Tensor<Device, 1, DType> FlatTo1D(vexil::Stream<Device>* stream = nullptr) const {
    return get_with_shape<Device, 1, DType>(vexil::Shape1(static_cast<uint32_t>(Size())), stream);
  }

  /*! \brief All dimensions but the last folded into rows. */
  template <typename Device, typename DType>
  vexil::Tensor<Device, 2, DType> FlatTo2D(vexil::Stream<Device>* stream = nullptr) const {
    return {FirstRow<Device, DType>(), shape_.FlatTo2D(), stride_, stream};
  }

 private:
  /*! \brief The row length of a shape; one element for a shape without dimensions. */
  static uint32_t LastDimension(const TShape& shape) {
    return shape.ndim() == 0 ? 1 : shape[shape.ndim() - 1];
  }

  template <typename Device, typename DType>
  DType* FirstRow() const {
    CHECK(Device::kDevMask == dev_mask_) << "TBlob.get: device type do not match specified type";
    CHECK(vexil::DataType<DType>::kFlag == type_flag_)
        << "TBlob.get_with_shape: data type do not match specified type.Expected: " << type_flag_
        << " v.s. given " << vexil::DataType<DType>::kFlag << ", the array has type " << type_flag_;
    return static_cast<DType*>(dptr_);
  }
};

using Blobs = std::vector<TBlob>;

}  // namespace quorvel
