/*
 * Gives C callers arrays by handle and moves their contents to and from memory and files. A handle
 * is a heap NDArray that ReturnObject hands out, Deref turns back into a reference and
 * QVNDArrayFree deletes; arrays made by slicing, indexing or reshaping get handles of their own,
 * to be freed separately. Loaded lists and saved bytes come back through storage that belongs to
 * the calling thread, so they must be used before a later call there rewrites it.
 */
#include <kestro/io.h>
#include <kestro/memory_io.h>
#include <kestro/replace.h>
#include <quorvel/c_api.h>
#include <quorvel/engine.h>

#include <memory>

#include "c_api/c_api_common.h"
#include "operator/common/callback.h"

using namespace quorvel;

/*! \brief The array to copy elements into or out of. */
static NDArray& StoredArray(QVNDArrayHandle array) {
  auto& a = Deref<NDArray>(array, "array");
  CHECK(!a.is_none()) << "array has no memory";
  return a;
}

int QVNDArrayCreateNone(QVNDArrayHandle* out) {
  return Guard([&] { ReturnObject(NDArray(), out); });
}

int QVNDArrayCreate(const uint32_t* shape, uint32_t ndim, int device_type, int device_id,
                    int delay_alloc, QVNDArrayHandle* out) {
  return QVNDArrayCreateEx(shape, ndim, device_type, device_id, delay_alloc, QV_FLOAT32, out);
}

int QVNDArrayCreateEx(const uint32_t* shape, uint32_t ndim, int device_type, int device_id,
                      int delay_alloc, int dtype, QVNDArrayHandle* out) {
  return Guard([&] {
    // A shape without dimensions may come as null. For ndim 2 and shape {3, 4} the range below
    // gives (3, 4).
    if (ndim != 0) CHECK_NOTNULL(shape);
    ReturnObject(NDArray(TShape(shape, shape + ndim), MakeContext(device_type, device_id),
                         delay_alloc != 0, dtype),
                 out);
  });
}

int QVNDArrayFree(QVNDArrayHandle array) {
  delete static_cast<NDArray*>(array);
  return 0;
}

int QVNDArraySlice(QVNDArrayHandle array, uint32_t begin, uint32_t end, QVNDArrayHandle* out) {
  return Guard([&] { ReturnObject(Deref<NDArray>(array, "array").Slice(begin, end), out); });
}

int QVNDArrayAt(QVNDArrayHandle array, uint32_t index, QVNDArrayHandle* out) {
  return Guard([&] { ReturnObject(Deref<NDArray>(array, "array").At(index), out); });
}

int QVNDArrayReshape(QVNDArrayHandle array, int ndim, const int* dims, QVNDArrayHandle* out) {
  return Guard([&] {
    // ndim is signed here, unlike in QVNDArrayCreateEx, and a negative one would put the end of
    // the range before its start.
    CHECK_GE(ndim, 0) << "the number of dimensions is negative";
    if (ndim != 0) CHECK_NOTNULL(dims);
    ReturnObject(Deref<NDArray>(array, "array").Reshape(TShape(dims, dims + ndim)), out);
  });
}

int QVNDArrayGetShape(QVNDArrayHandle array, uint32_t* out_ndim, const uint32_t** out_shape) {
  return Guard([&] {
    const NDArray& a = Deref<NDArray>(array, "array");
    CHECK_NOTNULL(out_ndim);
    CHECK_NOTNULL(out_shape);
    *out_ndim = a.shape().ndim();
    // The pointer leads into the array's own shape, not to a copy, so it must not be used once the
    // handle is freed. For an array without memory out_shape is left unwritten.
    if (!a.is_none()) *out_shape = a.shape().begin();
  });
}

int QVNDArrayGetData(QVNDArrayHandle array, void** out_data) {
  return Guard([&] {
    const NDArray& a = Deref<NDArray>(array, "array");
    CHECK_NOTNULL(out_data);
    // An array without memory is no error: it yields null and returns before its context and data
    // are asked for.
    if (a.is_none()) {
      *out_data = nullptr;
      return;
    }
    CHECK(a.ctx().dev_mask() == vexil::cpu::kDevMask)
        << "QVNDArrayGetData can only be called for NDArray on CPU";
    *out_data = a.data().FlatTo2D<vexil::cpu, float>().dptr_;
  });
}

int QVNDArrayGetDType(QVNDArrayHandle array, int* out_dtype) {
  return Guard([&] {
    const NDArray& a = Deref<NDArray>(array, "array");
    *CHECK_NOTNULL(out_dtype) = a.dtype();
  });
}

int QVNDArrayGetContext(QVNDArrayHandle array, int* out_device_type, int* out_device_id) {
  return Guard([&] {
    const NDArray& a = Deref<NDArray>(array, "array");
    CHECK_NOTNULL(out_device_type);
    CHECK_NOTNULL(out_device_id);
    *out_device_type = a.is_none() ? 0 : a.ctx().dev_type;
    *out_device_id = a.is_none() ? 0 : a.ctx().dev_id;
  });
}

