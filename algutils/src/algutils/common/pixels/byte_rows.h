// Rows of YUV samples between the planar, semi-planar and packed layouts. Sources and destinations do not overlap.
#pragma once

#include <cstddef>
#include <cstdint>

namespace yra::pixels {

constexpr uint8_t kNeutralChroma = 128;

void interleave(const uint8_t *even, const uint8_t *odd, uint8_t *dst, ptrdiff_t pairs);
void deinterleave(const uint8_t *src, uint8_t *even, uint8_t *odd, ptrdiff_t pairs);
// The first byte of every pair.
void takeEven(const uint8_t *src, uint8_t *dst, ptrdiff_t pairs);
void swapPairs(const uint8_t *src, uint8_t *dst, ptrdiff_t pairs);

// Every sample twice.
inline void repeatSamples(const uint8_t *src, uint8_t *dst, ptrdiff_t count) {
  interleave(src, src, dst, count);
}

// Pairs of pixels: two samples of Y, and one each of U and V.
void packYuyv(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, ptrdiff_t pairs);
void packUyvy(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, ptrdiff_t pairs);
void unpackYuyv(const uint8_t *src, uint8_t *y, uint8_t *u, uint8_t *v, ptrdiff_t pairs);

// Steps are in bytes and may be negative. A plane may be copied onto itself.
void copyRows(const uint8_t *src, ptrdiff_t srcStep, uint8_t *dst, ptrdiff_t dstStep, size_t bytes, int rows);

}  // namespace yra::pixels
