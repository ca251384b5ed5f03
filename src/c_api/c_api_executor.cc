/*
 * Binds a symbol to arrays and devices and runs the resulting executor for C callers. The three
 * bind functions form a chain in which each shorter one fills in defaults, so the work is done in
 * QVExecutorBindEX. The handle is the Executor pointer itself, which the caller gives back through
 * QVExecutorFree. Forward, Backward, the outputs, the printed text and the monitor all work on
 * that handle.
 */
#include <quorvel/c_api.h>
#include <quorvel/executor.h>

#include <map>
#include <sstream>

#include "c_api/c_api_common.h"

using namespace quorvel;

int QVExecutorBind(QVSymbolHandle symbol, int device_type, int device_id, uint32_t arg_count,
                   const QVNDArrayHandle* arg_arrays, const QVNDArrayHandle* grad_arrays,
                   const uint32_t* grad_requests, uint32_t aux_count,
                   const QVNDArrayHandle* aux_arrays, QVExecutorHandle* out_executor) {
  // Zero groups let the three group arrays be null, so every argument array falls to the default
  // device unless the executor decides by other means than groups.
  return QVExecutorBindX(symbol, device_type, device_id, 0, nullptr, nullptr, nullptr, arg_count,
                         arg_arrays, grad_arrays, grad_requests, aux_count, aux_arrays,
                         out_executor);
}

int QVExecutorBindX(QVSymbolHandle symbol, int device_type, int device_id, uint32_t group_count,
                    const char* const* group_names, const int* group_device_types,
                    const int* group_device_ids, uint32_t arg_count,
                    const QVNDArrayHandle* arg_arrays, const QVNDArrayHandle* grad_arrays,
                    const uint32_t* grad_requests, uint32_t aux_count,
                    const QVNDArrayHandle* aux_arrays, QVExecutorHandle* out_executor) {
  return QVExecutorBindEX(symbol, device_type, device_id, group_count, group_names,
                          group_device_types, group_device_ids, arg_count, arg_arrays, grad_arrays,
                          grad_requests, aux_count, aux_arrays, nullptr, out_executor);
}

int QVExecutorBindEX(QVSymbolHandle symbol, int device_type, int device_id, uint32_t group_count,
                     const char* const* group_names, const int* group_device_types,
                     const int* group_device_ids, uint32_t arg_count,
                     const QVNDArrayHandle* arg_arrays, const QVNDArrayHandle* grad_arrays,
                     const uint32_t* grad_requests, uint32_t aux_count,
                     const QVNDArrayHandle* aux_arrays, QVExecutorHandle shared_executor,
                     QVExecutorHandle* out_executor) {
  return Guard([&] {
    CHECK_NOTNULL(out_executor);
    const auto& graph = Deref<zorbel::Symbol>(symbol, "symbol");
    const Context default_ctx = MakeContext(device_type, device_id);
    std::map<std::string, Context> group2ctx;
    // The group arrays are required just when there are groups, which is what lets QVExecutorBind
    // pass null for them.
    if (group_count != 0) {
      CHECK_NOTNULL(group_names);
      CHECK_NOTNULL(group_device_types);
      CHECK_NOTNULL(group_device_ids);
    }
    for (uint32_t i = 0; i < group_count; ++i) {
      // A group name given twice keeps the device of its last mention, since the assignment
      // replaces the earlier one.
      group2ctx[CHECK_NOTNULL(group_names[i])] =
          MakeContext(group_device_types[i], group_device_ids[i]);
    }
    const std::vector<NDArray> args = CopyArrays(arg_arrays, arg_count, "arg_arrays");
    if (arg_count != 0) CHECK_NOTNULL(grad_arrays);
    // Arguments start out with an empty gradient array and kNullOp, and the loop fills in those
    // that have a gradient handle. With three arguments and handles {a, null, c}, entry 1 keeps
    // these defaults and grad_requests[1] is not read.
    std::vector<NDArray> grads(arg_count);
    Requests requests(arg_count, kNullOp);
    for (uint32_t i = 0; i < arg_count; ++i) {
      if (grad_arrays[i] == nullptr) continue;
      grads[i] = *static_cast<NDArray*>(grad_arrays[i]);
      // The request list is checked here and not up front, so it may be null when no argument has
      // a gradient.
      requests[i] = static_cast<OpReqType>(CHECK_NOTNULL(grad_requests)[i]);
    }
    *out_executor = Executor::Bind(graph, default_ctx, group2ctx, args, grads, requests,
                                   CopyArrays(aux_arrays, aux_count, "aux_arrays"),
                                   static_cast<Executor*>(shared_executor));
  });
}

int QVExecutorFree(QVExecutorHandle executor) {
  // Deleting null does nothing, so a null handle is accepted.
  delete static_cast<Executor*>(executor);
  return 0;
}

int QVExecutorForward(QVExecutorHandle executor, int is_train) {
  return Guard([&] { Deref<Executor>(executor, "executor").Forward(is_train != 0); });
}

int QVExecutorBackward(QVExecutorHandle executor, uint32_t head_count,
                       const QVNDArrayHandle* head_grads) {
  return Guard([&] {
    // A head_count of 0 passes an empty list to Backward, and head_grads may then be null.
    Deref<Executor>(executor, "executor")
        .Backward(CopyArrays(head_grads, head_count, "head_grads"));
  });
}

int QVExecutorOutputs(QVExecutorHandle executor, uint32_t* out_count,
                      QVNDArrayHandle** out_arrays) {
  return Guard([&] {
    QVAPIThreadLocalEntry::Get<QVExecutorOutputs>()->ReturnObjects(
        Deref<Executor>(executor, "executor").outputs(), out_count, out_arrays);
  });
}

int QVExecutorPrint(QVExecutorHandle executor, const char** out_text) {
  return Guard([&] {
    CHECK_NOTNULL(out_text);
    std::ostringstream os;
    // The text is gathered in a local stream, which ends with this call, so the thread's entry has
    // to take it over before a pointer goes out.
    Deref<Executor>(executor, "executor").Print(os);
    *out_text = QVAPIThreadLocalEntry::Get()->ReturnText(os.str());
  });
}

int QVExecutorSetMonitorCallback(QVExecutorHandle executor, QVExecutorMonitorCallback callback,
                                 void* callback_data) {
  return Guard([&] {
    CHECK(callback != nullptr) << "invalid callback";
    // The lambda copies the function pointer and the data pointer, but not what callback_data
    // points to. The caller must keep that alive for as long as the executor may call back.
    Deref<Executor>(executor, "executor")
        .SetMonitorCallback([callback, callback_data](const char* name, void* array) {
          callback(name, array, callback_data);
        });
  });
}
