/*!
 * \file row_block.h
 * \brief The storage of parsed rows.
 */
#pragma once

#include <kestro/data.h>
#include <kestro/io.h>
#include <kestro/logging.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace kestro::data {

/*! \brief Rows that can be added to, viewed as one RowBlock, and written to a stream as one page.
 */
template <typename IndexType>
struct RowBlockContainer {
  /*! \brief Where the features of each row begin, and where those of the last one end. */
  std::vector<size_t> offset = {0};
  std::vector<float> label;
  /*! \brief One weight a row, or none at all. */
  std::vector<float> weight;
  std::vector<IndexType> index;
  /*! \brief One value a feature, or none at all. */
  std::vector<float> value;
  /*! \brief The largest index that Push has added. */
  IndexType max_index = 0;

  /*! \brief Drops all rows but keeps the memory. */
  void Reset();
  void Push(const RowBlock<IndexType>& batch);
  RowBlock<IndexType> GetBlock() const;
  size_t MemCostBytes() const;
  void Save(Stream* fo) const;
  /*! \brief Replaces the rows by those of the next page; false at the end of the stream. */
  bool Load(Stream* fi);
  /*! \brief Steps over the next page and takes only its `max_index`; false if it isn't whole. */
  bool Skip(SeekStream* fi);
};

template <typename IndexType>
void RowBlockContainer<IndexType>::Reset() {
  offset.assign(1, 0);
  label.clear();
  weight.clear();
  index.clear();
  value.clear();
  max_index = 0;
}

template <typename IndexType>
void RowBlockContainer<IndexType>::Push(const RowBlock<IndexType>& batch) {
  if (batch.weight) {
    weight.resize(label.size(), 1.0f);
    weight.insert(weight.end(), batch.weight, batch.weight + batch.size);
  } else if (!weight.empty()) {
    weight.resize(label.size() + batch.size, 1.0f);
  }
  label.insert(label.end(), batch.label, batch.label + batch.size);
  const size_t length = batch.offset[batch.size] - batch.offset[0];
  for (size_t i = 0; i < length; ++i) max_index = std::max(max_index, batch.index[i]);
  index.insert(index.end(), batch.index, batch.index + length);
  if (batch.value) value.insert(value.end(), batch.value, batch.value + length);
  const size_t shift = offset.back() - batch.offset[0];
  for (size_t i = 1; i <= batch.size; ++i) offset.push_back(shift + batch.offset[i]);
}

template <typename IndexType>
RowBlock<IndexType> RowBlockContainer<IndexType>::GetBlock() const {
  const auto data = [](const auto& v) { return v.empty() ? nullptr : v.data(); };
  if (!label.empty()) CHECK_EQ(label.size() + 1, offset.size());
  CHECK_EQ(offset.back(), index.size());
  CHECK(value.empty() || value.size() == index.size()) << "some features have no value";
  return {offset.size() - 1, offset.data(), data(label), data(weight), data(index), data(value)};
}

template <typename IndexType>
size_t RowBlockContainer<IndexType>::MemCostBytes() const {
  return offset.size() * sizeof(size_t) + index.size() * sizeof(IndexType) +
         (label.size() + weight.size() + value.size()) * sizeof(float);
}

template <typename IndexType>
void RowBlockContainer<IndexType>::Save(Stream* fo) const {
  fo->Write(offset);
  fo->Write(label);
  fo->Write(weight);
  fo->Write(index);
  fo->Write(value);
  fo->Write(max_index);
}

template <typename IndexType>
bool RowBlockContainer<IndexType>::Load(Stream* fi) {
  uint64_t count;
  const size_t nread = fi->Read(&count, sizeof(count));
  if (nread == 0) return false;
  CHECK(nread == sizeof(count) && fi->ReadElements(&offset, 0, count) && fi->Read(&label) &&
        fi->Read(&weight) && fi->Read(&index) && fi->Read(&value) && fi->Read(&max_index))
      << "Bad RowBlock format";
  CHECK(offset.size() == label.size() + 1 && offset[0] == 0 &&
        std::is_sorted(offset.begin(), offset.end()) &&
        (weight.empty() || weight.size() == label.size()))
      << "Bad RowBlock format";
  return true;
}

template <typename IndexType>
bool RowBlockContainer<IndexType>::Skip(SeekStream* fi) {
  const auto skip = [fi](const auto& vector) {
    uint64_t count;
    if (!fi->Read(&count)) return false;
    // In steps that end on an element that is there: a damaged count may lie beyond any file.
    typename std::decay_t<decltype(vector)>::value_type last;
    for (uint64_t step; count > 0; count -= step) {
      step = std::min<uint64_t>(count, 1 << 26);
      fi->Seek(fi->Tell() + (step - 1) * sizeof(last));
      if (!fi->Read(&last)) return false;
    }
    return true;
  };
  return skip(offset) && skip(label) && skip(weight) && skip(index) && skip(value) &&
         fi->Read(&max_index);
}

}  // namespace kestro::data
