/*
 * Converts between the library's own types and the plain pointers and counts of the C interface,
 * and takes symbols to graphs and back from JSON. Results are handed out as pointers into lists
 * that an entry keeps, so they hold until those lists change. Array handles become a list of
 * NDArrays, and shapes are cut out of one flat list by offsets.
 */
#include "c_api/c_api_common.h"

#include <kestro/json.h>
#include <zorbel/pass.h>

#include <utility>

namespace quorvel {
namespace {

template <typename T>
T* ListData(std::vector<T>& list) {
  return list.empty() ? nullptr : list.data();
}

}  // namespace

void QVAPIThreadLocalEntry::Inferred::ReturnShapes(uint32_t* out_size, const uint32_t** out_ndims,
                                                   const uint32_t*** out_dims) {
  ndims.clear();
  dims.clear();
  for (const TShape& shape : shapes) {
    ndims.push_back(shape.ndim());
    // This points into the shape itself, so the shapes must stay as they are while a caller reads
    // the dimensions.
    dims.push_back(shape.begin());
  }
  *CHECK_NOTNULL(out_size) = static_cast<uint32_t>(shapes.size());
  *CHECK_NOTNULL(out_ndims) = ListData(ndims);
  *CHECK_NOTNULL(out_dims) = ListData(dims);
}

void QVAPIThreadLocalEntry::Inferred::ReturnTypes(uint32_t* out_size, const int** out_types) {
  *CHECK_NOTNULL(out_size) = static_cast<uint32_t>(types.size());
  *CHECK_NOTNULL(out_types) = ListData(types);
}

std::vector<NDArray> CopyArrays(const QVNDArrayHandle* handles, uint32_t count, const char* name) {
  std::vector<NDArray> arrays;
  arrays.reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    // The check sits inside the loop, so null handles pass when count is 0.
    arrays.push_back(Deref<NDArray>(NotNull(handles, name)[i], name));
  }
  return arrays;
}

// With offsets 0, 2, 5, shape 1 takes dims[2] to dims[4]. Equal offsets give a shape without
// dimensions, and dims may then be null.
TShape ShapeAt(uint32_t i, const uint32_t* offsets, const uint32_t* dims) {
  CHECK_LE(offsets[i], offsets[i + 1]) << "the offsets of the given shapes decrease";
  if (offsets[i] != offsets[i + 1]) NotNull(dims, "the dimensions of the given shapes");
  return TShape(dims + offsets[i], dims + offsets[i + 1]);
}

// The type of the version below, as JSON names it.
KESTRO_JSON_ENABLE_ANY("int", int);

zorbel::Graph Symbol2Graph(const zorbel::Symbol& symbol) {
  zorbel::Graph graph;
  graph.outputs = symbol.outputs;
  graph.SetAttr("quorvel_version", kVersion);
  return graph;
}

zorbel::Symbol LoadSymbol(std::string json) {
  zorbel::Graph graph;
  graph.SetAttr("json", std::move(json));
  zorbel::Symbol symbol;
  symbol.outputs = zorbel::ApplyPass(std::move(graph), "LoadLegacyJSON").outputs;
  return symbol;
}

}  // namespace quorvel
