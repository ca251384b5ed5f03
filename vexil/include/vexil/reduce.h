/*! \file reduce.h
 *  \brief Sums, extremes and other reductions over some dimensions of an array or a computation.
 *
 * The order in which float32, float64 and integers are folded depends on the shape alone, never on
 * the number of threads: many accumulators side by side, over blocks of limited length, which is
 * both fast and accurate. float16, and whatever folds only a few values, goes in plain order.
 */
#pragma once

#include <vexil/expression.h>
#include <vexil/map.h>

#include <memory>

namespace vexil {
namespace loop {

/*! \brief What a reduction reads: an array, or a computation that is evaluated bit by bit. */
template <typename T>
struct Source {
  const T* data;
  Loop loop;

  /*! \brief The elements from `begin` on; up to kChunk of them if they must be computed. */
  const T* Read(size_t begin, size_t count, T* buffer) const {
    if (data != nullptr) return data + begin;
    RunRange(loop, begin, begin + count, buffer);
    return buffer;
  }
};

/*! \brief OP::Map(in...) as a source. It refers to its operands, which are those of Map. */
template <typename OP, typename T, typename... In>
class Computation {
 public:
  explicit Computation(const In&... in) : inputs_{Operand<In>::Make(in)...} {}

  Source<T> source() const {
    const bool is_array =
        std::is_same_v<Tree, Call<op::identity, T, Leaf<T>>> && inputs_[0].read == nullptr;
    return {is_array ? static_cast<const T*>(inputs_[0].data) : nullptr,
            {RunKernel<Tree, T>, {nullptr, sizeof(T)}, inputs_, Tree::kLeaves}};
  }

 private:
  using Tree = Call<OP, T, Leaf<typename Operand<In>::type>...>;

  const Input inputs_[sizeof...(In)];
};

/*! \brief The start value of an accumulator that other accumulators are folded with. */
template <typename Reducer, typename T>
T Neutral() {
  constexpr bool kInfinite = std::numeric_limits<T>::has_infinity;
  if constexpr (kInfinite && std::is_same_v<Reducer, red::maximum>) {
    return -std::numeric_limits<T>::infinity();
  } else if constexpr (kInfinite && std::is_same_v<Reducer, red::minimum>) {
    return std::numeric_limits<T>::infinity();
  } else {
    T value;
    Reducer::StartValue(value);
    return value;
  }
}

/*! \brief Folds each value into the accumulator beside it. */
template <typename Reducer, typename T>
inline void FoldInto(T* accumulators, const T* values, size_t count) {
  VEXIL_INDEPENDENT
  for (size_t i = 0; i < count; ++i) Reducer::Fold(accumulators[i], values[i]);
}

/*! \brief Folds several rows, which lie `stride` apart, into a row of accumulators. */
template <typename Reducer, typename T>
inline void FoldRowsInto(T* accumulators, const T* values, size_t rows, size_t stride,
                         size_t count) {
  // Four at a time, for more than one stream from memory and fewer trips to the accumulators.
  for (; rows >= 4; rows -= 4, values += 4 * stride) {
    VEXIL_INDEPENDENT
    for (size_t i = 0; i < count; ++i) {
      T total = accumulators[i];
      for (size_t row = 0; row < 4; ++row) Reducer::Fold(total, values[row * stride + i]);
      accumulators[i] = total;
    }
  }
  for (; rows > 0; --rows, values += stride) FoldInto<Reducer>(accumulators, values, count);
}

/*! \brief Many accumulators side by side for a single result, which compilers keep in registers. */
template <typename Reducer, typename T>
class Accumulators {
 public:
  Accumulators() {
    std::fill_n(lanes_, kBlock, Neutral<Reducer, T>());
    std::fill_n(eight_, 8, Neutral<Reducer, T>());
  }

