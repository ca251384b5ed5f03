#include <quorvel/io.h>

#include <algorithm>

#include "fuzz/fuzz.h"

// The first byte of the input is the size of the label file, which follows it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  const size_t label_size = std::min<size_t>(data[0], size - 1);
  const std::string labels = InputFile(data + 1, label_size, "-labels");
  const std::string images = InputFile(data + 1 + label_size, size - 1 - label_size, "-images");
  ReadOrRefuse([&] {
    const auto iter = kestro::Registry<quorvel::DataIteratorReg>::Get()->Find("MNISTIter")->body();
    iter->Init({{"image", images}, {"label", labels}, {"batch_size", "2"}, {"num_parts", "2"}});
    while (iter->Next()) continue;
  });
  return 0;
}
