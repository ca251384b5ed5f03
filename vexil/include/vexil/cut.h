/*! \file cut.h
 *  \brief How a reduction is cut up: plain numbers, which depend on its shape alone. */
#pragma once

#include <vexil/fold.h>
#include <vexil/strided.h>

#include <numeric>
#include <utility>

namespace vexil {
namespace loop {

using kestro::DivideUp;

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
   * Both are shapes as Broadcast takes them.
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
};

/*!
 * \brief The pieces of a reduction. To sum (2, 9000, 6000) floats to (2, 1, 6000), there are
 *
 *      2 matrices, of 9000 rows and 6000 columns;
 *      3 strips in each, of 2000 columns: rows long enough for the processor to fetch ahead;
 *      6 parts in each, of 1500 rows: 6 strips alone would leave threads without work;
 *     12 blocks in each, of 128 rows: a float that takes few values at a time stays accurate.
 *
 * Of narrow rows a block has more, and several at a time go to accumulators beside each other: 128
 * if there are 3 columns. Values that must be folded in order know only strips.
 *
 * Matrices that are too small for a visit each are the tiles of long rows. Those are folded first,
 * element by element, and then each tile of the result. So (n, c, 4) is summed to (1, c, 1) as n
 * rows of c tiles, each of 4 rows and one column.
 */
struct ReductionCut : public ReductionShape {
  size_t tile_rows = 1;
  size_t tile_columns = 1;
  /*! \brief The rows that make up a result. */
  size_t length = 0;
  /*! \brief The strips of a matrix, and the columns of each but the last. */
  size_t strips = 0;
  size_t width = 0;
  /*! \brief Rows that go to accumulators of their own, so that loops over narrow ones are long. */
  size_t beside = 1;
  /*! \brief The parts of a strip. */
  size_t parts = 1;

  ReductionCut(const ReductionShape& shape, bool in_order, size_t most_columns)
      : ReductionShape(shape) {
    if (columns == 0 || kept.count == 0) return;
    const size_t size = rows * columns;
    // The tiles of several matrices are folded out of their turn.
    const bool may_widen = reduced.dims > 0 ? !in_order : columns == 1 || rows <= kFew;
    if (may_widen && rows > 1 && size <= most_columns) {
      tile_rows = rows;
      tile_columns = columns;
      columns = size * TakeInnermost(&kept);
      rows = TakeInnermost(&reduced);
    }
    length = reduced.count * rows;

    // Strips of about one width, which begin with whole vectors if the tiles allow.
    const size_t tile = tile_rows * tile_columns;
    size_t unit = std::lcm<size_t>(tile, 16);
    if (unit > most_columns) unit = tile;
    const size_t units = DivideUp(columns, unit);
    width = std::min(columns, unit * DivideUp(units, DivideUp(units, most_columns / unit)));
    strips = DivideUp(columns, width);
    if (in_order) return;

    if (columns == 1) {
      beside = kBlock;
    } else if (length > kFew && strips == 1) {
      while (2 * beside * width <= kChunk && 8 * beside <= rows) beside *= 2;
    }
    // Pieces of work that keep all threads busy, if each is worth one.
    constexpr size_t kPieces = 32, kPartSize = 1 << 16;
    parts = std::min(DivideUp(kPieces, kept.count * strips), length * width / kPartSize);
  }

  /*! \brief Neighbouring columns of a matrix, and where these and their results begin. */
  struct Strip {
    size_t width, source, output;
  };
  Strip StripAt(size_t i) const {
    const size_t matrix = i / strips, column = i % strips * width;
    return {std::min(width, columns - column), kept.Offset(matrix) + column,
            (matrix * columns + column) / tile_rows};
  }

 private:
  static size_t TakeInnermost(Positions* positions) {
    const Positions all = std::exchange(*positions, {});
    for (int i = 1; i < all.dims; ++i) positions->AddUnmerged(all.size[i], all.step[i]);
    return all.dims == 0 ? 1 : all.size[0];
  }
};

}  // namespace loop
}  // namespace vexil