  void Fold(const T* values, size_t count) {
    for (; count >= kBlock; count -= kBlock) values = FoldFirst<kBlock>(values);
    // No masked loads: processors do not fetch ahead for them.
    if (count & 32) values = FoldFirst<32>(values);
    if (count & 16) values = FoldFirst<16>(values);
    if (count & 8) {
      for (size_t i = 0; i < 8; ++i) Reducer::Fold(eight_[i], values[i]);
      values += 8;
    }
    for (size_t i = 0; i < count % 8; ++i) Reducer::Fold(rest_, values[i]);
  }
  T Result() {
    static_assert(kBlock == 64, "halved until one is left");
    FoldUpper<32>();
    FoldUpper<16>();
    FoldUpper<8>();
    for (size_t i = 0; i < 8; ++i) Reducer::Fold(lanes_[i], eight_[i]);
    FoldUpper<4>();
    FoldUpper<2>();
    FoldUpper<1>();
    Reducer::Fold(lanes_[0], rest_);
    return lanes_[0];
  }

 private:
  template <size_t n>
  const T* FoldFirst(const T* values) {
    VEXIL_INDEPENDENT
    for (size_t i = 0; i < n; ++i) Reducer::Fold(lanes_[i], values[i]);
    return values + n;
  }
  template <size_t n>
  void FoldUpper() {
    for (size_t i = 0; i < n; ++i) Reducer::Fold(lanes_[i], lanes_[i + n]);
  }

  alignas(64) T lanes_[kBlock];
  // For numbers that do not fill the lanes. Those would leave the registers for them.
  alignas(32) T eight_[8];
  T rest_ = Neutral<Reducer, T>();
};

/*! \brief Folds a row into one value; float16 in plain order. */
template <typename Reducer, typename T>
T FoldRow(const T* values, size_t count) {
  if constexpr (std::is_same_v<T, half_t>) {
    T total;
    Reducer::StartValue(total);
    for (size_t i = 0; i < count; ++i) Reducer::Fold(total, values[i]);
    return total;
  } else {
    Accumulators<Reducer, T> accumulators;
    accumulators.Fold(values, count);
    return accumulators.Result();
  }
}

/*!
 * \brief An array as a reduction sees it: kept x reduced x rows x columns.
 *
 * The innermost part is a matrix whose rows are folded into one row of results. There is such a
 * matrix for each position of `kept` (with results of its own) and of `reduced` (with the same).
 */
struct ReductionShape {
  size_t columns = 1;
  size_t rows = 1;
  Positions kept;
  Positions reduced;

