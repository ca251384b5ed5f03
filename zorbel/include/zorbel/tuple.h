/*! \file tuple.h
 *  \brief Short lists of values, and shapes: lists of dimensions. */
#pragma once

#include <kestro/json.h>
#include <kestro/logging.h>
#include <kestro/parameter.h>
#include <vexil/shape.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <istream>
#include <iterator>
#include <ostream>
#include <type_traits>
#include <utility>
#include <vector>

namespace zorbel {

/*!
 * \brief A list of small values, cheap to copy: up to four live in the tuple itself.
 *
 * Its text form is (2,3), or (2,) for a single value.
 */
template <typename T>
class Tuple {
  static_assert(std::is_trivially_copyable_v<T>, "tuples copy and move their values as bytes");

 public:
  using value_type = T;
  using iterator = T*;
  using const_iterator = const T*;

  Tuple() = default;
  template <typename Iterator, typename = typename std::iterator_traits<Iterator>::value_type>
  Tuple(Iterator begin, Iterator end) {
    assign(begin, end);
  }
  Tuple(std::initializer_list<T> values) : Tuple(values.begin(), values.end()) {}
  Tuple(const Tuple& other) {
    if (other.storage_.capacity == 0) {
      storage_ = other.storage_;
    } else {
      assign(other.begin(), other.end());
    }
  }
  Tuple(Tuple&& other) noexcept : storage_(std::exchange(other.storage_, Storage())) {}
  ~Tuple() {
    if (storage_.capacity != 0) delete[] storage_.block;
  }

  Tuple& operator=(const Tuple& other) {
    if (storage_.capacity == 0 && other.storage_.capacity == 0) {
      storage_ = other.storage_;
    } else {
      assign(other.begin(), other.end());
    }
    return *this;
  }
  Tuple& operator=(Tuple&& other) noexcept {
    Tuple moved(std::move(other));
    std::swap(storage_, moved.storage_);
    return *this;
  }

  template <typename Iterator>
  void assign(Iterator begin, Iterator end) {
    std::copy(begin, end, Resize(std::distance(begin, end)));
  }

  uint32_t ndim() const { return storage_.size; }
  T* begin() { return storage_.capacity == 0 ? storage_.values : storage_.block; }
  const T* begin() const { return storage_.capacity == 0 ? storage_.values : storage_.block; }
  T* end() { return begin() + ndim(); }
  const T* end() const { return begin() + ndim(); }
  T& operator[](size_t i) { return begin()[i]; }
  const T& operator[](size_t i) const { return begin()[i]; }

  friend bool operator==(const Tuple& a, const Tuple& b) {
    return a.ndim() == b.ndim() && std::equal(a.begin(), a.end(), b.begin());
  }
  friend bool operator!=(const Tuple& a, const Tuple& b) { return !(a == b); }

 protected:
  /*!
   * \brief Makes room for `size` new values and returns where they go.
   *  Memory taken for a long list is kept and used again.
   */
  T* Resize(size_t size) {
    if (size > std::max(storage_.capacity, kInlineValues)) {
      T* block = new T[size];
      if (storage_.capacity != 0) delete[] storage_.block;
      storage_.block = block;
      storage_.capacity = static_cast<uint32_t>(size);
    }
    storage_.size = static_cast<uint32_t>(size);
    return begin();
  }

 private:
  static constexpr uint32_t kInlineValues = 4;

  struct Storage {
    uint32_t size = 0;
    /*! \brief How many values the block holds; 0 while the values are inline. */
    uint32_t capacity = 0;
    union {
      T values[kInlineValues] = {};
      T* block;
    };
  };
  Storage storage_;
};

template <typename T>
std::ostream& operator<<(std::ostream& os, const Tuple<T>& tuple) {
  os << '(';
  for (const T* value = tuple.begin(); value != tuple.end(); ++value) {
    if (value != tuple.begin()) os << ',';
    os << *value;
  }
  return os << (tuple.ndim() == 1 ? ",)" : ")");
}

/*!
 * \brief Reads (2,3), [2,3], (2,3,), (2L,3L), () or a bare 2, and nothing behind it.
 *
 * Other text sets the stream's fail state. The tuple then has its old values, or those that stood
 * before one that could not be read.
 */
template <typename T>
std::istream& operator>>(std::istream& is, Tuple<T>& tuple) {
  const auto is_digit = [](int c) { return '0' <= c && c <= '9'; };
  const auto is_end = [](int c) { return c == ')' || c == ']'; };

  is >> std::ws;
  if (is_digit(is.peek())) {
    T value;
    if (is >> value) tuple = Tuple<T>{value};
    return is;
  }
  const int opening = is.get();
  if (opening != '(' && opening != '[') {
    is.setstate(std::ios::failbit);
    return is;
  }
  std::vector<T> values;
  is >> std::ws;
  if (is.peek() == ')') {
    is.get();
    tuple = Tuple<T>();
    return is;
  }
  T value;
  while (is >> value) {
    values.push_back(value);
    is >> std::ws;
    int c = is.get();
    if (c == 'L') c = is.get();
    if (c == ',') {
      is >> std::ws;
      if (!is_end(is.peek())) continue;
      c = is.get();
    }
    if (is_end(c)) {
      tuple.assign(values.begin(), values.end());
    } else {
      is.setstate(std::ios::failbit);
    }
    return is;
  }
  tuple.assign(values.begin(), values.end());
  return is;
}

/*!
 * \brief The dimensions of an array, outermost first.
 *
 * While shapes are being inferred, one without dimensions is not known yet, and neither is a
 * dimension of 0.
 */
class TShape : public Tuple<vexil::index_t> {
 public:
  using Tuple::Tuple;
  TShape() = default;
  /*! \brief A shape of `ndim` dimensions of 1. */
  explicit TShape(uint32_t ndim) { std::fill_n(Resize(ndim), ndim, 1); }
  template <int N>
  TShape(const vexil::Shape<N>& shape) : Tuple(shape.shape_, shape.shape_ + N) {}

