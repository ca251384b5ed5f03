/*
 * Keeps arrays as views (a shape, an element type and an offset) on a shared chunk, which holds
 * the memory and one engine variable. Slices and reshaped arrays share the chunk, so the same
 * variable orders work on any of them. Memory may be taken as late as its first use, and a writer
 * calls CheckAndAlloc before data(), which would otherwise clear what is about to be overwritten.
 * Copies are pushed to the engine, and the Sync functions also wait, as they use memory of the
 * caller.
 */
#include <kestro/thread_local.h>
#include <quorvel/ndarray.h>
#include <quorvel/resource.h>

#include <cstring>
#include <memory>
#include <mutex>

#include "ndarray/copy.h"

namespace quorvel {

// With kNone the memory waits for the first CheckAndAlloc; otherwise it is taken here, uncleared,
// before the variable exists.
NDArray::Chunk::Chunk(size_t bytes, Context ctx, engine::OldValue old_value) : alloc_pending(true) {
  handle.size = bytes;
  handle.ctx = ctx;
  if (old_value != engine::OldValue::kNone) CheckAndAlloc(false);
  var = Engine::Get()->NewVariable(old_value);
}

// Borrows memory: is_static keeps the destructor from freeing it, so its owner must keep it until
// the work pushed on the variable is done.
NDArray::Chunk::Chunk(const TBlob& data, int dev_id) : is_static(true) {
  handle.dptr = data.dptr_;
  handle.size = data.shape_.SizeInBytes(vexil::vexil_sizeof(data.type_flag_));
  if (data.dev_mask_ != vexil::cpu::kDevMask) {
    CHECK_EQ(data.dev_mask_, static_cast<int>(Context::kGPU));
    handle.ctx = Context::Create(Context::kGPU, dev_id);
  }
  var = Engine::Get()->NewVariable();
}

NDArray::Chunk::~Chunk() {
  // Whatever was pushed on the variable still needs the memory.
  const bool owns_memory = !is_static && !alloc_pending;
  // The engine may run this after the chunk is gone, so the lambda holds copies and not `this`.
  Engine::Get()->DeleteVariable(
      [owns_memory, handle = handle](RunContext) {
        if (owns_memory) Storage::Get()->Free(handle);
      },
      handle.ctx, var);
}

void NDArray::Chunk::CheckAndAlloc(bool clear) {
  if (!alloc_pending.load(std::memory_order_acquire)) return;
  // Several operations that only read the array may come together.
  const std::lock_guard<kestro::SpinLock> lock(alloc_lock);
  // Another thread may have taken the memory while this one waited for the lock.
  if (!alloc_pending) return;
  // The rest of the handle is read without the lock.
  handle.dptr = Storage::Get()->Alloc(handle.size, handle.ctx).dptr;
  if (clear) std::memset(handle.dptr, 0, handle.size);
  // Comes after the pointer and the clearing: a thread that reads false skips the lock and must
  // find both done.
  alloc_pending.store(false, std::memory_order_release);
}

NDArray::NDArray(const TShape& shape, Context ctx, int dtype, engine::OldValue old_value)
    : chunk_(
          std::make_shared<Chunk>(shape.SizeInBytes(vexil::vexil_sizeof(dtype)), ctx, old_value)),
      shape_(shape),
      dtype_(dtype) {}

NDArray::NDArray(const TBlob& data, int dev_id)
    : chunk_(std::make_shared<Chunk>(data, dev_id)), shape_(data.shape_), dtype_(data.type_flag_) {}

// The caller must write the whole view. Two rows of a float32 array of shape (4, 3) are 24 of 48
// bytes, so a chunk still without memory is cleared first.
void NDArray::CheckAndAlloc() const {
  // Whoever fills a part of the array leaves the rest of it unwritten.
  const bool whole = shape_.SizeInBytes(vexil::vexil_sizeof(dtype_)) == chunk_->handle.size;
  chunk_->CheckAndAlloc(!whole);
}

TBlob NDArray::data() const {
  chunk_->CheckAndAlloc(true);
  char* const start = static_cast<char*>(chunk_->handle.dptr);
  return TBlob(start + offset_ * vexil::vexil_sizeof(dtype_), shape_, ctx().dev_mask(), dtype_);
}

void NDArray::WaitToRead() const {
  if (!is_none()) Engine::Get()->WaitForVar(var());
}

namespace {

/*! \brief Busy until the workers have done what was queued when the thread filled a large array. */
struct LastFill {
  const NDArray mark{{1}, Context(), true};
};

}  // namespace

void NDArray::WaitForWorkers() const {
  constexpr size_t kLarge = 128 << 10;
  if (is_none() || shape_.SizeInBytes(vexil::vexil_sizeof(dtype_)) < kLarge) return;
  // Views share the flag, so a chunk causes this wait at its first large fill and not again.
  if (chunk_->filled.exchange(true)) return;
  const NDArray& last_fill = kestro::ThreadLocalStore<LastFill>::Get()->mark;
  last_fill.WaitToWrite();
  // The empty operation reads the mark, so at the next large fill of this thread the WaitToWrite
  // above returns once it has run.
  Engine::Get()->PushSync([](RunContext) {}, ctx(), {last_fill.var()}, {});
}

void NDArray::WaitToWrite() const {
  if (is_none()) return;
  // An empty writer queues behind the reads and writes pushed before it; waiting for the variable
  // alone would not cover the reads.
  Engine::Get()->PushSync([](RunContext) {}, Context(), {}, {var()}, FnProperty::kAsync);
  Engine::Get()->WaitForVar(var());
}

NDArray NDArray::Slice(uint32_t begin, uint32_t end) const {
  CHECK(!is_none()) << "NDArray is not initialized";
  CHECK_GT(shape_.ndim(), 0U) << "an array without dimensions has no slices";
  CHECK_LE(begin, end) << "Slice ends before it begins";
  CHECK_GE(shape_[0], end) << "Slice end index out of range";
  NDArray slice = *this;
  // Slice(1, 3) of shape (4, 3) moves the offset by 1 * 3 elements and has shape (2, 3). Equal
  // ends give an empty slice.
  slice.offset_ += begin * shape_.ProdShape(1, shape_.ndim());
  slice.shape_[0] = end - begin;
  return slice;
}

NDArray NDArray::At(uint32_t idx) const {
  CHECK(!is_none()) << "NDArray is not initialized";
  CHECK_GT(shape_.ndim(), 0U) << "an array without dimensions has no rows";
  CHECK_GT(shape_[0], idx) << "index out of range";
  const NDArray row = Slice(idx, idx + 1);
  // Row 2 of shape (4, 3) gets shape (3). In one dimension the row keeps shape (1), since slices
  // and copies refuse a shape without dimensions.
  return shape_.ndim() == 1 ? row : row.Reshape(TShape(shape_.begin() + 1, shape_.end()));
}

NDArray NDArray::Reshape(const TShape& shape) const {
  // A smaller shape passes too and views the first elements: (2, 3) as (2, 2) shows four of six.
  CHECK_GE(shape_.Size(), shape.Size())
      << "NDArray.Reshape: target shape size is different from current shape";
  NDArray view = *this;
  if (!is_none()) view.shape_ = shape;
  return view;
}

NDArray NDArray::AsArray(const TShape& shape, int dtype) const {
  CHECK_GE(shape_.Size() * vexil::vexil_sizeof(dtype_), shape.Size() * vexil::vexil_sizeof(dtype))
      << "NDArray.AsArray: target memory size is bigger";
  NDArray view = *this;
  view.shape_ = shape;
  view.dtype_ = dtype;
  return view;
}

NDArray NDArray::Copy(Context ctx) const {
  NDArray copy(shape_, ctx, true, dtype_);
  CopyFromTo(*this, &copy);
  return copy;
}

namespace {

void CheckOnCPU(const NDArray& array) {
  if (array.ctx().dev_mask() != vexil::cpu::kDevMask) LOG(FATAL) << "GPU is not enabled";
}

void CopyElements(const NDArray& from, const NDArray& to) {
  const TBlob source = from.data();
  to.CheckAndAlloc();
  CopyBlob(source, false, to.data());
}

}  // namespace

void CopyFromTo(const NDArray& from, NDArray* to, int priority) {
  CHECK(!from.is_none()) << "the source of a copy is not initialized";
  CHECK(!to->is_none()) << "the target of a copy is not initialized";
  if (from.var() == to->var() && from.offset() == to->offset()) return;
  CHECK(from.shape() == to->shape())
      << "operands shape mismatchfrom.shape = " << from.shape() << " to.shape=" << to->shape();
  CHECK(from.shape().ndim() != 0) << "source operands have zero dimension shape";
  CheckOnCPU(from);
  CheckOnCPU(*to);
  // Holds both arrays by value, so their chunks live until the engine has run it, even if the
  // caller drops them.
  const auto copy = [from, to = *to](RunContext) { CopyElements(from, to); };
  Engine::Get()->PushSync(copy, from.ctx(), {from.var()}, {to->var()}, FnProperty::kNormal,
                          priority);
}

void NDArray::SyncCopyFromCPU(const void* data, size_t size) const {
  CHECK(!is_none()) << "NDArray is not initialized";
  CHECK_EQ(shape_.Size(), size) << "Memory size do not match";
  CheckOnCPU(*this);
  WaitForWorkers();
  const TBlob source(const_cast<void*>(data), shape_, vexil::cpu::kDevMask, dtype_);
  const auto fill = [source, to = *this](RunContext) {
    to.CheckAndAlloc();
    CopyBlob(source, false, to.data());
  };
  Engine::Get()->PushSync(fill, ctx(), {}, {var()}, FnProperty::kAsync);
  // The operation reads `data` itself, so the caller must not get it back sooner.
  WaitToRead();
}

void NDArray::SyncCopyToCPU(void* data, size_t size) const {
  CHECK(!is_none()) << "NDArray is not initialized";
  CHECK_EQ(shape_.Size(), size) << "Memory size do not match";
  CheckOnCPU(*this);
  // The copy alone would take the old value of an array whose failure has been reported.
  WaitToRead();
  // Wraps `data` as an array with its own variable, which the last line waits for.
  const NDArray to(TBlob(data, shape_, vexil::cpu::kDevMask, dtype_), 0);
  const auto copy = [from = *this, to](RunContext) { CopyElements(from, to); };
  Engine::Get()->PushSync(copy, ctx(), {var()}, {to.var()}, FnProperty::kAsync);
  to.WaitToRead();
}

void RandomSeed(uint32_t seed) { ResourceManager::Get()->SeedRandom(seed); }

}  // namespace quorvel
