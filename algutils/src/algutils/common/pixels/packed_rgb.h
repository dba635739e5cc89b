// Pixels of the packed RGB family, and the loops that move a row of them to another format or to and from planes.
//
// A format is a type with kBytes, read and write. Converters work on strips of a row that are small enough for the
// first-level cache, with one simple loop for each step. So every loop vectorises, and there are as many loops as
// formats, not as pairs of formats.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algutils/include/numbers.h"

namespace yra::pixels {

static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "16-bit pixels are little-endian words");

constexpr int kStrip = 1024;  // pixels

// Calls work(x, count) for the strips of a row.
template <class Work>
void forEachStrip(int width, const Work &work) {
  for (int x = 0; x < width; x += kStrip) work(x, std::min(kStrip, width - x));
}

// Rows of R, G, B or of Y, U, V.
struct Channels {
  const uint8_t *row[3];
};

struct Strip {
  alignas(64) uint8_t row[3][kStrip];

  Channels channels() const { return {{row[0], row[1], row[2]}}; }
};

struct Rgba {
  uint8_t r, g, b, a;
};

// The places of the channels among the bytes. Without alpha a pixel reads as opaque.
template <int kR, int kG, int kB, int kA = -1>
struct BytePixel {
  static constexpr int kBytes = kA < 0 ? 3 : 4;

  static Rgba read(const uint8_t *p) { return {p[kR], p[kG], p[kB], kA < 0 ? uint8_t{255} : p[kA]}; }
  static void write(uint8_t *p, Rgba pixel) {
    p[kR] = pixel.r;
    p[kG] = pixel.g;
    p[kB] = pixel.b;
    if constexpr (kA >= 0) p[kA] = pixel.a;
  }
};

using Rgb = BytePixel<0, 1, 2>;
using Bgr = BytePixel<2, 1, 0>;
using Argb = BytePixel<1, 2, 3, 0>;
using Rgba8 = BytePixel<0, 1, 2, 3>;
using Abgr = BytePixel<3, 2, 1, 0>;
using Bgra = BytePixel<2, 1, 0, 3>;

// A 16-bit word with blue in its lowest 5 bits, then green, then 5 bits of red. Writing drops the low bits of a
// channel. Reading shifts a field to the top of a byte and repeats so many of its top bits in the lowest places.
template <int kGreenBits, int kFillR = 0, int kFillG = 0, int kFillB = 0>
struct WordPixel {
  static constexpr int kBytes = 2;

  static Rgba read(const uint8_t *p) {
    const uint16_t word = load<uint16_t>(p);
    return {widen<5, kFillR>(word >> (5 + kGreenBits)), widen<kGreenBits, kFillG>(word >> 5), widen<5, kFillB>(word),
            255};
  }
  static uint16_t word(Rgba pixel) {
    return pixel.r >> 3 << (5 + kGreenBits) | pixel.g >> (8 - kGreenBits) << 5 | pixel.b >> 3;
  }
  static void write(uint8_t *p, Rgba pixel) { store(p, word(pixel)); }

 private:
  template <int kBits, int kFill>
  static uint8_t widen(uint16_t bits) {
    const uint16_t field = bits & ((1 << kBits) - 1);
    return field << (8 - kBits) | field >> (kBits - kFill);
  }
};

// The format with red where blue should be, and blue where red should be.
template <class Format>
struct Exchanged : Format {
  static Rgba read(const uint8_t *p) { return exchange(Format::read(p)); }
  static void write(uint8_t *p, Rgba pixel) { Format::write(p, exchange(pixel)); }

 private:
  static Rgba exchange(Rgba pixel) { return {pixel.b, pixel.g, pixel.r, pixel.a}; }
};

// The format written with an alpha of 0.
template <class Format>
struct ZeroAlpha : Format {
  static void write(uint8_t *p, Rgba pixel) { Format::write(p, {pixel.r, pixel.g, pixel.b, 0}); }
};

template <class From, class To>
[[gnu::noinline]] void repack(const uint8_t *__restrict src, uint8_t *__restrict dst, ptrdiff_t count) {
  for (ptrdiff_t i = 0; i < count; ++i) To::write(dst + i * To::kBytes, From::read(src + i * From::kBytes));
}

template <class Format>
[[gnu::noinline]] void unpack(const uint8_t *__restrict src, Strip &__restrict rgb, ptrdiff_t count) {
  for (ptrdiff_t i = 0; i < count; ++i) {
    const Rgba pixel = Format::read(src + i * Format::kBytes);
    rgb.row[0][i] = pixel.r;
    rgb.row[1][i] = pixel.g;
    rgb.row[2][i] = pixel.b;
  }
}

template <class Format>
[[gnu::noinline]] void pack(const Strip &__restrict rgb, uint8_t *__restrict dst, ptrdiff_t count) {
  for (ptrdiff_t i = 0; i < count; ++i) {
    Format::write(dst + i * Format::kBytes, {rgb.row[0][i], rgb.row[1][i], rgb.row[2][i], 255});
  }
}

}  // namespace yra::pixels
