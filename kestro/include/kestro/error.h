/*!
 * \file error.h
 * \brief How everything in the library fails.
 */
#pragma once

#include <stdexcept>
#include <string>

namespace kestro {

/*! \brief The error that every failed check and every fatal log line throws. */
struct Error : std::runtime_error {
  explicit Error(const std::string& message) : std::runtime_error(message) {}
};

}  // namespace kestro
