/*
 * Checks the pixel format converter against a slow model that works out one pixel at a time. A
 * Picture holds guarded planes and reads or writes them by channel letter, so the model needs no
 * code per format pair. convertByFormula fills the expected picture through inColoursOf, which
 * also records where single pairs depart from the plain formula, and the result is compared with
 * what the convert helpers get by opening, processing and closing a handle. Further tests use
 * fixed bytes, a negative height, and formats or pictures that must be refused.
 */
#include "algutils/include/scaler/convert.h"

#include <map>
#include <set>

#include "algutils/include/rgb_yuv.h"
#include "tests/algutils/algutils/scaler/guarded_planes.h"

namespace {

using Pixel = std::map<char, int>;  // by the letters of its channels

struct Picture : GuardedPlanes {
  Picture(int format_, int width_, int height_, uint32_t seed = 1)
      : GuardedPlanes(scale_format_from_convert(format_), width_, height_, seed),
        format(format_),
        width(width_),
        height(height_),
        name(CONVERT_format_name(format)) {}

  // The converter takes the first plane's stride in pixels, so the byte stride is divided by the
  // bytes per pixel, which is 2 for yuyv422. The other strides stay in bytes.
  CONVERT_picture record() const {
    CONVERT_picture picture{{data[0], data[1], data[2]}, {uint32_t(width)}, {uint32_t(height)}, {}};
    std::copy_n(stride, 3, picture.stride);
    picture.stride[0] /= shapes[0].rowBytes / width;
    return picture;
  }

  bool isYuv() const { return name[0] == 'y' || name[0] == 'n'; }
  bool isWord() const { return name.size() == 6; }

  // Not for words.
  uint8_t &sample(char channel, int x, int y) const {
    // The name spells the byte order: in bgra, the r of pixel 3 is at 3 * 4 + 2 = 14.
    if (!isYuv()) return at(0, x * name.size() + name.find(channel), y);
    if (name == "yuyv422") return at(0, channel == 'y' ? 2 * x : x / 2 * 4 + (channel == 'u' ? 1 : 3), y);
    if (channel == 'y') return at(0, x, y);
    if (name == "yuv420p") return at(channel == 'u' ? 1 : 2, x / 2, y / 2);
    // The comparison is 0 for u in nv12 and for v in nv21, the sample that comes first in the
    // pair. For x = 5 in nv12, u is at 4 and v at 5.
    return at(1, x / 2 * 2 + ((channel == 'u') == (name == "nv21")), y / 2);
  }
  std::string channels() const { return isYuv() ? "yuv" : name; }

  Pixel get(int x, int y) const {
    Pixel pixel{{'a', 255}};
    if (!isWord()) {
      for (const char c : channels()) pixel[c] = sample(c, x, y);
      return pixel;
    }
    const int v = at(0, 2 * x, y) | at(0, 2 * x + 1, y) << 8;
    const bool is565 = name == "rgb565";
    // The freed low bits are filled with the top bits of the same channel, but not always
    // completely: red gets two in rgb565 and one in rgb555. White therefore becomes 251, 255, 255
    // from rgb565 and 249, 251, 251 from rgb555.
    pixel['r'] = is565 ? (v >> 8 & 0xF8) | v >> 14 : (v >> 7 & 0xF8) | (v >> 14 & 1);
    pixel['g'] = is565 ? (v >> 3 & 0xFC) | (v >> 9 & 3) : (v >> 2 & 0xF8) | (v >> 8 & 3);
    pixel['b'] = (v & 31) << 3 | (is565 ? v >> 2 & 7 : v >> 3 & 3);
    return pixel;
  }
  void putWord(int x, int y, Pixel pixel) const {
    const int v = pixel['b'] >> 3 | (name == "rgb565" ? pixel['g'] >> 2 << 5 | pixel['r'] >> 3 << 11
                                                      : pixel['g'] >> 3 << 5 | pixel['r'] >> 3 << 10);
    at(0, 2 * x, y) = v;
    at(0, 2 * x + 1, y) = v >> 8;
  }

