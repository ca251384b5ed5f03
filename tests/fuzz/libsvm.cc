/*
 * Parses the input as a libsvm file to its end; a kestro::Error counts as refusal.
 */
#include <kestro/data.h>

#include "fuzz/fuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string path = InputFile(data, size);
  ReadOrRefuse([&] {
    const auto parser = kestro::Parser<unsigned>::Create(path, 0, 1, "libsvm");
    while (parser->Next()) continue;
  });
  return 0;
}
