/*!
 * \file image.h
 * \brief Expressions on images: padding, patches, pooling and enlarging.
 *
 * Images have the dimensions (sample, channel, height, width). A computed operand is evaluated
 * first.
 */
#pragma once

#include <vexil/view.h>

namespace vexil {
namespace expr {

/*! \brief Images, which the last two dimensions are, in a frame of zeros. */
template <int N, typename DType>
struct PaddingExp : public MakeTensorExp<PaddingExp<N, DType>, N, DType> {
  ViewExp<N, DType> src_;
  index_t pad_height_;
  index_t pad_width_;

  // ReadRow zeroes its output before it reads the source, so writing straight over the source
  // would erase elements that are still needed.
  bool NeedsBuffer(const DType* out) const { return out == src_.dptr_; }
  // Writes `count` elements of one output row from `column` on. Rows are counted through all
  // images, so a division by the padded height gives the image and the remainder gives the row in
  // it.
  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    const size_t height = src_.shape_[N - 2], width = src_.shape_[N - 1];
    const size_t outer_height = this->shape_[N - 2];
    // Unsigned, so the one test y >= height catches the frame on both sides. With height 3 and a
    // pad of 1, rows 0 to 4 give a wrapped huge number, 0, 1, 2 and 3; the first and the last stay
    // zero.
    const size_t y = row % outer_height - pad_height_;  // wraps above the image
    std::fill_n(out, count, DType(0));
    if (y >= height) return;
    const DType* source = src_.Row(row / outer_height * height + y);
    // Cuts the requested columns to those that the image covers. With a pad of 2, width 3, column
    // 0 and count 4, x runs from 2 to 3 and takes source elements 0 and 1. A piece inside the
    // frame has begin >= end and copies nothing.
    const size_t begin = std::max<size_t>(column, pad_width_);
    const size_t end = std::min(column + count, pad_width_ + width);
    for (size_t x = begin; x < end; ++x) {
      out[x - column] = source[static_cast<ptrdiff_t>(x - pad_width_) * src_.step_[N - 1]];
    }
  }
};
template <typename E, typename DType>
PaddingExp<E::kDim, DType> pad(const Exp<E, DType>& src, index_t pad_height, index_t pad_width) {
  constexpr int N = E::kDim;
  PaddingExp<N, DType> result;
  // The view also settles the shape, so the padded one is derived from it below.
  result.src_ = View(src.self());
  result.pad_height_ = pad_height;
  result.pad_width_ = pad_width;
  result.shape_ = result.src_.shape_;
  result.shape_[N - 2] += 2 * pad_height;
  result.shape_[N - 1] += 2 * pad_width;
  return result;
}

/*! \brief Images with each element repeated `scale_` times along both axes. */
template <typename DType>
struct UpSamplingNearestExp : public MakeTensorExp<UpSamplingNearestExp<DType>, 4, DType> {
  ViewExp<4, DType> src_;
  index_t scale_;

  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    const ptrdiff_t step = src_.step_[3];
    // Starts at the source element that covers `column`, which may lie in the middle of its
    // copies. With a scale of 3, column 4 begins at element 1, of which two copies (columns 4 and
    // 5) are left.
    const DType* source = src_.Row(row / scale_) + static_cast<ptrdiff_t>(column / scale_) * step;
    size_t copies = scale_ - column % scale_;  // of the next element
    // copies == 2 means that `column` is even, so the piece starts with a whole pair.
    if (scale_ == 2 && step == 1 && copies == 2) {
      // By far the most common case, in vectors.
      for (size_t i = 0; i < count / 2; ++i) out[2 * i] = out[2 * i + 1] = source[i];
      // An odd count ends with the first half of a pair: for 5 outputs the loop fills 0 to 3, and
      // out[4] is source[2].
      if (count % 2 != 0) out[count - 1] = source[count / 2];
      return;
    }
    for (size_t i = 0; i < count; ++i, --copies) {
      // Moves on only when another output is due, so the pointer isn't advanced beyond the last
      // element that is read.
      if (copies == 0) source += step, copies = scale_;
      out[i] = *source;
    }
  }
};
template <typename E, typename DType>
UpSamplingNearestExp<DType> upsampling_nearest(const Exp<E, DType>& src, index_t scale) {
  UpSamplingNearestExp<DType> result;
  result.src_ = View(src.self());
  result.scale_ = scale;
  result.shape_ = result.src_.shape_;
  // Multiplied as size_t, so that ToDimension gets the product before it is narrowed to a
  // dimension.
  for (int i : {2, 3}) result.shape_[i] = ToDimension(size_t{result.shape_[i]} * scale);
  return result;
}

