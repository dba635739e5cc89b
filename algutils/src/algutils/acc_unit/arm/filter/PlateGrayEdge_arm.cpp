// The edge map of number plates, from one plane of bytes or three of floats. Bytes stay integers up to the square root,
// which waits for the second pass: the squares have the order of the magnitudes.
#include <algorithm>
#include <cmath>

#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/common/plate_edge.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using namespace yra::plate_edge;
using yra::arm::coverWithBlocks;

// The range starts inverted, so the first square replaces both ends. A square is at most 2 * 255 *
// 255 = 130050, which needs more than 16 bits.
struct SquareRange {
  uint32_t min = UINT32_MAX, max = 0;
};

// Each of the row functions does `count` pixels, and those of the gradient begin at row[1].
void squaresRow(const uint8_t *above, const uint8_t *row, const uint8_t *below, int64_t count, uint32_t *out,
                SquareRange &range) {
  int64_t x = 0;
#if defined(__ARM_NEON)
  uint32x4_t min = vdupq_n_u32(range.min), max = vdupq_n_u32(range.max);
  // Output x belongs to pixel x + 1, so the vertical pair is loaded from at + 1 and the horizontal
  // pair from at and at + 2. The columns from the returned x on are left to the scalar loop, which
  // does the whole row where there is no NEON.
  x = coverWithBlocks<16>(count, [&](int64_t at) {
    // The absolute difference still fits a byte, and the lost sign does not matter because the
    // value is squared next.
    const uint8x16_t gy = vabdq_u8(vld1q_u8(above + at + 1), vld1q_u8(below + at + 1));
    const uint8x16_t gx = vabdq_u8(vld1q_u8(row + at), vld1q_u8(row + at + 2));
    const uint16x8_t yy[] = {vmull_u8(vget_low_u8(gy), vget_low_u8(gy)), vmull_high_u8(gy, gy)};
    const uint16x8_t xx[] = {vmull_u8(vget_low_u8(gx), vget_low_u8(gx)), vmull_high_u8(gx, gx)};
    for (int half = 0; half < 2; ++half) {
      // One square fits 16 bits (255 * 255 = 65025), but the sum of two may not, so the addition
      // widens to 32 bits.
      const uint32x4_t low = vaddl_u16(vget_low_u16(yy[half]), vget_low_u16(xx[half]));
      const uint32x4_t high = vaddl_high_u16(yy[half], xx[half]);
      min = vminq_u32(min, vminq_u32(low, high));
      max = vmaxq_u32(max, vmaxq_u32(low, high));
      vst1q_u32(out + at + 8 * half, low);
      vst1q_u32(out + at + 8 * half + 4, high);
    }
  });
  // The lanes were seeded with the range of the earlier rows, so folding them together loses
  // nothing of those rows.
  range = {vminvq_u32(min), vmaxvq_u32(max)};
#endif
  for (; x < count; ++x) {
    const int gy = above[x + 1] - below[x + 1], gx = row[x] - row[x + 2];
    const uint32_t square = out[x] = gy * gy + gx * gx;
    range = {std::min(range.min, square), std::max(range.max, square)};
  }
}

// The squares stay far below 2^24, so the conversion to float is exact and only the root is
// rounded.
float rootOf(uint32_t square) {
  return std::sqrt(static_cast<float>(square));
}

void scaleSquares(const uint32_t *squares, int64_t count, Scaling scaling, uint8_t *out) {
  int64_t x = 0;
#if defined(__ARM_NEON)
  const auto four = [=](int64_t at) {
    // The conversion drops the fraction and turns negative values into 0. The narrowing steps that
    // follow saturate: 300.7 becomes 300 and then 255.
    return vcvtq_u32_f32((vsqrtq_f32(vcvtq_f32_u32(vld1q_u32(squares + at))) - scaling.offset) * scaling.scale);
  };
  const auto eight = [=](int64_t at) { return vqmovn_high_u32(vqmovn_u32(four(at)), four(at + 4)); };
  x = coverWithBlocks<16>(
      count, [=](int64_t at) { vst1q_u8(out + at, vqmovn_high_u16(vqmovn_u16(eight(at)), eight(at + 8))); });
#endif
  for (; x < count; ++x) out[x] = scaling.apply<uint8_t>(rootOf(squares[x]));
}

