/*
 * Checks that StartThread shields a new thread from its creator's settings, since Linux threads
 * otherwise inherit both the core affinity and the rounding mode.
 */
#include <fenv.h>
#include <gtest/gtest.h>
#include <kestro/process.h>
#include <sched.h>

TEST(StartThread, GivesAThreadAllCoresOfTheProcessWhoeverAsks) {
  cpu_set_t all, one;
  ASSERT_EQ(sched_getaffinity(0, sizeof(all), &all), 0);
  CPU_ZERO(&one);
  CPU_SET(sched_getcpu(), &one);
  ASSERT_EQ(sched_setaffinity(0, sizeof(one), &one), 0);
  cpu_set_t given;
  kestro::StartThread([&] { sched_getaffinity(0, sizeof(given), &given); }).join();
  EXPECT_TRUE(CPU_EQUAL(&given, &all));
  // Undoes the pinning, which would otherwise slow or distort later tests on this thread.
  sched_setaffinity(0, sizeof(all), &all);
}

TEST(StartThread, GivesAThreadTheDefaultArithmeticWhoeverAsks) {
  int rounding = -1;
  fesetround(FE_UPWARD);
  kestro::StartThread([&] { rounding = fegetround(); }).join();
  fesetround(FE_TONEAREST);
  EXPECT_EQ(rounding, FE_TONEAREST);
}