/*! \brief Rows or columns that a patch covers whose elements lie `dilate` apart. */
inline uint64_t PatchExtent(index_t psize, index_t dilate) {
  // Three rows with a dilation of 2 cover rows 0, 2 and 4, an extent of 5. Zero is a case of its
  // own because psize - 1 would wrap.
  return psize == 0 ? 0 : uint64_t{dilate} * (psize - 1) + 1;
}

/*! \brief Elements of images in another order than any view has: more steps than dimensions. */
template <typename DType>
struct UnpackPatchToColXExp : public Exp<UnpackPatchToColXExp<DType>, DType> {
  static constexpr int kDim = 2;
  using Tree = loop::Leaf<DType>;

  Shape<2> shape_;
  Strided<DType> elements_;
  // Shares ownership of the view's memory, since `elements_` holds just a raw pointer into it.
  std::shared_ptr<DType[]> owned_;

  Shape<2> Extent() const { return shape_; }
  // Fills one input slot, to match the single leaf of Tree, and moves the caller's pointer to the
  // next.
  void Bind(loop::Input** next) const { *(*next)++ = loop::MakeInput(elements_); }
};

/*!
 * \brief The patches of images as the columns of a matrix.
 *
 * Its rows are (channel, patch row, patch column), its columns (sample, output row, output column).
 */
template <typename E, typename DType>
UnpackPatchToColXExp<DType> unpack_patch2col(const Exp<E, DType>& src, index_t patch_height,
                                             index_t patch_width, index_t pstride_y,
                                             index_t pstride_x, index_t pdilate_y,
                                             index_t pdilate_x) {
  const ViewExp<4, DType> image = View(src.self());
  const Shape<4> imshape = image.shape_;
  const uint64_t psize_y = PatchExtent(patch_height, pdilate_y);
  const uint64_t psize_x = PatchExtent(patch_width, pdilate_x);
  // Must come before the subtractions below, which are unsigned and would wrap for a patch larger
  // than the image.
  CHECK(imshape[3] >= psize_x && imshape[2] >= psize_y)
      << "UnpackPatchToCol:image shape smaller than patch size";
  // Counts the places where a whole patch fits; what is left over at the edge is ignored. Height
  // 8, extent 3 and stride 2 give 5 / 2 + 1 = 3 patches, at rows 0, 2 and 4.
  const size_t o_height = (imshape[2] - psize_y) / pstride_y + 1;
  const size_t o_width = (imshape[3] - psize_x) / pstride_x + 1;
  UnpackPatchToColXExp<DType> result{{}, {}, {image.dptr_, {}}, image.owned_};
  Positions& positions = result.elements_.positions;
  // Steps are added from the fastest to the slowest, as the matrix is read row by row: first along
  // a matrix row (output column, output row, sample), then from one matrix row to the next (patch
  // column, patch row, channel). Changing the order would rearrange the matrix.
  positions.Add(o_width, pstride_x * image.step_[3]);
  positions.Add(o_height, pstride_y * image.step_[2]);
  positions.Add(imshape[0], image.step_[0]);
  // Read at this point because the count so far covers just the three steps within a matrix row;
  // the steps added next multiply it further.
  result.shape_[1] = ToDimension(positions.count);
  positions.Add(patch_width, pdilate_x * image.step_[3]);
  positions.Add(patch_height, pdilate_y * image.step_[2]);
  positions.Add(imshape[1], image.step_[1]);
  result.shape_[0] = ToDimension(size_t{patch_height} * patch_width * imshape[1]);
  return result;
}

