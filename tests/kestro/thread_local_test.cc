#include <gtest/gtest.h>
#include <kestro/thread_local.h>

#include <thread>

TEST(ThreadLocalStore, KeepsOneInstanceForEachThreadBeyondItsEnd) {
  using Store = kestro::ThreadLocalStore<int>;
  int* const mine = Store::Get();
  *mine = 1;
  int* other = nullptr;
  std::thread([&other] {
    other = Store::Get();
    EXPECT_EQ(*other, 0);
    *other = 2;
  }).join();
  EXPECT_EQ(Store::Get(), mine);
  EXPECT_EQ(*mine, 1);
  EXPECT_EQ(*other, 2);
}
