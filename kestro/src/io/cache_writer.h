/*!
 * \file cache_writer.h
 * \brief Files that others may take as complete once they exist.
 */
#pragma once

#include <kestro/io.h>

#include <memory>
#include <string>

namespace kestro::io {

/*!
 * \brief Writes to a temporary file of its own, which gets its name when everything has been
 *  written. Of several writers of one name the last one wins.
 */
class CacheWriter {
 public:
  explicit CacheWriter(const std::string& uri);
  /*! \brief Removes the file unless it was committed. */
  ~CacheWriter();
  CacheWriter(const CacheWriter&) = delete;
  CacheWriter& operator=(const CacheWriter&) = delete;

  Stream* stream() { return stream_.get(); }
  void Commit();

 private:
  const std::string uri_, temporary_;
  std::unique_ptr<Stream> stream_;
};

}  // namespace kestro::io
