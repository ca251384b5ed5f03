/*
 * Checks that pool blocks freed on short-lived threads are handed out again to the thread that
 * allocates.
 */
#include "common/pool.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>
#include <vector>

namespace quorvel::common {
namespace {

TEST(Pool, BlocksFreedByThreadsThatEndServeOthers) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "blocks come from the heap";
#endif
  std::set<void*> seen;
  for (int round = 0; round < 100; ++round) {
    std::vector<void*> blocks(100);
    for (void*& block : blocks) block = PoolAllocate(200);
    EXPECT_EQ(std::set<void*>(blocks.begin(), blocks.end()).size(), blocks.size());
    seen.insert(blocks.begin(), blocks.end());
    std::thread([&blocks] {
      for (void* block : blocks) PoolFree(block, 200);
    }).join();
  }
  // 10000 blocks are handed out in all; without reuse across threads, far more than 500 addresses
  // would appear.
  EXPECT_LT(seen.size(), 500u);
}

}  // namespace
}  // namespace quorvel::common
