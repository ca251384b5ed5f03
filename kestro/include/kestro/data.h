/*!
 * \file data.h
 * \brief Iterators over data, and over the rows of parsed text files.
 */
#pragma once

#include <kestro/error.h>

#include <cstddef>
#include <memory>
#include <string>

namespace kestro {

/*! \brief An iterator that can go through its items again and again. */
template <typename DType>
class DataIter {
 public:
  virtual ~DataIter() = default;
  /*! \brief Goes back to before the first item. */
  virtual void BeforeFirst() = 0;
  /*! \brief Goes on to the next item; false at the end. */
  virtual bool Next() = 0;
  /*! \brief The current item, valid until the next call that moves the iterator. */
  virtual const DType& Value() const = 0;
};

/*! \brief One row of a RowBlock. */
template <typename IndexType>
struct Row {
  float label;
  float weight;
  size_t length;
  const IndexType* index;
  /*! \brief Null when the features carry no values. */
  const float* value;
};

/*! \brief A view of sparse rows: row i has the features offset[i] to offset[i + 1] - 1. */
template <typename IndexType>
struct RowBlock {
  size_t size = 0;
  const size_t* offset = nullptr;
  const float* label = nullptr;
  /*! \brief Null when every row has the weight 1. */
  const float* weight = nullptr;
  const IndexType* index = nullptr;
  const float* value = nullptr;

  Row<IndexType> operator[](size_t rowid) const {
    // Programs that include this have no CHECK.
    if (rowid >= size) throw Error("Check failed: rowid < size");
    const size_t begin = offset[rowid];
    return {label[rowid], weight ? weight[rowid] : 1.0f, offset[rowid + 1] - begin, index + begin,
            value ? value + begin : nullptr};
  }
};

/*!
 * \brief Parses a text file into blocks of rows; IndexType is unsigned int or unsigned long.
 *
 * The file holds plain numbers, without quotes and comments. An index too large for its type wraps.
 */
template <typename IndexType>
class Parser : public DataIter<RowBlock<IndexType>> {
 public:
  /*! \brief The bytes of input read so far, in all passes. */
  virtual size_t BytesRead() const = 0;

  /*!
   * \brief Opens part `part_index` of `num_parts` of an input, see InputSplit::Create.
   * \param uri with the parser's own arguments behind a "?", as in "train.csv?label_column=0".
   * \param type "libsvm", "csv" (unsigned int only), or "auto" for what the argument "format" says.
   */
  [[gnu::visibility("default")]] static std::unique_ptr<Parser> Create(const std::string& uri,
                                                                       unsigned part_index,
                                                                       unsigned num_parts,
                                                                       const std::string& type);
};

/*! \brief Goes through the rows of a text file that was parsed once. */
template <typename IndexType>
class RowBlockIter : public DataIter<RowBlock<IndexType>> {
 public:
  /*! \brief The number of feature columns: one more than the largest index. */
  virtual size_t NumCol() const = 0;

  /*!
   * \brief Parses an input, see Parser::Create, into memory. The parser gets no arguments: what
   *  stands behind a "?" is dropped, and "auto" means "libsvm".
   *  With "#name" behind the URI the rows go to a cache file of that name, which is read in pages
   *  and is used again by the next iterator that names it, even if the input has changed.
   */
  [[gnu::visibility("default")]] static std::unique_ptr<RowBlockIter> Create(
      const std::string& uri, unsigned part_index, unsigned num_parts, const std::string& type);
};

}  // namespace kestro
