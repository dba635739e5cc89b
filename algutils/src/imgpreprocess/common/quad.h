// Pixels of every colour space, read and written four at a time.
//
// Four pixels fill whole words of every plane, whatever their colour space. So a loop over quads handles words only,
// and the compiler turns it into vector code in which each lane holds a quad. Where a sample stands follows from the
// table of colour spaces.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

#include "algutils/include/colorspace.h"

namespace yra {

static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "the first byte of a word is its lowest");

// Samples of 0 to 255, of the channels R, G, B or Y, U, V.
struct Quad {
  uint32_t channel[3][4];
};

template <class Byte>
struct RowOf {
  Byte *plane[3];
};
using SourceRow = RowOf<const uint8_t>;
using TargetRow = RowOf<uint8_t>;

// Row y of a picture. Unless told otherwise, the first stride holds for all planes of RGB.
template <uint32_t kSpace, class Byte>
RowOf<Byte> rowAt(Byte *const planes[3], const uint32_t strides[3], int64_t y, bool eachStride = false) {
  constexpr const PlaneLayout &layout = planeLayout(kSpace);
  eachStride |= sampleOrder(kSpace)[0] == 'Y';
  RowOf<Byte> row{};
  for (int k = 0; k < layout.planes; ++k) {
    row.plane[k] = planes[k] + y / layout.plane[k].rowDivisor * strides[eachStride ? k : 0];
  }
  return row;
}

// What is written of pixels: all, where the left or the right one of a pair with common chroma gives it, or only Y.
enum class Write { withLeftChroma, withRightChroma, luma };

namespace quad {

constexpr int kPixels = 4;

constexpr bool isYuv(uint32_t space) {
  return sampleOrder(space)[0] == 'Y';
}

// Bytes of a number of pixels in a plane; the last of an odd number has its own chroma.
constexpr int bytesOf(uint32_t space, int plane, int pixels) {
  const PlaneShape &shape = planeLayout(space).plane[plane];
  return (pixels + shape.colDivisor - 1) / shape.colDivisor * shape.channels;
}

struct Content {
  int channel;  // -1: none
  int pixel;    // the left one of a pair
};

constexpr Content contentOf(uint32_t space, int plane, int byte) {
  const PlaneLayout &layout = planeLayout(space);
  const PlaneShape &shape = layout.plane[plane];
  const bool yuyv = space == ZQYRA_COLORSPACE_YUYV;
  const char *samples = sampleOrder(space);
  for (int k = 0; k < plane; ++k) samples += layout.plane[k].channels;
  const char sample = samples[byte % (yuyv ? 4 : shape.channels)];
  switch (sample) {
    case 'R':
    case 'Y':
      return {0, byte / shape.channels};
    case 'G':
    case 'B':
      return {sample == 'G' ? 1 : 2, byte / shape.channels};
    case 'U':
    case 'V':
      return {sample == 'U' ? 1 : 2, yuyv ? byte / 4 * 2 : byte / shape.channels * shape.colDivisor};
    default:
      return {-1, 0};
  }
}

constexpr bool sharesChroma(uint32_t space) {
  const PlaneLayout &layout = planeLayout(space);
  return space == ZQYRA_COLORSPACE_YUYV || (layout.planes > 1 && layout.plane[1].colDivisor == 2);
}

struct Place {
  int plane;  // -1: the colour space has no such channel
  int byte;
};

constexpr Place placeOf(uint32_t space, int channel, int pixel) {
  if (channel > 0 && sharesChroma(space)) pixel &= ~1;
  for (int plane = 0; plane < planeLayout(space).planes; ++plane) {
    for (int byte = 0; byte < bytesOf(space, plane, kPixels); ++byte) {
      const Content content = contentOf(space, plane, byte);
      if (content.channel == channel && content.pixel == pixel) return {plane, byte};
    }
  }
  return {-1, 0};
}

// Planes of half width have half a word.
template <int kBytes>
using Word = std::conditional_t<kBytes == 2, uint16_t, uint32_t>;

template <uint32_t kSpace, int kChannel, int kPixel>
inline uint32_t readSample(const SourceRow &row, int64_t index) {
  constexpr Place place = placeOf(kSpace, kChannel, kPixel);
  if constexpr (place.plane < 0) {
    return 0;
  } else {
    constexpr int bytes = bytesOf(kSpace, place.plane, kPixels);
    Word<bytes> word;
    memcpy(&word, row.plane[place.plane] + index * bytes + place.byte / 4 * 4, sizeof word);
    return word >> place.byte % 4 * 8 & 255;
  }
}

template <uint32_t kSpace, int... kSample>
inline Quad read(const SourceRow &row, int64_t index, std::integer_sequence<int, kSample...>) {
  return {{{readSample<kSpace, 0, kSample>(row, index)...},
           {readSample<kSpace, 1, kSample>(row, index)...},
           {readSample<kSpace, 2, kSample>(row, index)...}}};
}

template <uint32_t kSpace, Write kWrite, int kPlane, int kByte>
inline uint32_t byteFor(const Quad &quad) {
  constexpr Content content = contentOf(kSpace, kPlane, kByte);
  constexpr bool right = content.channel > 0 && sharesChroma(kSpace) && kWrite == Write::withRightChroma;
  if constexpr (content.channel < 0) {
    return 0;
  } else {
    return quad.channel[content.channel][content.pixel + right] << kByte % 4 * 8;
  }
}

template <uint32_t kSpace, Write kWrite, int kPlane, int kFirst = 0>
inline void writePlane(uint8_t *out, const Quad &quad) {
  constexpr int bytes = bytesOf(kSpace, kPlane, kPixels);
  Word<bytes> word = byteFor<kSpace, kWrite, kPlane, kFirst>(quad) | byteFor<kSpace, kWrite, kPlane, kFirst + 1>(quad);
  if constexpr (bytes > 2) {
    word |= byteFor<kSpace, kWrite, kPlane, kFirst + 2>(quad) | byteFor<kSpace, kWrite, kPlane, kFirst + 3>(quad);
  }
  // NOLINTNEXTLINE(clang-analyzer-core.NonNullParamChecker): a row has every plane of its space.
  memcpy(out + kFirst, &word, sizeof word);
  if constexpr (kFirst + 4 < bytes) writePlane<kSpace, kWrite, kPlane, kFirst + 4>(out, quad);
}

}  // namespace quad