/*! \brief Images whose elements are the sums of what the patches of a matrix hold for them. */
template <typename DType>
struct PackColToPatchXExp : public MakeTensorExp<PackColToPatchXExp<DType>, 4, DType> {
  ViewExp<2, DType> src_;
  index_t psize_y_, psize_x_;
  index_t pstride_y_, pstride_x_;
  index_t pdilate_y_, pdilate_x_;
  // How many patches fit along each axis; together with the sample they number the columns of
  // `src_`.
  size_t o_height_, o_width_;

  // The output is zeroed and then summed up, so it can't share its start with the matrix that is
  // still being read.
  bool NeedsBuffer(const DType* out) const { return out == src_.dptr_; }
  // Gathers instead of scattering: for one image row it looks up each patch element that lands
  // there, so a call writes only its own part of the output.
  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    const size_t y = row % this->shape_[2];
    const size_t plane = row / this->shape_[2];
    const size_t channel = plane % this->shape_[1], sample = plane / this->shape_[1];
    std::fill_n(out, count, DType(0));
    // From the last patch element to the first, so that the patches are added in their order.
    for (size_t ky = psize_y_; ky-- > 0;) {
      const size_t top = y - ky * pdilate_y_;  // of the patch; wraps above the image
      // Skips patch rows that would belong to no patch: a start above the image, between two
      // strides, or past the last patch. With y = 4, stride 2, no dilation and 3 patch rows, ky =
      // 2 gives the patch at row 2, ky = 1 gives row 3 and is skipped, and ky = 0 gives the patch
      // at row 4.
      if (top > y || top % pstride_y_ != 0 || top / pstride_y_ >= o_height_) continue;
      for (size_t kx = psize_x_; kx-- > 0;) {
        // The matrix row is (channel, ky, kx) and the column offset is (sample, patch row, 0), the
        // same layout that unpack_patch2col produces. Both have to change together.
        const DType* patches =
            src_.Row((channel * psize_y_ + ky) * psize_x_ + kx) +
            static_cast<ptrdiff_t>((sample * o_height_ + top / pstride_y_) * o_width_) *
                src_.step_[1];
        const size_t shift = kx * pdilate_x_;
        // The first patch whose element kx lies at or after `column`, rounded up. Column 5, shift
        // 1 and stride 3 give 6 / 3 = 2: patch 2 puts it in column 7, while patch 1 would put it
        // in column 4. This also keeps x below from wrapping.
        const size_t first = column > shift ? (column - shift + pstride_x_ - 1) / pstride_x_ : 0;
        for (size_t px = first; px < o_width_; ++px) {
          const size_t x = px * pstride_x_ + shift - column;
          // x grows with px, so no later patch can fall into this piece either.
          if (x >= count) break;
          out[x] += patches[static_cast<ptrdiff_t>(px) * src_.step_[1]];
        }
      }
    }
  }
};
/*! \brief The inverse arrangement of unpack_patch2col; overlapping patches are added. */
template <typename E, typename DType>
PackColToPatchXExp<DType> pack_col2patch(const Exp<E, DType>& mat, const Shape<4>& imshape,
                                         index_t patch_height, index_t patch_width,
                                         index_t pstride_y, index_t pstride_x, index_t pdilate_y,
                                         index_t pdilate_x) {
  PackColToPatchXExp<DType> result;
  const uint64_t psize_y = PatchExtent(patch_height, pdilate_y);
  const uint64_t psize_x = PatchExtent(patch_width, pdilate_x);
  CHECK(imshape[3] >= psize_x && imshape[2] >= psize_y)
      << "PackColToPatch:image shape smaller than patch size";
  const size_t o_height = (imshape[2] - psize_y) / pstride_y + 1;
  const size_t o_width = (imshape[3] - psize_x) / pstride_x + 1;
  const Shape<2> sshape = mat.self().Extent();
  // The matrix must have exactly the shape that unpacking such images would give. For one sample
  // with 3 by 3 patches, that is 9 columns. ReadRow relies on this and doesn't check its positions
  // again.
  CHECK_EQ(sshape[1], o_height * o_width * imshape[0]) << "PackColToPatchExp: src.size(1) mismatch";
  CHECK_EQ(sshape[0], size_t{patch_height} * patch_width * imshape[1])
      << "PackColToPatchExp: src.size(0) mismatch";
  result.shape_ = imshape;
  result.src_ = View(mat.self());
  result.psize_y_ = patch_height, result.psize_x_ = patch_width;
  result.pstride_y_ = pstride_y, result.pstride_x_ = pstride_x;
  result.pdilate_y_ = pdilate_y, result.pdilate_x_ = pdilate_x;
  result.o_height_ = o_height, result.o_width_ = o_width;
  return result;
}