// Two passes are needed because the scaling depends on the range of the whole image. Row y keeps
// its squares at y * count, which leaves the first count entries unused: at 100 x 30 pixels, rows
// 1 to 28 fill entries 98 to 2841 of 3000.
void findByteEdges(const Batch &batch, const Image &image, uint32_t *squares) {
  const int64_t count = batch.width() - 2;
  const Plane &gray = image.red;
  SquareRange range;
  for (int y = 1; y < batch.height() - 1; ++y) {
    squaresRow(gray.row(y - 1), gray.row(y), gray.row(y + 1), count, squares + y * count, range);
  }
  // The root grows with its argument, so the roots of the extreme squares are the extreme
  // magnitudes, and the first pass needs no root per pixel.
  const Scaling scaling = batch.scalingFor({rootOf(range.min), rootOf(range.max)});
  // Output starts at column 1 and ends before the last one. The outermost rows and columns have no
  // full neighbourhood and are not written here.
  for (int y = 1; y < batch.height() - 1; ++y)
    scaleSquares(squares + y * count, count, scaling, image.edges.row(y) + 1);
}

#if defined(__ARM_NEON)
// Sixteen floats move with one instruction.
float32x4x4_t loadBlock(const void *row, int64_t x) {
  // x counts floats, not bytes, even when the row is passed as a byte pointer.
  return vld1q_f32_x4(static_cast<const float *>(row) + x);
}
#endif

void grayRow(const uint8_t *red, const uint8_t *green, const uint8_t *blue, int64_t count, float *out) {
  int64_t x = 0;
#if defined(__ARM_NEON)
  x = coverWithBlocks<16>(count, [=](int64_t at) {
    const float32x4x4_t r = loadBlock(red, at), g = loadBlock(green, at), b = loadBlock(blue, at);
    const auto gray = [&](int i) { return kRedWeight * r.val[i] + kGreenWeight * g.val[i] + kBlueWeight * b.val[i]; };
    for (int i = 0; i < 4; ++i) vst1q_f32(out + at + 4 * i, gray(i));
  });
#endif
  for (; x < count; ++x) {
    // The planes are addressed in bytes, so the column is multiplied by the size of a float here,
    // while out is indexed in floats.
    const int64_t at = x * sizeof(float);
    out[x] = grayOf(yra::load<float>(red + at), yra::load<float>(green + at), yra::load<float>(blue + at));
  }
}

// NaN stays out of the range.
void magnitudeRow(const float *above, const float *row, const float *below, int64_t count, float *out, Range &range) {
  int64_t x = 0;
#if defined(__ARM_NEON)
  float32x4_t min = vdupq_n_f32(range.min), max = vdupq_n_f32(range.max);
  x = coverWithBlocks<16>(count, [&](int64_t at) {
    // As with the bytes, output x describes pixel x + 1: the rows above and below are read one
    // column in, the middle row at both sides of it.
    const float32x4x4_t up = loadBlock(above + 1, at), down = loadBlock(below + 1, at);
    const float32x4x4_t left = loadBlock(row, at), right = loadBlock(row + 2, at);
    for (int i = 0; i < 4; ++i) {
      const float32x4_t gy = up.val[i] - down.val[i], gx = left.val[i] - right.val[i];
      const float32x4_t magnitude = vsqrtq_f32(gy * gy + gx * gx);
      // These forms return the number when the other operand is NaN, so a NaN magnitude is stored
      // in out but does not reach the accumulators.
      min = vminnmq_f32(min, magnitude);
      max = vmaxnmq_f32(max, magnitude);
      vst1q_f32(out + at + 4 * i, magnitude);
    }
  });
  range = {vminvq_f32(min), vmaxvq_f32(max)};
#endif
  for (; x < count; ++x) {
    out[x] = magnitudeAt(above + x, row + x, below + x);
    // The order of the arguments matters: a comparison with NaN is false, and std::min and
    // std::max then return their first argument, the old bound.
    range = {std::min(range.min, out[x]), std::max(range.max, out[x])};
  }
}

