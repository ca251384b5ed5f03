/*
 * Lets C callers list the registered data iterators, create one from text parameters and walk
 * through its batches. A handle owns an OpenIter, which ties the iterator to the process
 * generation it was made in. Calls that move or read the iterator go through OpenedHere, which
 * refuses a handle from before a fork. Next steps to a batch, and the getters read from what
 * Value() then holds.
 */
#include <kestro/process.h>
#include <quorvel/c_api.h>
#include <quorvel/io.h>

#include <algorithm>
#include <memory>

#include "c_api/c_api_common.h"

using namespace quorvel;

using DataIter = IIterator<DataBatch>;

namespace {

/*! \brief What an iterator handle stands for. */
struct OpenIter {
  std::unique_ptr<DataIter> iter;
  /*! \brief That of the process which has the threads of the iterator. */
  uint32_t generation = kestro::generation;
};

DataIter& OpenedHere(QVDataIterHandle handle) {
  const OpenIter& opened = Deref<OpenIter>(handle, "iter");
  if (opened.generation != kestro::generation) {
    LOG(FATAL) << "The iterator was made before this process was forked: make one here";
  }
  return *opened.iter;
}

}  // namespace

int QVListDataIters(uint32_t* out_size, QVDataIterCreator** out_array) {
  return Guard([&] { zorbel::ReturnRegistry<DataIteratorReg>(out_size, out_array); });
}

int QVDataIterGetIterInfo(QVDataIterCreator creator, const char** name, const char** description,
                          uint32_t* num_args, const char*** arg_names, const char*** arg_type_infos,
                          const char*** arg_descriptions) {
  return Guard([&] {
    QVAPIThreadLocalEntry::Get<QVDataIterGetIterInfo>()->ReturnInfo(
        Deref<const DataIteratorReg>(creator, "creator"), name, description, num_args, arg_names,
        arg_type_infos, arg_descriptions);
  });
}

int QVDataIterCreateIter(QVDataIterCreator creator, uint32_t num_param, const char* const* keys,
                         const char* const* vals, QVDataIterHandle* out) {
  return Guard([&] {
    CHECK_NOTNULL(out);
    const auto& entry = Deref<const DataIteratorReg>(creator, "creator");
    const kestro::parameter::KeyValues kwargs = zorbel::TextPairs(num_param, keys, vals);
    // An unknown key draws a warning and does not stop the creation; Init still receives all the
    // pairs, unknown ones included.
    for (const auto& [key, value] : kwargs) {
      const bool known = std::any_of(entry.arguments.begin(), entry.arguments.end(),
                                     [&key = key](const auto& arg) { return arg.name == key; });
      // The augmenter takes one that it does not list.
      if (known || key == "rotate_list") continue;
      LOG(WARNING) << entry.name << " has no parameter \"" << key << "\" and ignores it";
    }
    // The unique_ptr owns the iterator until Init has succeeded, so an exception there destroys it
    // and leaves *out as it was.
    std::unique_ptr<DataIter> iter = entry.body();
    iter->Init(kwargs);
    *out = new OpenIter{std::move(iter)};
  });
}

// Null is accepted. A handle from before a fork stays allocated, and the call still returns 0.
int QVDataIterFree(QVDataIterHandle iter) {
  auto* const opened = static_cast<OpenIter*>(iter);
  // What the threads of another process were changing cannot be destroyed.
  if (opened != nullptr && opened->generation == kestro::generation) delete opened;
  return 0;
}

int QVDataIterBeforeFirst(QVDataIterHandle iter) {
  return Guard([&] { OpenedHere(iter).BeforeFirst(); });
}

int QVDataIterNext(QVDataIterHandle iter, int* out) {
  return Guard([&] {
    CHECK_NOTNULL(out);
    *out = OpenedHere(iter).Next() ? 1 : 0;
  });
}

int QVDataIterGetData(QVDataIterHandle iter, QVNDArrayHandle* out) {
  // The batch holds its data at position 0 and its labels at position 1; at() throws if a batch
  // has fewer arrays.
  return Guard([&] { ReturnObject(OpenedHere(iter).Value().data.at(0), out); });
}

int QVDataIterGetLabel(QVDataIterHandle iter, QVNDArrayHandle* out) {
  return Guard([&] {
    const NDArray& label = OpenedHere(iter).Value().data.at(1);
    const TShape& shape = label.shape();
    // Labels with one value per example lose their trailing dimensions: shape (128, 1) is returned
    // as (128), while (128, 5) has a product of 5 after the first dimension and stays as it is.
    const bool one_each = shape.ndim() >= 2 && shape.ProdShape(1, shape.ndim()) == 1;
    ReturnObject(one_each ? label.Reshape(TShape{shape[0]}) : label, out);
  });
}

int QVDataIterGetIndex(QVDataIterHandle iter, const uint64_t** out_index, uint64_t* out_size) {
  return Guard([&] {
    CHECK_NOTNULL(out_index);
    CHECK_NOTNULL(out_size);
    // The caller gets a pointer into the batch and no copy, so it must be done with the index
    // before the iterator replaces or changes that batch.
    const DataBatch& batch = OpenedHere(iter).Value();
    *out_index = batch.index.data();
    *out_size = batch.index.size();
  });
}

int QVDataIterGetPadNum(QVDataIterHandle iter, int* pad) {
  return Guard([&] {
    CHECK_NOTNULL(pad);
    *pad = OpenedHere(iter).Value().num_batch_padd;
  });
}
