/*! \file shape.h
 *  \brief Shapes with a fixed number of dimensions, and the layouts of images. */
#pragma once

#include <vexil/base.h>

#include <ostream>

namespace vexil {

/*! \brief The dimensions of an N-dimensional array, outermost first; the last varies fastest. */
template <int N>
struct Shape {
  static_assert(N > 0, "a shape has dimensions");
  static constexpr int kDimension = N;

  index_t shape_[N];

  static constexpr int ndim() { return N; }
  index_t& operator[](int i) { return shape_[i]; }
  index_t operator[](int i) const { return shape_[i]; }
  bool operator==(const Shape& other) const {
    for (int i = 0; i < N; ++i) {
      if (shape_[i] != other[i]) return false;
    }
    return true;
  }
  bool operator!=(const Shape& other) const { return !(*this == other); }

  /*! \brief The number of elements of the dimensions from `begin` up to `end`. */
  size_t ProdShape(int begin, int end) const {
    size_t size = 1;
    for (int i = begin; i < end; ++i) size *= shape_[i];
    return size;
  }
  size_t Size() const { return ProdShape(0, N); }
  Shape<1> FlatTo1D() const;
  /*! \brief All dimensions but the last as one, and the last. */
  Shape<2> FlatTo2D() const;
  /*! \brief The shape without its first dimension. */
  Shape<N - 1> TailShape() const {
    Shape<N - 1> tail;
    for (int i = 1; i < N; ++i) tail[i - 1] = shape_[i];
    return tail;
  }
};

inline Shape<1> Shape1(index_t d0) { return {{d0}}; }
inline Shape<2> Shape2(index_t d0, index_t d1) { return {{d0, d1}}; }
inline Shape<3> Shape3(index_t d0, index_t d1, index_t d2) { return {{d0, d1, d2}}; }
inline Shape<4> Shape4(index_t d0, index_t d1, index_t d2, index_t d3) {
  return {{d0, d1, d2, d3}};
}
inline Shape<5> Shape5(index_t d0, index_t d1, index_t d2, index_t d3, index_t d4) {
  return {{d0, d1, d2, d3, d4}};
}

/*! \brief A number of elements as a dimension; refuses one that does not fit. */
inline index_t ToDimension(size_t size) {
  CHECK_EQ(size, static_cast<index_t>(size)) << "an array has too many elements for one dimension";
  return static_cast<index_t>(size);
}

template <int N>
Shape<1> Shape<N>::FlatTo1D() const {
  return Shape1(ToDimension(Size()));
}

template <int N>
Shape<2> Shape<N>::FlatTo2D() const {
  return Shape2(ToDimension(ProdShape(0, N - 1)), shape_[N - 1]);
}

/*! \brief Writes (2,3), or (5,) for a single dimension. */
template <int N>
std::ostream& operator<<(std::ostream& os, const Shape<N>& shape) {
  for (int i = 0; i < N; ++i) os << (i == 0 ? '(' : ',') << shape[i];
  return os << (N == 1 ? ",)" : ")");
}

/*! \brief Orders of the dimensions of images: samples, channels, depth, height, width. */
enum LayoutFlag { kNCHW = 0, kNHWC = 1, kNCW = 8, kNWC = 9, kNCDHW = 32, kNDHWC = 33 };

/*! \brief The same shape with its dimensions in the order of another layout. */
template <int N>
Shape<N> ConvertLayout(const Shape<N>& shape, int from, int to) {
  static_assert(3 <= N && N <= 5, "images have one to three spatial dimensions");
  constexpr int kChannelsSecond = N == 3 ? kNCW : N == 4 ? kNCHW : kNCDHW;
  constexpr int kChannelsLast = kChannelsSecond + 1;
  for (int layout : {from, to}) {
    if (layout != kChannelsSecond && layout != kChannelsLast) {
      LOG(FATAL) << "Invalid layout for " << N << "d shape " << layout;
    }
  }
  if (from == to) return shape;
  Shape<N> result = shape;
  if (from == kChannelsLast) {
    result[1] = shape[N - 1];
    for (int i = 2; i < N; ++i) result[i] = shape[i - 1];
  } else {
    result[N - 1] = shape[1];
    for (int i = 2; i < N; ++i) result[i - 1] = shape[i];
  }
  return result;
}

}  // namespace vexil
