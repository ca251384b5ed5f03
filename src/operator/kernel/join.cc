#include "operator/kernel/join.h"

#include <vexil/view.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

// In elements.
constexpr size_t kShortRow = 1 << 11, kBlock = 1 << 16;

/*! \brief Calls body(i, part, place) with rows of part i and their slice of the whole. */
template <typename F>
void ForEachPart(const TBlob& whole, const Blobs& parts, size_t axis, F&& body) {
  using vexil::expr::slice;
  if (whole.Size() == 0) return;
  const vexil::Shape<3> shape = whole.shape_.FlatTo3D(axis, axis);
  // Short rows are taken in blocks, which stay in a core's cache until all parts are done.
  const size_t rows = shape[0], length = whole.Size() / rows;
  const size_t block = length <= kShortRow ? kBlock / length : rows;
  vexil::TypeFlagSwitch(whole.type_flag_, [&](auto type) {
    using T = decltype(type);
    const auto all = whole.get_with_shape<vexil::cpu, 3, T>(shape);
    std::vector<vexil::Tensor<vexil::cpu, 3, T>> views;
    views.reserve(parts.size());
    for (const TBlob& part : parts) {
      const uint32_t size = part.ndim() < whole.ndim() ? 1 : part.shape_[axis];
      views.push_back(part.get_with_shape<vexil::cpu, 3, T>(vexil::Shape3(rows, size, shape[2])));
    }
    kestro::ParallelFor((rows + block - 1) / block, 1, [&](size_t first, size_t last) {
      for (size_t begin = first * block; begin < last * block; begin += block) {
        const size_t end = std::min(begin + block, rows);
        uint32_t offset = 0;
        for (size_t i = 0; i < views.size(); offset += views[i++].size(1)) {
          body(i, slice<0>(views[i], begin, end),
               slice<1>(slice<0>(all, begin, end), offset, offset + views[i].size(1)));
        }
      }
    });
  });
}

}  // namespace

void ConcatenateAlongAxis(const Blobs& parts, const TBlob& whole, size_t axis, OpReqType req) {
  ForEachPart(whole, parts, axis,
              [&](size_t, const auto& part, const auto& place) { Assign(req, place, part); });
}

void SplitAlongAxis(const TBlob& whole, const Blobs& parts, size_t axis, const Requests& req) {
  ForEachPart(whole, parts, axis,
              [&](size_t i, const auto& part, const auto& place) { Assign(req[i], part, place); });
}

}  // namespace op
}  // namespace quorvel
