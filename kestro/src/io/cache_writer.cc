#include "cache_writer.h"

#include "filesys.h"

namespace kestro::io {

CacheWriter::CacheWriter(const std::string& uri)
    : uri_(uri), stream_(Stream::Create(uri + ".tmp", "w")) {}

CacheWriter::~CacheWriter() {
  if (!stream_) return;
  stream_.reset();
  const URI path(uri_ + ".tmp");
  FileSystem::GetInstance(path)->Remove(path);
}

void CacheWriter::Commit() {
  stream_->Flush();
  const URI path(uri_ + ".tmp");
  FileSystem::GetInstance(path)->Rename(path, URI(uri_));
  stream_.reset();
}

}  // namespace kestro::io
