/*
 * Drives ThreadedIter, which produces items on another thread and hands them over in order, with a
 * producer that can be told to fail. Counter supplies the two callbacks, one to fill a cell and
 * one to start over, and Rest collects what remains of a pass. The tests change Counter's fields
 * between passes and watch how errors, rewinding and destruction reach the consumer. The last one
 * keeps a reader running while the process exits.
 */
#include <kestro/threadediter.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <stdexcept>
#include <thread>
#include <vector>

#include "testing.h"

using kestro::ThreadedIter;

namespace {

/*! \brief Counts from 0 to `end`, and fails instead of giving the item `bad`. */
struct Counter {
  int end = 5;
  int bad = -1;
  int next = 0;
  std::atomic<int> cells{0};
  bool reset_fails = false;

  void Start(ThreadedIter<int>* iter) {
    iter->Init(
        [this](int** cell) {
          // A null cell asks for a new one, and otherwise a used cell is filled again, so cells
          // counts the allocations.
          if (*cell == nullptr) {
            *cell = new int;
            ++cells;
          }
          // Throws before next moves on, so the producer stays at the bad item until it is reset.
          if (next == bad) throw std::runtime_error("bad item");
          **cell = next;
          // With end = 5 the items are 0 to 4. The sixth call returns false, and its cell is not
          // delivered.
          return next++ != end;
        },
        [this] {
          if (reset_fails) throw std::runtime_error("no way back");
          next = 0;
        });
  }
};

std::vector<int> Rest(ThreadedIter<int>* iter) {
  std::vector<int> items;
  while (iter->Next()) items.push_back(iter->Value());
  return items;
}

}  // namespace

TEST(ThreadedIter, GivesEveryPassInOrderWithFewCells) {
  Counter counter;
  counter.end = 1000;
  ThreadedIter<int> iter;
  iter.set_max_capacity(3);
  counter.Start(&iter);
  EXPECT_ERROR(iter.Value(), "Calling Value at beginning or end?");
  for (int pass = 0; pass < 3; ++pass) {
    EXPECT_TRUE(iter.Next());
    EXPECT_TRUE(iter.Next());
    EXPECT_EQ(iter.Value(), 1);
    // Rewinds in the middle of a pass. Items already produced must be dropped, or the full count
    // of 1000 below would be off.
    iter.BeforeFirst();
    const std::vector<int> items = Rest(&iter);
    EXPECT_EQ(items.size(), 1000U);
    EXPECT_EQ(items.back(), 999);
    EXPECT_FALSE(iter.Next());
    iter.BeforeFirst();
  }
  // Three cells may wait in the queue while the consumer holds a fourth.
  EXPECT_LE(counter.cells, 4);
  iter.Destroy();
  EXPECT_FALSE(iter.Next());
  iter.BeforeFirst();
}

TEST(ThreadedIter, ThrowsWhatTheProducerThrewBehindTheCellsBefore) {
  Counter counter;
  counter.bad = 2;
  ThreadedIter<int> iter;
  counter.Start(&iter);
  for (int pass = 0; pass < 2; ++pass) {
    EXPECT_TRUE(iter.Next());
    EXPECT_TRUE(iter.Next());
    // Items 0 and 1 come first, as the error keeps its place in the order. It is thrown again
    // until BeforeFirst.
    EXPECT_THROW(iter.Next(), std::runtime_error);
    EXPECT_THROW(iter.Next(), std::runtime_error);
    iter.BeforeFirst();
  }
  counter.reset_fails = true;
  EXPECT_THROW(iter.BeforeFirst(), std::runtime_error);
  // A failed reset leaves the iterator in error, and a later BeforeFirst that succeeds repairs it.
  EXPECT_THROW(iter.Next(), std::runtime_error);
  counter.reset_fails = false;
  counter.bad = -1;
  iter.BeforeFirst();
  EXPECT_EQ(Rest(&iter).size(), 5U);
}

TEST(ThreadedIter, SaysWhenItCannotGoBack) {
  ThreadedIter<int> iter;
  // Without a second callback there is no way to start over.
  iter.Init([](int**) { return false; });
  EXPECT_FALSE(iter.Next());
  EXPECT_ERROR(iter.BeforeFirst(), "BeforeFirst is not supported");
}

TEST(ThreadedIterDeathTest, ServesOtherThreadsUntilTheProcessIsGone) {
  static const auto exit_beside_a_reader = [] {
    static struct Global {
      std::thread reader;
      std::atomic<int> taken{0};
      std::atomic<bool> stop{false};
      ~Global() {
        // Runs during exit and waits until the reader has taken at least one more item, so the
        // iterator must still work at that point.
        for (const int before = taken; taken == before;) std::this_thread::yield();
        stop = true;
        reader.join();
      }
    } global;
    // Never deleted, since the reader uses it until the process ends.
    auto* iter = new ThreadedIter<int>;
    iter->Init([](int** cell) {
      if (*cell == nullptr) *cell = new int;
      return true;
    });
    global.reader = std::thread([iter] {
      for (; !global.stop; ++global.taken) {
        // Status 1 instead of 7 would show that the iterator ended early.
        if (!iter->Next()) _exit(1);
      }
    });
    std::exit(7);
  };
  EXPECT_EXIT(exit_beside_a_reader(), ::testing::ExitedWithCode(7), "");
}
