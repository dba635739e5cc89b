// Fills the border of a picture, or all of it, with one colour. fillFixedScalePadAreas makes its
// checks first, has yuvOf turn an RGB colour into Y, U, V where the picture needs that, picks each
// plane's bytes with sampleOf and leaves the painting to paintOutside and paint. A colour travels
// as one integer with its first component, R or Y, in the lowest byte. get_yuv_fill_color offers
// the conversion alone.
#define ALG_LOG_TAG "vorpane"
#include "algutils/src/algutils/common/network_input/CnnPreProcPadFill_c.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <optional>

#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/include/rgb_yuv.h"

namespace {

constexpr uint32_t kGrey = 0x808080;  // the same in every colour space

constexpr uint32_t kFilledSpaces[] = {
    ZQYRA_COLORSPACE_I420,  ZQYRA_COLORSPACE_NV12,  ZQYRA_COLORSPACE_NV21,   ZQYRA_COLORSPACE_GRAY,
    ZQYRA_COLORSPACE_RGB24, ZQYRA_COLORSPACE_BGR24, ZQYRA_COLORSPACE_RGB24P, ZQYRA_COLORSPACE_BGR24P,
    ZQYRA_COLORSPACE_ARGB,  ZQYRA_COLORSPACE_RGBA,  ZQYRA_COLORSPACE_BGRA,
};

// The byte of a colour that a letter of a sample order stands for; 0 for a byte without meaning.
uint8_t sampleOf(uint32_t color, char letter) {
  constexpr char kLetters[] = "YUVRGB";
  const char *const found = strchr(kLetters, letter);
  // The place modulo 3 is the byte: Y and R, at 0 and 3, take the lowest, V and B, at 2 and 5, the
  // bits from 16 on.
  return found ? static_cast<uint8_t>(color >> (found - kLetters) % 3 * 8) : 0;
}

// Columns and rows from the first to behind the last.
struct Area {
  size_t left, top, right, bottom;

  // Odd corners round down: left 5 and right 9 become 2 and 4.
  Area halved(int shift) const { return {left >> shift, top >> shift, right >> shift, bottom >> shift}; }
};

void paint(uint8_t *begin, size_t pixels, const uint8_t *pixel, size_t pixelSize) {
  const size_t bytes = pixels * pixelSize;
  // This holds for every one-byte pixel, so planes of a single channel end here.
  if (std::all_of(pixel, pixel + pixelSize, [=](uint8_t value) { return value == pixel[0]; })) {
    memset(begin, pixel[0], bytes);
    return;
  }
  // What is painted doubles with each copy.
  memcpy(begin, pixel, std::min(bytes, pixelSize));
  // For 10 pixels of 3 bytes it copies 3, 6 and 12 bytes and then the last 6. No copy is longer
  // than what is done, so source and target do not overlap, as memcpy demands.
  for (size_t done = pixelSize; done < bytes; done *= 2) memcpy(begin + done, begin, std::min(done, bytes - done));
}

void paintOutside(uint8_t *plane, size_t stride, size_t width, size_t height, const Area &free, const uint8_t *pixel,
                  size_t pixelSize) {
  for (size_t y = 0; y < height; ++y, plane += stride) {
    // An empty area, with bottom 0, sends every row here; that is how "whole" paints the entire
    // picture.
    if (y < free.top || y >= free.bottom) {
      paint(plane, width, pixel, pixelSize);
    } else {
      paint(plane, free.left, pixel, pixelSize);
      // free.right must not exceed the width, or this unsigned difference wraps; the caller's
      // clamping sees to it.
      paint(plane + free.right * pixelSize, width - free.right, pixel, pixelSize);
    }
  }
}

std::optional<uint32_t> yuvOf(uint32_t color, uint32_t mode, yra::Where where) {
  // Grey skips the conversion and so passes with an unknown mode, too; the top byte is not
  // compared.
  if ((color & 0xFFFFFF) == kGrey) return color;
  const yra::CscSet set = yra::cscSet(mode);
  if (set == yra::kNoCscSet) {
    ALG_LOG_ERR_AT(where, "not support csc mode: %d\n", mode);
    return std::nullopt;
  }
  uint8_t y, u, v;
  convertRgbPixelToYuv(color, color >> 8, color >> 16, &y, &u, &v, yra::rgb2yuv_coef[set][0]);
  return y | u << 8 | v << 16;
}

}  // namespace

