/*!
 * \file iostream.h
 * \brief Standard streams over a Stream, for reading and writing it with >> and <<.
 *
 * They do not own the Stream. What it throws is passed on, not turned into a flag.
 */
#pragma once

#include <kestro/io.h>

#include <cstddef>
#include <istream>
#include <ostream>
#include <streambuf>
#include <vector>

namespace kestro {

/*! \brief Flush or detach it before its end: a destructor can only log what is lost. */
class ostream : public std::ostream {
 public:
  explicit ostream(Stream* stream, size_t buffer_size = 1024);
  ~ostream() override;

  /*! \brief Writes what is pending and goes over to another stream, or to none. */
  void set_stream(Stream* stream);
  /*! \brief How many bytes have left the buffer. */
  size_t bytes_written() const { return buf_.count; }

 private:
  struct OutBuf : std::streambuf {
    void Attach(Stream* to);
    int sync() override;
    int_type overflow(int_type c) override;

    Stream* stream = nullptr;
    std::vector<char> bytes;
    size_t count = 0;
  };

  OutBuf buf_;
};

/*! \brief It reads ahead, so the Stream stands behind what has been taken from here. */
class istream : public std::istream {
 public:
  explicit istream(Stream* stream, size_t buffer_size = 1024);

  /*! \brief Drops what was read ahead and goes over to another stream, or to none. */
  void set_stream(Stream* stream);

 private:
  struct InBuf : std::streambuf {
    void Attach(Stream* from);
    int_type underflow() override;

    Stream* stream = nullptr;
    std::vector<char> bytes;
  };

  InBuf buf_;
};

}  // namespace kestro
