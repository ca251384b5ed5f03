/*
 * Turns text into row blocks on several threads and hands the blocks out one by one. Next walks
 * through the containers of a batch and calls NextBatch once they are used up. TextParserBase
 * makes a batch from one chunk of its split, with one container per piece, and ThreadedParser has
 * the same ParseNext run ahead in prefetch_. The reader's batch pointer leads into storage that is
 * filled again, so both BeforeFirst methods drop it before they rewind.
 */
#include "text_parser.h"

#include <kestro/parallel.h>
#include <kestro/parser_registry.h>

#include <algorithm>

#include "../io/lines.h"
#include "../io/uri_spec.h"

namespace kestro {
namespace data {

template <typename IndexType>
bool BatchParser<IndexType>::Next() {
  for (;;) {
    while (batch_ && next_container_ < batch_->size()) {
      current_block_ = (*batch_)[next_container_++].GetBlock();
      if (current_block_.size != 0) return true;
    }
    next_container_ = 0;
    batch_ = NextBatch();
    if (!batch_) return false;
  }
}

template <typename IndexType>
void TextParserBase<IndexType>::BeforeFirst() {
  this->DropBatch();
  split_->BeforeFirst();
}

template <typename IndexType>
bool TextParserBase<IndexType>::ParseNext(RowBatch<IndexType>* out) {
  InputSplit::Blob chunk;
  if (!split_->NextChunk(&chunk)) return false;
  CHECK_NE(chunk.size, 0U);
  // The count runs on over all passes, since BeforeFirst leaves it alone. Under a ThreadedParser
  // it includes chunks that were parsed ahead of the reader.
  bytes_consumed_ += chunk.size;

  // Pieces that stay in a core's cache while it works on them. Each ends at the line end that
  // closes its last line.
  constexpr size_t kPieceSize = 256 << 10;
  // This byte lies behind the text. The splits keep it free, so a last line without a line end can
  // get one here.
  char* const end = chunk.dptr + chunk.size;
  *end = '\n';
  std::vector<const char*> bounds = {chunk.dptr};
  // With short lines, a chunk of 600 KB is cut at a line end just past 256 KB and at another just
  // past 512 KB, which gives three pieces. If the search finds no line end it returns end, and the
  // check after the loop then adds no empty piece.
  while (end - bounds.back() > static_cast<ptrdiff_t>(kPieceSize)) {
    bounds.push_back(
        std::find_if(bounds.back() + kPieceSize, static_cast<const char*>(end), io::IsLineEnd));
  }
  if (bounds.back() != end) bounds.push_back(end);

  const size_t pieces = bounds.size() - 1;
  out->resize(pieces);
  ParallelTasks(pieces, [&](size_t i, size_t) {
    (*out)[i].Reset();
    ParseBlock(bounds[i], bounds[i + 1], &(*out)[i]);
  });
  return true;
}

template <typename IndexType>
ThreadedParser<IndexType>::ThreadedParser(std::unique_ptr<TextParserBase<IndexType>> inner)
    : inner_(std::move(inner)) {
  prefetch_.Init(
      [this](RowBatch<IndexType>** cell) {
        if (!*cell) *cell = new RowBatch<IndexType>;
        return inner_->ParseNext(*cell);
      },
      [this] { inner_->BeforeFirst(); });
}

template <typename IndexType>
void ThreadedParser<IndexType>::BeforeFirst() {
  this->DropBatch();
  prefetch_.BeforeFirst();
}

template class BatchParser<unsigned int>;
template class BatchParser<unsigned long>;
template class TextParserBase<unsigned int>;
template class TextParserBase<unsigned long>;
template class ThreadedParser<unsigned int>;
template class ThreadedParser<unsigned long>;

}  // namespace data

template <typename IndexType>
std::unique_ptr<Parser<IndexType>> Parser<IndexType>::Create(const std::string& uri,
                                                             unsigned part_index,
                                                             unsigned num_parts,
                                                             const std::string& type) {
  const io::URISpec spec(uri, part_index, num_parts);
  std::string format = type;
  if (type == "auto") {
    // The format argument of the URI counts only for "auto"; a type that is named outright wins
    // over it.
    const auto arg = spec.args.find("format");
    format = arg != spec.args.end() ? arg->second : "libsvm";
  }
  const auto* entry = Registry<ParserFactoryReg<IndexType>>::Get()->Find(format);
  if (!entry) LOG(FATAL) << "Unknown data type " << format;
  return entry->body(spec.uri, spec.args, part_index, num_parts);
}

template class Parser<unsigned int>;
template class Parser<unsigned long>;

}  // namespace kestro
