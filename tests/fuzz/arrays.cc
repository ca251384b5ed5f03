#include <kestro/memory_io.h>
#include <quorvel/ndarray.h>

#include <vector>

#include "fuzz/fuzz.h"

// An array takes only as much memory as is read into it, but the sanitizer would mark all of it. So
// requests that no input can fill fail at once, as they do where memory is short.
extern "C" const char* __asan_default_options() {
  return "allocator_may_return_null=1:max_allocation_size_mb=64";
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  std::string bytes(reinterpret_cast<const char*>(data), size);
  ReadOrRefuse([&] {
    kestro::MemoryStringStream stream(&bytes);
    quorvel::NDArray array;
    if (array.Load(&stream) && !array.is_none()) array.WaitToRead();
  });
  ReadOrRefuse([&] {
    kestro::MemoryFixedSizeStream stream(bytes.data(), bytes.size());
    std::vector<quorvel::NDArray> arrays;
    std::vector<std::string> names;
    quorvel::NDArray::Load(&stream, &arrays, &names);
    for (const quorvel::NDArray& array : arrays) {
      if (!array.is_none()) array.WaitToRead();
    }
  });
  return 0;
}