  /*! \brief The number of elements, 1 without dimensions; an error if 64 bits cannot hold it. */
  uint64_t Size() const { return Product(1, 0, ndim()); }
  /*! \brief The number of bytes that so many elements of a size take; an error as in Size(). */
  uint64_t SizeInBytes(size_t element_size) const { return Product(element_size, 0, ndim()); }
  /*! \brief The product of the dimensions from `first` up to `last`; an error as in Size(). */
  uint64_t ProdShape(size_t first, size_t last) const { return Product(1, first, last); }

  /*! \brief The same dimensions as a shape of fixed rank, which must be the rank of this one. */
  template <int dim>
  vexil::Shape<dim> get() const {
    CHECK_EQ(dim, ndim()) << "dimension do not match target dimension " << dim << " vs " << ndim();
    vexil::Shape<dim> shape;
    std::copy_n(begin(), dim, shape.shape_);
    return shape;
  }

  /*! \brief All dimensions but the last as one, and the last; (0,0) without dimensions. */
  vexil::Shape<2> FlatTo2D() const {
    if (ndim() == 0) return vexil::Shape2(0, 0);
    return vexil::Shape2(vexil::ToDimension(ProdShape(0, ndim() - 1)), (*this)[ndim() - 1]);
  }

  /*!
   * \brief The dimensions before, from and after two axes, each group as one.
   *  The group in the middle includes both axes. (0,0,0) without dimensions.
   */
  vexil::Shape<3> FlatTo3D(size_t axis_begin, size_t axis_end) const {
    CHECK(axis_end >= axis_begin);
    if (ndim() == 0) return vexil::Shape3(0, 0, 0);
    return vexil::Shape3(vexil::ToDimension(ProdShape(0, axis_begin)),
                         vexil::ToDimension(ProdShape(axis_begin, axis_end + 1)),
                         vexil::ToDimension(ProdShape(axis_end + 1, ndim())));
  }

 private:
  uint64_t Product(uint64_t factor, size_t first, size_t last) const {
    bool overflow = false;
    for (size_t i = first; i < last; ++i) {
      const uint64_t dimension = (*this)[i];
      if (dimension == 0) return 0;
      overflow |= __builtin_mul_overflow(factor, dimension, &factor);
    }
    if (overflow) LOG(FATAL) << "the shape " << *this << " has too many elements";
    return factor;
  }
};

}  // namespace zorbel

namespace kestro {

template <typename T>
inline constexpr const char* kTypeName<zorbel::Tuple<T>> = "Shape(tuple)";
template <>
inline constexpr const char* kTypeName<zorbel::TShape> = "Shape(tuple)";

namespace parameter {

/*! \brief A shape, which may be asked for a number of dimensions and for no dimension of 0. */
template <>
class FieldEntry<zorbel::TShape> : public FieldEntryBase<zorbel::TShape> {
 public:
  FieldEntry& set_ndim(uint32_t ndim) {
    ndim_ = ndim;
    return *this;
  }
  FieldEntry& set_nonzero() {
    is_nonzero_ = true;
    return *this;
  }
  void Check(const void* head) const override;

 private:
  /*! \brief 0 allows any number. */
  uint32_t ndim_ = 0;
  bool is_nonzero_ = false;
};

}  // namespace parameter

namespace json {

/*! \brief A list of lists of dimensions, each on a line of its own. */
template <>
struct Handler<std::vector<zorbel::TShape>> {
  static void Write(JSONWriter* writer, const std::vector<zorbel::TShape>& shapes);
  static void Read(JSONReader* reader, std::vector<zorbel::TShape>* shapes);
};

}  // namespace json
}  // namespace kestro