  /*!
   * \brief From the shape of the source and that of the results, which has 1 where it is reduced.
   *
   * Both have ndim() and operator[], outermost dimension first, and as many dimensions.
   */
  template <typename From, typename To>
  ReductionShape(const From& from, const To& to) {
    CHECK_EQ(from.ndim(), to.ndim()) << "a reduction keeps the number of dimensions";
    size_t stride = 1;
    int i = from.ndim();
    // Neighbours that are both kept or both reduced count as one dimension.
    const auto next = [&](bool kept) {
      size_t merged = 1;
      for (; i > 0 && (from[i - 1] == 1 || (from[i - 1] == to[i - 1]) == kept); --i) {
        CHECK(from[i - 1] == to[i - 1] || to[i - 1] == 1)
            << "cannot reduce " << from << " to " << to;
        merged *= from[i - 1];
      }
      return merged;
    };
    stride = columns = next(true);
    rows = next(false);
    stride *= rows;
    bool keep = true;
    while (i > 0) {
      const size_t merged = next(keep);
      if (merged != 1) (keep ? kept : reduced).Add(merged, stride);
      stride *= merged;
      keep = !keep;
    }
  }
};

/*!
 * \brief Reduces a source and passes scale times the results to an output.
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
        shape_(shape),
        from_first_(from_first),
        scale_(scale),
        output_(output),
        length_(shape.reduced.count * shape.rows),
        width_(std::clamp<size_t>(shape.columns, 1, kChunk)),
        strips_(shape.columns == 0 ? 0 : (shape.columns - 1) / width_ + 1) {
    while (2 * beside_ * width_ <= kChunk && 8 * beside_ <= shape.rows) beside_ *= 2;
  }

  void Run() const {
    const size_t results = shape_.kept.count * strips_;
    const bool plain = std::is_same_v<T, half_t> || length_ <= kPlainLength;
    const bool readable = source_.data != nullptr || length_ <= kChunk;
    if (shape_.columns == 1 && shape_.reduced.dims == 0 && readable && 0 < length_ &&
        (plain || length_ <= kBlock * kFolds)) {
      kestro::ParallelForMeasured(results, 16,
                                  [&](size_t begin, size_t end) { ReduceRows(begin, end, plain); });
      return;
    }
    // Where there are few results, several parts of each are computed at once.
    const size_t block = kFolds * (shape_.columns == 1 ? kBlock : beside_);
    const size_t all_blocks = length_ / block + 1;
    const size_t parts =
        plain || results == 0 ? 1 : std::clamp<size_t>(128 / results, 1, all_blocks);
    const size_t blocks = (all_blocks - 1) / parts + 1;  // of each part
    if (parts == 1) {
      kestro::ParallelForMeasured(results, 1, [&](size_t begin, size_t end) {
        alignas(64) T total[kChunk];
        for (size_t strip = begin; strip < end; ++strip) {
          if (plain) {
            FoldInOrder(strip, total);
          } else {
            FoldPart(strip, 0, block, blocks, total);
            Finish(strip, total);
          }
          Save(strip, total);
        }
      });
      return;
    }
    const std::unique_ptr<T[]> totals(new T[results * parts * width_]);
    kestro::ParallelForMeasured(results * parts, 1, [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) {
        FoldPart(i / parts, i % parts * blocks * block, block, blocks, &totals[i * width_]);
      }
    });
    for (size_t strip = 0; strip < results; ++strip) {
      T* const total = &totals[strip * parts * width_];
      for (size_t i = 1; i < parts; ++i) FoldInto<Reducer>(total, total + i * width_, Width(strip));
      Finish(strip, total);
      Save(strip, total);
    }
  }

 private:
  /*! \brief Up to this many values are folded one after another. */
  static constexpr size_t kPlainLength = 32;
  /*! \brief Values that an accumulator takes before it is folded into another one. */
  static constexpr size_t kFolds = 128;

  static constexpr bool kIsExtreme =
      std::is_same_v<Reducer, red::maximum> || std::is_same_v<Reducer, red::minimum>;

  // A strip is what one pass computes: up to kChunk neighbouring results.
  size_t Column(size_t strip) const { return strip % strips_ * width_; }
  size_t Width(size_t strip) const { return std::min(width_, shape_.columns - Column(strip)); }

  /*!
   * \brief Calls body(values, rows, stride) for rows [begin, end) of a strip, many rows at a time.
   *
   * Except at the end of a matrix, their number is a multiple of `multiple`.
   */
  template <typename F>
  void ReadRows(size_t strip, size_t begin, size_t end, size_t multiple, F&& body) const {
    alignas(64) T buffer[kChunk];
    const size_t width = Width(strip);
    const bool whole = width == shape_.columns;
    const size_t start = shape_.kept.Offset(strip / strips_) + Column(strip);
    while (begin < end) {
      const size_t row = begin % shape_.rows;
      size_t rows = std::min(end - begin, shape_.rows - row);
      if (source_.data == nullptr) {
        rows = whole ? std::min(rows, kChunk / (width * multiple) * multiple) : 1;
      }
      const size_t position =
          start + shape_.reduced.Offset(begin / shape_.rows) + row * shape_.columns;
      body(source_.Read(position, whole ? rows * width : width, buffer), rows, shape_.columns);
      begin += rows;
    }
  }

