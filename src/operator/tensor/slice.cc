// Regions cut out of arrays, and written into them.
#include <vexil/view.h>

#include "operator/common/elemwise.h"

namespace quorvel {
namespace op {
namespace {

using zorbel::NodeAttrs;

// The kernels view arrays with exactly this many axes. The number has to agree with the
// vexil::Shape5 in Region.
constexpr int kMaxAxes = 5;
using Extents = vexil::Shape<kMaxAxes>;

/*! \brief A part of an array. Both have kMaxAxes axes, of which the last may be 1 long. */
struct Region {
  // Axes that Set is not called for keep an extent of 1, so an array with fewer axes fills the
  // front ones and its number of elements is unchanged. `size` is initialized from `whole` and
  // therefore has to be declared after it.
  Extents whole = vexil::Shape5(1, 1, 1, 1, 1), begin = {}, size = whole;

  /*! \brief Takes `length` of the `extent` elements along an axis. */
  void Set(size_t axis, uint32_t extent, int64_t first, uint32_t length) {
    // The sum is formed in 64 bits and cannot wrap. A position that is still negative after
    // counting from the end is rejected here as well. A length of 0 is allowed, which
    // ForEachAround relies on.
    CHECK(axis < kMaxAxes && first >= 0 && first + length <= extent)
        << "The slice went out of range";
    whole[axis] = extent;
    begin[axis] = first;
    size[axis] = length;
  }

  /*! \brief The region within a whole array. */
  template <typename T>
  auto Within(const TBlob& array) const {
    Extents end;
    // The ends are exclusive: begin 1 and size 3 give end 4.
    for (int i = 0; i < kMaxAxes; ++i) end[i] = begin[i] + size[i];
    return vexil::expr::slice(array.get_with_shape<vexil::cpu, kMaxAxes, T>(whole), begin, end);
  }
  /*! \brief An array that is as large as the region. */
  template <typename T>
  auto Alone(const TBlob& array) const {
    // The array must hold exactly as many elements as the region, since its memory is read with
    // the region's shape.
    return array.get_with_shape<vexil::cpu, kMaxAxes, T>(size);
  }

  /*! \brief Calls body(region) for regions that together make up the rest of the array. */
  template <typename F>
  void ForEachAround(F&& body) const {
    // Peels off what lies before and after the region, one axis at a time. Axes already handled
    // are narrowed to the region and later ones are still whole, so the pieces do not overlap and
    // an adding request touches no element twice. For a (3,4) array with the region of rows 0 to 1
    // and columns 1 to 3, the pieces are row 2 with 4 elements and column 0 of rows 0 to 1 with 2,
    // which together with the region's 6 make 12.
    Region rest{whole, {}, whole};
    for (int i = 0; i < kMaxAxes; ++i) {
      // Sets the current axis of `rest` even when the range is empty, and tells whether there is
      // anything in it. An empty range is replaced by a later call before `body` sees it.
      const auto narrow = [&](uint32_t first, uint32_t last) {
        rest.Set(i, whole[i], first, last - first);
        return first < last;
      };
      const uint32_t end = begin[i] + size[i];
      if (narrow(0, begin[i])) body(rest);
      if (narrow(end, whole[i])) body(rest);
      // Has to come last: the pieces of the following axes must stay within the region along this
      // one.
      narrow(begin[i], end);
    }
  }
};

/*! \brief A position that may be counted from the end of an axis. */
int64_t FromFront(int position, uint32_t extent) {
  // Widened before the addition, because int plus uint32_t would be unsigned: -5 with an extent of
  // 3 has to give -2, not 4294967294. The result may still be negative, so callers check the
  // range.
  return position < 0 ? int64_t{position} + extent : position;
}

// Parameters. Those of arrays find their region from the shapes of the whole and of the part: a
// gradient's node may have been loaded with other parameters than those that gave these shapes.

struct SliceParam : kestro::Parameter<SliceParam> {
  using Bounds = zorbel::Tuple<kestro::optional<int>>;
  // An entry may be None, and the tuples may be shorter than the array has axes. In both cases the
  // axis is not bounded on that side.
  Bounds begin, end;

