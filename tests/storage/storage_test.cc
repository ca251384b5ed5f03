/*
 * Checks that Storage gives usable, separate blocks of very different sizes and throws when it
 * cannot. It also checks that a device that is not supported, or that has given nothing, is
 * refused with a message.
 */
#include <quorvel/storage.h>

#include <cstdint>
#include <cstring>
#include <new>

#include "testing.h"

namespace quorvel {
namespace {

TEST(Storage, GivesAlignedMemoryOfAnySize) {
  Storage* storage = Storage::Get();
  // Around the sizes at which blocks begin to be kept, and to have huge pages.
  for (size_t size : {size_t{0}, size_t{1}, size_t{131071}, size_t{131072}, size_t{4194303},
                      size_t{4194304}, size_t{70000000}}) {
    // Later rounds may be given blocks that earlier ones returned, and these must be just as
    // usable.
    for (int round = 0; round < 3; ++round) {
      const Storage::Handle first = storage->Alloc(size, Context());
      const Storage::Handle second = storage->Alloc(size, Context());
      EXPECT_EQ(reinterpret_cast<uintptr_t>(first.dptr) % 16, 0u);
      std::memset(first.dptr, 1, size);
      std::memset(second.dptr, 2, size);
      // The second block was filled after the first, so a last byte that is still 1 shows that
      // they do not overlap there. A block of size 0 has no last byte.
      EXPECT_TRUE(size == 0 || static_cast<char*>(first.dptr)[size - 1] == 1);
      storage->Free(first);
      storage->DirectFree(second);
    }
  }
  // Adding anything to the largest size_t wraps to a small number, which must not lead to a small
  // block.
  for (size_t size : {size_t{1} << 60, ~size_t{0}}) {
    EXPECT_THROW(storage->Alloc(size, Context()), std::bad_alloc);
  }
}

TEST(Storage, RefusesOtherDevices) {
  const struct {
    // An int, because 0 and 5 are cast to device types that Storage does not know.
    int dev_type;
    const char* error;
  } cases[] = {{Context::kGPU, "Compile with USE_CUDA=1 to enable GPU usage"},
               {Context::kCPUPinned, "Compile with USE_CUDA=1 to enable GPU usage"},
               {0, "Unimplemented device 0"},
               {5, "Unimplemented device 5"}};
  for (const auto& c : cases) {
    EXPECT_ERROR(Storage::Get()->Alloc(1, Context{Context::DeviceType(c.dev_type), 0}), c.error);
  }
  EXPECT_ERROR(Storage::Get()->Alloc(1, Context{Context::kCPU, -1}), "no such device");
}

TEST(Storage, TakesNothingBackForADeviceThatGaveNothing) {
  Storage* storage = Storage::Get();
  // The test relies on GPU 700 and CPU 701 having given no memory, so other tests must not
  // allocate there.
  const Storage::Handle block = storage->Alloc(1, Context{Context::kCPU, 700});
  for (Context ctx : {Context{Context::kGPU, 700}, Context{Context::kCPU, 701}}) {
    const char* error = "Cannot Free space to a device you have not allocated";
    EXPECT_ERROR(storage->Free({block.dptr, block.size, ctx}), error);
    EXPECT_ERROR(storage->DirectFree({block.dptr, block.size, ctx}), error);
  }
  // The refused calls must leave the block as it was, so it can still be freed under its own
  // device.
  storage->Free(block);
}

}  // namespace
}  // namespace quorvel
