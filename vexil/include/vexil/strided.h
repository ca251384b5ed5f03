/*! \file strided.h
 *  \brief Arrays read in another order than they lie in memory: broadcast, transposed, sliced. */
#pragma once

#include <vexil/loop.h>

namespace vexil {

/*! \brief Positions in memory along some dimensions, each with a step of its own. */
struct Positions {
  static constexpr int kMaxDims = 20;

  int dims = 0;
  size_t count = 1;
  size_t size[kMaxDims];
  ptrdiff_t step[kMaxDims];

  /*! \brief Adds a dimension around those that are there. One that goes on in step is merged. */
  void Add(size_t new_size, ptrdiff_t new_step) {
    if (new_size == 1) return;
    if (GoesOnWith(new_step)) {
      size[dims - 1] *= new_size;
      count *= new_size;
    } else {
      AddUnmerged(new_size, new_step);
    }
  }
  bool GoesOnWith(ptrdiff_t new_step) const {
    return dims > 0 && new_step == step[dims - 1] * static_cast<ptrdiff_t>(size[dims - 1]);
  }
  void AddUnmerged(size_t new_size, ptrdiff_t new_step) {
    CHECK_LT(dims, kMaxDims) << "too many dimensions";
    size[dims] = new_size;
    step[dims++] = new_step;
    count *= new_size;
  }
  ptrdiff_t Offset(size_t index) const {
    ptrdiff_t offset = 0;
    for (int i = 0; i < dims; ++i) {
      offset += static_cast<ptrdiff_t>(index % size[i]) * step[i];
      index /= size[i];
    }
    return offset;
  }
};

/*! \brief Runs of one length, each of which begins `next` elements after the one before. */
template <typename T>
struct Series {
  const T* first;
  ptrdiff_t step;
  size_t length;
  ptrdiff_t next;
  size_t runs;

  const T* Run(size_t i) const { return first + static_cast<ptrdiff_t>(i) * next; }

  [[gnu::noinline]] void CopyTo(T* out) const {
    if (next == 0 && length < 16 && runs >= 32) {
      // A short row that is repeated becomes a long one.
      const size_t group = 16 * length, groups = runs / 16;
      Series{first, step, length, 0, 16}.CopyTo(out);
      Series{out, 1, group, 0, groups - 1}.CopyTo(out + group);
      std::copy_n(out, runs % 16 * length, out + groups * group);
      return;
    }
    if (step == 0 && next == 1 && length == 2) return RepeatEach<2>(out);
    if (step == 0 && next == 1 && length == 3) return RepeatEach<3>(out);
    if (length > 1 && step == 0) return CopyInPieces<64 / sizeof(T), 0>(out);
    if (length > 1 && step == 1) return CopyInPieces<64 / sizeof(T), 1>(out);
    for (size_t i = 0; i < runs; ++i, out += length) {
      const T* const run = Run(i);
      for (size_t k = 0; k < length; ++k) out[k] = run[static_cast<ptrdiff_t>(k) * step];
    }
  }

 private:
  /*! \brief The compiler shuffles whole vectors if it knows the length. */
  template <size_t known_length>
  void RepeatEach(T* out) const {
    const Series series = *this;
    VEXIL_INDEPENDENT
    for (size_t i = 0; i < series.runs; ++i) {
      const T value = series.first[i];
      for (size_t k = 0; k < known_length; ++k) out[i * known_length + k] = value;
    }
  }
  /*!
   * \brief Copies each run in the largest pieces that fit, of which the last overlaps.
   *
   * A piece is one instruction. A call or a loop for the remainder would cost short runs more.
   */
  template <size_t piece, size_t known_step>
  void CopyInPieces(T* out) const {
    if constexpr (piece > 2) {
      if (length < piece) return CopyInPieces<piece / 2, known_step>(out);
    }
    const Series series = *this;  // which `out` cannot point to
    for (size_t i = 0; i < series.runs; ++i, out += series.length) {
      const T* const run = series.Run(i);
      [[maybe_unused]] const T value = *run;
      const auto copy = [&](size_t k) {
        if constexpr (known_step == 0) {
          for (size_t j = 0; j < piece; ++j) out[k + j] = value;
        } else {
          std::memcpy(out + k, run + k, piece * sizeof(T));
        }
      };
      copy(0);
      if constexpr (piece * sizeof(T) == 64) {
        for (size_t k = piece; k + piece < series.length; k += piece) copy(k);
      }
      copy(series.length - piece);
    }
  }
};

/*! \brief Goes through an array in the order of its positions, as many runs at a time as it can. */
template <typename T>
class Walk {
 public:
  Walk(const T* data, const Positions& positions, size_t begin) : data_(data), p_(positions) {
    if (p_.dims == 1) offset_ = static_cast<ptrdiff_t>(begin) * p_.step[0];
    if (p_.dims < 2) return;
    for (int i = 0; i < p_.dims; ++i) {
      index_[i] = begin % p_.size[i];
      begin /= p_.size[i];
      offset_ += static_cast<ptrdiff_t>(index_[i]) * p_.step[i];
    }
  }

