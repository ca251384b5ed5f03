#include <functional>
#include <thread>

#include "c_api/c_api_testing.h"

namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using Handles = std::vector<QVNDArrayHandle>;

template <typename T = float>
Array Number(T value) {
  return Array({1}, std::vector<T>{value});
}

/*! \brief An array whose memory nobody has written. */
Array Blank(uint32_t size, int device_type, int device_id) {
  QVNDArrayHandle handle = nullptr;
  EXPECT_OK(QVNDArrayCreate(&size, 1, device_type, device_id, 1, &handle));
  return Array(handle);
}

class Store {
 public:
  using Updater = std::function<void(int key, const Array& received, const Array& stored)>;

  explicit Store(const char* type) { EXPECT_OK(QVKVStoreCreate(type, &handle_)); }
  Store(const Store&) = delete;
  ~Store() { EXPECT_OK(QVKVStoreFree(handle_)); }
  operator QVKVStoreHandle() const { return handle_; }

  int Init(int key, QVNDArrayHandle value) { return QVKVStoreInit(handle_, 1, &key, &value); }
  int Push(int key, const Handles& values) {
    return QVKVStorePush(handle_, values.size(), std::vector(values.size(), key).data(),
                         values.data(), 0);
  }
  int Pull(int key, const Handles& values) {
    return QVKVStorePull(handle_, values.size(), std::vector(values.size(), key).data(),
                         values.data(), 0);
  }
  /*! \brief The value of a key that has one element. */
  double operator[](int key) {
    const Array value = Number(-1.0);
    EXPECT_OK(Pull(key, {value}));
    return value.values<double>()[0];
  }

  void SetUpdater(Updater updater) {
    updater_ = std::move(updater);
    const auto call = [](int key, QVNDArrayHandle received, QVNDArrayHandle stored, void* data) {
      (*static_cast<Updater*>(data))(key, Array(received), Array(stored));
    };
    EXPECT_OK(QVKVStoreSetUpdater(handle_, call, &updater_));
  }

 private:
  QVKVStoreHandle handle_ = nullptr;
  Updater updater_;
};

void Add(int key, const Array& received, const Array& stored) {
  EXPECT_OK(InvokeInto("elemwise_add", {stored, received}, stored));
}

class KVStores : public ::testing::TestWithParam<const char*> {
 protected:
  Store store_{GetParam()};
  const Array one_ = Number(1.0f), two_ = Number(2.0f), four_ = Number(4.0f);
};

INSTANTIATE_TEST_SUITE_P(, KVStores, ::testing::Values("local", "device"),
                         [](const auto& info) { return info.param; });

TEST_P(KVStores, CopyTheFirstValueButShareASinglePushedOne) {
  EXPECT_OK(store_.Init(-3, one_));
  EXPECT_OK(store_.Push(5, {one_}));
  Add(0, four_, one_);
  EXPECT_EQ(store_[-3], 1);
  EXPECT_EQ(store_[5], 5);
  EXPECT_FAILS(store_.Init(5, two_), "duplicate init of key 5");
  EXPECT_FAILS(store_.Init(6, Array()), "not initialized");
  EXPECT_FAILS(store_.Pull(6, {two_}), "key 6 has not been inited");
  EXPECT_OK(store_.Init(6, two_));
}

TEST_P(KVStores, SumAnyNumberOfArraysUnderANewKey) {
  for (int key : {1, 2}) {
    EXPECT_OK(store_.Push(key, {one_, two_}));
    EXPECT_EQ(store_[key], 3);
    EXPECT_OK(store_.Push(key, {one_, two_, four_, four_, Number<uint8_t>(200)}));
    EXPECT_EQ(store_[key], 211);
  }
}

TEST_P(KVStores, SumInAnElementTypeThatHoldsTheValues) {
  EXPECT_OK(store_.Push(0, {Number(16777217.0), Number(0.0)}));
  EXPECT_EQ(store_[0], 16777217);
  EXPECT_OK(store_.Push(0, {Number(16777217), Number(2)}));
  EXPECT_EQ(store_[0], 16777219);
  EXPECT_OK(store_.Push(0, {Number<uint8_t>(200), Number<uint8_t>(100)}));
  EXPECT_EQ(store_[0], 300);
  EXPECT_OK(store_.Push(0, {Number(0), Number(0.5)}));
  const Array byte = Number<uint8_t>(9);
  EXPECT_OK(store_.Pull(0, {byte, one_}));
  EXPECT_THAT(byte.values<uint8_t>(), ElementsAre(0));
  EXPECT_THAT(one_.values(), ElementsAre(0.5));
}

TEST_P(KVStores, KeepTheirValueWhenTheyRefuseAPush) {
  EXPECT_OK(store_.Push(0, {one_, two_}));
  EXPECT_FAILS(store_.Push(0, {four_, Array({2}, {1, 2})}), "operands shape mismatchfrom.shape = ");
  EXPECT_FAILS(store_.Push(0, {four_, Blank(1, 2, 0)}), "GPU is not enabled");
  EXPECT_FAILS(store_.Push(0, {Blank(1, 2, 0)}), "GPU is not enabled");
  EXPECT_FAILS(store_.Push(0, {Array()}), "not initialized");
  EXPECT_EQ(store_[0], 3);
}

TEST_P(KVStores, KeepNoSumFromBeforeAFailure) {
  const Array table({1, 1}, {1}), row({1, 1}, {0}), sum({1, 1}, {0});
  EXPECT_OK(store_.Push(0, {table, row}));
  EXPECT_OK(InvokeInto("take", {table, four_}, row));
  EXPECT_OK(store_.Push(0, {table, row}));
  EXPECT_FAILS(QVNDArrayWaitAll(), "index 4 is outside");
  EXPECT_OK(store_.Pull(0, {sum}));
  EXPECT_FAILS(QVNDArrayWaitToRead(sum), "index 4 is outside");
}

