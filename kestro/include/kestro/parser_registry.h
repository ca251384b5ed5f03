/*!
 * \file parser_registry.h
 * \brief The formats that Parser::Create knows.
 */
#pragma once

#include <kestro/data.h>
#include <kestro/registry.h>

#include <map>
#include <memory>
#include <string>

namespace kestro {

/*! \brief Makes a parser of one part of an input; `args` is what the URI had behind its "?". */
template <typename IndexType>
using ParserFactory = std::unique_ptr<Parser<IndexType>> (*)(
    const std::string& path, const std::map<std::string, std::string>& args, unsigned part_index,
    unsigned num_parts);

/*! \brief A format in the registry of its index type, where Parser::Create finds it by name. */
template <typename IndexType>
struct ParserFactoryReg
    : FunctionRegEntryBase<ParserFactoryReg<IndexType>, ParserFactory<IndexType>> {};

}  // namespace kestro
