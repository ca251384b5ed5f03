/*!
 * \file inst_vector.h
 * \brief Many images with their labels in a few blocks of memory, which are used again and again.
 */
#pragma once

#include <quorvel/io.h>

#include <cstddef>
#include <cstdint>
#include <vector>

namespace quorvel::io {

/*! \brief Tensors of any shapes, one behind the other. Push may move them all. */
template <int dim, typename DType>
class TensorVector {
 public:
  using Tensor = vexil::Tensor<vexil::cpu, dim, DType>;

  Tensor operator[](size_t i) { return {content_.data() + offset_[i], shape_[i]}; }

  /*! \brief Appends a tensor, for the caller to fill. */
  Tensor Push(const vexil::Shape<dim>& shape) {
    const size_t end = offset_.back() + shape.Size();
    if (content_.size() < end) content_.resize(end);
    offset_.push_back(end);
    shape_.push_back(shape);
    return (*this)[shape_.size() - 1];
  }

  void Clear() {
    offset_.resize(1);
    shape_.clear();
  }

 private:
  /*! \brief Where each tensor begins, and where the next one will. */
  std::vector<size_t> offset_ = {0};
  std::vector<DType> content_;
  std::vector<vexil::Shape<dim>> shape_;
};

/*! \brief Examples. One counts once it has its index, so that a half-made one is never seen. */
struct InstVector {
  std::vector<uint32_t> index;
  /*! \brief Of each image: channels, rows, columns. As bytes they take a quarter of the memory. */
  TensorVector<3, uint8_t> data;
  TensorVector<1, float> label;

  size_t Size() const { return index.size(); }
  DataInst operator[](size_t i) { return {index[i], {data[i], label[i]}, {}}; }

  void Clear() {
    index.clear();
    data.Clear();
    label.Clear();
  }
};

}  // namespace quorvel::io
