/*! \file c_api_common.h
 *  \brief What the functions of the C interface share, beside what zorbel shares with them. */
#pragma once

#include <quorvel/c_api.h>
#include <quorvel/ndarray.h>
#include <zorbel/c_api_common.h>
#include <zorbel/graph.h>
#include <zorbel/symbol.h>

#include <cstdint>
#include <string>
#include <vector>

namespace quorvel {

using zorbel::Deref;
using zorbel::Guard;
using zorbel::NotNull;
using zorbel::ReturnObject;

/*! \brief What the functions hand out to one thread. */
struct QVAPIThreadLocalEntry : zorbel::ReturnEntry, zorbel::ThreadEntries<QVAPIThreadLocalEntry> {
  /*! \brief The shapes or types that inference has found for one kind of value. */
  struct Inferred {
    Shapes shapes;
    std::vector<int> types;
    /*! \brief The dimensions of the shapes, as callers read them. */
    std::vector<uint32_t> ndims;
    std::vector<const uint32_t*> dims;

    void ReturnShapes(uint32_t* out_size, const uint32_t** out_ndims, const uint32_t*** out_dims);
    void ReturnTypes(uint32_t* out_size, const int** out_types);
  };
  Inferred arguments, outputs, auxiliary_states;
};

/*! \brief The device that a caller has named by its numbers. */
inline Context MakeContext(int device_type, int device_id) {
  return Context::Create(static_cast<Context::DeviceType>(device_type), device_id);
}

/*! \brief Copies of the arrays behind the handles that a caller has passed as the argument `name`.
 */
std::vector<NDArray> CopyArrays(const QVNDArrayHandle* handles, uint32_t count, const char* name);

/*! \brief Shape number `i` of several whose dimensions stand one after the other. */
TShape ShapeAt(uint32_t i, const uint32_t* offsets, const uint32_t* dims);

/*! \brief The graph of a symbol, marked with the version that saved graphs carry. */
zorbel::Graph Symbol2Graph(const zorbel::Symbol& symbol);
/*! \brief Reads a symbol from JSON text of any version. */
zorbel::Symbol LoadSymbol(std::string json);

/*! \brief Sorts what inference has found for all values in a graph by the part these play. */
template <typename T>
void SplitByRole(const zorbel::Graph& graph, const std::vector<T>& found, std::vector<T>* arguments,
                 std::vector<T>* outputs, std::vector<T>* auxiliary_states) {
  const zorbel::IndexedGraph& idx = graph.indexed_graph();
  arguments->clear();
  outputs->clear();
  auxiliary_states->clear();
  for (uint32_t node : idx.input_nodes()) {
    const bool is_state = idx.mutated_input_nodes().count(node) != 0;
    (is_state ? auxiliary_states : arguments)->push_back(found[idx.entry_id(node, 0)]);
  }
  for (const auto& entry : idx.output_entries()) outputs->push_back(found[idx.entry_id(entry)]);
}

}  // namespace quorvel
