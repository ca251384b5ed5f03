#include "ndarray/sum.h"

#include <vexil/loop.h>

#include <algorithm>
#include <vector>

namespace quorvel {
namespace {

/*! \brief Elements that are summed at once: partial sums stay in the nearest cache. */
constexpr size_t kBlock = 1024;

template <typename DType>
void SumBlock(const std::vector<const DType*>& source, size_t begin, size_t count, DType* out) {
  alignas(64) DType partial[kBlock];
  const DType* sum = source[0] + begin;
  if (source.size() == 1) std::copy_n(sum, count, out + begin);
  for (size_t k = 1; k < source.size(); ++k) {
    const DType* const next = source[k] + begin;
    DType* const target = k + 1 < source.size() ? partial : out + begin;
    VEXIL_INDEPENDENT
    for (size_t i = 0; i < count; ++i) target[i] = vexil::op::plus::Map(sum[i], next[i]);
    sum = target;
  }
}

}  // namespace

void SumBlobs(const Blobs& source, bool add, const TBlob& out, int threads) {
  vexil::TypeFlagSwitch(out.type_flag_, [&](auto type) {
    using DType = decltype(type);
    const size_t size = out.Size();
    DType* const target = out.dptr<DType>();
    std::vector<const DType*> arrays;
    for (const TBlob& blob : source) {
      CHECK_EQ(blob.Size(), size) << "the summed arrays differ in size";
      arrays.push_back(blob.dptr<DType>());
    }
    CHECK(!arrays.empty()) << "there is nothing to sum";
    // The sum of a few arrays is added at the end, more of them one after another. Half precision,
    // which narrows after every addition, shows the difference.
    if (add) arrays.insert(arrays.size() <= 4 ? arrays.end() : arrays.begin(), target);
    const size_t blocks = kestro::DivideUp(size, kBlock);
    const auto sum_blocks = [&](size_t begin, size_t end) {
      for (size_t i = begin * kBlock; i < std::min(size, end * kBlock); i += kBlock) {
        SumBlock(arrays, i, std::min(kBlock, size - i), target);
      }
    };
    if (threads == 0 || threads >= kestro::MaxThreads()) {
      kestro::ParallelForMeasured(blocks, 8, sum_blocks);
    } else {
      kestro::ParallelFor(blocks, kestro::DivideUp(blocks, threads), sum_blocks);
    }
  });
}

}  // namespace quorvel
