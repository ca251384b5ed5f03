/*!
 * \file uri_spec.h
 * \brief The URIs of inputs: a path, "?" and arguments, "#" and the name of a cache file.
 */
#pragma once

#include <map>
#include <string>

namespace kestro::io {

struct URISpec {
  std::string uri;
  std::map<std::string, std::string> args;
  /*! \brief Empty, or the name of the cache file of this part. */
  std::string cache_file;

  URISpec(const std::string& text, unsigned part_index, unsigned num_parts);
};

}  // namespace kestro::io