  /*! \brief Folds rows [begin, end) of a strip into one row of results. */
  void FoldBlock(size_t strip, size_t begin, size_t end, T* results) const {
    if (shape_.columns == 1) {
      Accumulators<Reducer, T> accumulators;
      ReadRows(strip, begin, end, kBlock,
               [&](const T* values, size_t rows, size_t) { accumulators.Fold(values, rows); });
      *results = accumulators.Result();
      return;
    }
    // Narrow rows are folded several at a time.
    alignas(64) T accumulators[kChunk];
    const size_t width = Width(strip);
    std::fill_n(accumulators, beside_ * width, Neutral<Reducer, T>());
    ReadRows(strip, begin, end, beside_, [&](const T* values, size_t rows, size_t stride) {
      const size_t steps = rows / beside_, rest = rows % beside_;
      FoldRowsInto<Reducer>(accumulators, values, steps, beside_ * stride, beside_ * width);
      FoldInto<Reducer>(accumulators, values + steps * beside_ * stride, rest * width);
    });
    for (size_t n = beside_ / 2; n > 0; n /= 2) {
      FoldInto<Reducer>(accumulators, accumulators + n * width, n * width);
    }
    std::copy_n(accumulators, width, results);
  }

  /*! \brief Folds up to `blocks` blocks of rows of a strip, from row `begin` on. */
  void FoldPart(size_t strip, size_t begin, size_t block, size_t blocks, T* total) const {
    alignas(64) T partial[kChunk];
    const size_t end = std::min(length_, begin + blocks * block);
    std::fill_n(total, Width(strip), Neutral<Reducer, T>());
    for (; begin < end; begin += block) {
      FoldBlock(strip, begin, std::min(end, begin + block), partial);
      FoldInto<Reducer>(total, partial, Width(strip));
    }
  }

  /*! \brief Folds all rows of a strip one after another. */
  void FoldInOrder(size_t strip, T* total) const {
    const size_t width = Width(strip);
    const auto fold = [&](size_t begin, size_t end, T* accumulators) {
      ReadRows(strip, begin, end, 1, [&](const T* values, size_t rows, size_t stride) {
        FoldRowsInto<Reducer>(accumulators, values, rows, stride, width);
      });
    };
    if (from_first_ && length_ > 0) {
      Begin(strip, total);
      fold(1, length_, total);
      return;
    }
    // Each matrix has accumulators of its own.
    alignas(64) T partial[kChunk];
    Start(width, total);
    for (size_t begin = 0; begin < length_; begin += shape_.rows) {
      Start(width, partial);
      fold(begin, begin + shape_.rows, partial);
      FoldInto<Reducer>(total, partial, width);
    }
  }

  /*! \brief Reduces rows that lie one after another, each to one result. */
  void ReduceRows(size_t begin, size_t end, bool plain) const {
    alignas(64) T buffer[kChunk];
    T results[kChunk];
    const size_t at_once = source_.data != nullptr ? kChunk : kChunk / length_;
    while (begin < end) {
      const size_t count = std::min(at_once, end - begin);
      const T* row = source_.Read(begin * length_, count * length_, buffer);
      // Of very short rows the compiler reduces a whole vector at a time, if it knows their length.
      if (length_ == 2) {
        ReduceInOrder<2>(row, count, results);
      } else if (length_ == 3) {
        ReduceInOrder<3>(row, count, results);
      } else if (length_ == 4) {
        ReduceInOrder<4>(row, count, results);
      } else if (plain) {
        ReduceInOrder<0>(row, count, results);
      } else {
        for (size_t i = 0; i < count; ++i) results[i] = ReduceBeside(row + i * length_);
      }
      SaveRange(begin, count, results);
      begin += count;
    }
  }
  /*! \brief Reduces rows of a given length, or of length_ if that is 0. */
  template <size_t given_length>
  void ReduceInOrder(const T* row, size_t count, T* results) const {
    const size_t length = given_length == 0 ? length_ : given_length;
    T start = row[0];
    Reducer::StartValue(start);
    for (size_t i = 0; i < count; ++i, row += length) {
      T total = row[0];
      if (!from_first_) {
        total = start;
        Reducer::Fold(total, row[0]);
      }
      for (size_t k = 1; k < length; ++k) Reducer::Fold(total, row[k]);
      results[i] = total;
    }
  }
  // Not inlined: within a larger function GCC adds the accumulators up one by one.
  [[gnu::noinline]] T ReduceBeside(const T* row) const {
    Accumulators<Reducer, T> accumulators;
    accumulators.Fold(row, length_);
    T total = row[0];
    if (!from_first_ || !kIsExtreme) Reducer::StartValue(total);
    Reducer::Fold(total, accumulators.Result());
    return total;
  }

