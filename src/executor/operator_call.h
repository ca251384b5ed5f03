/*! \file operator_call.h
 *  \brief Where arrays meet an operator: what a bound node and a direct call have in common. */
#pragma once

#include <quorvel/ndarray.h>
#include <quorvel/op_attr_types.h>
#include <zorbel/node.h>

#include <string>
#include <vector>

namespace quorvel {
namespace exec {

/*! \brief The name of an input, for messages. */
std::string InputName(const zorbel::NodeAttrs& attrs, size_t i);

Blobs BlobsOf(const std::vector<NDArray>& arrays);

/*! \brief Moves the auxiliary states, which lie at these positions, out of a layer's inputs. */
Blobs TakeStates(const std::vector<uint32_t>& positions, Blobs* inputs);

void SortUnique(std::vector<engine::Var*>* vars);

// Inference takes an extent of 0 for unknown and lets it pass, and then the array really is empty.
// That is settled here, so that kernels need not reckon with such arrays.

/*! \brief Whether none of the first `count` arrays has elements. */
bool AllEmpty(const std::vector<NDArray>& arrays, size_t count);

/*! \brief What is left to do for an operator, given which of its arrays have no elements. */
enum class Work {
  /*! \brief The operator runs. */
  kCompute,
  /*! \brief Nothing that a user sees has elements: StoreZeros runs in its place. */
  kNothing,
  /*! \brief Elements are to come from an input without any, which the operator does not accept. */
  kFromNothing
};

/*!
 * \brief Tells the work of an operator whose first `num_visible` outputs a user sees.
 *
 * One that declares "TAcceptsEmptyInputs" runs as long as any of its inputs or these outputs has
 * elements, so that it can refuse sizes that differ.
 */
Work WorkFor(const zorbel::NodeAttrs& attrs, const std::vector<NDArray>& inputs,
             const std::vector<NDArray>& outputs, size_t num_visible);

/*! \brief The error for Work::kFromNothing. It ends in the operator's "TEmptyInputError", if any.
 */
[[noreturn]] void RefuseEmptyInput(const zorbel::NodeAttrs& attrs,
                                   const std::vector<NDArray>& inputs);

/*! \brief An FCompute whose results are all 0, as sums over nothing are. */
void StoreZeros(const zorbel::NodeAttrs& attrs, const OpContext& ctx, const Blobs& inputs,
                const Requests& req, const Blobs& outputs);

}  // namespace exec
}  // namespace quorvel