  KESTRO_DECLARE_PARAMETER(SliceParam) {
    KESTRO_DECLARE_FIELD(begin).describe("starting coordinates");
    KESTRO_DECLARE_FIELD(end).describe("ending coordinates");
  }

  /*! \brief The position of a bound along an axis, or `otherwise` if there is none. */
  static int64_t At(const Bounds& bounds, size_t axis, uint32_t extent, int64_t otherwise) {
    // The length is tested first, so that a missing entry is never read.
    return axis < bounds.ndim() && bounds[axis] ? FromFront(*bounds[axis], extent) : otherwise;
  }
  Region Locate(const TShape& whole, const TShape& part) const {
    CHECK_EQ(whole.ndim(), part.ndim()) << "a slice keeps the number of dimensions";
    Region region;
    for (size_t i = 0; i < whole.ndim(); ++i) {
      // The start comes from `begin` and the length from the part's shape; `end` is not consulted.
      // Set refuses a combination that does not fit into the array.
      region.Set(i, whole[i], At(begin, i, whole[i], 0), part[i]);
    }
    return region;
  }
};

struct SliceAxisParam : kestro::Parameter<SliceAxisParam> {
  int axis, begin;
  kestro::optional<int> end;

  KESTRO_DECLARE_PARAMETER(SliceAxisParam) {
    KESTRO_DECLARE_FIELD(axis).describe(
        "The axis to be sliced. Negative axis means to count from the last to the first axis.");
    KESTRO_DECLARE_FIELD(begin).describe(
        "The beginning index to be sliced. Negative values are interpreted as counting from the "
        "backward.");
    KESTRO_DECLARE_FIELD(end).describe(
        "The end index to be sliced. The end can be None, in which case all the rest elements are "
        "used. Also, negative values are interpreted as counting from the backward.");
  }

  size_t Axis(const TShape& ishape) const {
    // The axis itself is counted from the end in the same way as a position: -1 with three
    // dimensions gives 2.
    const int64_t position = FromFront(axis, ishape.ndim());
    CHECK(position < ishape.ndim() && position >= 0)
        << "Transformed axis must be smaller than the source ndim and larger than zero! "
        << "Recieved axis=" << axis << ", src_ndim=" << ishape.ndim()
        << ", transformed axis=" << position;
    return position;
  }
  /*! \brief How many elements of the axis are taken. */
  uint32_t Length(uint32_t axis_size) const {
    const int64_t first = FromFront(begin, axis_size);
    const int64_t last = end ? FromFront(*end, axis_size) : axis_size;
    // An empty range is an error, as is an end behind the axis. With begin=-3, end=-1 and an axis
    // of 4, the bounds become 1 and 3, which makes 2 elements.
    CHECK(0 <= first && first < last && last <= axis_size)
        << "Invalid begin, end, get begin=" << begin << ", end=" << end;
    return last - first;
  }
  Region Locate(const TShape& whole, const TShape& part) const {
    const size_t position = Axis(whole);
    // Joins the axes in front of the sliced one and those behind it, so the number of dimensions
    // is not limited by kMaxAxes. For (2,3,4,5) with axis=1 this is (2,3,20), and the cut is made
    // in the middle axis while the outer two are taken whole.
    const vexil::Shape<3> flat = whole.FlatTo3D(position, position);
    Region region;
    region.Set(0, flat[0], 0, flat[0]);
    region.Set(1, flat[1], FromFront(begin, flat[1]), Length(flat[1]));
    region.Set(2, flat[2], 0, flat[2]);
    return region;
  }
};

struct SimpleCropAssignScalarParam : kestro::Parameter<SimpleCropAssignScalarParam> {
  float scalar;
  // Unsigned and without None, so these bounds count from the front and must be given for all
  // axes.
  TShape begin, end;

