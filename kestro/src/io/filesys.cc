#include "filesys.h"

#include <dirent.h>
#include <kestro/logging.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "file_stream.h"

namespace kestro {
namespace io {
namespace {

/*! \brief The standard input, with the buffer that the C library keeps for the whole program. */
class StandardInput : public SeekStream {
 public:
  size_t Read(void* ptr, size_t size) override {
    size_t nread = std::fread(ptr, 1, size, stdin);
    // A short count means the end of the input or an error, and only an error is looked into.
    // After an interrupting signal the flag is cleared, as it would otherwise stay set, and
    // reading goes on: if 40 of 100 bytes had come, the other 60 are put behind them.
    while (nread < size && std::ferror(stdin)) {
      CHECK(errno == EINTR) << "FileStream.Read: " << std::strerror(errno) << " (stdin)";
      std::clearerr(stdin);
      nread += std::fread(static_cast<char*>(ptr) + nread, 1, size - nread, stdin);
    }
    return nread;
  }
  void Write(const void*, size_t) override { LOG(FATAL) << "stdin is open for reading"; }
  // fseek returns 0 or -1 and not a position, so Place serves only to check it here.
  void Seek(size_t pos) override { Place(std::fseek(stdin, static_cast<long>(pos), SEEK_SET)); }
  size_t Tell() override { return Place(std::ftell(stdin)); }
};

/*! \brief The standard output, where what the program has printed before comes first. */
class StandardOutput : public FileStream {
 public:
  // FileStream closes its descriptor in the end, so it gets a duplicate and the program's own
  // standard output stays open.
  StandardOutput() : FileStream(Duplicate(STDOUT_FILENO), "stdout") {}
  void Write(const void* ptr, size_t size) override {
    std::fflush(stdout);
    FileStream::Write(ptr, size);
  }
};

class LocalFileSystem : public FileSystem {
 public:
  bool Exists(const URI& path) override {
    struct stat status;
    // A symbolic link that leads nowhere counts as missing, since stat follows links.
    return stat(path.name.c_str(), &status) == 0;
  }

  FileInfo GetPathInfo(const URI& path) override {
    struct stat status;
    if (stat(path.name.c_str(), &status) != 0) {
      LOG(FATAL) << "LocalFileSystem.GetPathInfo " << path.name
                 << " Error:" << std::strerror(errno);
    }
    // Whatever is not a directory counts as a file, pipes and devices included.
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
      // The root directory gives "/a" and not "//a", while "/data" gives "/data/a". The name is
      // not empty here, since opendir fails on an empty one.
      if (file.name.back() != '/') file.name += '/';
      file.name += name;
      entries.push_back(GetPathInfo(file));
    }
    return entries;
  }

  std::unique_ptr<SeekStream> Open(const URI& path, const std::string& mode,
                                   bool allow_null) override {
    if (path.name == "stdin") return std::make_unique<StandardInput>();
    if (path.name == "stdout") return std::make_unique<StandardOutput>();
    const bool reads = mode == "r" || mode == "rb", appends = mode == "a" || mode == "ab";
    CHECK(reads || appends || mode == "w" || mode == "wb")
        << "no file is opened with mode " << mode;
    // Both ways of writing create a missing file; "w" empties one that exists, "a" writes behind
    // its end.
    const int flags = reads ? O_RDONLY : O_WRONLY | O_CREAT | (appends ? O_APPEND : O_TRUNC);
    const int fd = OpenPath(path.name, flags, 0666);
    if (fd != -1 && reads) return std::make_unique<FileReader>(fd, path.str());
    if (fd != -1) return std::make_unique<FileStream>(fd, path.str());
    // With allow_null, null stands for every reason why open failed, not just for a missing file.
    CHECK(allow_null) << " LocalFileSystem: fail to open \"" << path.str()
                      << "\": " << std::strerror(errno);
    return nullptr;
  }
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
  // The object is never deleted, so it can still be used while static objects are destroyed at
  // exit.
  static auto* const local = new LocalFileSystem;
  return local;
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
