/*! \file hidden_keys.h
 *  \brief Attributes of nodes that are settings for the rest of the system, not parameters. */
#pragma once

#include <string>
#include <string_view>

namespace quorvel {

/*! \brief The names under which users set hidden attributes. The first that matches decides. */
inline constexpr std::string_view kHiddenKeys[] = {"ctx_group", "lr_mult", "wd_mult",
                                                   "force_mirroring", "mirror_stage"};

/*! \brief The name under which a node stores a hidden attribute; operators' parsers skip it. */
inline std::string HiddenAttr(std::string_view key) { return "__" + std::string(key) + "__"; }

}  // namespace quorvel
