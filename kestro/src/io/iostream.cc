/*
 * Puts standard formatted streams on top of a Stream, with a buffer in between. Output is passed
 * on when the buffer is full, on a flush, on a change of stream and at destruction; input is
 * fetched a buffer at a time. Outside the destructor, exceptions of the Stream reach the caller.
 */
#include <kestro/iostream.h>
#include <kestro/logging.h>

#include <algorithm>
#include <locale>

namespace kestro {

void ostream::OutBuf::Attach(Stream* to) {
  stream = to;
  // The last byte is kept for the character that overflows.
  setp(bytes.data(), &bytes.back());
}

int ostream::OutBuf::sync() {
  if (stream == nullptr) return -1;
  const size_t size = pptr() - pbase();
  // Emptied first, so that a write that fails is not repeated.
  setp(pbase(), epptr());
  if (size != 0) stream->Write(bytes.data(), size);
  count += size;
  return 0;
}

ostream::int_type ostream::OutBuf::overflow(int_type c) {
  if (stream == nullptr) return traits_type::eof();
  if (c != traits_type::eof()) {
    *pptr() = traits_type::to_char_type(c);
    pbump(1);
  }
  sync();
  return traits_type::not_eof(c);
}

ostream::ostream(Stream* stream, size_t buffer_size) : std::ostream(nullptr) {
  buf_.bytes.resize(std::max<size_t>(buffer_size, 1));
  buf_.Attach(stream);
  // A base without a buffer starts with badbit set. This call clears it, so it has to come before
  // exceptions(), which would otherwise throw at once.
  rdbuf(&buf_);
  imbue(std::locale::classic());
  exceptions(badbit);
}

ostream::~ostream() {
  try {
    buf_.sync();
  } catch (const std::exception& error) {
    LOG(WARNING) << "The end of a stream is lost: " << error.what();
  }
}

void ostream::set_stream(Stream* stream) {
  // What is buffered still belongs to the old stream.
  buf_.sync();
  buf_.Attach(stream);
  clear();
}

void istream::InBuf::Attach(Stream* from) {
  stream = from;
  setg(nullptr, nullptr, nullptr);
}

istream::int_type istream::InBuf::underflow() {
  const size_t size = stream == nullptr ? 0 : stream->Read(bytes.data(), bytes.size());
  setg(bytes.data(), bytes.data(), bytes.data() + size);
  return size == 0 ? traits_type::eof() : traits_type::to_int_type(bytes[0]);
}

istream::istream(Stream* stream, size_t buffer_size) : std::istream(nullptr) {
  buf_.bytes.resize(std::max<size_t>(buffer_size, 1));
  buf_.Attach(stream);
  rdbuf(&buf_);
  imbue(std::locale::classic());
  exceptions(badbit);
}

void istream::set_stream(Stream* stream) {
  // Bytes read ahead from the old stream are dropped.
  buf_.Attach(stream);
  clear();
}

}  // namespace kestro
