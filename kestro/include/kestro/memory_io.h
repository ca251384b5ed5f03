/*!
 * \file memory_io.h
 * \brief Streams over memory that the caller owns.
 */
#pragma once

#include <kestro/io.h>
#include <kestro/logging.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>

namespace kestro {

/*! \brief A stream over a block of fixed size; reading or writing past its end fails. */
class MemoryFixedSizeStream : public SeekStream {
 public:
  MemoryFixedSizeStream(void* buffer, size_t size)
      : p_buffer_(static_cast<char*>(buffer)), buffer_size_(size) {}

  using Stream::Read;
  using Stream::Write;
  size_t Read(void* ptr, size_t size) override {
    if (size == 0) return 0;
    std::memcpy(ptr, Take(size), size);
    return size;
  }
  void Write(const void* ptr, size_t size) override {
    if (size != 0) std::memcpy(Take(size), ptr, size);
  }
  void Seek(size_t pos) override { curr_ptr_ = pos; }
  size_t Tell() override { return curr_ptr_; }

 private:
  char* Take(size_t size) {
    CHECK(size <= SIZE_MAX - curr_ptr_) << "no buffer reaches so far";
    CHECK(curr_ptr_ + size <= buffer_size_) << "the data ends after " << buffer_size_ << " bytes";
    char* taken = p_buffer_ + curr_ptr_;
    curr_ptr_ += size;
    return taken;
  }

  char* p_buffer_;
  size_t buffer_size_;
  size_t curr_ptr_ = 0;
};

/*! \brief A stream over a string, which grows as it is written. */
class MemoryStringStream : public SeekStream {
 public:
  explicit MemoryStringStream(std::string* buffer) : p_buffer_(buffer) {}

  using Stream::Read;
  using Stream::Write;
  size_t Read(void* ptr, size_t size) override {
    CHECK(curr_ptr_ <= p_buffer_->length());
    size = std::min(size, p_buffer_->length() - curr_ptr_);
    if (size != 0) std::memcpy(ptr, p_buffer_->data() + curr_ptr_, size);
    curr_ptr_ += size;
    return size;
  }
  void Write(const void* ptr, size_t size) override {
    if (size == 0) return;
    if (curr_ptr_ + size > p_buffer_->length()) p_buffer_->resize(curr_ptr_ + size);
    std::memcpy(p_buffer_->data() + curr_ptr_, ptr, size);
    curr_ptr_ += size;
  }
  void Seek(size_t pos) override { curr_ptr_ = pos; }
  size_t Tell() override { return curr_ptr_; }

 private:
  std::string* p_buffer_;
  size_t curr_ptr_ = 0;
};

}  // namespace kestro
