/*!
 * \file fuzz.h
 * \brief What the fuzzers share: a reader may refuse its input, with a kestro::Error and nothing
 * else.
 */
#pragma once

#include <kestro/logging.h>
#include <unistd.h>

#include <cstddef>
#include <cstdint>
#include <fstream>
#include <string>

/*! \brief Calls `read`, which may fail like all readers do. */
template <typename Read>
void ReadOrRefuse(const Read& read) {
  try {
    read();
  } catch (const kestro::Error&) {
  }
}

/*! \brief Puts the input into a file, the same one each time, and returns its path. */
inline std::string InputFile(const uint8_t* data, size_t size, const char* suffix = "") {
  const std::string path = "/dev/shm/quorvel-fuzz-" + std::to_string(getpid()) + suffix;
  std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(data), size);
  return path;
}
