/*! \file loop.h
 *  \brief The one loop that evaluates every element-wise computation.
 *
 * A computation is a kernel, which combines whole blocks of elements and is all that the compiler
 * makes for each functor and element type, and a list of inputs, which say where the elements come
 * from. Everything else is here, once: threads, the cutting into pieces, the end of an array.
 */
#pragma once

#include <kestro/parallel.h>
#include <vexil/functor.h>

#include <algorithm>
#include <cstring>

// Tells the compiler that the iterations of the next loop do not depend on each other, although the
// result may lie in one of the operands. Clang compiles no more than fuzzers.
#ifdef __clang__
#define VEXIL_INDEPENDENT
#else
#define VEXIL_INDEPENDENT _Pragma("GCC ivdep")
#endif

namespace vexil {
namespace loop {

/*!
 * \brief Elements that a kernel computes at once.
 *
 * A constant, so that the compiled loops consist of vector instructions alone: no remainder, and so
 * no element whose last bits depend on where the array was cut.
 */
constexpr size_t kBlock = 64;
/*! \brief Elements of an intermediate result: a few such buffers fit into the nearest cache. */
constexpr size_t kChunk = 512;
constexpr int kMaxInputs = 16;

/*! \brief Where the elements of an operand come from. */
struct Input {
  const void* data;
  size_t element_size;
  /*!
   * \brief Null if `data` is an array. Otherwise it returns the address of elements [begin, begin +
   *  count), for which it may use `buffer`.
   */
  const void* (*read)(const void* data, size_t begin, size_t count, void* buffer) = nullptr;
  /*! \brief Whether all elements are the same. `read` is then asked once, for a block of them. */
  bool constant = false;
};

/*! \brief Where the results go: into the array `data`, or else through `write`. */
struct Output {
  void* data;
  size_t element_size;
  void (*write)(void* data, size_t begin, size_t count, const void* values) = nullptr;
};

/*! \brief Computes whole blocks. Input k advances by steps[k] bytes after each of them. */
using Kernel = void (*)(void* out, const void* const* in, const size_t* steps, size_t blocks);

struct Loop {
  Kernel kernel;
  Output output;
  const Input* inputs;
  int input_count;
};

/*!
 * \brief Evaluates the elements [begin, end) on this thread.
 *
 * If `values` is given, they go there and not to the output. No operand may lie in it.
 */
[[gnu::noinline]] inline void RunRange(const Loop& loop, size_t begin, size_t end,
                                       void* values = nullptr) {
  constexpr size_t kBufferSize = kChunk * sizeof(double);
  alignas(64) unsigned char buffers[kMaxInputs + 1][kBufferSize];
  const void* in[kMaxInputs];
  size_t steps[kMaxInputs];
  const Output& output = loop.output;
  const bool may_repeat = values != nullptr && end - begin >= kBlock;
  if (values == nullptr) values = static_cast<char*>(output.data) + begin * output.element_size;
  bool in_chunks = output.write != nullptr;
  for (int k = 0; k < loop.input_count; ++k) {
    const Input& input = loop.inputs[k];
    if (input.constant) in[k] = input.read(input.data, 0, kBlock, buffers[k]);
    steps[k] = input.constant ? 0 : kBlock * input.element_size;
    in_chunks |= input.read != nullptr && !input.constant;
  }
  while (begin < end) {
    if (may_repeat && end - begin < kBlock) {
      // The last block overlaps the one before.
      values = static_cast<char*>(values) - (kBlock - (end - begin)) * output.element_size;
      begin = end - kBlock;
    }
    size_t count = in_chunks ? std::min(kChunk, end - begin) : end - begin;
    // What is left of the last block goes through buffers, since a kernel computes all of it.
    const bool partial = count < kBlock;
    if (!partial) count -= count % kBlock;
    for (int k = 0; k < loop.input_count; ++k) {
      const Input& input = loop.inputs[k];
      if (input.constant) continue;
      const size_t size = input.element_size;
      in[k] = input.read != nullptr ? input.read(input.data, begin, count, buffers[k])
                                    : static_cast<const char*>(input.data) + begin * size;
      if (partial) {
        if (in[k] != buffers[k]) std::memcpy(buffers[k], in[k], count * size);
        std::memset(buffers[k] + count * size, 0, (kBlock - count) * size);
        in[k] = buffers[k];
      }
    }
    void* const out = partial || output.write != nullptr ? buffers[kMaxInputs] : values;
    loop.kernel(out, in, steps, partial ? 1 : count / kBlock);
    if (output.write != nullptr) {
      output.write(output.data, begin, count, out);
    } else if (partial) {
      std::memcpy(values, out, count * output.element_size);
    }
    begin += count;
    values = static_cast<char*>(values) + count * output.element_size;
  }
}

/*! \brief Calls body(begin, end) for whole chunks of [0, size), on the threads worth waking. */
template <typename F>
void InParallel(size_t size, F&& body) {
  kestro::ParallelForMeasured((size + kChunk - 1) / kChunk, 8, [&](size_t begin, size_t end) {
    body(begin * kChunk, std::min(size, end * kChunk));
  });
}

/*! \brief Evaluates the elements [0, size). */
inline void Run(const Loop& loop, size_t size) {
  InParallel(size, [&](size_t begin, size_t end) { RunRange(loop, begin, end); });
}

// A kernel is made from a type that spells the computation, such as
// Call<op::plus, float, Leaf<float>, Leaf<float>>.

/*! \brief The next input. */
template <typename T>
struct Leaf {
  static constexpr int kLeaves = 1;
  template <int k>
  static T Eval(const void* const* in, size_t i) {
    return static_cast<const T*>(in[k])[i];
  }
};

/*! \brief A functor applied to what its arguments yield, as an element of type T. */
template <typename OP, typename T, typename... Args>
struct Call {
  static constexpr int kLeaves = (Args::kLeaves + ...);
  template <int k>
  static T Eval(const void* const* in, size_t i) {
    return EvalArgs<k>(in, i, std::make_index_sequence<sizeof...(Args)>());
  }

