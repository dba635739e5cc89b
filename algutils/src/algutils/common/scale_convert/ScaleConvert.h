// The region of interest of one image, converted into that of another: between 23 colour spaces, resized bilinearly,
// and between the limited range of YUV and the full range of JPEG. Tables tell what there is.
//
// Any threads may work at once on different destinations.
#pragma once

#include <cstdint>

#include "algutils/include/kepo_types.h"

// Converts one band: as many rows as the larger vertical subsampling of the two formats. The pointers address the
// band's first byte in each plane, steps are in bytes, and the width is a multiple of both horizontal subsamplings.
typedef void (*ScaleConvertFunc)(const uint8_t *const src[4], const int32_t src_step[4], uint8_t *const dst[4],
                                 const int32_t dst_step[4], int32_t width);
// Changes the range of a row of samples, which may be its own destination.
typedef void (*ScaleConvertRangeFunc)(uint8_t *dst, const uint8_t *src, int32_t count);

enum ScaleConvertCscMode : int32_t {
  SCALE_CONVERT_CSC_DEFAULT = 0,
  SCALE_CONVERT_CSC_FROM_JPEG = 1,  // full range to limited range
  SCALE_CONVERT_CSC_TO_JPEG = 2,
  SCALE_CONVERT_CSC_MODES = 3,
};

struct ScaleConvertFormat {
  uint32_t color_space;  // kepo_yra_colorspace_e
  int32_t plane_num;
  struct Plane {
    int32_t x_sub, y_sub;
    int32_t pixel_bytes;
  } plane[4];
};
static_assert(sizeof(ScaleConvertFormat) == 14 * 4);

struct ScaleConvertPair {
  int32_t src_cs, dst_cs;
  ScaleConvertFunc func[SCALE_CONVERT_CSC_MODES];  // null: the pair lacks that mode
};

extern "C" {

extern const ScaleConvertFormat ScaleConvertFormatTable[23];
extern const ScaleConvertPair ScaleConvertPairTable[84];
// By csc mode: three for luma, then three for chroma.
extern const ScaleConvertRangeFunc ScaleConvertRangeKernels[2 * SCALE_CONVERT_CSC_MODES];

// The words are those of the two checks below; null is "default". Only "default" and "bilinear" resize. Answers 0, or
// -1 with the destination untouched: a refusal is an ordinary outcome, after which the caller tries other means.
int ScaleConvert(kepo_image_t src, kepo_image_t dst, const char *scale_mode, const char *csc_mode);

}  // extern "C"

namespace algutils {

// 0 for null, "default", "bilinear", "nearest", "bicubic" and "area"; else -1, and the words are printed.
int CheckScaleMode(const char *scale_mode);
// The same for "default", "from_jpeg" and "to_jpeg".
int CheckCscMode(const char *csc_mode);

}  // namespace algutils