  /*!
   * \brief Whole runs up to the end of their plane, or a part of one.
   *
   * `count` is the number of elements left: the walk ends with the last of them.
   */
  Series<T> Next(size_t count) {
    const T* const first = data_ + offset_;
    if (p_.dims < 2) return {first, p_.dims == 0 ? 0 : p_.step[0], count, 0, 1};
    const size_t length = std::min(count, p_.size[0] - index_[0]);
    size_t runs = length < p_.size[0] ? 1 : p_.size[1] - index_[1];
    if (runs * length > count) runs = count / length;
    offset_ +=
        static_cast<ptrdiff_t>(runs) * p_.step[1] - static_cast<ptrdiff_t>(index_[0]) * p_.step[0];
    index_[0] = 0;
    index_[1] += runs;
    for (int i = 1; index_[i] == p_.size[i] && i + 1 < p_.dims; ++i) {
      offset_ += p_.step[i + 1] - static_cast<ptrdiff_t>(p_.size[i]) * p_.step[i];
      index_[i] = 0;
      ++index_[i + 1];
    }
    return {first, p_.step[0], length, p_.step[1], runs};
  }

 private:
  const T* data_;
  const Positions& p_;
  ptrdiff_t offset_ = 0;
  size_t index_[Positions::kMaxDims];
};

/*! \brief An array read at given positions. It stands for an array in Map and Reduce. */
template <typename T>
struct Strided {
  const T* data;
  Positions positions;

  /*!
   * \brief Calls body(run, step, n) for elements [begin, begin + count), in the order of the
   *  positions, in runs of n elements that lie `step` apart.
   */
  template <typename F>
  void ForEachRun(size_t begin, size_t count, F&& body) const {
    ForEachSeries(begin, count, [&](const Series<T>& series) {
      for (size_t i = 0; i < series.runs; ++i) body(series.Run(i), series.step, series.length);
    });
  }
  /*! \brief Copies elements [begin, begin + count). */
  void Read(size_t begin, size_t count, T* out) const {
    const T* const elements = Fetch(begin, count, out);
    if (elements != out) std::copy_n(elements, count, out);
  }
  /*! \brief The address of these elements: their own if they are neighbours, or else `buffer`. */
  [[gnu::noinline]] const T* Fetch(size_t begin, size_t count, T* buffer) const {
    const T* elements = buffer;
    ForEachSeries(begin, count, [&](const Series<T>& series) {
      if (series.step == 1 && series.length == count) {
        elements = series.first;
      } else {
        series.CopyTo(buffer);
        buffer += series.runs * series.length;
      }
    });
    return elements;
  }

 private:
  template <typename F>
  void ForEachSeries(size_t begin, size_t count, F&& body) const {
    if (count == 0) return;
    for (Walk<T> walk(data, positions, begin); count > 0;) {
      const Series<T> series = walk.Next(count);
      body(series);
      count -= series.runs * series.length;
    }
  }
};

/*!
 * \brief An array of shape `from` repeated to shape `to`: where they differ, `from` has size 1.
 *
 * Both have ndim(), operator[] and operator<<, outermost dimension first, and as many dimensions.
 */
template <typename T, typename From, typename To>
Strided<T> Broadcast(const T* data, const From& from, const To& to) {
  CHECK_EQ(from.ndim(), to.ndim()) << "broadcasting keeps the number of dimensions";
  Strided<T> result{data, {}};
  ptrdiff_t step = 1;
  for (int i = static_cast<int>(to.ndim()) - 1; i >= 0; --i) {
    CHECK(from[i] == to[i] || from[i] == 1) << "cannot broadcast " << from << " to " << to;
    result.positions.Add(to[i], from[i] == to[i] ? step : 0);
    step *= from[i];
  }
  return result;
}

/*! \brief A square matrix of 8 or 16 rows, transposed within the processor's registers. */
template <typename T>
struct Tile {
  static constexpr size_t kSize = sizeof(T) == 8 ? 8 : 16;

  T values[kSize][kSize];

  /*! \brief Takes the transpose of a matrix whose rows lie `step` apart. */
  void ReadTransposed(const T* source, ptrdiff_t step) {
    Row rows[kSize];
    for (size_t i = 0; i < kSize; ++i, source += step) std::memcpy(&rows[i], source, sizeof(Row));
    // Each pass interleaves the upper half of the rows with the lower one.
    for (size_t n = 1; n < kSize; n *= 2) Interleave(rows, std::make_index_sequence<kSize>());
    std::memcpy(values, rows, sizeof(rows));
  }

