#include <quorvel/io.h>

#include "fuzz/fuzz.h"
#include "io/image_testing.h"
#include "ndarray/decode.h"

// The first byte of the input chooses the parameters. The rest is tried as a file of records, as
// one record, and as an image list.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  const uint8_t choice = data[0];
  const std::string bytes(data + 1, data + size);
  // A few bytes may announce an image that is in order, but beyond the fuzzer's memory.
  for (size_t i = 0; i < bytes.size(); ++i) {
    const auto image = quorvel::AnnouncedSize(&bytes[i], bytes.size() - i);
    if (image && uint64_t{image->height} * image->width > 1 << 22) return 0;
  }

  const auto write = [](const std::string& file, const char* suffix) {
    return InputFile(reinterpret_cast<const uint8_t*>(file.data()), file.size(), suffix);
  };
  const auto read = [&](const std::string& records, const std::string& list) {
    const char* const shapes[] = {"(1,2,2)", "(3,2,2)", "(3,8,8)", "(4,2,2)"};
    ReadOrRefuse([&] {
      const auto iter =
          kestro::Registry<quorvel::DataIteratorReg>::Get()->Find("ImageRecordIter")->body();
      iter->Init({{"path_imgrec", records},
                  {"path_imglist", list},
                  {"data_shape", shapes[choice & 3]},
                  {"label_width", choice & 4 ? "2" : "1"},
                  {"resize", choice & 8 ? "8" : "-1"},
                  {"max_rotate_angle", choice & 16 ? "30" : "0"},
                  {"random_l", choice & 32 ? "20" : "0"},
                  {"aug_seq", choice & 64 ? "" : "aug_default"},
                  {"batch_size", "2"},
                  {"verbose", "0"}});
      while (iter->Next()) continue;
    });
  };
  const std::string path = write(bytes, "");
  read(path, "");
  read(write(RecordFile({bytes}), "-record"), "");
  static const std::string image = ImageRecord(1, Encode(".png", Noise(8, 8, CV_8UC4)));
  read(write(RecordFile({image, image}), "-record"), path);
  return 0;
}
