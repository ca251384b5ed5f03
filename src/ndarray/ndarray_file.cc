// Arrays in files: one array is a record, and a list of arrays is their records and names.
#include <quorvel/ndarray.h>

#include <exception>
#include <map>
#include <memory>
#include <new>

#include "ndarray/copy.h"

namespace quorvel {
namespace {

constexpr uint64_t kQVAPINDArrayListMagic = 0x112;

/*! \brief Appends `count` arrays or names as they come, whatever the file says is still to come. */
template <typename T, typename Read>
bool ReadList(uint64_t count, std::vector<T>* list, const Read& read) {
  for (uint64_t i = 0; i < count; ++i) {
    list->emplace_back();
    if (!read(&list->back())) return false;
  }
  return true;
}

}  // namespace

std::vector<NDArray> NDArray::CopyToSave(const std::vector<NDArray>& arrays) {
  std::vector<NDArray> copies = arrays;
  // All copies of a device share a block: the system gives one large one sooner than many others.
  std::map<Context, std::shared_ptr<Chunk>> blocks;
  for (NDArray& copy : copies) {
    if (copy.is_none()) continue;
    // A record without dimensions ends there, and what follows would be read as the next one.
    CHECK(copy.shape_.ndim() != 0) << "an array without dimensions cannot be saved";
    if (copy.ctx().dev_mask() != vexil::cpu::kDevMask) LOG(FATAL) << "GPU is not enabled";
    std::shared_ptr<Chunk>& block = blocks[copy.ctx()];
    if (block == nullptr) block = std::make_shared<Chunk>(0, copy.ctx(), engine::OldValue::kNone);
    copy.chunk_ = block;
    const size_t element_size = vexil::vexil_sizeof(copy.dtype_);
    constexpr size_t kAlignment = 64;
    copy.offset_ = block->handle.size / element_size;
    block->handle.size +=
        kestro::DivideUp(copy.shape_.SizeInBytes(element_size), kAlignment) * kAlignment;
    // Arrays that nobody has written may be larger than any memory.
    if (block->handle.size < copy.offset_ * element_size) throw std::bad_alloc();
  }
  for (const auto& [ctx, block] : blocks) block->CheckAndAlloc(false);

  // The copies read what the operation that pushes them writes. So all arrays have taken their turn
  // before the first is copied, and no thread that changes them gets far in between.
  const NDArray all({1}, Context(), true);
  const auto failures = std::make_shared<std::vector<std::exception_ptr>>(arrays.size());
  const auto copy_all = [&](RunContext) {
    for (size_t i = 0; i < arrays.size(); ++i) {
      if (arrays[i].is_none()) continue;
      const auto copy = [failures, i, from = arrays[i], to = copies[i]](RunContext run_ctx) {
        std::exception_ptr& failure = (*failures)[i];
        failure = std::move(run_ctx.failure);
        try {
          if (failure == nullptr) CopyBlob(from.data(), false, to.data());
        } catch (...) {
          failure = std::current_exception();
        }
      };
      Engine::Get()->PushSync(copy, arrays[i].ctx(), {arrays[i].var(), all.var()}, {},
                              FnProperty::kAsync);
    }
  };
  Engine::Get()->PushSync(copy_all, Context(), {}, {all.var()}, FnProperty::kAsync);
  all.WaitToWrite();
  for (size_t i = 0; i < arrays.size(); ++i) {
    if ((*failures)[i] == nullptr) continue;
    arrays[i].WaitToRead();  // throws the failure of the array, and notes that somebody knows it
    std::rethrow_exception((*failures)[i]);
  }
  return copies;
}

void NDArray::Save(kestro::Stream* stream) const {
  stream->Write(shape_.ndim());
  stream->Write(shape_.begin(), shape_.ndim() * sizeof(uint32_t));
  if (is_none()) return;
  stream->Write(static_cast<int32_t>(ctx().dev_type));
  stream->Write(ctx().dev_id);
  stream->Write(dtype_);
  stream->Write(data().dptr_, shape_.SizeInBytes(vexil::vexil_sizeof(dtype_)));
}

bool NDArray::Load(kestro::Stream* stream) {
  uint32_t ndim;
  std::vector<uint32_t> dims;
  if (!stream->Read(&ndim) || !stream->ReadElements(&dims, 0, ndim)) return false;
  if (ndim == 0) {
    *this = NDArray();
    return true;
  }
  int32_t dev_type, dev_id, type_flag;
  if (!stream->Read(&dev_type) || !stream->Read(&dev_id) || !stream->Read(&type_flag)) return false;
  const size_t element_size = vexil::vexil_sizeof(type_flag);
  NDArray loaded;
  try {
    loaded = NDArray(TShape(dims.begin(), dims.end()), Context(), false, type_flag);
  } catch (const std::exception&) {
    return false;  // The stream cannot hold what memory cannot.
  }
  const size_t size = loaded.shape_.SizeInBytes(element_size);
  if (stream->Read(loaded.data().dptr_, size) != size) return false;
  *this = std::move(loaded);
  return true;
}

void NDArray::Save(kestro::Stream* stream, const std::vector<NDArray>& data,
                   const std::vector<std::string>& names) {
  stream->Write(kQVAPINDArrayListMagic);
  stream->Write(uint64_t{0});  // reserved
  stream->Write(uint64_t{data.size()});
  for (const NDArray& array : data) array.Save(stream);
  stream->Write(names);
}

void NDArray::Load(kestro::Stream* fi, std::vector<NDArray>* data, std::vector<std::string>* keys,
                   const std::string& file) {
  const auto read_array = [fi](NDArray* array) { return array->Load(fi); };
  const auto read_key = [fi](std::string* key) { return fi->Read(key); };
  data->clear();
  keys->clear();
  uint64_t header, reserved, count;
  const bool valid = fi->Read(&header) && fi->Read(&reserved) && header == kQVAPINDArrayListMagic &&
                     fi->Read(&count) && ReadList(count, data, read_array) && fi->Read(&count) &&
                     (count == 0 || count == data->size()) && ReadList(count, keys, read_key);
  CHECK(valid) << "Invalid NDArray file format" << (file.empty() ? "" : ": " + file);
}

}  // namespace quorvel
