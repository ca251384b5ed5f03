#include "operator/kernel/sample.h"

#include <kestro/parallel.h>
#include <vexil/math.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace quorvel {
namespace op {
namespace {

/*! \brief Points that are located at once, for all channels. They stay in the nearest cache. */
constexpr size_t kBlockSize = 512;
/*! \brief Values to sample that are worth a thread. */
constexpr size_t kGrain = 1 << 13;

/*! \brief The four pixels around a point. */
enum Neighbour { kTopLeft, kTopRight, kBottomLeft, kBottomRight, kNeighbours };

/*! \brief 1 - weight. In float32 it is a double, and so is whatever is computed from it. */
template <typename T>
auto Complement(T weight) {
  return std::conditional_t<std::is_same_v<T, float>, double, T>(1) - weight;
}

/*! \brief Takes a coordinate from units of half an image to pixels, or a gradient back. */
template <typename T>
T Stretch(T value, size_t size) {
  return T(value * vexil::Real<T>(size - 1)) * T(0.5);
}

/*! \brief False only if no point at these heights has a neighbour in the rows [top, bottom). */
template <typename T>
bool MayReach(const T* ys, size_t count, size_t height, size_t top, size_t bottom) {
  // The first two rows also serve whatever is extrapolated above them.
  const double from = top < 2 ? -HUGE_VAL : top - 1.0, to = bottom;
  int reached = 0;
  for (size_t i = 0; i < count; ++i) {
    const double position = Stretch(ys[i] + T(1), height);
    reached |= !(position < from) & !(position >= to);
  }
  return reached;
}

}  // namespace

/*! \brief Consecutive points of one image, with their neighbours and weights. */
template <typename T>
class Sampler<T>::Block {
 public:
  /*! \brief Neighbours count as inside only in the rows [top, bottom). */
  Block(const Sampler& sampler, size_t image, size_t first, size_t end, int64_t top, int64_t bottom)
      : size(std::min(kBlockSize, end - first)), width_(sampler.width_) {
    const T* const xs = sampler.grid_ + 2 * image * sampler.points_ + first;
    // From -2 down, both neighbours lie outside.
    const Real least = sampler.before_ == BeforeImage::kZeros ? -2 : 0;
    int64_t rows[kBlockSize];
    Locate(xs + sampler.points_, sampler.height_, least, rows, wy);
    Locate(xs, width_, least, corner_, wx);
    const auto pair = [](int64_t at, int64_t begin, int64_t end, int first, int second) {
      return ((begin <= at) & (at < end)) * first | ((begin <= at + 1) & (at + 1 < end)) * second;
    };
    for (size_t i = 0; i < size; ++i) {
      inside_[i] =
          pair(corner_[i], 0, width_, 0b0101, 0b1010) & pair(rows[i], top, bottom, 0b0011, 0b1100);
      corner_[i] += rows[i] * width_;
    }
  }

  /*! \brief Calls visit(neighbour, its offset in a plane) for those of point i that are inside. */
  template <typename F>
  void ForEachNeighbour(size_t i, const F& visit) const {
    const auto all = [&](int inside) {
      if (inside & 1 << kTopLeft) visit(kTopLeft, corner_[i]);
      if (inside & 1 << kTopRight) visit(kTopRight, corner_[i] + 1);
      if (inside & 1 << kBottomLeft) visit(kBottomLeft, corner_[i] + width_);
      if (inside & 1 << kBottomRight) visit(kBottomRight, corner_[i] + width_ + 1);
    };
    // The usual point gets code of its own, without the four tests.
    inside_[i] == 0b1111 ? all(0b1111) : all(inside_[i]);
  }

  /*! \brief Collects the neighbours of all points, so that vectors can do the arithmetic. */
  void Gather(const T* plane, T (*values)[kBlockSize]) const {
    for (size_t i = 0; i < size; ++i) {
      if (inside_[i] != 0b1111) {
        GatherAtBorder(i, plane, values);
        continue;
      }
      ForEachNeighbour(i, [&](Neighbour k, int64_t offset) { values[k][i] = plane[offset]; });
    }
  }

