/*!
 * \file file_stream.h
 * \brief Files that are read or written.
 */
#pragma once

#include <kestro/io.h>
#include <kestro/logging.h>
#include <kestro/process.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <utility>

namespace kestro::io {

/*!
 * \brief An open file with a buffer of its own, for reading or for writing.
 *
 * The C library empties its buffers when a process exits. A forked one would so write what its
 * parent writes, too, or set back the place at which its parent reads.
 */
class FileStream : public SeekStream {
 public:
  FileStream(int fd, std::string name) : fd_(fd), name_(std::move(name)) {}
  ~FileStream() override {
    WritePending();
    close(fd_);
  }

  size_t Read(void* ptr, size_t size) override {
    size_t nread = std::min(size, end_ - next_);
    std::memcpy(ptr, &buffer_[next_], nread);
    next_ += nread;
    while (nread < size) {
      // What is missing comes without a detour, and the buffer is filled on the same occasion.
      const size_t missing = size - nread;
      const iovec places[] = {{static_cast<char*>(ptr) + nread, missing},
                              {buffer_.get(), kBufferSize}};
      const ssize_t got = TEMP_FAILURE_RETRY(readv(fd_, places, 2));
      CHECK(got != -1) << "FileStream.Read: " << Reason(errno);
      if (got == 0) break;
      nread += std::min<size_t>(got, missing);
      next_ = 0;
      end_ = std::max<size_t>(got, missing) - missing;
    }
    return nread;
  }

  void Write(const void* ptr, size_t size) override {
    if (generation_ != generation || pending_ + size > kBufferSize) WritePending();
    if (size > kBufferSize) {
      WriteNow(ptr, size);
    } else {
      std::memcpy(&buffer_[pending_], ptr, size);
      pending_ += size;
    }
    CHECK(error_ == 0) << "FileStream.Write incomplete: " << Reason(error_);
  }

  void Seek(size_t pos) override {
    WritePending();
    const size_t buffer_begin = Tell() - next_;
    if (pos - buffer_begin <= end_) {
      next_ = pos - buffer_begin;
    } else {
      CHECK(lseek(fd_, pos, SEEK_SET) != -1) << "FileStream.Seek: " << Reason(errno);
      next_ = end_ = 0;
    }
  }
  size_t Tell() override {
    const off_t pos = lseek(fd_, 0, SEEK_CUR);
    CHECK(pos != -1) << "FileStream.Tell: " << Reason(errno);
    return pos + pending_ - (end_ - next_);
  }

  void Flush() override {
    WritePending();
    // Some file systems tell only when a file is closed that it did not fit.
    const int copy = dup(fd_);
    if (error_ == 0 && copy != -1 && close(copy) != 0) error_ = errno;
    CHECK(error_ == 0) << "FileStream.Flush: the file is incomplete: " << Reason(error_);
  }

 private:
  // With the usual 4 KB, records of some 10 KB take several times as long.
  static constexpr size_t kBufferSize = 128 << 10;

  std::string Reason(int error) const { return std::strerror(error) + (" (" + name_ + ')'); }

  void WritePending() {
    const size_t size = std::exchange(pending_, 0);
    // What a forked process finds here, its parent writes.
    if (std::exchange(generation_, generation) == generation) WriteNow(buffer_.get(), size);
  }
  void WriteNow(const void* ptr, size_t size) {
    for (size_t done = 0; done < size && error_ == 0;) {
      const ssize_t written =
          TEMP_FAILURE_RETRY(write(fd_, static_cast<const char*>(ptr) + done, size - done));
      if (written == -1) {
        error_ = errno;
      } else {
        done += written;
      }
    }
  }

  const int fd_;
  const std::string name_;
  const std::unique_ptr<char[]> buffer_{new char[kBufferSize]};
  /*! \brief Bytes of the buffer that were read from the file, and those that have been taken. */
  size_t end_ = 0, next_ = 0;
  /*! \brief Bytes of the buffer that are to be written. */
  size_t pending_ = 0;
  /*! \brief The process that has put them there. */
  uint32_t generation_ = generation;
  /*! \brief Why something could not be written. */
  int error_ = 0;
};

}  // namespace kestro::io
