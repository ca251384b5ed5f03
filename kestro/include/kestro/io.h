/*!
 * \file io.h
 * \brief Byte streams opened by URI, and inputs that several readers share.
 *
 * C++ programs that link the library have this header, data.h and input_split_shuffle.h. What fails
 * throws a kestro::Error. An object serves one thread at a time, in the process that made it: some
 * read ahead on a thread of their own. A forked process lacks that, and cannot even destroy them:
 * fork before you open inputs, or end the forked process with _exit().
 */
#pragma once

#include <kestro/error.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

namespace kestro {

/*!
 * \brief A stream of bytes.
 *
 * Values are written as their bytes lie in memory, without padding; strings and vectors as a uint64
 * count followed by their elements. All formats are little-endian, as is every machine we run on.
 */
class Stream {
 public:
  /*! \brief Reads up to `size` bytes and returns how many came: fewer only at the end. */
  virtual size_t Read(void* ptr, size_t size) = 0;
  /*!
   * \brief Writes all `size` bytes or fails. A file has them then, however the process ends. That
   *  takes a microsecond or two, so put many small values into a vector or string first.
   */
  virtual void Write(const void* ptr, size_t size) = 0;
  virtual ~Stream() = default;
  /*! \brief Fails if a file is incomplete, which some file systems tell only at the end. */
  virtual void Flush() {}

  /*!
   * \brief Opens a URI: a path, "file://" and a path, "stdin" or "stdout".
   * \param mode "r", "w", or "a" to write behind what a file holds; a "b" after it is ignored.
   * \param allow_null return null, rather than fail, when the file cannot be opened.
   */
  [[gnu::visibility("default")]] static std::unique_ptr<Stream> Create(const std::string& uri,
                                                                       const char* mode,
                                                                       bool allow_null = false);

  /*! \brief Writes a plain value, a string, or a vector of these. */
  template <typename T>
  void Write(const T& value);
  /*! \brief Reads what the typed Write wrote; false if the stream ended before the value did. */
  template <typename T>
  bool Read(T* out);
  /*!
   * \brief Reads `count` elements into a vector or string behind its first `begin` elements, and
   *  drops what it held beyond them.
   *
   * The container grows only as bytes arrive, so that a damaged count takes no memory.
   */
  template <typename Container>
  bool ReadElements(Container* out, size_t begin, uint64_t count);
};

/*! \brief A stream that can be repositioned. */
class SeekStream : public Stream {
 public:
  /*! \brief Moves to an offset in bytes from the start. */
  virtual void Seek(size_t pos) = 0;
  virtual size_t Tell() = 0;

  /*! \brief Opens a URI for reading, see Stream::Create. */
  [[gnu::visibility("default")]] static std::unique_ptr<SeekStream> CreateForRead(
      const std::string& uri, bool allow_null = false);
};

/*!
 * \brief Part i of n of an input: each record of the input is in exactly one of the n parts.
 *
 * A reader takes records or chunks of whole records, in any mixture, until it gets false.
 */
class InputSplit {
 public:
  /*! \brief Bytes that belong to the split and are valid until the next call on it. */
  struct Blob {
    char* dptr = nullptr;
    size_t size = 0;
  };

  /*! \brief Asks for chunks of at least this many bytes. */
  virtual void HintChunkSize(size_t /*chunk_size*/) {}
  /*! \brief The size in bytes of the whole input, not of this part. */
  virtual size_t GetTotalSize() = 0;
  /*! \brief Starts again with the first record of the part. */
  virtual void BeforeFirst() = 0;
  /*!
   * \brief The next record.
   *  A line of text holds all line ends behind it, those of empty lines too. Its last byte is 0, or
   *  else the byte behind it. Lines of "stdin" stay as they are, without a 0.
   */
  virtual bool NextRecord(Blob* out) = 0;
  /*! \brief The next chunk of whole records, or what is left of the current one.
   *  The byte behind it may be written. */
  virtual bool NextChunk(Blob* out) = 0;
  virtual ~InputSplit() = default;
  /*! \brief Goes over to the start of another part. */
  virtual void ResetPartition(unsigned part_index, unsigned num_parts) = 0;

  /*!
   * \brief Opens part `part_index` of `num_parts` of an input.
   * \param uri files, directories or patterns (regular expressions in the last component of a path)
   *  joined by ";". A directory is read in the order of the names of its files. "#name" behind it
   *  keeps the part in a cache file of that name, which is read from then on, even if the input
   *  changes. "stdin" is for one reader, which gets all its lines, and can read a pipe only once.
   * \param type "text" (records are lines) or "recordio".
   */
  [[gnu::visibility("default")]] static std::unique_ptr<InputSplit> Create(const std::string& uri,
                                                                           unsigned part_index,
                                                                           unsigned num_parts,
                                                                           const std::string& type);
};

namespace serializer {

/*! \brief The format of a vector of plain elements, or of a string: a count, then their bytes. */
template <typename Element>
struct PODVectorHandler {
  template <typename Container>
  static void Write(Stream* stream, const Container& values) {
    stream->Write(uint64_t{values.size()});
    if (!values.empty()) stream->Write(values.data(), values.size() * sizeof(Element));
  }
  template <typename Container>
  static bool Read(Stream* stream, Container* out) {
    uint64_t count;
    return stream->Read(&count) && stream->ReadElements(out, 0, count);
  }
};

}  // namespace serializer

template <typename T>
void Stream::Write(const T& value) {
  if constexpr (std::is_trivially_copyable_v<T>) {
    static_assert(
        !std::is_pointer_v<std::decay_t<T>> && !std::is_convertible_v<T, std::string_view>,
        "arrays are written with their size, and views as the strings that they show");
    Write(&value, sizeof(T));
  } else if constexpr (std::is_trivially_copyable_v<typename T::value_type>) {
    serializer::PODVectorHandler<typename T::value_type>::Write(this, value);
  } else {
    Write(uint64_t{value.size()});
    for (const auto& element : value) Write(element);
  }
}

template <typename T>
bool Stream::Read(T* out) {
  if constexpr (std::is_trivially_copyable_v<T>) {
    static_assert(!std::is_pointer_v<T>, "a pointer means nothing to a reader");
    return Read(out, sizeof(T)) == sizeof(T);
  } else if constexpr (std::is_trivially_copyable_v<typename T::value_type>) {
    return serializer::PODVectorHandler<typename T::value_type>::Read(this, out);
  } else {
    uint64_t count;
    if (!Read(&count)) return false;
    out->clear();
    for (uint64_t i = 0; i < count; ++i) {
      out->emplace_back();
      if (!Read(&out->back())) return false;
    }
    return true;
  }
}

template <typename Container>
bool Stream::ReadElements(Container* out, size_t begin, uint64_t count) {
  using Element = typename Container::value_type;
  constexpr size_t kStep = std::max<size_t>((64 << 10) / sizeof(Element), 1);
  if (count == 0) out->resize(begin);
  while (count != 0) {
    const size_t room = std::max(out->capacity() - begin, kStep);
    const size_t step = static_cast<size_t>(std::min<uint64_t>(count, room));
    out->resize(begin + step);
    if (Read(out->data() + begin, step * sizeof(Element)) != step * sizeof(Element)) return false;
    begin += step;
    count -= step;
  }
  return true;
}

}  // namespace kestro