  KESTRO_DECLARE_PARAMETER(SimpleCropAssignScalarParam) {
    KESTRO_DECLARE_FIELD(scalar).set_default(0).describe("The scalar value for assignment.");
    KESTRO_DECLARE_FIELD(begin).describe("starting coordinates");
    KESTRO_DECLARE_FIELD(end).describe("ending coordinates");
  }
};

// Inference.

TShape GetSliceShape(const SliceParam& param, const TShape& dshape) {
  // Fewer bounds than dimensions are fine, as At fills in the missing ones; more would have no
  // axis to apply to.
  CHECK_LE(param.begin.ndim(), dshape.ndim()) << "Slicing axis exceeds data dimensions";
  CHECK_LE(param.end.ndim(), dshape.ndim()) << "Slicing axis exceeds data dimensions";
  TShape shape = dshape;
  for (size_t i = 0; i < dshape.ndim(); ++i) {
    const int64_t extent = dshape[i];
    // The extent is not known or there are no elements. Bounds cannot be resolved against it, so
    // the 0 stays in the result.
    if (extent == 0) continue;
    const int64_t first = SliceParam::At(param.begin, i, extent, 0);
    // A missing end means the whole rest of the axis. For (3,4) with begin=(0,1) and end=(2,4),
    // the ranges 0 to 2 and 1 to 4 give the shape (2,3).
    const int64_t last = SliceParam::At(param.end, i, extent, extent);
    CHECK_LE(first, extent) << "Slicing begin exceeds data dimensions " << param.begin << " vs "
                            << dshape;
    CHECK_LE(last, extent) << "Slicing end exceeds data dimensions " << param.end << " vs "
                           << dshape;
    // Catches negative positions that reach beyond the front and ranges without elements. A begin
    // equal to the extent passes the check above but fails here, because the end cannot be larger.
    CHECK(first >= 0 && first < last) << "Invalid slicing begin " << param.begin << " and end "
                                      << param.end << " for data of shape " << dshape;
    shape[i] = last - first;
  }
  return shape;
}

bool SliceShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const TShape& dshape = in_attrs->at(0);
  if (dshape.ndim() == 0) return false;
  // Region has no room for more axes, so a larger array is refused before it reaches the kernel.
  CHECK_LE(dshape.ndim(), kMaxAxes) << "crop supports at most 5 dimensions";
  AssignShape(out_attrs, 0, GetSliceShape(kestro::get<SliceParam>(attrs.parsed), dshape));
  return true;
}

bool SliceAxisShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const auto& param = kestro::get<SliceAxisParam>(attrs.parsed);
  // A copy, because the line below takes a reference into it to shorten the axis; the input's own
  // shape must not change.
  TShape shape = in_attrs->at(0);
  uint32_t& extent = shape[param.Axis(shape)];
  if (extent != 0) extent = param.Length(extent);
  AssignShape(out_attrs, 0, shape);
  // A 0 on the sliced axis means that its length could not be computed yet.
  return extent != 0;
}

bool SliceAssignShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const TShape& lshape = in_attrs->at(0);
  if (lshape.ndim() == 0) return false;
  CHECK_LE(lshape.ndim(), kMaxAxes) << "CropAssign supports at most 5 dimensions";
  // The shape of the values follows from the bounds and the array, so it is given to the second
  // input instead of being expected from it.
  AssignShape(in_attrs, 1, GetSliceShape(kestro::get<SliceParam>(attrs.parsed), lshape));
  AssignShape(out_attrs, 0, lshape);
  // Values for an array without elements would have no place.
  return !shape_is_none(lshape) || shape_is_none((*in_attrs)[1]);
}

bool CropAssignScalarShape(const NodeAttrs& attrs, Shapes* in_attrs, Shapes* out_attrs) {
  const auto& param = kestro::get<SimpleCropAssignScalarParam>(attrs.parsed);
  const TShape& lshape = in_attrs->at(0);
  CHECK_EQ(lshape.ndim(), param.begin.ndim());
  CHECK_EQ(lshape.ndim(), param.end.ndim());
  CHECK_LE(lshape.ndim(), kMaxAxes) << "CropAssign supports at most 5 dimensions";
  for (size_t i = 0; i < lshape.ndim(); ++i) {
    CHECK_LT(param.begin[i], param.end[i]);
    // The order of the bounds is checked in any case, but the upper limit only where the extent is
    // already known.
    if (lshape[i] != 0) CHECK_LE(param.end[i], lshape[i]);
  }
  AssignShape(out_attrs, 0, lshape);
  return !shape_is_none(lshape);
}

