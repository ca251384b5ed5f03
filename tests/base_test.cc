/*
 * Checks that a device context survives the trip to text and back, and that malformed text is
 * refused with an error that quotes it.
 */
#include <quorvel/base.h>

#include <sstream>

#include "testing.h"

namespace quorvel {
namespace {

TEST(Context, IsWrittenAndReadAsText) {
  const struct {
    const char* text;
    Context ctx;
  } cases[] = {{"cpu(0)", {Context::kCPU, 0}},
               {"gpu(3)", {Context::kGPU, 3}},
               {"cpu_pinned(12)", {Context::kCPUPinned, 12}}};
  for (const auto& [text, ctx] : cases) {
    std::ostringstream out;
    out << ctx;
    EXPECT_EQ(out.str(), text);
    EXPECT_EQ(Context::FromString(text), ctx);
  }
  // A negative id is accepted for the CPU and yields the default context, while gpu(-1) below is
  // refused.
  EXPECT_EQ(Context::FromString("cpu(-1)"), Context());
  EXPECT_EQ(Context::FromString("cpu( 2x)").dev_id, 2);
  for (const char* text : {"", "cpu", "cpu(1", "cpu(1))", ")cpu(1", "cpu()", "cpu(x)", "CPU(0)",
                           "cpu(2147483648)", "gpu(-1)", "(0)", "unknown(1)"}) {
    EXPECT_ERROR(Context::FromString(text), std::string("Invalid context string ") + text);
  }
}

}  // namespace
}  // namespace quorvel
