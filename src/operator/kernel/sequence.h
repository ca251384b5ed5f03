/*!
 * \file sequence.h
 * \brief Batches of sequences: arrays of the shape (time step, sequence, ...).
 *
 * A row is what one sequence holds at one time step. Lengths are floating-point numbers, whose
 * fractions are dropped.
 */
#pragma once

#include <kestro/parallel.h>
#include <quorvel/op_attr_types.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace quorvel {
namespace op {

/*! \brief The rows of a batch, or of something that is laid out like one. */
template <typename T>
struct Sequences {
  const size_t steps, count, width;
  T* const data;

  explicit Sequences(const TBlob& blob)
      : steps(blob.shape_[0]),
        count(blob.shape_[1]),
        width(blob.shape_.ProdShape(2, blob.ndim())),
        data(blob.dptr<T>()) {}
  /*! \brief An array that lacks the axis of time, as a batch of one step. */
  static Sequences OneStep(const TBlob& blob) {
    std::vector<uint32_t> shape = {1};
    shape.insert(shape.end(), blob.shape_.begin(), blob.shape_.end());
    return Sequences(blob.reshape(TShape(shape.begin(), shape.end())));
  }

  T* Row(size_t step, size_t sequence) const { return data + (step * count + sequence) * width; }

  /*!
   * \brief The lengths in a layer's second input, which must lie between `least` and the number of
   *  steps. Without that input, all sequences are complete.
   */
  std::vector<size_t> Lengths(const Blobs& in_data, size_t least) const {
    std::vector<size_t> lengths(count, steps);
    if (in_data.size() == 1) return lengths;
    for (size_t i = 0; i < count; ++i) {
      const double length = std::trunc(static_cast<double>(in_data[1].dptr<T>()[i]));
      CHECK(least <= length && length <= steps) << "sequence_length[" << i << "] is " << length
                                                << ", not between " << least << " and " << steps;
      lengths[i] = length;
    }
    return lengths;
  }

  /*! \brief Gives each row, by the request, that at source(step, sequence), or `fill` for null. */
  template <typename F>
  void Gather(OpReqType req, F&& source, T fill = T(0)) const {
    if (req == kNullOp) return;
    kestro::ParallelForMeasured(steps * count, 1024 / (width + 1) + 1, [&](size_t row, size_t end) {
      for (size_t step = row / count, sequence = row % count; row < end; ++row) {
        Write(req == kAddTo, source(step, sequence), fill, Row(step, sequence));
        if (++sequence == count) sequence = 0, ++step;
      }
    });
  }

  /*! \brief Like Gather, but what is stored is added to 0, which turns -0 into 0. */
  template <typename F>
  void Sum(OpReqType req, F&& source) const {
    if (req == kNullOp) return;
    if (req != kAddTo) Gather(req, [](size_t, size_t) { return nullptr; });
    Gather(kAddTo, source);
  }

 private:
  void Write(bool add, const T* from, T fill, T* to) const {
    if (from != nullptr && add) {
      for (size_t i = 0; i < width; ++i) vexil::sv::plusto::Apply(to[i], from[i]);
    } else if (from != nullptr) {
      std::copy_n(from, width, to);
    } else if (!add) {
      std::fill_n(to, width, fill);
    } else if (fill != T(0)) {
      for (size_t i = 0; i < width; ++i) vexil::sv::plusto::Apply(to[i], fill);
    }
  }
};

/*! \brief Outputs do not change smoothly with the lengths: if they have a gradient, it is 0. */
template <typename T>
void ClearLengthGradient(const Requests& req, const Blobs& in_grad) {
  if (req.size() == 1 || req[1] == kNullOp || req[1] == kAddTo) return;
  std::fill_n(in_grad[1].dptr<T>(), in_grad[1].Size(), T(0));
}

}  // namespace op
}  // namespace quorvel
