#include "operator/kernel/join.h"

#include <vexil/view.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

/*! \brief Calls body(i, part, place) with part i and the slice of the whole that belongs to it. */
template <typename F>
void ForEachPart(const TBlob& whole, const std::vector<TBlob>& parts, size_t axis, F&& body) {
  if (whole.Size() == 0) return;
  vexil::TypeFlagSwitch(whole.type_flag_, [&](auto type) {
    using T = decltype(type);
    vexil::Shape<3> shape = whole.shape_.FlatTo3D(axis, axis);
    const auto all = whole.get_with_shape<vexil::cpu, 3, T>(shape);
    uint32_t offset = 0;
    for (size_t i = 0; i < parts.size(); ++i) {
      shape[1] = parts[i].ndim() < whole.ndim() ? 1 : parts[i].shape_[axis];
      body(i, parts[i].get_with_shape<vexil::cpu, 3, T>(shape),
           vexil::expr::slice<1>(all, offset, offset + shape[1]));
      offset += shape[1];
    }
  });
}

}  // namespace

void ConcatenateAlongAxis(const std::vector<TBlob>& parts, const TBlob& whole, size_t axis,
                          OpReqType req) {
  ForEachPart(whole, parts, axis,
              [&](size_t, const auto& part, const auto& place) { Assign(req, place, part); });
}

void SplitAlongAxis(const TBlob& whole, const std::vector<TBlob>& parts, size_t axis,
                    const std::vector<OpReqType>& req) {
  ForEachPart(whole, parts, axis,
              [&](size_t i, const auto& part, const auto& place) { Assign(req[i], part, place); });
}

}  // namespace op
}  // namespace quorvel
