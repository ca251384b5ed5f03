#include <kestro/memory_io.h>
#include <quorvel/ndarray.h>

#include <vector>

#include "fuzz.h"

// An array that does not fit into memory is refused by whoever asks for it. One that fits takes
// only what is read into it, so run this with -malloc_limit_mb=1000000.
extern "C" const char* __asan_default_options() { return "allocator_may_return_null=1"; }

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