  static void Start(size_t count, T* accumulators) {
    for (size_t i = 0; i < count; ++i) Reducer::StartValue(accumulators[i]);
  }
  /*! \brief Begins with the first row of a strip. */
  void Begin(size_t strip, T* accumulators) const {
    const size_t start = shape_.kept.Offset(strip / strips_) + Column(strip);
    const T* first = source_.Read(start, Width(strip), accumulators);
    if (first != accumulators) std::copy_n(first, Width(strip), accumulators);
  }
  /*! \brief Folds totals that began with neutral values into what they should have begun with. */
  void Finish(size_t strip, T* total) const {
    alignas(64) T result[kChunk];
    const size_t width = Width(strip);
    if (from_first_ && kIsExtreme) {
      Begin(strip, result);
    } else {
      Start(width, result);
    }
    FoldInto<Reducer>(result, total, width);
    std::copy_n(result, width, total);
  }

  void Save(size_t strip, T* results) const {
    SaveRange(strip / strips_ * shape_.columns + Column(strip), Width(strip), results);
  }
  void SaveRange(size_t begin, size_t count, T* results) const {
    if (scale_ != T(1)) {
      for (size_t i = 0; i < count; ++i) results[i] = op::mul::Map(results[i], scale_);
    }
    if (output_.write != nullptr) {
      output_.write(output_.data, begin, count, results);
    } else {
      std::copy_n(results, count, static_cast<T*>(output_.data) + begin);
    }
  }

  const Source<T>& source_;
  const ReductionShape& shape_;
  const bool from_first_;
  const T scale_;
  const Output output_;
  /*! \brief Values that make up one result. */
  const size_t length_;
  /*! \brief The width of a strip, and the strips of a row of results. */
  const size_t width_;
  const size_t strips_;
  /*! \brief Rows that are folded at a time, so that loops over narrow ones are not short. */
  size_t beside_ = 1;
};

/*! \brief The output that adds to an array, or stores into it. */
template <typename T>
Output MakeOutput(bool add, T* data) {
  return add ? MakeOutput<sv::plusto>(data) : MakeOutput<sv::saveto>(data);
}

}  // namespace loop

/*!
 * \brief Reduces OP::Map(in...) to an array of shape `to`, which has 1 along the reduced
 * dimensions.
 *
 * The operands are those of Map, of shape `from`; with `add`, the results are added to `out`.
 * Shapes have ndim() and operator[], outermost dimension first. A reduction of nothing gives the
 * reducer's start value.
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

/*! \brief A shape in the form that reductions take: ndim() and operator[]. */
template <int N>
struct Dimensions : public Shape<N> {
  explicit Dimensions(const Shape<N>& shape) : Shape<N>(shape) {}
  int ndim() const { return N; }
};

/*! \brief Reduces an expression to shape `to`, which has 1 along the reduced dimensions. */
template <typename Reducer, typename DType, typename E>
void ReduceExp(const Output& output, const Shape<E::kDim>& to, const E& exp, bool from_first,
               DType scale) {
  Input inputs[E::Tree::kLeaves];
  Input* next = inputs;
  exp.Bind(&next);
  const bool is_array = std::is_same_v<typename E::Tree, Leaf<DType>> && inputs[0].read == nullptr;
  const Source<DType> source{
      is_array ? static_cast<const DType*>(inputs[0].data) : nullptr,
      {RunKernel<typename E::Tree, DType>, {nullptr, sizeof(DType)}, inputs, E::Tree::kLeaves}};
  const ReductionShape shape{Dimensions<E::kDim>(exp.Extent()), Dimensions<E::kDim>(to)};
  Reduction<Reducer, DType>(source, shape, from_first, scale, output).Run();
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
