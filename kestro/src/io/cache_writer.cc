/*
 * Writes a file under a temporary name beside its target and renames it on Commit, so that the
 * target name does not show a file half written.
 */
#include "cache_writer.h"

#include <unistd.h>

#include <atomic>

#include "filesys.h"

namespace kestro::io {
namespace {

std::string TemporaryName(const std::string& uri) {
  static std::atomic<unsigned> count{0};
  return uri + "." + std::to_string(getpid()) + "." + std::to_string(count++) + ".tmp";
}

}  // namespace

CacheWriter::CacheWriter(const std::string& uri)
    : uri_(uri), temporary_(TemporaryName(uri)), stream_(Stream::Create(temporary_, "w")) {}

CacheWriter::~CacheWriter() {
  if (!stream_) return;
  stream_.reset();
  const URI path(temporary_);
  FileSystem::GetInstance(path)->Remove(path);
}

void CacheWriter::Commit() {
  // The stream is let go last: while it is held, the destructor takes the file as uncommitted and
  // removes it.
  stream_->Flush();
  const URI path(temporary_);
  FileSystem::GetInstance(path)->Rename(path, URI(uri_));
  stream_.reset();
}

}  // namespace kestro::io
