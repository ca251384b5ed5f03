#include "filesys.h"

#include <dirent.h>
#include <fcntl.h>
#include <kestro/logging.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <utility>

namespace kestro {
namespace io {
namespace {

class FileStream : public SeekStream {
 public:
  FileStream(std::FILE* fp, bool std_stream, std::string name)
      : fp_(fp), std_stream_(std_stream), name_(std::move(name)) {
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
    if (nread < size) CHECK(!std::ferror(fp_)) << "FileStream.Read: " << Reason();
    return nread;
  }
  void Write(const void* ptr, size_t size) override {
    CHECK(std::fwrite(ptr, 1, size, fp_) == size) << "FileStream.Write incomplete: " << Reason();
  }
  void Seek(size_t pos) override { CHECK(!std::fseek(fp_, static_cast<long>(pos), SEEK_SET)); }
  size_t Tell() override {
    const long pos = std::ftell(fp_);
    CHECK(pos != -1) << "FileStream.Tell: " << Reason();
    return pos;
  }
  void Flush() override {
    // Some file systems tell only when a file is closed that it did not fit.
    const auto closes = [](int fd) { return fd == -1 || close(fd) == 0; };
    CHECK(std::fflush(fp_) == 0 && !std::ferror(fp_) && closes(dup(fileno(fp_))))
        << "FileStream.Flush: the file is incomplete: " << Reason();
  }

 private:
  std::string Reason() const { return std::strerror(errno) + (" (" + name_ + ')'); }

  std::FILE* fp_;
  bool std_stream_;
  const std::string name_;
  std::unique_ptr<char[]> buffer_;
};

/*! \brief A new file, which replaces another when it is flushed. */
class ReplacingStream : public FileStream {
 public:
  ReplacingStream(std::FILE* fp, std::string temporary, std::string target)
      : FileStream(fp, false, target),
        temporary_(std::move(temporary)),
        target_(std::move(target)) {}
  ~ReplacingStream() override {
    if (!temporary_.empty()) std::remove(temporary_.c_str());
  }

  void Flush() override {
    FileStream::Flush();
    if (temporary_.empty()) return;
    CHECK(std::rename(temporary_.c_str(), target_.c_str()) == 0)
        << "LocalFileSystem: fail to replace \"" << target_ << "\": " << std::strerror(errno);
    temporary_.clear();
  }

 private:
  /*! \brief The name until then, and nothing afterwards. */
  std::string temporary_;
  const std::string target_;
};

bool IsReplaceable(const std::string& name, const struct statx& file) {
  // Other names of the file would keep the old one, and a file that is mounted cannot be replaced.
  return S_ISREG(file.stx_mode) && file.stx_nlink == 1 &&
         !(file.stx_attributes & STATX_ATTR_MOUNT_ROOT) && eaccess(name.c_str(), W_OK) == 0;
}

/*! \brief Gives an open file the list of further users and groups that another may have. */
bool CopyAccessList(const std::string& from, int to) {
  constexpr char kAttribute[] = "system.posix_acl_access";
  char list[4096];
  const ssize_t size = getxattr(from.c_str(), kAttribute, list, sizeof(list));
  return size == -1 ? errno != ERANGE : fsetxattr(to, kAttribute, list, size, 0) == 0;
}

/*! \brief Where links lead, also if no file is there; nothing if it is to an open file. */
std::filesystem::path FollowLinks(std::filesystem::path path) {
  for (std::filesystem::file_status link; is_symlink(link = symlink_status(path));) {
    // Only links to open files, such as the one behind /dev/stdout, do not allow everything.
    if (link.permissions() != std::filesystem::perms::all) return {};
    path = path.parent_path() / read_symlink(path);
  }
  return path;
}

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
    if (path.name == "stdin") return std::make_unique<FileStream>(stdin, true, path.name);
    if (path.name == "stdout") return std::make_unique<FileStream>(stdout, true, path.name);
    const std::string binary_mode = mode == "r" || mode == "w" ? mode + 'b' : mode;
    std::FILE* fp = std::fopen(path.name.c_str(), binary_mode.c_str());
    if (fp) return std::make_unique<FileStream>(fp, false, path.str());
    CHECK(allow_null) << " LocalFileSystem: fail to open \"" << path.str()
                      << "\": " << std::strerror(errno);
    return nullptr;
  }

  std::unique_ptr<Stream> Replace(const URI& path) override {
    const auto in_place = [&] { return Open(path, "w", false); };
    if (path.name == "stdin" || path.name == "stdout") return in_place();
    struct statx old;
    const bool exists = statx(AT_FDCWD, path.name.c_str(), 0, STATX_BASIC_STATS, &old) == 0;
    if (exists ? !IsReplaceable(path.name, old) : errno != ENOENT) return in_place();
    const std::string target = FollowLinks(path.name);
    if (target.empty()) return in_place();

    static std::atomic<unsigned> count{0};
    std::string temporary;
    std::FILE* fp;
    do {
      temporary = target + '.' + std::to_string(getpid()) + '.' + std::to_string(count++) + ".tmp";
      fp = std::fopen(temporary.c_str(), "wbx");
    } while (fp == nullptr && errno == EEXIST);
    if (fp == nullptr) {
      // Opening the old file would empty it, and there may be no room for the new one.
      CHECK(errno != ENOSPC && errno != EDQUOT)
          << "LocalFileSystem: fail to replace \"" << path.str() << "\": " << std::strerror(errno);
      return in_place();
    }
    auto stream = std::make_unique<ReplacingStream>(fp, temporary, target);
    // Whoever could read or write the old file can do so with the new one, or it stays.
    if (exists &&
        (fchown(fileno(fp), old.stx_uid, old.stx_gid) != 0 ||
         fchmod(fileno(fp), old.stx_mode & 07777) != 0 || !CopyAccessList(target, fileno(fp)))) {
      return in_place();
    }
    return stream;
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
  static auto* const local = new LocalFileSystem;
  return local;
}

}  // namespace io

std::unique_ptr<Stream> Stream::Create(const std::string& uri, const char* mode, bool allow_null) {
  const io::URI path(uri);
  return io::FileSystem::GetInstance(path)->Open(path, mode, allow_null);
}

std::unique_ptr<Stream> Stream::Replace(const std::string& uri) {
  const io::URI path(uri);
  return io::FileSystem::GetInstance(path)->Replace(path);
}

std::unique_ptr<SeekStream> SeekStream::CreateForRead(const std::string& uri, bool allow_null) {
  const io::URI path(uri);
  return io::FileSystem::GetInstance(path)->Open(path, "r", allow_null);
}

}  // namespace kestro
