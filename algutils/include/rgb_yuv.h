// The matrices between RGB and YUV, once for the whole library.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

#include "algutils/include/numbers.h"

namespace yra {

// The first index of both tables.
enum CscSet : int { kNoCscSet = -1, kBt601 = 0, kFullRange = 1, kBt709 = 2 };

// Of a csc_mode.
constexpr CscSet cscSet(uint32_t mode) {
  return mode < 2 ? kBt601 : mode == 2 ? kFullRange : mode == 3 ? kBt709 : kNoCscSet;
}

// The csc_mode that the variable IMAGE_DECODE_CSC_MODE names at this moment: BT601, JPEG or BT709.
uint32_t cscModeFromEnvironment(uint32_t otherwise);

// Rows R, G, B: factors of Y, U, V less their offsets (Y has one of 16 in BT.601 only, U and V of 128), then a summand.
inline constexpr float yuv2rgb_coef[3][3][4] = {
    {{1.1639996f, 0, 1.5959997f, 0.5f},
     {1.1639996f, -0.3909998f, -0.8129997f, 0.5f},
     {1.1639996f, 2.0179996f, 0, 0.5f}},
    {{1, 0, 1.402f, 0}, {1, -0.344136f, -0.714136f, 0}, {1, 1.772f, 0, 0}},
    {{1, 0, 1.5748f, 0.5f}, {1, -0.187324f, -0.468124f, 0.5f}, {1, 1.8556f, 0, 0.5f}},
};

// Rows Y, U, V: factors of R, G, B, then a summand.
inline constexpr float rgb2yuv_coef[3][3][4] = {
    {{0.25699997f, 0.5039997f, 0.09799957f, 16.5f},
     {-0.14799881f, -0.2909994f, 0.4389992f, 128.5f},
     {0.4389992f, -0.36799908f, -0.07099914f, 128.5f}},
    {{0.299f, 0.587f, 0.114f, 0}, {-0.168736f, -0.331264f, 0.5f, 128}, {0.5f, -0.418688f, -0.081312f, 128}},
    {{0.2126f, 0.7152f, 0.0722f, 0.5f}, {-0.114572f, -0.385428f, 0.5f, 128.5f}, {0.5f, -0.45415f, -0.0458471f, 128.5f}},
};

constexpr float lumaOffset(CscSet set) {
  return set == kBt601 ? 16 : 0;
}
constexpr float kChromaOffset = 128;

// Y, U and V without their offsets. Red has no part of U, blue none of V.
inline float redOf(const float (&matrix)[3][4], float y, float /*u*/, float v) {
  return std::fma(matrix[0][2], v, matrix[0][0] * y) + matrix[0][3];
}
inline float greenOf(const float (&matrix)[3][4], float y, float u, float v) {
  return std::fma(matrix[1][2], v, std::fma(matrix[1][0], y, u * matrix[1][1])) + matrix[1][3];
}
inline float blueOf(const float (&matrix)[3][4], float y, float u, float /*v*/) {
  return std::fma(matrix[2][0], y, u * matrix[2][1]) + matrix[2][3];
}

// Y, U or V by the matrix's row.
inline float yuvChannel(const float (&row)[4], float r, float g, float b) {
  return std::fma(row[2], b, std::fma(row[0], r, g * row[1])) + row[3];
}

// What the functions above give, as a sample: its fraction is dropped, not rounded.
inline uint8_t sampleOf(float channel) {
  return saturate<uint8_t>(static_cast<int32_t>(channel));
}

using Samples = std::array<uint8_t, 3>;

// R, G, B.
inline Samples yuv2rgb_pixel(CscSet set, uint8_t y, uint8_t u, uint8_t v) {
  const float(&matrix)[3][4] = yuv2rgb_coef[set];
  const float luma = y - lumaOffset(set), blue = u - kChromaOffset, red = v - kChromaOffset;
  return {sampleOf(redOf(matrix, luma, blue, red)), sampleOf(greenOf(matrix, luma, blue, red)),
          sampleOf(blueOf(matrix, luma, blue, red))};
}

inline uint8_t rgb2y_pixel(CscSet set, uint8_t r, uint8_t g, uint8_t b) {
  return sampleOf(yuvChannel(rgb2yuv_coef[set][0], r, g, b));
}

// Y, U, V.
inline Samples rgb2yuv_pixel(CscSet set, uint8_t r, uint8_t g, uint8_t b) {
  return {rgb2y_pixel(set, r, g, b), sampleOf(yuvChannel(rgb2yuv_coef[set][1], r, g, b)),
          sampleOf(yuvChannel(rgb2yuv_coef[set][2], r, g, b))};
}

}  // namespace yra