// Kernels.

template <typename Param>
void Slice(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs, const Requests& req,
           const Blobs& outputs) {
  // The input is the whole array and the output the part. SliceBackward calls Locate with the
  // roles exchanged.
  const Region region =
      kestro::get<Param>(attrs.parsed).Locate(inputs[0].shape_, outputs[0].shape_);
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    Assign(req[0], region.Alone<T>(outputs[0]), region.Within<T>(inputs[0]));
  });
}

template <typename Param>
void SliceBackward(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                   const Requests& req, const Blobs& outputs) {
  // inputs[0] is the gradient of the slice, and outputs[0] has the shape of the array it was cut
  // from.
  const Region region =
      kestro::get<Param>(attrs.parsed).Locate(outputs[0].shape_, inputs[0].shape_);
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    Assign(req[0], region.Within<T>(outputs[0]), region.Alone<T>(inputs[0]));
    // Elements outside the slice have no influence on it, so their gradient is 0. Adding 0 would
    // change nothing, but for the other requests the old contents of the output have to be
    // overwritten.
    if (req[0] == kAddTo) return;
    region.ForEachAround(
        [&](const Region& rest) { Assign(req[0], rest.Within<T>(outputs[0]), T(0)); });
  });
}

/*! \brief out = `in` with `value` in the region. In the memory of `in`, only the region is written.
 */
template <typename T, typename Value>
void Replace(OpReqType req, const TBlob& out, const TBlob& in, const Region& region,
             const Value& value) {
  // When input and output share memory, the surroundings already hold the right values and copying
  // them would be wasted work. An adding request needs them even then, since they are to be added
  // to what is there.
  if (req == kAddTo || in.dptr_ != out.dptr_) {
    region.ForEachAround(
        [&](const Region& rest) { Assign(req, rest.Within<T>(out), rest.Within<T>(in)); });
  }
  // `value` may be a scalar or an array expression of the region's size. SliceAssign passes the
  // latter, CropAssignScalar the former.
  Assign(req, region.Within<T>(out), value);
}

void SliceAssign(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                 const Requests& req, const Blobs& outputs) {
  const Region region =
      kestro::get<SliceParam>(attrs.parsed).Locate(outputs[0].shape_, inputs[1].shape_);
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    // T is the type of the output and is used to read both inputs too, which relies on type
    // inference having made all three equal.
    Replace<T>(req[0], outputs[0], inputs[0], region, region.Alone<T>(inputs[1]));
  });
}

void CropAssignScalar(const NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                      const Requests& req, const Blobs& outputs) {
  const auto& param = kestro::get<SimpleCropAssignScalarParam>(attrs.parsed);
  const TShape& shape = outputs[0].shape_;
  Region region;
  for (size_t i = 0; i < shape.ndim(); ++i) {
    // The unsigned difference does not wrap, because CropAssignScalarShape has checked that begin
    // lies below end on each axis. It has also made sure that there is a bound for each dimension.
    region.Set(i, shape[i], param.begin[i], param.end[i] - param.begin[i]);
  }
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    // The scalar is converted to the element type once, before any element is written.
    Replace<T>(req[0], outputs[0], inputs[0], region, vexil::Cast<T>(param.scalar));
  });
}

