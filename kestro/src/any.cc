/*
 * Reports a failed access to an any container, telling an empty one from one of another type.
 */
#include <kestro/any.h>
#include <kestro/logging.h>

namespace kestro {

void any::ThrowMismatch(const std::type_info& requested) const {
  CHECK(type_ != nullptr) << "The any container is empty requested=" << requested.name();
  LOG(FATAL) << "The stored type mismatch stored=" << type().name()
             << " requested=" << requested.name();
}

}  // namespace kestro