TEST_P(KVStores, CallTheUpdaterOnceForEachKey) {
  std::vector<int> updated;
  store_.SetUpdater([&](int key, const Array& received, const Array& stored) {
    updated.push_back(key);
    Add(key, received, stored);
  });
  EXPECT_FAILS(store_.Push(3, {Array({2}, {1, 2}), Array({2}, {1, 2})}), "3 has not been inited");
  const int keys[] = {3, 1, 3};
  const QVNDArrayHandle values[] = {one_, two_, four_};
  EXPECT_OK(QVKVStoreInit(store_, 2, keys, values));
  EXPECT_OK(QVKVStorePush(store_, 3, keys, values, 0));
  EXPECT_THAT(updated, ElementsAre(1, 3));
  EXPECT_EQ(store_[1], 4);
  EXPECT_EQ(store_[3], 6);
}

TEST_P(KVStores, LetTheUpdaterEndItsThread) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizer takes the unwinding of a thread for a null pointer";
#endif
  EXPECT_OK(store_.Init(0, one_));
  store_.SetUpdater([](int, const Array&, const Array&) { pthread_exit(nullptr); });
  std::thread([&] {
    store_.Push(0, {one_});
    ADD_FAILURE() << "The thread goes on";
  }).join();
}

TEST_P(KVStores, GiveALateUpdaterValuesOfItsOwn) {
  EXPECT_OK(store_.Push(0, {one_, two_}));
  EXPECT_OK(store_.Push(1, {one_}));
  store_.SetUpdater(Add);
  EXPECT_OK(store_.Push(0, {four_, four_}));
  EXPECT_OK(store_.Push(1, {two_}));
  EXPECT_EQ(store_[0], 11);
  EXPECT_EQ(store_[1], 3);
  EXPECT_THAT(one_.values(), ElementsAre(1));
}

TEST_P(KVStores, FinishTheirWorkWhenFreed) {
  const uint32_t size = 100003;
  const Array ones({size}, std::vector<float>(size, 1));
  for (const char* bound : {"0", "100", "-1"}) {
    const Environment environment("QUORVEL_KVSTORE_BIGARRAY_BOUND", bound);
    const Array sum = Blank(size, QV_CPU, 0);
    {
      Store store(GetParam());
      EXPECT_OK(store.Push(0, Handles(7, ones)));
      EXPECT_OK(store.Pull(0, {sum}));
    }
    EXPECT_THAT(sum.values(), Each(7));
  }
}

TEST(KVStore, SpreadsItsKeysOverTheDevices) {
  Store store("device");
  const uint32_t sizes[] = {100, 10, 1000, 100, 5};
  for (int key = 0; key < 4; ++key) EXPECT_OK(store.Init(key, Blank(sizes[key], QV_CPU, 0)));
  int devices[5], type;
  store.SetUpdater([&](int key, const Array& received, const Array&) {
    EXPECT_OK(QVNDArrayGetContext(received, &type, &devices[key]));
  });
  for (int key = 0; key < 5; ++key) {
    const Array first = Blank(sizes[key], QV_CPU, 1), second = Blank(sizes[key], QV_CPU, 2);
    if (key == 4) {
      EXPECT_OK(store.Init(key, first));
    }
    EXPECT_OK(store.Push(key, {first, second}));
  }
  const int other = 3 - devices[2];
  EXPECT_THAT(devices, ElementsAre(other, other, ::testing::AnyOf(1, 2), other, other));
}

TEST(KVStore, AnswersAsASingleProcess) {
  const Store store("Local_DEVICE");
  const char* type;
  int rank = -1, size = -1, dead = -1;
  EXPECT_OK(QVKVStoreGetType(store, &type));
  EXPECT_STREQ(type, "local_device");
  EXPECT_OK(QVKVStoreGetRank(store, &rank));
  EXPECT_OK(QVKVStoreGetGroupSize(store, &size));
  EXPECT_OK(QVKVStoreGetNumDeadNode(store, 1, &dead, 60));
  EXPECT_THAT((std::vector{rank, size, dead}), ElementsAre(0, 1, 0));
  int is_worker = -1, is_server = -1, is_scheduler = -1;
  EXPECT_OK(QVKVStoreIsWorkerNode(&is_worker));
  EXPECT_OK(QVKVStoreIsServerNode(&is_server));
  EXPECT_OK(QVKVStoreIsSchedulerNode(&is_scheduler));
  EXPECT_THAT((std::vector{is_worker, is_server, is_scheduler}), ElementsAre(1, 0, 0));
  EXPECT_OK(QVKVStoreBarrier(store));
  EXPECT_OK(QVKVStoreSendCommmandToServers(store, 0, "stop"));
  EXPECT_OK(QVKVStoreRunServer(
      store, [](int, const char*, void*) { ADD_FAILURE(); }, nullptr));
  EXPECT_FAILS(QVKVStoreSetBarrierBeforeExit(store, 0), "USE_DIST_KVSTORE=1 to enable barrier");
  EXPECT_FAILS(QVKVStoreSetUpdater(store, nullptr, nullptr), "invalid updater");
}

TEST(KVStoreDeathTest, LetsTheProcessExitInMidSum) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        Store local("local");
        Store device("device");
        const Array large = Blank(1 << 21, QV_CPU, 0);
        for (int i = 0; i < 20; ++i) {
          for (Store* store : {&local, &device}) {
            store->Push(i % 4, Handles(4, large));
            store->Pull(i % 4, {large});
          }
        }
        std::exit(::testing::Test::HasFailure());
      },
      ::testing::ExitedWithCode(0), "^$");
}

}  // namespace
