/*
 * Checks how the ResourceManager of a thread hands out workspaces and its random generator, and
 * what becomes of them when a request fails or the thread ends. Several tests start threads of
 * their own, because each thread has its own manager, which starts afresh. Work on the generator
 * goes through the engine, which orders it by the variable of the resource.
 */
#include <quorvel/resource.h>
#include <vexil/random.h>

#include <memory>
#include <new>
#include <thread>

#include "testing.h"

namespace quorvel {
namespace {

Resource Request(ResourceRequest::Type type) { return ResourceManager::Get()->Request({}, type); }

TEST(ResourceManager, GrantsWorkspacesInTurnAndOneGenerator) {
  const Resource first = Request(ResourceRequest::kTempSpace);
  for (int i = 1; i < 9; ++i) {
    const Context ctx{i % 2 == 0 ? Context::kCPU : Context::kCPUPinned, i};
    const Resource next = ResourceManager::Get()->Request(ctx, ResourceRequest::kTempSpace);
    // Requests take the four workspaces in turn, whatever the device, so the fourth and the eighth
    // return to the first one.
    EXPECT_EQ(next.id, (first.id + i) % 4);
    EXPECT_EQ(next.var == first.var, i % 4 == 0);
  }
  EXPECT_EQ(Request(ResourceRequest::kRandom).var, Request(ResourceRequest::kRandom).var);
  EXPECT_ERROR(first.get_random(), "(1 vs. 0)");
  EXPECT_ERROR(Request(ResourceRequest::Type(2)), "Unknown supported type 2");
  EXPECT_ERROR(ResourceManager::Get()->Request({Context::kGPU, 0}, ResourceRequest::kRandom),
               "GPU is not enabled");
}

TEST(ResourceManager, AWorkspaceSurvivesARequestThatFails) {
  const Resource resource = Request(ResourceRequest::kTempSpace);
  void* const block = resource.get_space_internal(100);
  // A smaller request gets the block that is already there, whereas host space comes from a
  // separate block.
  EXPECT_EQ(resource.get_space_internal(50), block);
  EXPECT_NE((resource.get_host_space_typed<1, char>(vexil::Shape1(50)).dptr_), block);
  // 2^60 bytes cannot be had. The workspace must then be able to allocate again, which the write
  // to the last element of a new tensor tests.
  EXPECT_THROW(resource.get_space_internal(size_t{1} << 60), std::bad_alloc);
  const auto space = resource.get_space_typed<vexil::cpu, 2, float>(vexil::Shape2(3, 4), nullptr);
  space[2][3] = 1;
}

TEST(ResourceManager, SeedsTheGeneratorOfItsThreadInTheOrderOfThePushes) {
  const auto sample = [] {
    const Resource random = Request(ResourceRequest::kRandom);
    float sample;
    Engine::Get()->PushSync(
        [random, &sample](RunContext) {
          vexil::Tensor<vexil::cpu, 1, float> out(&sample, vexil::Shape1(1));
          random.get_random()->SampleUniform(&out);
        },
        Context(), {}, {random.var});
    // Seeding is requested after the draw was pushed, so it must affect only the next draw, even
    // if this one has not run yet.
    ResourceManager::Get()->SeedRandom(1);
    // The pushed function writes to a local variable, so it must have finished before the lambda
    // returns.
    Engine::Get()->WaitForVar(random.var);
    return sample;
  };
  // Seeding the manager with 1 must give the same numbers as a generator made with 127.
  vexil::Random random(127);
  float expected;
  vexil::Tensor<vexil::cpu, 1, float> out(&expected, vexil::Shape1(1));
  random.SampleUniform(&out);
  float unseeded;
  std::thread([&] {
    // The first draw comes before any seeding in this thread, and the second follows the seeding
    // done by the first.
    unseeded = sample();
    EXPECT_EQ(sample(), expected);
  }).join();
  // A new thread draws what the other drew at first, so the seeding there has not touched it.
  std::thread([&] { EXPECT_EQ(sample(), unseeded); }).join();
}

TEST(ResourceManager, LeavesOfAThreadThatHasEndedOnlyWhatIsStillInUse) {
  Resource bound;
  std::weak_ptr<void> unused;
  std::thread([&] {
    bound = Request(ResourceRequest::kTempSpace);
    unused = Request(ResourceRequest::kTempSpace).ptr_;
  }).join();
  // Only a weak pointer is left to the second workspace, so it must be gone with its thread. The
  // first is still held by a Resource and must remain writable.
  EXPECT_TRUE(unused.expired());
  *bound.get_space<float>(100) = 1;
}

TEST(ResourceManager, NeedsAWorkspace) {
  for (const char* count : {"0", "-3", "2x"}) {
    // The variable is read when a thread first gets its manager, so each value needs a new thread.
    // After the failure, the same thread must succeed once the value is valid, and a single
    // workspace always has id 0.
    std::thread([count] {
      setenv("QUORVEL_CPU_TEMP_COPY", count, 1);
      EXPECT_ERROR(ResourceManager::Get(), "QUORVEL_CPU_TEMP_COPY");
      setenv("QUORVEL_CPU_TEMP_COPY", "1", 1);
      EXPECT_EQ(Request(ResourceRequest::kTempSpace).id, 0);
    }).join();
  }
  // Threads of later tests would otherwise get a single workspace too.
  unsetenv("QUORVEL_CPU_TEMP_COPY");
}

}  // namespace
}  // namespace quorvel
