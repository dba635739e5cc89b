// The matrices between RGB and YUV, once for the whole library.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

namespace yra {

// The first index of both tables.
enum CscSet : int { kNoCscSet = -1, kBt601 = 0, kFullRange = 1, kBt709 = 2 };

// Of a csc_mode.
constexpr CscSet cscSet(uint32_t mode) {
  return mode < 2 ? kBt601 : mode == 2 ? kFullRange : mode == 3 ? kBt709 : kNoCscSet;
}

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

using Samples = std::array<uint8_t, 3>;

// 0 unless above it, 255 from there on, else without the fraction.
inline uint8_t sampleOf(float value) {
  return value > 0 ? value < 255 ? static_cast<uint8_t>(value) : 255 : 0;
}

// Y less its offset, U and V less theirs.
inline float rgbChannel(const float (&row)[4], float y, float u, float v) {
  return std::fma(row[2], v, std::fma(row[0], y, u * row[1])) + row[3];
}

inline float yuvChannel(const float (&row)[4], float r, float g, float b) {
  return std::fma(row[2], b, std::fma(row[0], r, g * row[1])) + row[3];
}

constexpr float lumaOffset(CscSet set) {
  return set == kBt601 ? 16 : 0;
}
constexpr float kChromaOffset = 128;

// R, G, B.
inline Samples yuv2rgb_pixel(CscSet set, uint8_t y, uint8_t u, uint8_t v) {
  Samples rgb;
  for (int c = 0; c < 3; ++c) {
    rgb[c] = sampleOf(rgbChannel(yuv2rgb_coef[set][c], y - lumaOffset(set), u - kChromaOffset, v - kChromaOffset));
  }
  return rgb;
}

inline uint8_t rgb2y_pixel(CscSet set, uint8_t r, uint8_t g, uint8_t b) {
  return sampleOf(yuvChannel(rgb2yuv_coef[set][0], r, g, b));
}

// Y, U, V.
inline Samples rgb2yuv_pixel(CscSet set, uint8_t r, uint8_t g, uint8_t b) {
  Samples yuv;
  for (int c = 0; c < 3; ++c) yuv[c] = sampleOf(yuvChannel(rgb2yuv_coef[set][c], r, g, b));
  return yuv;
}

}  // namespace yra
