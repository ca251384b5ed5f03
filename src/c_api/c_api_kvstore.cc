// The key-value store. Its functions are here for the bindings that link them; the store itself
// comes with a later release.

#include <quorvel/c_api.h>

#include <algorithm>

#include "c_api/c_api_common.h"

using namespace quorvel;

/*! \brief The failure of everything that needs a store, since there is none to be had. */
static int NoStore(QVKVStoreHandle store) {
  return Guard([&] {
    CHECK_NOTNULL(store);
    LOG(FATAL) << "This release has no key-value store";
  });
}

static int Answer(int answer, int* ret) {
  return Guard([&] { *CHECK_NOTNULL(ret) = answer; });
}

int QVKVStoreCreate(const char* type, QVKVStoreHandle* out) {
  return Guard([&] {
    CHECK_NOTNULL(out);
    std::string name = CHECK_NOTNULL(type);
    for (char& c : name) c = 'A' <= c && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    if (name.find("dist") != std::string::npos) {
      LOG(FATAL) << "compile with USE_DIST_KVSTORE=1 to use " << name;
    }
    LOG(FATAL) << "This release has no key-value store";
  });
}

int QVKVStoreFree(QVKVStoreHandle store) { return store == nullptr ? 0 : NoStore(store); }

int QVKVStoreInit(QVKVStoreHandle store, uint32_t, const int*, const QVNDArrayHandle*) {
  return NoStore(store);
}

int QVKVStorePush(QVKVStoreHandle store, uint32_t, const int*, const QVNDArrayHandle*, int) {
  return NoStore(store);
}

int QVKVStorePull(QVKVStoreHandle store, uint32_t, const int*, const QVNDArrayHandle*, int) {
  return NoStore(store);
}

int QVKVStoreSetUpdater(QVKVStoreHandle store, QVKVStoreUpdater, void*) { return NoStore(store); }
int QVKVStoreGetType(QVKVStoreHandle store, const char**) { return NoStore(store); }
int QVKVStoreGetRank(QVKVStoreHandle store, int*) { return NoStore(store); }
int QVKVStoreGetGroupSize(QVKVStoreHandle store, int*) { return NoStore(store); }
int QVKVStoreGetNumDeadNode(QVKVStoreHandle store, int, int*, int) { return NoStore(store); }
int QVKVStoreBarrier(QVKVStoreHandle store) { return NoStore(store); }

int QVKVStoreSendCommmandToServers(QVKVStoreHandle store, int, const char*) {
  return NoStore(store);
}

int QVKVStoreRunServer(QVKVStoreHandle store, QVKVStoreServerController, void*) {
  return NoStore(store);
}

int QVKVStoreSetBarrierBeforeExit(QVKVStoreHandle, int) {
  return Guard([&] { LOG(FATAL) << "compile with USE_DIST_KVSTORE=1 to enable barrier"; });
}

int QVKVStoreIsWorkerNode(int* ret) { return Answer(1, ret); }
int QVKVStoreIsServerNode(int* ret) { return Answer(0, ret); }
int QVKVStoreIsSchedulerNode(int* ret) { return Answer(0, ret); }

int QVInitPSEnv(uint32_t, const char* const*, const char* const*) {
  return Guard([&] {
    LOG(FATAL) << "compile with USE_DIST_KVSTORE=1 to init parameter server's environment";
  });
}
