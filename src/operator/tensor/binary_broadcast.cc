#include "operator/tensor/binary_broadcast.h"

#include <algorithm>
#include <limits>

namespace quorvel {
namespace op {
namespace {

constexpr uint32_t kCompactAxes = 5;

/*! \brief The size of an operand along axis `i` of a result with `ndim` axes. */
uint32_t AlignedSize(const TShape& shape, size_t i, size_t ndim) {
  const size_t missing = ndim - shape.ndim();
  return i < missing ? 1 : shape[i - missing];
}

/*! \brief The shape of the result. An axis that is unknown in an operand stays so. */
TShape ResultShape(const TShape& lshape, const TShape& rshape) {
  TShape out = lshape.ndim() < rshape.ndim() ? rshape : lshape;
  for (size_t i = 0; i < out.ndim(); ++i) {
    const uint32_t l = AlignedSize(lshape, i, out.ndim()), r = AlignedSize(rshape, i, out.ndim());
    CHECK(l == r || l <= 1 || r <= 1)
        << "operands could not be broadcast together with shapes " << lshape << " " << rshape;
    out[i] = l == 0 || r == 0 ? 0 : std::max(l, r);
  }
  return out;
}

}  // namespace

bool BinaryBroadcastShape(const zorbel::NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  CHECK_EQ(in_attrs->size(), 2U);
  const TShape &lshape = (*in_attrs)[0], &rshape = (*in_attrs)[1];
  if (lshape.ndim() == 0 || rshape.ndim() == 0) return false;
  const TShape out = ResultShape(lshape, rshape);
  // Too many axes are refused now, and not only when the operator runs.
  if (out.ndim() > kCompactAxes && !shape_is_none(out)) BinaryBroadcastShapeCompact(lshape, rshape);
  AssignShape(out_attrs, 0, out);
  return true;
}

CompactShapes BinaryBroadcastShapeCompact(const TShape& lshape, const TShape& rshape) {
  const TShape out = ResultShape(lshape, rshape);
  CompactShapes compact{TShape(kCompactAxes), TShape(kCompactAxes), TShape(kCompactAxes)};
  size_t axis = 0;
  for (size_t i = 0; i < out.ndim(); ++i) {
    if (out[i] == 1) continue;
    const uint32_t l = AlignedSize(lshape, i, out.ndim()), r = AlignedSize(rshape, i, out.ndim());
    const bool alike = (l == 1) == (compact.lhs[axis] == 1) && (r == 1) == (compact.rhs[axis] == 1);
    const bool fits = uint64_t{compact.out[axis]} * out[i] <= std::numeric_limits<uint32_t>::max();
    if (compact.out[axis] != 1 && !(alike && fits) && ++axis == kCompactAxes) {
      LOG(FATAL) << "Too many broadcast dimensions with operands " << lshape << " " << rshape;
    }
    compact.lhs[axis] *= l;
    compact.rhs[axis] *= r;
    compact.out[axis] *= out[i];
  }
  return compact;
}

}  // namespace op
}  // namespace quorvel
