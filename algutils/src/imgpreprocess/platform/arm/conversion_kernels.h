// Colour conversions in fixed point, for every pair of layouts. With NEON a row goes in steps of 16 pixels; its rest,
// and all of it on other processors, goes through the same formula in quads.
#pragma once

#include <algorithm>

#include "algutils/include/numbers.h"
#include "algutils/src/imgpreprocess/common/quad.h"

#if defined(__ARM_NEON)
#include <arm_neon.h>
#endif

namespace yra::neon {

// Sizes in pixels, strides in bytes. The planes of RGB share the first stride.
struct Pictures {
  const uint8_t *const *src;
  const uint32_t *srcStrides;
  uint8_t *const *dst;
  const uint32_t *dstStrides;
  int width, height;
};

using ConversionKernel = void (*)(const Pictures &);

// With 6 fraction bits; the factor of Y has 7, and its product is halved.
struct YuvFactors {
  int luma, lumaOffset;
  int redOfV, greenOfU, greenOfV, blueOfU;
};
inline constexpr YuvFactors kFromBt601{149, 1192, 102, 25, 52, 129}, kFromFullRange{128, 0, 90, 22, 46, 113};
inline constexpr YuvFactors kFromI420Planar{148, 1192, 102, 25, 52, 129};

// With 7 fraction bits, of R, G and B. U is blue less the others, V red less the others.
struct RgbFactors {
  uint8_t y[3], u[3], v[3];
  bool limitedRange;  // Y starts at 16, and its factors of green and blue are a half more
};
inline constexpr RgbFactors kToBt601{{33, 64, 12}, {19, 37, 56}, {56, 47, 9}, true};
inline constexpr RgbFactors kToFullRange{{38, 75, 15}, {22, 42, 64}, {64, 54, 10}, false};

constexpr int kStep = 16;

// The row from an even column on.
template <uint32_t kSpace, class Byte>
RowOf<Byte> fromColumn(RowOf<Byte> row, int x) {
  constexpr const PlaneLayout &layout = planeLayout(kSpace);
  for (int k = 0; k < layout.planes; ++k) row.plane[k] += x / layout.plane[k].colDivisor * layout.plane[k].channels;
  return row;
}

// Converts the columns from x up to the width; formula(a, b, c) turns the three samples of a pixel into the other
// three.
template <uint32_t kFrom, uint32_t kTo, Write kWrite, class Formula>
void convertFrom(int x, int width, const SourceRow &src, const TargetRow &dst, const Formula &formula) {
  if (x == width) return;
  convertRow<kFrom, kTo, kWrite>(fromColumn<kFrom>(src, x), fromColumn<kTo>(dst, x), width - x, [=](Quad quad) {
    for (int i = 0; i < quad::kPixels; ++i) formula(quad.channel[0][i], quad.channel[1][i], quad.channel[2][i]);
    return quad;
  });
}

#if defined(__ARM_NEON)
// Red, green and blue of 16 pixels.
using Colours = uint8x16x3_t;

template <uint32_t kSpace, int kChannel>
constexpr quad::Place kPlace = quad::placeOf(kSpace, kChannel, 0);
template <uint32_t kSpace>
constexpr int kPixelBytes = planeLayout(kSpace).plane[0].channels;

template <uint32_t kSpace>
inline Colours loadPacked(const SourceRow &row, int64_t x) {
  const auto pick = [](const auto &bytes) {
    return Colours{
        {bytes.val[kPlace<kSpace, 0>.byte], bytes.val[kPlace<kSpace, 1>.byte], bytes.val[kPlace<kSpace, 2>.byte]}};
  };
  if constexpr (kPixelBytes<kSpace> == 3) {
    return pick(vld3q_u8(row.plane[0] + 3 * x));
  } else {
    return pick(vld4q_u8(row.plane[0] + 4 * x));
  }
}

template <uint32_t kSpace>
inline void storeColours(const TargetRow &row, int64_t x, const Colours &colours) {
  constexpr quad::Place red = kPlace<kSpace, 0>, green = kPlace<kSpace, 1>, blue = kPlace<kSpace, 2>;
  if constexpr (kPixelBytes<kSpace> == 1) {
    vst1q_u8(row.plane[red.plane] + x, colours.val[0]);
    vst1q_u8(row.plane[green.plane] + x, colours.val[1]);
    vst1q_u8(row.plane[blue.plane] + x, colours.val[2]);
  } else if constexpr (kPixelBytes<kSpace> == 3) {
    vst3q_u8(row.plane[0] + 3 * x, Colours{{colours.val[red.byte], colours.val[1], colours.val[blue.byte]}});
  } else {
    static_assert(kSpace == ZQYRA_COLORSPACE_ARGB);
    vst4q_u8(row.plane[0] + 4 * x, uint8x16x4_t{{vdupq_n_u8(0), colours.val[0], colours.val[1], colours.val[2]}});
  }
}

// U and V of 16 pixels.
template <uint32_t kSpace>
inline uint8x8x2_t loadChroma(const SourceRow &row, int64_t x) {
  if constexpr (kSpace == ZQYRA_COLORSPACE_I420) {
    return {{vld1_u8(row.plane[1] + (x >> 1)), vld1_u8(row.plane[2] + (x >> 1))}};
  } else {
    const uint8x8x2_t pairs = vld2_u8(row.plane[1] + x);
    return {{pairs.val[kPlace<kSpace, 1>.byte], pairs.val[kPlace<kSpace, 2>.byte]}};
  }
}

// What chroma adds to red, green and blue, for each of 16 pixels. The offset of Y is in it.
template <const YuvFactors &k>
struct ChromaTerms {
  explicit ChromaTerms(uint8x8x2_t chroma) {
    const int16x8_t u = vreinterpretq_s16_u16(vsubl_u8(chroma.val[0], vdup_n_u8(128)));
    const int16x8_t v = vreinterpretq_s16_u16(vsubl_u8(chroma.val[1], vdup_n_u8(128)));
    const int16x8_t offset = vdupq_n_s16(-k.lumaOffset);
    const int16x8_t ofPairs[] = {vmlaq_n_s16(offset, v, k.redOfV),
                                 vmlsq_n_s16(vmlsq_n_s16(offset, u, k.greenOfU), v, k.greenOfV),
                                 vmlaq_n_s16(offset, u, k.blueOfU)};
    for (int c = 0; c < 3; ++c) terms[c] = vzipq_s16(ofPairs[c], ofPairs[c]);
  }

