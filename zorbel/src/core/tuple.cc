#include <zorbel/tuple.h>

#include <string>

namespace kestro::parameter {

void FieldEntry<zorbel::TShape>::Check(const void* head) const {
  const zorbel::TShape& shape = Get(head);
  std::string problem;
  if (ndim_ != 0 && shape.ndim() != ndim_) {
    problem = "has wrong dimensions, expected dimension=" + std::to_string(ndim_);
  } else if (is_nonzero_ && std::count(shape.begin(), shape.end(), 0) != 0) {
    problem = "is invalid, the input shape must be nonzero in all dimensions";
  } else {
    return;
  }
  throw ParamError("value " + GetStringValue(head) + "for Parameter " + key_ + " " + problem);
}

}  // namespace kestro::parameter
