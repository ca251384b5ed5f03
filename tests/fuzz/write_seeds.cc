// Writes a few valid inputs for each fuzzer, into a folder of its name: write_seeds FOLDER
// From nothing, a fuzzer takes too long to guess a magic number.
#include <kestro/memory_io.h>
#include <quorvel/ndarray.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "io/image_testing.h"

namespace {

using namespace std::string_literals;

// Gives one input for each way in which the arrays fuzzer loads: a single array, and a named list
// that also holds an empty NDArray and one of another type.
std::vector<std::string> Arrays() {
  quorvel::NDArray matrix({2, 3}, quorvel::Context()),
      bytes({4}, quorvel::Context(), false, vexil::kUint8);
  matrix = 1;
  bytes = 2;
  std::string one, list;
  kestro::MemoryStringStream one_stream(&one), list_stream(&list);
  const auto copies = quorvel::NDArray::CopyToSave({matrix, {}, bytes});
  copies[0].Save(&one_stream);
  quorvel::NDArray::Save(&list_stream, copies, {"matrix", "none", "bytes"});
  return {one, list};
}

/*! \brief The size of the labels, three labels, and three images of two pixels. */
std::string Mnist() {
  // The suffix s keeps the zero bytes, at which a plain literal would end on becoming a string.
  const std::string labels = "\0\0\x08\x01\0\0\0\3"s + "\1\2\3";
  const std::string images = "\0\0\x08\x03\0\0\0\3\0\0\0\1\0\0\0\2"s + "abcdef";
  // The labels take 8 bytes of header and 3 of content, so the first byte is 11. It can express at
  // most 255.
  return static_cast<char>(labels.size()) + labels + images;
}

std::vector<std::string> ImageRecords() {
  const std::string png = ImageRecord(1, Encode(".png", Noise(8, 8, CV_8UC4)));
  const std::string jpeg = ImageRecord(2, Encode(".jpg", Noise(8, 8, CV_8UC3)));
  // The first byte sets the fuzzer's parameters by its bits. 0x39 is 32+16+8+1: shape (3,2,2) with
  // resizing, rotation and random_l. 0x05 is 4+1: the same shape with two labels, as the list line
  // has them.
  return {"\x39" + RecordFile({png, jpeg}), "\x03" + png, "\x02" + jpeg,
          "\x05"s + "1\t0.5\t2\ta.png\n"};
}

// Node q divides x by its sum s and also names s, node 1, as a control dependency; r reshapes q
// and is the only head.
constexpr char kGraph[] = R"json({
  "nodes": [
    {"op": "null", "name": "x", "attr": {"__shape__": "(2,3)", "__dtype__": "0"}, "inputs": []},
    {"op": "sum", "name": "s", "attr": {"axis": "1", "keepdims": "1"}, "inputs": [[0, 0, 0]]},
    {"op": "broadcast_div", "name": "q", "inputs": [[0, 0, 0], [1, 0, 0]], "control_deps": [1]},
    {"op": "Reshape", "name": "r", "attr": {"shape": "(-4,1,-1,0)"}, "inputs": [[2, 0, 0]]}],
  "arg_nodes": [0], "node_row_ptr": [0, 1, 2, 3, 4], "heads": [[3, 0, 0]],
  "attrs": {"quorvel_version": ["int", 905]}})json";

}  // namespace

int main(int argc, char** argv) {
  CHECK_EQ(argc, 2) << "usage: write_seeds FOLDER";
  const std::map<std::string, std::vector<std::string>> seeds = {
      {"arrays", Arrays()},
      {"csv", {"1,2.5,-3e2\r\n4,,6\n"}},
      {"graph_json", {kGraph}},
      {"image_records", ImageRecords()},
      {"libsvm", {"1:2 3:0.5 7:1e-3\n0 4 5\n"}},
      {"mnist", {Mnist()}},
      {"records", {RecordFile({"one", "", "with \x0a\x23\xd7\xce inside", "\x0a\x23\xd7\xce"})}},
  };
  // The inputs are numbered from 0, so the graph becomes graph_json/0.
  for (const auto& [reader, inputs] : seeds) {
    const auto folder = std::filesystem::path(argv[1]) / reader;
    std::filesystem::create_directories(folder);
    for (size_t i = 0; i < inputs.size(); ++i) {
      std::ofstream(folder / std::to_string(i), std::ios::binary) << inputs[i];
    }
  }
}
