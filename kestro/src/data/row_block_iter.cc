/*
 * Gives parsed rows from memory or from a cache file. Create opens the cache file if the URI names
 * one; failing that it parses the source, and either keeps all rows as a single block or writes
 * them to the cache as pages and reads those back. Pages are loaded ahead on the thread of a
 * ThreadedIter, which alone uses the stream once it has started.
 */
#include <kestro/data.h>
#include <kestro/io.h>
#include <kestro/replace.h>
#include <kestro/threadediter.h>

#include <algorithm>
#include <chrono>

#include "../io/uri_spec.h"
#include "row_block.h"

namespace kestro {
namespace data {
namespace {

/*! \brief Logs how fast a parser gets on. */
template <typename IndexType>
class Progress {
 public:
  explicit Progress(const Parser<IndexType>& parser) : parser_(parser) {}
  void Report() const { LOG(INFO) << Megabytes() << "MB read," << Rate() << " MB/sec"; }
  void Finish() const { LOG(INFO) << "finish reading at " << Rate() << " MB/sec"; }

 private:
  size_t Megabytes() const { return parser_.BytesRead() >> 20; }
  double Rate() const {
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start_;
    // Only whole megabytes count, so the rate is 0 until 1048576 bytes are read.
    return Megabytes() / time.count();
  }

  const Parser<IndexType>& parser_;
  std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

/*! \brief Keeps all rows in memory and gives them as one block. */
template <typename IndexType>
class BasicRowIter : public RowBlockIter<IndexType> {
 public:
  explicit BasicRowIter(Parser<IndexType>* parser) {
    const Progress<IndexType> progress(*parser);
    constexpr size_t kReportBytes = 10 << 20;
    size_t next_report = kReportBytes;
    while (parser->Next()) {
      rows_.Push(parser->Value());
      if (parser->BytesRead() >= next_report) {
        progress.Report();
        next_report += kReportBytes;
      }
    }
    // The view points into the vectors, which a further Push could move, so it is taken last.
    view_ = rows_.GetBlock();
    progress.Finish();
  }

  void BeforeFirst() override { pending_ = true; }
  bool Next() override { return std::exchange(pending_, false); }
  const RowBlock<IndexType>& Value() const override { return view_; }
  // The cast comes first, so the largest 32-bit index does not wrap to 0 columns.
  size_t NumCol() const override { return static_cast<size_t>(rows_.max_index) + 1; }

 private:
  bool pending_ = true;
  RowBlockContainer<IndexType> rows_;
  RowBlock<IndexType> view_;
};

/*! \brief Reads the rows page by page from a cache file. */
template <typename IndexType>
class DiskRowIter : public RowBlockIter<IndexType> {
 public:
  explicit DiskRowIter(std::unique_ptr<SeekStream> cache)
      : cache_in_(std::move(cache)), column_count_(CountColumns()) {
    // Counting has moved the stream, and the producer begins to load as soon as Init starts it.
    cache_in_->Seek(0);
    pager_.Init(
        [this](RowBlockContainer<IndexType>** page) {
          if (!*page) *page = new RowBlockContainer<IndexType>;
          return (*page)->Load(cache_in_.get());
        },
        [this] { cache_in_->Seek(0); });
  }

  static void BuildCache(Parser<IndexType>* parser, const std::string& cache_file) {
    const std::unique_ptr<Stream> cache = ReplaceFile(cache_file);
    const Progress<IndexType> progress(*parser);
    constexpr size_t kPageBytes = 64 << 20;
    RowBlockContainer<IndexType> page;
    while (parser->Next()) {
      page.Push(parser->Value());
      // A page is written once it reaches 64 MiB, so its last batch may take it beyond.
      if (page.MemCostBytes() < kPageBytes) continue;
      progress.Report();
      page.Save(cache.get());
      // This also sets max_index back to 0, so each page carries its own largest index.
      page.Reset();
    }
    if (!page.label.empty()) page.Save(cache.get());
    cache->Flush();
    progress.Finish();
  }

  void BeforeFirst() override { pager_.BeforeFirst(); }
  bool Next() override {
    if (!pager_.Next()) return false;
    // The view points into the pager's cell, so it holds until the next Next or BeforeFirst gives
    // the cell back.
    view_ = pager_.Value().GetBlock();
    return true;
  }
  const RowBlock<IndexType>& Value() const override { return view_; }
  size_t NumCol() const override { return column_count_; }

 private:
  /*! \brief Looks at the largest index of each page, up to the first damaged one: Next reports it.
   */
  size_t CountColumns() {
    size_t columns = 0;
    for (RowBlockContainer<IndexType> page; page.Skip(cache_in_.get());) {
      columns = std::max(columns, static_cast<size_t>(page.max_index) + 1);
    }
    return columns;
  }

  // The order of the members matters: CountColumns reads cache_in_ while column_count_ is
  // initialized, and pager_, destroyed first, ends its thread before the stream goes.
  std::unique_ptr<SeekStream> cache_in_;
  size_t column_count_;
  RowBlock<IndexType> view_;
  ThreadedIter<RowBlockContainer<IndexType>> pager_;
};

}  // namespace
}  // namespace data

template <typename IndexType>
std::unique_ptr<RowBlockIter<IndexType>> RowBlockIter<IndexType>::Create(const std::string& uri,
                                                                         unsigned part_index,
                                                                         unsigned num_parts,
                                                                         const std::string& type) {
  const io::URISpec spec(uri, part_index, num_parts);
  std::unique_ptr<SeekStream> cache;
  if (!spec.cache_file.empty()) cache = SeekStream::CreateForRead(spec.cache_file, true);
  if (!cache) {
    const auto parser = Parser<IndexType>::Create(spec.uri, part_index, num_parts, type);
    if (spec.cache_file.empty()) {
      // The constructor reads the parser to its end and keeps no pointer to it, so the parser may
      // go when Create returns.
      return std::make_unique<data::BasicRowIter<IndexType>>(parser.get());
    }
    data::DiskRowIter<IndexType>::BuildCache(parser.get(), spec.cache_file);
    cache = SeekStream::CreateForRead(spec.cache_file, true);
    CHECK(cache) << "failed to build cache file " << spec.cache_file;
  }
  return std::make_unique<data::DiskRowIter<IndexType>>(std::move(cache));
}

// Create is defined in this source, so a further index type needs its own line here.
template class RowBlockIter<unsigned int>;
template class RowBlockIter<unsigned long>;

}  // namespace kestro
