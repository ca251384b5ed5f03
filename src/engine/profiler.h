/*!
 * \file profiler.h
 * \brief When and where operations ran, as a file for trace viewers.
 */
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

namespace quorvel::engine {

/*! \brief One run of an operation. Times are microseconds since the profiler was made. */
struct OprExecStat {
  char opr_name[32] = {};
  uint64_t start = 0;
  uint64_t end = 0;
  uint32_t thread_id = 0;
  int dev_type = 0;
  uint32_t dev_id = 0;
};

/*! \brief Collects the records of all devices. Its members may be called on any thread. */
class Profiler {
 public:
  enum ProfilerState { kNotRunning = 0, kRunning = 1 };
  enum ProfilerMode { kOnlySymbolic = 0, kAllOperator = 1 };

  /*! \brief The profiler that the engines report to: none, in this library. */
  static Profiler* Get() { return nullptr; }

  /*! \brief Starts as the environment says: QUORVEL_PROFILER_MODE and QUORVEL_PROFILER_AUTOSTART.
   */
  Profiler();
  ProfilerState state() const { return state_; }
  ProfilerMode mode() const { return mode_; }
  void SetState(ProfilerState state) { state_ = state; }
  void SetConfig(ProfilerMode mode, const std::string& filename);
  /*! \brief A new record, which the caller fills and the profiler keeps. */
  OprExecStat* AddOprStat(int dev_type, uint32_t dev_id);
  /*! \brief Note the time in a record. */
  void SetOprStart(OprExecStat* stat) const;
  void SetOprEnd(OprExecStat* stat) const;
  /*! \brief Stops, and writes all records to the file in the Trace Event Format. */
  void DumpProfile();

 private:
  struct DeviceStats {
    std::string name;
    std::mutex mutex;
    std::deque<OprExecStat> records;
  };

  std::atomic<ProfilerState> state_{kNotRunning};
  std::atomic<ProfilerMode> mode_;
  /*! \brief Guards the name of the file, and the file while it is written. */
  std::mutex mutex_;
  std::string filename_ = "profile.json";
  /*! \brief The CPUs, then pinned memory. */
  std::vector<DeviceStats> devices_;
  const uint64_t start_time_;
};

}  // namespace quorvel::engine
