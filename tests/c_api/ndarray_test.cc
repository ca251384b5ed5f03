/*
 * Tests the C functions that create, describe, view, copy, save and load arrays. Handles that a
 * successful call gives out are mostly wrapped in Array, whose shape and values are then compared,
 * while EXPECT_OK and EXPECT_FAILS check the status and the error text. A rule that several tests
 * share is that a refused call changes nothing: the out handle stays null, a buffer given out
 * earlier keeps its bytes, and an existing file keeps its content.
 */
#include "c_api/c_api_testing.h"

using ::testing::ElementsAre;

// Returns the status unchecked, so that the same helper serves calls that must succeed and calls
// that must fail.
static int Create(const Shape& shape, int device_type, int device_id, int delay_alloc, int dtype,
                  QVNDArrayHandle* out) {
  return QVNDArrayCreateEx(shape.data(), shape.size(), device_type, device_id, delay_alloc, dtype,
                           out);
}

TEST(ArrayFunctions, TellWhatAnArrayIs) {
  const Array x({2, 3}, std::vector<double>{1, 2, 3, 4, 5, 6}), none;
  int dtype, device_type, device_id;
  EXPECT_OK(QVNDArrayGetDType(x, &dtype));
  EXPECT_OK(QVNDArrayGetContext(x, &device_type, &device_id));
  EXPECT_EQ(x.shape(), Shape({2, 3}));
  EXPECT_EQ(dtype, QV_FLOAT64);
  EXPECT_EQ(device_type, QV_CPU);

  uint32_t ndim;
  void* data;
  EXPECT_OK(QVNDArrayGetDType(none, &dtype));
  EXPECT_OK(QVNDArrayGetContext(none, &device_type, &device_id));
  // Points at ndim merely as a recognizable address. An array without dimensions has no list of
  // them to give out, and the comparison below shows that the pointer was not touched.
  const uint32_t* dims = &ndim;
  EXPECT_OK(QVNDArrayGetShape(none, &ndim, &dims));
  EXPECT_OK(QVNDArrayGetData(none, &data));
  EXPECT_EQ(dtype, -1);
  EXPECT_EQ(device_type, 0);
  EXPECT_EQ(ndim, 0);
  EXPECT_EQ(dims, &ndim) << "left as it was";
  EXPECT_EQ(data, nullptr);
  EXPECT_OK(QVNDArrayWaitToRead(none));
  EXPECT_OK(QVNDArrayWaitToWrite(none));

  const int one[] = {1};
  QVNDArrayHandle view;
  EXPECT_OK(QVNDArrayReshape(none, 1, one, &view));
  EXPECT_OK(QVNDArrayGetShape(Array(view), &ndim, &dims));
  EXPECT_EQ(ndim, 0) << "a view of it has no dimensions either";
}

TEST(ArrayFunctions, GiveViewsThatShareTheElements) {
  const Array x({3, 2}, {0, 1, 2, 3, 4, 5});
  const int flat[] = {4};
  QVNDArrayHandle handles[3];
  // The end index is exclusive, so 1 to 3 takes the rows (2,3) and (4,5) and keeps both
  // dimensions, while QVNDArrayAt drops the first dimension and gives the row (4,5) with shape
  // (2). The reshape asks for 4 of the 6 elements, which is accepted and covers the first four.
  EXPECT_OK(QVNDArraySlice(x, 1, 3, &handles[0]));
  EXPECT_OK(QVNDArrayAt(x, 2, &handles[1]));
  EXPECT_OK(QVNDArrayReshape(x, 1, flat, &handles[2]));
  const Array rows(handles[0]), row(handles[1]), reshaped(handles[2]);
  EXPECT_EQ(rows.shape(), Shape({2, 2}));
  EXPECT_EQ(row.shape(), Shape({2}));
  const float changed[] = {6, 7};
  // Writes through one view to test the others. The last row becomes (6,7), which rows shows as
  // its second half; reshaped ends before that row and still reads 0 to 3.
  EXPECT_OK(QVNDArraySyncCopyFromCPU(row, changed, 2));
  EXPECT_THAT(rows.values(), ElementsAre(2, 3, 6, 7));
  EXPECT_THAT(reshaped.values(), ElementsAre(0, 1, 2, 3));

  void* data;
  // The pointer starts at the view's own first element and not at that of x, so index 1 is the 7
  // just written.
  EXPECT_OK(QVNDArrayGetData(row, &data));
  EXPECT_EQ(static_cast<float*>(data)[1], 7);
}

TEST(ArrayFunctions, ReadADelayedArrayThatNothingHasWritten) {
  QVNDArrayHandle handle;
  EXPECT_OK(Create({1000}, QV_CPU, -1, 1, QV_FLOAT32, &handle));
  const Array x(handle);
  // The result is dropped because no write has given the elements a value to compare with. What
  // counts is that reading succeeds and that the array has memory afterwards.
  x.values();
  void* data;
  EXPECT_OK(QVNDArrayGetData(x, &data));
  EXPECT_NE(data, nullptr);
}