  /*! \brief `value` times the weight of a neighbour of point i. */
  auto Weighted(size_t i, Neighbour k, T value) const {
    using Wide = decltype(Complement(value));
    switch (k) {
      case kTopLeft:
        return Wide(value * wy[i] * wx[i]);
      case kTopRight:
        return Wide(value * wy[i] * Complement(wx[i]));
      case kBottomLeft:
        return Wide(value * Complement(wy[i]) * wx[i]);
      default:
        return Wide(value * Complement(wy[i]) * Complement(wx[i]));
    }
  }

  const size_t size;
  /*! \brief The weights of the left column and of the top row. */
  T wx[kBlockSize], wy[kBlockSize];

 private:
  using Real = vexil::Real<T>;
  using Limits = std::numeric_limits<T>;

  /*! \brief Out of line, or the compiler makes slow masked loads of the usual ones, too. */
  [[gnu::noinline]] void GatherAtBorder(size_t i, const T* plane, T (*values)[kBlockSize]) const {
    for (int k = 0; k < kNeighbours; ++k) values[k][i] = T(0);
    ForEachNeighbour(i, [&](Neighbour k, int64_t offset) { values[k][i] = plane[offset]; });
  }

  void Locate(const T* coordinates, size_t extent, Real least, int64_t* pixels, T* weights) const {
    // Limited while they are no integers yet, which they might not fit. NaN becomes `least`.
    Real limited[kBlockSize];
    for (size_t i = 0; i < size; ++i) {
      // Finite, or its weight times the 0 of a neighbour outside would be NaN.
      const Real position =
          std::clamp<Real>(Stretch(coordinates[i] + T(1), extent), Limits::lowest(), Limits::max());
      limited[i] = std::min(std::max(least, std::floor(position)), Real(extent));
      weights[i] = T(1) - T(position - limited[i]);
    }
    for (size_t i = 0; i < size; ++i) pixels[i] = static_cast<int64_t>(double{limited[i]});
  }