  // Only the sum for blue can saturate, and that is far above 255.
  Colours addLuma(uint8x16_t y) const {
    const uint8x16_t factor = vdupq_n_u8(k.luma);
    const int16x8_t low = vreinterpretq_s16_u16(vmull_u8(vget_low_u8(y), vget_low_u8(factor)) >> 1);
    const int16x8_t high = vreinterpretq_s16_u16(vmull_high_u8(y, factor) >> 1);
    const auto channel = [&](int c) {
      return vqshrun_high_n_s16(vqshrun_n_s16(vqaddq_s16(low, terms[c].val[0]), 6), vqaddq_s16(high, terms[c].val[1]),
                                6);
    };
    return {{channel(0), channel(1), channel(2)}};
  }

  int16x8x2_t terms[3];
};

template <const RgbFactors &k>
inline uint8x16_t lumaOf(const Colours &colours) {
  const auto eight = [](uint8x8_t r, uint8x8_t g, uint8x8_t b) {
    const uint16x8_t start = k.limitedRange ? vaddl_u8(g >> 1, b >> 1) + 2048 : vdupq_n_u16(0);
    return vshrn_n_u16(
        vmlal_u8(vmlal_u8(vmlal_u8(start, r, vdup_n_u8(k.y[0])), g, vdup_n_u8(k.y[1])), b, vdup_n_u8(k.y[2])), 7);
  };
  const auto &[r, g, b] = colours.val;
  return vcombine_u8(eight(vget_low_u8(r), vget_low_u8(g), vget_low_u8(b)),
                     eight(vget_high_u8(r), vget_high_u8(g), vget_high_u8(b)));
}

// Of the odd pixels, in the order of the colour space.
template <uint32_t kSpace, const RgbFactors &k>
inline uint8x8x2_t chromaOf(const Colours &colours) {
  const auto odd = [&](int c) { return vshrn_n_u16(vreinterpretq_u16_u8(colours.val[c]), 8); };
  const auto difference = [&](const uint8_t *factors, int plus) {
    const uint16x8_t sum = vmlal_u8(vdupq_n_u16(16384), odd(plus), vdup_n_u8(factors[plus]));
    return vshrn_n_u16(
        vmlsl_u8(vmlsl_u8(sum, odd(1), vdup_n_u8(factors[1])), odd(2 - plus), vdup_n_u8(factors[2 - plus])), 7);
  };
  const uint8x8_t u = difference(k.u, 2), v = difference(k.v, 0);
  return kPlace<kSpace, 1>.byte == 0 ? uint8x8x2_t{{u, v}} : uint8x8x2_t{{v, u}};
}
#endif

// An odd last row or column is left as it is.
template <uint32_t kFrom, uint32_t kTo, const YuvFactors &k>
void yuvToRgb(const Pictures &p) {
  const auto formula = [](uint32_t &yToRed, uint32_t &uToGreen, uint32_t &vToBlue) {
    const int luma = static_cast<int>(yToRed * k.luma / 2) - k.lumaOffset, u = uToGreen - 128, v = vToBlue - 128;
    const auto toByte = [](int sum) { return std::min(std::max(sum >> 6, 0), 255); };
    yToRed = toByte(luma + k.redOfV * v);
    uToGreen = toByte(luma - k.greenOfU * u - k.greenOfV * v);
    vToBlue = toByte(luma + k.blueOfU * u);
  };
  const int width = p.width & ~1;
  for (int y = 0; y + 1 < p.height; y += 2) {
    const SourceRow src[] = {rowAt<kFrom>(p.src, p.srcStrides, y), rowAt<kFrom>(p.src, p.srcStrides, y + 1)};
    const TargetRow dst[] = {rowAt<kTo>(p.dst, p.dstStrides, y), rowAt<kTo>(p.dst, p.dstStrides, y + 1)};
    int64_t x = 0;
#if defined(__ARM_NEON)
    for (const SourceRow upper = src[0], lower = src[1]; x + kStep <= width; x += kStep) {
      const ChromaTerms<k> chroma(loadChroma<kFrom>(upper, x));
      storeColours<kTo>(dst[0], x, chroma.addLuma(vld1q_u8(upper.plane[0] + x)));
      storeColours<kTo>(dst[1], x, chroma.addLuma(vld1q_u8(lower.plane[0] + x)));
    }
#endif
    for (int row = 0; row < 2; ++row)
      convertFrom<kFrom, kTo, Write::withLeftChroma>(x, width, src[row], dst[row], formula);
  }
}

// The chroma of a block is that of its last pixel.
template <uint32_t kFrom, uint32_t kTo, const RgbFactors &k, Write kWrite>
void rgbRowToNv(const SourceRow src, const TargetRow dst, int width) {
  int64_t x = 0;
#if defined(__ARM_NEON)
  for (; x + kStep <= width; x += kStep) {
    const Colours colours = loadPacked<kFrom>(src, x);
    vst1q_u8(dst.plane[0] + x, lumaOf<k>(colours));
    if (kWrite != Write::luma) vst2_u8(dst.plane[1] + x, chromaOf<kTo, k>(colours));
  }
#endif
  convertFrom<kFrom, kTo, kWrite>(x, width, src, dst, [](uint32_t &redToY, uint32_t &greenToU, uint32_t &blueToV) {
    const uint32_t r = redToY, g = greenToU, b = blueToV;
    redToY = (k.y[0] * r + k.y[1] * g + k.y[2] * b + (k.limitedRange ? g / 2 + b / 2 + 2048 : 0)) >> 7;
    greenToU = (16384 + k.u[2] * b - k.u[0] * r - k.u[1] * g) >> 7;
    blueToV = (16384 + k.v[0] * r - k.v[1] * g - k.v[2] * b) >> 7;
  });
}

template <uint32_t kFrom, uint32_t kTo, const RgbFactors &k>
void rgbToNv(const Pictures &p) {
  for (int y = 0; y < p.height; ++y) {
    const bool endsBlock = y % 2 == 1 || y == p.height - 1;
    (endsBlock ? rgbRowToNv<kFrom, kTo, k, Write::withRightChroma>
               : rgbRowToNv<kFrom, kTo, k, Write::luma>)(rowAt<kFrom>(p.src, p.srcStrides, y),
                                                         rowAt<kTo>(p.dst, p.dstStrides, y), p.width);
  }
}

template <uint32_t kFrom, uint32_t kTo>
void reorder(const Pictures &p) {
  const int width = p.width;
  for (int y = 0; y < p.height; ++y) {
    const SourceRow src = rowAt<kFrom>(p.src, p.srcStrides, y);
    const TargetRow dst = rowAt<kTo>(p.dst, p.dstStrides, y);
    int64_t x = 0;
#if defined(__ARM_NEON)
    for (; x + kStep <= width; x += kStep) storeColours<kTo>(dst, x, loadPacked<kFrom>(src, x));
#endif
    convertFrom<kFrom, kTo, Write::withLeftChroma>(x, width, src, dst, [](auto &...) {});
  }
}

}  // namespace yra::neon
