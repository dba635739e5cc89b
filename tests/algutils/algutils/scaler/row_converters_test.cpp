/*
 * Runs the row converters on small inputs whose output can be worked out by hand. The repack table
 * is walked entry by entry: name and lookup key are checked first, then the pixels are compared
 * with a model that moves one field at a time. The palette, packed YUV and doubling functions
 * write through a helper that prefills the output, so that bytes they leave alone can be seen as
 * well.
 */
#include "algutils/include/scaler/row_converters.h"

#include "tests/algutils/algutils/scaler/guarded_planes.h"

namespace {

using namespace yra::scaler;

// The bits of the first, middle and last field.
std::array<int, 3> fieldsOf(int bits) {
  // 15 bits split into 5, 5, 5 and 16 bits into 5, 6, 5. For 32 bits the top byte is not a field
  // and is dealt with separately.
  return bits >= 24 ? std::array{8, 8, 8} : std::array{5, bits - 10, 5};
}

TEST(RowConverters, RepacksMoveTheTopBitsOfEachField) {
  for (const RepackRow &row : kRepackRows) {
    const std::string name = "repack_" + std::to_string(row.srcBits) + "_to_" + std::to_string(row.dstBits);
    ASSERT_EQ(row.name, name + (row.swapped ? "_swapped" : ""));
    // The lookup has to return the address of this very entry, so a second entry with the same key
    // would fail here.
    ASSERT_EQ(findRepack(row.srcBits, row.dstBits, row.swapped), &row);
    constexpr int kPixels = 75;
    const int in = (row.srcBits + 7) / 8, out = (row.dstBits + 7) / 8;
    const GuardedPlanes src({{in * kPixels, 1, in * kPixels}}, 1), dst({{out * kPixels, 1, out * kPixels}}, 2);
    // The count is one byte more than 75 pixels: a converter that took it for a further pixel
    // would run past the memory.
    row.convert(src.data[0], dst.data[0], in * kPixels + 1);
    for (int x = 0; x < kPixels; ++x) {
      uint32_t word = 0, levels[3], actual = 0;
      memcpy(&word, &src.at(0, in * x, 0), in);
      memcpy(&actual, &dst.at(0, out * x, 0), out);
      // The top byte passes through only between two 4-byte formats; in other 4-byte outputs it is
      // expected to be 0.
      uint32_t expected = in == 4 && out == 4 ? word & 0xFF000000 : 0;
      // Each field is moved to the top of a byte, so 31 in 5 bits becomes 248. The next loop cuts
      // that to the new width: 6 bits receive 62, not 63.
      for (int f = 0; f < 3; word >>= fieldsOf(row.srcBits)[f++])
        levels[f] = word << (8 - fieldsOf(row.srcBits)[f]) & 255;
      for (int f = 0, shift = 0; f < 3; shift += fieldsOf(row.dstBits)[f++]) {
        expected |= levels[row.swapped ? 2 - f : f] >> (8 - fieldsOf(row.dstBits)[f]) << shift;
      }
      ASSERT_EQ(actual, expected) << row.name << ", pixel " << x;
    }
  }
}

template <class Call>
Bytes written(size_t bytes, const Call &call) {
  // 99 marks what was not written, such as the fourth byte of each pixel from
  // palette_to_32_swapped.
  Bytes out(bytes, 99);
  call(out.data());
  return out;
}

TEST(RowConverters, Palettes) {
  const uint8_t indices[] = {1, 0}, palette[] = {1, 2, 3, 4, 10, 20, 30, 40};
  const auto through = [&](auto convert, size_t bytes) {
    return written(bytes, [&](uint8_t *out) { convert(indices, out, 2, palette); });
  };
  EXPECT_EQ(through(palette_to_32_swapped, 8), (Bytes{30, 20, 10, 99, 3, 2, 1, 99}));
  EXPECT_EQ(through(palette_to_24_swapped, 6), (Bytes{30, 20, 10, 3, 2, 1}));
  EXPECT_EQ(through(palette_to_24, 6), (Bytes{10, 20, 30, 1, 2, 3}));
  // Here the palette is read as entries of 2 bytes, so index 1 is {3, 4}.
  EXPECT_EQ(through(palette_to_16, 4), (Bytes{3, 4, 1, 2}));
  EXPECT_EQ(through(palette_to_16_bswap, 4), (Bytes{4, 3, 2, 1}));
  const uint8_t bytes[] = {0x03, 0x3C, 0xC0};
  EXPECT_EQ(written(3, [&](uint8_t *out) { repack_8_to_8_swapped(bytes, out, 3); }), (Bytes{0xC0, 0x38, 0x06}));
}

TEST(RowConverters, PackedYuv) {
  const uint8_t y[] = {1, 2, 3, 4, 5, 6}, u[] = {10, 11, 12}, v[] = {20, 21, 22};
  // Rows 0 and 1 share the chroma 10 and 20, and row 2 takes the next pair. In the 422 case below,
  // each row has chroma of its own.
  EXPECT_EQ(written(12, [&](uint8_t *out) { yuv420p_rows_to_yuyv422(y, u, v, out, 2, 3, 2, 1, 4); }),
            (Bytes{1, 10, 2, 20, 3, 10, 4, 20, 5, 11, 6, 21}));
  EXPECT_EQ(written(12, [&](uint8_t *out) { yuv422p_rows_to_yuyv422(y, u, v, out, 2, 3, 2, 1, 4); }),
            (Bytes{1, 10, 2, 20, 3, 11, 4, 21, 5, 12, 6, 22}));
  // With 3 pixels the last pair ends after its luma, and the 21 is left out.
  EXPECT_EQ(written(6, [&](uint8_t *out) { yuv420p_rows_to_uyvy422(y, u, v, out, 3, 1, 0, 0, 0); }),
            (Bytes{10, 1, 20, 2, 11, 3}));
  EXPECT_EQ(written(12, [&](uint8_t *out) { yuv410p_rows_to_yuyv422(y, u, v, out, 6, 1, 0, 0, 0, 0); }),
            (Bytes{1, 10, 2, 20, 3, 10, 4, 20, 5, 11, 6, 21}));
  const uint8_t yuyv[] = {1, 10, 2, 20, 3, 11, 4, 21};
  EXPECT_EQ(written(6, [&](uint8_t *out) { yuyv422_rows_to_yuv420p(yuyv, out, out + 4, out + 5, 2, 2, 2, 1, 4); }),
            (Bytes{1, 2, 3, 4, 10, 20}));
  // The source stride of 0 reads this row twice. The chroma is that of the left pixel, red; a mean
  // with white, whose chroma is 128, would lie nearer the middle.
  const uint8_t redAndWhite[] = {0, 0, 255, 255, 255, 255};
  EXPECT_EQ(written(6, [&](uint8_t *out) { bgr24_rows_to_yuv420p(redAndWhite, out, out + 4, out + 5, 2, 2, 2, 1, 0); }),
            (Bytes{81, 235, 81, 235, 91, 239}));
}

TEST(RowConverters, PlanesTwiceTheSize) {
  const uint8_t plane[] = {0, 4, 40, 80};
  // Corners are copied, and the rest mix two samples 3 to 1: (3 * 0 + 4) / 4 = 1 along the edge,
  // and diagonally (3 * 0 + 80) / 4 = 20 inside.
  EXPECT_EQ(written(16, [&](uint8_t *out) { plane_upscale_2x(plane, out, 2, 2, 2, 4); }),
            (Bytes{0, 1, 3, 4, 10, 20, 13, 23, 30, 31, 60, 61, 40, 50, 70, 80}));
  // An odd size gives the same values without the last column and row.
  EXPECT_EQ(written(9, [&](uint8_t *out) { upscalePlane(plane, 2, 2, 2, out, 3, 3, 3); }),
            (Bytes{0, 1, 3, 10, 20, 13, 30, 31, 60}));
  EXPECT_EQ(
      written(8, [&](uint8_t *out) { repeat_chroma_planes_2x(plane + 1, plane + 2, out, out + 4, 2, 4, 1, 1, 2, 2); }),
      (Bytes{4, 4, 4, 4, 40, 40, 40, 40}));
}

}  // namespace
