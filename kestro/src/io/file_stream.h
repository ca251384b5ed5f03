/*!
 * \file file_stream.h
 * \brief Files that are written or read.
 */
#pragma once

#include <fcntl.h>
#include <kestro/io.h>
#include <kestro/logging.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <utility>

namespace kestro::io {

/*! \brief What lseek and its like return, unless they fail. */
inline off_t Place(off_t place) {
  CHECK(place != -1) << "The input stream is not seekable, or not to this place";
  return place;
}

/*!
 * \brief A further number for an open file, which child programs do not get. It is above those of
 *  the standard streams: a host that has closed these would find its log lines in the file.
 */
inline int Duplicate(int fd) { return fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1); }

/*! \brief What open does, under such a number. */
inline int OpenPath(const std::string& path, int flags, mode_t mode) {
  const int fd = TEMP_FAILURE_RETRY(open(path.c_str(), flags | O_CLOEXEC, mode));
  if (fd == -1 || fd > STDERR_FILENO) return fd;
  const int above = Duplicate(fd);
  close(fd);
  if (above == -1 && (flags & O_EXCL)) unlink(path.c_str());  // It was made for this call.
  return above;
}

/*!
 * \brief A file that is written. Nothing is kept back: what was written is there however the
 * process ends, and a forked one has nothing to repeat.
 */
class FileStream : public SeekStream {
 public:
  FileStream(int fd, std::string name) : fd_(fd), name_(std::move(name)) {}
  ~FileStream() override { close(fd_); }

  size_t Read(void*, size_t) override { LOG(FATAL) << name_ << " is open for writing"; }
  void Write(const void* ptr, size_t size) override {
    for (size_t done = 0; done < size && error_ == 0;) {
      const ssize_t written =
          TEMP_FAILURE_RETRY(write(fd_, static_cast<const char*>(ptr) + done, size - done));
      if (written == -1) {
        error_ = errno;
      } else {
        done += written;
      }
    }
    CHECK(error_ == 0) << "FileStream.Write incomplete: " << Reason(error_);
  }
  void Seek(size_t pos) override { Place(lseek(fd_, pos, SEEK_SET)); }
  size_t Tell() override { return Place(lseek(fd_, 0, SEEK_CUR)); }
  void Flush() override {
    // Some file systems tell only when a file is closed that it did not fit.
    const int copy = Duplicate(fd_);
    if (error_ == 0 && copy != -1 && close(copy) != 0) error_ = errno;
    CHECK(error_ == 0) << "FileStream.Flush: the file is incomplete: " << Reason(error_);
  }

 protected:
  std::string Reason(int error) const { return std::strerror(error) + (" (" + name_ + ')'); }

  const int fd_;

 private:
  const std::string name_;
  /*! \brief Why something is missing. It may be half there, so nothing is written behind it. */
  int error_ = 0;
};

/*!
 * \brief A file that is read, ahead of what is asked for. It keeps a place of its own, since a
 *  forked process shares the one that the system keeps.
 */
class FileReader : public FileStream {
 public:
  using FileStream::FileStream;

  size_t Read(void* ptr, size_t size) override {
    size_t nread = std::min(size, end_ - next_);
    std::memcpy(ptr, &buffer_[next_], nread);
    next_ += nread;
    while (nread < size) {
      // What is missing comes without a detour, and the buffer is filled on the same occasion.
      const size_t missing = size - nread;
      const iovec places[] = {{static_cast<char*>(ptr) + nread, missing},
                              {buffer_.get(), kBufferSize}};
      const ssize_t got = TEMP_FAILURE_RETRY(preadv2(fd_, places, 2, place_, 0));
      CHECK(got != -1) << "FileStream.Read: " << Reason(errno);
      if (got == 0) break;
      if (place_ != -1) place_ += got;
      nread += std::min<size_t>(got, missing);
      next_ = 0;
      end_ = std::max<size_t>(got, missing) - missing;
    }
    return nread;
  }
  void Seek(size_t pos) override {
    const size_t distance = place_ - Place(lseek(fd_, pos, SEEK_SET));
    if (distance <= end_) {
      next_ = end_ - distance;
    } else {
      place_ = pos;
      next_ = end_ = 0;
    }
  }
  size_t Tell() override { return Place(place_) - (end_ - next_); }

 private:
  // With the usual 4 KB, records of some 10 KB take several times as long.
  static constexpr size_t kBufferSize = 128 << 10;

  const std::unique_ptr<char[]> buffer_{new char[kBufferSize]};
  /*! \brief Bytes of the buffer that were read from the file, and those that have been taken. */
  size_t end_ = 0, next_ = 0;
  /*! \brief Where the buffer ends in the file; -1, the system's own place, if it has no places. */
  off_t place_ = lseek(fd_, 0, SEEK_CUR);
};

}  // namespace kestro::io
