// Quarter turns, half turns and transposes of images of bytes, plane by plane and without resampling.
#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/geometry/orientation.h"
#include "algutils/src/algutils/common/param_check.h"

namespace {

using namespace yra::orientation;
using yra::ImagePlane;
using yra::ImageView;

// A transposition or a mirroring of each row, between planes of which either may stand upside down.
struct Turn {
  // When false, each row is mirrored instead.
  bool transposes;
  bool srcUpsideDown;
  bool dstUpsideDown;
};

// For the rows ab and cd, mode 0 reads from the bottom and transposes to ca and db, a quarter turn
// clockwise. Mode 1 mirrors each row and writes from the bottom, a half turn: dc and ba. Mode 2
// transposes and writes from the bottom, which gives bd and ac.
constexpr Turn kRotations[] = {{true, true, false}, {false, false, true}, {true, false, true}};  // by mode
// The transverse mirrors along the other diagonal: ab and cd become db and ca.
constexpr Turn kTranspose{true, false, false}, kTransverse{true, true, true};

// The two lumas of a group Y0 U Y1 V change places, its chroma stays.
void reverseYuyvRow(const uint8_t *__restrict src, uint8_t *__restrict dst, int64_t pixels) {
  // Groups are taken from the right end, and within one the bytes 0, 1, 2, 3 come from 2, 1, 0, 3.
  // The rows must not overlap, as __restrict promises; turnImage passes each pair of planes
  // through separate first.
  for (int64_t k = 0, groups = pixels / 2; k < groups; ++k) {
    const uint8_t *const from = src + 4 * (groups - 1 - k);
    for (int i = 0; i < 4; ++i) dst[4 * k + i] = from[i % 2 ? i : 2 - i];
  }
}

// Each pixel brings its luma, and of its own pair the U into an even column and the V into an odd one.
void transposeYuyv(const ImagePlane &src, const ImagePlane &dst) {
  // Works in bands of 32 source rows, so that the few rows being read stay in the cache while x
  // runs across the whole width.
  constexpr int kBand = 32;
  for (int band = 0; band < src.rows; band += kBand) {
    for (int64_t x = 0; x < src.cols; ++x) {
      uint8_t *const out = dst.row(x);
      for (int64_t y = band; y < std::min(band + kBand, src.rows); ++y) {
        out[2 * y] = src.row(y)[2 * x];
        // The pair of pixel x starts at byte x / 2 * 4, with U at offset 1 and V at 3. For x = 5
        // and y = 3 the chroma is byte 8 + 2 + 1 = 11, a V, and it lands in byte 7 of the output
        // row, which is a V place too.
        out[2 * y + 1] = src.row(y)[x / 2 * 4 + y % 2 * 2 + 1];
      }
    }
  }
}

// -1 when an access was refused or there is no memory.
int turnImage(ImageView from, const ImageView &to, Turn turn) {
  if (!from || from.count != to.count) return -1;
  const bool isYuyv = from.color_space == ZQYRA_COLORSPACE_YUYV;
  for (int k = 0; k < from.count; ++k) {
    if (!separate(from.planes[k], to.planes[k])) return -1;
    // Standing a plane upside down changes only the order in which its rows are visited, so one
    // transposition and one mirroring serve all the turns.
    const ImagePlane in = upsideDown(from.planes[k], turn.srcUpsideDown);
    const ImagePlane out = upsideDown(to.planes[k], turn.dstUpsideDown);
    if (turn.transposes) {
      (isYuyv ? transposeYuyv : transpose)(in, out);
    } else {
      // The table is indexed by channels, so a plane of interleaved U and V is mirrored in pairs
      // and keeps their order. YUYV has its own function because its chroma is shared by two
      // pixels.
      const ReverseRow reverse = isYuyv ? reverseYuyvRow : kReverseRows[in.channels - 1];
      for (int y = 0; y < in.rows; ++y) reverse(in.row(y), out.row(y), in.cols);
    }
  }
  return 0;
}

// The names under which the log tells of a colour space; null for one that is not turned.
struct LayoutNames {
  const char *rotate, *transform;
};

// The order matters: the planar layout is named before the broader 4:2:0 test, which would
// otherwise claim it as rotate_nv21.
LayoutNames namesOf(int colorSpace) {
  if (colorSpace == KEPO_YRA_COLORSPACE_YUYV) return {"rotate_yuyv", "transform_yuyv"};
  if (colorSpace == KEPO_YRA_COLORSPACE_YUV420) return {"rotate_i420", "transform_yuv"};
  if (yra::isKepoYuv420(colorSpace)) return {"rotate_nv21", "transform_yuv"};
  if (isFlipped(colorSpace) && yra::kepoColorSpace(colorSpace).layout.planes == 1) {
    return {"rotate_channel", "transform_channel"};
  }
  return {};
}

uint32_t pictureCodeOf(kepo_image_t image) {
  return KEPO_Image_Colorspace_kepo2zqyra(KEPO_Image_ColorSpace(image));
}

int rotateOne(yra::Where where, kepo_image_t src, kepo_image_t dst,
              const zqyra_alg_utils_rotate_image_param_tag &ctrl) {
  // The name stands in for the function in log messages, and a null name doubles as the sign that
  // the colour space is not supported.
  const yra::Where layout{namesOf(KEPO_Image_ColorSpace(src)).rotate, __LINE__};
  if (!layout.function) {
    ALG_LOG_ERR_AT(where, "color space %d don't support\n", pictureCodeOf(src));
    return -2;
  }
  // Bounds the index into kRotations, so a mode of 3 or more stops here.
  if (ctrl.mode >= std::size(kRotations)) {
    ALG_LOG_ERR_AT(layout, "rotate mode %d don't support\n", ctrl.mode);
    return -2;
  }
  const ImageView from = openPlanes(src, yra::Access::read, ctrl.src_roi_flag);
  return turnImage(from, openPlanes(dst, yra::Access::write, ctrl.dst_roi_flag), kRotations[ctrl.mode]);
}

// A colour space that is not supported gives -1 here and only an info message, whereas rotateOne
// gives -2 and an error.
int transformOne(yra::Where where, kepo_image_t src, kepo_image_t dst, uint32_t mode) {
  const int colorSpace = KEPO_Image_ColorSpace(src), width = KEPO_Image_Width(src), height = KEPO_Image_Height(src);
  const yra::Where layout{namesOf(colorSpace).transform, __LINE__};
  if (!layout.function) {
    ALG_LOG_INFO_AT(where, "color space %d don't support\n", pictureCodeOf(src));
    return -1;
  }
  // A transposition swaps the sides: a source of 640 by 480 needs a destination of 480 by 640.
  if (colorSpace == KEPO_YRA_COLORSPACE_YUYV && (width != KEPO_Image_Height(dst) || height != KEPO_Image_Width(dst))) {
    ALG_LOG_ERR_AT(layout, "transform_yuyv_test: src width(%d) != dst height(%d) || src height(%d) != dst width(%d) \n",
                   width, KEPO_Image_Height(dst), height, KEPO_Image_Width(dst));
    return -2;
  }
  if (mode != ZQYRA_ALG_UTILS_TRANSFORM_TRANSPOSE && mode != ZQYRA_ALG_UTILS_TRANSFORM_TRANSVERSE) {
    ALG_LOG_ERR_AT(layout, "transform mode %d dont support\n", mode);
    return -2;
  }
  const ImageView from = yra::openImage(src, yra::Access::read);
  return turnImage(from, yra::openImage(dst, yra::Access::write),
                   mode == ZQYRA_ALG_UTILS_TRANSFORM_TRANSPOSE ? kTranspose : kTransverse);
}

// Stops at the first image that fails and returns its status; the images before it stay turned.
int rotate_c(const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
             const zqyra_alg_utils_rotate_image_param_tag &ctrl) {
  for (uint32_t i = 0; i < num; ++i) {
    if (const int status = rotateOne(YRA_HERE, src[i], dst[i], ctrl)) {
      ALG_LOG_ERR("rotate_c failed, i:%d cs:%d\n", i, pictureCodeOf(src[i]));
      return status;
    }
  }
  return 0;
}

int transform_c(const kepo_image_t *src, uint32_t num, kepo_image_t *dst, uint32_t mode) {
  for (uint32_t i = 0; i < num; ++i) {
    if (const int status = transformOne(YRA_HERE, src[i], dst[i], mode)) {
      ALG_LOG_ERR("transform_c failed, i:%d cs:%d\n", i, pictureCodeOf(src[i]));
      return status;
    }
  }
  return 0;
}

#pragma GCC diagnostic ignored "-Wtype-limits"  // the range of the mode is told with both ends

// The arguments arrive without types, so they must be taken in the order and with the types of
// RotateImage's own parameters.
int ParamCheck_RotateImage(std::string *text, int describe, ...) {
  yra::CheckList list(text, describe);
  va_list arguments;
  va_start(arguments, describe);
  const auto src = list.next<const kepo_image_t *>(arguments);
  const auto num = list.next<uint32_t>(arguments);
  const auto dst = list.next<kepo_image_t *>(arguments);
  const auto ctrl = list.next<const zqyra_alg_utils_rotate_image_param_tag *>(arguments);
  va_end(arguments);
  PARAM_REQUIRE(list, num > 0 && num <= 1024);
  PARAM_REQUIRE(list, ctrl->mode >= 0 && ctrl->mode < ZQYRA_ALG_UTILS_ROTATE_MODE_NUM);
  list.forEach(num, [&](uint32_t i) {
    PARAM_REQUIRE(list, KEPO_Image_Is_Valid(src[i]));
    PARAM_REQUIRE(list, KEPO_Image_Is_Valid(dst[i]));
    // A quarter turn swaps width and height, while the half turn below keeps them; exactly one of
    // the two groups applies to a given mode.
    PARAM_IF(list, isQuarterTurn(ctrl->mode), [&] {
      PARAM_REQUIRE(list, KEPO_Image_Height(src[i]) == KEPO_Image_Width(dst[i]));
      PARAM_REQUIRE(list, KEPO_Image_Width(src[i]) == KEPO_Image_Height(dst[i]));
    });
    PARAM_IF(list, !isQuarterTurn(ctrl->mode), [&] {
      PARAM_REQUIRE(list, KEPO_Image_Width(src[i]) == KEPO_Image_Width(dst[i]));
      PARAM_REQUIRE(list, KEPO_Image_Height(src[i]) == KEPO_Image_Height(dst[i]));
    });
  });
  return list.status();
}

// Built during static initialisation, which ties the check to the name RotateImage without any
// call from this code.
const yra::CheckerRegistration registration("RotateImage", ParamCheck_RotateImage);

}  // namespace

int AlgUtilsACCUnit::RotateImage(const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                                 zqyra_alg_utils_rotate_image_param_tag *ctrl) {
  return rotate_c(src, num, dst, *ctrl);
}

int AlgUtilsACCUnit::TransformImage(const kepo_image_t *src, uint32_t num, kepo_image_t *dst, uint32_t mode) {
  // The rotations come first in the numbering and are passed on as rotate modes unchanged, so the
  // two enumerations must agree on them. What lies above goes to transform_c, which accepts just
  // the transpose and the transverse.
  if (mode > ZQYRA_ALG_UTILS_TRANSFORM_ROTATE_270) return transform_c(src, num, dst, mode);
  // Zeroed, so both region flags are 0 on this path.
  zqyra_alg_utils_rotate_image_param_tag ctrl{};
  ctrl.mode = mode;
  return rotate_c(src, num, dst, ctrl);
}
