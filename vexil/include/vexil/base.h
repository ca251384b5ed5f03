/*! \file base.h
 *  \brief The element types, their run-time flags and the switch from a flag to its type. */
#pragma once

#include <kestro/logging.h>
#include <vexil/half.h>

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace vexil {

/*! \brief One dimension of a shape. Offsets and numbers of elements are `size_t`. */
using index_t = uint32_t;

/*! \brief The device on which all tensors live. */
struct cpu {
  static constexpr int kDevMask = 1;
};

/*! \brief Run-time names of the element types. -1 stands for a type that is not known yet. */
enum TypeFlag { kFloat32 = 0, kFloat64 = 1, kFloat16 = 2, kUint8 = 3, kInt32 = 4 };

using default_real_t = float;
constexpr int default_type_flag = kFloat32;

/*! \brief `DataType<T>::kFlag` is the flag of the element type T. */
template <typename T>
struct DataType;
template <>
struct DataType<float> {
  static constexpr int kFlag = kFloat32;
};
template <>
struct DataType<double> {
  static constexpr int kFlag = kFloat64;
};
template <>
struct DataType<half_t> {
  static constexpr int kFlag = kFloat16;
};
template <>
struct DataType<uint8_t> {
  static constexpr int kFlag = kUint8;
};
template <>
struct DataType<int32_t> {
  static constexpr int kFlag = kInt32;
};

/*! \brief Throws the error of a type switch that has no branch for a flag. */
[[noreturn, gnu::cold]] inline void RefuseTypeFlag(int flag, const char* reason, const char* file,
                                                   int line) {
  kestro::LogMessageFatal message(file, line);
  if (reason != nullptr) {
    message.stream() << reason;
  } else {
    message.stream() << "Unknown type enum " << flag;
  }
  kestro::ThrowFatal() & message.stream();
}

/*!
 * \brief Calls `body(T())` with the element type T of a flag, and returns its result.
 *
 *     vexil::TypeFlagSwitch(blob.type_flag_, [&](auto type) {
 *       using DType = decltype(type);
 *       ...
 *     });
 *
 * An unknown flag is an error that names the caller's line.
 */
template <typename F>
auto TypeFlagSwitch(int flag, F&& body, const char* file = __builtin_FILE(),
                    int line = __builtin_LINE()) {
  switch (flag) {
    case kFloat32:
      return body(float());
    case kFloat64:
      return body(double());
    case kFloat16:
      return body(half_t());
    case kUint8:
      return body(uint8_t());
    case kInt32:
      return body(int32_t());
  }
  RefuseTypeFlag(flag, nullptr, file, line);
}

/*! \brief TypeFlagSwitch for operations that exist for floating-point types only. */
template <typename F>
auto RealTypeFlagSwitch(int flag, F&& body, const char* file = __builtin_FILE(),
                        int line = __builtin_LINE()) {
  const char* reason = nullptr;
  switch (flag) {
    case kFloat32:
      return body(float());
    case kFloat64:
      return body(double());
    case kFloat16:
      return body(half_t());
    case kUint8:
      reason = "This operation only support floating point types not uint8";
      break;
    case kInt32:
      reason = "This operation only support floating point types, not int32";
      break;
  }
  RefuseTypeFlag(flag, reason, file, line);
}

/*! \brief The size in bytes of an element of the type with this flag. */
inline size_t vexil_sizeof(int flag) {
  return TypeFlagSwitch(flag, [](auto type) { return sizeof(type); });
}

}  // namespace vexil
