/*
 * Copies or adds element by element, with conversion; where the two ranges overlap in a harmful
 * way, it calls itself once more on a private copy of the source.
 */
#include "ndarray/copy.h"

#include <vexil/map.h>

#include <cstring>
#include <memory>

namespace quorvel {

void CopyBlob(const TBlob& from, bool add, const TBlob& to) {
  const size_t size = from.Size();
  CHECK_EQ(size, to.Size()) << "a copy keeps the number of elements";
  if (size == 0) return;
  const char* source = static_cast<const char*>(from.dptr_);
  char* target = static_cast<char*>(to.dptr_);
  const size_t source_bytes = size * vexil::vexil_sizeof(from.type_flag_);
  const size_t target_bytes = size * vexil::vexil_sizeof(to.type_flag_);
  // At one address and with equal element sizes, each element overwrites only its own source. Ten
  // uint8 turned into float32 in place would spread from 10 bytes to 40, over elements not yet
  // read, so they need the copy.
  const bool same_place = source == target && source_bytes == target_bytes;
  if (!same_place && source < target + target_bytes && target < source + source_bytes) {
    const std::unique_ptr<char[]> copy(new char[source_bytes]);
    std::memcpy(copy.get(), source, source_bytes);
    CopyBlob(TBlob(copy.get(), from.shape_, from.dev_mask_, from.type_flag_), add, to);
    return;
  }
  if (same_place && !add && from.type_flag_ == to.type_flag_) return;
  vexil::TypeFlagSwitch(to.type_flag_, [&](auto to_type) {
    vexil::TypeFlagSwitch(from.type_flag_, [&](auto from_type) {
      vexil::Map<vexil::op::identity>(add, size, to.Typed<vexil::cpu, decltype(to_type)>(),
                                      from.Typed<vexil::cpu, decltype(from_type)>());
    });
  });
}

}  // namespace quorvel