 private:
  static constexpr int Offset(size_t arg) {
    constexpr int leaves[] = {Args::kLeaves...};
    int offset = 0;
    for (size_t i = 0; i < arg; ++i) offset += leaves[i];
    return offset;
  }
  template <int k, size_t... arg>
  static T EvalArgs(const void* const* in, size_t i, std::index_sequence<arg...>) {
    return Cast<T>(OP::Map(Args::template Eval<k + Offset(arg)>(in, i)...));
  }
};

template <typename Tree, typename T>
void RunKernel(void* out, const void* const* in, const size_t* steps, size_t blocks) {
  static_assert(Tree::kLeaves <= kMaxInputs, "a computation has too many operands");
  T* target = static_cast<T*>(out);
  const void* p[Tree::kLeaves];
  for (int k = 0; k < Tree::kLeaves; ++k) p[k] = in[k];
  for (; blocks > 0; --blocks) {
    VEXIL_INDEPENDENT
    for (size_t i = 0; i < kBlock; ++i) target[i] = Tree::template Eval<0>(p, i);
    target += kBlock;
    for (int k = 0; k < Tree::kLeaves; ++k) p[k] = static_cast<const char*>(p[k]) + steps[k];
  }
}

// Inputs

template <typename T>
Input MakeInput(const T* data) {
  return {data, sizeof(T)};
}

/*! \brief A number in place of an array. It is read when the loop runs. */
template <typename T>
Input MakeConstant(const T& value) {
  return {&value, sizeof(T),
          [](const void* data, size_t, size_t count, void* buffer) -> const void* {
            std::fill_n(static_cast<T*>(buffer), count, *static_cast<const T*>(data));
            return buffer;
          },
          true};
}

/*! \brief The output for a saver and an array. */
template <typename Saver, typename T>
Output MakeOutput(T* data) {
  if constexpr (std::is_same_v<Saver, sv::saveto>) {
    return {data, sizeof(T)};
  } else {
    return {data, sizeof(T), [](void* data, size_t begin, size_t count, const void* values) {
              T* const target = static_cast<T*>(data) + begin;
              const T* const source = static_cast<const T*>(values);
              VEXIL_INDEPENDENT
              for (size_t i = 0; i < count; ++i) Saver::Apply(target[i], source[i]);
            }};
  }
}

/*! \brief The output that adds to an array, or stores into it. */
template <typename T>
Output MakeOutput(bool add, T* data) {
  return add ? MakeOutput<sv::plusto>(data) : MakeOutput<sv::saveto>(data);
}

}  // namespace loop
}  // namespace vexil
