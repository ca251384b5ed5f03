/*!
 * \file base.h
 * \brief Where work runs: the device, and what a running operation is told about its run.
 */
#pragma once

#include <cstdint>
#include <exception>
#include <ostream>
#include <string>

namespace quorvel {

/*! \brief The version of the library, 0.9.5, as saved graphs carry it. */
constexpr int kVersion = 905;

/*!
 * \brief A device: a kind of memory and processor, and its number.
 *
 * This library computes on the CPU. GPU contexts can be named, compared and stored, but whoever
 * would have to allocate or compute on one refuses. In files a context is its two numbers.
 */
struct Context {
  enum DeviceType : int32_t { kCPU = 1, kGPU = 2, kCPUPinned = 3 };

  DeviceType dev_type = kCPU;
  int32_t dev_id = 0;

  /*! \brief The device whose code works on the memory: the CPU for its pinned memory too. */
  int dev_mask() const { return dev_type == kCPUPinned ? kCPU : dev_type; }

  bool operator==(const Context& other) const {
    return dev_type == other.dev_type && dev_id == other.dev_id;
  }
  bool operator!=(const Context& other) const { return !(*this == other); }
  bool operator<(const Context& other) const {
    return dev_type == other.dev_type ? dev_id < other.dev_id : dev_type < other.dev_type;
  }

  /*! \brief A device by its numbers. A negative id stands for the current device. */
  static Context Create(DeviceType dev_type, int32_t dev_id);
  /*! \brief Reads "cpu(0)", "gpu(1)" or "cpu_pinned(0)". */
  static Context FromString(const std::string& str);
};

/*! \brief Writes the text that Context::FromString reads. */
std::ostream& operator<<(std::ostream& out, const Context& ctx);

/*! \brief What the engine tells a function about its run. */
struct RunContext {
  /*! \brief The device stream; the CPU has no use for one. */
  void* stream = nullptr;
  /*!
   * \brief The failure that spoiled a variable the function reads.
   *
   * Set only for functions that write no variable, since others do not run in that case. A function
   * that reports the end of somebody else's work passes it on to that work's callback.
   */
  std::exception_ptr failure = nullptr;
};

}  // namespace quorvel
