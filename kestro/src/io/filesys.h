/*!
 * \file filesys.h
 * \brief File systems, and the URIs that choose between them.
 */
#pragma once

#include <kestro/io.h>

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

namespace kestro::io {

/*! \brief A URI such as "file:///data/train.rec"; a plain path has neither protocol nor host. */
struct URI {
  std::string protocol;
  std::string host;
  std::string name;

  explicit URI(const std::string& text);
  std::string str() const { return protocol + host + name; }
};

enum FileType { kFile = 0, kDirectory = 1 };

struct FileInfo {
  URI path;
  size_t size;
  FileType type;
};

class FileSystem {
 public:
  virtual ~FileSystem() = default;
  virtual bool Exists(const URI& path) = 0;
  /*! \brief Size and type of what a path leads to, through symbolic links. */
  virtual FileInfo GetPathInfo(const URI& path) = 0;
  /*! \brief The entries of a directory, in the order in which the system names them. */
  virtual std::vector<FileInfo> ListDirectory(const URI& path) = 0;
  virtual std::unique_ptr<SeekStream> Open(const URI& path, const std::string& mode,
                                           bool allow_null) = 0;

  /*! \brief The file system that serves the URI; it belongs to the process. */
  static FileSystem* GetInstance(const URI& path);
};

}  // namespace kestro::io