  const int format, width, height;
  const std::string name;
};

Pixel inColoursOf(const Picture &src, const Picture &dst, int x, int y) {
  static const std::set<std::string> kExchanged{"argb rgb565",    "argb rgb555",   "bgra rgb565",  "bgra rgb555",
                                                "rgb rgb565",     "rgb rgb555",    "rgb argb",     "yuyv422 rgb565",
                                                "yuyv422 rgb555", "rgb565 rgb555", "rgb555 rgb565"};
  const std::string pair = src.name + " " + dst.name;
  Pixel p = src.get(x, y);
  // This pair reads the two chroma samples the other way round, so they are exchanged before the
  // conversion. The red and blue exchange further down acts on the converted colour.
  if (pair == "nv12 rgb555") std::swap(p['u'], p['v']);
  if (src.isYuv() && !dst.isYuv()) {
    const yra::Samples rgb = yra::yuv2rgb_pixel(yra::kBt601, p['y'], p['u'], p['v']);
    for (int c = 0; c < 3; ++c) p["rgb"[c]] = rgb[c];
  } else if (pair == "rgb yuv420p") {
    Pixel sum;
    for (int i = 0; i < 4; ++i) {
      for (const auto &[c, value] : src.get(x / 2 * 2 + i % 2, y / 2 * 2 + i / 2)) sum[c] += value;
    }
    p['y'] = ((66 * p['r'] + 129 * p['g'] + 25 * p['b']) >> 8) + 16;
    // Chroma comes from the sum of a 2 x 2 block, so the shift is 8 bits for the coefficients plus
    // 2 for the four pixels. Pure red gives 112 * 1020 >> 10 = 111 and v = 239, not the 240 of the
    // general formula.
    p['u'] = ((112 * sum['b'] - 74 * sum['g'] - 38 * sum['r']) >> 10) + 128;
    p['v'] = ((112 * sum['r'] - 94 * sum['g'] - 18 * sum['b']) >> 10) + 128;
  } else if (!src.isYuv() && dst.isYuv()) {
    const yra::Samples yuv = yra::rgb2yuv_pixel(yra::kBt601, p['r'], p['g'], p['b']);
    for (int c = 0; c < 3; ++c) p["yuv"[c]] = yuv[c];
  }
  if (kExchanged.count(pair)) std::swap(p['r'], p['b']);
  if (dst.name == "bgra" && src.name.size() != 4 && src.name != "yuyv422") p['a'] = 0;
  // The nv names have four letters like argb and bgra, so the length test above misses them. From
  // yuyv422 alpha stays 255.
  if (dst.name == "bgra" && src.name[0] == 'n') p['a'] = 0;
  return p;
}

// Of pixels that share chroma, the one that is written last gives it.
void convertByFormula(const Picture &src, const Picture &dst) {
  // Rows normally run upwards and columns leftwards, so the top left pixel of a block is written
  // last. From yuyv422 to the nv formats rows run downwards, and the lower row's chroma remains.
  const bool isLowerLast = src.name == "yuyv422" && dst.name[0] == 'n';
  for (int row = 0; row < src.height; ++row) {
    const int y = isLowerLast ? row : src.height - 1 - row;
    if (src.name == "rgb565" && dst.name == "rgb565") {
      std::copy_n(&src.at(0, 0, y), 2 * src.width, &dst.at(0, 0, y));
      continue;
    }
    for (int x = src.width - 1; x >= 0; --x) {
      Pixel pixel = inColoursOf(src, dst, x, y);
      if (dst.isWord()) dst.putWord(x, y, pixel);
      for (const char c : dst.isWord() ? "" : dst.channels()) dst.sample(c, x, y) = pixel[c];
    }
  }
}

// Bad pictures are meant to pass CONVERT_open and fail in CONVERT_process, whose status is
// returned after the handle is closed.
int convert(const CONVERT_config &config, CONVERT_picture src, CONVERT_picture dst) {
  CONVERT_handle *handle = nullptr;
  EXPECT_EQ(CONVERT_open(&handle, &config), 0);
  const int status = CONVERT_process(handle, &src, &dst);
  CONVERT_close(handle);
  return status;
}

int convert(const Picture &src, const Picture &dst) {
  return convert({src.width, src.height, src.format, dst.format}, src.record(), dst.record());
}

TEST(Convert, EveryPairFollowsItsFormula) {
  int pairs = 0;
  for (int from = 0; from <= CONVERT_FMT_RGBA; ++from) {
    for (int to = 0; to <= CONVERT_FMT_RGBA; ++to) {
      // Nine sources, without BGR and RGBA, reach ten destinations each, less rgb555 to itself;
      // RGBA to yuv420p makes it 90 - 1 + 1 = 90.
      const bool exists = from == CONVERT_FMT_RGBA ? to == CONVERT_FMT_YUV420P
                                                   : from != CONVERT_FMT_BGR && to != CONVERT_FMT_RGBA &&
                                                         (from != to || to != CONVERT_FMT_RGB555);
      ASSERT_EQ(ConvertPairTable[from * 11 + to].convert != nullptr, exists) << from << " to " << to;
      if (!exists) continue;
      ++pairs;
      for (const auto &[width, height] : {std::pair{2, 2}, {70, 4}, {1062, 2}}) {
        // The same seed makes dst and expected start out equal, so bytes that neither side writes
        // do not count as differences.
        const Picture src(from, width, height), dst(to, width, height, 2), expected(to, width, height, 2);
        ASSERT_EQ(convert(src, dst), 0);
        convertByFormula(src, expected);
        EXPECT_TRUE(dst.equals(expected)) << src.name << " to " << dst.name << ", width " << width;
      }
    }
  }
  EXPECT_EQ(pairs, 90);
}

TEST(Convert, WorkedValues) {
  const struct {
    int from, to;
    std::vector<Bytes> src, dst;
  } cases[] = {
      {CONVERT_FMT_BGRA, CONVERT_FMT_YUYV422, {{0, 0, 255, 9, 255, 0, 0, 9}}, {{82, 90, 41, 240}}},
      {CONVERT_FMT_RGB565, CONVERT_FMT_NV21, {{0x00, 0xF8}}, {{81}, {238, 91}}},
      {CONVERT_FMT_RGB, CONVERT_FMT_YUV420P, {{255, 0, 0}}, {{81}, {90}, {239}}},
      {CONVERT_FMT_NV12, CONVERT_FMT_BGR, {{82}, {90, 240}}, {{0, 1, 255}}},
      {CONVERT_FMT_NV12, CONVERT_FMT_RGB555, {{82}, {90, 240}}, {{0x1F, 0x09}}},
      {CONVERT_FMT_YUV420P, CONVERT_FMT_ARGB, {{0}, {0}, {0}}, {{255, 0, 135, 0}}},
      {CONVERT_FMT_NV21, CONVERT_FMT_BGRA, {{255}, {255}}, {{255, 125, 255, 0}}},
      {CONVERT_FMT_YUYV422, CONVERT_FMT_RGB565, {{81, 90, 81, 240}}, {{0x1F, 0}}},
      {CONVERT_FMT_RGB555, CONVERT_FMT_RGB, {{0xFF, 0x7F}}, {{249, 251, 251}}},
      {CONVERT_FMT_RGB555, CONVERT_FMT_RGB565, {{0xE0, 0x7F}}, {{0xDF, 0x07}}},
  };
  // The last case shows an exchange: 0x7FE0 has red and green full, red moves to blue, and the
  // result is 0x07DF.
  for (const auto &[from, to, srcBytes, dstBytes] : cases) {
    const Picture src(from, 2, 2), dst(to, 2, 2), expected(to, 2, 2);
    src.fill(srcBytes);
    ASSERT_EQ(convert(src, dst), 0);
    EXPECT_TRUE(dst.equals(expected.fill(dstBytes))) << src.name << " to " << dst.name;
  }
}

TEST(Convert, NegativeHeightTurnsNv21Over) {
  const Picture src(CONVERT_FMT_NV21, 6, 4), upright(CONVERT_FMT_YUYV422, 6, 4), turned(CONVERT_FMT_YUYV422, 6, 4);
  CONVERT_picture record = src.record();
  // The source record and the configuration both carry the minus sign, while the destination keeps
  // 4.
  record.height[0] = -4;
  ASSERT_EQ(convert({6, -4, src.format, turned.format}, record, turned.record()), 0);
  ASSERT_EQ(convert(src, upright), 0);
  for (int y = 0; y < 4; ++y) EXPECT_EQ(turned.row(0, y), upright.row(0, 3 - y));
}

TEST(Convert, RefusedOpensLeaveAHandleThatConvertsNothing) {
  const std::pair<CONVERT_config, const char *> cases[] = {
      {{2, 2, 11, 0}, "[Error: abgr as the source format is not supported]\n"},
      {{2, 2, -1, 11}, "[Error: Unknown format as the source format is not supported]\n"},
      {{2, 2, 0, 11}, "[Error: abgr as the destation format is not supported]\n"},
      {{2, 2, 8, 3}, "[Error: bgr convert to yuv420p is not supported]\n"},
  };
  const Picture picture(CONVERT_FMT_ARGB, 2, 2);
  CONVERT_picture record = picture.record();
  // A refused open still hands out a handle, which has to be closed. If both formats are bad, the
  // source is reported.
  for (const auto &each : cases) {
    CONVERT_handle *handle = nullptr;
    EXPECT_EQ(printedBy([&] { EXPECT_EQ(CONVERT_open(&handle, &each.first), -3); }), each.second);
    EXPECT_NE(handle, nullptr);
    EXPECT_EQ(CONVERT_process(handle, &record, &record), -1);
    EXPECT_EQ(CONVERT_close(handle), 0);
  }
}

TEST(Convert, BadPicturesLeaveTheDestinationUntouched) {
  using Change = void (*)(CONVERT_config &, CONVERT_picture &, CONVERT_picture &);
  // Where a size itself is wrong, configuration and record change together, so that a mismatch
  // between them cannot be the cause. Strides must cover the row: 1 is less than the 2 chroma
  // samples, 3 less than the 4 pixels. The last change makes source and destination overlap.
  const Change changes[] = {
      [](auto &, auto &src, auto &) { src.width[0] = 2; },
      [](auto &, auto &src, auto &) { src.height[0] = 2; },
      [](auto &config, auto &src, auto &) { src.width[0] = config.width = 3; },
      [](auto &config, auto &src, auto &) { src.height[0] = config.height = 1; },
      [](auto &config, auto &src, auto &) { src.height[0] = config.height = 0; },
      [](auto &config, auto &src, auto &) { src.height[0] = config.height = -4; },
      [](auto &config, auto &src, auto &) { src.height[0] = config.height = 32768; },
      [](auto &, auto &src, auto &) { src.plane[2] = nullptr; },
      [](auto &, auto &, auto &dst) { dst.plane[0] = nullptr; },
      [](auto &, auto &src, auto &) { src.stride[2] = 1; },
      [](auto &, auto &, auto &dst) { dst.stride[0] = 3; },
      [](auto &, auto &, auto &dst) { dst.stride[0] = -8; },
      [](auto &, auto &src, auto &dst) { src.plane[1] = dst.plane[0]; },
  };
  const Picture src(CONVERT_FMT_YUV420P, 4, 4), dst(CONVERT_FMT_YUYV422, 4, 4), before(CONVERT_FMT_YUYV422, 4, 4);
  for (const Change &change : changes) {
    CONVERT_config config{4, 4, src.format, dst.format};
    CONVERT_picture from = src.record(), to = dst.record();
    change(config, from, to);
    EXPECT_EQ(convert(config, from, to), -1) << &change - changes;
    EXPECT_TRUE(dst.equals(before));
  }
}

}  // namespace