uint32_t convertRgbPixelToYuv(uint8_t r, uint8_t g, uint8_t b, uint8_t *c0, uint8_t *c1, uint8_t *c2,
                              const float matrix[12]) {
  const auto component = [=](const float *row) {
    return yra::saturate<uint8_t>(yra::yuvChannel({row[0], row[1], row[2], row[3]}, r, g, b));
  };
  *c0 = component(matrix);
  *c1 = component(matrix + 4);
  return *c2 = component(matrix + 8);
}

int get_yuv_fill_color(const CNNPreProcessCscParam *param, const zqyra_pic_tag *picture, uint32_t *color) {
  if (!param || !picture || !color) return -1;
  const uint32_t space = picture->image_info.color_space;
  const bool isRgb = space == ZQYRA_COLORSPACE_RGB24 || space == ZQYRA_COLORSPACE_RGB24P ||
                     space == ZQYRA_COLORSPACE_BGR24 || space == ZQYRA_COLORSPACE_BGR24P;
  const auto samples = isRgb ? param->fill_color : yuvOf(param->fill_color, param->csc_mode, YRA_HERE);
  if (!samples) return -1;
  *color = *samples;
  return 0;
}

int fillFixedScalePadAreas(zqyra_pic_tag *picture, uint32_t x, uint32_t y, uint32_t w, uint32_t h, uint32_t fill_color,
                           uint32_t csc_mode, uint8_t whole) {
  const zqyra_image_info_tag &info = picture->image_info;
  if (std::find(std::begin(kFilledSpaces), std::end(kFilledSpaces), info.color_space) == std::end(kFilledSpaces)) {
    ALG_LOG_ERR("not support fill color : %d only support %d colors\n", info.color_space,
                int(std::size(kFilledSpaces)));
    return -300;
  }
  const yra::PlaneLayout &layout = yra::planeLayout(info.color_space);
  const char *order = yra::sampleOrder(info.color_space);
  const auto color = order[0] == 'Y' ? yuvOf(fill_color, yra::cscModeFromEnvironment(csc_mode), YRA_HERE) : fill_color;
  if (!color) return -1;
  void *const addresses[] = {picture->buffer_addr1.addr1, picture->buffer_addr1.addr2, picture->buffer_addr1.addr3};
  if (std::count(addresses, addresses + layout.planes, nullptr) > 0) return -1;

  const auto within = [](size_t position, size_t size) { return std::min(position, size); };
  // The sums are made in size_t and then cut to the picture: with a width of 100, x = 90 and w =
  // 20 give a right end of 100.
  const Area free{within(x, info.width), within(y, info.height), within(size_t{x} + w, info.width),
                  within(size_t{y} + h, info.height)};
  for (int i = 0; i < layout.planes; ++i) {
    // A divisor of 1 gives shift 0 and 2 gives 1, used for columns and rows alike, which fits
    // 4:2:0 chroma.
    const int pixelSize = layout.plane[i].channels, shift = layout.plane[i].colDivisor / 2;
    uint8_t pixel[4];
    // order moves on through all planes, so they must be visited one after the other from the
    // first.
    for (int k = 0; k < pixelSize; ++k) pixel[k] = sampleOf(*color, *order++);
    paintOutside(static_cast<uint8_t *>(addresses[i]), shift ? info.uv_stride : info.stride, info.width >> shift,
                 info.height >> shift, whole ? Area{} : free.halved(shift), pixel, pixelSize);
  }
  return 0;
}
