/*!
 * \file optional.h
 * \brief A value or None, with its text form.
 */
#pragma once

#include <istream>
#include <ostream>
#include <stdexcept>
#include <string_view>
#include <type_traits>
#include <utility>

namespace kestro {

/*! \brief A value of type T, or None. */
template <typename T>
class optional {
 public:
  optional() = default;
  optional(T value) : is_none_(false), value_(std::move(value)) {}

  explicit operator bool() const { return !is_none_; }
  bool has_value() const { return !is_none_; }
  const T& operator*() const { return value_; }
  const T& value() const {
    if (is_none_) throw std::logic_error("bad optional access");
    return value_;
  }

  friend bool operator==(const optional& a, const optional& b) {
    return a.is_none_ == b.is_none_ && (a.is_none_ || a.value_ == b.value_);
  }
  friend bool operator!=(const optional& a, const optional& b) { return !(a == b); }

  friend std::ostream& operator<<(std::ostream& os, const optional& x) {
    return x.is_none_ ? os << "None" : os << x.value_;
  }

  /*! \brief Reads "None" or a value; an integer may carry the suffix of a long one, as in "5L". */
  friend std::istream& operator>>(std::istream& is, optional& x) {
    if (is.peek() == 'N') {
      char text[5] = {};
      is.read(text, 4);
      if (std::string_view(text) != "None") is.setstate(std::ios::failbit);
      x = optional();
      return is;
    }
    T value{};
    if (!(is >> value)) return is;
    x = optional(std::move(value));
    if constexpr (std::is_integral_v<T>) {
      if (!is.eof() && is.peek() == 'L') is.get();
    }
    return is;
  }

 private:
  bool is_none_ = true;
  T value_{};
};

}  // namespace kestro