TEST(ArrayFunctions, RefuseWrongInput) {
  const Array x({3, 2}, {0, 1, 2, 3, 4, 5}), none, scalar({}, {1});
  const Array wide({1}, std::vector<double>{1});
  float values[6];
  // The -1 is not a placeholder for a size to be worked out: with 6 elements in x, {3, -1} is
  // refused as a different size. The four factors of 65536 multiply to 2^64, which wraps to 0 in
  // 64 bits, so an unchecked product would look like an empty array.
  const int dims[] = {3, -1}, large[] = {65536, 65536, 65536, 65536};
  // Stays null through all the calls below that could set it, which the last check confirms.
  QVNDArrayHandle out = nullptr;
  void* data;
  EXPECT_FAILS(QVNDArraySlice(x, 2, 1, &out), "Slice ends before it begins");
  EXPECT_FAILS(QVNDArraySlice(x, 0, 4, &out), "Slice end index out of range");
  EXPECT_FAILS(QVNDArraySlice(none, 0, 0, &out), "NDArray is not initialized");
  EXPECT_FAILS(QVNDArraySlice(scalar, 0, 0, &out), "without dimensions");
  EXPECT_FAILS(QVNDArrayAt(x, 3, &out), "index out of range");
  EXPECT_FAILS(QVNDArrayAt(scalar, 0, &out), "without dimensions");
  EXPECT_FAILS(QVNDArrayReshape(x, 2, dims, &out), "target shape size is different");
  EXPECT_FAILS(QVNDArrayReshape(x, -1, dims, &out), "negative");
  EXPECT_FAILS(QVNDArrayReshape(x, 4, large, &out), "too many elements");
  // The array holds doubles, and this function refuses it instead of giving out a pointer that
  // callers would read as floats.
  EXPECT_FAILS(QVNDArrayGetData(wide, &data), "Expected: 1 v.s. given 0");
  // The size counts elements, not bytes, and has to match exactly: 5 is refused for 6 elements
  // even though the buffer could hold them.
  EXPECT_FAILS(QVNDArraySyncCopyToCPU(x, values, 5), "Memory size do not match");
  EXPECT_FAILS(QVNDArraySyncCopyToCPU(none, values, 1), "array has no memory");
  EXPECT_FAILS(QVNDArraySyncCopyFromCPU(none, values, 1), "array has no memory");
  EXPECT_FAILS(QVNDArraySyncCopyFromCPU(x, nullptr, 6), "data");
  EXPECT_FAILS(QVNDArrayWaitToRead(nullptr), "array");
  EXPECT_EQ(out, nullptr);
}

TEST(ArrayFunctions, RefuseArraysThatCannotBe) {
  // The first three rows differ in where the size becomes impossible. 65536^4 is 2^64 elements,
  // too many to count in 64 bits. 2^31 * 2^31 is 2^62 elements, which can be counted, but at 8
  // bytes for a double they need 2^65 bytes. 2^25 * 2^25 floats need 2^52 bytes, which can be
  // expressed, so the failure comes from the allocation itself; delay_alloc is 0 there to make it
  // happen during the call.
  const struct {
    Shape shape;
    int device_type, device_id, delay_alloc, dtype;
    const char* message;
  } cases[] = {
      {{65536, 65536, 65536, 65536}, QV_CPU, 0, 1, QV_FLOAT32, "too many elements"},
      {{1u << 31, 1u << 31}, QV_CPU, 0, 1, QV_FLOAT64, "too many elements"},
      {{1u << 25, 1u << 25}, QV_CPU, 0, 0, QV_FLOAT32, "std::bad_alloc"},
      {{2}, QV_CPU, 0, 1, 5, "Unknown type enum 5"},
      {{2}, QV_GPU, 0, 0, QV_FLOAT32, "Compile with USE_CUDA=1 to enable GPU usage"},
      {{2}, QV_GPU, -1, 1, QV_FLOAT32, "Please compile with CUDA enabled for cuda features"},
      {{2}, 77, 0, 0, QV_FLOAT32, "Unimplemented device 77"},
  };
  for (const auto& c : cases) {
    QVNDArrayHandle out = nullptr;
    EXPECT_FAILS(Create(c.shape, c.device_type, c.device_id, c.delay_alloc, c.dtype, &out),
                 c.message);
    EXPECT_EQ(out, nullptr);
  }
}

