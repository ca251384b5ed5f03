/*
 * Counts live objects to show that each thread gets an instance of its own.
 */
#include <gtest/gtest.h>
#include <kestro/thread_local.h>

#include <thread>

namespace {

struct Counted {
  Counted() { ++alive; }
  ~Counted() { --alive; }
  static inline int alive = 0;
};

}  // namespace

TEST(ThreadLocalStore, KeepsOneInstanceForEachThreadUntilItEnds) {
  using Store = kestro::ThreadLocalStore<Counted>;
  Counted* const mine = Store::Get();
  std::thread([mine] {
    EXPECT_NE(Store::Get(), mine);
    EXPECT_EQ(Counted::alive, 2);
  }).join();
  // join returns after the thread's destructors have run, so only this thread's instance is left.
  EXPECT_EQ(Counted::alive, 1);
  EXPECT_EQ(Store::Get(), mine);
}
