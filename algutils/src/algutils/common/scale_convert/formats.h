// The planes of the colour spaces that ScaleConvert knows.
#pragma once

#include <algorithm>

#include "algutils/include/colorspace.h"
#include "algutils/src/algutils/common/scale_convert/ScaleConvert.h"

namespace yra::scale_convert {

// Signed, because the converters take codes as int template arguments; formatOf casts them back to
// the unsigned type of the table.
constexpr int YUV420 = KEPO_YRA_COLORSPACE_YUV420, Y = KEPO_YRA_COLORSPACE_Y, YUV420SP = KEPO_YRA_COLORSPACE_YUV420SP,
              YUV420SP_VU = KEPO_YRA_COLORSPACE_YUV420SP_VU, YUYV = KEPO_YRA_COLORSPACE_YUYV,
              YUV444 = KEPO_YRA_COLORSPACE_YUV444, YUV422 = KEPO_YRA_COLORSPACE_YUV422,
              YUV440 = KEPO_YRA_COLORSPACE_YUV440, YUV411 = KEPO_YRA_COLORSPACE_YUV411,
              YUV410 = KEPO_YRA_COLORSPACE_YUV410, YUV4X2 = KEPO_YRA_COLORSPACE_YUV4X2;
constexpr int RGB = KEPO_YRA_COLORSPACE_RGB, RGBP = KEPO_YRA_COLORSPACE_RGBP, BGR = KEPO_YRA_COLORSPACE_BGR,
              BGRP = KEPO_YRA_COLORSPACE_BGRP, ARGB = KEPO_YRA_COLORSPACE_ARGB, RGBA = KEPO_YRA_COLORSPACE_RGBA,
              ABGR = KEPO_YRA_COLORSPACE_ABGR, BGRA = KEPO_YRA_COLORSPACE_BGRA, GBRP = KEPO_YRA_COLORSPACE_GBRP,
              GBRAP = KEPO_YRA_COLORSPACE_GBRAP, ARGB1555 = KEPO_YRA_COLORSPACE_ARGB1555,
              PACKED16 = KEPO_YRA_COLORSPACE_PACKED16;

// From the table of colour spaces, except for those whose planes images do not lay out.
constexpr ScaleConvertFormat formatOf(int code) {
  // In the order x_sub, y_sub, pixel_bytes: kSixteenth has one byte for 4 x 4 pixels, kWords two
  // bytes for each pixel.
  constexpr ScaleConvertFormat::Plane kFull{1, 1, 1}, kSixteenth{4, 4, 1}, kWords{1, 1, 2};
  const auto id = static_cast<uint32_t>(code);
  if (code == YUV410) return {id, 3, {kFull, kSixteenth, kSixteenth}};
  if (code == ARGB1555 || code == PACKED16) return {id, 1, {kWords}};
  if (code == GBRP) return {id, 3, {kFull, kFull, kFull}};
  if (code == GBRAP) return {id, 4, {kFull, kFull, kFull, kFull}};
  const PlaneLayout &layout = kepoColorSpace(code).layout;
  // Planes past the count stay zero. Their subsampling would be a division by zero, so loops must
  // stop at plane_num.
  ScaleConvertFormat format{id, layout.planes, {}};
  for (int p = 0; p < layout.planes; ++p) {
    // Channels serve as bytes, as samples here have one byte each: the chroma plane of YUV420SP
    // becomes {2, 2, 2}.
    format.plane[p] = {layout.plane[p].colDivisor, layout.plane[p].rowDivisor, layout.plane[p].channels};
  }
  return format;
}

// The last plane has the largest subsampling.
constexpr const ScaleConvertFormat::Plane &coarsestPlane(const ScaleConvertFormat &format) {
  // Needs at least one plane. The reference points into the argument, so with a temporary format
  // it is good only within the same expression, as where kChromaRows reads y_sub.
  return format.plane[format.plane_num - 1];
}

}  // namespace yra::scale_convert