// The backward operator parses the same Param as the forward one, because its kernel needs the
// parameters to locate the region again. `name` has to be a string literal, as in the "_backward_"
// names.
#define REGISTER_SLICE(name, Param, InferShape)                                         \
  REGISTER_BACKWARD("_backward_" name, SliceBackward<Param>)                            \
      .set_attr_parse_fn(ParamParser<Param>);                                           \
  ZORBEL_REGISTER_OP(name)                                                              \
      .set_attr_parse_fn(ParamParser<Param>)                                            \
      .set_attr<zorbel::FInferShape>("FInferShape", InferShape)                         \
      .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)                   \
      .set_attr<FCompute>("FCompute<cpu>", Slice<Param>)                                \
      .set_attr<zorbel::FGradient>("FGradient", ElemwiseGradUseNone{"_backward_" name}) \
      .add_argument("data", "ndarray-or-symbol", "Source input")                        \
      .add_arguments(Param::__MANAGER__()->GetFieldInfo())

// In the example below, the region has whole = (3,4,1,1,1), size = (2,3,1,1,1) and starts at row
// 0, column 1.
REGISTER_SLICE("slice", SliceParam, SliceShape)
    .add_alias("crop")
    .describe(R"(Crop a continuous region from the array.

For an input of *n* dimensions, ``begin=(b_1, ..., b_n)`` and ``end=(e_1, ..., e_n)`` give a region
of shape ``(e_1-b_1, ..., e_n-b_n)``. Its *k*-th dimension holds the elements of the open range
``[b_k, e_k)`` on axis *k* of the input.

For example::

  x = [[1,2,3,4], [5,6,7,8], [9,10,11,12]]

  crop(x, begin=(0,1), end=(2,4)) = [[2,3,4], [6,7,8]])" DEFINED_HERE);

// Unlike "slice", this works for more than five dimensions, since the region is always described
// by three axes.
REGISTER_SLICE("slice_axis", SliceAxisParam, SliceAxisShape).describe(R"(Slice along a given axis.

For example::

  x = [[1,2,3,4], [5,6,7,8], [9,10,11,12]]

  slice_axis(x, axis=0, begin=1, end=3) = [[5,6,7,8], [9,10,11,12]]
  slice_axis(x, axis=1, begin=0, end=2) = [[1,2], [5,6], [9,10]]
  slice_axis(x, axis=1, begin=-3, end=-1) = [[2,3], [6,7], [10,11]])" DEFINED_HERE);

// The in-place option pairs output 0 with lhs. If they do share memory, Replace writes just the
// region, so the cost depends on the size of rhs and not of lhs.
ZORBEL_REGISTER_OP("_slice_assign")
    .add_alias("_crop_assign")
    .describe(R"(Assign the rhs to a cropped subset of lhs.

Requirements
------------
- output should be explicitly given and be the same as lhs.
- lhs and rhs are of the same data type, and on the same device.)" FROM_HERE)
    .set_num_inputs(2)
    .set_attr_parse_fn(ParamParser<SliceParam>)
    .set_attr<zorbel::FListInputNames>("FListInputNames", LhsRhsInputNames)
    .set_attr<zorbel::FInferShape>("FInferShape", SliceAssignShape)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<2, 1>)
    .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}}))
    .set_attr<TAcceptsEmptyInputs>("TAcceptsEmptyInputs", true)
    .set_attr<FCompute>("FCompute<cpu>", SliceAssign)
    .add_argument("lhs", "ndarray-or-symbol", "Source input")
    .add_argument("rhs", "ndarray-or-symbol", "value to assign")
    .add_arguments(SliceParam::__MANAGER__()->GetFieldInfo());

// Input and output may share memory here as well, in which case only the cropped region is
// written.
ZORBEL_REGISTER_OP("_crop_assign_scalar")
    .describe(R"((Assign the scalar to a cropped subset of the input.

Requirements
------------
- output should be explicitly given and be the same as input
))" FROM_HERE)
    .set_attr_parse_fn(ParamParser<SimpleCropAssignScalarParam>)
    .set_attr<zorbel::FInferShape>("FInferShape", CropAssignScalarShape)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)
    .set_attr<zorbel::FInplaceOption>("FInplaceOption", Inplace({{0, 0}}))
    .set_attr<FCompute>("FCompute<cpu>", CropAssignScalar)
    .add_argument("data", "ndarray-or-symbol", "Source input")
    .add_arguments(SimpleCropAssignScalarParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
