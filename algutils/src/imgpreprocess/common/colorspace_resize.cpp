// Conversions that resize in the same pass: a source row is converted when the first destination row needs it.
#define ALG_LOG_TAG "vorpane"
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/src/imgpreprocess/common/color_steps.h"
#include "algutils/src/imgpreprocess/common/work_array.h"

namespace {

using yra::WorkArray;

// Between two source positions; the part of the second.
struct Position {
  uint32_t first, second;
  float part;
};

// Pixel centres are matched: i + 0.5 is scaled and moved back by 0.5. With scale 2, i = 0 lands at
// 0.5, so positions 0 and 1 count half each. Beyond the source the edge is repeated: 8 from 4
// gives -0.25 for i = 0, hence {0, 0, 0}, and 3.25 for i = 7, hence {3, 3, 0}. srcSize must not be
// 0, or srcSize - 1 would wrap around.
Position positionOf(uint32_t i, float scale, uint32_t srcSize) {
  const float at = std::fma(scale, i + 0.5f, -0.5f);
  const float first = std::floor(at);
  if (first < 0) return {0, 0, 0};
  const auto index = static_cast<uint32_t>(first);
  if (index + 1 >= srcSize) return {srcSize - 1, srcSize - 1, 0};
  return {index, index + 1, at - first};
}

// A pixel is a word with a byte for each channel.
struct Neighbours {
  uint32_t topLeft, topRight, bottomLeft, bottomRight;
};

// Blends along the columns first, then between the two results. For 10 and 20 above 30 and 42,
// with both weights 0.5, that is 15 and 36, then 25.5; the added 0.5 makes the cast round it to
// 26.
inline uint8_t bilinear_blend_rgb(float topLeft, float topRight, float bottomLeft, float bottomRight, float column,
                                  float row) {
  const float top = std::fma(topLeft, 1 - column, topRight * column);
  const float bottom = std::fma(bottomLeft, 1 - column, bottomRight * column);
  return static_cast<int>(std::fma(top, 1 - row, row * bottom) + 0.5f);
}

void blendPixels(const Neighbours *__restrict around, const float *__restrict column, float row,
                 uint32_t *__restrict out, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) {
    const Neighbours n = around[i];
    uint32_t pixel = 0;
#pragma GCC unroll 3
    // Stops before bit 24, so the fourth byte of a result is 0 whatever the source words hold
    // there.
    for (int shift = 0; shift < 24; shift += 8) {
      const auto sample = [=](uint32_t word) { return static_cast<float>(static_cast<int>(word >> shift & 255)); };
      pixel |= bilinear_blend_rgb(sample(n.topLeft), sample(n.topRight), sample(n.bottomLeft), sample(n.bottomRight),
                                  column[i], row)
               << shift;
    }
    out[i] = pixel;
  }
}

struct Work {
  WorkArray<Position> columns;
  WorkArray<float> parts;
  WorkArray<uint32_t> rows[2], out;
  WorkArray<Neighbours> around;
};
// The buffers outlive a call and belong to one thread, so calls on different threads do not
// disturb each other. The next call on the same thread overwrites them.
thread_local Work work;

void blendRow(const uint32_t *top, const uint32_t *bottom, float row, uint32_t width, uint32_t *out) {
  // Counts on get handing back the memory that prepare filled, so width must be the one given to
  // prepare.
  const Position *const columns = work.columns.get(width);
  Neighbours *const around = work.around.get(width);
  for (uint32_t x = 0; x < width; ++x) {
    const uint32_t left = columns[x].first, right = columns[x].second;
    around[x] = {top[left], top[right], bottom[left], bottom[right]};
  }
  blendPixels(around, work.parts.get(width), row, out, width);
}

// The source rows on which a destination row stands, as words of R, G and B. Neighbours have different slots.
template <uint32_t kFrom>
class ConvertedRows {
 public:
  ConvertedRows(const uint8_t *const src[3], const uint32_t strides[3], uint32_t width, yra::CscSet set)
      : src_(src), strides_(strides), width_(width), step_(set) {}

  const uint32_t *operator()(uint32_t y) {
    // Parity picks the slot, so rows y and y + 1 can be held together and both pointers stay good
    // for blendRow. Enlarging 2 rows to 4 asks for the pairs 0-0, 0-1, 0-1 and 1-1, yet converts
    // just two rows.
    const int slot = y % 2;
    uint32_t *const row = work.rows[slot].get(width_);
    if (held_[slot] != y) {
      const yra::SourceRow from = yra::rowAt<kFrom>(src_, strides_, y);
      const yra::TargetRow to{{reinterpret_cast<uint8_t *>(row)}};
      yra::convertRow<kFrom, ZQYRA_COLORSPACE_RGBA, yra::Write::withLeftChroma>(from, to, width_, step_);
      held_[slot] = y;
    }
    return row;
  }