/*! \brief Reduces each window of each image to one value. */
template <typename Reducer, typename DType>
struct PoolingExp : public MakeTensorExp<PoolingExp<Reducer, DType>, 4, DType> {
  ViewExp<4, DType> src_;
  index_t ksize_y_, ksize_x_;
  index_t kstride_y_, kstride_x_;

  // StartValue overwrites the output before the source is read.
  bool NeedsBuffer(const DType* out) const { return out == src_.dptr_; }
  // Folds all outputs of the piece together, one window element at a time, so that the inner loop
  // runs along the outputs. Each output still sees its window from top to bottom and from left to
  // right.
  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    const size_t height = src_.shape_[2], width = src_.shape_[3];
    const size_t top = row % this->shape_[2] * kstride_y_;
    for (size_t i = 0; i < count; ++i) Reducer::StartValue(out[i]);
    // A window that reaches below the image is cut there. One that lies wholly outside folds
    // nothing and keeps the reducer's start value.
    for (size_t y = top; y < std::min(top + ksize_y_, height); ++y) {
      const DType* source = src_.Row(row / this->shape_[2] * height + y);
      for (size_t kx = 0; kx < ksize_x_; ++kx) {
        const size_t begin = column * kstride_x_ + kx;
        if (begin >= width) break;
        // The number of outputs whose window has its element kx inside the image. With width 5,
        // stride 2 and begin 1 these are (5 - 1 - 1) / 2 + 1 = 2, for columns 1 and 3. The test
        // above keeps the subtraction from wrapping.
        const size_t fitting = std::min(count, (width - begin - 1) / kstride_x_ + 1);
        const ptrdiff_t step = kstride_x_ * src_.step_[3];
        const DType* first = source + static_cast<ptrdiff_t>(begin) * src_.step_[3];
        // `distance` is either a plain number or a type that carries the constant, so one body
        // serves both cases.
        const auto fold = [&](auto distance) {
          VEXIL_INDEPENDENT
          for (size_t i = 0; i < fitting; ++i) {
            Reducer::Fold(out[i], first[static_cast<ptrdiff_t>(i) * distance]);
          }
        };
        // The most common step as a constant, with which the compiler reads whole vectors.
        step == 2 ? fold(std::integral_constant<ptrdiff_t, 2>()) : fold(step);
      }
    }
  }
};
template <typename Reducer, typename E, typename DType>
PoolingExp<Reducer, DType> pool(const Exp<E, DType>& src, const Shape<2>& pshape, index_t ksize_y,
                                index_t ksize_x, index_t kstride_y, index_t kstride_x) {
  const Shape<4> sshape = src.self().Extent();
  CHECK(sshape[3] >= ksize_x && sshape[2] >= ksize_y)
      << "PoolingExp: kernel must be smaller than image";
  // ReadRow divides by the horizontal stride.
  CHECK(kstride_y > 0 && kstride_x > 0) << "PoolingExp: the stride must be positive";
  PoolingExp<Reducer, DType> result;
  // The caller chooses the pooled height and width; they aren't compared with what the kernel and
  // stride would give, as ReadRow cuts windows at the edge.
  result.shape_ = Shape4(sshape[0], sshape[1], pshape[0], pshape[1]);
  result.src_ = View(src.self());
  result.ksize_y_ = ksize_y, result.ksize_x_ = ksize_x;
  result.kstride_y_ = kstride_y, result.kstride_x_ = kstride_x;
  return result;
}

