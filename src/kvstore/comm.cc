/*
 * Sums the arrays of a key into a buffer that entries_ keeps from one sum to the next. Reduce
 * checks the sources, settles the element type, asks Place for a device when it makes the buffer,
 * converts sources of another type and leaves the adding to Sum. CommCPU pushes that work to the
 * engine, while CommDevice spreads the buffers over the devices of its first sum.
 */
#include "kvstore/comm.h"

#include <kestro/parallel.h>
#include <kestro/parameter.h>

#include <algorithm>
#include <functional>
#include <utility>

#include "ndarray/sum.h"

namespace quorvel::kvstore {
namespace {

/*! \brief float32, unless all sources share a type whose values it cannot hold. */
int SumType(const std::vector<NDArray>& src) {
  const int dtype = src[0].dtype();
  const bool shared = std::all_of(src.begin(), src.end(),
                                  [&](const NDArray& array) { return array.dtype() == dtype; });
  // Two int32 arrays are summed as int32, two of float16 as float32, and int32 with float64 as
  // float32 too.
  return shared && (dtype == vexil::kFloat64 || dtype == vexil::kInt32) ? dtype : vexil::kFloat32;
}

}  // namespace

NDArray Comm::Reduce(int key, const std::vector<NDArray>& src, int priority) {
  for (const NDArray& from : src) {
    CHECK(!from.is_none()) << "an array pushed under key " << key << " is not initialized";
    if (from.ctx().dev_mask() != vexil::cpu::kDevMask) LOG(FATAL) << "GPU is not enabled";
  }
  if (src.size() == 1) return src[0];
  const auto known = entries_.find(key);
  const TShape shape = known != entries_.end() ? known->second.shape : src[0].shape();
  for (const NDArray& from : src) {
    CHECK(from.shape() == shape) << "operands shape mismatchfrom.shape = " << from.shape()
                                 << " to.shape=" << shape << " for key " << key;
  }
  CHECK(shape.ndim() != 0) << "source operands have zero dimension shape";

  // This may create the entry, so it has to come after the last check.
  BufferEntry& entry = entries_[key];
  // Stored before Place runs, which weighs the key by this shape.
  entry.shape = shape;
  const int dtype = SumType(src);
  const auto buffer = [&](Context ctx) {
    return NDArray(shape, ctx, dtype, engine::OldValue::kNever);
  };
  if (entry.merged.dtype() != dtype) entry.merged = buffer(Place(key, src));
  std::vector<NDArray> terms = src;
  for (size_t i = 0; i < src.size(); ++i) {
    if (src[i].dtype() == dtype) continue;
    if (entry.copies.size() <= i) entry.copies.resize(i + 1);
    // Copies are needed only for float32 sums, as the other types are chosen only when all sources
    // share them. A copy kept from an earlier sum therefore still has the right type.
    if (entry.copies[i].is_none()) entry.copies[i] = buffer(entry.merged.ctx());
    CopyFromTo(src[i], &entry.copies[i], priority);
    terms[i] = entry.copies[i];
  }
  Sum(terms, &entry.merged, priority);
  return entry.merged;
}

void Comm::Broadcast(const NDArray& src, const std::vector<NDArray*>& dst, int priority) const {
  for (NDArray* to : dst) CopyFromTo(src, to, priority);
}

CommCPU::CommCPU()
    : reduction_threads_(
          std::max(1, kestro::GetEnv("QUORVEL_KVSTORE_REDUCTION_NTHREADS", kestro::MaxThreads()))),
      // A negative bound becomes one that no array reaches.
      bigarray_bound_(kestro::GetEnv("QUORVEL_KVSTORE_BIGARRAY_BOUND", 1000000)) {}

void CommCPU::Sum(const std::vector<NDArray>& terms, NDArray* merged, int priority) const {
  std::vector<engine::Var*> read;
  for (const NDArray& term : terms) read.push_back(term.var());
  // With the default bound, an array of 1000 x 1000 is not below 1000000 and gets all the threads.
  const int threads = merged->shape().Size() < bigarray_bound_ ? 1 : reduction_threads_;
  // The store may be gone when this runs.
  const auto sum = [terms, out = *merged, threads](RunContext) {
    Blobs blobs;
    for (const NDArray& term : terms) blobs.push_back(term.data());
    SumBlobs(blobs, false, out.data(), threads);
  };
  // The terms are named as read and the buffer as written, so the engine runs this after earlier
  // writes to them and before later reads of the sum.
  Engine::Get()->PushSync(sum, Context(), read, {merged->var()}, FnProperty::kCPUPrioritized,
                          priority);
}

Context CommDevice::Place(int key, const std::vector<NDArray>& src) {
  if (devices_.empty()) InitMergeBuffer(src);
  if (places_.count(key) == 0) PlaceOnLeastLoaded(key);
  return places_.at(key);
}

void CommDevice::InitMergeBuffer(const std::vector<NDArray>& src) {
  // Only between GPUs would it make a difference.
  kestro::GetEnv("QUORVEL_ENABLE_GPU_P2P", 1);
  for (const NDArray& array : src) devices_[array.ctx().dev_id].ctx = array.ctx();
  // The largest first, so that the small ones even out what is left.
  std::vector<std::pair<size_t, int>> sizes;
  for (const auto& [key, entry] : entries_) sizes.emplace_back(entry.shape.Size(), key);
  // Equal sizes are ordered by key, so the places do not depend on the order of the unordered map.
  std::sort(sizes.begin(), sizes.end(), std::greater<>());
  for (const auto& [size, key] : sizes) PlaceOnLeastLoaded(key);
}

void CommDevice::PlaceOnLeastLoaded(int key) {
  Device* least = &devices_.begin()->second;
  for (auto& [id, device] : devices_) {
    // A tie goes to the lowest id. Of sizes 100, 60 and 50 on two devices, the first gets 100, the
    // second 60 and then also 50, as 60 is less than 100.
    if (device.elements < least->elements) least = &device;
  }
  least->elements += entries_.at(key).shape.Size();
  places_[key] = least->ctx;
}

void CommDevice::Sum(const std::vector<NDArray>& terms, NDArray* merged, int priority) const {
  ElementwiseSum(terms, merged);
}

}  // namespace quorvel::kvstore
