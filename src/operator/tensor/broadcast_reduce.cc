/*
 * Lets arrays of many axes be repeated or folded by loops that know only shapes of two or five
 * axes. Shape inference runs the compaction just for its refusals, and the computation runs it
 * again for the shapes. A reduction's compacted shapes are checked before its loops start.
 */
#include "operator/tensor/broadcast_reduce.h"

#include "operator/common/operator_common.h"

namespace quorvel {
namespace op {

// A type that the header declares extern but that is left out here would fail to link.
QUORVEL_SUM_OF(float);
QUORVEL_SUM_OF(double);
QUORVEL_SUM_OF(vexil::half_t);
QUORVEL_SUM_OF(uint8_t);
QUORVEL_SUM_OF(int32_t);

void BroadcastReduceShapeCompact(const TShape& big, const TShape& small, TShape* new_big,
                                 TShape* new_small) {
  CHECK_EQ(big.ndim(), small.ndim()) << "cannot broadcast " << small << " to " << big;
  constexpr uint32_t kMaxRuns = 5;
  uint32_t bigs[kMaxRuns] = {1, 1, 1, 1, 1}, smalls[kMaxRuns] = {1, 1, 1, 1, 1};
  uint32_t runs = 0;
  size_t bprod = 1, sprod = 1;
  const auto close_run = [&] {
    if (runs == kMaxRuns) LOG(FATAL) << "Too many reduction axes from " << big << " to " << small;
    bigs[runs] = vexil::ToDimension(bprod);
    smalls[runs++] = vexil::ToDimension(sprod);
    bprod = sprod = 1;
  };
  // With one element on the small side everything is one repeated run, even where axes of size 1
  // would otherwise split it.
  if (small.Size() == 1) {
    bprod = big.Size();
  } else {
    for (uint32_t i = 0; i < big.ndim(); ++i) {
      const bool kept = big[i] == small[i];
      // A kept run has equal products, while a repeated one leaves sprod at 1. From (2,3,4,5) to
      // (2,3,1,1), the third axis closes (6, 6) and the end closes (20, 1), giving (6,20) and
      // (6,1).
      if (kept ? bprod != sprod : sprod != 1) close_run();
      bprod *= big[i];
      if (kept) sprod *= big[i];
    }
  }
  if (bprod != 1 || sprod != 1) close_run();
  const uint32_t ndim = runs <= 2 ? 2 : kMaxRuns;
  *new_big = TShape(bigs, bigs + ndim);
  *new_small = TShape(smalls, smalls + ndim);
}

void CheckBroadcastReduce(const TShape& big, const TShape& small) {
  if (shape_is_none(big) || shape_is_none(small)) return;
  size_t size = 1;
  for (uint32_t extent : big) size = vexil::ToDimension(size * extent);
  TShape new_big, new_small;
  BroadcastReduceShapeCompact(big, small, &new_big, &new_small);
}

bool CheckReduction(const TShape& to, const TShape& from) {
  CHECK_EQ(to.ndim(), from.ndim());
  if (to.ndim() == 2 && to[0] == from[0]) {
    CHECK_EQ(from[0], to.Size()) << "MapReduceKeepHighDim::reduction dimension do not match";
    return false;
  }
  size_t kept = 1, reduced = 1;
  for (uint32_t i = 0; i < to.ndim(); ++i) (to[i] == from[i] ? kept : reduced) *= from[i];
  CHECK(reduced != 1 || to.ndim() == 2)
      << "Assignment: Shape of Tensors are not consistent with target, eshape: " << from
      << " dshape:" << to;
  CHECK_EQ(kept, to.Size()) << "MapReduceKeepLowest::reduction dimension do not match";
  // Results begin with their first value here, so there must be one.
  CHECK_NE(reduced, 0U) << "can not reduce over empty tensor";
  return true;
}

void BroadcastComputeImpl(OpReqType req, const TBlob& out, const TBlob& in, const TShape& small) {
  TShape from, to;
  BroadcastReduceShapeCompact(out.shape_, small, &to, &from);
  vexil::TypeFlagSwitch(out.type_flag_, [&](auto type) {
    using T = decltype(type);
    // Comes before the test of the request, so a wrong element count is refused even when nothing
    // is written.
    const T* const data = ElementsInShape<T>(in, from);
    if (req == kNullOp) return;
    vexil::Map<vexil::op::identity>(req == kAddTo, to.Size(), ElementsInShape<T>(out, to),
                                    vexil::Broadcast(data, from, to));
  });
}

}  // namespace op
}  // namespace quorvel
