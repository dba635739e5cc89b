// The ways through lists of pictures, which every unit takes with its own kernels.
#pragma once

#include "algutils/src/imgpreprocess/common/colorspace.h"
#include "algutils/src/imgpreprocess/common/plane_resize.h"
#include "sdk/core/utils_log.h"

namespace yra {

// What a unit resizes planes with.
struct PlaneResizer {
  bool (*reserve)(const PlaneResize<uint8_t> &plane, size_t channels);  // work memory for the other two; false: none
  void (*resize)(const PlaneResize<uint8_t> &plane, size_t channels);
  void (*resizeYuyv)(const PlaneResize<uint8_t> &plane);  // null: it does not
};

// Resizes each region of src into that of dst. With a param that keeps shapes it paints what they leave free. All
// refusals come before the first write to a picture; they are logged in the caller's name and answered with -1, or -2
// for a picture without CPU addresses.
int resizePictures(Where where, const zqyra_pic_tag *src, const zqyra_rect_tag *srcRects, const zqyra_pic_tag *dst,
                   const zqyra_rect_tag *dstRects, int32_t num, const zqyra_image_resize_param_tag &param,
                   const PlaneResizer &resizer);

// A unit's table of conversions: null where it has none for the pair.
using ConversionFinder = const Conversion *(*)(uint32_t from, uint32_t to);

// Converts each region of src into that of dst, as far as that reaches. Pictures of one colour space are copied. -3:
// there is no conversion; -1: it lacks the csc mode; -2: a picture has no CPU addresses. The picture is untouched then.
int convertPictures(Where where, const zqyra_pic_tag *src, const zqyra_rect_tag *srcRects, const zqyra_pic_tag *dst,
                    const zqyra_rect_tag *dstRects, int32_t num, const zqyra_image_resize_param_tag &param,
                    ConversionFinder find);

// All zero but for the csc mode that IMAGE_DECODE_CSC_MODE asks for.
zqyra_image_resize_param_tag paramFromEnvironment();

}  // namespace yra
