/*! \file reduce.h
 *  \brief Sums, extremes and other reductions over some dimensions of an array or a computation.
 *
 * The order in which float32, float64 and integers are folded depends on the shape alone, never on
 * the number of threads: many accumulators side by side, over blocks of limited length, which is
 * both fast and accurate. float16, and reducers that ask for it, go in plain order.
 */
#pragma once

#include <vexil/expression.h>
#include <vexil/map.h>

#include <memory>
#include <numeric>
#include <utility>

namespace vexil {
namespace loop {

using kestro::DivideUp;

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
  if constexpr (kInfinite && std::is_base_of_v<red::maximum, Reducer>) {
    return -std::numeric_limits<T>::infinity();
  } else if constexpr (kInfinite && std::is_base_of_v<red::minimum, Reducer>) {
    return std::numeric_limits<T>::infinity();
  } else if constexpr (kInfinite && std::is_same_v<Reducer, red::sum>) {
    return T(-0.0);  // +0 would take the sign from a sum of -0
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
[[gnu::noinline]] void FoldRowsInto(T* accumulators, const T* values, size_t rows, size_t stride,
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

/*! \brief Whether values must be folded one after another: float16 is cut at every step. */
template <typename Reducer, typename T>
constexpr bool kKeepsOrder = !Reducer::kAnyOrder || std::is_same_v<T, half_t>;

/*! \brief Folds a row into one value. Inlined, GCC would add the accumulators up one by one. */
template <typename Reducer, typename T>
[[gnu::noinline]] T FoldRow(const T* values, size_t count) {
  if constexpr (kKeepsOrder<Reducer, T>) {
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
  /*! \brief After Widen(), a row is a series of small matrices of this shape. */
  size_t tile_rows = 1;
  size_t tile_columns = 1;

  /*!
   * \brief From the shape of the source and that of the results, which has 1 where it is reduced.
   *
   * Both have ndim() and operator[], outermost dimension first, and as many dimensions.
   */
  template <typename From, typename To>
  ReductionShape(const From& from, const To& to) {
    CHECK_EQ(from.ndim(), to.ndim()) << "a reduction keeps the number of dimensions";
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
    columns = next(true);
    rows = next(false);
    size_t stride = rows * columns;
    for (bool keep = true; i > 0; keep = !keep) {
      const size_t merged = next(keep);
      if (merged != 1) (keep ? kept : reduced).AddUnmerged(merged, stride);
      stride *= merged;
    }
  }

  /*!
   * \brief Takes matrices that are too small for a visit each as the tiles of long rows.
   *
   * Those rows are folded first, element by element, and then each tile of the result. So (n, c, 4)
   * is summed to (1, c, 1) as n rows of c tiles, each of 4 rows and one column.
   */
  void Widen() {
    tile_rows = rows;
    tile_columns = columns;
    columns *= rows * TakeInnermost(&kept);
    rows = TakeInnermost(&reduced);
  }

 private:
  static size_t TakeInnermost(Positions* positions) {
    const Positions all = std::exchange(*positions, {});
    for (int i = 1; i < all.dims; ++i) positions->AddUnmerged(all.size[i], all.step[i]);
    return all.dims == 0 ? 1 : all.size[0];
  }
};

/*!
 * \brief Reduces a source and passes scale times the results to an output.
 *
 * Matrices are cut up. To sum (2, 9000, 6000) floats to (2, 1, 6000), there are
 *
 *      2 matrices, of 9000 rows and 6000 columns;
 *      3 strips in each, of 2000 columns: rows long enough for the processor to fetch ahead;
 *      6 parts in each, of 1500 rows: 6 strips alone would leave threads without work;
 *     12 blocks in each, of 128 rows: a float that takes few values at a time stays accurate.
 *
 * Of narrow rows a block has more, and several at a time go to accumulators beside each other: 128
 * if there are 3 columns. Matrices that are small altogether become tiles of a larger one; see
 * ReductionShape::Widen().
 *
 * Blocks and parts begin with neutral values, so what a result must begin with comes last, in
 * Finish(). Values that must be folded in order know only strips, and go through FoldInOrder().
 *
 * Where `from_first` is set, the first value begins each accumulator, and not the start value. That
 * matters to extremes: a NaN that comes first stays, others are passed over.
 */
template <typename Reducer, typename T>
class Reduction {
 public:
  Reduction(const Source<T>& source, const ReductionShape& shape, bool from_first, T scale,
            const Output& output)
      : source_(source), shape_(shape), scale_(scale), output_(output) {
    if (HasSmallMatrices()) shape_.Widen();
    length_ = shape_.reduced.count * shape_.rows;
    from_first_ = from_first && length_ > 0;
    tile_ = shape_.tile_rows * shape_.tile_columns;
    CutIntoStrips();
    if (shape_.columns == 1) {
      beside_ = kBlock;
    } else if (length_ > kFew && strips_ == 1) {
      while (2 * beside_ * width_ <= kChunk && 8 * beside_ <= shape_.rows) beside_ *= 2;
    }
  }

  [[gnu::noinline]] void Run() const {
    const size_t strips = shape_.kept.count * strips_;
    if (strips == 0) return;
    if constexpr (!kInOrder) {
      // Where there are few strips, several parts of each are computed at once.
      const size_t parts = std::min(DivideUp(kPieces, strips), length_ * width_ / kPartSize);
      if (parts > 1) return ReduceInParts(strips, parts);
    }
    ForEach(strips, [&](size_t i) { ReduceStrip(StripAt(i)); });
  }

 private:
  static constexpr bool kInOrder = kKeepsOrder<Reducer, T>;
  static constexpr bool kIsExtreme =
      std::is_base_of_v<red::maximum, Reducer> || std::is_base_of_v<red::minimum, Reducer>;

  /*!
   * \brief The most elements in a row of a strip: long enough for the processor to fetch ahead, but
   *  narrow where threads can share nothing but the strips.
   */
  static constexpr size_t kWidth = kInOrder ? kChunk : 16384 / sizeof(T);
  /*! \brief Up to this many values are folded one after another. */
  static constexpr size_t kFew = 32;
  /*! \brief Values that an accumulator takes before it is folded into another one. */
  static constexpr size_t kFolds = 128;
  /*! \brief Pieces of work that keep all threads busy, and the elements that one is worth. */
  static constexpr size_t kPieces = 32;
  static constexpr size_t kPartSize = 1 << 16;

  /*! \brief An array is read in four rows at a time, which makes up for shorter ones. */
  size_t MostColumns() const { return kInOrder || source_.data == nullptr ? kWidth : kWidth / 2; }

  bool HasSmallMatrices() const {
    const size_t size = shape_.rows * shape_.columns;
    if (shape_.rows < 2 || size == 0 || size > MostColumns()) return false;
    if (shape_.reduced.dims > 0) return !kInOrder;  // tiles are folded last, out of their turn
    return shape_.columns == 1 || shape_.rows <= kFew;
  }

  /*! \brief Makes strips of about one width, which begin with whole vectors if the tiles allow. */
  void CutIntoStrips() {
    size_t unit = std::lcm<size_t>(tile_, 16);
    if (unit > MostColumns()) unit = tile_;
    const size_t columns = std::max<size_t>(shape_.columns, 1), units = DivideUp(columns, unit);
    width_ = std::min(columns, unit * DivideUp(units, DivideUp(units, MostColumns() / unit)));
    strips_ = DivideUp(shape_.columns, width_);
  }

  /*! \brief Calls body(i) for the pieces of the work. */
  template <typename F>
  void ForEach(size_t pieces, F&& body) const {
    const auto range = [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) body(i);
    };
    // Of a few large pieces, the first would keep the other threads waiting while it is measured.
    if (shape_.kept.count * length_ * shape_.columns >= 8 * kPartSize) {
      kestro::ParallelFor(pieces, 1, range);
    } else {
      kestro::ParallelForMeasured(pieces, 1, range);
    }
  }

  /*! \brief Up to kWidth neighbouring columns, and where these and their results begin. */
  struct Strip {
    size_t width, source, output;
  };
  Strip StripAt(size_t i) const {
    const size_t matrix = i / strips_, column = i % strips_ * width_;
    return {std::min(width_, shape_.columns - column), shape_.kept.Offset(matrix) + column,
            (matrix * shape_.columns + column) / shape_.tile_rows};
  }

  [[gnu::noinline]] void ReduceStrip(const Strip& strip) const {
    alignas(64) T total[kWidth];
    if (length_ == 1 && tile_ > 1) {
      alignas(64) T results[kWidth / 2];
      FoldTiles(source_.Read(strip.source, strip.width, total), strip.width / tile_, results);
      Save(strip, results);
    } else if constexpr (kInOrder) {
      FoldInOrder(strip, total);
      Save(strip, total);
    } else {
      FoldPart(strip, 0, length_, total);
      Finish(strip, total);
    }
  }

  void ReduceInParts(size_t strips, size_t parts) const {
    const size_t rows = DivideUp(length_, parts * beside_) * beside_;
    const std::unique_ptr<T[]> totals(new T[strips * parts * width_]);
    ForEach(strips * parts, [&](size_t i) {
      const size_t begin = i / strips * rows;
      FoldPart(StripAt(i % strips), begin, std::min(length_, begin + rows), &totals[i * width_]);
    });
    for (size_t i = 0; i < strips; ++i) {
      const Strip strip = StripAt(i);
      T* const total = &totals[i * width_];
      FoldRowsInto<Reducer>(total, total + strips * width_, parts - 1, strips * width_,
                            strip.width);
      Finish(strip, total);
    }
  }

  /*!
   * \brief Calls body(values, rows) for rows [begin, end) of a strip, many rows at a time.
   *
   * Except at the end of a matrix, their number is a multiple of beside_.
   */
  template <typename F>
  void ReadRows(const Strip& strip, size_t begin, size_t end, F&& body) const {
    alignas(64) T buffer[kWidth];
    const size_t most = source_.data != nullptr ? length_
                        : strips_ > 1           ? 1
                                                : kWidth / (strip.width * beside_) * beside_;
    while (begin < end) {
      size_t row = begin % shape_.rows;
      const size_t matrix = strip.source + shape_.reduced.Offset(begin / shape_.rows);
      while (row < shape_.rows && begin < end) {
        const size_t rows = std::min({most, end - begin, shape_.rows - row});
        body(source_.Read(matrix + row * shape_.columns, rows * strip.width, buffer), rows);
        row += rows;
        begin += rows;
      }
    }
  }

  /*! \brief Folds rows [begin, end) of a strip, in blocks and from neutral values. */
  [[gnu::noinline]] void FoldPart(const Strip& strip, size_t begin, size_t end, T* total) const {
    std::fill_n(total, strip.width, Neutral<Reducer, T>());
    for (const size_t block = kFolds * beside_; begin < end; begin += block) {
      FoldBlock(strip, begin, std::min(end, begin + block), total);
    }
  }
  void FoldBlock(const Strip& strip, size_t begin, size_t end, T* total) const {
    if (shape_.columns == 1) {
      ReadRows(strip, begin, end, [&](const T* values, size_t rows) {
        Reducer::Fold(*total, FoldRow<Reducer>(values, rows));
      });
      return;
    }
    alignas(64) T accumulators[kWidth];
    const size_t width = strip.width, count = beside_ * width, stride = beside_ * shape_.columns;
    std::fill_n(accumulators, count, Neutral<Reducer, T>());
    ReadRows(strip, begin, end, [&](const T* values, size_t rows) {
      const size_t steps = rows / beside_, rest = rows % beside_;
      // Four streams through memory are fetched ahead best if each of them is long.
      const size_t quarter = length_ > kFew ? steps / 4 : 0;
      for (size_t i = 0; i < quarter; ++i) {
        FoldRowsInto<Reducer>(accumulators, values + i * stride, 4, quarter * stride, count);
      }
      FoldRowsInto<Reducer>(accumulators, values + 4 * quarter * stride, steps - 4 * quarter,
                            stride, count);
      FoldInto<Reducer>(accumulators, values + steps * stride, rest * width);
    });
    for (size_t n = beside_ / 2; n > 0; n /= 2) {
      FoldInto<Reducer>(accumulators, accumulators + n * width, n * width);
    }
    FoldInto<Reducer>(total, accumulators, width);
  }

  /*! \brief Folds totals that began with neutral values into what they should have begun with. */
  [[gnu::noinline]] void Finish(const Strip& strip, T* total) const {
    alignas(64) T buffer[kWidth], tile_results[kWidth / 2];
    const size_t width = strip.width;
    T* const results = tile_ > 1 ? tile_results : total;
    if (tile_ > 1) FoldTiles(total, width / tile_, results);
    if (kIsExtreme || !from_first_) {
      const T* const first = from_first_ ? source_.Read(strip.source, width, buffer) : total;
      const size_t columns = tile_ > 1 ? shape_.tile_columns : width;
      for (size_t i = 0; i < width / shape_.tile_rows; i += columns) {
        for (size_t k = 0; k < columns; ++k) {
          results[i + k] = Folded(Seed(first[i * shape_.tile_rows + k]), results[i + k]);
        }
      }
    }
    Save(strip, results);
  }

  /*! \brief Folds all rows of a strip one after another. */
  void FoldInOrder(const Strip& strip, T* total) const {
    const size_t width = strip.width;
    const auto fold = [&](size_t begin, size_t end, T* accumulators) {
      ReadRows(strip, begin, end, [&](const T* values, size_t rows) {
        if (shape_.columns == 1) {
          *accumulators = FoldColumn(*accumulators, values, rows, 1);
        } else {
          FoldRowsInto<Reducer>(accumulators, values, rows, shape_.columns, width);
        }
      });
    };
    if (from_first_) {
      const T* const first = source_.Read(strip.source, width, total);
      if (first != total) std::copy_n(first, width, total);
      fold(1, length_, total);
      return;
    }
    // Each matrix has accumulators of its own.
    alignas(64) T partial[kWidth];
    std::fill_n(total, width, Start());
    for (size_t begin = 0; begin < length_; begin += shape_.rows) {
      std::fill_n(partial, width, Start());
      fold(begin, begin + shape_.rows, partial);
      FoldInto<Reducer>(total, partial, width);
    }
  }

  /*! \brief Folds the rows of each of `count` tiles. */
  [[gnu::noinline]] void FoldTiles(const T* values, size_t count, T* results) const {
    const size_t rows = shape_.tile_rows, columns = shape_.tile_columns;
    if constexpr (!std::is_same_v<T, half_t>) {
      // The compiler reduces a whole vector of very short columns at a time if it knows their
      // length.
      if (tile_ == 2) return FoldColumns(values, count, 2, 1, results);
      if (tile_ == 3) return FoldColumns(values, count, 3, 1, results);
      if (tile_ == 4 && columns == 1) return FoldColumns(values, count, 4, 1, results);
    }
    if (!kInOrder && columns == 1 && rows > kFew) {
      for (size_t i = 0; i < count; ++i, values += rows) {
        const T total = FoldRow<Reducer>(values, rows);
        results[i] = kIsExtreme || !from_first_ ? Folded(Seed(values[0]), total) : total;
      }
    } else if (columns < 8) {
      for (size_t k = 0; k < columns; ++k)
        FoldColumns(values + k, count, rows, columns, results + k);
    } else {
      for (size_t i = 0; i < count; ++i, values += tile_, results += columns) {
        for (size_t k = 0; k < columns; ++k) results[k] = Seed(values[k]);
        FoldRowsInto<Reducer>(results, values + from_first_ * columns, rows - from_first_, columns,
                              columns);
      }
    }
  }
  /*! \brief Folds the first column of each tile. */
  [[gnu::always_inline]] void FoldColumns(const T* values, size_t count, size_t rows,
                                          size_t columns, T* results) const {
    const bool from_first = from_first_;
    VEXIL_INDEPENDENT
    for (size_t i = 0; i < count; ++i, values += rows * columns) {
      const T first = from_first ? values[0] : Folded(Start(), values[0]);
      results[i * columns] = FoldColumn(first, values + columns, rows - 1, columns);
    }
  }
  static T FoldColumn(T total, const T* values, size_t count, size_t stride) {
    for (size_t i = 0; i < count; ++i) Reducer::Fold(total, values[i * stride]);
    return total;
  }

  static T Folded(T total, T value) {
    Reducer::Fold(total, value);
    return total;
  }
  static T Start() {
    T value;
    Reducer::StartValue(value);
    return value;
  }
  /*! \brief What a result begins with, if `first` is its first value. */
  T Seed(T first) const { return from_first_ ? first : Start(); }

  void Save(const Strip& strip, T* results) const {
    const size_t count = strip.width / shape_.tile_rows;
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
  ReductionShape shape_;
  const T scale_;
  const Output output_;
  bool from_first_;
  /*! \brief The rows that make up a result, and the elements of a tile. */
  size_t length_;
  size_t tile_;
  /*! \brief The width of a strip, and the strips of a row. */
  size_t width_;
  size_t strips_;
  /*! \brief Rows that go to accumulators of their own, so that loops over narrow ones are long. */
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
