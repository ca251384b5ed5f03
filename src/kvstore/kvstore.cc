// The store of a single process, the only kind there is.
#include <quorvel/kvstore.h>

#include <map>
#include <unordered_map>

#include "kvstore/comm.h"

namespace quorvel {
namespace kvstore {
namespace {

/*! \brief The values of each key, in the order in which they were given. */
template <typename Value>
std::map<int, std::vector<Value>> GroupKVPairs(const std::vector<int>& keys,
                                               const std::vector<Value>& values) {
  CHECK_EQ(keys.size(), values.size());
  std::map<int, std::vector<Value>> groups;
  for (size_t i = 0; i < keys.size(); ++i) groups[keys[i]].push_back(values[i]);
  return groups;
}

class KVStoreLocal : public KVStore {
 public:
  explicit KVStoreLocal(std::unique_ptr<Comm> comm) : comm_(std::move(comm)) {}

  void Init(const std::vector<int>& keys, const std::vector<NDArray>& values) override {
    CHECK_EQ(keys.size(), values.size());
    for (size_t i = 0; i < keys.size(); ++i) {
      CHECK(local_.find(keys[i]) == local_.end()) << "duplicate init of key " << keys[i];
      CHECK(!values[i].is_none()) << "the value of key " << keys[i] << " is not initialized";
      local_.emplace(keys[i], Stored{values[i].Copy(Context()), false});
      comm_->Init(keys[i], values[i].shape());
    }
  }

  void Push(const std::vector<int>& keys, const std::vector<NDArray>& values,
            int priority) override {
    for (const auto& [key, group] : GroupKVPairs(keys, values)) {
      if (!updater_) {
        local_.insert_or_assign(key, Stored{comm_->Reduce(key, group, priority), true});
        continue;
      }
      Stored& stored = Find(key);
      // Copied before the sum overwrites it, but replaced only if the sum is not refused.
      const NDArray own = stored.borrowed ? stored.value.Copy(Context()) : stored.value;
      const NDArray merged = comm_->Reduce(key, group, priority);
      stored = {own, false};
      updater_(key, merged, &stored.value);
    }
  }

  void Pull(const std::vector<int>& keys, const std::vector<NDArray*>& values,
            int priority) override {
    for (const auto& [key, group] : GroupKVPairs(keys, values)) {
      comm_->Broadcast(Find(key).value, group, priority);
    }
  }

 private:
  struct Stored {
    NDArray value;
    /*! \brief It is a merge buffer or an array of the caller's, which no updater may change. */
    bool borrowed;
  };

  Stored& Find(int key) {
    const auto it = local_.find(key);
    CHECK(it != local_.end() && !it->second.value.is_none())
        << "key " << key << " has not been inited";
    return it->second;
  }

  std::unique_ptr<Comm> comm_;
  std::unordered_map<int, Stored> local_;
};

}  // namespace
}  // namespace kvstore

std::unique_ptr<KVStore> KVStore::Create(const std::string& type_name) {
  std::string name = type_name;
  for (char& c : name) c = 'A' <= c && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
  if (name.find("dist") != std::string::npos) {
    LOG(FATAL) << "compile with USE_DIST_KVSTORE=1 to use " << name;
  }
  std::unique_ptr<kvstore::Comm> comm;
  if (name.find("device") != std::string::npos) {
    comm = std::make_unique<kvstore::CommDevice>();
  } else {
    comm = std::make_unique<kvstore::CommCPU>();
  }
  std::unique_ptr<KVStore> store = std::make_unique<kvstore::KVStoreLocal>(std::move(comm));
  store->type_ = name;
  return store;
}

}  // namespace quorvel
