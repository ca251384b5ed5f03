/*
 * Takes the URI of an input apart into path, arguments and cache file, and fails on a malformed
 * one.
 */
#include "uri_spec.h"

#include <kestro/logging.h>
#include <kestro/text.h>

#include <sstream>
#include <utility>
#include <vector>

namespace kestro::io {

URISpec::URISpec(const std::string& text, unsigned part_index, unsigned num_parts) {
  const std::vector<std::string> name_cache = Split(text, '#');
  if (name_cache.size() == 2) {
    cache_file = name_cache[1];
    // Keeps parts from sharing a cache file: for part 1 of 4, the name c becomes c.split4.part1.
    if (num_parts != 1) {
      cache_file += ".split" + std::to_string(num_parts) + ".part" + std::to_string(part_index);
    }
  } else {
    CHECK(name_cache.size() == 1)
        << "only one `#` is allowed in file path for cachefile specification";
  }
  const std::vector<std::string> name_args = Split(name_cache[0], '?');
  if (name_args.size() == 2) {
    int i = 0;
    for (const std::string& arg : Split(name_args[1], '&')) {
      ++i;
      std::istringstream is(arg);
      std::pair<std::string, std::string> kv;
      CHECK(std::getline(is, kv.first, '=')) << "Invalid uri argument format for key in arg " << i;
      // An argument without = or with nothing behind it fails here, while a=b=c gives the value
      // b=c.
      CHECK(std::getline(is, kv.second)) << "Invalid uri argument format for value in arg " << i;
      // The first of two equal keys wins.
      args.insert(kv);
    }
  } else {
    CHECK(name_args.size() == 1) << "a URI is a path with at most one `?`";
  }
  uri = name_args[0];
}

}  // namespace kestro::io