 private:
  const uint8_t *const *src_;
  const uint32_t *strides_;
  uint32_t width_;
  yra::ToRgb step_;
  // No uint32_t row equals -1 in 64 bits, so a new object converts its rows afresh, even if the
  // thread's buffers still hold those of an earlier picture.
  int64_t held_[2] = {-1, -1};
};

// Sizes the buffers and works out the columns once, as they are the same for all rows. A false
// result comes before any destination byte is written; after a true one the later get calls go
// unchecked.
bool prepare(uint32_t srcWidth, uint32_t dstWidth) {
  if (!work.rows[0].get(srcWidth) || !work.rows[1].get(srcWidth) || !work.around.get(dstWidth)) return false;
  Position *const columns = work.columns.get(dstWidth);
  float *const parts = work.parts.get(dstWidth);
  if (!columns || !parts || !work.out.get(dstWidth)) return false;
  const float scale = static_cast<float>(srcWidth) / static_cast<float>(dstWidth);
  for (uint32_t x = 0; x < dstWidth; ++x) {
    columns[x] = positionOf(x, scale, srcWidth);
    parts[x] = columns[x].part;
  }
  return true;
}

template <uint32_t kFrom, uint32_t kTo>
int convertAndResize(const uint8_t *const src[3], const uint32_t srcStrides[3], uint8_t *const dst[3],
                     const uint32_t dstStrides[3], uint32_t srcWidth, uint32_t srcHeight, uint32_t dstWidth,
                     uint32_t dstHeight, const zqyra_image_resize_param_tag *param) {
  const yra::CscSet set = yra::cscSet(param->csc_mode);
  if (set == yra::kNoCscSet) {
    const yra::Where family{kFrom == ZQYRA_COLORSPACE_I420 ? "yuv2rgb" : "yuvsp2rgb", __LINE__};
    ALG_LOG_ERR_AT(family, "not support csc mode: %d\n", param->csc_mode);
  }
  if (srcWidth == 0 || srcHeight == 0 || !prepare(srcWidth, dstWidth)) return -1;
  uint32_t *const out = work.out.get(dstWidth);
  std::fill_n(out, dstWidth, 0);  // what a mode without a matrix gives
  // Without a matrix set, kBt601 merely fills the parameter: the loop then asks for no source row,
  // writes zero pixels, and the call still returns 0.
  ConvertedRows<kFrom> rows(src, srcStrides, srcWidth, set == yra::kNoCscSet ? yra::kBt601 : set);
  const float scale = static_cast<float>(srcHeight) / static_cast<float>(dstHeight);
  for (uint32_t y = 0; y < dstHeight; ++y) {
    if (set != yra::kNoCscSet) {
      const Position at = positionOf(y, scale, srcHeight);
      blendRow(rows(at.first), rows(at.second), at.part, dstWidth, out);
    }
    const yra::SourceRow pixels{{reinterpret_cast<const uint8_t *>(out)}};
    yra::convertRow<ZQYRA_COLORSPACE_RGBA, kTo, yra::Write::withLeftChroma>(pixels, yra::rowAt<kTo>(dst, dstStrides, y),
                                                                            dstWidth, yra::Keep());
  }
  return 0;
}

constexpr uint32_t RGB24 = ZQYRA_COLORSPACE_RGB24, BGR24 = ZQYRA_COLORSPACE_BGR24, RGB24P = ZQYRA_COLORSPACE_RGB24P,
                   NV12 = ZQYRA_COLORSPACE_NV12, NV21 = ZQYRA_COLORSPACE_NV21, I420 = ZQYRA_COLORSPACE_I420;

constexpr struct {
  uint32_t from, to;
  cvt_cs_resize_func convert;
} cvt_cs_resize_table[] = {
    {NV21, RGB24, convertAndResize<NV21, RGB24>},   {NV21, BGR24, convertAndResize<NV21, BGR24>},
    {NV21, RGB24P, convertAndResize<NV21, RGB24P>}, {NV12, RGB24, convertAndResize<NV12, RGB24>},
    {NV12, BGR24, convertAndResize<NV12, BGR24>},   {NV12, RGB24P, convertAndResize<NV12, RGB24P>},
    {I420, RGB24, convertAndResize<I420, RGB24>},   {I420, BGR24, convertAndResize<I420, BGR24>},
};

}  // namespace

// Pairs outside the table are logged and give null, so test the result before calling it. I420 to
// RGB24P is such a pair, though NV12 and NV21 have it.
cvt_cs_resize_func find_cvt_cs_resize_func(uint32_t src_color_space, uint32_t dst_color_space) {
  for (const auto &row : cvt_cs_resize_table) {
    if (row.from == src_color_space && row.to == dst_color_space) return row.convert;
  }
  ALG_LOG_ERR("Not support convert color %d -> %d\n", src_color_space, dst_color_space);
  return nullptr;
}
