#include <gtest/gtest.h>
#include <kestro/parallel.h>

#include <atomic>
#include <stdexcept>
#include <vector>

TEST(ParallelFor, VisitsEachElementOnce) {
  for (size_t count : {0, 1, 7, 1000, 100003}) {
    std::vector<int> visits(count);
    kestro::ParallelFor(count, 16, [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) ++visits[i];
    });
    EXPECT_EQ(visits, std::vector<int>(count, 1));
  }
}

TEST(ParallelFor, BringsAnExceptionToItsCaller) {
  EXPECT_THROW(kestro::ParallelFor(1000, 1,
                                   [](size_t begin, size_t) {
                                     if (begin > 500) throw std::runtime_error("late");
                                   }),
               std::runtime_error);
}