void scaleMagnitudes(const float *magnitudes, int64_t count, Scaling scaling, uint8_t *out) {
  int64_t x = 0;
#if defined(__ARM_NEON)
  const float32x4_t low = vdupq_n_f32(scaling.low), high = vdupq_n_f32(scaling.high);
  x = coverWithBlocks<16>(count, [=](int64_t at) {
    const float32x4x4_t block = loadBlock(magnitudes, at);
    for (int i = 0; i < 4; ++i) {
      const float32x4_t value = (block.val[i] - scaling.offset) * scaling.scale;
      // The maximum comes first and prefers a number to NaN, so a NaN pixel is written as
      // scaling.low.
      yra::store(out + (at + 4 * i) * sizeof(float), vminq_f32(vmaxnmq_f32(value, low), high));
    }
  });
#endif
  for (; x < count; ++x) yra::store(out + x * sizeof(float), scaling.apply<float>(magnitudes[x]));
}

// Gray rows are needed only three at a time, so they live in a ring. The magnitudes of the whole
// image are kept, since none can be scaled before the range is complete.
void findFloatEdges(const Batch &batch, const Image &image, float *grayRing, float *magnitudes) {
  const int64_t width = batch.width(), count = width - 2;
  float *gray[] = {grayRing, grayRing + width, grayRing + 2 * width};
  Range range;
  for (int y = 0; y < batch.height(); ++y) {
    grayRow(image.red.row(y), image.green.row(y), image.blue.row(y), width, gray[2]);
    // From y = 2 on, gray holds rows y - 2, y - 1 and y, which gives the magnitudes of the middle
    // row, y - 1.
    if (y >= 2) magnitudeRow(gray[0], gray[1], gray[2], count, magnitudes + (y - 1) * count, range);
    // The two swaps turn the order a, b, c into b, c, a, so the oldest row becomes gray[2] and is
    // overwritten by the next one.
    std::swap(gray[0], gray[1]);
    std::swap(gray[1], gray[2]);
  }
  const Scaling scaling = batch.scalingFor(range);
  for (int y = 1; y < batch.height() - 1; ++y) {
    // Edge rows are addressed in bytes, so skipping the first column takes sizeof(float).
    scaleMagnitudes(magnitudes + y * count, count, scaling, image.edges.row(y) + sizeof(float));
  }
}

}  // namespace

int AlgUtilsACCUnit_ARM::PlateGrayEdge(kepo_matrix_t src, kepo_matrix_t dst,
                                       zqyra_alg_utils_plate_gray_edge_param_tag *ctrl) {
  if (ctrl->src_cs == KEPO_YRA_COLORSPACE_RGB || ctrl->src_cs == KEPO_YRA_COLORSPACE_ARGB) return -1;
  Batch batch;
  if (!batch.open(src, dst, *ctrl) || !batch.hasDenseRows()) return -1;
  // With width held in 64 bits, the product is computed in 64 bits too.
  const uint64_t width = batch.width(), area = width * batch.height();
  if (batch.holdsFloats()) {
    float *grayRing, *magnitudes;
    if (!takeScratch(*this, yra::span(grayRing, 3 * width), yra::span(magnitudes, area))) return -1;
    // All images of the batch share the same scratch memory, one after the other; each call fills
    // what it later reads.
    batch.forEachImage([&](const Image &image) { findFloatEdges(batch, image, grayRing, magnitudes); });
  } else {
    uint32_t *const squares = scratch<uint32_t>(area);
    if (!squares) return -1;
    batch.forEachImage([&](const Image &image) { findByteEdges(batch, image, squares); });
  }
  return 0;
}
