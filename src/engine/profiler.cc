/*
 * Collects start and end times of operations for each device and writes them as JSON trace events.
 * AddOprStat hands out a record, SetOprStart and SetOprEnd put times into it, and DumpProfile
 * writes all of them. Each device has its own mutex for its list of records, and its index in the
 * device list serves as the process id in the trace.
 */
#include "engine/profiler.h"

#include <kestro/json.h>
#include <kestro/logging.h>
#include <kestro/parameter.h>
#include <quorvel/base.h>

#include <chrono>
#include <fstream>
#include <locale>

namespace quorvel::engine {
namespace {

constexpr uint32_t kCPUs = 64;

uint64_t Microseconds() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::microseconds>(now).count();
}

// Names a process in the trace, so that a viewer shows the device instead of a number. The name is
// not escaped, so it must hold no quotes or backslashes.
void EmitPid(std::ostream& os, const std::string& name, size_t pid) {
  os << "        {\n"
     << "            \"ph\": \"M\",\n"
     << "            \"args\": {\n"
     << "                \"name\": \"" << name << "\"\n"
     << "            },\n"
     << "            \"pid\": " << pid << ",\n"
     << "            \"name\": \"process_name\"\n"
     << "        }";
}

// One edge of a run. A viewer pairs B with E by process and thread id, so both calls for a record
// need the same pid.
void EmitEvent(std::ostream& os, const OprExecStat& stat, char phase, uint64_t time, size_t pid) {
  os << "        {\n"
     << "            \"name\": ";
  kestro::JSONWriter(&os).WriteString(stat.opr_name);
  os << ",\n"
     << "            \"cat\": \"category\",\n"
     << "            \"ph\": \"" << phase << "\",\n"
     << "            \"ts\": " << time << ",\n"
     << "            \"pid\": " << pid << ",\n"
     << "            \"tid\": " << stat.thread_id << "\n"
     << "        }";
}

}  // namespace

Profiler::Profiler()
    : mode_(ProfilerMode(kestro::GetEnv("QUORVEL_PROFILER_MODE", 0))),
      devices_(kCPUs + 1),
      start_time_(Microseconds()) {
  for (uint32_t i = 0; i < kCPUs; ++i) devices_[i].name = "cpu/" + std::to_string(i);
  devices_[kCPUs].name = "cpu pinned/";
  if (kestro::GetEnv("QUORVEL_PROFILER_AUTOSTART", 0) != 0) state_ = kRunning;
}

void Profiler::SetConfig(ProfilerMode mode, const std::string& filename) {
  const std::lock_guard<std::mutex> lock(mutex_);
  mode_ = mode;
  filename_ = filename;
}

// CPU 5 gets index 5, and pinned memory gets index 64 whatever its id. A CPU id of 64 must fail
// here, or it would land among the pinned records.
OprExecStat* Profiler::AddOprStat(int dev_type, uint32_t dev_id) {
  size_t device = kCPUs;
  if (dev_type == Context::kCPU) {
    CHECK_LT(dev_id, kCPUs) << "the profiler keeps no records of this device";
    device = dev_id;
  } else if (dev_type != Context::kCPUPinned) {
    LOG(FATAL) << "Unkown dev_type";
  }
  DeviceStats& stats = devices_[device];
  const std::lock_guard<std::mutex> lock(stats.mutex);
  // A deque leaves its elements in place when it grows at the end, so pointers handed out earlier
  // stay valid.
  OprExecStat& stat = stats.records.emplace_back();
  stat.dev_type = dev_type;
  stat.dev_id = dev_id;
  return &stat;
}

void Profiler::SetOprStart(OprExecStat* stat) const {
  if (stat == nullptr) {
    LOG(WARNING) << "SetOpStart: nullptr";
    return;
  }
  stat->start = Microseconds() - start_time_;
}

void Profiler::SetOprEnd(OprExecStat* stat) const {
  if (stat == nullptr) {
    LOG(WARNING) << "SetOpEnd: nullptr";
    return;
  }
  stat->end = Microseconds() - start_time_;
}

void Profiler::DumpProfile() {
  SetState(kNotRunning);
  const std::lock_guard<std::mutex> lock(mutex_);
  std::ofstream file(filename_);
  // Another global locale might group digits, and 1,234 is not a JSON number.
  file.imbue(std::locale::classic());
  file << "{\n"
       << "    \"traceEvents\": [\n";
  for (size_t pid = 0; pid < devices_.size(); ++pid) {
    if (pid != 0) file << ",\n";
    EmitPid(file, devices_[pid].name, pid);
  }
  // No comma follows the last device name, so the first event brings its own. With no events the
  // array still ends properly.
  bool empty = true;
  for (size_t pid = 0; pid < devices_.size(); ++pid) {
    DeviceStats& stats = devices_[pid];
    const std::lock_guard<std::mutex> device_lock(stats.mutex);
    // Records are kept after the dump, so a later one writes them again along with the new ones.
    for (const OprExecStat& stat : stats.records) {
      file << (empty ? ",\n\n" : ",\n");
      empty = false;
      EmitEvent(file, stat, 'B', stat.start, pid);
      file << ",\n";
      EmitEvent(file, stat, 'E', stat.end, pid);
    }
  }
  file << (empty ? "\n\n\n" : "\n\n") << "    ],\n"
       << "    \"displayTimeUnit\": \"ms\"\n"
       << "}\n";
}

}  // namespace quorvel::engine