int QVNDArraySyncCopyFromCPU(QVNDArrayHandle array, const void* data, size_t size) {
  return Guard([&] {
    const NDArray& a = StoredArray(array);
    // size counts elements, not bytes: a 2x3 array of floats takes 6, not 24. The same holds for
    // QVNDArraySyncCopyToCPU.
    if (size != 0) CHECK_NOTNULL(data);
    a.SyncCopyFromCPU(data, size);
  });
}

int QVNDArraySyncCopyToCPU(QVNDArrayHandle array, void* data, size_t size) {
  return Guard([&] {
    const NDArray& a = StoredArray(array);
    if (size != 0) CHECK_NOTNULL(data);
    a.SyncCopyToCPU(data, size);
  });
}

int QVNDArrayWaitToRead(QVNDArrayHandle array) {
  return Guard([&] { Deref<NDArray>(array, "array").WaitToRead(); });
}

int QVNDArrayWaitToWrite(QVNDArrayHandle array) {
  return Guard([&] {
    const NDArray& a = Deref<NDArray>(array, "array");
    a.WaitForWorkers();
    a.WaitToWrite();
  });
}

int QVNDArrayWaitAll() {
  return Guard([&] {
    // From a callback this wait could not end, because the callback itself is part of the work
    // waited for, so the call fails at once instead of blocking.
    CHECK(!op::EngineWaitsForThisThread())
        << "A callback cannot wait for all work, which includes its own";
    Engine::Get()->WaitForAll();
  });
}

int QVNDArraySave(const char* fname, uint32_t num_args, const QVNDArrayHandle* args,
                  const char* const* keys) {
  return Guard([&] {
    CHECK_NOTNULL(fname);
    const std::vector<NDArray> arrays = CopyArrays(args, num_args, "args");
    std::vector<std::string> names;
    // Without keys the arrays are saved unnamed. With them, keys must hold num_args texts, none of
    // them null.
    if (keys != nullptr) {
      for (uint32_t i = 0; i < num_args; ++i) names.push_back(CHECK_NOTNULL(keys[i]));
    }
    // Opening a file that cannot be replaced empties it, and it may hold the last good checkpoint.
    const std::vector<NDArray> copies = NDArray::CopyToSave(arrays);
    const std::unique_ptr<kestro::Stream> stream = kestro::ReplaceFile(fname);
    NDArray::Save(stream.get(), copies, names);
    // Flushing inside Guard lets an error raised here become the status, which one met in the
    // stream's destructor could not.
    stream->Flush();
  });
}

int QVNDArrayLoad(const char* fname, uint32_t* out_size, QVNDArrayHandle** out_arr,
                  uint32_t* out_name_size, const char*** out_names) {
  return Guard([&] {
    CHECK_NOTNULL(fname);
    std::vector<NDArray> arrays;
    std::vector<std::string> names;
    NDArray::Load(kestro::Stream::Create(fname, "r").get(), &arrays, &names, fname);
    QVAPIThreadLocalEntry* entry = QVAPIThreadLocalEntry::Get<QVNDArrayLoad>();
    // The names go first because ReturnObjects passes the arrays to the caller: if returning the
    // names fails, the arrays still belong to the local vector and are freed with it.
    entry->ReturnTexts(names, out_name_size, out_names);
    entry->ReturnObjects(std::move(arrays), out_size, out_arr);
  });
}

int QVNDArraySaveRawBytes(QVNDArrayHandle array, size_t* out_size, const char** out_buf) {
  return Guard([&] {
    const NDArray& a = Deref<NDArray>(array, "array");
    CHECK_NOTNULL(out_size);
    CHECK_NOTNULL(out_buf);
    // A failed call leaves the text that was handed out before.
    const std::vector<NDArray> copy = NDArray::CopyToSave({a});
    // The string belongs to the thread's untagged entry, so the bytes last only until a later call
    // rewrites it. They may contain zeros, so the caller must go by out_size and not look for a
    // terminator.
    std::string& bytes = QVAPIThreadLocalEntry::Get()->result_string;
    bytes.clear();
    kestro::MemoryStringStream stream(&bytes);
    copy[0].Save(&stream);
    *out_size = bytes.size();
    *out_buf = bytes.data();
  });
}

int QVNDArrayLoadFromRawBytes(const void* buf, size_t size, QVNDArrayHandle* out) {
  return Guard([&] {
    if (size != 0) CHECK_NOTNULL(buf);
    kestro::MemoryFixedSizeStream stream(const_cast<void*>(buf), size);
    NDArray array;
    // The handle is made only after loading has succeeded, so malformed bytes leave nothing for
    // the caller to free.
    if (!array.Load(&stream)) throw kestro::Error("Invalid NDArray serialization format");
    ReturnObject(std::move(array), out);
  });
}