template <uint32_t kSpace>
inline Quad readQuad(const SourceRow &row, int64_t index) {
  return quad::read<kSpace>(row, index, std::make_integer_sequence<int, quad::kPixels>());
}

template <uint32_t kSpace, Write kWrite>
inline void writeQuad(const TargetRow &row, int64_t index, const Quad &q) {
  constexpr int planes = kWrite == Write::luma ? 1 : planeLayout(kSpace).planes;
  quad::writePlane<kSpace, kWrite, 0>(row.plane[0] + index * quad::bytesOf(kSpace, 0, 4), q);
  if constexpr (planes > 1) quad::writePlane<kSpace, kWrite, 1>(row.plane[1] + index * quad::bytesOf(kSpace, 1, 4), q);
  if constexpr (planes > 2) quad::writePlane<kSpace, kWrite, 2>(row.plane[2] + index * quad::bytesOf(kSpace, 2, 4), q);
}

// The 1 to 3 pixels behind the last whole quad. Nothing past them is touched.
template <uint32_t kFrom, uint32_t kTo, Write kWrite, class Step>
void convertRest(const SourceRow &src, const TargetRow &dst, int64_t index, int pixels, const Step &step) {
  uint8_t in[3][16] = {}, out[3][16];
  for (int k = 0; k < planeLayout(kFrom).planes; ++k) {
    const uint8_t *const rest = src.plane[k] + index * quad::bytesOf(kFrom, k, 4);
    const int bytes = quad::bytesOf(kFrom, k, pixels);
    // NOLINTNEXTLINE(clang-analyzer-core.NonNullParamChecker): a row has every plane of its space.
    memcpy(in[k], rest, bytes);
    // An odd row of YUYV ends within a pair: its last pixel takes over V from the pair before.
    if (kFrom == ZQYRA_COLORSPACE_YUYV && pixels % 2) {
      in[k][bytes + 1] = pixels > 1 ? in[k][bytes - 3] : index > 0 ? rest[-1] : 128;
    }
  }
  Quad q = readQuad<kFrom>({{in[0], in[1], in[2]}}, 0);
  for (auto &channel : q.channel) std::fill(channel + pixels, channel + 4, channel[pixels - 1]);
  writeQuad<kTo, kWrite>({{out[0], out[1], out[2]}}, 0, step(q));
  for (int k = 0; k < (kWrite == Write::luma ? 1 : planeLayout(kTo).planes); ++k) {
    memcpy(dst.plane[k] + index * quad::bytesOf(kTo, k, 4), out[k], quad::bytesOf(kTo, k, pixels));
  }
}

// Flattened: in a file of many conversions the compiler stops inlining, and a loop with a call is not vectorised.
template <uint32_t kFrom, uint32_t kTo, Write kWrite, class Step>
[[gnu::flatten]] void convertQuads(const SourceRow &src, const TargetRow &dst, int quads, const Step &step) {
  // Local, so that no write to the pictures can change them.
  const SourceRow from = src;
  const TargetRow to = dst;
  const Step own = step;
#pragma GCC ivdep
  for (int i = 0; i < quads; ++i) writeQuad<kTo, kWrite>(to, i, own(readQuad<kFrom>(from, i)));
}

// step makes a quad of one colour space from a quad of the other.
template <uint32_t kFrom, uint32_t kTo, Write kWrite, class Step>
void convertRow(const SourceRow &src, const TargetRow &dst, int width, const Step &step) {
  convertQuads<kFrom, kTo, kWrite>(src, dst, width / 4, step);
  if (width % 4) convertRest<kFrom, kTo, kWrite>(src, dst, width / 4, width % 4, step);
}

}  // namespace yra
