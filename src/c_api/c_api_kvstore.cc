/*
 * Offers a key-value store of arrays to C callers. QVKVStoreCreate releases a KVStore to the
 * caller as a raw handle, which lives until QVKVStoreFree deletes it. The calls in between turn
 * the handle into a reference with Store, convert C arrays and strings, and forward to the store
 * inside Guard, whose result is the status they return. The three role queries need no store: they
 * report a worker that is neither server nor scheduler.
 */
#include <quorvel/c_api.h>
#include <quorvel/kvstore.h>

#include "c_api/c_api_common.h"

using namespace quorvel;

static KVStore& Store(QVKVStoreHandle store) { return Deref<KVStore>(store, "store"); }

static std::vector<int> Keys(const int* keys, uint32_t num) {
  // With num 0 the pointer may be null and the result is empty; otherwise num keys are copied out
  // of the caller's memory.
  if (num != 0) CHECK_NOTNULL(keys);
  return std::vector<int>(keys, keys + num);
}

static int Answer(int answer, int* ret) {
  return Guard([&] { *CHECK_NOTNULL(ret) = answer; });
}

int QVKVStoreCreate(const char* type, QVKVStoreHandle* out) {
  return Guard([&] {
    CHECK_NOTNULL(out);
    *out = KVStore::Create(CHECK_NOTNULL(type)).release();
  });
}

int QVKVStoreFree(QVKVStoreHandle store) {
  // Deleting null does nothing, so freeing a null handle succeeds.
  delete static_cast<KVStore*>(store);
  return 0;
}

int QVKVStoreInit(QVKVStoreHandle store, uint32_t num, const int* keys,
                  const QVNDArrayHandle* vals) {
  return Guard([&] { Store(store).Init(Keys(keys, num), CopyArrays(vals, num, "vals")); });
}

int QVKVStorePush(QVKVStoreHandle store, uint32_t num, const int* keys, const QVNDArrayHandle* vals,
                  int priority) {
  return Guard(
      [&] { Store(store).Push(Keys(keys, num), CopyArrays(vals, num, "vals"), priority); });
}

int QVKVStorePull(QVKVStoreHandle store, uint32_t num, const int* keys, const QVNDArrayHandle* vals,
                  int priority) {
  return Guard([&] {
    // Pull gets pointers to the caller's own NDArray objects, so that it can write to them, and
    // not the vector from CopyArrays that Push passes.
    std::vector<NDArray*> arrays;
    for (uint32_t i = 0; i < num; ++i) {
      arrays.push_back(&Deref<NDArray>(CHECK_NOTNULL(vals)[i], "vals"));
    }
    Store(store).Pull(Keys(keys, num), arrays, priority);
  });
}

int QVKVStoreSetUpdater(QVKVStoreHandle store, QVKVStoreUpdater updater, void* data) {
  return Guard([&] {
    CHECK(updater) << "invalid updater";
    Store(store).set_updater([updater, data](int key, const NDArray& received, NDArray* stored) {
      // Both arrays are new heap objects that nothing here deletes: they become the updater's, to
      // be released with QVNDArrayFree. The lambda keeps data as a bare pointer, which must stay
      // valid for as long as the store may call the updater.
      updater(key, new NDArray(received), new NDArray(*stored), data);
    });
  });
}

int QVKVStoreGetType(QVKVStoreHandle store, const char** type) {
  return Guard([&] { *CHECK_NOTNULL(type) = Store(store).type().c_str(); });
}

int QVKVStoreGetRank(QVKVStoreHandle store, int* rank) {
  return Guard([&] { *CHECK_NOTNULL(rank) = Store(store).get_rank(); });
}

int QVKVStoreGetGroupSize(QVKVStoreHandle store, int* size) {
  return Guard([&] { *CHECK_NOTNULL(size) = Store(store).get_group_size(); });
}

int QVKVStoreGetNumDeadNode(QVKVStoreHandle store, int node_id, int* number, int timeout_sec) {
  return Guard(
      [&] { *CHECK_NOTNULL(number) = Store(store).get_num_dead_node(node_id, timeout_sec); });
}

int QVKVStoreBarrier(QVKVStoreHandle store) {
  return Guard([&] { Store(store).Barrier(); });
}

int QVKVStoreSendCommmandToServers(QVKVStoreHandle store, int cmd_id, const char* cmd_body) {
  return Guard([&] { Store(store).SendCommandToServers(cmd_id, CHECK_NOTNULL(cmd_body)); });
}

int QVKVStoreRunServer(QVKVStoreHandle store, QVKVStoreServerController controller, void* data) {
  return Guard([&] {
    Store(store).RunServer([controller, data](int head, const std::string& body) {
      // The text belongs to body, so a controller that needs it after returning must copy it.
      controller(head, body.c_str(), data);
    });
  });
}

int QVKVStoreSetBarrierBeforeExit(QVKVStoreHandle store, int barrier_before_exit) {
  return Guard([&] { Store(store).set_barrier_before_exit(barrier_before_exit != 0); });
}

int QVKVStoreIsWorkerNode(int* ret) { return Answer(1, ret); }
int QVKVStoreIsServerNode(int* ret) { return Answer(0, ret); }
int QVKVStoreIsSchedulerNode(int* ret) { return Answer(0, ret); }

int QVInitPSEnv(uint32_t, const char* const*, const char* const*) {
  return Guard([&] {
    LOG(FATAL) << "compile with USE_DIST_KVSTORE=1 to init parameter server's environment";
  });
}
