/*
 * Checks shape parameters against their declared limits, and converts lists of shapes to and from
 * JSON as nested arrays, one inner array for each shape.
 */
#include <zorbel/tuple.h>

#include <string>

namespace kestro {

using zorbel::TShape;

namespace parameter {

void FieldEntry<TShape>::Check(const void* head) const {
  const TShape& shape = Get(head);
  std::string problem;
  // An ndim_ of 0 accepts any number of dimensions. With ndim_ 2, (3, 0, 5) fails here, before its
  // zero is looked for.
  if (ndim_ != 0 && shape.ndim() != ndim_) {
    problem = "has wrong dimensions, expected dimension=" + std::to_string(ndim_);
  } else if (is_nonzero_ && std::count(shape.begin(), shape.end(), 0) != 0) {
    problem = "is invalid, the input shape must be nonzero in all dimensions";
  } else {
    return;
  }
  throw ParamError("value " + GetStringValue(head) + "for Parameter " + key_ + " " + problem);
}

}  // namespace parameter

namespace json {

void Handler<std::vector<TShape>>::Write(JSONWriter* writer, const std::vector<TShape>& shapes) {
  writer->BeginArray(true);
  for (const TShape& shape : shapes) {
    writer->WriteArrayElement(std::vector<vexil::index_t>(shape.begin(), shape.end()));
  }
  writer->EndArray();
}

void Handler<std::vector<TShape>>::Read(JSONReader* reader, std::vector<TShape>* shapes) {
  std::vector<std::vector<vexil::index_t>> lists;
  reader->Read(&lists);
  // Cleared only after the read, so if that throws, the caller's list stays as it was.
  shapes->clear();
  for (const auto& list : lists) shapes->emplace_back(list.begin(), list.end());
}

}  // namespace json
}  // namespace kestro