 private:
  using Bits =
      std::conditional_t<sizeof(T) == 8, uint64_t,
                         std::conditional_t<sizeof(T) == 4, uint32_t,
                                            std::conditional_t<sizeof(T) == 2, uint16_t, uint8_t>>>;
  typedef Bits Row __attribute__((vector_size(kSize * sizeof(T))));

  template <size_t... i>
  static void Interleave(Row* rows, std::index_sequence<i...>) {
    constexpr size_t kHalf = kSize / 2;
    Row next[kSize];
    for (size_t k = 0; k < kHalf; ++k) {
      next[2 * k] = __builtin_shufflevector(rows[k], rows[k + kHalf], (i / 2 + i % 2 * kSize)...);
      next[2 * k + 1] =
          __builtin_shufflevector(rows[k], rows[k + kHalf], (kHalf + i / 2 + i % 2 * kSize)...);
    }
    for (size_t k = 0; k < kSize; ++k) rows[k] = next[k];
  }
};

/*!
 * \brief Copies or adds a strided array that is transposed, in tiles.
 *
 * Element after element, such an array would fetch each line of memory many times. Returns false,
 * and does nothing, if the array is not transposed: if neighbours in memory are neighbours in the
 * order of the positions, or if it has too few.
 */
template <typename T>
bool CopyInTiles(bool add, T* out, const Strided<T>& source) {
  const Positions& p = source.positions;
  if (p.count == 0) return true;
  int across = 1;  // the dimension of neighbours in memory
  while (across < p.dims && p.step[across] != 1) ++across;
  if (across >= p.dims || p.step[0] == 0) return false;
  if (p.size[0] < 8 || p.size[across] < 8) return false;  // tiles would be almost empty
  // Where the planes of these two dimensions begin in both arrays.
  Positions from, to;
  ptrdiff_t row_step = 0;
  for (ptrdiff_t i = 0, step = 1; i < p.dims; step *= p.size[i++]) {
    if (i == across) {
      row_step = step;
    } else if (i != 0) {
      from.AddUnmerged(p.size[i], p.step[i]);
      to.AddUnmerged(p.size[i], step);
    }
  }
  constexpr size_t kTile = Tile<T>::kSize;
  constexpr size_t kBlock = 128;  // elements along each side that a thread takes at a time
  const size_t blocks_across = (p.size[across] - 1) / kBlock + 1;
  const size_t blocks_down = (p.size[0] - 1) / kBlock + 1;
  const auto copy_tile = [&](const T* read, T* write, size_t rows, size_t columns) {
    Tile<T> tile;
    if (rows == kTile && columns == kTile) {
      tile.ReadTransposed(read, p.step[0]);
      if (!add) {
        for (size_t i = 0; i < kTile; ++i) std::copy_n(tile.values[i], kTile, write + i * row_step);
        return;
      }
    } else {
      for (size_t i = 0; i < rows; ++i) {
        for (size_t k = 0; k < columns; ++k) {
          tile.values[k][i] = read[static_cast<ptrdiff_t>(i) * p.step[0] + k];
        }
      }
    }
    for (size_t i = 0; i < columns; ++i, write += row_step) {
      for (size_t k = 0; k < rows; ++k) {
        write[k] = add ? op::plus::Map(write[k], tile.values[i][k]) : tile.values[i][k];
      }
    }
  };
  kestro::ParallelForMeasured(
      from.count * blocks_across * blocks_down, 1, [&](size_t block, size_t end) {
        for (; block < end; ++block) {
          const size_t plane = block / blocks_down / blocks_across;
          const size_t left = block / blocks_down % blocks_across * kBlock;
          const size_t top = block % blocks_down * kBlock;
          const size_t right = std::min(left + kBlock, p.size[across]);
          const size_t bottom = std::min(top + kBlock, p.size[0]);
          const T* const read = source.data + from.Offset(plane);
          T* const write = out + to.Offset(plane);
          for (size_t x = left; x < right; x += kTile) {
            for (size_t y = top; y < bottom; y += kTile) {
              copy_tile(read + static_cast<ptrdiff_t>(y) * p.step[0] + x,
                        write + static_cast<ptrdiff_t>(x) * row_step + y,
                        std::min(kTile, bottom - y), std::min(kTile, right - x));
            }
          }
        }
      });
  return true;
}

namespace loop {

template <typename T>
Input MakeInput(const Strided<T>& strided) {
  const Positions& positions = strided.positions;
  if (positions.dims == 0 || (positions.dims == 1 && positions.step[0] == 0)) {
    return MakeConstant(*strided.data);
  }
  if (positions.dims == 1 && positions.step[0] == 1) return MakeInput(strided.data);
  return {&strided, sizeof(T),
          [](const void* data, size_t begin, size_t count, void* buffer) -> const void* {
            return static_cast<const Strided<T>*>(data)->Fetch(begin, count,
                                                               static_cast<T*>(buffer));
          }};
}

}  // namespace loop
}  // namespace vexil
