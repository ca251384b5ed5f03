/*
 * Makes device contexts and converts them to and from text such as "cpu(0)". Writing and parsing
 * share one table of names, so what is written for a known device with an id of 0 or more can be
 * parsed again.
 */
#include <kestro/logging.h>
#include <quorvel/base.h>

namespace quorvel {
namespace {

const char* Name(Context::DeviceType type) {
  switch (type) {
    case Context::kCPU:
      return "cpu";
    case Context::kGPU:
      return "gpu";
    case Context::kCPUPinned:
      return "cpu_pinned";
  }
  return "unknown";
}

}  // namespace

Context Context::Create(DeviceType dev_type, int32_t dev_id) {
  // A negative id asks for the default device, which exists here only for kCPU, as number 0.
  if (dev_id >= 0) return {dev_type, dev_id};
  if (dev_type != kCPU) LOG(FATAL) << "Please compile with CUDA enabled for cuda features";
  return {kCPU, 0};
}

Context Context::FromString(const std::string& str) {
  try {
    const size_t open = str.find('(');
    CHECK_NE(open, std::string::npos);
    CHECK_EQ(str.find(')'), str.length() - 1);
    const std::string type = str.substr(0, open);
    // For "cpu(3)" this reads "3)", and stoi stops at the bracket.
    const int id = std::stoi(str.substr(open + 1));
    for (DeviceType known : {kCPU, kGPU, kCPUPinned}) {
      if (type == Name(known)) return Create(known, id);
    }
  } catch (const std::exception&) {
    // Whatever it is, the text as a whole tells the caller more.
  }
  LOG(FATAL) << "Invalid context string " << str;
}

std::ostream& operator<<(std::ostream& out, const Context& ctx) {
  return out << Name(ctx.dev_type) << '(' << ctx.dev_id << ')';
}

}  // namespace quorvel
