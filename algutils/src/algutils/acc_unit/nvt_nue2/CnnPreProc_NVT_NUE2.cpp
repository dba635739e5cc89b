// The network's input on the chip's resize engine: NV12 into NV12, or the luma of gray and YUV 4:2:0 pictures into
// gray. What the engine cannot do, and what it fails at, answers -1 and is left to another unit.
#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcPadFill_c.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcPlacement_c.h"
#include "platform/novatek/image_ops.h"

namespace {

// Also the length of the region arrays on the stack of Nova_Nue2_Resize, so isSupported must have
// tested the count before they are filled.
constexpr uint32_t kMaxImages = 128;
constexpr uint32_t kStrideStep = 16;
constexpr int32_t kAlign = 1;  // the engine begins and ends at even places only

// How the picture is scaled and what surrounds it. When csc_param is given, its three values
// replace the defaults, even a default_fixed_scale of 1 by an is_fixed_scale of 0. Without it, a
// default_fixed_scale other than 1 counts as 0.
struct Fill {
  int32_t fixedScale;
  uint32_t color = 0x808080;
  uint32_t cscMode = 0;

  explicit Fill(const CNNPreProcessParam &param) : fixedScale(param.default_fixed_scale == 1) {
    const CNNPreProcessCscParam *const csc = param.csc_param;
    if (!csc) return;
    fixedScale = static_cast<int32_t>(csc->is_fixed_scale);
    color = csc->fill_color;
    cscMode = csc->csc_mode;
  }
};

bool isSupported(const kepo_image_t *images, uint32_t num, kepo_matrix_t input, const CNNPreProcessParam &param,
                 const zqyra_alg_utils_cnnpre_param_tag &ctrl) {
  constexpr uint32_t drawNothing = 2;
  // These tests read properties and change nothing, so a refusal here leaves the input as it was.
  if (num > kMaxImages || param.dest_data_type != CNN_PREPROCESS_DEST_8BIT) return false;
  if (ctrl.dst_fill_flag == drawNothing || ctrl.dst_matrix_num != 0 || KEPO_Matrix_Ndims(input) != 4) return false;
  // Another scale or bias asks for quantised samples.
  float scale = 0, bias = 0;
  if (KEPO_Matrix_GetScaleAndBias(input, &scale, &bias) != 0 || scale != 1 || bias != 0) return false;

  return std::all_of(images, images + num, [&](kepo_image_t image) {
    const int colorSpace = KEPO_Image_ColorSpace(image);
    // The engine is not asked to convert colours: a semi-planar output needs sources of the very
    // same colour space, while a gray one can take the luma plane that these sources share.
    if (ctrl.dst_cs == KEPO_YRA_COLORSPACE_YUV420SP) return colorSpace == KEPO_YRA_COLORSPACE_YUV420SP;
    return ctrl.dst_cs == KEPO_YRA_COLORSPACE_Y &&
           (colorSpace == KEPO_YRA_COLORSPACE_Y || yra::isKepoYuv420(colorSpace));
  });
}

// False for a rectangle that does not lie in the picture.
bool toRegion(const KEPO_Rect_t &rect, const zqyra_image_info_tag &picture, nvt_roi_t &region) {
  const auto isWithin = [](int32_t first, int32_t last, uint32_t size) {
    // Both ends are inclusive and must differ, so a region is at least two pixels long. The size
    // is capped at INT16_MAX because regions are stored in 16 bits: in a picture 40000 wide, last
    // may be at most 32766.
    return 0 <= first && first < last && last < static_cast<int32_t>(std::min<uint32_t>(size, INT16_MAX));
  };
  if (!isWithin(rect.ul.x, rect.lr.x, picture.width) || !isWithin(rect.ul.y, rect.lr.y, picture.height)) return false;
  uint32_t x, y, w, h;
  rect_to_roi(&rect, kAlign, &x, &y, &w, &h);
  region[0] = static_cast<int16_t>(x);
  region[1] = static_cast<int16_t>(y);
  // From origin and size back to inclusive corners: x = 10 and w = 100 give 109, from which
  // widthOf gets 100 again.
  region[2] = static_cast<int16_t>(x + w - 1);
  region[3] = static_cast<int16_t>(y + h - 1);
  return true;
}

uint32_t widthOf(const nvt_roi_t &region) {
  return region[2] - region[0] + 1;
}

uint32_t heightOf(const nvt_roi_t &region) {
  return region[3] - region[1] + 1;
}

// Where in its image of the input the picture goes.
KEPO_Rect_t placeOf(const nvt_roi_t &src, const zqyra_image_info_tag &dst, int32_t fixedScale,
                    const KEPO_Rect_t *rect) {
  // A rectangle from the caller counts only without fixed scale. Otherwise the place is computed
  // from the sizes of the source region and the output image, also when there is no fixed scale
  // but no rectangle was given.
  if (fixedScale == 0 && rect) return *rect;
  uint32_t x, y, w, h;
  calc_fixed_scale_rect(fixedScale, kAlign, widthOf(src), heightOf(src), dst.width, dst.height, &x, &y, &w, &h);
  return {{int32_t(x), int32_t(y)}, {int32_t(x + w) - 1, int32_t(y + h) - 1}};
}

// Paints what the region leaves free of an image of the input.
int paintAround(kepo_matrix_t input, zqyra_pic_tag &picture, const nvt_roi_t &region, const Fill &fill) {
  const uint32_t width = widthOf(region), height = heightOf(region);
  // A region as large as the image leaves nothing to paint, and then the CPU's write need not be
  // announced either.
  if (width == picture.image_info.width && height == picture.image_info.height) return 0;
  if (KEPO_Matrix_Write(input) != 0) return -1;
  return fillFixedScalePadAreas(&picture, region[0], region[1], width, height, fill.color, fill.cscMode, 0);
}

// First describes and tests each picture and region, and only then paints, announces and resizes.
// The order matters because a -1 sends the batch to another unit, which should find the input
// unpainted where the refusal could be foreseen.
int Nova_Nue2_Resize(AlgUtilsACCUnit &unit, const kepo_image_t *src_image, const KEPO_Rect_t *rect, uint32_t src_num,
                     kepo_matrix_t input, const CNNPreProcessParam *param, zqyra_alg_utils_cnnpre_param_tag *ctrl) {
  if (!isSupported(src_image, src_num, input, *param, *ctrl)) return -1;
  const Fill fill(*param);
  const yra::InputRects rects(rect, src_num, ctrl->dst_rect_flag);
  const bool isGray = ctrl->dst_cs == KEPO_YRA_COLORSPACE_Y;
  auto *const from = reinterpret_cast<zqyra_pic_tag *>(unit.update_vector_buffer(2 * sizeof(zqyra_pic_tag) * src_num));
  if (!from) {
    ALG_LOG_WARN("Line:%d, get cpu buffer failed\n", __LINE__);
    return -1;
  }
  auto *const to = from + src_num;
  nvt_roi_t fromRegions[kMaxImages], toRegions[kMaxImages];

  for (uint32_t i = 0; i < src_num; ++i) {
    constexpr uint32_t addresses = KEPO_PIC_ADDR_CPU | KEPO_PIC_ADDR_HW;
    // Image i of the input is the destination of source i. Strides must be multiples of 16 on both
    // sides: 1920 passes, 1000 leaves 8 over and is refused.
    if (KEPO_Matrix_Construct_ZqyraPicImg_Index4d(input, &to[i], addresses, i, ctrl->dst_cs) != 0 ||
        KEPO_Image_Construct_ZqyraPicImg(src_image[i], &from[i], addresses, 0) != 0 ||
        from[i].image_info.stride % kStrideStep != 0 || to[i].image_info.stride % kStrideStep != 0) {
      return -1;
    }
    // Declared gray, a YUV picture shows the engine its luma plane alone. This has to happen
    // before checkResizes, which compares the pictures as the engine will get them.
    if (isGray) from[i].image_info.color_space = ZQYRA_COLORSPACE_GRAY;
    KEPO_Rect_t taken;
    get_src_rect(&taken, src_image, rects.src, i, ctrl->disable_roi, kAlign);
    if (!toRegion(taken, from[i].image_info, fromRegions[i])) return -1;
    const KEPO_Rect_t *const given = rects.dst ? &rects.dst[i] : nullptr;
    // Uses the source region as already aligned, so it must follow the conversion above. The place
    // is then tested like the source, since it may come straight from the caller.
    const KEPO_Rect_t place = placeOf(fromRegions[i], to[i].image_info, fill.fixedScale, given);
    if (!toRegion(place, to[i].image_info, toRegions[i])) return -1;
  }
  if (nvt::checkResizes(from, fromRegions, to, toRegions, src_num) != 0) return -1;

  // Announcements cover what is active.
  if (KEPO_Matrix_SetActiveRange(input, 0, 0, static_cast<int32_t>(src_num)) != 0) return -1;
  // With fixed scale the margins are painted whatever the flag says; without it, only a flag of 1
  // asks for it.
  const bool paints = fill.fixedScale != 0 || ctrl->dst_fill_flag == 1;
  for (uint32_t i = 0; paints && i < src_num; ++i) {
    if (paintAround(input, to[i], toRegions[i], fill) != 0) return -1;
  }
  for (uint32_t i = 0; i < src_num; ++i) {
    if (KEPO_Image_ForEachMatrix(src_image[i], KEPO_Matrix_Read_HW, isGray ? 1 : 0) != 0) return -1;
  }
  // Comes after the painting, so that the margins the CPU has written are there before the device
  // takes over the input.
  if (KEPO_Matrix_Write_HW(input) != 0) return -1;
  if (ImageResizeNue2_ROI(from, fromRegions, to, toRegions, src_num) != 0) return -1;
  // Set on success only; after a -1 the caller's value is still there for the next unit.
  ctrl->dst_fill_result = fill.fixedScale != 0 ? 2 : 0;  // whatever the colour space, places are even
  return 0;
}

}  // namespace

int AlgUtilsACCUnit_NVT_NUE2::CnnPreProcess(const kepo_image_t *src_image, KEPO_Rect_t *rect, uint32_t src_num,
                                            void *dst, CNNPreProcessParam *param,
                                            zqyra_alg_utils_cnnpre_param_tag *ctrl) {
  // The untyped destination is taken for a matrix handle; a plain buffer must not be passed here.
  return Nova_Nue2_Resize(*this, src_image, rect, src_num, static_cast<kepo_matrix_t>(dst), param, ctrl);
}
