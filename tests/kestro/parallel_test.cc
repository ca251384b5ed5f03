/*
 * Exercises the parallel loops under conditions that strain a shared set of threads: nested loops
 * from many callers, exceptions, forks, and threads that cannot be created. Most bodies count
 * visits, so that an element left out or taken twice shows up as a wrong number. Plain counters
 * are used where each task has a cell to itself, and atomics where tasks share one.
 */
#include <kestro/parallel.h>
#include <omp.h>
#include <pthread.h>

#include <atomic>
#include <cstdlib>
#include <future>
#include <stdexcept>
#include <thread>
#include <vector>

#include "testing.h"

TEST(ParallelFor, VisitsEachElementOnce) {
  for (size_t count : {0, 1, 7, 1000, 100003}) {
    std::vector<int> visits(count);
    kestro::ParallelFor(count, 16, [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) ++visits[i];
    });
    EXPECT_EQ(visits, std::vector<int>(count, 1));
  }
}

TEST(ParallelFor, HasTheDefaultNumberOfThreadsWhateverTheCallerHas) {
  // omp_set_num_threads changes the setting of the calling thread only, so a fresh thread still
  // reports the default.
  const int by_default = std::async(std::launch::async, omp_get_max_threads).get();
  omp_set_num_threads(by_default + 1);
  EXPECT_EQ(kestro::MaxThreads(), by_default);
}

TEST(ParallelFor, BringsAnExceptionToItsCaller) {
  // Some range must end at 1000, so at least one call throws however the loop is divided.
  EXPECT_THROW(kestro::ParallelFor(1000, 1,
                                   [](size_t, size_t end) {
                                     if (end > 500) throw std::runtime_error("late");
                                   }),
               std::runtime_error);
  std::atomic<size_t> visited{0};
  kestro::ParallelFor(1000, 1, [&](size_t begin, size_t end) { visited += end - begin; });
  EXPECT_EQ(visited, 1000) << "the next loop knows nothing of it";
}

TEST(ParallelFor, ServesLoopsWithinLoopsOfManyCallers) {
  std::vector<std::future<bool>> callers;
  for (int caller = 0; caller < 12; ++caller) {
    callers.push_back(std::async(std::launch::async, [] {
      std::vector<int> visits(9 * 20);
      for (int round = 0; round < 200; ++round) {
        kestro::ParallelFor(9, 1, [&](size_t row, size_t end) {
          for (; row < end; ++row) {
            // Each pair of row and column has its own cell, for example row 2 and column 5 use
            // cell 45, so the increments need no atomics.
            kestro::ParallelTasks(20, [&](size_t column, size_t) { ++visits[row * 20 + column]; });
          }
        });
      }
      return visits == std::vector<int>(9 * 20, 200);
    }));
  }
  for (auto& all_once : callers) EXPECT_TRUE(all_once.get());
}

TEST(ParallelFor, DoesWithoutThreadsThatCannotBeMade) {
  // This style runs the test binary anew for the child, which therefore starts without threads
  // left over from earlier tests.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [] {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    // No address space holds a stack of 2^60 bytes, so creating a thread with the default
    // attributes fails from here on.
    pthread_attr_setstacksize(&attributes, size_t{1} << 60);
    pthread_setattr_default_np(&attributes);
    std::atomic<int> visited{0};
    kestro::ParallelFor(100, 1, [&](size_t begin, size_t end) { visited += end - begin; });
    // The exit status carries the count, and 100 fits into its eight bits. _Exit skips the
    // destructors and exit handlers.
    std::_Exit(visited);
  };
  EXPECT_EXIT(run(), ::testing::ExitedWithCode(100), "");
}

TEST(ParallelFor, GoesOnInAForkedProcess) {
  const auto loop = [] { kestro::ParallelFor(100, 1, [](size_t, size_t) {}); };
  for (int round = 0; round < 30; ++round) {
    // The fork comes while helpers wake up or fall asleep.
    loop();
    std::this_thread::sleep_for(std::chrono::microseconds(30 * round));
    ExpectInFork([&] {
      for (int i = 0; i < 3; ++i) loop();
    });
  }
}

TEST(ParallelTasks, WakesAllThreadsAndGivesEachASlotOfItsOwn) {
  const size_t threads = kestro::MaxThreads();
  for (int round = 0; round < 3; ++round) {
    std::vector<int> tasks_in_slot(threads);
    std::atomic<size_t> arrived{0};
    kestro::ParallelTasks(threads, [&](size_t, size_t slot) {
      ++tasks_in_slot.at(slot);
      // Each task waits until all have arrived, so the loop ends only if every task has a thread
      // to itself. With one thread too few it would hang.
      for (++arrived; arrived < threads;) std::this_thread::yield();
    });
    EXPECT_EQ(tasks_in_slot, std::vector<int>(threads, 1));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // until the helpers sleep
  }
}