/*! \brief The gradient of `pool` by its source. */
template <typename Reducer, typename DType>
struct UnPoolingExp : public MakeTensorExp<UnPoolingExp<Reducer, DType>, 4, DType> {
  ViewExp<4, DType> data_src_, data_pooled_, grad_pooled_;
  index_t ksize_y_, ksize_x_;
  index_t kstride_y_, kstride_x_;

  // All three operands are read after the output has been zeroed.
  bool NeedsBuffer(const DType* out) const {
    return out == data_src_.dptr_ || out == data_pooled_.dptr_ || out == grad_pooled_.dptr_;
  }
  void ReadRow(size_t row, size_t column, size_t count, DType* out) const {
    const size_t pooled_height = grad_pooled_.shape_[2], pooled_width = grad_pooled_.shape_[3];
    const size_t y = row % this->shape_[2];
    const DType* data = data_src_.Row(row) + static_cast<ptrdiff_t>(column) * data_src_.step_[3];
    std::fill_n(out, count, DType(0));
    // The first window that still reaches row y. With a kernel of 3, stride 2 and y = 5 it is (5 -
    // 3) / 2 + 1 = 2, which covers rows 4 to 6; window 1 ends at row 4. The loop ends at the first
    // window that begins below y.
    const size_t first_row = y < ksize_y_ ? 0 : (y - ksize_y_) / kstride_y_ + 1;
    for (size_t py = first_row; py < pooled_height && py * kstride_y_ <= y; ++py) {
      const size_t pooled_row = row / this->shape_[2] * pooled_height + py;
      const DType* pooled = data_pooled_.Row(pooled_row);
      const DType* grad = grad_pooled_.Row(pooled_row);
      // From the last column of the window to the first: windows are added from left to right.
      for (size_t kx = ksize_x_; kx-- > 0;) {
        // Rounded up as in PackColToPatchXExp, to the first window whose element kx isn't left of
        // `column`.
        const size_t first = column > kx ? (column - kx + kstride_x_ - 1) / kstride_x_ : 0;
        for (size_t px = first; px < pooled_width; ++px) {
          const size_t x = px * kstride_x_ + kx - column;
          if (x >= count) break;
          const ptrdiff_t i = px;
          // For maximum and minimum the weight is 1 wherever the source equals the pooled value,
          // so tied elements each get the full gradient. For sum it is always 1.
          out[x] += static_cast<DType>(
              Reducer::GradientWeight(pooled[i * data_pooled_.step_[3]],
                                      data[static_cast<ptrdiff_t>(x) * data_src_.step_[3]]) *
              grad[i * grad_pooled_.step_[3]]);
        }
      }
    }
  }
};
template <typename Reducer, typename S, typename P, typename G, typename DType>
UnPoolingExp<Reducer, DType> unpool(const Exp<S, DType>& data_src, const Exp<P, DType>& data_pooled,
                                    const Exp<G, DType>& grad_pooled, index_t ksize_y,
                                    index_t ksize_x, index_t kstride_y, index_t kstride_x) {
  const Shape<4> pshape = grad_pooled.self().Extent();
  const Shape<4> sshape = data_src.self().Extent();
  CHECK_EQ(pshape, data_pooled.self().Extent()) << "UnPoolingExp: pooled shape mismatch";
  // Sample and channel must agree; height and width may differ, since the loops in ReadRow bound
  // the windows by the pooled shape.
  for (int k = 0; k < 2; ++k) {
    CHECK_EQ(pshape[k], sshape[k]) << "UnPoolingExp: pool and src shape mismatch";
  }
  CHECK(kstride_y > 0 && kstride_x > 0) << "UnPoolingExp: the stride must be positive";
  UnPoolingExp<Reducer, DType> result;
  result.shape_ = sshape;
  result.data_src_ = View(data_src.self());
  result.data_pooled_ = View(data_pooled.self());
  result.grad_pooled_ = View(grad_pooled.self());
  result.ksize_y_ = ksize_y, result.ksize_x_ = ksize_x;
  result.kstride_y_ = kstride_y, result.kstride_x_ = kstride_x;
  return result;
}