TEST(ArrayFunctions, SaveAndLoadAList) {
  const TempDir dir;
  const std::string path = dir / "arrays";
  const Array x({2, 2}, {1, 2, 3, 4}), y({1}, std::vector<int>{5}), none;
  const QVNDArrayHandle arrays[] = {x, y, none};
  const char* names[] = {"x", "y", "none"};
  uint32_t size, name_size;
  QVNDArrayHandle* loaded;
  const char** loaded_names;

  EXPECT_OK(QVNDArraySave(path.c_str(), 3, arrays, names));
  EXPECT_OK(QVNDArrayLoad(path.c_str(), &size, &loaded, &name_size, &loaded_names));
  ASSERT_EQ(size, 3);
  // The handles are wrapped before the next load overwrites the variable loaded.
  const Array x2(loaded[0]), y2(loaded[1]), none2(loaded[2]);
  EXPECT_EQ(std::vector<std::string>(loaded_names, loaded_names + name_size),
            std::vector<std::string>(names, names + 3));
  EXPECT_EQ(x2.shape(), x.shape());
  EXPECT_EQ(x2.values(), x.values());
  EXPECT_EQ(y2.values<int>(), y.values<int>());
  EXPECT_EQ(none2.shape(), Shape());

  // An empty list is valid, and null is accepted for both pointers when the count is 0. Loading it
  // gives null lists back.
  EXPECT_OK(QVNDArraySave(path.c_str(), 0, nullptr, nullptr));
  EXPECT_OK(QVNDArrayLoad(path.c_str(), &size, &loaded, &name_size, &loaded_names));
  EXPECT_EQ(size + name_size, 0);
  EXPECT_EQ(loaded, nullptr);
  EXPECT_EQ(loaded_names, nullptr);

  EXPECT_FAILS(QVNDArrayLoad(dir.Write("bad", std::string(100, 'x')).c_str(), &size, &loaded,
                             &name_size, &loaded_names),
               "Invalid NDArray file format: " + dir / "bad");
  // Writes to this Linux device fail as if the disk were full, so the save has to notice and
  // report the error of the write.
  EXPECT_FAILS(QVNDArraySave("/dev/full", 1, arrays, nullptr), "No space left on device");
  names[1] = nullptr;
  EXPECT_FAILS(QVNDArraySave(path.c_str(), 3, arrays, names), "keys[i]");
}

TEST(ArrayFunctions, LeaveTheOldFileWhenASaveFails) {
  const TempDir dir;
  const std::string path = dir.Write("arrays", "the last checkpoint");
  const Array x({1}, {1}), scalar({}, {1});
  // Invoke returns although the kernel fails, so the error is still attached to the output when
  // the save comes to use it.
  const std::vector<Array> failed = Invoke("_test_fail", {x});
  for (const Array* bad : {&scalar, &failed[0]}) {
    // The good array comes first, so the save meets the bad one after an entry that it could have
    // written.
    const QVNDArrayHandle arrays[] = {x, *bad};
    EXPECT_EQ(QVNDArraySave(path.c_str(), 2, arrays, nullptr), -1);
    EXPECT_EQ(ReadFile(path), "the last checkpoint");
  }

  const Array large({1 << 20}, std::vector<float>(1 << 20));
  const QVNDArrayHandle arrays[] = {large};
  const Symbol symbol = Symbol::Variable(std::string(2 << 20, 'x').c_str());
  // Set up last, when the inputs exist. The floats take 4 MiB and the symbol's name 2 MiB, both
  // above the 1 MiB at which recordio_test.cc sees a file cut off under FullDisk.
  const FullDisk disk;
  EXPECT_FAILS(QVNDArraySave(path.c_str(), 1, arrays, nullptr), "File too large");
  EXPECT_FAILS(QVSymbolSaveToFile(symbol, path.c_str()), "File too large");
  EXPECT_EQ(ReadFile(path), "the last checkpoint");
}

TEST(ArrayFunctions, SaveAndLoadOneArrayAsBytes) {
  const Array x({3}, {1, 2, 3});
  size_t size;
  const char* buf;
  QVNDArrayHandle out = nullptr;
  EXPECT_OK(QVNDArraySaveRawBytes(x, &size, &buf));
  // Copied so that the buffer can be compared after the failing call, and so that loading does not
  // depend on it.
  const std::string bytes(buf, size);
  size_t other_size;
  const char* other;
  EXPECT_FAILS(QVNDArraySaveRawBytes(Array({}, {1}), &other_size, &other), "without dimensions");
  EXPECT_EQ(std::string(buf, size), bytes) << "a failed call has not handed out the next";
  EXPECT_OK(QVNDArrayLoadFromRawBytes(bytes.data(), size, &out));
  EXPECT_EQ(Array(out).values(), x.values());
  // With one byte less the data ends inside the array, which has to be reported instead of read
  // past.
  EXPECT_FAILS(QVNDArrayLoadFromRawBytes(bytes.data(), size - 1, &out), "the data ends after");
}
