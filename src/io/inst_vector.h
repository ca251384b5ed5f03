/*!
 * \file inst_vector.h
 * \brief Many images with their labels in memory that is used again and again.
 */
#pragma once

#include <quorvel/io.h>

#include <cstddef>
#include <cstdint>
#include <vector>

namespace quorvel::io {

/*! \brief Tensors of any shapes. Each has a block of its own, so that none moves as more come. */
template <int dim, typename DType>
class TensorVector {
 public:
  using Tensor = vexil::Tensor<vexil::cpu, dim, DType>;

  Tensor operator[](size_t i) { return {content_[i].data(), shape_[i]}; }

  /*! \brief Appends a tensor, for the caller to fill. */
  Tensor Push(const vexil::Shape<dim>& shape) {
    const size_t i = shape_.size();
    if (i == content_.size()) content_.emplace_back();
    content_[i].resize(shape.Size());
    shape_.push_back(shape);
    return (*this)[i];
  }

  /*! \brief Keeps the blocks for the next tensors. */
  void Clear() { shape_.clear(); }

 private:
  std::vector<std::vector<DType>> content_;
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