/*!
 * \brief Folds the elements of `nsize` channels at each position.
 *
 * A window begins nsize / 2 channels before its own: later at the first channels, where that isn't
 * possible, so that it has its full size there. At the last channels it is cut. The operand is
 * computed anew for each window, which costs less than memory for all of it.
 */
template <typename Reducer, typename E, typename DType>
struct ChannelPoolingExp : public Exp<ChannelPoolingExp<Reducer, E, DType>, DType> {
  static constexpr int kDim = 4;
  using Tree = loop::Leaf<DType>;

  ChannelPoolingExp(const E& src, index_t nsize) : src_(src), shape_(src.Extent()), nsize_(nsize) {}
  Shape<4> Extent() const { return shape_; }
  // Binds the operand to this object's own inputs and hands out a single input that calls Read. It
  // stores `this`, so the expression must neither move nor be destroyed while the loop uses it.
  void Bind(loop::Input** next) const {
    // A local cursor: the operand advances it through `inputs_`, while the caller's own moves by
    // one slot.
    loop::Input* inputs = inputs_;
    src_.Bind(&inputs);
    *(*next)++ = {this, sizeof(DType),
                  [](const void* self, size_t begin, size_t count, void* buffer) -> const void* {
                    static_cast<const ChannelPoolingExp*>(self)->Read(begin, count,
                                                                      static_cast<DType*>(buffer));
                    return buffer;
                  }};
  }

 private:
  // Needs the inputs that Bind has filled. Pieces must be no longer than loop::kChunk, the size of
  // the array for the operand's values.
  void Read(size_t begin, size_t count, DType* out) const {
    const loop::Loop source = {loop::RunKernel<typename E::Tree, DType>,
                               {nullptr, sizeof(DType)},
                               inputs_,
                               E::Tree::kLeaves};
    const size_t channels = shape_[1], plane_size = shape_.ProdShape(2, 4);
    ForEachRow(begin, count, plane_size, [&](size_t plane, size_t position, size_t n) {
      // The minimum keeps the subtraction from wrapping. With nsize 5 and 6 channels, channels 0
      // to 2 fold 0 to 4, channel 3 folds 1 to 5, and channel 5 folds just 3 to 5.
      const size_t channel = plane % channels, first = channel - std::min(channel, nsize_ / 2);
      for (size_t i = 0; i < n; ++i) Reducer::StartValue(out[i]);
      for (size_t c = first; c < std::min(first + nsize_, channels); ++c) {
        alignas(64) DType values[loop::kChunk];
        // plane - channel is the first plane of the sample, so the window never reaches into
        // another sample.
        const size_t start = (plane - channel + c) * plane_size + position;
        loop::RunRange(source, start, start + n, values);
        for (size_t i = 0; i < n; ++i) Reducer::Fold(out[i], values[i]);
      }
      out += n;
    });
  }

  E src_;
  Shape<4> shape_;
  size_t nsize_;
  // Mutable because Bind is const but has to fill them.
  mutable loop::Input inputs_[E::Tree::kLeaves] = {};
};
template <typename Reducer, typename E, typename DType>
ChannelPoolingExp<Reducer, E, DType> chpool(const Exp<E, DType>& src, index_t nsize) {
  // An odd size gives a window as many channels before its own as after it, where both sides have
  // room.
  CHECK_EQ(nsize % 2, 1U) << "chpool: if no pad is specified, local size must be odd";
  // Guarantees that the full window at the first channels exists.
  CHECK_GE(src.self().Extent()[1], nsize) << "chpool: local size must be smaller than nchannels";
  return {src.self(), nsize};
}

}  // namespace expr
}  // namespace vexil
