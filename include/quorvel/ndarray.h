/*! \file ndarray.h
 *  \brief NDArray, the array whose work runs on the engine, and the registry of its functions. */
#pragma once

#include <kestro/io.h>
#include <kestro/registry.h>
#include <kestro/spin.h>
#include <quorvel/base.h>
#include <quorvel/engine.h>
#include <quorvel/storage.h>
#include <quorvel/tensor_blob.h>

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace quorvel {

/*!
 * \brief A view (shape, offset, element type) of a shared block of memory.
 *
 * Copies, slices and reshapes share the block and its one engine variable, which orders everything
 * that reads or writes it. A default-made array is "none": without memory, variable or device.
 */
class NDArray {
 public:
  NDArray() = default;
  /*! \brief An array with memory of its own, taken now or, if delayed, by the first use. */
  NDArray(const TShape& shape, Context ctx, bool delay_alloc = false,
          int dtype = vexil::default_type_flag)
      : NDArray(shape, ctx, dtype,
                delay_alloc ? engine::OldValue::kNone : engine::OldValue::kSome) {}
  /*! \brief The same, delayed if there is no old value yet. */
  NDArray(const TShape& shape, Context ctx, int dtype, engine::OldValue old_value);
  /*! \brief An array over memory that belongs to somebody else and must outlive it. */
  NDArray(const TBlob& data, int dev_id);

  bool is_none() const { return chunk_ == nullptr; }
  const TShape& shape() const { return shape_; }
  /*! \brief The element-type flag, -1 for a none array. */
  int dtype() const { return dtype_; }
  Context ctx() const { return chunk_->handle.ctx; }
  engine::Var* var() const { return chunk_->var; }
  /*! \brief Where the first element lies in the block, counted in elements. */
  size_t offset() const { return offset_; }

  /*! \brief The memory, for a running operation or after a wait. Nothing but zeros if the array is
   *  delayed and nobody has written it. */
  TBlob data() const;
  /*! \brief Takes the memory of a delayed array without clearing it, for those who fill it. */
  void CheckAndAlloc() const;

  /*! \brief Returns when all writes pushed so far are done; throws the failure the array carries.
   */
  void WaitToRead() const;
  /*! \brief Returns when nothing pushed so far touches the array, which then is usable as it is. */
  void WaitToWrite() const;
  /*!
   * \brief Comes before a large array is filled. The first time, waits for what was queued when the
   *  thread filled the last new one.
   *
   * Nothing else holds up a program that fills one new array after the other and reads no results:
   * the arrays would wait in the queue, and take all memory.
   */
  void WaitForWorkers() const;

  /*! \brief Rows [begin, end) of the first dimension, sharing memory. */
  NDArray Slice(uint32_t begin, uint32_t end) const;
  /*! \brief Row `idx` without the first dimension, sharing memory. */
  NDArray At(uint32_t idx) const;
  /*! \brief The leading elements in another shape, sharing memory. */
  NDArray Reshape(const TShape& shape) const;
  /*! \brief The same memory as a shape and an element type that need no more bytes. */
  NDArray AsArray(const TShape& shape, int dtype) const;
  /*! \brief A new array on `ctx` that receives a copy. */
  NDArray Copy(Context ctx) const;

  /*! \brief Copy `size` elements from or to the caller's memory, and return when that is done. */
  void SyncCopyFromCPU(const void* data, size_t size) const;
  void SyncCopyToCPU(void* data, size_t size) const;

  /*! \brief Copies of arrays as they are after all that has been pushed, to be saved while others
   *  go on. Throws if one of the arrays cannot be saved. */
  static std::vector<NDArray> CopyToSave(const std::vector<NDArray>& arrays);
  /*! \brief Write and read one array. Save does not wait for what writes the array: see CopyToSave.
   *  Load returns false when the stream ends early. */
  void Save(kestro::Stream* stream) const;
  bool Load(kestro::Stream* stream);
  /*! \brief Write and read a list of arrays with their names, or without names.
   *  Errors name the file, if it is given. */
  static void Save(kestro::Stream* stream, const std::vector<NDArray>& data,
                   const std::vector<std::string>& names);
  static void Load(kestro::Stream* stream, std::vector<NDArray>* data,
                   std::vector<std::string>* names, const std::string& file = "");

  NDArray& operator=(float value);
  NDArray& operator+=(const NDArray& other);
  NDArray& operator-=(const NDArray& other);
  NDArray& operator*=(const NDArray& other);
  NDArray& operator/=(const NDArray& other);
  NDArray& operator+=(float value);
  NDArray& operator-=(float value);
  NDArray& operator*=(float value);
  NDArray& operator/=(float value);

 private:
  /*! \brief A block of memory with the variable that orders its use. */
  struct Chunk {
    Storage::Handle handle;
    engine::Var* var;
    /*! \brief The memory belongs to somebody else. */
    bool is_static = false;
    /*! \brief The handle's size and device are set, its memory is not taken yet. */
    std::atomic<bool> alloc_pending{false};
    /*! \brief Somebody has filled a large part of it: see WaitForWorkers. */
    std::atomic<bool> filled{false};
    kestro::SpinLock alloc_lock;

    Chunk(size_t bytes, Context ctx, engine::OldValue old_value);
    Chunk(const TBlob& data, int dev_id);
    ~Chunk();
    void CheckAndAlloc(bool clear);
  };

  std::shared_ptr<Chunk> chunk_;
  TShape shape_;
  size_t offset_ = 0;
  int dtype_ = -1;
};

/*! \brief Pushes a copy, converting the elements where the types differ. */
void CopyFromTo(const NDArray& from, NDArray* to, int priority = 0);
/*! \brief Pushes the element-wise sum of at least one array into `out`. */
void ElementwiseSum(const std::vector<NDArray>& source, NDArray* out, int priority = 0);
/*! \brief Pushes the elements of `src`, limited to a range, into `out`, which is made if none. */
void ClipOp(const NDArray& src, float a_min, float a_max, NDArray* out);
/*! \brief Push random numbers into an array of float32 or float64. */
void SampleUniform(float low, float high, NDArray* out);
void SampleGaussian(float mu, float sigma, NDArray* out);
/*! \brief Seeds the random numbers of the calling thread. */
void RandomSeed(uint32_t seed);

NDArray operator+(const NDArray& lhs, const NDArray& rhs);
NDArray operator-(const NDArray& lhs, const NDArray& rhs);
NDArray operator*(const NDArray& lhs, const NDArray& rhs);
NDArray operator/(const NDArray& lhs, const NDArray& rhs);
NDArray operator+(const NDArray& lhs, float rhs);
NDArray operator-(const NDArray& lhs, float rhs);
NDArray operator*(const NDArray& lhs, float rhs);
NDArray operator/(const NDArray& lhs, float rhs);

/*! \brief How an array function is called: inputs, scalars, outputs and named texts. */
using ArrayFunctionBody =
    std::function<void(NDArray** inputs, float* scalars, NDArray** outputs, int num_params,
                       char** param_keys, char** param_values)>;

/*! \brief Bits of NDArrayFunctionReg::call_flags. */
enum ArrayFunctionFlag : uint32_t {
  kArraysBeforeScalars = 1,
  kScalarsBeforeArrays = 2,
  /*! \brief The function makes its output when it is given a none array. */
  kAcceptEmptyOutput = 4
};

/*! \brief A function on arrays that bindings find by name. */
struct NDArrayFunctionReg
    : public kestro::FunctionRegEntryBase<NDArrayFunctionReg, ArrayFunctionBody> {
  uint32_t num_use_vars = 0;
  uint32_t num_mutate_vars = 0;
  uint32_t num_scalars = 0;
  uint32_t call_flags = 0;

  using FunctionRegEntryBase::set_function;
  /*! \brief Takes the body, the counts and the argument lines from a plain function. */
  NDArrayFunctionReg& set_function(void (*function)(const float& scalar, NDArray* out));
  NDArrayFunctionReg& set_function(void (*function)(const NDArray& src, NDArray* out));
  NDArrayFunctionReg& set_function(void (*function)(const NDArray& lhs, const NDArray& rhs,
                                                    NDArray* out));
  NDArrayFunctionReg& set_function(void (*function)(const NDArray& lhs, const NDArray& mhs,
                                                    const NDArray& rhs, NDArray* out));
  /*! \brief For functions with a body of their own. */
  NDArrayFunctionReg& set_counts(uint32_t use_vars, uint32_t scalars, uint32_t mutate_vars) {
    num_use_vars = use_vars;
    num_scalars = scalars;
    num_mutate_vars = mutate_vars;
    return *this;
  }
  NDArrayFunctionReg& set_call_flags(uint32_t flags) {
    call_flags = flags;
    return *this;
  }
};

}  // namespace quorvel
