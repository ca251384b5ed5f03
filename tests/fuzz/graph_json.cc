/*
 * Loads the input as graph JSON, saves the loaded graph again and infers its shapes and types. A
 * standard exception from a step ends the run quietly.
 */
#include <zorbel/pass.h>
#include <zorbel/pass_functions.h>

#include <exception>
#include <string>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  zorbel::Graph source;
  source.SetAttr("json", std::string(reinterpret_cast<const char*>(data), size));
  try {
    const zorbel::Graph graph = zorbel::ApplyPass(source, "LoadJSON");
    zorbel::pass::SaveJSON(graph);
    zorbel::pass::InferShape(graph, {}, "__shape__");
    zorbel::pass::InferType(graph, {}, "__dtype__");
  } catch (const std::exception&) {
    // Parsers of operators throw other errors, too.
  }
  return 0;
}