  const int64_t width_;
  /*! \brief The offset of the top left neighbour, and a bit for each one that is inside. */
  int64_t corner_[kBlockSize];
  uint8_t inside_[kBlockSize];
};

template <typename T>
Sampler<T>::Sampler(const TBlob& data, const TBlob& grid, BeforeImage before)
    : data_(data.dptr<T>()),
      grid_(grid.dptr<T>()),
      images_(data.shape_[0]),
      channels_(data.shape_[1]),
      height_(data.shape_[2]),
      width_(data.shape_[3]),
      points_(grid.shape_.ProdShape(2, grid.ndim())),
      before_(before) {}

template <typename T>
template <typename F>
void Sampler<T>::ForEachBlock(const F& body) const {
  // Fewer points than fill a cache line would have the threads write into the same ones.
  const size_t grain = std::max<size_t>(16, kGrain / (channels_ + 1));
  kestro::ParallelFor(images_ * points_, grain, [&](size_t begin, size_t end) {
    while (begin < end) {
      const size_t image = begin / points_, first = begin % points_;
      const Block block(*this, image, first, std::min(points_, first + end - begin), 0, height_);
      body(image, first, block);
      begin += block.size;
    }
  });
}

template <typename T>
void Sampler<T>::Forward(OpReqType req, T* out) const {
  if (req == kNullOp) return;
  ForEachBlock([&](size_t image, size_t first, const Block& block) {
    T values[kNeighbours][kBlockSize];
    for (size_t plane = image * channels_; plane < (image + 1) * channels_; ++plane) {
      block.Gather(data_ + plane * height_ * width_, values);
      T* const samples = out + plane * points_ + first;
      for (size_t i = 0; i < block.size; ++i) {
        const auto term = [&](Neighbour k) { return block.Weighted(i, k, values[k][i]); };
        const T sample = term(kTopLeft) + term(kTopRight) + term(kBottomLeft) + term(kBottomRight);
        samples[i] = req == kAddTo ? samples[i] + sample : sample;
      }
    }
  });
}

template <typename T>
void Sampler<T>::DataGradient(const T* out_grad, OpReqType req, T* data_grad) const {
  const size_t planes = images_ * channels_, plane_size = height_ * width_;
  if (req == kNullOp || planes * plane_size == 0) return;
  // Any point may add to any pixel, so a thread owns pixels: planes or, where these are few, bands
  // of their rows. However they are cut, a pixel gets its shares in the order of the points.
  const size_t bands = std::min(height_, (kestro::MaxThreads() - 1) / planes + 1);
  const size_t grain = kGrain * bands / (points_ + plane_size) + 1;
  kestro::ParallelFor(bands * planes, grain, [&](size_t task, size_t end) {
    while (task < end) {
      // The planes of one image locate their points together.
      const size_t band = task / planes, begin = task % planes, image = begin / channels_;
      const size_t count = std::min(end - task, (image + 1) * channels_ - begin);
      const size_t top = height_ * band / bands, bottom = height_ * (band + 1) / bands;
      for (size_t plane = begin; req != kAddTo && plane < begin + count; ++plane) {
        std::fill_n(data_grad + plane * plane_size + top * width_, (bottom - top) * width_, T(0));
      }
      for (size_t first = 0; first < points_; first += kBlockSize) {
        const T* const ys = grid_ + (2 * image + 1) * points_ + first;
        const size_t size = std::min(kBlockSize, points_ - first);
        if (bands > 1 && !MayReach(ys, size, height_, top, bottom)) continue;
        const Block block(*this, image, first, points_, top, bottom);
        for (size_t plane = begin; plane < begin + count; ++plane) {
          const T* const heads = out_grad + plane * points_ + first;
          T* const grad = data_grad + plane * plane_size;
          for (size_t i = 0; i < block.size; ++i) {
            const T head = heads[i];
            block.ForEachNeighbour(i, [&](Neighbour k, int64_t offset) {
              const auto share = block.Weighted(i, k, head);
              grad[offset] = k == kTopLeft ? grad[offset] + T(share) : T(grad[offset] + share);
            });
          }
        }
      }
      task += count;
    }
  });
}

template <typename T>
void Sampler<T>::GridGradient(const T* out_grad, OpReqType req, T* grid_grad) const {
  if (req == kNullOp) return;
  ForEachBlock([&](size_t image, size_t first, const Block& block) {
    T values[kNeighbours][kBlockSize], dx[kBlockSize] = {}, dy[kBlockSize] = {};
    for (size_t plane = image * channels_; plane < (image + 1) * channels_; ++plane) {
      block.Gather(data_ + plane * height_ * width_, values);
      const T* const heads = out_grad + plane * points_ + first;
      for (size_t i = 0; i < block.size; ++i) {
        const T tl = values[kTopLeft][i], tr = values[kTopRight][i];
        const T bl = values[kBottomLeft][i], br = values[kBottomRight][i];
        const T twist = tl - tr - bl + br;
        dx[i] -= heads[i] * (bl - br + twist * block.wy[i]);
        dy[i] -= heads[i] * (tr - br + twist * block.wx[i]);
      }
    }
    const auto save = [&](const T* sums, size_t extent, T* grad) {
      for (size_t i = 0; i < block.size; ++i) {
        grad[i] = (req == kAddTo ? grad[i] : T(0)) + Stretch(sums[i], extent);
      }
    };
    save(dx, width_, grid_grad + 2 * image * points_ + first);
    save(dy, height_, grid_grad + (2 * image + 1) * points_ + first);
  });
}

template class Sampler<float>;
template class Sampler<double>;
template class Sampler<vexil::half_t>;

}  // namespace op
}  // namespace quorvel
