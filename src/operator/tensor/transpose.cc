// Arrays with their axes in another order.
#include <algorithm>
#include <sstream>

#include "operator/elemwise.h"

namespace quorvel {
namespace op {
namespace {

struct TransposeParam : public kestro::Parameter<TransposeParam> {
  TShape axes;
  KESTRO_DECLARE_PARAMETER(TransposeParam) {
    KESTRO_DECLARE_FIELD(axes).set_default(TShape()).describe(
        "Target axis order. By default the axes will be inverted.");
  }
};

/*! \brief The input's axis for each axis of the output. */
TShape OutputAxes(const zorbel::NodeAttrs& attrs, uint32_t ndim) {
  TShape axes = kestro::get<TransposeParam>(attrs.parsed).axes;
  if (axes.ndim() == 0) {
    axes = TShape(ndim);
    for (uint32_t i = 0; i < ndim; ++i) axes[i] = ndim - 1 - i;
  }
  return axes;
}

/*! \brief Refuses axes that are not each number below ndim() once. */
void CheckPermutation(const TShape& axes) {
  std::vector<bool> seen(axes.ndim());
  for (uint32_t axis : axes) {
    CHECK(axis < axes.ndim() && !seen[axis]) << "axes=" << axes << " is no order of the axes";
    seen[axis] = true;
  }
}

bool TransposeShape(const zorbel::NodeAttrs& attrs, std::vector<TShape>* in_attrs,
                    std::vector<TShape>* out_attrs) {
  CHECK_EQ(in_attrs->size(), 1U);
  CHECK_EQ(out_attrs->size(), 1U);
  TShape& shp = (*in_attrs)[0];
  TShape& out = (*out_attrs)[0];
  const uint32_t ndim = shp.ndim() != 0 ? shp.ndim() : out.ndim();
  if (ndim == 0) return false;
  CHECK_LE(ndim, 5U) << "Transpose support at most 5 dimensions";
  const TShape axes = OutputAxes(attrs, ndim);
  CHECK_EQ(ndim, axes.ndim());
  CheckPermutation(axes);
  TShape result(ndim);
  if (shp.ndim() == 0) {
    for (uint32_t i = 0; i < ndim; ++i) result[axes[i]] = out[i];
    shp = result;
  } else {
    for (uint32_t i = 0; i < ndim; ++i) result[i] = shp[axes[i]];
    AssignShape(out_attrs, 0, result);
  }
  return !shape_is_none(out);
}

/*! \brief One axis of the output: its size, and the steps along it in the input and output. */
struct Axis {
  size_t size, in, out;
};

/*! \brief The axes of the output, outermost first; those that stay neighbours count as one. */
std::vector<Axis> MergedAxes(const TShape& in, const TShape& out, const TShape& axes) {
  std::vector<Axis> merged;
  for (uint32_t i = 0; i < axes.ndim(); ++i) {
    const Axis axis = {out[i], in.ProdShape(axes[i] + 1, in.ndim()),
                       out.ProdShape(i + 1, out.ndim())};
    if (axis.size == 1) continue;
    if (!merged.empty() && merged.back().in == axis.size * axis.in) {
      merged.back() = {merged.back().size * axis.size, axis.in, axis.out};
    } else {
      merged.push_back(axis);
    }
  }
  return merged;
}

/*!
 * \brief Exchanges rows and columns in tiles that fit into the nearest cache.
 *
 * Neighbours along `row` lie together in the input, and neighbours along `column` in the output.
 */
template <typename T>
void TransposeTiles(bool add, const T* in, T* out, const Axis& row, const Axis& column,
                    const std::vector<Axis>& outer) {
  constexpr size_t kTile = sizeof(T) == 8 ? 32 : 64;
  size_t matrices = 1;
  for (const Axis& axis : outer) matrices *= axis.size;
  const size_t strips = (row.size - 1) / kTile + 1;
  kestro::ParallelForMeasured(matrices * strips, 1, [&](size_t begin, size_t end) {
    T tile[kTile][kTile];
    for (size_t i = begin; i < end; ++i) {
      const size_t first = i % strips * kTile, rows = std::min(kTile, row.size - first);
      const T* source = in + first;
      T* target = out + first * row.out;
      size_t matrix = i / strips;
      for (const Axis& axis : outer) {
        source += matrix % axis.size * axis.in;
        target += matrix % axis.size * axis.out;
        matrix /= axis.size;
      }
      for (size_t done = 0; done < column.size; done += kTile) {
        const size_t columns = std::min(kTile, column.size - done);
        for (size_t c = 0; c < columns; ++c) {
          std::copy_n(source + (done + c) * column.in, rows, tile[c]);
        }
        for (size_t r = 0; r < rows; ++r) {
          T* const line = target + r * row.out + done;
          if (add) {
            for (size_t c = 0; c < columns; ++c) line[c] = T(line[c] + tile[c][r]);
          } else {
            for (size_t c = 0; c < columns; ++c) line[c] = tile[c][r];
          }
        }
      }
    }
  });
}

void Transpose(const zorbel::NodeAttrs& attrs, const OpContext& ctx,
               const std::vector<TBlob>& inputs, const std::vector<OpReqType>& req,
               const std::vector<TBlob>& outputs) {
  if (req[0] == kNullOp || outputs[0].Size() == 0) return;
  const bool add = req[0] == kAddTo;
  std::vector<Axis> axes =
      MergedAxes(inputs[0].shape_, outputs[0].shape_, OutputAxes(attrs, inputs[0].ndim()));
  vexil::TypeFlagSwitch(outputs[0].type_flag_, [&](auto type) {
    using T = decltype(type);
    const T* const in = Elements<T>(inputs[0], outputs[0].Size());
    T* const out = outputs[0].dptr<T>();
    const auto row =
        std::find_if(axes.begin(), axes.end(), [](auto& axis) { return axis.in == 1; });
    if (axes.empty() || row == axes.end() - 1) {
      // Whole runs keep their order.
      vexil::Strided<T> source{in, {}};
      for (auto axis = axes.rbegin(); axis != axes.rend(); ++axis) {
        source.positions.Add(axis->size, axis->in);
      }
      vexil::Map<vexil::op::identity>(add, outputs[0].Size(), out, source);
      return;
    }
    const Axis rows = *row, columns = axes.back();
    axes.pop_back();
    axes.erase(row);
    TransposeTiles(add, in, out, rows, columns, axes);
  });
}

/*! \brief The gradient goes back by the inverse order. */
std::vector<zorbel::NodeEntry> TransposeGradient(const zorbel::NodePtr& node,
                                                 const std::vector<zorbel::NodeEntry>& ograds) {
  const TShape& axes = kestro::get<TransposeParam>(node->attrs.parsed).axes;
  if (axes.ndim() == 0) return MakeGradNode("transpose", node, ograds, {});
  CheckPermutation(axes);
  TShape inverse(axes.ndim());
  for (uint32_t i = 0; i < axes.ndim(); ++i) inverse[axes[i]] = i;
  std::ostringstream os;
  os << inverse;
  return MakeGradNode("transpose", node, ograds, {{"axes", os.str()}});
}

ZORBEL_REGISTER_OP("transpose")
    .describe(R"(Permute the dimensions of an array.

For example::

   transpose([[1,2], [3,4]]) = [[1,3], [2,4]]
   transpose([[[1,2], [3,4]], [[5,6], [7,8]]]) = [[[1,5], [3,7]], [[2,6], [4,8]]]
   transpose([[[1,2], [3,4]], [[5,6], [7,8]]], axes=(1,0,2)) = [[[1,2], [5,6]], [[3,4], [7,8]]])" DEFINED_HERE)
    .set_attr_parse_fn(ParamParser<TransposeParam>)
    .set_attr<zorbel::FInferShape>("FInferShape", TransposeShape)
    .set_attr<zorbel::FInferType>("FInferType", ElemwiseType<1, 1>)
    .set_attr<FCompute>("FCompute<cpu>", Transpose)
    .set_attr<zorbel::FGradient>("FGradient", TransposeGradient)
    .add_argument("data", "ndarray-or-symbol", "Source input")
    .add_arguments(TransposeParam::__MANAGER__()->GetFieldInfo());

}  // namespace
}  // namespace op
}  // namespace quorvel
