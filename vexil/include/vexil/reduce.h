/*! \file reduce.h
 *  \brief Sums, extremes and other reductions over some dimensions of an array or a computation.
 *
 * The order in which float32, float64 and integers are folded depends on the shape alone, never on
 * the number of threads: many accumulators side by side, over blocks of limited length, which is
 * both fast and accurate. float16, and reducers that ask for it, go in plain order.
 */
#pragma once

#include <vexil/cut.h>
#include <vexil/expression.h>
#include <vexil/fold.h>
#include <vexil/map.h>

#include <memory>

namespace vexil {
namespace loop {

/*! \brief What a reduction reads: an array, or a computation that is evaluated bit by bit. */
template <typename T>
struct Source {
  const T* data;
  Loop loop;

  /*! \brief The elements from `begin` on; in `buffer` if they must be computed. */
  const T* Read(size_t begin, size_t count, T* buffer) const {
    if (data != nullptr) return data + begin;
    RunRange(loop, begin, begin + count, buffer);
    return buffer;
  }
};

/*! \brief The computation of a kernel's `Tree` as a source, which refers to the inputs. */
template <typename Tree, typename T>
Source<T> MakeSource(const Input* inputs) {
  constexpr bool kCopies =
      std::is_same_v<Tree, Leaf<T>> || std::is_same_v<Tree, Call<op::identity, T, Leaf<T>>>;
  return {kCopies && inputs->read == nullptr ? static_cast<const T*>(inputs->data) : nullptr,
          {RunKernel<Tree, T>, {nullptr, sizeof(T)}, inputs, Tree::kLeaves}};
}

/*! \brief OP::Map(in...) as a source. It refers to its operands, which are those of Map. */
template <typename OP, typename T, typename... In>
class Computation {
 public:
  explicit Computation(const In&... in) : inputs_{Operand<In>::Make(in)...} {}

  Source<T> source() const {
    return MakeSource<Call<OP, T, Leaf<typename Operand<In>::type>...>, T>(inputs_);
  }

 private:
  const Input inputs_[sizeof...(In)];
};

/*!
 * \brief Reduces a source and passes scale times the results to an output.
 *
 * Blocks and parts begin with neutral values, so what a result must begin with comes last, in
 * Finish(). Where values are folded in order, matrices stand for blocks and begin like the result.
 *
 * Where `from_first` is set, the first value begins each accumulator, and not the start value. That
 * matters to extremes: a NaN that comes first stays, others are passed over.
 */
template <typename Reducer, typename T>
class Reduction {
 public:
  Reduction(const Source<T>& source, const ReductionShape& shape, bool from_first, T scale,
            const Output& output)
      : source_(source),
        // An array is read in four rows at a time, which makes up for shorter ones.
        cut_(shape, kInOrder, kInOrder || source.data == nullptr ? kWidth : kWidth / 2),
        from_first_(from_first && cut_.length > 0),
        scale_(scale),
        output_(output) {}

  [[gnu::noinline]] void Run() const {
    const size_t strips = cut_.kept.count * cut_.strips;
    if (cut_.parts > 1) return ReduceInParts(strips);
    ForEach(strips, [&](size_t i) { ReduceStrip(cut_.StripAt(i)); });
  }

 private:
  using Strip = ReductionCut::Strip;

  static constexpr bool kInOrder = kKeepsOrder<Reducer, T>;

  /*!
   * \brief The most elements in a row of a strip: long enough for the processor to fetch ahead, but
   *  narrow where threads can share nothing but the strips.
   */
  static constexpr size_t kWidth = kInOrder ? kChunk : 16384 / sizeof(T);

  /*! \brief Calls body(i) for the pieces of the work. */
  template <typename F>
  void ForEach(size_t pieces, F&& body) const {
    const auto range = [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) body(i);
    };
    // Of a few large pieces, the first would keep the other threads waiting while it is measured.
    if (cut_.kept.count * cut_.length * cut_.columns >= 1 << 19) {
      kestro::ParallelFor(pieces, 1, range);
    } else {
      kestro::ParallelForMeasured(pieces, 1, range);
    }
  }

  [[gnu::noinline]] void ReduceStrip(const Strip& strip) const {
    alignas(64) T total[kWidth];
    if (cut_.length == 1 && cut_.tile_rows > 1) {
      alignas(64) T results[kWidth / 2];
      FoldTiles(source_.Read(strip.source, strip.width, total), strip.width, results);
      Save(strip, results);
    } else {
      FoldPart(strip, 0, cut_.length, total);
      Finish(strip, total);
    }
  }

