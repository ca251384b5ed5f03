/*!
 * \file input_split_shuffle.h
 * \brief A coarse shuffle of an input that does not have to fit into memory.
 */
#pragma once

#include <kestro/io.h>

#include <memory>
#include <string>

namespace kestro {

/*! \brief Reads the sub-parts of its part in a random order, a new one in every pass. */
class InputSplitShuffle : public InputSplit {
 public:
  /*! \brief Opens an input like InputSplit::Create, its part cut into `num_shuffle_parts`. */
  [[gnu::visibility("default")]] static std::unique_ptr<InputSplitShuffle> Create(
      const std::string& uri, unsigned part_index, unsigned num_parts, const std::string& type,
      unsigned num_shuffle_parts, int shuffle_seed);
};

}  // namespace kestro
