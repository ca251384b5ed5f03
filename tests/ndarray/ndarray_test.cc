/*
 * Checks what NDArray promises about memory, about order and about files. Views share the elements
 * of their array, and memory may be put off until it is needed. Reads, writes and saves are
 * ordered with the work that the engine runs on an array's variable, so several tests push work
 * that blocks or fails and watch what waits for it or inherits the error. The file tests write
 * through CopyToSave and Save, then load the bytes again, whole or damaged.
 */
#include <kestro/memory_io.h>
#include <quorvel/ndarray.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <thread>

#include "ndarray/ndarray_testing.h"
#include "testing.h"

namespace quorvel {
namespace {

using testing::ElementsAre;

TEST(NDArray, ViewsShareMemory) {
  const NDArray array = Range({4, 3});
  EXPECT_THAT(Read(array.Slice(1, 3)), ElementsAre(3, 4, 5, 6, 7, 8));
  // A new shape may take fewer elements than there are: here the first 5 of the 6 in the slice.
  EXPECT_THAT(Read(array.Slice(1, 3).Reshape({5})), ElementsAre(3, 4, 5, 6, 7));
  EXPECT_THAT(Read(array.At(2).At(1)), ElementsAre(7));
  const float one = 1;
  // At(2).At(1) is element 7 of the whole array, so the write has to show up in row 2 of the
  // parent.
  array.At(2).At(1).SyncCopyFromCPU(&one, 1);
  EXPECT_THAT(Read(array.At(2)), ElementsAre(6, 1, 8));
}

TEST(NDArray, RefusesViewsBeyondItsElements) {
  const NDArray array = Range({4, 3});
  EXPECT_ERROR(array.Slice(2, 5), "(4 vs. 5) Slice end index out of range");
  EXPECT_ERROR(array.Slice(3, 2), "Slice ends before it begins");
  EXPECT_ERROR(array.At(4), "(4 vs. 4) index out of range");
  EXPECT_ERROR(array.Reshape({13}), "target shape size is different from current shape");
  // Seven doubles need 56 bytes, and the twelve floats have only 48.
  EXPECT_ERROR(array.AsArray({7}, vexil::kFloat64), "target memory size is bigger");
  EXPECT_ERROR(NDArray().At(0), "NDArray is not initialized");
  float value;
  EXPECT_ERROR(array.SyncCopyToCPU(&value, 1), "Memory size do not match");
}

TEST(NDArray, ConvertsElementsWhenItIsCopied) {
  const NDArray source = Range({2, 2});
  NDArray target({2, 2}, Context(), true, vexil::kInt32);
  CopyFromTo(source, &target);
  EXPECT_THAT(Read<int32_t>(target), ElementsAre(0, 1, 2, 3));
  NDArray other({4}, Context());
  // Both hold four elements, but a copy converts only types, not shapes.
  EXPECT_ERROR(CopyFromTo(source, &other),
               "operands shape mismatchfrom.shape = (2,2) to.shape=(4,)");
}

TEST(NDArray, CopiesBetweenOverlappingPartsOfItself) {
  const NDArray array = Range({5, 1});
  NDArray target = array.Slice(1, 4);
  // Rows 0 to 2 go to rows 1 to 3. Copying forward one by one would spread the first 0 over all of
  // them.
  CopyFromTo(array.Slice(0, 3), &target);
  EXPECT_THAT(Read(array), ElementsAre(0, 0, 1, 2, 4));
}

TEST(NDArray, IsFilledWhileOtherWorkRunsUnlessManyAreLargeAndNew) {
  const NDArray known = Range({4, 1 << 15});
  std::promise<void> go;
  // This work blocks until `go` is set. Whatever has to wait for it shows up below as a future
  // that is not ready.
  Engine::Get()->PushSync([&go](RunContext) { go.get_future().wait(); }, Context(), {}, {});
  const auto fill = [](uint32_t size, int count) {
    for (int i = 0; i < count; ++i) Range({size});
  };
  for (const auto& [size, count] : {std::pair(4, 3), std::pair(1 << 15, 1)}) {
    const auto filled = std::async(std::launch::async, fill, size, count);
    EXPECT_EQ(filled.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  }
  // As many elements go into each row of `known` as into a large new array, but that memory exists
  // already, so even four such copies do not wait.
  const auto filled_again = std::async(std::launch::async, [&] {
    fill(1 << 15, 1);
    for (int i = 0; i < 4; ++i)
      known.At(i).SyncCopyFromCPU(std::vector<float>(1 << 15).data(), 1 << 15);
  });
  EXPECT_EQ(filled_again.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  // Two large new arrays made by one thread do wait, while single ones made by separate threads
  // did not.
  const auto held_up = std::async(std::launch::async, fill, 1 << 15, 2);
  EXPECT_EQ(held_up.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  // Has to come before the end of the test: the future `held_up` waits for its thread when it is
  // destroyed.
  go.set_value();
}

TEST(NDArray, AreSavedAsOfOneMoment) {
  const NDArray busy = Range({2});
  NDArray array = Range({2});
  engine::CallbackOnComplete end;
  // The work that writes `busy` counts as unfinished until `end` is called, which keeps the save
  // waiting.
  Engine::Get()->PushAsync([&](RunContext, auto done) { end = done; }, Context(), {}, {busy.var()},
                           FnProperty::kAsync);
  auto copies = std::async(std::launch::async, [&] { return NDArray::CopyToSave({busy, array}); });
  // Gives the other thread time to enter CopyToSave. If the addition came first, the copy would
  // rightly hold 1 and 2.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  array += 1;
  array.WaitToRead();  // Meanwhile nothing holds it.
  end();
  // The array has been 1 and 2 since before `end`, yet the copy shows it as it was when the save
  // was asked for.
  EXPECT_THAT(Read(copies.get()[1]), ElementsAre(0, 1));
}

TEST(NDArray, CanBeFilledAndSavedAfterTheNoticeOfShutdown) {
  ExpectInFork([] {
    const NDArray missing({2}, Context());
    Engine::Get()->PushSync([](RunContext) { throw kestro::Error("broken"); }, Context(), {},
                            {missing.var()}, FnProperty::kAsync);
    Engine::Get()->NotifyShutdown();
    // The error stays with the array, so the second attempt has to report it like the first.
    for (int i = 0; i < 2; ++i) EXPECT_ERROR(NDArray::CopyToSave({missing}), "broken");
    const NDArray array = Range({1 << 15});
    EXPECT_EQ(Read(NDArray::CopyToSave({array})[0]), Read(array));
  });
}

TEST(NDArray, IsCopiedAndSavedInOneStateWhileOthersWriteIt) {
  const size_t size = 300000;
  const std::vector<float> ones(size, 1);
  NDArray array = MakeArray({size}, ones);
  // Each write gives all elements the same value, so two different values in one copy mean that it
  // was taken in the middle of a write.
  const auto is_whole = [](const float* values) {
    return std::all_of(values, values + size, [&](float value) { return value == *values; });
  };
  std::atomic<bool> stop{false};
  std::thread other([&] {
    while (!stop) {
      array += 1;
      array.WaitToRead();
      array.SyncCopyFromCPU(ones.data(), size);
    }
  });
  for (int i = 0; i < 100; ++i) {
    EXPECT_TRUE(is_whole(Read(array).data()));
    std::string record;
    kestro::MemoryStringStream stream(&record);
    NDArray::CopyToSave({array})[0].Save(&stream);
    // The elements follow 20 bytes: 4 for the number of dimensions, 4 for the single dimension and
    // 12 for device and type.
    EXPECT_TRUE(is_whole(reinterpret_cast<const float*>(record.data() + 20)));
    array.SyncCopyFromCPU(std::vector<float>(size, 2).data(), size);
  }
  stop = true;
  other.join();
}

TEST(NDArray, IsMissingUntilItIsFilledAgain) {
  NDArray array = Range({2}), missing({2}, Context());
  Engine::Get()->PushSync([](RunContext) { throw kestro::Error("broken"); }, Context(), {},
                          {missing.var()});
  // The addition depends on an array whose work has failed, so it does not run, and `array` takes
  // over the error.
  array += missing;
  for (int i = 0; i < 2; ++i) EXPECT_ERROR(Read(array), "broken");
  // Clears the error without throwing. The old elements are still there, since the addition never
  // touched them.
  array.WaitToWrite();
  EXPECT_THAT(Read(array), ElementsAre(0, 1));
}

TEST(NDArray, HoldsZerosWhereNobodyHasWritten) {
  // Blocks that come back from the heap hold what was there before.
  for (int i = 0; i < 3; ++i) {
    const NDArray array({4}, Context(), true);
    // The first turn reads an array that was never written. The others write one element through a
    // view, and the rest still have to be zeros.
    if (i != 0) array.At(2).SyncCopyFromCPU(std::vector<float>{7}.data(), 1);
    EXPECT_THAT(Read(array), ElementsAre(0, 0, i == 0 ? 0 : 7, 0));
    array.SyncCopyFromCPU(std::vector<float>(4, 9).data(), 4);
  }
}

TEST(NDArray, HoldsOneElementWithoutDimensions) {
  // An empty shape has the size 1, the product of no dimensions.
  const NDArray array({}, Context(), true);
  const float value = 7;
  array.SyncCopyFromCPU(&value, 1);
  EXPECT_THAT(Read(array), ElementsAre(7));
}

TEST(NDArray, OfAnotherDeviceCanOnlyBeMadeAndFreed) {
  // With `true` the memory is put off, so this works without a GPU. Asking for the memory at once,
  // as below, fails.
  NDArray array({2}, {Context::kGPU, 0}, true);
  EXPECT_ERROR(array = 1, "GPU is not enabled");
  EXPECT_ERROR(NDArray({2}, {Context::kGPU, 0}), "Compile with USE_CUDA=1 to enable GPU usage");
}

TEST(NDArray, RefusesSizesThatMemoryCannotHave) {
  // The product is 2^64, which a 64-bit count would take for 0.
  EXPECT_ERROR(NDArray({65536, 65536, 65536, 65536}, Context()), "too many elements");
  // One that nobody has written gets its memory when it is read.
  const NDArray array({1 << 20, 1 << 25}, Context(), true);
  float value;
  EXPECT_ERROR(array.SyncCopyToCPU(&value, array.shape().Size()), "bad_alloc");
  // Together with a megabyte these have 2^64 bytes.
  const NDArray half({1u << 31, 1u << 31, 2}, Context(), true, vexil::kUint8);
  // 431 * 9719 * 2099863 is 2^43 - 1, so this has 2^63 - 2^20 bytes. With 2^63 in `half` and 2^20
  // in the first array, the sum would wrap to 0.
  const NDArray rest({1 << 20, 431, 9719, 2099863}, Context(), true, vexil::kUint8);
  EXPECT_THROW(NDArray::CopyToSave({Range<uint8_t>({1 << 20}), half, rest}), std::bad_alloc);
}

/*! \brief The file of a list of arrays and names. */
std::string Saved(const std::vector<NDArray>& data, const std::vector<std::string>& names) {
  std::string file;
  kestro::MemoryStringStream stream(&file);
  NDArray::Save(&stream, NDArray::CopyToSave(data), names);
  return file;
}

void LoadFrom(std::string file, std::vector<NDArray>* data, std::vector<std::string>* names) {
  kestro::MemoryStringStream stream(&file);
  NDArray::Load(&stream, data, names);
}

TEST(NDArrayFile, KeepsArraysAndNames) {
  std::vector<NDArray> data;
  std::vector<std::string> names;
  // The first array is a view that does not start at the beginning of its memory; just its own two
  // elements may be saved.
  LoadFrom(Saved({Range({3, 2}).At(1), NDArray(), Range<uint8_t>({2})}, {"row", "none", ""}), &data,
           &names);
  EXPECT_THAT(names, ElementsAre("row", "none", ""));
  ASSERT_EQ(data.size(), 3u);
  EXPECT_THAT(Read(data[0]), ElementsAre(2, 3));
  EXPECT_TRUE(data[1].is_none());
  EXPECT_THAT(Read<uint8_t>(data[2]), ElementsAre(0, 1));
}

TEST(NDArrayFile, NamesTheDeviceOfEachArray) {
  // Elements of 1, 4 and 8 bytes, with 3 bytes in the first array: copies laid end to end without
  // gaps would leave the later ones misaligned.
  const std::vector<NDArray> arrays = {Range<uint8_t>({3}), Range({2}).Copy({Context::kCPU, 1}),
                                       Range<double>({5})};
  const std::vector<NDArray> copies = NDArray::CopyToSave(arrays);
  for (size_t i = 0; i < arrays.size(); ++i) EXPECT_EQ(copies[i].ctx(), arrays[i].ctx());
  EXPECT_THAT(Read<uint8_t>(copies[0]), ElementsAre(0, 1, 2));
  EXPECT_THAT(Read(copies[1]), ElementsAre(0, 1));
  EXPECT_THAT(Read<double>(copies[2]), ElementsAre(0, 1, 2, 3, 4));
}

TEST(NDArrayFile, RefusesDamagedFiles) {
  const auto word = [](uint64_t value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof(value));
  };
  const auto half_word = [&](uint32_t value) { return word(value).substr(0, 4); };
  const std::string start = word(0x112) + word(0);
  // Skips the two words of `start` and the count of arrays, 24 bytes in all. The record is 20
  // bytes of header and two floats.
  const std::string array = Saved({Range({2})}, {}).substr(24, 28);
  // Two dimensions of 2^31 make 2^62 elements. At four bytes each that is 2^64 bytes, which wraps
  // to 0.
  const std::string huge =
      half_word(2) + half_word(1u << 31) + half_word(1u << 31) + half_word(1) + word(0);
  // In turn: no bytes, a wrong first word, 2^63 arrays, a last byte missing, 2^31 dimensions, a
  // size that wraps, two names for one array, and a name of 2^64 - 8 bytes.
  const std::string files[] = {
      "",
      word(0x111) + word(0) + word(0) + word(0),
      start + word(uint64_t{1} << 63) + array,
      start + word(1) + array.substr(0, 27),
      start + word(1) + half_word(1u << 31),
      start + word(1) + huge,
      start + word(1) + array + word(2) + word(0) + word(0),
      start + word(1) + array + word(1) + word(~uint64_t{7}) + "name",
  };
  for (const std::string& file : files) {
    std::vector<NDArray> data;
    std::vector<std::string> names;
    EXPECT_ERROR(LoadFrom(file, &data, &names), "Invalid NDArray file format");
  }
  EXPECT_ERROR(Saved({Range({})}, {}), "an array without dimensions cannot be saved");
}

}  // namespace
}  // namespace quorvel