  void ReduceInParts(size_t strips) const {
    const size_t parts = cut_.parts, width = cut_.width;
    const size_t rows = DivideUp(cut_.length, parts * cut_.beside) * cut_.beside;
    const std::unique_ptr<T[]> totals(new T[strips * parts * width]);
    ForEach(strips * parts, [&](size_t i) {
      const size_t begin = i / strips * rows;
      FoldPart(cut_.StripAt(i % strips), begin, std::min(cut_.length, begin + rows),
               &totals[i * width]);
    });
    for (size_t i = 0; i < strips; ++i) {
      const Strip strip = cut_.StripAt(i);
      T* const total = &totals[i * width];
      FoldRowsInto<Reducer>(total, total + strips * width, parts - 1, strips * width, strip.width);
      Finish(strip, total);
    }
  }

  /*! \brief Folds rows [begin, end) of a strip, block by block. */
  [[gnu::noinline]] void FoldPart(const Strip& strip, size_t begin, size_t end, T* total) const {
    if (kInOrder && from_first_) {
      const T* const first = source_.Read(strip.source, strip.width, total);
      if (first != total) std::copy_n(first, strip.width, total);
      return FoldRows(strip, 1, end, total);
    }
    std::fill_n(total, strip.width, Beginning());
    const size_t block = kInOrder ? cut_.rows : 128 * cut_.beside;
    for (; begin < end; begin += block) {
      FoldBlock(strip, begin, std::min(end, begin + block), total);
    }
  }
  void FoldBlock(const Strip& strip, size_t begin, size_t end, T* total) const {
    if (!kInOrder && cut_.columns == 1) return FoldRows(strip, begin, end, total);
    const size_t width = strip.width, count = cut_.beside * width;
    alignas(64) T accumulators[kWidth];
    std::fill_n(accumulators, count, Beginning());
    FoldRows(strip, begin, end, accumulators);
    for (size_t n = count / 2; n >= width; n /= 2) {
      FoldInto<Reducer>(accumulators, accumulators + n, n);
    }
    FoldInto<Reducer>(total, accumulators, width);
  }

  /*! \brief Folds rows into accumulators, of which there are `beside` for each column. */
  void FoldRows(const Strip& strip, size_t begin, size_t end, T* accumulators) const {
    const size_t beside = cut_.beside, count = beside * strip.width;
    const size_t stride = beside * cut_.columns;
    ReadRows(strip, begin, end, [&](const T* values, size_t rows) {
      if (cut_.columns == 1) return FoldRowInto<Reducer>(accumulators, values, rows);
      const size_t steps = rows / beside;
      // Four streams through memory are fetched ahead best if each of them is long.
      const size_t quarter = !kInOrder && cut_.length > kFew ? steps / 4 : 0;
      for (size_t i = 0; i < quarter; ++i) {
        FoldRowsInto<Reducer>(accumulators, values + i * stride, 4, quarter * stride, count);
      }
      FoldRowsInto<Reducer>(accumulators, values + 4 * quarter * stride, steps - 4 * quarter,
                            stride, count);
      FoldInto<Reducer>(accumulators, values + steps * stride, rows % beside * strip.width);
    });
  }

  /*!
   * \brief Calls body(values, rows) for rows [begin, end) of a strip, many rows at a time.
   *
   * Except at the end of a matrix, their number is a multiple of `beside`.
   */
  template <typename F>
  void ReadRows(const Strip& strip, size_t begin, size_t end, F&& body) const {
    alignas(64) T buffer[kWidth];
    const size_t beside = cut_.beside;
    const size_t most = source_.data != nullptr ? cut_.length
                        : cut_.strips > 1       ? 1
                                                : kWidth / (strip.width * beside) * beside;
    for (size_t rows; begin < end; begin += rows) {
      const size_t row = begin % cut_.rows, matrix = cut_.reduced.Offset(begin / cut_.rows);
      rows = std::min({most, end - begin, cut_.rows - row});
      body(source_.Read(strip.source + matrix + row * cut_.columns, rows * strip.width, buffer),
           rows);
    }
  }

  static T Beginning() { return kInOrder ? StartValue<Reducer, T>() : Neutral<Reducer, T>(); }

