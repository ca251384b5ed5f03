/*!
 * \file c_api_testing.h
 * \brief What the tests of the C interface share: arrays by value, and calls that must succeed or
 *  fail.
 */
#pragma once

#include <quorvel/c_api.h>
#include <vexil/tensor.h>
#include <zorbel/c_api.h>

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "testing.h"

/*! \brief Expects a call to return 0. */
#define EXPECT_OK(call) EXPECT_EQ(call, 0) << QVGetLastError()
/*! \brief Expects a call to return -1 and leave a message that contains the text. */
#define EXPECT_FAILS(call, text) \
  EXPECT_THAT(Failure(call), ::testing::Optional(::testing::HasSubstr(text)))

/*! \brief The message of a call that has failed. */
inline std::optional<std::string> Failure(int status) {
  if (status != -1) return std::nullopt;
  return QVGetLastError();
}

using Shape = std::vector<uint32_t>;

/*! \brief An object behind a handle, freed with this one. */
struct Freed {
  int (*free)(void* handle);
  void operator()(void* handle) const { EXPECT_OK(free(handle)); }
};
using Owner = std::unique_ptr<void, Freed>;

/*! \brief An array that is freed with this object. */
class Array {
 public:
  /*! \brief An array without memory. */
  Array() { EXPECT_OK(QVNDArrayCreateNone(&handle_)); }
  explicit Array(QVNDArrayHandle handle) : handle_(handle) {}
  template <typename T = float>
  Array(const Shape& shape, const std::vector<T>& values) {
    EXPECT_OK(QVNDArrayCreateEx(shape.data(), shape.size(), QV_CPU, 0, 0, vexil::DataType<T>::kFlag,
                                &handle_));
    EXPECT_OK(QVNDArraySyncCopyFromCPU(handle_, values.data(), values.size()));
  }
  Array(Array&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  ~Array() { EXPECT_OK(QVNDArrayFree(handle_)); }

  operator QVNDArrayHandle() const { return handle_; }

  Shape shape() const {
    uint32_t ndim;
    const uint32_t* dims = nullptr;
    EXPECT_OK(QVNDArrayGetShape(handle_, &ndim, &dims));
    return Shape(dims, dims + ndim);
  }
  template <typename T = float>
  std::vector<T> values() const {
    size_t size = 1;
    for (uint32_t dimension : shape()) size *= dimension;
    std::vector<T> values(size);
    EXPECT_OK(QVNDArraySyncCopyToCPU(handle_, values.data(), size));
    return values;
  }

 private:
  QVNDArrayHandle handle_ = nullptr;
};

/*! \brief The parameters of a call as the two lists that the functions take. */
class Params {
 public:
  Params(std::initializer_list<std::pair<const char*, const char*>> params) {
    for (const auto& [key, value] : params) {
      keys_.push_back(key);
      vals_.push_back(value);
    }
  }
  uint32_t size() const { return static_cast<uint32_t>(keys_.size()); }
  const char* const* keys() const { return keys_.data(); }
  const char* const* vals() const { return vals_.data(); }

 private:
  std::vector<const char*> keys_, vals_;
};

inline QVOperatorHandle FindOperator(const char* name) {
  uint32_t size;
  const char** names;
  EXPECT_OK(QVListAllOpNames(&size, &names));  // layers are found only after such a call
  QVOperatorHandle op = nullptr;
  EXPECT_OK(ZBGetOpHandle(name, &op));
  return op;
}

/*! \brief Runs an operator that writes into the given array. */
inline int InvokeInto(const char* name, const std::vector<QVNDArrayHandle>& inputs,
                      QVNDArrayHandle output, const Params& params = {}) {
  int num_outputs = 1;
  QVNDArrayHandle* outputs = &output;
  return QVImperativeInvoke(FindOperator(name), inputs.size(), inputs.data(), &num_outputs,
                            &outputs, params.size(), params.keys(), params.vals());
}

/*! \brief Runs an operator and returns its visible outputs. */
inline std::vector<Array> Invoke(const char* name, const std::vector<QVNDArrayHandle>& inputs,
                                 const Params& params = {}) {
  int num_outputs = 0;
  QVNDArrayHandle* outputs = nullptr;
  EXPECT_OK(QVImperativeInvoke(FindOperator(name), inputs.size(), inputs.data(), &num_outputs,
                               &outputs, params.size(), params.keys(), params.vals()));
  std::vector<Array> arrays;
  for (int i = 0; i < num_outputs; ++i) arrays.emplace_back(outputs[i]);
  return arrays;
}

/*! \brief A symbol that is freed with this object. */
class Symbol {
 public:
  explicit Symbol(QVSymbolHandle handle) : handle_(handle) {}
  static Symbol Variable(const char* name) {
    QVSymbolHandle handle = nullptr;
    EXPECT_OK(QVSymbolCreateVariable(name, &handle));
    return Symbol(handle);
  }
  /*! \brief An operator with its inputs, by position. */
  static Symbol Make(const char* op, const char* name, const std::vector<QVSymbolHandle>& inputs,
                     const Params& params = {}) {
    QVSymbolHandle handle = nullptr;
    EXPECT_OK(QVSymbolCreateAtomicSymbol(FindOperator(op), params.size(), params.keys(),
                                         params.vals(), &handle));
    EXPECT_OK(QVSymbolCompose(handle, name, inputs.size(), nullptr, inputs.data()));
    return Symbol(handle);
  }
  Symbol(Symbol&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  Symbol& operator=(Symbol&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~Symbol() { EXPECT_OK(QVSymbolFree(handle_)); }

  operator QVSymbolHandle() const { return handle_; }

  /*! \brief The result of a function that lists texts; `each` for every item that it counts. */
  std::vector<std::string> List(int (*function)(QVSymbolHandle, uint32_t*, const char***),
                                int each = 1) const {
    uint32_t size = 0;
    const char** texts = nullptr;
    EXPECT_OK(function(handle_, &size, &texts));
    return std::vector<std::string>(texts, texts + size * each);
  }

 private:
  QVSymbolHandle handle_;
};
