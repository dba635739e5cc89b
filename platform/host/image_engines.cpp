// The GFX and IVE engines. They work on the device view.
#include <algorithm>
#include <cstring>

#include "platform/host/call.h"
#include "platform/host/plane.h"
#include "platform/novatek/novatek_api.h"

using namespace nvt_host;

namespace {

// Goes row by row because the two strides may differ. Only src gives the size, so both planes must
// be equally large; the callers see to that. memmove keeps a row right even where its source and
// target bytes overlap.
void copyRows(const Plane &src, const Plane &dst) {
  for (uint32_t y = 0; y < src.height; ++y) memmove(dst.row(y), src.row(y), src.width);
}

// One plane of a GFX region. The second one, the chroma, has half the rows.
Plane gfxPlane(const nvt_gfx_image_s &image, int plane, int32_t x, int32_t y, int32_t width, int32_t height) {
  const uint64_t stride = image.lineOffset[plane];
  // x is not halved for the chroma: U and V alternate there, so a row has as many bytes as a luma
  // row. A region of 64 x 32 at (10, 20) becomes 64 bytes by 16 rows in plane 1, starting 10 *
  // stride + 10 bytes into it.
  return {image.phys[plane] + (y >> plane) * stride + x, uint32_t(width), uint32_t(height) >> plane, stride};
}

Plane ivePlane(const nvt_ive_image_s &image) {
  return {image.phys, image.width, image.height, image.stride};
}

// What both kinds of IVE jobs need.
int checkIve(const char *function, const nvt_ive_image_s &src, const nvt_ive_image_s &dst, uint32_t smallestWidth) {
  const Call call(function, Service::Ive);
  if (call.fault) return call.fault;
  if (src.width < smallestWidth || src.virt % 4 != 0 || dst.virt % 4 != 0) {
    return refuse(function, "rows of %u bytes from %zx to %zx", src.width, src.virt, dst.virt);
  }
  if (src.width != dst.width || src.height != dst.height) {
    return refuse(function, "%u x %u bytes do not become %u x %u", src.width, src.height, dst.width, dst.height);
  }
  // Both planes are tested here, so the callers can build them again and use their rows without a
  // test of their own.
  return ivePlane(src) && ivePlane(dst) ? 0 : refuse(function, "a picture lies outside platform memory");
}

// The best sample under the mask, which lies around (x, y). What is outside the picture does not count.
template <class Better>
uint8_t pick(const Plane &src, const uint8_t *mask, int x, int y, Better better) {
  // The centre sample stays the result if the mask selects nothing inside the picture.
  uint8_t best = src.row(y)[x];
  bool isFirst = true;
  for (int i = 0; i < 25; ++i) {
    // i walks the 5 x 5 neighbourhood row by row: i = 7 is column x, row y - 1.
    const int column = x + i % 5 - 2, row = y + i / 5 - 2;
    // The record lacks the last element; masks are symmetric, so the first one tells it.
    if (mask[i % 24] == 0 || column < 0 || row < 0 || column >= int(src.width) || row >= int(src.height)) continue;
    const uint8_t sample = src.row(row)[column];
    // The first selected sample replaces the centre without a contest, so a centre that is not
    // selected has no say. With a centre of 200 and selected neighbours of 10 and 30, dilating
    // gives 30.
    if (isFirst || better(sample, best)) best = sample;
    isFirst = false;
  }
  return best;
}

template <class Better>
int morph(const char *function, const nvt_ive_image_s &src, const nvt_ive_image_s &dst, const nvt_ive_morph_s &control,
          Better better) {
  if (const int failure = checkIve(function, src, dst, 16)) return failure;
  const Plane from = ivePlane(src), to = ivePlane(dst);
  for (uint32_t y = 0; y < from.height; ++y) {
    for (uint32_t x = 0; x < from.width; ++x) to.row(y)[x] = pick(from, control.mask, x, y, better);
  }
  return 0;
}

}  // namespace

int vendor_gfx_copy_no_flush_eng2(const nvt_gfx_copy_s *copy) {
  const Call call(__func__, Service::Gfx);
  if (call.fault) return call.fault;
  const nvt_gfx_image_s &src = copy->src, &dst = copy->dst;
  if (src.format != dst.format || (src.format != NVT_PIXEL_Y8 && src.format != NVT_PIXEL_NV12)) {
    return refuse(__func__, "format 0x%x to 0x%x", src.format, dst.format);
  }
  // The whole source is meant only when both sizes are zero. The offsets still count in fits, so
  // srcX and srcY must then be 0 too.
  const bool isWhole = copy->srcWidth == 0 && copy->srcHeight == 0;
  const int32_t width = isWhole ? src.width : copy->srcWidth, height = isWhole ? src.height : copy->srcHeight;
  const auto fits = [&](const nvt_gfx_image_s &image, int32_t x, int32_t y) {
    // Added in 64 bits, since an x close to INT32_MAX plus the width would overflow 32.
    return x >= 0 && y >= 0 && int64_t(x) + width <= image.width && int64_t(y) + height <= image.height;
  };
  if (!fits(src, copy->srcX, copy->srcY) || !fits(dst, copy->dstX, copy->dstY)) {
    return refuse(__func__, "a region of %d x %d lies outside its picture", width, height);
  }
  for (int plane = 0; plane < (src.format == NVT_PIXEL_NV12 ? 2 : 1); ++plane) {
    const Plane from = gfxPlane(src, plane, copy->srcX, copy->srcY, width, height);
    const Plane to = gfxPlane(dst, plane, copy->dstX, copy->dstY, width, height);
    // Planes are tested as they come up, so a refusal for plane 1 leaves the luma already copied.
    if (!from || !to) return refuse(__func__, "plane %d lies outside platform memory", plane);
    copyRows(from, to);
  }
  return 0;
}

int NVT_IVE_DMA(uint32_t *, const nvt_ive_image_s *src, const nvt_ive_image_s *dst, const nvt_ive_dma_s *, uint32_t) {
  if (const int failure = checkIve(__func__, *src, *dst, 32)) return failure;
  copyRows(ivePlane(*src), ivePlane(*dst));
  return 0;
}

int NVT_IVE_Dilate(uint32_t *, const nvt_ive_image_s *src, const nvt_ive_image_s *dst, const nvt_ive_morph_s *control,
                   uint32_t) {
  return morph(__func__, *src, *dst, *control, [](uint8_t a, uint8_t b) { return a > b; });
}

int NVT_IVE_Erode(uint32_t *, const nvt_ive_image_s *src, const nvt_ive_image_s *dst, const nvt_ive_morph_s *control,
                  uint32_t) {
  return morph(__func__, *src, *dst, *control, [](uint8_t a, uint8_t b) { return a < b; });
}