  /*! \brief Takes totals that began with neutral values to the output. */
  [[gnu::noinline]] void Finish(const Strip& strip, T* total) const {
    alignas(64) T buffer[kWidth], tile_results[kWidth / 2];
    const size_t width = strip.width, tile_rows = cut_.tile_rows;
    T* const results = tile_rows > 1 ? tile_results : total;
    if (tile_rows > 1) FoldTiles(total, width, results);
    if (!kInOrder && (kIsExtreme<Reducer> || !from_first_)) {
      const T* const first = from_first_ ? source_.Read(strip.source, width, buffer) : total;
      const size_t columns = tile_rows > 1 ? cut_.tile_columns : width;
      for (size_t i = 0; i < width / tile_rows; i += columns) {
        for (size_t k = 0; k < columns; ++k) {
          results[i + k] = Begun<Reducer>(from_first_, first[i * tile_rows + k], results[i + k]);
        }
      }
    }
    Save(strip, results);
  }

  void FoldTiles(const T* values, size_t width, T* results) const {
    const size_t rows = cut_.tile_rows, columns = cut_.tile_columns;
    loop::FoldTiles<Reducer>(from_first_, values, width / (rows * columns), rows, columns, results);
  }

  void Save(const Strip& strip, T* results) const {
    const size_t count = strip.width / cut_.tile_rows;
    if (scale_ != T(1)) {
      for (size_t i = 0; i < count; ++i) results[i] = op::mul::Map(results[i], scale_);
    }
    if (output_.write != nullptr) {
      output_.write(output_.data, strip.output, count, results);
    } else {
      std::copy_n(results, count, static_cast<T*>(output_.data) + strip.output);
    }
  }

  const Source<T> source_;
  const ReductionCut cut_;
  const bool from_first_;
  const T scale_;
  const Output output_;
};

}  // namespace loop

/*!
 * \brief Reduces OP::Map(in...) to an array of shape `to`, which has 1 along the reduced
 * dimensions.
 *
 * The operands are those of Map, of shape `from`; with `add`, the results are added to `out`.
 * `from` and `to` are shapes as Broadcast takes them. A reduction of nothing gives the reducer's
 * start value.
 */
template <typename Reducer, typename OP = op::identity, typename T, typename From, typename To,
          typename... In>
void Reduce(bool add, const To& to, T* out, const From& from, const In&... in) {
  const loop::Computation<OP, T, In...> values(in...);
  const loop::ReductionShape shape(from, to);
  // Rows of a matrix begin with the start value, everything else with the first value.
  const bool rows = shape.columns == 1 && shape.kept.dims == 1 && shape.reduced.dims == 0;
  loop::Reduction<Reducer, T>(values.source(), shape, !rows, T(1), loop::MakeOutput(add, out))
      .Run();
}

namespace loop {

/*! \brief Reduces an expression to shape `to`, which has 1 along the reduced dimensions. */
template <typename Reducer, typename DType, typename E>
void ReduceExp(const Output& output, const Shape<E::kDim>& to, const E& exp, bool from_first,
               DType scale) {
  Input inputs[E::Tree::kLeaves];
  Input* next = inputs;
  exp.Bind(&next);
  Reduction<Reducer, DType>(MakeSource<typename E::Tree, DType>(inputs), {exp.Extent(), to},
                            from_first, scale, output)
      .Run();
}

}  // namespace loop

/*! \brief Folds each column of a matrix expression: scale times the results go to `dst`. */
template <typename Saver, typename Reducer, typename Self, typename DType, typename E>
void MapReduceKeepLowest(const TRValue<Self, cpu, 1, DType>* dst, const expr::Exp<E, DType>& exp,
                         DType scale = 1) {
  const Shape<2> eshape = exp.self().Extent();
  const Shape<1> dshape = dst->self().Extent();
  CHECK_EQ(eshape[1], dshape[0]) << "MapReduceKeepLowest::reduction dimension do not match";
  CHECK_NE(eshape[0], 0) << "can not reduce over empty tensor";
  loop::ReduceExp<Reducer>(MakeOutput<Saver>(*dst), Shape2(1, eshape[1]), exp.self(), true, scale);
}

/*! \brief Folds everything but dimension `dimkeep`: scale times the results go to `dst`. */
template <typename Saver, typename Reducer, int dimkeep, typename Self, typename DType, typename E>
void MapReduceKeepHighDim(const TRValue<Self, cpu, 1, DType>* dst, const expr::Exp<E, DType>& exp,
                          DType scale = 1) {
  const Shape<E::kDim> eshape = exp.self().Extent();
  const Shape<1> dshape = dst->self().Extent();
  CHECK_EQ(eshape[dimkeep], dshape[0]) << "MapReduceKeepHighDim::reduction dimension do not match";
  Shape<E::kDim> to = eshape;
  for (int i = 0; i < E::kDim; ++i) {
    if (i != dimkeep) to[i] = 1;
  }
  loop::ReduceExp<Reducer>(MakeOutput<Saver>(*dst), to, exp.self(), false, scale);
}

}  // namespace vexil
