// RGB to YUV in integers, with weights of 8 fraction bits.
#pragma once

#include "algutils/src/algutils/common/pixels/packed_rgb.h"

namespace yra::pixels {

struct IntegerMatrix {
  int16_t y[3], u[3], v[3];  // weights of R, G and B
  int lumaOffset;
  bool rounds;  // else fractions are dropped
};

// BT.601 in the limited range, and in the full range of JPEG.
inline constexpr IntegerMatrix kLimitedRange{{66, 129, 25}, {-38, -74, 112}, {112, -94, -18}, 16, true};
inline constexpr IntegerMatrix kJpegRange{{77, 150, 29}, {-43, -85, 128}, {128, -107, -21}, 0, true};

constexpr IntegerMatrix truncating(IntegerMatrix matrix) {
  matrix.rounds = false;
  return matrix;
}

template <const IntegerMatrix &kMatrix>
[[gnu::noinline]] void lumaRow(const Channels rgb, uint8_t *__restrict y, ptrdiff_t count) {
  constexpr int kSummand = (kMatrix.lumaOffset << 8) + (kMatrix.rounds ? 128 : 0);
  for (ptrdiff_t i = 0; i < count; ++i) {
    const uint16_t sum =
        kMatrix.y[0] * rgb.row[0][i] + kMatrix.y[1] * rgb.row[1][i] + kMatrix.y[2] * rgb.row[2][i] + kSummand;
    y[i] = sum >> 8;
  }
}

// The sum of block i of a row, or of two rows, whose blocks are kCols samples wide.
template <int kCols, int kRows>
int16_t blockSum(const uint8_t *upper, const uint8_t *lower, ptrdiff_t i) {
  const auto across = [i](const uint8_t *row) -> uint16_t {
    if constexpr (kCols == 1) return row[i];
    const uint16_t both = load<uint16_t>(row + 2 * i);
    return (both & 255) + (both >> 8);
  };
  return kRows == 1 ? across(upper) : across(upper) + across(lower);
}

// U and V of the mean colour of each block, rounded once.
template <const IntegerMatrix &kMatrix, int kCols, int kRows>
[[gnu::noinline]] void chromaRow(const Channels upper, const Channels lower, uint8_t *__restrict u,
                                 uint8_t *__restrict v, ptrdiff_t blocks) {
  constexpr int kShift = 8 + kCols / 2 + kRows / 2;
  constexpr int kSummand = (128 << kShift) + (kMatrix.rounds ? 1 << (kShift - 1) : 0);
  for (ptrdiff_t i = 0; i < blocks; ++i) {
    const int16_t r = blockSum<kCols, kRows>(upper.row[0], lower.row[0], i);
    const int16_t g = blockSum<kCols, kRows>(upper.row[1], lower.row[1], i);
    const int16_t b = blockSum<kCols, kRows>(upper.row[2], lower.row[2], i);
    // In the full range pure blue and pure red reach 256.
    const auto sample = [&](const int16_t(&weights)[3]) -> uint8_t {
      return std::min<int16_t>((weights[0] * r + weights[1] * g + weights[2] * b + kSummand) >> kShift, 255);
    };
    u[i] = sample(kMatrix.u);
    v[i] = sample(kMatrix.v);
  }
}

}  // namespace yra::pixels
