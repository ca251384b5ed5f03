/*
 * Checks the trace file that the profiler dumps and how it meets bad input. One test dumps before
 * and after adding a record for each of two devices, and compares the second file with the first
 * one plus the expected events. The other captures the warnings for null records.
 */
#include "engine/profiler.h"

#include <quorvel/base.h>

#include <cstring>

#include "testing.h"

namespace quorvel::engine {
namespace {

size_t Count(const std::string& text, const std::string& part) {
  size_t count = 0;
  // Going on one character after each match counts overlapping ones too, so "aa" is found twice in
  // "aaa".
  for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; ++at) ++count;
  return count;
}

TEST(Profiler, WritesATraceOfEachDevice) {
  const TempDir dir;
  Profiler profiler;
  profiler.SetConfig(Profiler::kOnlySymbolic, dir / "trace.json");
  profiler.DumpProfile();
  const std::string empty = ReadFile(dir / "trace.json");
  // CPU ids 0 to 63 and one entry for pinned memory make 65. The pinned record with id 70 below
  // lands in that last entry, pid 64.
  EXPECT_EQ(Count(empty, "process_name"), 65u);

  const struct {
    int dev_type;
    uint32_t dev_id;
  } devices[] = {{Context::kCPU, 3}, {Context::kCPUPinned, 70}};
  for (const auto& device : devices) {
    OprExecStat* stat = profiler.AddOprStat(device.dev_type, device.dev_id);
    std::strcpy(stat->opr_name, "a \"name\"");
    stat->start = 5;
    stat->end = 8;
    stat->thread_id = 9;
  }
  profiler.DumpProfile();
  const std::string events = R"(        },

        {
            "name": "a \"name\"",
            "cat": "category",
            "ph": "B",
            "ts": 5,
            "pid": 3,
            "tid": 9
        },
        {
            "name": "a \"name\"",
            "cat": "category",
            "ph": "E",
            "ts": 8,
            "pid": 3,
            "tid": 9
        },
        {
            "name": "a \"name\"",
            "cat": "category",
            "ph": "B",
            "ts": 5,
            "pid": 64,
            "tid": 9
        },
        {
            "name": "a \"name\"",
            "cat": "category",
            "ph": "E",
            "ts": 8,
            "pid": 64,
            "tid": 9
        }

    ],
    "displayTimeUnit": "ms"
}
)";
  // This tail gives way to `events`, which starts with the same brace and a comma. Comparing the
  // whole file also shows that a second dump replaces the first.
  const std::string end = "        }\n\n\n    ],\n    \"displayTimeUnit\": \"ms\"\n}\n";
  ASSERT_THAT(empty, testing::EndsWith(end));
  EXPECT_EQ(ReadFile(dir / "trace.json"), empty.substr(0, empty.size() - end.size()) + events);

  EXPECT_ERROR(profiler.AddOprStat(Context::kGPU, 0), "Unkown dev_type");
  EXPECT_ERROR(profiler.AddOprStat(Context::kCPU, 64), "no records of this device");
}

TEST(Profiler, WarnsOfAMissingRecord) {
  const Profiler profiler;
  testing::internal::CaptureStderr();
  profiler.SetOprStart(nullptr);
  profiler.SetOprEnd(nullptr);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::ContainsRegex("SetOpStart: nullptr.*SetOpEnd: nullptr"));
}

}  // namespace
}  // namespace quorvel::engine
