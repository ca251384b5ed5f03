// How files are saved. A new file first has a name of its own, and takes the place of the old one
// once it is whole. So whatever fails, an older file stays as it was, and nobody reads half a file.
//
// This is for ordinary files and for new ones, also where a symbolic link leads to them: the link
// stays. Whatever else is there is written where it is: pipes and devices, open files that are
// named as /dev/stdout is, files that are mounted, and those whose owner or access the new file
// cannot have.
#include <kestro/replace.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>

#include <atomic>
#include <cstdio>
#include <filesystem>
#include <system_error>

#include "file_stream.h"
#include "filesys.h"

namespace kestro {
namespace {

class ReplacingStream : public io::FileStream {
 public:
  ReplacingStream(int fd, std::string temporary, std::string target)
      : FileStream(fd, target), temporary_(std::move(temporary)), target_(std::move(target)) {}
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

/*! \brief The further users and groups that have access to a file, as the system lists them. */
std::string AccessList(const std::string& path) {
  char list[4096];
  const ssize_t size = getxattr(path.c_str(), "system.posix_acl_access", list, sizeof(list));
  return std::string(list, std::max<ssize_t>(size, 0));
}

/*!
 * \brief Where symbolic links lead. Those in /proc are not followed: they stand for open files, and
 *  who has redirected an output to a file would lose it if that were replaced.
 */
std::string FollowLinks(std::filesystem::path path) {
  std::error_code error;
  struct statfs place;
  while (std::filesystem::is_symlink(path, error)) {
    const std::filesystem::path folder = path.parent_path();
    if (statfs((folder / ".").c_str(), &place) != 0 || place.f_type == PROC_SUPER_MAGIC) break;
    path = folder / std::filesystem::read_symlink(path, error);
  }
  return path;
}

}  // namespace

std::unique_ptr<Stream> ReplaceFile(const std::string& uri) {
  const io::URI path(uri);
  io::FileSystem* const files = io::FileSystem::GetInstance(path);
  const auto in_place = [&] { return files->Open(path, "w", false); };
  if (path.name == "stdin" || path.name == "stdout") return in_place();
  // The system also refuses links that lead in circles, and those of other users in /tmp.
  if (eaccess(path.name.c_str(), W_OK) != 0 && errno != ENOENT) return in_place();

  const std::string target = FollowLinks(path.name);
  struct statx old;
  const bool exists =
      statx(AT_FDCWD, target.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS, &old) == 0;
  const bool is_ordinary =
      exists && S_ISREG(old.stx_mode) && !(old.stx_attributes & STATX_ATTR_MOUNT_ROOT);
  if (exists ? !is_ordinary : errno != ENOENT) return in_place();

  static std::atomic<unsigned> count{0};
  std::string temporary;
  int fd;
  do {
    temporary = target + '.' + std::to_string(getpid()) + '.' + std::to_string(count++) + ".tmp";
    fd = io::OpenPath(temporary, O_WRONLY | O_CREAT | O_EXCL, exists ? 0600 : 0666);
  } while (fd == -1 && errno == EEXIST);
  if (fd == -1) {
    // Opening the old file would empty it, and there may be no room or number for the new one.
    CHECK(errno != ENOSPC && errno != EDQUOT && errno != EMFILE && errno != ENFILE)
        << "LocalFileSystem: fail to replace \"" << uri << "\": " << std::strerror(errno);
    return in_place();
  }
  auto stream = std::make_unique<ReplacingStream>(fd, temporary, target);
  const bool has_same_access = !exists || (fchown(fd, old.stx_uid, old.stx_gid) == 0 &&
                                           fchmod(fd, old.stx_mode & 07777) == 0 &&
                                           AccessList(temporary) == AccessList(target));
  if (!has_same_access) return in_place();
  return stream;
}

}  // namespace kestro
