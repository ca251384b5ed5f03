/*! \file gradient_graph.h
 *  \brief Adds the computation of gradients to a symbol. */
#pragma once

#include <zorbel/graph.h>
#include <zorbel/symbol.h>

#include <vector>

namespace quorvel {
namespace exec {

/*!
 * \brief Makes a graph whose outputs are those of a symbol and then the gradients of variables.
 * \param head_grads Gets a new variable for each output of the symbol, which brings its gradient
 *  in. Some may not be part of the graph, since loss layers need none.
 */
zorbel::Graph AddGradients(const zorbel::Symbol& symbol,
                           const std::vector<zorbel::NodePtr>& variables,
                           std::vector<zorbel::NodePtr>* head_grads);

}  // namespace exec
}  // namespace quorvel
