// Errors, random numbers, shutdown, array functions, custom operators, and what this build lacks.

#include <kestro/process.h>
#include <quorvel/c_api.h>
#include <quorvel/engine.h>
#include <zorbel/c_api.h>

#include "c_api/c_api_common.h"
#include "operator/common/callback.h"
#include "operator/custom.h"

using namespace quorvel;

// The error text is kept by the zorbel library, so both interfaces report the same last error.
const char* QVGetLastError() { return ZBGetLastError(); }

int QVRandomSeed(int seed) {
  // A negative seed wraps around: -1 becomes 4294967295.
  return Guard([&] { RandomSeed(static_cast<uint32_t>(seed)); });
}

int QVNotifyShutdown() {
  return Guard([&] {
    // Comes first, so that the time AwaitExit waits for is set before the engine and the callbacks
    // are told to stop. It also exempts the calling thread from that wait.
    kestro::NoteExit();
    Engine::Get()->NotifyShutdown();
    op::StopCallbacks();
  });
}

// Array functions.

int QVListFunctions(uint32_t* out_size, QVFunctionHandle** out_array) {
  return Guard([&] { zorbel::ReturnRegistry<NDArrayFunctionReg>(out_size, out_array); });
}

int QVGetFunction(const char* name, QVFunctionHandle* out) {
  return Guard([&] {
    // The result is checked before the lookup, so a null `out` fails without one.
    CHECK_NOTNULL(out);
    *out = const_cast<NDArrayFunctionReg*>(
        kestro::Registry<NDArrayFunctionReg>::Get()->Find(CHECK_NOTNULL(name)));
  });
}

int QVFuncGetInfo(QVFunctionHandle fun, const char** name, const char** description,
                  uint32_t* num_args, const char*** arg_names, const char*** arg_type_infos,
                  const char*** arg_descriptions, const char** return_type) {
  return Guard([&] {
    const auto& entry = Deref<const NDArrayFunctionReg>(fun, "fun");
    // The storage belongs to the calling thread and is picked by this function's own address as
    // template argument.
    QVAPIThreadLocalEntry::Get<QVFuncGetInfo>()->ReturnInfo(
        entry, name, description, num_args, arg_names, arg_type_infos, arg_descriptions);
    // Optional for the caller. The pointer leads into the registered entry, so it is not the
    // caller's to free.
    if (return_type != nullptr) *return_type = entry.return_type.c_str();
  });
}

// Tells the caller how many handles and scalars QVFuncInvoke will expect, since that call takes
// arrays without their lengths.
int QVFuncDescribe(QVFunctionHandle fun, uint32_t* num_use_vars, uint32_t* num_scalars,
                   uint32_t* num_mutate_vars, int* type_mask) {
  return Guard([&] {
    const auto& entry = Deref<const NDArrayFunctionReg>(fun, "fun");
    *CHECK_NOTNULL(num_use_vars) = entry.num_use_vars;
    *CHECK_NOTNULL(num_scalars) = entry.num_scalars;
    *CHECK_NOTNULL(num_mutate_vars) = entry.num_mutate_vars;
    *CHECK_NOTNULL(type_mask) = static_cast<int>(entry.call_flags);
  });
}

int QVFuncInvoke(QVFunctionHandle fun, const QVNDArrayHandle* use_vars, const float* scalar_args,
                 const QVNDArrayHandle* mutate_vars) {
  // With a count of 0 the parameter arrays are not looked at, so null will do.
  return QVFuncInvokeEx(fun, use_vars, scalar_args, mutate_vars, 0, nullptr, nullptr);
}

// The counts of arrays and scalars come from the entry, not from the caller, whose arrays must be
// at least that long. The pointers are checked before the body runs.
int QVFuncInvokeEx(QVFunctionHandle fun, const QVNDArrayHandle* use_vars, const float* scalar_args,
                   const QVNDArrayHandle* mutate_vars, int num_params,
                   const char* const* param_keys, const char* const* param_vals) {
  return Guard([&] {
    const auto& entry = Deref<const NDArrayFunctionReg>(fun, "fun");
    const auto arrays = [](const QVNDArrayHandle* handles, uint32_t count, const char* name) {
      // An array that the function does not use may be null; otherwise the array and each handle
      // in it must be set.
      if (count != 0) NotNull(handles, name);
      for (uint32_t i = 0; i < count; ++i) NotNull(handles[i], name);
      // Only the pointer type changes: the body works on the caller's own array of handles, not on
      // a copy.
      return reinterpret_cast<NDArray**>(const_cast<QVNDArrayHandle*>(handles));
    };
    if (entry.num_scalars != 0) CHECK_NOTNULL(scalar_args);
    CHECK_GE(num_params, 0);
    for (int i = 0; i < num_params; ++i) {
      // The inner check covers the array and the outer one the string in it. With no parameters
      // the loop does not run, so both arrays may be null.
      CHECK_NOTNULL(CHECK_NOTNULL(param_keys)[i]);
      CHECK_NOTNULL(CHECK_NOTNULL(param_vals)[i]);
    }
    entry.body(arrays(use_vars, entry.num_use_vars, "use_vars"), const_cast<float*>(scalar_args),
               arrays(mutate_vars, entry.num_mutate_vars, "mutate_vars"), num_params,
               const_cast<char**>(param_keys), const_cast<char**>(param_vals));
  });
}

// Operators of the caller's own.

int QVCustomOpRegister(const char* op_type, CustomOpPropCreator creator) {
  // Both arguments are checked before anything is registered.
  return Guard([&] { op::RegisterCustomOp(CHECK_NOTNULL(op_type), CHECK_NOTNULL(creator)); });
}

// Not in this build.

static int FailWith(const char* message) {
  // Raised inside Guard, so it takes the same way to the caller as a failure in any function
  // above.
  return Guard([&] { LOG(FATAL) << message; });
}

static constexpr char kNoProfiler[] = "Need to compile with USE_PROFILER=1 for Quorvel Profiler";
static constexpr char kNoRtc[] = "Need to compile with USE_CUDA=1 and USE_NVRTC=1 for QVRtc.";

// The entry points stay defined, so a program that refers to them still links and gets an error
// only when it calls one.
int QVSetProfilerConfig() { return FailWith(kNoProfiler); }
int QVSetProfilerState() { return FailWith(kNoProfiler); }
int QVDumpProfile() { return FailWith(kNoProfiler); }
int QVRtcCreate() { return FailWith(kNoRtc); }
int QVRtcPush() { return FailWith(kNoRtc); }
int QVRtcFree() { return FailWith(kNoRtc); }
