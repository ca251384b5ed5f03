#include "filesys.h"

#include <dirent.h>
#include <kestro/logging.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

namespace kestro {
namespace io {
namespace {

class FileStream : public SeekStream {
 public:
  FileStream(std::FILE* fp, bool std_stream) : fp_(fp), std_stream_(std_stream) {
    if (std_stream) return;
    // The usual 4 KB cost records of some 10 KB most of their speed; a jump reads one buffer.
    constexpr size_t kBufferSize = 128 << 10;
    buffer_.reset(new char[kBufferSize]);
    std::setvbuf(fp, buffer_.get(), _IOFBF, kBufferSize);
  }
  ~FileStream() override {
    if (!std_stream_) std::fclose(fp_);
  }

  size_t Read(void* ptr, size_t size) override {
    const size_t nread = std::fread(ptr, 1, size, fp_);
    if (nread < size) CHECK(!std::ferror(fp_)) << "FileStream.Read: " << std::strerror(errno);
    return nread;
  }
  void Write(const void* ptr, size_t size) override {
    CHECK(std::fwrite(ptr, 1, size, fp_) == size) << "FileStream.Write incomplete";
  }
  void Seek(size_t pos) override { CHECK(!std::fseek(fp_, static_cast<long>(pos), SEEK_SET)); }
  size_t Tell() override {
    const long pos = std::ftell(fp_);
    CHECK(pos != -1) << "FileStream.Tell: " << std::strerror(errno);
    return pos;
  }
  void Flush() override {
    CHECK(std::fflush(fp_) == 0 && !std::ferror(fp_)) << "FileStream.Flush: the file is incomplete";
  }

 private:
  std::FILE* fp_;
  bool std_stream_;
  std::unique_ptr<char[]> buffer_;
};

class LocalFileSystem : public FileSystem {
 public:
  bool Exists(const URI& path) override {
    struct stat status;
    return stat(path.name.c_str(), &status) == 0;
  }

  FileInfo GetPathInfo(const URI& path) override {
    struct stat status;
    if (stat(path.name.c_str(), &status) != 0) {
      LOG(FATAL) << "LocalFileSystem.GetPathInfo " << path.name
                 << " Error:" << std::strerror(errno);
    }
    return {path, static_cast<size_t>(status.st_size),
            S_ISDIR(status.st_mode) ? kDirectory : kFile};
  }

  std::vector<FileInfo> ListDirectory(const URI& path) override {
    const std::unique_ptr<DIR, int (*)(DIR*)> dir(opendir(path.name.c_str()), closedir);
    if (!dir) {
      LOG(FATAL) << "LocalFileSystem.ListDirectory " << path.str()
                 << " error: " << std::strerror(errno);
    }
    std::vector<FileInfo> entries;
    while (const dirent* entry = readdir(dir.get())) {
      const std::string name = entry->d_name;
      if (name == "." || name == "..") continue;
      URI file = path;
      if (file.name.back() != '/') file.name += '/';
      file.name += name;
      entries.push_back(GetPathInfo(file));
    }
    return entries;
  }

  std::unique_ptr<SeekStream> Open(const URI& path, const std::string& mode,
                                   bool allow_null) override {
    if (path.name == "stdin") return std::make_unique<FileStream>(stdin, true);
    if (path.name == "stdout") return std::make_unique<FileStream>(stdout, true);
    const std::string binary_mode = mode == "r" || mode == "w" ? mode + 'b' : mode;
    std::FILE* fp = std::fopen(path.name.c_str(), binary_mode.c_str());
    if (fp) return std::make_unique<FileStream>(fp, false);
    CHECK(allow_null) << " LocalFileSystem: fail to open \"" << path.str()
                      << "\": " << std::strerror(errno);
    return nullptr;
  }

  void Rename(const URI& from, const URI& to) override {
    CHECK(std::rename(from.name.c_str(), to.name.c_str()) == 0)
        << "LocalFileSystem.Rename " << to.name << ": " << std::strerror(errno);
  }

  void Remove(const URI& path) override { std::remove(path.name.c_str()); }
};

}  // namespace

URI::URI(const std::string& text) {
  const size_t separator = text.find("://");
  if (separator == std::string::npos) {
    name = text;
    return;
  }
  const size_t host_begin = separator + 3;
  const size_t slash = text.find('/', host_begin);
  protocol = text.substr(0, host_begin);
  host = text.substr(host_begin, slash - host_begin);
  name = slash == std::string::npos ? "/" : text.substr(slash);
}

FileSystem* FileSystem::GetInstance(const URI& path) {
  const std::string& protocol = path.protocol;
  if (protocol == "hdfs://") LOG(FATAL) << "Please compile with KESTRO_USE_HDFS=1 to use hdfs";
  if (protocol == "s3://" || protocol == "http://" || protocol == "https://") {
    LOG(FATAL) << "Please compile with KESTRO_USE_S3=1 to use S3";
  }
  if (protocol == "azure://") LOG(FATAL) << "Please compile with KESTRO_USE_AZURE=1 to use Azure";
  if (protocol != "file://" && !protocol.empty()) {
    LOG(FATAL) << "unknown filesystem protocol " << protocol;
  }
  static LocalFileSystem local;
  return &local;
}

}  // namespace io

std::unique_ptr<Stream> Stream::Create(const std::string& uri, const char* mode, bool allow_null) {
  const io::URI path(uri);
  return io::FileSystem::GetInstance(path)->Open(path, mode, allow_null);
}

std::unique_ptr<SeekStream> SeekStream::CreateForRead(const std::string& uri, bool allow_null) {
  const io::URI path(uri);
  return io::FileSystem::GetInstance(path)->Open(path, "r", allow_null);
}

}  // namespace kestro
