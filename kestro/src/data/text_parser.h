/*!
 * \file text_parser.h
 * \brief The parsers of text files.
 */
#pragma once

#include <kestro/data.h>
#include <kestro/io.h>
#include <kestro/threadediter.h>

#include <atomic>
#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

#include "row_block.h"

namespace kestro::data {

template <typename IndexType>
using RowBatch = std::vector<RowBlockContainer<IndexType>>;

/*! \brief Hands out the blocks of one batch after another. */
template <typename IndexType>
class BatchParser : public Parser<IndexType> {
 public:
  bool Next() final;
  const RowBlock<IndexType>& Value() const final { return current_block_; }

 protected:
  /*! \brief The next batch, which stays as it is until the next call; null at the end. */
  virtual const RowBatch<IndexType>* NextBatch() = 0;
  /*! \brief Drops what is left of the batch. */
  void DropBatch() { batch_ = nullptr; }

 private:
  const RowBatch<IndexType>* batch_ = nullptr;
  size_t next_container_ = 0;
  RowBlock<IndexType> current_block_;
};

/*!
 * \brief Parses the chunks of a text split, each on several threads.
 *
 * What ParseBlock gets begins with a line or with line ends, and ends at a line end, which it may
 * read: no number has to be guarded against the end of the text.
 */
template <typename IndexType>
class TextParserBase : public BatchParser<IndexType> {
 public:
  explicit TextParserBase(std::unique_ptr<InputSplit> split) : split_(std::move(split)) {}

  void BeforeFirst() override;
  size_t BytesRead() const override { return bytes_consumed_; }
  /*! \brief Parses the next chunk; false at the end. */
  bool ParseNext(RowBatch<IndexType>* out);

 protected:
  const RowBatch<IndexType>* NextBatch() override {
    return ParseNext(&parsed_) ? &parsed_ : nullptr;
  }
  virtual void ParseBlock(const char* begin, const char* end,
                          RowBlockContainer<IndexType>* out) const = 0;

 private:
  std::unique_ptr<InputSplit> split_;
  std::atomic<size_t> bytes_consumed_{0};
  RowBatch<IndexType> parsed_;
};

/*! \brief Parses ahead of its reader on a thread of its own. */
template <typename IndexType>
class ThreadedParser : public BatchParser<IndexType> {
 public:
  explicit ThreadedParser(std::unique_ptr<TextParserBase<IndexType>> inner);

  void BeforeFirst() override;
  size_t BytesRead() const override { return inner_->BytesRead(); }

 protected:
  const RowBatch<IndexType>* NextBatch() override {
    return prefetch_.Next() ? &prefetch_.Value() : nullptr;
  }

 private:
  std::unique_ptr<TextParserBase<IndexType>> inner_;
  ThreadedIter<RowBatch<IndexType>> prefetch_;
};

}  // namespace kestro::data
