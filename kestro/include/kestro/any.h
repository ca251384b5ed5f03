/*!
 * \file any.h
 * \brief A value of any copyable type.
 */
#pragma once

#include <cstddef>
#include <new>
#include <type_traits>
#include <typeinfo>
#include <utility>

namespace kestro {

// Type-erased storage for one value. Construction picks a Holder for the decayed type, which puts
// the value in the inline bytes or on the heap, and records the address of that Holder's static
// table. Copying, moving and destroying then go through the table, since the type is no longer
// known statically. A null type_ means empty, and data_ must not be read then.
class any;

/*! \brief The value held, which must be of exactly the type T. */
template <typename T>
const T& get(const any& value);
template <typename T>
T& get(any& value);

/*! \brief Holds one value of any copyable type, or nothing; small values need no allocation. */
class any {
 public:
  any() = default;
  any(const any& other) {
    if (other.type_ == nullptr) return;
    other.type_->copy(&data_, other.data_);
    type_ = other.type_;
  }
  any(any&& other) noexcept { TakeFrom(&other); }
  // The constraint keeps a non-const any lvalue from preferring this template to the copy
  // constructor. Decay means that a string literal is held as const char*.
  template <typename T, typename = std::enable_if_t<!std::is_same_v<std::decay_t<T>, any>>>
  any(T&& value) {
    using Held = Holder<std::decay_t<T>>;
    Held::Create(&data_, std::forward<T>(value));
    type_ = &Held::type;
  }
  ~any() { clear(); }

  // Taking the argument by value finishes any copy before the old value is destroyed, so a
  // throwing copy leaves this object unchanged and self-assignment works.
  any& operator=(any other) noexcept {
    clear();
    TakeFrom(&other);
    return *this;
  }

  void swap(any& other) noexcept { std::swap(*this, other); }
  void clear() noexcept {
    if (type_ == nullptr) return;
    type_->destroy(&data_);
    type_ = nullptr;
  }
  bool empty() const { return type_ == nullptr; }
  const std::type_info& type() const { return type_ ? *type_->ptype_info : typeid(void); }

  /*! \brief Fails unless the value is of exactly the type T. */
  template <typename T>
  void check_type() const {
    if (type_ != &Holder<T>::type) ThrowMismatch(typeid(T));
  }

 private:
  template <typename T>
  friend const T& get(const any& value);
  template <typename T>
  friend T& get(any& value);

  union Data {
    void* heap;
    // With 8-byte pointers this is 24 bytes, so a 32-byte type goes to the heap.
    alignas(void*) std::byte inline_value[3 * sizeof(void*)];
  };

  struct Type {
    const std::type_info* ptype_info;
    void (*copy)(Data* to, const Data& from);
    void (*move)(Data* to, Data* from);  // leaves nothing to destroy in `from`
    void (*destroy)(Data* data);
  };

  template <typename T>
  struct Holder {
    // The move must not throw because TakeFrom is noexcept; other types go to the heap, where
    // moving only hands over a pointer.
    static constexpr bool kInline = sizeof(T) <= sizeof(Data) && alignof(T) <= alignof(Data) &&
                                    std::is_nothrow_move_constructible_v<T>;

    template <typename Value>
    static void Create(Data* data, Value&& value) {
      if constexpr (kInline) {
        new (data->inline_value) T(std::forward<Value>(value));
      } else {
        data->heap = new T(std::forward<Value>(value));
      }
    }
    static T* Get(Data* data) {
      if constexpr (kInline) {
        return std::launder(reinterpret_cast<T*>(data->inline_value));
      } else {
        return static_cast<T*>(data->heap);
      }
    }
    static const T* Get(const Data& data) { return Get(const_cast<Data*>(&data)); }

    static void Copy(Data* to, const Data& from) { Create(to, *Get(from)); }
    static void Move(Data* to, Data* from) {
      if constexpr (kInline) {
        Create(to, std::move(*Get(from)));
        // TakeFrom has already cleared the source's type_, so nothing else would destroy the
        // moved-from value.
        Get(from)->~T();
      } else {
        to->heap = from->heap;
      }
    }
    static void Destroy(Data* data) {
      if constexpr (kInline) {
        Get(data)->~T();
      } else {
        delete Get(data);
      }
    }

    static constexpr Type type = {&typeid(T), &Copy, &Move, &Destroy};
  };

  // Expects this object to be empty, since a value still held would be overwritten without being
  // destroyed.
  void TakeFrom(any* other) noexcept {
    if (other->type_ == nullptr) return;
    type_ = std::exchange(other->type_, nullptr);
    type_->move(&data_, &other->data_);
  }
  [[noreturn]] void ThrowMismatch(const std::type_info& requested) const;

  const Type* type_ = nullptr;
  Data data_;
};

template <typename T>
const T& get(const any& value) {
  value.check_type<T>();
  return *any::Holder<T>::Get(value.data_);
}

template <typename T>
T& get(any& value) {
  value.check_type<T>();
  return *any::Holder<T>::Get(&value.data_);
}

}  // namespace kestro
